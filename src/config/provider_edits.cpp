/*
 * Adds, removes and selects model providers by writing the settings and the stored keys. Presets
 * and providers typed in by the user take the same path: the input is checked, a key kept for
 * another address is dropped, the connection is stored, and the provider is put in use if no
 * usable one is. Removing a provider ends with a search for another ready one. The steps stop at
 * the first failure, and nothing here takes back what earlier steps wrote.
 */
#include "engine/base/files/files.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "src/config/connections.h"
#include "src/config/model_lists.h"
#include "src/config/providers.h"

namespace tarv::config {
namespace {

// my.llm-2 as MY_LLM_2_API_KEY
std::string key_variable(std::string_view name) {
  std::string variable;
  for (const char c : name) variable += text::isLetterOrDigit(c) ? text::toUpper(c) : '_';
  return variable + "_API_KEY";
}

// The marks . _ - are fine inside a name but not at its start: "my.llm-2" passes, "-x" doesn't.
bool is_provider_name(std::string_view name) {
  return !name.empty() && text::isLetterOrDigit(name[0]) && text::isName(name, 40, "._-");
}

json::Value definition(std::string_view name, std::string_view base_url, std::string_view protocol,
                       std::string_view default_model, json::Value auth) {
  auto [defaults, models] = builtin_model_catalog(name, protocol);
  // A default model that the catalog doesn't list gets a copy of the defaults under its own id.
  // This must come before `defaults` is moved into the entry below.
  if (!default_model.empty() && !models.find(default_model)) models.set(default_model, defaults);
  json::Value entry = json::Object{{"protocol", protocol},
                                   {"base_url", base_url},
                                   {"auth", std::move(auth)},
                                   {"fetch_models", true},
                                   {"model_defaults", std::move(defaults)},
                                   {"model_metadata", std::move(models)}};
  if (protocol == protocols[0].id) entry.set("tool_choice_mode", "send");
  return entry;
}

// Looks only at whether the variable is set or the file is there, not at whether the gateway would
// accept them.
bool gateway_is_usable() {
  return env::get("AI_GATEWAY_API_KEY") || fs::exists(fs::here, home_path("auth.json"));
}

}  // namespace

Outcome<> save_custom_provider(std::string_view name, std::string_view base_url, std::string_view protocol,
                               std::string_view default_model, bool needs_key) {
  // Trimmed first, because the same text is checked, compared with the stored address and then
  // saved.
  name = text::trim(name, text::wideBlanks);
  base_url = text::trim(base_url, text::wideBlanks);
  default_model = text::trim(default_model, text::wideBlanks);
  if (!is_provider_name(name)) return told("Use letters, numbers, dot, dash or underscore for the name");
  // load_providers() adds these two itself, so a connection of that name would be listed twice.
  if (name == "grok" || name == "codex") return told("That name is taken by a built-in provider");
  if (!base_url.starts_with("http://") && !base_url.starts_with("https://"))
    return told("The base URL must start with http:// or https://");

  const json::Value settings = read_settings();
  const json::Value* connections = settings.find("providers");
  const json::Value* existing = connections ? connections->find(name) : nullptr;
  const ProviderPreset* preset = find_preset(name);
  // A stored connection decides; without one, the preset of that name does. With neither the
  // answer is false, so a key left under an unknown name is dropped below. The texts must match
  // exactly: a slash added at the end makes another address.
  const bool same_address =
      existing ? json::textMember(*existing, "base_url") == base_url : preset && preset->base_url == base_url;
  // Saving again under the same address is allowed, for example with another default model.
  if (existing && !same_address)
    return told("That name is in use. Choose another, or remove the provider first.");

  const bool has_key = read_keys().contains(name);
  // A key never goes to another address than the one that it was given for.
  if (has_key && !same_address) TRY(remove_provider_key(name));
  // No key needed gives "none". A stored key that may stay is fetched through a command, and
  // otherwise the key is expected in an environment variable such as MY_LLM_API_KEY.
  json::Value auth = !needs_key ? json::Object{{"type", "none"}}
                     : has_key && same_address
                         ? key_command_auth(name)
                         : json::Object{{"type", "bearer"}, {"env", key_variable(name)}};
  TRY(store_connection(name, definition(name, base_url, protocol, default_model, std::move(auth))));
  if (!default_model.empty())
    TRY(change_settings(UserPatch{.set = {{"models." + std::string(name), default_model}}}));
  // Comes last because it reads back the connection and the model that were just written.
  return use_if_none_is_ready(name);
}

Outcome<> add_preset_provider(std::string_view name) {
  const ProviderPreset* preset = find_preset(name);
  if (!preset) return told("unknown provider");
  return save_custom_provider(preset->name, preset->base_url, protocols[preset->protocol].id,
                              preset->default_model, preset->needs_key);
}

// Connection and key must both be gone before the search, or the removed provider could still
// count as ready and be picked again.
Outcome<> remove_provider(std::string_view name) {
  TRY(change_settings(ConnectionPatch{.name = std::string(name)}));
  TRY(remove_provider_key(name));
  return use_any_ready_one();
}

Outcome<> select_model(std::string_view selection) {
  // Only the first slash divides, as model ids may contain more: "openrouter/openai/gpt-4.1" is
  // the model "openai/gpt-4.1" of "openrouter".
  const std::size_t slash = selection.find('/');
  if (slash == std::string_view::npos) return told("Choose a model of a provider");
  const std::string provider(selection.substr(0, slash));
  const std::string_view model = selection.substr(slash + 1);
  const json::Value settings = read_settings();
  const json::Value* connections = settings.find("providers");
  // These four work without an entry under "providers". Any other name that has none is added from
  // its preset, which fails for a name that isn't a preset.
  if (!text::isOneOf(provider, {"gateway", "google", "codex", "grok"}) &&
      !(connections && connections->find(provider))) {
    TRY(add_preset_provider(provider));
  }
  // One patch for both values, so the provider isn't switched without its model.
  return change_settings(UserPatch{.set = {{"provider", provider}, {"models." + provider, model}}});
}

Outcome<> use_if_none_is_ready(std::string_view name) {
  const ProviderList list = load_providers();
  const auto ready = [&](std::string_view wanted) {
    return std::ranges::any_of(
        list.entries, [&](const ProviderEntry& entry) { return entry.name == wanted && entry.ready; });
  };
  // With no provider set, the gateway is the one in use. "google" counts as usable without a
  // check.
  const std::string_view active = list.active ? std::string_view(*list.active) : "gateway";
  const bool active_usable = active == "gateway" ? gateway_is_usable() : active == "google" || ready(active);
  if (active_usable || !ready(name)) return {};
  UserPatch patch{.set = {{"provider", name}}};
  const json::Value settings = read_settings();
  const json::Value* connections = settings.find("providers");
  const json::Value* models = settings.find("models");
  if (connections && connections->find(name) && !(models && models->find(name))) {
    // The engine starts with no provider that has no model.
    const auto first = first_model(name);
    // A server that lists nothing suitable leaves the settings as they were, and that is no
    // failure.
    if (!first) return {};
    patch.set.emplace_back("models." + std::string(name), *first);
  }
  return change_settings(patch);
}

// The first ready provider in list order that can be used wins. After that the later calls find a
// usable one and change nothing; a provider that lists no model is passed over.
Outcome<> use_any_ready_one() {
  for (const ProviderEntry& entry : load_providers().entries) {
    if (entry.ready) TRY(use_if_none_is_ready(entry.name));
  }
  return {};
}

}  // namespace tarv::config
