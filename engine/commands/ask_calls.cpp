#include "engine/commands/ask_calls.h"

#include "engine/base/system/clock.h"
#include "engine/commands/ask_tool_record.h"
#include "engine/tools/call_titles.h"

namespace tarv {
void AskCalls::onEvent(const ToolEvent& event) {
  using Kind = ToolEvent::Kind;
  switch (event.kind) {
    case Kind::announced:
      return announce(event);
    case Kind::started:
      return start(event);
    case Kind::progress:
      if (!event.text.empty()) output_.progress(event.text);
      return;
    case Kind::ended:
      return end(event);
    case Kind::allEnded:
      return endOpen(ToolOutcome::cancelled, {});
  }
}

AskCalls::OpenCall& AskCalls::open(const ToolEvent& event) {
  auto found = std::ranges::find(open_, event.callId, &OpenCall::id);
  if (found == open_.end()) {
    open_.push_back({.number = opened_++, .call = {.id = event.callId}, .startedAtMs = clock::nowMs()});
    found = open_.end() - 1;
  }
  if (!event.toolName.empty()) found->call.name = event.toolName;
  if (!event.arguments.empty()) found->call.arguments = event.arguments;
  return *found;
}

void AskCalls::announce(const ToolEvent& event) {
  const std::lock_guard lock(mutex_);
  show(open(event), event.title);
}

// A change of a file is told once it is done, with its size.
void AskCalls::show(OpenCall& call, const std::string& title) {
  if (!output_.showsProgress() || title.empty() || title == call.shown ||
      tools::isFileMutationTool(call.call.name))
    return;
  call.shown = title;
  if (std::erase(silenced_, title) == 0) output_.line(title);
}

// Whether the end tells more than the beginning.
bool AskCalls::isNews(const OpenCall& call, const ToolEvent& event) {
  if (event.title.empty() || call.endTold || event.outcome == ToolOutcome::cancelled) return false;
  const bool agent = event.toolName == "subagent" && event.title != call.shown;
  return event.outcome != ToolOutcome::completed || call.shown.empty() || agent;
}

void AskCalls::showEnd(const OpenCall& call, const ToolEvent& event) {
  const bool comesAgain =
      event.outcome == ToolOutcome::deferred || event.text.starts_with("Not executed: ") || !call.startTold;
  if (event.outcome != ToolOutcome::completed && comesAgain && !call.shown.empty())
    silenced_.push_back(call.shown);
  if (!output_.showsProgress() || !isNews(call, event)) return;
  if (event.outcome == ToolOutcome::deferred && std::exchange(putOff_, event.title) == event.title) return;
  output_.line(event.title);
}

void AskCalls::start(const ToolEvent& event) {
  const std::lock_guard lock(mutex_);
  OpenCall& call = open(event);
  if (std::exchange(call.startTold, true)) return;
  call.startedAtMs = clock::nowMs();
  show(call, event.title);
  if (output_.tells(AskFormat::events)) {
    output_.event(
        ask::writeToolStart(call.call, ask::callTarget(tools_, call.call, workspace_), call.startedAtMs));
  }
}

void AskCalls::onResult(const ToolCall& call, const Result<ToolRunResult>& result) {
  if (output_.tells(AskFormat::text) || !result) return;
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(open_, call.id, &OpenCall::id);
  if (found != open_.end()) found->output = result->output;
}

void AskCalls::toldOf(const ToolCall& call) {
  const std::lock_guard lock(mutex_);
  open({.callId = call.id}).endTold = true;
}

void AskCalls::end(const ToolEvent& event) {
  const std::lock_guard lock(mutex_);
  open(event);
  const auto found = std::ranges::find(open_, event.callId, &OpenCall::id);
  OpenCall call = std::move(*found);
  open_.erase(found);

  if (output_.tells(AskFormat::text)) return showEnd(call, event);
  const std::int64_t now = clock::nowMs();
  if (output_.tells(AskFormat::events)) {
    const std::string start =
        call.startTold
            ? ""
            : ask::writeToolStart({.id = call.call.id, .name = call.call.name}, {}, call.startedAtMs);
    output_.event(start + ask::writeToolEnd(call.call, event.outcome, event.text, call.startedAtMs, now));
  }
  if (!call.output) call.output = ToolOutput::failure(event.text);
  AskToolCall record = ask::recordCall(call.call, *call.output, event.outcome);
  record.startedAtMs = call.startedAtMs;
  record.endedAtMs = now;
  records_.emplace(call.number, std::move(record));
}

void AskCalls::endOpen(ToolOutcome outcome, std::string_view error) {
  const std::lock_guard lock(mutex_);
  const std::int64_t now = clock::nowMs();
  for (const OpenCall& call : open_) {
    if (!call.startTold || !output_.tells(AskFormat::events)) continue;
    output_.event(ask::writeToolEnd(call.call, outcome, error, call.startedAtMs, now));
  }
  open_.clear();
  silenced_.clear();
}

std::vector<AskToolCall> AskCalls::takeRecords() {
  const std::lock_guard lock(mutex_);
  std::vector<AskToolCall> records;
  for (auto& [number, record] : std::exchange(records_, {})) records.push_back(std::move(record));
  return records;
}

}  // namespace tarv
