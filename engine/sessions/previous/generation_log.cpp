/*
 * Rebuilds a session from a log whose lines change the session piece by piece. The first line
 * names the generation, which names the marker file that tells how many bytes of the log count.
 * Then the log is read again from its start up to that length, and each line must carry the next
 * sequence number and the same generation. Events fill in the session directly, apart from two
 * things kept aside: a turn that was still running and a replacement document gathered in chunks.
 * At the end a turn still running becomes the last entry.
 */
#include "engine/sessions/previous/generation_log.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/previous/event_lines.h"
#include "engine/sessions/previous/session_document.h"
#include "engine/sessions/previous/turn_records.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

struct Event {
  std::string generation;
  std::uint64_t seq = 0;
  std::int64_t timeMs = 0;
  std::string kind;
  RawFields payload;
};

// Only the payload may be of any content; the other members are required and the schema must be 1.
// The payload is split here, so a missing one fails before the event reaches the log.
Result<Event> parseEvent(std::string_view line) {
  RawFields fields;
  TRY(fields.splitObject(line));
  if (TRY(fields.requiredU64("schema_version")) != 1) return fail(Error::UnsupportedSessionSchema);
  Event event{.generation = TRY(fields.requiredText("log_generation"))};
  event.seq = TRY(fields.requiredU64("seq"));
  event.timeMs = static_cast<std::int64_t>(TRY(fields.requiredU64("timestamp_ms")));
  event.kind = TRY(fields.requiredText("kind"));
  TRY(event.payload.splitObject(fields.rawValue("payload").value_or("")));
  return event;
}

class GenerationLog {
 public:
  explicit GenerationLog(PreviousSession& session) : session_(session) {}

  Result<> take(const Event& event);
  Result<> finish();

 private:
  Result<> start(const RawFields& payload);
  Result<> changePreferences(const RawFields& payload);
  Result<> takeChunk(const RawFields& payload);
  Result<> replaceSession(const RawFields& payload);

  PreviousSession& session_;
  bool started_ = false;
  // Set by a checkpoint or a replacement document, dropped once a turn is committed. What is left
  // at the end goes into the session.
  std::optional<InterruptedTurn> running_;  // the turn that was to go on
  // Empty text and no value differ: the first is a replacement that has begun but has no bytes
  // yet, the second means that none is under way.
  std::optional<std::string> replacement_;  // the session as it is being written anew
};

// The id in the log must be the one the session was opened with, or the log belongs to another
// session.
Result<> GenerationLog::start(const RawFields& payload) {
  if (TRY(payload.requiredText("id")) != session_.id) return fail(Error::InvalidSessionFormat);
  session_.createdMs = static_cast<std::int64_t>(TRY(payload.requiredU64("created_at_ms")));
  session_.originWorkspace = TRY(payload.requiredText("origin_workspace_root"));
  session_.workspace = TRY(payload.requiredText("workspace_root"));
  session_.language = text::trim(TRY(payload.requiredText("conversation_language")));
  session_.binding = TRY(parseBinding(payload.rawValue("preferences").value_or(""))).binding;
  // Compares the raw JSON, so only a bare true counts; the string "true" and a missing member both
  // give false.
  session_.child = payload.rawValue("subagent_child") == "true";
  started_ = true;
  return {};
}

// Members that are absent leave the binding as it was: {"effort":"low","fast_mode":false} keeps
// provider and model. There must be a binding to change. An effort with an unknown name falls back
// to the default instead of failing.
Result<> GenerationLog::changePreferences(const RawFields& payload) {
  if (!session_.binding) return fail(Error::InvalidSessionFormat);
  SessionBinding& binding = *session_.binding;
  if (const auto provider = payload.rawValue("provider"))
    binding.model.provider = TRY(providerFromJson(TRY(json::parse(*provider))));
  if (std::optional<std::string> model = TRY(payload.optText("model")))
    binding.model.model = std::move(*model);
  if (const std::optional<std::string> name = TRY(payload.optText("effort")))
    binding.effort = base::parseAutoOrName(*name).value_or(ReasoningEffort());
  const std::optional<bool> fast = TRY(payload.optBool("fast_mode"));
  const std::optional<bool> ultrafast = TRY(payload.optBool("ultrafast_mode"));
  binding.fast = fast.value_or(binding.fast);
  binding.ultrafast = ultrafast.value_or(binding.ultrafast);
  return {};
}

Result<> GenerationLog::takeChunk(const RawFields& payload) {
  auto bytes = base64::decode(TRY(payload.requiredText("base64")));
  // A chunk needs a replacement that was started before. Chunks are joined in the order of the
  // log, after decoding.
  if (!replacement_ || !bytes) return fail(Error::InvalidReplacement);
  *replacement_ += *bytes;
  return {};
}

Result<> GenerationLog::replaceSession(const RawFields& payload) {
  // The gathered text is taken out whatever comes of it, so a second commit needs a new start.
  const std::optional<std::string> document = std::exchange(replacement_, std::nullopt);
  // The digest covers the joined document and is checked before the session is touched, so a lost
  // or doubled chunk leaves the session as it was.
  if (!document || digest::sha256Hex(*document) != TRY(payload.requiredText("sha256")))
    return fail(Error::InvalidReplacement);
  // The document also decides about the running turn: without one in it, an earlier checkpoint is
  // gone.
  running_ = TRY(readSessionDocument(*document, session_));
  return {};
}

