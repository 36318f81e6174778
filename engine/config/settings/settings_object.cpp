// Reads a settings object key by key.
#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/config/settings/settings_object.h"
#include "engine/config/settings/settings_readers.h"

namespace tarv {
namespace {

// The first 48 bytes, printable ASCII only: what stands in a notice is not a place for surprises.
std::string shown(std::string_view text) {
  std::string out(text.substr(0, 48));
  for (char& c : out) {
    if (c < 0x20 || c > 0x7e) c = '?';
  }
  return out;
}

std::string describe(const ShortcutProblem& problem) {
  // A problem without a key concerns the map as a whole.
  if (problem.key.empty()) return "shortcuts";
  std::string text = fmt::format("shortcuts.{}{}{}", shown(problem.key), problem.field.empty() ? "" : ".",
                                 shown(problem.field));
  if (problem.reserved) return text + ": that key is reserved for tarv";
  if (problem.error == Error::RefusedCommand) {
    return fmt::format("{}: {} is not available from shortcuts", text, shown(problem.command));
  }
  return text;
}

// Whether the object may set the key.
bool mayStand(const SettingsKey& key, SettingsSource source) {
  // parseObject skips a key that may not stand before its value is read, so even a wrongly typed
  // one raises no error.
  switch (source) {
    case SettingsSource::user:
      return true;
    case SettingsSource::workspace:
      return !key.globalOnly;
    case SettingsSource::project:
      return key.status == SettingsKeyStatus::project;
  }
  return false;
}

// The switches under a key. What the key's older name says gives way, and nothing wrong in it counts.
Result<> readSwitches(Settings& settings, const SettingsKey& key, const json::Value& object,
                      SettingsSource source) {
  const json::Value* current = object.find(key.name);
  if (current && !current->object()) {
    if (key.wrongType != Error::None) return fail(key.wrongType);
    log::trace("config", "{} is not an object: ignored", key.name);
  }
  const auto olderKey = std::ranges::find(settings::keyTable(), key.name, &SettingsKey::olderNameOf);
  const json::Value* older = olderKey == settings::keyTable().end() ? nullptr : object.find(olderKey->name);
  // Sub keys are settled one by one. With sound {"max": false} and notifications {"max": true,
  // "turn_end": true}, max is false and turn_end is true. The older value is looked at only where
  // the current object lacks the sub key.
  for (const SettingsSubKey& subKey : key.subKeys) {
    if (subKey.globalOnly && source == SettingsSource::workspace) continue;
    if (const json::Value* value = current ? current->find(subKey.name) : nullptr) {
      TRY(settings::readSwitch(settings.*subKey.member, subKey.wrongType, *value));
    } else if (const json::Value* before = older ? older->find(subKey.name) : nullptr) {
      (void)settings::readSwitch(settings.*subKey.member, subKey.wrongType, *before);
    }
  }
  return {};
}

}  // namespace

Result<settings::ParsedObject> settings::parseObject(const json::Value& object, SettingsSource source,
                                                     const shortcuts::CommandFilter& mayRun) {
  if (!object.object()) return fail(Error::InvalidSettingsShape);
  ParsedObject out;
  // The order is the table's, not the document's: of several faulty keys, the one with the
  // earliest row decides the error. Keys without a row are never looked up, so they pass unnoticed
  // here.
  for (const SettingsKey& key : keyTable()) {
    if (!mayStand(key, source)) continue;
    if (key.kind == SettingsValueKind::switches && key.olderNameOf.empty()) {
      TRY(readSwitches(out.settings, key, object, source));
      continue;
    }
    const json::Value* value = object.find(key.name);
    if (value && key.member.read) TRY(key.member.read(out.settings, key, *value));
    if (value && key.kind == SettingsValueKind::shortcuts) {
      // A refusal here does not end the reading, unlike one from the readers above: shortcuts
      // stays empty and the reason goes out beside the other settings.
      if (auto bindings = shortcuts::parse(*value, mayRun)) {
        out.settings.shortcuts = std::move(*bindings);
      } else {
        out.shortcutsProblem = describe(bindings.error());
      }
    }
  }
  return out;
}

std::optional<UpdateChannel> settings::parseChannel(std::string_view text) {
  if (text == "stable") return UpdateChannel::stable;
  if (text == "dev") return UpdateChannel::dev;
  return {};
}

void Settings::overlay(Settings later) {
  for (const SettingsKey& key : settings::keyTable()) {
    if (key.member.overlay) key.member.overlay(*this, later);
    for (const SettingsSubKey& subKey : key.subKeys) {
      // The condition asks whether a choice exists, not what it is, so a later false replaces an
      // earlier true. byDefault is left as it was.
      if (const auto chosen = (later.*subKey.member).chosen) (this->*subKey.member).chosen = chosen;
    }
  }
}

const std::string* Settings::modelFor(std::string_view provider) const {
  // Names are compared exactly. The result points into models and is good only until that vector
  // changes.
  const auto preference = std::ranges::find(models, provider, &ModelPreference::provider);
  return preference == models.end() ? nullptr : &preference->model;
}

}  // namespace tarv
