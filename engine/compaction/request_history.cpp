#include "engine/compaction/request_history.h"

#include <fmt/format.h>

#include "engine/compaction/block.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::history {
namespace {

constexpr std::string_view continuedContext =
    "This session is being continued from earlier compacted context. The summary below covers the earlier "
    "portion "
    "of the conversation.\n\n{}\n\nRecent conversation turns are preserved verbatim.\nContinue the "
    "conversation from "
    "where it left off without asking the user to repeat context. Resume directly.";
constexpr std::string_view turnAborted =
    "<turn_aborted>\nThe previous turn ended before completion. Any tools or commands may have partially "
    "executed. "
    "Do not continue this request unless the user explicitly asks to continue.\n</turn_aborted>";
constexpr std::string_view endedEarly = "The previous response ended before completion.";
constexpr std::string_view abortedResult = "aborted by user";

ModelMessage message(Role role, std::string text, MessageOrigin origin = MessageOrigin::other) {
  ModelMessage made{.role = role, .origin = origin};
  made.text = std::move(text);
  return made;
}

const UserInput* inputOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->user;
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted ? &interrupted->user : nullptr;
}

const TurnRecord& recordOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return answered->turn;
  return std::get<InterruptedTurn>(frame).turn;
}

// A turn by which a cut-off one was taken up again has the note about it for a prompt.
bool isResumed(const ConversationFrame& frame) {
  const UserInput* input = inputOf(frame);
  return input && input->text == resumeNote::unfinished;
}

bool isFruitlessResume(const ConversationFrame& frame) {
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted && isResumed(frame) && ranNothing(*interrupted);
}

// What the model is told at the start of a resumed turn: whether anything may have run before.
std::string_view resumeNoteFor(Frames before) {
  while (!before.empty() && isFruitlessResume(before.back())) before = before.first(before.size() - 1);
  const auto* cutOff = before.empty() ? nullptr : std::get_if<InterruptedTurn>(&before.back());
  return cutOff && !ranNothing(*cutOff) ? resumeNote::unfinished : resumeNote::unanswered;
}

// The provider and model that a provider's own summary is bound to, and how many turns after it still are.
struct ReplayScope {
  std::optional<ModelRef> source;
  std::uint64_t turns = 0;
};

struct ProviderSummary {
  compaction::ProviderBlock block;
  ModelRef source;
};

std::optional<ProviderSummary> providerSummary(const std::string& summary) {
  if (!summary.contains(R"("provider":{)")) return std::nullopt;
  auto state = compaction::parseState(summary);
  if (!state || !state->provider) return std::nullopt;
  auto provider = providers::parseProviderName(state->provider->provider);
  if (!provider) return std::nullopt;
  ModelRef source{std::move(*provider), state->provider->model};
  return ProviderSummary{std::move(*state->provider), std::move(source)};
}

ReplayScope scopeAt(Frames before) {
  for (std::uint64_t passed = 0; passed < before.size(); ++passed) {
    const auto* summary = std::get_if<CompactedSummary>(&before[before.size() - 1 - passed]);
    if (!summary) continue;
    auto provider = providerSummary(summary->summary);
    if (!provider) return {};
    return {provider->source, provider->block.keptTurns - std::min(provider->block.keptTurns, passed)};
  }
  return {};
}

void appendSummary(Messages& to, const CompactedSummary& frame, ReplayScope& scope) {
  auto block = compaction::expandSummary(frame.summary);
  std::string text = block ? std::move(*block) : fmt::format(fmt::runtime(continuedContext), frame.summary);
  scope = {};
  auto provider = providerSummary(frame.summary);
  if (!provider) {
    to.push_back(message(Role::user, std::move(text), MessageOrigin::summary));
    return;
  }
  ModelMessage made = message(Role::assistant, std::move(provider->block.text), MessageOrigin::summary);
  made.replay = ProviderReplay{provider->source, std::move(provider->block.partsJson)};
  made.fallbackText = std::move(text);
  to.push_back(std::move(made));
  scope = {std::move(provider->source), provider->block.keptTurns};
}

std::string interruptedReply(const InterruptedTurn& turn) {
  std::string text = turn.assistant.value_or("");
  if (turn.completedTools.empty()) return text;
  std::size_t count = turn.completedTools.size();
  return fmt::format("{}{}Interrupted by user after completing {} tool call{}: {}", text,
                     text.empty() ? "" : "\n\n", count, count == 1 ? "" : "s",
                     fmt::join(turn.completedTools, ", "));
}

ModelMessage abortedCall(const InterruptedTurn& turn) {
  ModelMessage made = message(Role::tool, std::string(abortedResult));
  made.callId = turn.call->id;
  made.toolName = turn.call->name;
  made.isError = true;
  constexpr std::size_t longestHandle = 128;
  const auto& output = turn.command ? turn.command->replay : std::nullopt;
  if (output && !output->handle.empty() && output->handle.size() <= longestHandle)
    made.text += fmt::format(
        "\n<command_output_handle>{}</command_output_handle>\nFull captured command output is available "
        "through "
        "read_tool_result with this handle.",
        output->handle);
  return made;
}

