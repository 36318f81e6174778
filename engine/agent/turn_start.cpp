/*
 * Takes a turn from the user's request to its result: builds the shared TurnState, fills it before
 * the first model call, lets TurnDriver run it, and hands whatever ending comes out to finishTurn.
 * TurnStart does the filling in a fixed order: image checks, past conversation, prompt,
 * instructions, and last a save of the record. A failure on that way ends the turn as failed
 * without asking the model. The request is used up, since its prompt and its cancel token are
 * moved out of it.
 */
#include <fmt/format.h>

#include <unordered_set>

#include "engine/agent/prompt_checks.h"
#include "engine/agent/request_images.h"
#include "engine/agent/tool_history.h"
#include "engine/agent/turn_driver.h"
#include "engine/base/clock.h"
#include "engine/base/env.h"
#include "engine/compaction/request_history.h"
#include "engine/config/value_words.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv {
namespace {

constexpr std::string_view restartNotice =
    "Runtime context: tarv restarted since this session was last active, so earlier shell session_id handles "
    "no "
    "longer exist; stopping or interacting with them fails with ExecutionNotFound. Their processes are "
    "normally "
    "terminated when tarv exits but can survive an unclean exit, so check for a survivor before starting a "
    "duplicate. Otherwise start fresh shell sessions instead of reusing earlier handles.";

// A turn before its first step.
class TurnStart {
 public:
  TurnStart(TurnState& turn, TurnRequest& request) : turn_(turn), request_(request) {}

  // LATER: hooks, skills and compacted sessions add their texts here.
  Result<> run() {
    // Ids are checked before anything is stored, so a prompt with a bad id never reaches
    // storeImages.
    TRY(checkImages());
    if (turn_.host.storeImages && !request_.prompt.images.empty())
      TRY(turn_.host.storeImages(request_.prompt));
    readPrompt();
    explainMissingFastMode();
    TRY(addHistory());
    TRY(addContext());
    turn_.record.turnId = request_.id;
    // addHistory must have run by now: it still reads the prompt's text and images, and on a
    // resume it puts the marker in as the text that the record then keeps.
    turn_.record.user = std::move(request_.prompt);
    turn_.record.authority.model = turn_.options.model;
    turn_.record.turn.effort = turn_.options.effort;
    // What the user has asked is on the disk before anybody answers.
    return turn_.host.saveStep ? turn_.host.saveStep(turn_.record) : Result<>();
  }

 private:
  // Ids 1, 2, 1 fail at the third image. A prompt without images passes.
  Result<> checkImages() const {
    std::unordered_set<std::uint64_t> seen;
    for (const ImageEntry& image : request_.prompt.images) {
      if (image.id == 0) return fail(Error::InvalidImageId);
      if (!seen.insert(image.id).second) return fail(Error::DuplicateImageId);
    }
    return {};
  }

  void readPrompt() {
    const UserInput& prompt = request_.prompt;
    // A greeting counts as one only where it opens a conversation. The same words after an earlier
    // turn, beside an image or on a resume get an ordinary turn, and so does every prompt when the
    // flag is switched off.
    turn_.greeting = request_.history.empty() && prompt.images.empty() && !request_.resume &&
                     env::flagDefaultOn("TARV_TRIVIAL_FAST_PATH") && prompts::isBareGreeting(prompt.text);
    if (turn_.options.languageControl && !request_.resume && prompts::readsAsEnglish(prompt.text))
      turn_.language = text::Script::latin;
  }

  // The user asked for it, and the model may well have it: only its list could not be loaded.
  void explainMissingFastMode() const {
    const TurnOptions& run = turn_.options;
    // Without a failure reported by the host nothing is said, even if the model lacks fast mode.
    // Ultrafast runs are left out altogether.
    const bool missing = run.fast && !run.ultrafast && !turn_.capabilities.supportsFast;
    const auto failure =
        missing && turn_.host.catalogueFailure ? turn_.host.catalogueFailure() : std::nullopt;
    if (!failure) return;
    const bool gateway = run.model.provider.kind == ProviderKind::gateway;
    turn::sayOperational(
        turn_,
        *failure == CatalogFailureReason::transport
            ? fmt::format(
                  "tarv couldn't connect to {} to load the model catalog, so fast mode is off until it "
                  "loads. Check your network connection or firewall.",
                  gateway ? "AI Gateway" : "the model provider")
            : "Fast mode is unavailable for this model right now; continuing at standard speed.");
  }

