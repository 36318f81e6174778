/*
 * Reads a session kept as one JSON document into a PreviousSession, and offers the steps by which
 * turns, permissions and image numbers get into one. The document's history is first read into
 * frames beside the session; the entries are replaced after the last step that can fail, so an
 * error leaves the conversation alone. For a document that begins with a summary, replacedTurns
 * decides which earlier entries stay in front, and addFrame then appends the frames in order.
 * numberImages goes over the entries separately, because it has to know the numbers in use
 * anywhere before it gives out new ones.
 */
#include "engine/sessions/previous/session_document.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/sessions/previous/turn_records.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view placeholder = "[Image #";

// The numbers by which a prompt names its images, each with its place in the text.
struct Named {
  std::uint64_t id = 0;
  std::size_t at = 0;
  std::size_t size = 0;
};
// Keeps the place of the number alone, so that it can be replaced within its brackets: "[Image
// #12]" at the start of a text gives id 12 at 8 with size 2. A placeholder without a closing
// bracket or with something else than a number is passed over.
std::vector<Named> namedImages(std::string_view text) {
  std::vector<Named> found;
  for (std::size_t at = text.find(placeholder); at != text.npos; at = text.find(placeholder, at + 1)) {
    const std::size_t first = at + placeholder.size();
    const std::size_t end = text.find(']', first);
    const auto id = text::parseNumber<std::uint64_t>(text.substr(first, end - first));
    if (end != text.npos && id) found.push_back({*id, first, end - first});
  }
  return found;
}

// A document that begins with a summary lacks the turns that it replaced. Those which the session has stay,
// up to the first that the document has, too. Else there may be what the user said in them.
std::vector<PreviousEntry> replacedTurns(std::vector<PreviousEntry> earlier,
                                         std::span<const ConversationFrame> frames,
                                         std::vector<std::string> prompts, std::int64_t timeMs) {
  // Without a summary in front nothing of the earlier entries stays: the document's own turns take
  // their place.
  if (frames.empty() || !std::holds_alternative<CompactedSummary>(frames[0])) return {};
  const auto isSame = [](const PreviousEntry& entry, const ConversationFrame& frame) {
    return entry.frame == frame;
  };
  // If the session has A, B, C and the document has a summary, C, D, then C is the first that both
  // have, and A and B stay. When they share none, the earlier entries stay whole.
  earlier.erase(std::find_first_of(earlier.begin(), earlier.end(), frames.begin(), frames.end(), isSame),
                earlier.end());
  if (!earlier.empty()) return earlier;
  // The prompts are used when no earlier entry is left, so that a turn can't appear both as it was
  // and as a bare prompt.
  for (std::string& prompt : prompts) {
    AnsweredTurn turn{.user = {.text = std::move(prompt)}, .assistant = "(The answer was not kept.)"};
    earlier.push_back({.frame = std::move(turn), .timeMs = timeMs});
  }
  return earlier;
}

}  // namespace

// The oldest sessions counted the images of each prompt from 1, and kept no numbers with them.
void numberImages(PreviousSession& session) {
  // 0 means that an image has no number. Counting it as taken keeps it from being given out and
  // sends images without a placeholder to `next`.
  std::set<std::uint64_t> taken{0};
  for (PreviousEntry& entry : session.entries)
    if (const UserInput* user = inputOf(std::as_const(entry.frame)))
      for (const ImageEntry& image : user->images) taken.insert(image.id);
  std::uint64_t next = 1;
  for (PreviousEntry& entry : session.entries) {
    UserInput* user = inputOf(entry.frame);
    if (!user) continue;
    std::vector<Named> names = namedImages(user->text);
    // The first placeholder belongs to the first image, and so on. Surplus placeholders are cut
    // off; images without one get an empty Named of size 0, for which the text isn't touched.
    names.resize(user->images.size());
    for (std::size_t i = 0; i < names.size(); ++i) {
      ImageEntry& image = user->images[i];
      if (image.id != 0) {
        // An image that has its number keeps it, and clearing the name leaves its placeholder
        // alone.
        names[i] = {};
        continue;
      }
      while (taken.contains(next)) ++next;
      // The number in the text is kept if it is free. When two prompts both say "[Image #1]" for
      // images without numbers, the first keeps 1; for the second 1 is taken, so it gets 2 and its
      // text becomes "[Image #2]".
      image.id = taken.contains(names[i].id) ? next : names[i].id;
      taken.insert(image.id);
    }
    for (std::size_t i = names.size(); i-- > 0;)  // from the end, so that the places before it stay
      if (names[i].size != 0)
        user->text.replace(names[i].at, names[i].size, std::to_string(user->images[i].id));
  }
}

