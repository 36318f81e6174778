// The store's index.jsonl: a journal of lines that together say, for each session, what listings show of it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/sessions/log_record.h"

namespace tarv::sessions {

struct IndexedSession {
  std::string id;
  std::string workspace;
  std::optional<std::string> origin;    // the workspace it was created in
  std::optional<std::string> title;     // raw JSON
  std::optional<std::string> language;  // raw JSON
  std::optional<std::string> parent;
  std::uint64_t created = 0;  // times in milliseconds since 1970
  std::uint64_t updated = 0;
  std::uint64_t turns = 0;
  std::array<std::uint64_t, std::size(hostNames)>
      opened{};                // when each kind of host last had it open; 0 never
  std::uint64_t log = 0;       // size and modification time of the log when this was
  std::uint64_t logMtime = 0;  // taken; 0 not known
  bool child = false;
  SessionHost host = SessionHost::app;
  bool deleted = false;  // for good: later lines don't bring it back

  bool operator==(const IndexedSession&) const = default;
};

// 1 to 255 letters, digits, '-', '.' and '_', not beginning with '.', and no name that the store's folder
// uses.
bool isSessionId(std::string_view id);

// The line that says all about a session, or that it was deleted. Io when it is too long.
Result<> writeIndexLine(std::string& out, const IndexedSession& entry);

class SessionIndex {
 public:
  // Damaged and unknown lines are counted and passed over; a last line without its line feed is not there
  // yet.
  static SessionIndex read(std::string_view text);
  // The same for a part of it that follows the parts before. Answers the length of its whole lines.
  std::size_t add(std::string_view text);
  void expect(std::size_t bytes);  // makes room for the sessions of an index of that size

  // One entry for each session, in the order in which they first appeared.
  const std::vector<IndexedSession>& entries() const { return entries_; }
  const IndexedSession* find(std::string_view id) const;
  void put(IndexedSession entry);
  void remove(const std::string& id);
  // As if it had never been there, so that it can be put again.
  void forget(std::string_view id);

  std::uint64_t applied = 0;
  std::uint64_t skipped = 0;
  std::vector<std::string> unreadable;  // sessions that it can't tell of: their logs are damaged

 private:
  Result<> apply(std::string_view line);
  IndexedSession* known(const std::string& id);

  std::vector<IndexedSession> entries_;
  std::unordered_map<std::string, std::size_t> positions_;
};

}  // namespace tarv::sessions
