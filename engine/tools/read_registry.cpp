/*
 * Keeps a digest of what was last read or written for each path and uses it to decide whether
 * write_file may replace a file. Reads and finished changes go in through record; refusal compares
 * the file's present content with the entry and words the answer. The mutex guards the map alone,
 * and record and known each take it themselves, so no caller may hold it.
 */
#include "engine/tools/read_registry.h"

#include <fmt/format.h>

#include "engine/tools/mutation.h"

namespace tarv {

void ReadRegistry::record(std::string path, std::string_view content, bool whole) {
  // Hashing can take long, so it is done before the lock is taken.
  const Seen seen{.digest = digest::sha256(content), .size = content.size(), .whole = whole};
  std::lock_guard lock(mutex_);
  files_.insert_or_assign(std::move(path), seen);
}

ReadRegistry::Known ReadRegistry::known(const std::string& path, std::string_view content) const {
  std::lock_guard lock(mutex_);
  const auto found = files_.find(path);
  if (found == files_.end()) return Known::never;
  const Seen& seen = found->second;
  // After a whole read of 100 bytes, a file of 120 has changed. If the 100 were just its
  // beginning, those bytes alone are compared.
  const bool same = content.size() >= seen.size && (!seen.whole || content.size() == seen.size) &&
                    digest::sha256(content.substr(0, seen.size)) == seen.digest;
  return same ? Known::yes : Known::changed;
}

std::optional<std::string> ReadRegistry::refusal(const PreparedFileMutation& change) const {
  // Nothing unseen can be lost by an edit, a new or empty file, or a write that changes nothing.
  if (change.edit || !change.before || change.before->empty() || change.before == change.after)
    return std::nullopt;
  switch (known(change.target.path, *change.before)) {
    case Known::yes:
      return std::nullopt;
    case Known::changed:
      return fmt::format(
          "write_file failed: {} changed since you read it. Read it again, then write it with those changes "
          "kept, or use edit_file.",
          change.target.path);
    case Known::never:
      return fmt::format(
          "write_file failed: {} exists already, and you haven't read it. Read it first, then write it or "
          "use edit_file.",
          change.target.path);
  }
  return std::nullopt;
}

void ReadRegistry::committed(const PreparedFileMutation& change) {
  // Editing a file that wasn't read, or has changed since, adds no knowledge of the rest, so a
  // later full write is still refused.
  if (change.edit && known(change.target.path, change.before.value_or("")) != Known::yes) return;
  record(change.target.path, change.after, true);
}

}  // namespace tarv
