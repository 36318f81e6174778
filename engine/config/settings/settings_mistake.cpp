/*
 * Turns a refused settings text into words for the user and salvages the parts that must survive
 * it. The explanations work by trial: each top-level member is wrapped in an object of its own and
 * given to parseObject again, so the rules that refused the whole also decide which part is at
 * fault. keepWhatCounts does the same for a fixed list of keys, then narrows connections, models
 * and permission rules further when a whole key is refused.
 */
#include "engine/config/settings/settings_mistake.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/settings/settings_keys.h"

namespace tarv::settings {
namespace {

using Kind = SettingsValueKind;

// An empty result makes describeMistake name the key alone. With only an upper limit of 100, the
// text is "a whole number from 0 to 100".
std::string accepted(const SettingsKey& key) {
  if (key.name == "permission") return "allow, ask, or deny for each rule";
  switch (key.kind) {
    case Kind::boolean:
      return "true or false";
    case Kind::switches:
      return "true or false for each of its keys";
    case Kind::wholeNumber:
      return key.most    ? fmt::format("a whole number from {} to {}", key.least.value_or(0), *key.most)
             : key.least ? fmt::format("a whole number, {} or more", *key.least)
                         : "a whole number";
    case Kind::text: {
      std::string words;
      for (const std::string_view word : key.words) {
        if (word != "yolo") words.append(words.empty() ? "" : ", ").append(word);
      }
      return words.empty() ? "a text" : words;
    }
    default:
      return {};
  }
}

// The sound ones of several connections.
json::Value soundConnections(const json::Value& providers, SettingsSource source) {
  json::Object sound;
  for (const json::Member& member : providers.object() ? *providers.object() : json::Object()) {
    if (parseObject(json::Object{{"providers", json::Object{member}}}, source)) sound.push_back(member);
  }
  return sound;
}

// The saved models that can be read.
json::Value soundModels(const json::Value& models, SettingsSource source) {
  json::Object sound;
  for (const json::Member& member : models.object() ? *models.object() : json::Object()) {
    if (parseObject(json::Object{{"models", json::Object{member}}}, source)) sound.push_back(member);
  }
  return sound;
}

// The rules that ask or deny. One that allows might have stood under the rule that can't be read.
json::Object restrictions(const json::Value& rules, bool ofOneTool = false) {
  // With ofOneTool the members are patterns of one tool, so nesting stops there. {"bash": {"x":
  // "never", "*": "ask"}, "edit": "allow"} becomes {"bash": {"*": "ask"}}.
  json::Object kept;
  for (const json::Member& member : rules.object() ? *rules.object() : json::Object()) {
    const auto action = member.value.string() ? values::parseAction(*member.value.string()) : std::nullopt;
    if (action && *action != RuleAction::allow) kept.push_back(member);
    if (member.value.object() && !ofOneTool) {
      if (auto inner = restrictions(member.value, true); !inner.empty())
        kept.push_back({member.key, std::move(inner)});
    }
  }
  // parseObject refuses a blank tool name, which would cost the remaining rules as well.
  std::erase_if(kept, [](const json::Member& member) { return text::isBlank(member.key); });
  return kept;
}

}  // namespace

std::string describeSyntaxMistake(std::string_view text) {
  json::Document document;
  const auto parsed = document.parse(text);
  if (parsed) return "it must hold one JSON object";
  if (parsed.error() != Error::SyntaxError) return "its JSON is nested too deep";
  if (!utf8::isValid(text)) return "it is not UTF-8 text";
  const std::string_view before(text.data(), document.stoppedAt());
  const std::size_t line = before.rfind('\n') + 1;
  return fmt::format("its JSON has a mistake at line {}, column {}", std::ranges::count(before, '\n') + 1,
                     before.size() - line + 1);
}

std::optional<std::string> describeMistake(const json::Value& object, SettingsSource source, Error error) {
  if (auto connection = connections::describeRefusal(object, error)) return connection;
  for (const json::Member& member : *object.object()) {
    const SettingsKey* key = findKey(member.key);
    const auto parsed = key ? parseObject(json::Object{member}, source) : ParsedObject();
    // Alone, a member may pass or fail differently; only one that fails with the same error
    // explains the refusal. An unknown key counts as parsed, so it is never blamed.
    if (parsed || parsed.error() != error) continue;
    const std::string words = accepted(*key);
    return words.empty() ? fmt::format("check {}", key->name)
                         : fmt::format("check {}, which accepts {}", key->name, words);
  }
  return {};
}

KeptSettings keepWhatCounts(const json::Value& object, SettingsSource source) {
  KeptSettings kept;
  for (const std::string_view key :
       {"provider", "providers", "models", "credential_source", "permission", "permission_mode"}) {
    const json::Value* value = object.find(key);
    if (!value) continue;
    const auto parse = [&](const json::Value& part) {
      return parseObject(json::Object{{std::string(key), part}}, source);
    };
    auto parsed = parse(*value);
    if (!parsed && key == "providers") {
      kept.connectionsError = parsed.error();
      parsed = parse(soundConnections(*value, source));
    }
    if (!parsed && key == "models") parsed = parse(soundModels(*value, source));
    // The flag stays set even when the restrictions below can be read, since part of the rules was
    // still lost.
    if (!parsed && key.starts_with("permission")) kept.permissionsInDoubt = true;
    if (!parsed && key == "permission") {
      if (const json::Object rules = restrictions(*value); !rules.empty()) parsed = parse(rules);
    }
    if (parsed) kept.settings.overlay(std::move(parsed->settings));
  }
  return kept;
}

}  // namespace tarv::settings
