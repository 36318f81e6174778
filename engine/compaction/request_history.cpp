/*
 * Rebuilds the messages for a model from the stored frames of a conversation. appendFrameMessages
 * walks the frames in order: a summary becomes one message, and a turn becomes its prompt, its
 * steps and its end. Turns that were cut off and taken up again are joined, so that the model
 * isn't told to drop work that goes on. A summary bound to a provider also limits which replays
 * the turns right after it may keep. dropVisionExchanges and projectProviderReplays then fit
 * finished messages to a target model.
 */
#include "engine/compaction/request_history.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/compaction/block.h"
#include "engine/conversation/history_messages.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::compaction {
namespace {

constexpr std::string_view continuedContext =
    "This session is being continued from earlier compacted context. The summary below covers the earlier "
    "portion of the conversation.\n\n{}\n\nRecent conversation turns are preserved verbatim.\nContinue the "
    "conversation from where it left off without asking the user to repeat context. Resume directly.";
constexpr std::string_view turnAborted =
    "<turn_aborted>\nThe previous turn ended before completion. Any tools or commands may have partially "
    "executed. Do not continue this request unless the user explicitly asks to continue.\n</turn_aborted>";
// Stands in for a list of completed tools when there is none.
constexpr std::string_view endedEarly = "The previous response ended before completion.";
constexpr std::string_view savedOutput =
    "\n<command_output_handle>{}</command_output_handle>\nFull captured command output is available through "
    "read_tool_result with this handle.";

// A turn by which a cut-off one was taken up again has the note about it for a prompt.
bool isResumed(const ConversationFrame& frame) {
  // A resumed turn is known by its prompt alone, which must equal the note exactly.
  const UserInput* input = inputOf(frame);
  return input && input->text == resumeNote::unfinished;
}

// Nothing ran in it: no tool and no part of an answer that called one.
bool ranNothing(const InterruptedTurn& turn) {
  return !turn.call && turn.completedTools.empty() && turn.turn.steps.empty();
}

// The engine was started again and stopped before it did anything.
bool isIdleResume(const ConversationFrame& frame) {
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted && isResumed(frame) && ranNothing(*interrupted);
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
  // A cheap look at the text first, so that a summary without a provider's block is never parsed.
  if (!summary.contains(R"("provider":{)")) return std::nullopt;
  auto state = compaction::parseState(summary);
  if (!state || !state->provider) return std::nullopt;
  auto provider = base::parseProviderName(state->provider->provider);
  if (!provider) return std::nullopt;
  // The model is copied here, before the next line moves the provider block away.
  ModelRef source{std::move(*provider), state->provider->model};
  return ProviderSummary{std::move(*state->provider), std::move(source)};
}

// Each summary starts the scope anew, so a binding never reaches past the next summary. The
// provider's own summary goes out as the assistant's message with its replay, and the plain text
// goes along as fallbackText. Without one, the plain text is a message of the user.
void appendSummary(Conversation& to, const CompactedSummary& frame, ReplayScope& scope) {
  auto block = compaction::expandSummary(frame.summary);
  std::string text = block ? std::move(*block) : fmt::format(continuedContext, frame.summary);
  scope = {};
  auto provider = providerSummary(frame.summary);
  if (!provider) {
    to.push_back({.role = Role::user, .origin = MessageOrigin::summary, .text = std::move(text)});
    return;
  }
  to.push_back({.role = Role::assistant,
                .origin = MessageOrigin::summary,
                .text = std::move(provider->block.text),
                .replay = ProviderReplay{provider->source, std::move(provider->block.partsJson)},
                .fallbackText = std::move(text)});
  scope = {std::move(provider->source), provider->block.keptTurns};
}

// With no text and the completed tools read and grep, this gives "Interrupted by user after
// completing 2 tool calls: read, grep".
std::string interruptedReply(const InterruptedTurn& turn) {
  std::string text = turn.assistant.value_or("");
  if (turn.completedTools.empty()) return text;
  std::size_t count = turn.completedTools.size();
  return fmt::format("{}{}Interrupted by user after completing {} tool call{}: {}", text,
                     text.empty() ? "" : "\n\n", count, count == 1 ? "" : "s",
                     fmt::join(turn.completedTools, ", "));
}

// Requires turn.call. Model APIs commonly refuse a call that has no result, so the open one gets
// an error result right behind it.
void appendOpenCall(Conversation& to, const InterruptedTurn& turn) {
  constexpr std::size_t longestHandle = 128;
  std::string result = "aborted by user";
  const auto& output = turn.command ? turn.command->replay : std::nullopt;
  // An empty handle, or one over 128 bytes, is left out, and the result then says only that the
  // call was aborted.
  if (output && !output->handle.empty() && output->handle.size() <= longestHandle)
    result += fmt::format(savedOutput, output->handle);
  to.push_back({.role = Role::assistant, .text = interruptedReply(turn), .calls = {*turn.call}});
  to.push_back({.role = Role::tool,
                .text = std::move(result),
                .callId = turn.call->id,
                .toolName = turn.call->name,
                .isError = true});
}

// goesOn means that the next turn takes this one up again. Then only the reply or the open call is
// kept, since the resuming prompt tells the model how to proceed. Otherwise the assistant's
// message says how the turn ended, and a user message asks the model not to continue it.
void appendInterruption(Conversation& to, const InterruptedTurn& turn, bool goesOn) {
  std::string reply = turn.assistant.value_or("");
  if (turn.call) {
    appendOpenCall(to, turn);
  } else if (!goesOn) {
    std::string text = interruptedReply(turn);
    if (turn.completedTools.empty()) text += fmt::format("{}{}", text.empty() ? "" : "\n\n", endedEarly);
    to.push_back({.role = Role::assistant, .text = std::move(text)});
  } else if (!reply.empty()) {
    to.push_back({.role = Role::assistant, .text = std::move(reply)});
  }
  if (!goesOn) to.push_back({.role = Role::user, .text = std::string(turnAborted)});
}

// The message is copied, changed and put back whole. An empty replay removes the old one and
// leaves the text and calls as they are.
void setReplay(Conversation& messages, std::size_t at, Shared<ProviderReplay> replay) {
  ModelMessage changed = messages[at];
  changed.replay = std::move(replay);
  messages.replace(at, std::move(changed));
}

// The frame must be a turn, as its record and input are read without a check. The prompt is passed
// in because that of a resumed turn can differ from the stored text.
void appendTurn(Conversation& to, const ConversationFrame& frame, std::string_view prompt, bool goesOn) {
  const TurnRecord& record = *recordOf(frame);
  ModelMessage began = conversation::promptMessage(*inputOf(frame), prompt);
  began.effortChange = record.effortUpdate;
  to.push_back(std::move(began));
  conversation::appendExecutionMessages(to, record);
  const auto* answered = std::get_if<AnsweredTurn>(&frame);
  if (!answered)
    appendInterruption(to, std::get<InterruptedTurn>(frame), goesOn);
  else if (!answered->assistant.empty() || answered->replay)
    to.push_back({.role = Role::assistant, .text = answered->assistant, .replay = answered->replay});
}

}  // namespace