void takePermissions(Result<PermissionState> permissions, PreviousSession& session) {
  // The flag has to be set before the value is moved out. Permissions that can't be read become
  // default ones.
  session.permissionsDropped = !permissions;
  session.permissions = std::move(permissions).value_or(PermissionState());
}

void addFrame(PreviousSession& session, ConversationFrame frame, std::int64_t timeMs) {
  PreviousEntry entry{.frame = std::move(frame), .timeMs = timeMs};
  if (std::holds_alternative<CompactedSummary>(entry.frame)) {
    const auto isSummary = [](const PreviousEntry& earlier) {
      return std::holds_alternative<CompactedSummary>(earlier.frame);
    };
    const auto last = std::find_if(session.entries.rbegin(), session.entries.rend(), isSummary);
    // Counts the entries since the last summary: after a summary, A, B it is 2. Without an earlier
    // summary the search ends at rend() and the count is that of all entries.
    entry.keptFrom.turn = static_cast<std::size_t>(last - session.entries.rbegin());
  }
  session.entries.push_back(std::move(entry));
}

Result<std::optional<InterruptedTurn>> readSessionDocument(std::string_view text, PreviousSession& session,
                                                           bool recover) {
  RawFields fields;
  std::optional<InterruptedTurn> running;
  // A lambda, so that the errors which TRY returns from it come together in one place below.
  auto read = [&]() -> Result<> {
    TRY(fields.splitObject(text));
    if (TRY(fields.requiredText("id")) != session.id) return fail(Error::InvalidSessionFormat);
    const std::vector<std::string_view> history = TRY(splitArray(fields.rawValue("history").value_or("[]")));
    std::vector<ConversationFrame> frames;
    for (std::string_view json : history) {
      auto frame = readTurnFrame(json);
      if (!frame && !recover) return fail(frame.error());
      if (!frame) {
        // The number counts from 1: with two good frames the note says turn 3. Later turns aren't
        // looked at, even if they could be read.
        session.damage = fmt::format("turn {} of the history makes no sense", frames.size() + 1);
        break;
      }
      frames.push_back(std::move(*frame));
    }

    const std::optional<std::string> workspace = TRY(fields.optText("workspace_root"));
    const std::optional<std::string> origin = TRY(fields.optText("origin_workspace_root"));
    session.workspace = workspace.value_or("");
    session.originWorkspace = origin.value_or(session.workspace);
    session.createdMs = static_cast<std::int64_t>(TRY(fields.requiredU64("created_at_ms")));
    session.updatedMs = static_cast<std::int64_t>(TRY(fields.requiredU64("updated_at_ms")));
    session.language = text::trim(TRY(fields.requiredText("conversation_language")));
    if (const auto binding = fields.rawValue("preferences"))
      session.binding = TRY(parseBinding(*binding)).binding;
    // Preferences that can't be read fail the document; permissions are replaced by default ones
    // instead.
    if (const auto permissions = fields.rawValue("permission_state"))
      takePermissions(parsePermissions(*permissions), session);
    const std::optional<bool> child = TRY(fields.optBool("subagent_child"));
    session.child = child.value_or(false);

    std::vector<std::string> prompts;
    // A frame was read, so history[0] exists. The prompts are read before the entries are moved,
    // because this can still fail.
    if (!frames.empty()) prompts = TRY(readReplacedPrompts(history[0]));
    session.entries =
        replacedTurns(std::move(session.entries), frames, std::move(prompts), session.updatedMs);
    for (ConversationFrame& frame : frames) addFrame(session, std::move(frame), session.updatedMs);
    // A checkpoint that can't be read is passed over, and the session is read without a turn to go
    // on with.
    if (const auto checkpoint = fields.rawValue("recovery_checkpoint"))
      if (auto turn = readCheckpoint(*checkpoint)) running = std::move(*turn);
    return {};
  };
  if (auto done = read(); !done) {
    const Error error = done.error();
    // Errors about the form of the JSON become InvalidSessionFormat; others reach the caller as
    // they are.
    return fail(error == Error::BadBody || error == Error::SyntaxError ? Error::InvalidSessionFormat : error);
  }
  return running;
}

}  // namespace tarv::sessions