  Result<> addHistory() {
    auto history = request_.history;
    UserInput& prompt = request_.prompt;
    std::string text = prompt.text;
    if (request_.resume) {
      history = history::withoutIdleResumes(history);
      // Here the two texts part: the model reads the whole resume prompt, made from the history,
      // while the record keeps only the marker.
      text = history::resumePrompt(history);
      prompt.text = resumeNote::unfinished;  // by which the history knows a resumed turn
    }
    history::appendFrameMessages(turn_.messages, history, request_.resume);
    // This call and the next see past turns only, because the prompt is not in the messages yet.
    TRY(history::projectProviderReplays(turn_.messages, *turn_.options.provider, turn_.options.model));
    history::rewriteOldCalls(turn_.messages, turn_.host.tools);
    turn_.messages.push_back({.role = Role::user,
                              .origin = MessageOrigin::turnPrompt,
                              .text = std::move(text),
                              .images = prompt.images});
    if (request_.restarted) turn::addNote(turn_, std::string(restartNotice));
    return {};
  }

  // The surroundings stand above the standing instructions, as they were when the session began.
  Result<> addContext() {
    TRY(turn::noteContextChange(turn_));
    const std::vector<std::string>& baseline = turn_.context.baseline();
    const auto instruct = [this](const std::vector<std::string>& texts) {
      for (const std::string& text : texts) {
        if (!text.empty()) turn_.instructions.push_back({.role = Role::system, .text = text});
      }
    };
    instruct(baseline);
    instruct(turn_.options.instructions);
    // The mark goes on the last of the lasting texts. What systemBlocks returns is added behind it
    // and so can change without touching the part before the mark. The check is needed because
    // back() on an empty list is undefined.
    if (!turn_.instructions.empty()) turn_.instructions.back().cacheBreakpoint = true;
    if (turn_.host.systemBlocks) instruct(TRY(turn_.host.systemBlocks()));
    if (!baseline.empty()) turn_.record.turn.runtimeContext = baseline;
    return {};
  }

  TurnState& turn_;
  TurnRequest& request_;
};

// One leading plus is taken off before parsing, so +5000 and 5000 both give 5000. Text that is no
// whole number gives 0.
std::uint64_t turnInputLimit() {
  const std::string_view text = env::get("TARV_TURN_INPUT_LIMIT").value_or("");
  return settings::parseWholeNumber(text.substr(text.starts_with('+') ? 1 : 0)).value_or(0);
}

// What the host knows comes first, asked for without waiting; if it has no answer, the provider's
// own word is taken.
ModelCapabilities capabilitiesOf(const TurnHost& host, const TurnOptions& options) {
  if (host.modelInfo) {
    if (auto known = host.modelInfo(options.model.model, false)) return std::move(*known);
  }
  return options.provider->capabilities(options.model.model);
}

}  // namespace

TurnResult agent::startTurn(TurnHost& host, const TurnOptions& options, TurnRequest request) {
  ProviderMemory ownMemory;
  ProviderMemory& memory = request.memory ? *request.memory : ownMemory;
  std::string model = providers::callKey(options.model.provider, options.model.model);
  // The memory belongs to one model. If the key differs it is emptied in place, so a caller that
  // passed its own memory sees the reset too. ownMemory is declared above the turn because the
  // turn may refer to it until the end.
  if (memory.model != model) memory = {.model = std::move(model)};
  TurnState turn{.host = host,
                 .options = options,
                 .id = request.id,
                 .cancel = std::move(request.cancel),
                 .signals = request.signals,
                 .memory = memory,
                 .capabilities = capabilitiesOf(host, options),
                 .openRetries = request.retries,
                 .inputLimit = turnInputLimit(),
                 .context = ContextUpdates(request.history),
                 .credential = options.credential,
                 .startedAtMs = clock::nowMs()};
  const bool crashLoop = request.crashes >= 3;
  const Result<> started = TurnStart(turn, request).run();
  if (!started)
    return turn::finishTurn(turn, {.reason = "error", .end = TurnEnd::failed, .error = started.error()});
  // With 2 crashes the turn runs once more, with 3 it ends here. The start has been run all the
  // same, so the record holds the prompt and the commit keeps it beside the failure.
  if (crashLoop) {
    return turn::finishTurn(
        turn,
        Ending::failed("crash_loop",
                       "This turn crashed tarv three times, so tarv stopped it. Send a message to go on.",
                       Error::CrashLoop));
  }
  return turn::finishTurn(turn, TurnDriver(turn).run());
}

}  // namespace tarv
