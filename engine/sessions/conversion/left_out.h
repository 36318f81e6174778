// What a conversion could not carry over. It stays in the session's earlier folder.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/files/files.h"

namespace tarv::sessions {

enum class LeftOutCause : std::uint8_t { tooLarge, notRegular, unreadable, tooDeep, unavailable };
inline constexpr std::string_view leftOutCauseNames[] = {"too_large", "not_regular", "unreadable", "too_deep",
                                                         "unavailable"};

struct LeftOutFile {
  std::string session;  // whose folder has it
  std::string file;     // relative to that folder
  LeftOutCause cause = LeftOutCause::unreadable;
  std::uint64_t bytes = 0;  // known of what is too large
};

// "it can't be read"
std::string reasonOf(const LeftOutFile& file);

// Where a converted session came from: "v1_source" of its log.
struct SourceRecord {
  std::string fingerprint;  // of the earlier folder; empty when something was left out
  std::vector<LeftOutFile> leftOut;
  std::uint64_t leftOutTotal = 0;
  std::uint64_t logBytes = 0;  // of the earlier events.jsonl, which only grows

  std::uint64_t leftOutCount() const { return std::max<std::uint64_t>(leftOut.size(), leftOutTotal); }
};
// With the first 32 of the files.
std::string writeSourceRecord(std::string_view fingerprint, const std::vector<LeftOutFile>& leftOut,
                              std::uint64_t logBytes);
// Of events.jsonl; 0 without one.
std::uint64_t logBytes(const fs::Folder& earlier);
// Nothing for a text that says nothing. `session` is whose record it is.
std::optional<SourceRecord> parseSourceRecord(std::string_view text, std::string_view session);

}  // namespace tarv::sessions
