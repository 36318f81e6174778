/*
 * Builds the list of providers from the settings, the stored keys and the sign-in files, and works
 * out which are ready. Two built-in entries come first, then one for each member of "providers".
 * Nothing is kept between calls, so each call reads the files again. No server is asked: ready
 * means that the credential is at hand, not that it works.
 */
#include "engine/base/files/files.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/config/providers.h"

namespace tarv::config {
namespace {

// A null object, a missing key and a value that isn't text all give nothing, so results of find()
// can be passed in unchecked.
std::optional<std::string> text_of(const json::Value* object, std::string_view key) {
  const std::string* text = object ? json::stringMember(*object, key) : nullptr;
  return text ? std::optional(*text) : std::nullopt;
}

std::string last_characters(std::string_view text, int count) {
  // Walks back by bytes but counts characters: UTF-8 continuation bytes (10xxxxxx) don't lower the
  // count, so a character is never cut. The last 2 of "añb" are "ñb", three bytes.
  std::size_t from = text.size();
  while (from > 0 && count > 0) count -= (text[--from] & 0xc0) != 0x80;
  return std::string(text.substr(from));
}

ProviderEntry builtin(std::string_view name, std::string_view label, std::string_view sign_in_file,
                      const json::Value* models) {
  // A regular file in that place is enough to be ready; what it holds isn't read.
  const auto info = fs::statPath(fs::here, home_path(sign_in_file));
  return {.name = std::string(name),
          .label = std::string(label),
          .model = text_of(models, name),
          .engine_provider = std::string(name),
          .builtin = true,
          .ready = info && info->isFile(),
          .credential = CredentialKind::sign_in};
}

ProviderEntry connection(const json::Member& member, const json::Value* models, const Keys& keys) {
  const json::Value* auth = member.value.find("auth");
  // A connection without an auth type is treated as one that needs no key, and so is ready.
  const std::string type = text_of(auth, "type").value_or("none");
  const std::optional<std::string> variable = text_of(auth, "env");
  const auto key = keys.find(member.key);
  const bool has_key = key != keys.end();

  ProviderEntry entry{.name = member.key,
                      .label = member.key == "apple" ? "Apple Intelligence" : member.key,
                      .base_url = text_of(&member.value, "base_url"),
                      .protocol = text_of(&member.value, "protocol"),
                      .model = text_of(models, member.key),
                      .oauth = is_oauth_provider(member.key)};
  if (has_key) entry.key_hint = "…" + last_characters(key->second.view(), 4);
  // Comes before the type, because for these providers only a stored key counts; an environment
  // variable named in `auth` doesn't make them ready.
  if (entry.oauth) {
    entry.credential = CredentialKind::sign_in;
    entry.ready = has_key;
  } else if (type == "none") {
    entry.credential = CredentialKind::none;
    entry.ready = true;
  } else {
    entry.credential = CredentialKind::api_key;
    // Either source will do: a stored key, or the variable being set in this process.
    entry.ready = has_key || (variable && env::get(*variable));
  }
  return entry;
}

}  // namespace

bool is_oauth_provider(std::string_view name) {
  return text::isOneOf(name, {"mimo", "copilot", "kimi-code", "openrouter", "ollama-cloud"});
}

ProviderList load_providers() {
  const json::Value settings = read_settings();
  const Keys keys = read_keys();
  const json::Value* models = settings.find("models");
  ProviderList list{.active = text_of(&settings, "provider")};
  list.entries.push_back(builtin("grok", "Grok Build", "grok-auth.json", models));
  list.entries.push_back(builtin("codex", "ChatGPT", "chatgpt-auth.json", models));
  const json::Value* providers = settings.find("providers");
  // Settings without a usable "providers" object still give the two built-in entries.
  if (!providers || !providers->object()) return list;
  for (const json::Member& member : *providers->object()) {
    list.entries.push_back(connection(member, models, keys));
  }
  return list;
}

bool has_configured_provider() {
  return std::ranges::any_of(load_providers().entries, &ProviderEntry::ready);
}

}  // namespace tarv::config
