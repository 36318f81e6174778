/*
 * Reads and writes JSON in the home folder, leniently in one direction and strictly in the other.
 * The readers answer with nothing or an empty object when a file is of no use, while
 * change_json_file stops with a reason. It holds a lock from before the read until after the
 * write, so that two windows don't undo each other's changes. write_private_file needs no earlier
 * content and takes no lock.
 */
#include "src/config/files.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/env.h"

namespace tarv::config {
namespace {

// How deeply nested a file may be before it counts as unreadable.
constexpr std::size_t most_levels = 128;

Result<HomeDir> open_home() {
  const auto user = env::homeDir();
  return user ? HomeDir::open(*user, HomeDir::Access::own) : fail(Error::HomeNotSet);
}

Outcome<> write(const HomeDir& home, std::string_view name, const json::Value& value) {
  // Replaces the file in one step, so a reader finds the old text or the new, not half of one.
  const auto written = durable::writeFileAtomic(home.folder, name, json::toIndentedText(value) + "\n");
  if (!written)
    return told(i18n::tr_args("{file} can't be saved: {error}",
                              {{"file", std::string(name)}, {"error", reason_of(written.error())}}));
  return {};
}

}  // namespace

std::string home_path(std::string_view name) {
  const auto user = env::homeDir();
  // An override is enough, even when the user's home folder is unknown.
  return user || home::override() ? resolveHomeFolder(user.value_or(""), {name}) : std::string();
}

std::optional<json::Value> read_json_file(const std::string& path) {
  const auto text = fs::readFile(fs::here, path);
  if (!text) return {};
  auto value = json::parse(*text, most_levels);
  return value ? std::optional(std::move(*value)) : std::nullopt;
}

json::Value read_settings() {
  auto settings = read_json_file(home_path("settings.json"));
  // Valid JSON that is no object, such as [1], also gives an empty one.
  return settings && settings->object() ? std::move(*settings) : json::Value(json::Object());
}

Outcome<> change_json_file(std::string_view name, const std::function<Outcome<>(json::Value&)>& change) {
  constexpr std::int64_t lock_wait_ms = 5000;
  const auto home = open_home();
  if (!home) return told(home.error());
  // The same lock serves all names, so a change to one file waits up to five seconds for a change
  // to another.
  const auto lock = fs::acquireLockFile(home->folder, "desktop.lock", lock_wait_ms);
  if (!lock) return told(i18n::tr_args("{file} is in use by another window", {{"file", std::string(name)}}));
  // Tells a missing file from one that can't be read: the first goes on as an empty object, the
  // second ends here.
  const auto text = fs::ifExists(fs::readFile(home->folder, name));
  if (!text)
    return told(i18n::tr_args("{file} can't be read: {error}",
                              {{"file", std::string(name)}, {"error", reason_of(text.error())}}));
  auto value = *text ? json::parseObject(**text, most_levels) : json::Value(json::Object());
  if (!value)
    return told(i18n::tr_args("{file} is damaged. Mend or remove it first, so that nothing in it is lost.",
                              {{"file", std::string(name)}}));
  // When the change fails, this returns before the write and the file stays as it was.
  TRY(change(*value));
  return write(*home, name, *value);
}

Outcome<> write_private_file(std::string_view name, const json::Value& value) {
  const auto home = open_home();
  return home ? write(*home, name, value) : told(home.error());
}

}  // namespace tarv::config