void appendInterruption(Messages& to, const InterruptedTurn& turn, bool resumed) {
  std::string reply = turn.assistant.value_or("");
  if (turn.call) {
    ModelMessage made = message(Role::assistant, interruptedReply(turn));
    made.calls = {*turn.call};
    to.push_back(std::move(made));
    to.push_back(abortedCall(turn));
  } else if (resumed) {
    if (!reply.empty()) to.push_back(message(Role::assistant, std::move(reply)));
  } else if (!turn.completedTools.empty()) {
    to.push_back(message(Role::assistant, interruptedReply(turn)));
  } else {
    to.push_back(
        message(Role::assistant, fmt::format("{}{}{}", reply, reply.empty() ? "" : "\n\n", endedEarly)));
  }
  if (!resumed) to.push_back(message(Role::user, std::string(turnAborted)));
}

void appendSteering(Messages& to, const SteeringEntry& entry) {
  constexpr std::string_view opening = "<tarv_recovery_prompt>\n";
  constexpr std::string_view closing = "\n</tarv_recovery_prompt>";
  if (entry.assistantPrefix && !entry.assistantPrefix->empty())
    to.push_back(message(Role::assistant, *entry.assistantPrefix));
  std::string_view text = entry.text;
  // The engine's own words to a model whose answer was cut off.
  if (text.size() >= opening.size() + closing.size() && text.starts_with(opening) &&
      text.ends_with(closing)) {
    text.remove_prefix(opening.size());
    text.remove_suffix(closing.size());
    to.push_back(message(Role::user, std::string(text)));
    return;
  }
  ModelMessage made = message(Role::user, entry.text);
  bool fromProgram = std::ranges::any_of(std::array{agents::subagentReport, agents::subagentMessage,
                                                    agents::monitorMessage, agents::monitorOutput},
                                         [&](std::string_view label) { return text.starts_with(label); });
  made.sealed = fromProgram;
  made.steering = !fromProgram;
  to.push_back(std::move(made));
}

ModelMessage toolMessage(const ToolResult& result) {
  ModelMessage made = message(Role::tool, result.output);
  made.callId = result.callId;
  made.toolName = result.toolName;
  made.isError = result.failed;
  made.truncated = result.truncated;
  made.resultImages = result.images;
  made.hasToolResult = !result.images.empty();
  made.imageHandle = result.imageHandle;
  return made;
}

}  // namespace

bool ranNothing(const InterruptedTurn& turn) {
  return !turn.call && turn.completedTools.empty() && turn.turn.steps.empty();
}

void appendExecutionMessages(Messages& to, const TurnRecord& turn) {
  auto note = turn.contextNotes.begin();
  auto steering = turn.steering.begin();
  for (std::size_t step = 0; step <= turn.steps.size(); ++step) {
    bool last = step == turn.steps.size();
    for (; note != turn.contextNotes.end() && (last || note->afterSteps <= step); ++note) {
      ModelMessage made = message(Role::system, note->text);
      made.injected = true;
      to.push_back(std::move(made));
    }
    for (; steering != turn.steering.end() && (last || steering->afterSteps <= step); ++steering)
      appendSteering(to, *steering);
    if (last) break;

    const ModelStep& taken = turn.steps[step];
    if (!taken.calls.empty() || taken.replay || (taken.assistant && !taken.assistant->empty())) {
      ModelMessage made = message(Role::assistant, taken.assistant.value_or(""));
      made.calls = taken.calls;
      made.replay = taken.replay;
      to.push_back(std::move(made));
    }
    for (const ToolResult& result : taken.results) to.push_back(toolMessage(result));
    for (const ToolResult& result : taken.results)
      for (const std::string& feedback : result.permissionFeedback)
        to.push_back(message(Role::user, feedback));
  }
}

void appendFrameMessages(Messages& to, Frames frames, std::size_t start, std::size_t end, bool resuming) {
  ReplayScope scope = scopeAt(frames.first(start));
  for (std::size_t at = start; at < end; ++at) {
    const ConversationFrame& frame = frames[at];
    if (const auto* summary = std::get_if<CompactedSummary>(&frame)) {
      appendSummary(to, *summary, scope);
      continue;
    }
    std::optional<ModelRef> bound = scope.turns > 0 ? scope.source : std::nullopt;
    if (bound) --scope.turns;
    bool resumed = at + 1 < frames.size() && isResumed(frames[at + 1]);
    if (resumed && isFruitlessResume(frame)) continue;
    if (resuming && at + 1 == end) resumed = true;

    const std::size_t first = to.size();
    const UserInput& user = *inputOf(frame);
    const TurnRecord& record = recordOf(frame);
    ModelMessage prompt =
        message(Role::user, isResumed(frame) ? std::string(resumeNoteFor(frames.first(at))) : user.text,
                MessageOrigin::turnPrompt);
    prompt.images = user.images;
    prompt.effortChange = record.effortUpdate;
    to.push_back(std::move(prompt));
    appendExecutionMessages(to, record);
    if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) {
      if (!answered->assistant.empty() || answered->replay) {
        ModelMessage made = message(Role::assistant, answered->assistant);
        made.replay = answered->replay;
        to.push_back(std::move(made));
      }
    } else {
      appendInterruption(to, std::get<InterruptedTurn>(frame), resumed);
    }
    if (!bound) continue;
    for (std::size_t i = first; i < to.size(); ++i)
      if (to[i].replay && !reasoning::bindingMatches(to[i].replay->source, *bound)) to[i].replay.reset();
  }
}

void appendAllFrameMessages(Messages& to, Frames frames) {
  appendFrameMessages(to, frames, 0, frames.size(), false);
}

void appendResumedMessages(Messages& to, Frames frames) {
  if (frames.empty()) return;
  appendFrameMessages(to, frames, 0, frames.size() - 1, false);
  appendFrameMessages(to, frames, frames.size() - 1, frames.size(), true);
}

}  // namespace tarv::history
