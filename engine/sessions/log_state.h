// What a log says in sum: its turns, the latest value of each setting, its subagents and open inputs. Kept
// beside an open log, written into it as snapshots, and folded again from its last records when the session
// is opened.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/log_record.h"

namespace tarv::sessions {

// An accepted input, neither delivered to a turn nor withdrawn.
struct OpenInput {
  std::uint64_t id = 0;
  std::uint64_t seq = 0;
  std::uint64_t offset = 0;  // of its input_accepted line
  bool operator==(const OpenInput&) const = default;
};

// A subagent as its parent's log knows it.
struct ChildRecord {
  std::string id;
  std::string workId;
  std::optional<std::string> spawnData;  // raw JSON
  std::optional<std::string> finishData;
  std::uint64_t seq = 0;  // of the latest record about it
  bool open = false;
  std::optional<ChildOutcome> outcome;
};

// A place in the log.
struct LogPosition {
  std::uint64_t seq = 0;
  std::uint64_t offset = 0;
  bool operator==(const LogPosition&) const = default;
};

struct SessionLogState {
  std::optional<std::uint64_t> openTurn;
  bool cancelling = false;  // its cancellation was asked for
  bool continues = false;   // it goes on with an earlier turn
  std::uint64_t lastTurn = 0;
  std::uint64_t committed = 0;
  std::uint64_t interrupted = 0;
  std::uint64_t continued = 0;  // ended turns that only continued an earlier one
  std::optional<TurnInterrupted> lastInterrupted;
  std::array<std::optional<std::string>, setKeyCount> values;  // raw JSON, by SetKey
  std::vector<ChildRecord> children;
  std::optional<std::uint64_t> lastCompactionSeq;
  std::optional<std::uint64_t> compactionOffset;
  bool inputsTracked = true;  // off for good once the log shows inputs out of order
  std::uint64_t lastInputId = 0;
  std::vector<OpenInput> openInputs;
  std::optional<LogPosition> reportsFrom;

  // Not part of a snapshot.
  std::uint64_t lastSeq = 0;
  bool closed = false;

  // Takes in the record at `at`. `forkSeq`: records up to it belong to the session this one was forked from.
  void apply(const LogRecord& record, LogPosition at, std::uint64_t forkSeq = 0);

  const std::optional<std::string>& value(SetKey key) const { return values[static_cast<std::size_t>(key)]; }
  // The key's value when it is a JSON string.
  std::optional<std::string> text(SetKey key) const;
  const ChildRecord* findChild(std::string_view id) const;
  // Ended turns as users count them.
  std::uint64_t turns() const;

  void forgetInputs();
};

// Items that count as the session being used.
bool isActivityItem(std::string_view type);

std::string writeLogState(const SessionLogState& state);

struct StoredLogState {
  SessionLogState state;
  bool countsContinued = false;    // false in snapshots of older logs
  bool inputsUnknown = false;      // the snapshot itself says so
  bool reportsUnreadable = false;  // reportsFrom was there but makes no sense
};
Result<StoredLogState> parseLogState(std::string_view text);

}  // namespace tarv::sessions
