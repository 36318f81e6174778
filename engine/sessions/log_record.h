// The records of a session's log.jsonl: one line each, a check value at its end.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/error.h"
#include "engine/conversation/host.h"

namespace tarv::sessions {

enum class InterruptReason : std::uint8_t { cancel, failed, closed, crash };
enum class ChildOutcome : std::uint8_t { ok, failed, cancelled, interrupted, lost };

// Of the lines: 2 since the session was compacted.
inline constexpr unsigned newestVersion = 2;

// What a session keeps beside its conversation; the latest value of each counts.
enum class SetKey : std::uint8_t {
  prefs,
  title,
  permissions,
  usage,
  workspace,
  language,
  clientPrompt,
  toolIdentities,
  movedFiles,
  compactionRecords,
  v1Source
};

inline constexpr std::string_view roleNames[] = {"root", "child"};
inline constexpr std::string_view hostNames[] = {"app", "ask", "acp", "sdk", "child"};
inline constexpr std::string_view interruptReasonNames[] = {"cancel", "failed", "closed", "crash"};
inline constexpr std::string_view childOutcomeNames[] = {"ok", "failed", "cancelled", "interrupted", "lost"};
inline constexpr std::string_view setKeyNames[] = {
    "prefs",    "title",         "permissions",     "usage",       "workspace",
    "language", "client_prompt", "tool_identities", "moved_files", "compaction_records",
    "v1_source"};
inline constexpr std::size_t setKeyCount = std::size(setKeyNames);

struct ForkOrigin {
  std::string id;
  std::uint64_t seq = 0;  // the records up to it are the source's own
};

struct InputImage {
  std::uint64_t id = 0;
  std::string path;
  std::string mediaType;
  std::string snapshotPath;
  std::string snapshotSha256;
};

// The bodies, in the order of their kinds. Views hold raw JSON: the caller's text in a record to be written,
// the line in one that was read.
struct SessionCreated {
  std::string id;
  std::string workspace;
  bool child = false;
  SessionHost host = SessionHost::app;
  std::optional<std::string> parent;
  std::optional<ForkOrigin> forkedFrom;
};
struct TurnStarted {
  std::uint64_t turn = 0;
};
struct Item {
  std::uint64_t turn = 0;
  std::string type;
  std::string data;
  std::vector<std::string> blobs;
};
struct Compacted {
  std::optional<std::uint64_t> turn;
  std::string data;
};
struct TurnCommitted {
  std::uint64_t turn = 0;
};
struct TurnInterrupted {
  std::uint64_t turn = 0;
  InterruptReason reason = InterruptReason::cancel;
};
struct SetValue {
  SetKey key = SetKey::prefs;
  std::string value;
  std::vector<std::string> blobs;
};
struct ChildSpawned {
  std::string child;
  std::string workId;
  std::optional<std::string> data;
};
struct ChildFinished {
  std::string child;
  std::string workId;
  ChildOutcome outcome = ChildOutcome::ok;
  std::optional<std::string> data;
};
struct Snapshot {
  std::uint64_t coversSeq = 0;
  std::string state;
  std::optional<std::uint64_t> compactionOffset;
};
struct Closed {};
struct InputAccepted {
  std::uint64_t id = 0;
  std::string text;
  std::vector<std::string> blobs;
  std::vector<InputImage> images;
};
struct InputDelivered {
  std::uint64_t id = 0;
};
struct InputWithdrawn {
  std::uint64_t id = 0;
};
struct TurnCancelling {
  std::uint64_t turn = 0;
};

using LogRecord = std::variant<SessionCreated, TurnStarted, Item, Compacted, TurnCommitted, TurnInterrupted,
                               SetValue, ChildSpawned, ChildFinished, Snapshot, Closed, InputAccepted,
                               InputDelivered, InputWithdrawn, TurnCancelling>;

// The blobs that a record refers to; null for kinds that have none.
const std::vector<std::string>* blobsOf(const LogRecord& record);

// Appends the record's line. TooLarge leaves `out` as it was.
Result<> encodeRecord(std::string& out, unsigned version, std::uint64_t seq, std::uint64_t timeMs,
                      const LogRecord& record);

struct RecordHead {
  unsigned version = 0;
  std::uint64_t seq = 0;
  std::uint64_t timeMs = 0;
  std::string_view kindName;
  std::optional<std::size_t> kind;  // position in LogRecord; nothing for a kind of a newer version
  std::string_view members;         // the body's members, without the comma before them
};

// `body` is what verifyLineCrc gave. BadHeader when it does not begin as every record does.
Result<RecordHead> parseHead(std::string_view body);

// The record of a known kind. BadBody when a member is missing or wrong; unknown members are passed over.
Result<LogRecord> parseRecord(const RecordHead& head);

}  // namespace tarv::sessions
