// Where a mod came from: what the user typed to install it, and the record that its copy keeps for updates.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::mods {

struct ModSource {
  std::string text;  // the folder's path as typed, or the repository's address
  bool isGit = false;
  std::optional<std::string> ref = {};  // a branch, a tag or a commit
};

// "git@host:path", or an address with https, ssh or file, each with "@ref" at its end; anything else is a
// folder. What is wrong with the text is a sentence.
std::expected<ModSource, std::string_view> parseSource(std::string_view text);

constexpr std::string_view sourceRecordName = ".tarv-mod-source.json";

struct SourceRecord {
  std::string source;  // a folder's absolute path, or an address
  std::optional<std::string> ref = {};
  std::optional<std::string> commit = {};

  // To a commit: such a mod is never updated.
  bool pinned() const;
  // The source without the name and password of an address.
  std::string shownSource() const;
};

// 40 lowercase hexadecimal digits.
bool isCommit(std::string_view text);

std::string writeSourceRecord(const SourceRecord& record);
// BadRecord.
Result<SourceRecord> parseSourceRecord(std::string_view text);
// Of an installed mod; nothing when it has none. Errors also: RecordTooLarge.
Result<std::optional<SourceRecord>> readSourceRecord(const std::string& modsPath, std::string_view name);

}  // namespace tarv::mods
