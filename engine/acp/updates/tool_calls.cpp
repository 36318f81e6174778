/*
 * Follows tool calls by their id and turns what happens to them into updates for the client. The
 * public methods take one mutex, and the private ones expect it to be held. An entry is made when
 * a call is announced, gathers preview, file and output while the tool runs, and is marked closed
 * once its end was sent. A call whose announcement failed keeps that failure and gets no closing
 * update. onResult() has to come before the ended event, which uses what it stored.
 */
#include "engine/acp/updates/tool_calls.h"

#include "engine/acp/updates/agent_text.h"
#include "engine/acp/updates/update_texts.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/call_titles.h"

namespace tarv::acp {
namespace {

// In bytes: how much of the latest output is kept for clients that don't append.
constexpr std::size_t shownOutput = 4096;

// The name of the subagent that makes the call: "subagent:scout:7".
std::string_view agentOf(std::string_view callId) {
  constexpr std::string_view prefix = "subagent:";
  if (!callId.starts_with(prefix)) return {};
  callId.remove_prefix(prefix.size());
  const std::size_t end = callId.find(':');
  // "subagent:scout:7" gives "scout"; without a second colon there is no name, and the call counts
  // as the session's own.
  return end == callId.npos ? "" : callId.substr(0, end);
}

}  // namespace

Result<> ToolCallUpdates::announce(const ToolCall& call, std::string_view title) {
  const std::lock_guard lock(mutex_);
  const Error failure = announceLocked(call, title).failure;
  return failure == Error::None ? Result<>() : fail(failure);
}

bool ToolCallUpdates::announced(std::string_view callId) const {
  const std::lock_guard lock(mutex_);
  const auto found = calls_.find(callId);
  return found != calls_.end() && found->second.failure == Error::None;
}

ToolCallUpdates::Call& ToolCallUpdates::announceLocked(const ToolCall& call, std::string_view title) {
  // The entry exists before anything is sent, so a failed announcement is remembered too and not
  // tried again.
  const auto [entry, first] = calls_.try_emplace(call.id);
  if (!first) return entry->second;
  // Runs with the mutex held: it must not call this object's public methods, which would lock it a
  // second time.
  if (beforeAnnouncement_) beforeAnnouncement_();
  ToolCallView view = viewer_.view(call, nullptr, title);
  if (const std::string_view agent = agentOf(call.id); !agent.empty())
    view.title = std::string(agent) + ": " + view.title;
  entry->second.hostedSearch = tools::isHostedSearch(call.name);
  if (const auto sent = send(updates::toolCall(view)); !sent) entry->second.failure = sent.error();
  return entry->second;
}

void ToolCallUpdates::onEvent(const ToolEvent& event) {
  const std::lock_guard lock(mutex_);
  const ToolCall call{.id = event.callId, .name = event.toolName, .arguments = event.arguments};
  switch (event.kind) {
    case ToolEvent::Kind::announced:  // its arguments are still to come, but for searches of the provider
      if (tools::isHostedSearch(event.toolName))
        announceLocked({.id = call.id, .name = call.name, .arguments = "{}"}, event.title);
      return;
    case ToolEvent::Kind::started:
      // Does nothing for a call that was announced before; then just the change of status goes
      // out.
      announceLocked(call, event.title);
      (void)send(updates::toolCallChange({.id = call.id, .status = ToolCallStatus::inProgress}));
      return;
    case ToolEvent::Kind::progress:
      (void)send(
          updates::toolCallChange({.id = call.id, .status = ToolCallStatus::inProgress, .text = event.text}));
      return;
    case ToolEvent::Kind::ended:
      return end(event);
    case ToolEvent::Kind::allEnded:
      return;  // closeOpen() follows, with the reason
  }
}

void ToolCallUpdates::onResult(const ToolCall& call, const ToolRunResult& result) {
  // The text meant for display wins over the output that the tool returned.
  const std::string& output = result.displayText.empty() ? result.output.text : result.displayText;
  std::optional<std::string> preview;
  if (!output.empty()) preview = outputPreview(call.name, output, result.output.failed);
  const std::lock_guard lock(mutex_);
  Call* known = find(call.id);
  // A result doesn't announce its call: without an entry it is dropped.
  if (!known) return;
  known->preview = std::move(preview);
  known->file = result.file;
}

// Announces a call that ended without having started, so that the client has something to close.
void ToolCallUpdates::end(const ToolEvent& event) {
  Call& call =
      announceLocked({.id = event.callId, .name = event.toolName, .arguments = event.arguments}, event.title);
  const bool completed = event.outcome == ToolOutcome::completed;
  std::string text;
  if (call.hostedSearch) {
    text = completed ? "Web search completed" : "Web search failed";
  } else {
    // Comes before the choice of text, since the flush may add the last bytes to `shown`.
    flushLocked(event.callId, call);
    // `shown` is filled just for clients that don't append; they would otherwise lose the output
    // they see to the closing text. Next comes the preview from onResult(), then one made of the
    // event's own text.
    text = !call.shown.empty() ? call.shown
           : call.preview      ? *call.preview
                               : outputPreview(event.toolName, event.text, !completed);
  }
  closeLocked(call, {.id = event.callId,
                     .status = completed ? ToolCallStatus::completed : ToolCallStatus::failed,
                     .text = text.empty() ? std::nullopt : std::optional<std::string_view>(text),
                     .file = call.file ? &*call.file : nullptr,
                     .workspace = viewer_.workspace(),
                     .commandRecord = event.commandRecord});
}

void ToolCallUpdates::progress(std::string_view callId, std::string_view line) {
  const std::string text = linksToMarkdown(line);
  const std::lock_guard lock(mutex_);
  (void)send(updates::toolCallChange({.id = callId, .status = ToolCallStatus::inProgress, .text = text}));
}

void ToolCallUpdates::output(std::string_view callId, OutputStream stream, std::string_view bytes) {
  const std::lock_guard lock(mutex_);
  Call* call = find(callId);
  if (!call) return;
  // Each stream has its own remainder, so bytes of the two never mix in one character. If a piece
  // ends with the first byte of a two-byte character, that byte waits here and is sent with the
  // next piece.
  std::string& cut = call->cut[static_cast<std::size_t>(stream)];
  cut += bytes;
  const std::size_t whole = utf8::wholeLength(cut);
  std::string text = text::toValidUtf8(std::string_view(cut).substr(0, whole));
  cut.erase(0, whole);
  sendOutput(callId, *call, std::move(text));
}

void ToolCallUpdates::flushOutput(std::string_view callId) {
  const std::lock_guard lock(mutex_);
  if (Call* call = find(callId)) flushLocked(callId, *call);
}

// Doesn't ask whether the call is closed, because this work goes on after the call's end; the
// client must only have been told of the call.
void ToolCallUpdates::workEnded(std::string_view callId) {
  const std::lock_guard lock(mutex_);
  if (const auto call = calls_.find(callId); call != calls_.end() && call->second.failure == Error::None)
    (void)send(updates::workEnded(callId));
}

void ToolCallUpdates::flushLocked(std::string_view id, Call& call) {
  // Whatever is left is an incomplete character; it is made valid UTF-8, as no more bytes are
  // awaited. Emptying it keeps a second flush from sending it again.
  for (std::string& cut : call.cut) sendOutput(id, call, text::toValidUtf8(std::exchange(cut, {})));
}

void ToolCallUpdates::sendOutput(std::string_view id, Call& call, std::string text) {
  if (text.empty()) return;
  text = linksToMarkdown(text);
  if (!clientAppends_) {
    call.shown += text;
    if (call.shown.size() > shownOutput) {
      // With 4200 bytes the cut starts at 104, then moves forward past continuation bytes so that
      // the kept text begins with a whole character.
      std::size_t start = call.shown.size() - shownOutput;
      while (start < call.shown.size() && utf8::isContinuation(call.shown[start])) ++start;
      call.shown.erase(0, start);
    }
    // The new piece alone would replace what the client shows, so it gets the whole kept end
    // again.
    text = call.shown;
  }
  (void)send(updates::toolCallText(id, text));
}

void ToolCallUpdates::close(std::string_view callId, ToolCallStatus status, std::string_view text) {
  const std::lock_guard lock(mutex_);
  Call* call = find(callId);
  if (!call) return;
  flushLocked(callId, *call);
  closeLocked(*call, {.id = callId, .status = status, .text = text});
}

void ToolCallUpdates::closeOpen(std::string_view text) {
  const std::lock_guard lock(mutex_);
  for (auto& [id, call] : calls_) {
    // Subagents' calls stay open, since their work may outlast the prompt's own calls.
    if (call.closed || call.failure != Error::None || !agentOf(id).empty()) continue;
    flushLocked(id, call);
    closeLocked(call, {.id = id, .status = ToolCallStatus::failed, .text = text});
  }
}

void ToolCallUpdates::closeLocked(Call& call, const updates::ToolCallChange& end) {
  if (call.closed || call.failure != Error::None) return;
  // A failed send leaves the call open, so that a later close can try again. It must also precede
  // the reset below, because `end` may point to the file held in `call`.
  if (!send(updates::toolCallChange(end))) return;
  // Frees the gathered output but keeps the entry, so the same id is neither announced nor closed
  // a second time.
  call = {.closed = true, .hostedSearch = call.hostedSearch};
}

ToolCallUpdates::Call* ToolCallUpdates::find(std::string_view id) {
  const auto found = calls_.find(id);
  return found == calls_.end() ? nullptr : &found->second;
}

Result<> ToolCallUpdates::send(std::string_view update) {
  const auto sent = updates_.send(update);
  // Traced here because most callers go on without looking at the result.
  if (!sent) log::trace("acp", "event=tool_update_not_sent error={}", errorName(sent.error()));
  return sent;
}

}  // namespace tarv::acp