// Looks only at the end and stops at the first frame that is something else. The result is a view
// of the same frames.
std::span<const ConversationFrame> withoutIdleResumes(std::span<const ConversationFrame> frames) {
  while (!frames.empty() && isIdleResume(frames.back())) frames = frames.first(frames.size() - 1);
  return frames;
}

// Idle resumes are skipped to find the turn that was really cut off. If that turn ran a tool or a
// step, or a summary stands in its place, the model is told of unfinished work. An answered turn
// or an empty history gives the other note.
std::string_view resumePrompt(std::span<const ConversationFrame> frames) {
  frames = withoutIdleResumes(frames);
  const auto* cutOff = frames.empty() ? nullptr : std::get_if<InterruptedTurn>(&frames.back());
  // What a summary has taken the place of may have run.
  const bool worked = cutOff ? !ranNothing(*cutOff)
                             : !frames.empty() && std::holds_alternative<CompactedSummary>(frames.back());
  return worked ? resumeNote::unfinished : resumeNote::unanswered;
}

void appendFrameMessages(Conversation& to, std::span<const ConversationFrame> frames, bool resuming) {
  ReplayScope scope;
  for (std::size_t at = 0; at < frames.size(); ++at) {
    const ConversationFrame& frame = frames[at];
    if (const auto* summary = std::get_if<CompactedSummary>(&frame)) {
      appendSummary(to, *summary, scope);
      continue;
    }
    std::optional<ModelRef> bound = scope.turns > 0 ? scope.source : std::nullopt;
    // Counts down for every turn, also for an idle resume that is skipped below.
    if (bound) --scope.turns;
    bool last = at + 1 == frames.size();
    // The frames can't show whether the last turn goes on, so the caller says it.
    bool goesOn = last ? resuming : isResumed(frames[at + 1]);
    // Take a cut-off turn that used tools, an idle resume and a resume that was answered. The idle
    // one is skipped, and the last gets its prompt from the first, as resumePrompt looks past the
    // idle one too. An idle resume at the very end is kept.
    if (!last && goesOn && isIdleResume(frame)) continue;  // the engine stopped again before any work

    const std::size_t first = to.size();
    appendTurn(to, frame, isResumed(frame) ? resumePrompt(frames.first(at)) : inputOf(frame)->text, goesOn);
    // The turns kept with a provider's summary may hold replays from another provider or model.
    // Those are removed and the messages stay.
    for (std::size_t i = first; bound && i < to.size(); ++i)
      if (to[i].replay && !base::bindingMatches(to[i].replay->source, *bound)) setReplay(to, i, {});
  }
}

