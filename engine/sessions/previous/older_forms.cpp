/*
 * Opens sessions of the older forms and brings both to the same shape. If authority.json exists,
 * the generation log holds the session and display.json may add a title; otherwise session.json
 * holds everything. Images are numbered last, once all entries are in place, because the numbers
 * run through the whole session.
 */
#include "engine/sessions/previous/older_forms.h"

#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/previous/generation_log.h"
#include "engine/sessions/previous/session_document.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t largestNote = 16'384;
constexpr std::size_t largestDocument = 1u << 30;

Result<> readWithAuthority(const fs::Folder& folder, std::string_view authority, PreviousSession& session,
                           bool recover) {
  const auto record = json::parseObject(authority);
  // The record must name this very session before its log is read.
  if (!record || json::textMember(*record, "session_id") != session.id)
    return fail(Error::InvalidSessionFormat);
  TRY(readGenerationLog(folder, session, recover));
  // The title is a mere extra: if the file is missing or can't be parsed, the session opens
  // without it.
  const auto display = fs::readFile(folder, "display.json", {.limit = largestNote, .followLinks = false});
  const auto shown = display ? json::parseObject(*display) : std::nullopt;
  if (shown && json::stringMember(*shown, "title")) session.title = *json::stringMember(*shown, "title");
  return {};
}

Result<> readForm(const fs::Folder& folder, PreviousSession& session, bool recover) {
  // A change from one form to the other that was never finished: neither can be trusted.
  if (!recover && fs::exists(folder, "authority.pending.json"))
    return fail(Error::SessionAuthorityBoundaryUnavailable);
  // Only a missing file leads on to session.json. Any other error ends the reading, so that an
  // unreadable record isn't mistaken for the other form.
  const auto authority =
      TRY(fs::ifExists(fs::readFile(folder, "authority.json", {.limit = largestNote, .followLinks = false})));
  if (authority) return readWithAuthority(folder, *authority, session, recover);

  std::string text =
      TRY(fs::readFile(folder, "session.json", {.limit = largestDocument, .followLinks = false}));
  // Repaired before it is split, so that the fields and the document reader work on the same text.
  if (!utf8::isValid(text)) text = utf8::repaired(text);
  RawFields fields;
  if (!fields.splitObject(text)) return fail(Error::InvalidSessionFormat);
  const auto version = fields.optU64("schema_version");
  // Two layers: the first is a version that can't be read as a number, the second is none at all.
  if (!version || !*version) return fail(Error::InvalidSessionFormat);
  if (**version != 1 && **version != 2) return fail(Error::UnsupportedSessionSchema);
  std::optional<InterruptedTurn> running = TRY(readSessionDocument(text, session, recover));
  // The turn that was still running comes behind the history, with the time of the session's last
  // change.
  if (running) addFrame(session, std::move(*running), session.updatedMs);
  return {};
}

}  // namespace

Result<> readOlderForm(const fs::Folder& folder, PreviousSession& session, bool recover) {
  session.olderForm = true;
  TRY(readForm(folder, session, recover));
  numberImages(session);
  return {};
}

}  // namespace tarv::sessions
