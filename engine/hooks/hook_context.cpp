/*
 * Connects one turn with the registry of hooks. inputFor adds what the turn knows, such as
 * session, agent and folder, to what an event tells; fire waits for the outcome and passes its
 * notices to the user, while fireInBackground returns no outcome. mayLoad puts a memory of earlier
 * answers in front of the registry, and advise and adviceOn keep decisions by call under a lock.
 */
#include "engine/hooks/hook_context.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/text/display_text.h"

namespace tarv {

hooks::EventInput HookContext::inputFor(HookEvent event, std::string subject,
                                        std::vector<hooks::Field> fields) const {
  // Must be worked out before `subject` is moved away below.
  std::string other = otherName(subject);
  return {.event = event,
          .subject = std::move(subject),
          .otherName = std::move(other),
          .fields = std::move(fields),
          .sessionId = turn_.sessionId,
          .agent = turn_.agent,
          .turnId = turn_.id,
          .folder = turn_.folder,
          .permissionMode = std::string(turn_.permissionMode()),
          .surface = turn_.surface};
}

hooks::Outcome HookContext::fire(HookEvent event, std::string subject, std::vector<hooks::Field> fields,
                                 const CancelToken& cancel) {
  hooks::Outcome outcome =
      registry_.run(inputFor(event, std::move(subject), std::move(fields)), {.cancel = cancel});
  // A notice of a changed hook file is told once, since it would come back with every event.
  for (const hooks::Notice& notice : outcome.notices)
    turn_.tell(hooks::noticeLine(notice), notice.isWarning(), notice.kind == hooks::Notice::Kind::changed);
  return outcome;
}

void HookContext::fireInBackground(HookEvent event, std::string subject, std::vector<hooks::Field> fields) {
  registry_.runInBackground(inputFor(event, std::move(subject), std::move(fields)));
}

// Files are loaded again in every turn; hooks are asked once about each text.
bool HookContext::mayLoad(std::string_view path, std::string_view text, bool nested,
                          const CancelToken& cancel) {
  constexpr HookEvent event = HookEvent::instructionsLoaded;
  const std::string reason = nested ? "nested_traversal" : "session_start";
  // Without a listening hook the text is not even hashed.
  if (!listens(event, reason)) return true;
  // The text is part of the key by its digest, so an edited file is asked about again, as is the
  // same file in another session.
  const std::string key = fmt::format("{} {} {}", digest::sha256Hex(text), turn_.sessionId, path);
  if (const auto known = registry_.rememberedAnswer(key)) return *known;
  const hooks::Outcome outcome = registry_.run(
      inputFor(event, reason, {hooks::textField("file_path", path), hooks::textField("load_reason", reason)}),
      {.cancel = cancel});
  const bool keeps = outcome.decision != hooks::Decision::deny;
  // A hook that failed has not refused, and may answer next time.
  const bool failed = std::ranges::any_of(outcome.notices, &hooks::Notice::isWarning);
  // A refusal beside a warning holds for this time only and is asked again. A cancelled run is not
  // remembered either, as some hooks may not have been asked.
  if (!outcome.cancelled && (keeps || !failed)) registry_.rememberAnswer(key, keeps);
  return keeps;
}

void HookContext::advise(std::string callId, hooks::Decision decision) {
  std::lock_guard guard(mutex_);
  // A later decision on the same call replaces the earlier one.
  advice_[std::move(callId)] = decision;
}

hooks::Decision HookContext::adviceOn(const std::string& callId) const {
  std::lock_guard guard(mutex_);
  const auto found = advice_.find(callId);
  // A call without advice gives none, and looking does not add an entry.
  return found == advice_.end() ? hooks::Decision::none : found->second;
}

std::string hooks::contextBlock(HookEvent event, std::string_view context, std::string_view tool) {
  // The tool attribute appears only when a tool is named: <hook-context event="PostToolUse"
  // tool="x">.
  return fmt::format("<hook-context event=\"{}\"{}>\n{}\n</hook-context>", eventName(event),
                     tool.empty() ? "" : fmt::format(" tool=\"{}\"", tool), context);
}

std::string hooks::endedTurnMessage(std::string_view reason) {
  // The reason may come from a hook's output, so it is sanitized before the user sees it.
  return "A hook ended the turn: " + text::sanitized(reason);
}

}  // namespace tarv