// Takes out the calls of the vision tool together with their results, as one without the other
// would leave a broken pair. The new list replaces messages only at the end, so a failing
// filterReplay leaves them unchanged.
Result<> dropVisionExchanges(Conversation& messages, const ProviderBackend& provider,
                             const ModelRef& target) {
  const auto isVision = [](const ToolCall& call) { return call.name == "vision"; };
  const auto callsVision = [&](const ModelMessage& message) {
    return std::ranges::any_of(message.calls, isVision);
  };
  if (std::ranges::none_of(messages, callsVision)) return {};
  Conversation kept;
  for (const ModelMessage& message : messages) {
    if (message.role == Role::tool && message.toolName == "vision") continue;
    ModelMessage rest = message;
    if (std::erase_if(rest.calls, isVision) > 0) {
      // Nothing is left to say in such a message, so it goes with its replay. One that called
      // vision and another tool stays with the other call.
      if (rest.calls.empty() && rest.text.empty()) continue;
      // The replay still holds the removed call, so it is filtered down to the calls that remain.
      // If the provider returns no parts, the message goes on without a replay.
      if (rest.replay && base::bindingMatches(rest.replay->source, target)) {
        auto parts = TRY(provider.filterReplay(*rest.replay, rest.calls, !rest.text.empty(), true));
        rest.replay.reset();
        if (parts) rest.replay = ProviderReplay{.source = target, .parts = std::move(*parts)};
      }
    }
    kept.push_back(std::move(rest));
  }
  messages = std::move(kept);
  return {};
}

// Concerns only assistant messages without text whose replay is bound to the target. Messages are
// changed in place, so after an error the ones before it keep their new replays.
Result<> projectProviderReplays(Conversation& messages, const ProviderBackend& provider,
                                const ModelRef& target) {
  for (std::size_t at = 0; at < messages.size(); ++at) {
    const ModelMessage& message = messages[at];
    if (message.role != Role::assistant || !message.text.empty() || !message.replay ||
        !base::bindingMatches(message.replay->source, target))
      continue;
    std::optional<std::string> parts =
        TRY(provider.filterReplay(*message.replay, message.calls, false, true));
    // No parts at all also differs from the old ones, so that case goes on and removes the replay.
    // An unchanged replay is left without a copy of its message.
    if (parts == message.replay->parts) continue;
    log::trace("agent", "event=replay_projected message={} bytes={}", at, parts ? parts->size() : 0);
    setReplay(messages, at,
              parts ? Shared<ProviderReplay>(ProviderReplay{message.replay->source, std::move(*parts)})
                    : Shared<ProviderReplay>());
  }
  return {};
}

}  // namespace tarv::compaction
