// The session that a run keeps its conversation in. Every turn is on the disk as it happens, and the session
// opens again as it was left, also after a crash.
//
//   auto session = TRY(Session::create(store, {.workspace = root}, {.binding = model}));
//   TRY(session->saveStep(checkpoint));  // as the turn begins, before tools run, after each step
//   TRY(session->commitTurn(frame, language));
//
// May be used from several threads; one turn at a time is open.
#pragma once

#include <mutex>

#include "engine/conversation/frame.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/provider.h"
#include "engine/conversation/recovery.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"
#include "engine/sessions/history_slice.h"
#include "engine/sessions/journal.h"
#include "engine/sessions/owed_reports.h"
#include "engine/sessions/recorded_turn.h"
#include "engine/sessions/replay.h"

namespace tarv::sessions {

// What a session keeps beside its conversation.
struct SessionSettings {
  std::optional<SessionBinding> binding;
  std::optional<std::string> instructions;  // of a subagent
  std::optional<PermissionState> permissions;
  std::optional<std::string> title;  // given by the client; else the first prompt gives one
  std::optional<std::string> clientPrompt;
  std::optional<std::string> toolIdentities;  // of MCP tools, as JSON text: the protocol server's own
};

// As lists of sessions show it.
struct SessionInfo {
  std::optional<std::string> title;
  std::uint64_t turns = 0;
  std::uint64_t updatedMs = 0;  // the latest message; 0: none yet
};

struct LoadedSession {
  SessionSettings settings;
  std::string language = "und";
  std::string workspace;
  // Oldest first; with a summary in front where earlier turns were compacted. Turns that a crash or a closed
  // window ended are there as interrupted ones.
  std::vector<ConversationFrame> history;
  std::optional<CutOffTurn> cutOff;       // the last turn, if it can go on
  std::vector<std::string> damagedTurns;  // the prompts of those that lack something: the log is damaged
};

class Session {
 public:
  // On the disk from the first turn on.
  static Result<std::unique_ptr<Session>> create(std::shared_ptr<SessionStore> store, NewSession session,
                                                 const SessionSettings& settings);
  // NotFound, Busy, Corrupt, UnsupportedVersion, ChildSession. See open.h for what users name.
  static Result<std::unique_ptr<Session>> open(std::shared_ptr<SessionStore> store, const std::string& id,
                                               const OpenOptions& options);
  ~Session();

  const std::string& id() const { return journal_->id(); }
  Result<LoadedSession> load();
  SessionInfo info() const;
  // For history pages: history.h.
  Result<LogSource> source() const { return journal_->source(); }

  // Of history that is brought in: when what comes next was said.
  void setImportTime(std::uint64_t timeMs) { journal_->setImportTime(timeMs); }

  // --- The running turn. Everything begins it that is recorded while none is open.

  // The turn as far as it has come: what earlier calls have not recorded yet. Its lists only grow from call
  // to call. A last step whose calls have no results yet is running: should the engine stop now, its calls
  // will be told as partly run.
  Result<> saveStep(const RecoveryCheckpoint& turn);
  // One result of the running step, while others of its calls still run: a crash will not take it along.
  Result<> saveToolResult(const ToolResult& result);

  // Has a new session's folder survive a power failure. Worth calling while nothing waits for it; else the
  // turn's end does.
  Result<> keepFolder() { return journal_->awaitDurable(0); }

  // The turn's last record: on the disk when this returns. InvalidConversationFrame for a summary;
  // TurnEndHeld once holdTurnEnd was called. After any other error the turn is not recorded as finished.
  Result<> commitTurn(const ConversationFrame& turn, std::string_view language = "und");

  // A summary takes the place of what comes before `from` in the history, with the running turn last. On the
  // disk when this returns, together with the texts that saveNamed has taken; after an error all is as
  // before.
  Result<> compact(const CompactedSummary& summary, const HistoryPosition& from);

  // Moves the images' bytes into the session and notes where each went. One that can't be stored keeps its
  // bytes.
  Result<> storeImages(UserInput& input);
  Result<> saveCallStatus(const StatusRecord& status);
  Result<> recordRecovery(const ModelRecovery& recovery);
  // A capture of the workspace (JSON text) that belongs to the turn.
  void addCapture(std::string capture);

  // Notes that the user cancelled the turn; should the engine stop before the turn has ended, it counts as
  // cancelled. Doesn't wait for a session that is busy: the note follows as soon as it is free
  // (cancel_marks.h).
  void markCancelled();
  // Writes the note if it is owed. False while the session is busy.
  bool tryCancelMark();
  // The run is being closed: the open turn will count as cut off, not as ended, so that it can go on later.
  void holdTurnEnd();
  // The next turn goes on with the one that was cut off and takes its place in the history.
  void continueInterrupted(unsigned crashes);

