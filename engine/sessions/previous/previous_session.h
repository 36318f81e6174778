// A session of the previous format, read into the records of today. It is a folder with session.json and
// events.jsonl in "sessions" of the engine's home, called `previous` here. Reading changes nothing in it.
#pragma once

#include "engine/base/files/files.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/provider.h"
#include "engine/sessions/history_slice.h"

namespace tarv::sessions {

// 1 to 255 letters, digits, '-', '.' and '_', and no name that means something else there.
bool isPreviousId(std::string_view id);

// A turn, or the summary that a compaction made.
struct PreviousEntry {
  ConversationFrame frame;
  std::int64_t timeMs = 0;   // when it ended
  HistoryPosition keptFrom;  // of a summary: where the history goes on, as Session::compact takes it
};

// A file that the conversation refers to. The entry that needs it goes on without.
struct UnavailableFile {
  std::string file;      // within the session's folder: "tool-results/result-shell-….txt"
  bool missing = false;  // or it is not what the session recorded; else it can't be read

  bool operator==(const UnavailableFile&) const = default;
};

struct PreviousSession {
  std::string id;
  std::string fingerprint;      // of the folder as it was read
  std::string workspace;        // empty in very old sessions that name none
  std::string originWorkspace;  // in which it began
  std::int64_t createdMs = 0;
  std::int64_t updatedMs = 0;
  bool child = false;                     // a subagent's
  bool olderForm = false;                 // its files may say more of the conversation than `entries`
  std::optional<SessionBinding> binding;  // none in very old sessions
  std::string language;
  std::optional<std::string> title;
  PermissionState permissions;

  // Oldest first, and the first is a turn. What a compaction replaced is there, too, as far as anybody has
  // it: its summary follows those turns. Prompts have the bytes of their images, results their whole output.
  std::vector<PreviousEntry> entries;
  std::vector<UnavailableFile> unavailable;

  // Of what was opened with less than `whole`.
  bool permissionsDropped = false;
  std::string damage;  // why the log ends early: "events.jsonl line 7 is not valid JSON"
};

enum class PreviousOpening : std::uint8_t {
  whole,
  withoutPermissions,  // drops those that can't be read
  recover,             // the same, and the conversation ends before the first event that makes no sense
};

// InvalidSessionFormat comes with the reason in a sentence that says which file is at fault. Whoever needs
// the session unchanged meanwhile holds its lock.
Result<PreviousSession> openPreviousSession(const fs::Folder& previous, const std::string& id,
                                            std::string& reason,
                                            PreviousOpening opening = PreviousOpening::whole);

// 64 hexadecimal digits that change with every file of the session's folder, but for locks and caches. Errors
// of files.
Result<std::string> fingerprintPrevious(const fs::Folder& session);

}  // namespace tarv::sessions
