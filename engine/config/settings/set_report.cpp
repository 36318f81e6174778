/*
 * Words the outcome of a settings change, as a sentence for people or as one JSON object for
 * programs. Both forms read the same SettingChange, where an absent value stands for a removed
 * key. Texts for people are sanitized first, while the JSON gets key and value as they are.
 */
#include "engine/config/settings/set_report.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::settings {
namespace {

std::string_view saveFailureReason(Error error) {
  switch (error) {
    // Three errors share one text because the cure is the same: a smaller file.
    case Error::FileTooBig:
    case Error::SettingsPrimaryTooLarge:
    case Error::SettingsTooLarge:
      return "it is larger than 64 KiB; remove settings you no longer use";
    case Error::NoSpaceLeft:
      return "the disk is full";
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return "permission denied";
    case Error::NotDir:
      return "a folder in its path is a file";
    case Error::ReadOnlyFileSystem:
      return "the disk is read-only";
    case Error::DurablePathUnsafe:
      return "tarv keeps settings only in a regular file in a folder it owns, not through a symlink";
    case Error::PrivateStatePermissionsUnsupported:
      return "the file system can't keep the file private";
    case Error::InvalidSettingsFormat:
      return "it isn't valid JSON; fix it or move it aside";
    case Error::SettingsLockBusy:
      return "another tarv is saving settings; try again";
    case Error::ShortcutsMalformed:
      return "shortcuts isn't an object; edit ~/.tarv/settings.json";
    case Error::ShortcutOccupied:
      return "that key already has a shortcut; unset it first";
    case Error::ShortcutInvalid:
      return "the shortcuts would not load; fix or unset the invalid entry first";
    // An error without a case shows its bare name, so a new one needs a case only when there is
    // something to advise.
    default:
      return errorName(error);
  }
}

}  // namespace

std::string describeChange(const SettingChange& change) {
  const std::string key = text::sanitized(change.key);
  // Removing theme twice gives "theme removed from ~/.tarv/settings.json." and then "theme isn't
  // set in ~/.tarv/settings.json."
  if (!change.value)
    return fmt::format("{} {} {}.", key, change.changed ? "removed from" : "isn't set in", fileLabel());
  const std::string value = valueText(*change.value);
  return change.changed ? fmt::format("{} set to {} in {}.", key, value, fileLabel())
                        : fmt::format("{} is already {}.", key, value);
}

std::string changeAsJson(const SettingChange& change) {
  std::string out;
  // The value keeps its JSON type here, so a program can tell true from "true"; after an unset it
  // is null.
  json::JsonWriter(out)
      .beginObject()
      .member("kind", "config")
      .member("action", change.value ? "set" : "unset")
      .member("key", change.key)
      .memberOrNull("value", change.value)
      .member("changed", change.changed)
      .member("file", fileLabel())
      .endObject();
  return out;
}

std::string valueText(const json::Value& value) {
  // A text is shown bare and anything else as JSON: "dark" becomes dark, while 80 stays 80.
  return text::sanitized(value.string() ? *value.string() : json::toText(value));
}

std::string describeSaveFailure(Error error) {
  return fmt::format("failed to save {}: {}", fileLabel(), saveFailureReason(error));
}

}  // namespace tarv::settings