  // --- What the user says while a turn runs. A crash doesn't lose it.

  // Answers its number, UserInput::inputSeq: it waits until a turn has recorded an input of that number.
  Result<std::uint64_t> acceptInput(std::string_view text);
  Result<> withdrawInput(std::uint64_t number);
  // What still waits, by number. An empty text could not be read again. Corrupt, file errors.
  Result<std::vector<std::pair<std::uint64_t, std::string>>> openInputs() const;

  // --- Beside the conversation

  Result<> addUsage(const TokenUsage& usage);
  // Without instructions, those of a subagent stay.
  Result<> setBinding(const SessionBinding& binding, std::optional<std::string> instructions = {});
  Result<> setPermissions(const PermissionState& permissions);
  Result<> setTitle(std::string_view title);
  // In place of the prompt's first words, where the session has no title yet.
  void proposeTitle(std::string_view title);
  Result<> setToolIdentities(std::string json);
  Result<> setWorkspace(std::string_view folder);  // which it works in from now on

  // Its subagents, as the log knows them, and records of their work's beginning and end, which are on the
  // disk when this returns. See session_tree.h.
  std::vector<ChildRecord> children() const { return journal_->state().children; }
  Result<> recordChildren(std::vector<LogRecord> records);
  // Whose work has ended without the parent having heard of it.
  Result<std::vector<OwedReport>> owedReports();

  // Texts too long for the model or removed by a compaction, to be read again by name. The first kind is
  // named by its content: "result-<SHA-256>.txt". Errors: BlobTooLarge, BlobNotFound, BlobDamaged,
  // BlobStoreClosed ...
  Result<std::string> saveResult(std::string_view text);
  Result<> saveNamed(const std::string& name, std::string_view text);
  Result<std::string> readSaved(std::string_view name) const;
  std::vector<std::string> savedNames() const;
  // Files that an earlier format kept for the session, to be read again by the names that they had there:
  // names to blobs of storeFile.
  Result<std::string> storeFile(const fs::File& file, std::uint64_t size);
  Result<> addMoved(const std::map<std::string, std::string>& files);
  // Where tools keep files of their own for the session, such as the output of commands. Not made yet.
  std::string toolFolder() const;

  // Ends with the lock on the session given back, whatever the result.
  Result<> close();

 private:
  using Records = std::vector<LogRecord>;
  using Lock = std::unique_lock<std::timed_mutex>;

  // As far as it is in the log.
  struct OpenTurn {
    RecordedTurn recorded;
    std::size_t captures = 0;
    bool closing = false;
    bool cancelMarked = false;
    std::optional<unsigned> continues;  // the turn before it, see continueInterrupted
  };

  explicit Session(std::unique_ptr<SessionJournal> journal);

  Result<> openTurn();
  Result<> write(Records items, Records ending = {});
  Result<> storeLarge(Records& records);
  bool attachBlobs(Records& batch) const;
  Result<> writeNew(const UserInput& user, const TurnRecord& turn, Records end = {}, Records marks = {});
  Result<Records> namesToRecord();
  Result<Records> recordMap(SetKey key, const std::map<std::string, std::string>& map,
                            std::vector<std::string> newBlobs);
  Result<std::map<std::string, std::string>> readMoved() const;
  void restartTurn();
  Result<> saveOutputs(const TurnRecord& turn);
  Result<> saveOutput(const ToolResult& result);
  Result<> set(SetKey key, std::string value);
  std::string usageText() const;
  Result<std::string> storeBlob(std::string_view bytes);
  void forgetTurn();
  bool isTurnSuperseded() const { return turn_ && cancelled_; }
  bool isMarkDeferred() const;
  void markCancelSynced();

  const std::unique_ptr<SessionJournal> journal_;
  mutable std::timed_mutex mutex_;
  std::optional<OpenTurn> turn_;
  bool restarts_ = false;                  // the next turn takes the place of the one that is open in the log
  std::vector<std::string> pendingBlobs_;  // stored, but no record refers to them yet
  std::vector<std::string> captures_;
  std::map<std::string, std::string> saved_;  // name to blob
  std::vector<std::string> savedDue_;         // blobs of names that the log doesn't know yet
  std::optional<TokenUsage> usage_;
  bool usageDue_ = false;
  std::string language_;
  bool titled_ = false;
  std::string proposedTitle_;  // for a session that has none; may be empty
  std::atomic<bool> cancelled_ = false;
  std::atomic<bool> held_ = false;
  std::optional<unsigned> continues_;  // after so many crashes
};

}  // namespace tarv::sessions