Result<> GenerationLog::take(const Event& event) {
  const RawFields& payload = event.payload;
  session_.updatedMs = event.timeMs;
  // Both sides are equal in the two wrong cases: a second start when already started, and any
  // other event before the start.
  if (started_ == (event.kind == "session_started")) return fail(Error::InvalidSessionFormat);
  if (event.kind == "session_started") return start(payload);
  if (event.kind == "preferences_changed") return changePreferences(payload);
  if (event.kind == "workspace_rebound") {
    session_.workspace = TRY(payload.requiredText("workspace_root"));
  } else if (event.kind == "history_turn_committed") {
    addFrame(session_, TRY(readTurnFrame(payload.rawValue("turn").value_or(""))), event.timeMs);
    session_.language = text::trim(TRY(payload.requiredText("conversation_language")));
    // The committed turn takes the place of the checkpoint; if that were kept, finish() would add
    // it as a further entry.
    running_.reset();
  } else if (event.kind == "recovery_checkpoint_set") {
    // An unreadable checkpoint costs only the unfinished turn, not the session. The one before it
    // is dropped as well, since it is out of date.
    auto turn = readCheckpoint(payload.rawValue("checkpoint").value_or(""));
    if (!turn) log::trace("convert", "event=checkpoint_ignored session={} seq={}", session_.id, event.seq);
    running_ = turn ? std::optional(std::move(*turn)) : std::nullopt;
  } else if (event.kind == "recovery_checkpoint_cleared") {
    running_.reset();
  } else if (event.kind == "state_replacement_started") {
    // Starting anew throws away chunks gathered by a replacement that was not committed.
    replacement_ = "";
  } else if (event.kind == "state_replacement_chunk") {
    return takeChunk(payload);
  } else if (event.kind == "state_replacement_committed") {
    return replaceSession(payload);
  } else if (event.kind != "usage_checkpointed") {
    return fail(Error::InvalidSessionFormat);
  }
  return {};
}

// Also called after a bad line when recovering, where it still fails if not even the start was
// read.
Result<> GenerationLog::finish() {
  if (!started_) return fail(Error::InvalidSessionFormat);
  if (running_) addFrame(session_, std::move(*running_), session_.updatedMs);
  return {};
}

// Each write of the log was finished by a marker that says how far it reaches.
Result<std::uint64_t> committedLength(const fs::Folder& folder, const std::string& id,
                                      const std::string& generation) {
  constexpr std::size_t largestMarker = 16'384;
  // The generation comes from the log and becomes part of a file name, so its length and
  // characters are checked first.
  if (!text::isName(generation, 32, "")) return fail(Error::InvalidSessionFormat);
  const std::string name = fmt::format("commit.{}.json", generation);
  const std::string marker = TRY(fs::readFile(folder, name, {.limit = largestMarker, .followLinks = false}));
  RawFields fields;
  TRY(fields.splitObject(marker));
  if (TRY(fields.requiredText("session_id")) != id || TRY(fields.requiredU64("schema_version")) != 1)
    return fail(Error::InvalidSessionFormat);
  return fields.requiredU64("through_event_log_bytes");
}

}  // namespace

Result<> readGenerationLog(const fs::Folder& folder, PreviousSession& session, bool recover) {
  const fs::File file = TRY(fs::openRegularFile(folder, "events.jsonl"));
  // This reader serves just the first line, as the generation is needed to find the marker. The
  // reader below starts again at the first byte and takes that line as an event too.
  EventLines first(file);
  const std::optional<std::string_view> head = TRY(first.next());
  if (!head) return fail(Error::InvalidSessionFormat);
  const std::string generation = TRY(parseEvent(*head)).generation;
  const std::uint64_t length = TRY(fs::fileLength(file));
  const auto end = committedLength(folder, session.id, generation);
  if (!end && !recover) return fail(end.error());
  // A marker that reaches behind the end of the file means that part of the log is lost.
  if (end && *end > length && !recover) return fail(Error::InvalidSessionFormat);

  // A marker of 500 in a file of 700 bytes leaves the last 200 unread. When recovering, a missing
  // marker means the whole file, and one of 500 in a file of 300 is cut to 300.
  EventLines lines(file, std::min(end.value_or(length), length));
  GenerationLog log(session);
  for (std::uint64_t seq = 1;; ++seq) {
    std::optional<std::string_view> line = TRY(lines.next());
    if (!line) return log.finish();
    std::string repaired;
    if (!utf8::isValid(*line)) line = repaired = utf8::repaired(*line);
    // Gathers the three checks and the change itself in one result, so that every failure goes the
    // same way below.
    const auto taken = [&]() -> Result<> {
      const Event event = TRY(parseEvent(*line));
      if (event.seq != seq) return fail(Error::NonContiguousSequence);
      if (event.generation != generation) return fail(Error::GenerationChanged);
      return log.take(event);
    }();
    if (taken) continue;
    if (!recover) return fail(taken.error());
    session.damage = fmt::format("events.jsonl line {} makes no sense ({})", seq, errorName(taken.error()));
    return log.finish();
  }
}

}  // namespace tarv::sessions
