/*
 * Takes a request from the prompt hooks to the end of its turn. startTurn lets the hooks change or
 * refuse the prompt, settles what the model can do and builds the TurnState. TurnStart then fills
 * in the messages, notes and instructions and saves the first record, and TurnDriver runs the
 * steps. A refused prompt returns before there is a TurnState; after that point each path ends in
 * one call of finishTurn. TurnStart uses up the request, so the order in which its parts are read
 * matters.
 */
#include "engine/agent/turn/turn_start.h"

#include <fmt/format.h>

#include <ranges>
#include <unordered_set>

#include "engine/agent/model/effort.h"
#include "engine/agent/model/provider_memory.h"
#include "engine/agent/model/request_images.h"
#include "engine/agent/turn/prompt_checks.h"
#include "engine/agent/turn/tool_images.h"
#include "engine/agent/turn/turn_driver.h"
#include "engine/agent/turn/turn_history.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/base/digest/digest.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/compaction/request_history.h"
#include "engine/config/values/value_words.h"
#include "engine/conversation/history_messages.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/providers/effort_check.h"
#include "engine/providers/model_ids.h"

namespace tarv {
namespace {

// remembersShells looks for this exact text among the notes of past turns. With other words here,
// notices in saved sessions are no longer recognised and the model is told again.
constexpr std::string_view restartNotice =
    "Runtime context: tarv restarted since this session was last active, so earlier shell session_id handles "
    "no longer exist; stopping or interacting with them fails with ExecutionNotFound. Their processes are "
    "normally terminated when tarv exits but can survive an unclean exit, so check for a survivor before "
    "starting a duplicate. Otherwise start fresh shell sessions instead of reusing earlier handles.";

// Whether the model may count on a shell session that ended with the last tarv, or a command may have
// outlived it.
bool remembersShells(std::span<const ConversationFrame> history) {
  // Goes from the newest turn back, and the first turn that settles the question ends the search.
  for (const ConversationFrame& frame : history | std::views::reverse) {
    const TurnRecord* turn = recordOf(frame);
    if (!turn) return true;  // a summary may speak of one
    // A command may have been started whose result was never kept.
    if (std::holds_alternative<InterruptedTurn>(frame) && !turn->steps.empty()) return true;
    for (const ModelStep& step : turn->steps) {
      for (const ToolResult& result : step.results) {
        // Searches the raw output for the quoted key without parsing it, so a text that merely
        // quotes the key counts too; that costs one notice more.
        if (result.output.contains("\"session_id\"")) return true;
      }
    }
    // Checked after the results of the same turn: the notice was added when that turn began, so a
    // handle found in its results is newer than the notice and needs another one.
    if (std::ranges::find(turn->contextNotes, restartNotice, &ContextNote::text) != turn->contextNotes.end())
      return false;
  }
  return false;
}

constexpr const char* unknownImages =
    "Unable to verify image support for this model, so the image was not sent. Try again later, choose "
    "another model, or remove the image.";

// Says which model and which login a record was made under. dropOthersReplays compares it with
// that of the interrupted turn, so both have to be built here in the same way.
ModelAuthority authorityOf(const TurnState& turn) {
  ModelAuthority authority{.model = turn.options.model};
  if (!turn.credential) return authority;
  authority.credential = turn.credential->kind;
  // The zero byte keeps the two ids apart: "ab" with "c" and "a" with "bc" would otherwise give
  // the same digest.
  const std::string account =
      turn.credential->accountId.value_or("") + '\0' + turn.credential->teamId.value_or("");
  // The separator alone has size 1, so only a larger text holds an id. With neither id there is no
  // identity, rather than a digest that all such logins would share.
  if (account.size() > 1) authority.credentialIdentity = digest::sha256(account);
  return authority;
}

// A turn before its first step.
class TurnStart {
 public:
  // `hookContext` is what hooks add to the prompt; may be empty.
  TurnStart(TurnState& turn, TurnRequest& request, std::string hookContext)
      : turn_(turn), request_(request), hookContext_(std::move(hookContext)) {}

  Result<> run() {
    // Comes before storeImages, so that a prompt with bad ids stores nothing.
    TRY(checkImages());
    if (!request_.prompt.images.empty()) TRY(turn_.host.recorder.storeImages(request_.prompt));
    explainUnfitImages();
    readPrompt();
    // Fills the messages that dropOthersReplays and explainMissingCatalogue go through, so it
    // precedes both.
    TRY(addHistory());
    dropOthersReplays();
    explainMissingCatalogue();
    explainMissingTools();
    explainUnknownEffort();
    TRY(addContext());
    turn_.record.turnId = request_.id;
    // Moves the prompt away. Whatever reads request_.prompt, such as addRequestedSkills within
    // addContext, has to be done by now.
    turn_.record.user = std::move(request_.prompt);
    turn_.record.authority = authorityOf(turn_);
    // Where the session's effort is tracked, the record keeps the first one, and the change to the
    // present one stands in effortUpdate.
    turn_.record.turn.effort = turn_.firstEffort.value_or(turn_.options.effort);
    // What the user has asked is on the disk before anybody answers.
    return turn_.host.recorder.saveStep(turn_.record);
  }

 private:
  Result<> checkImages() const {
    std::unordered_set<std::uint64_t> seen;
    for (const ImageEntry& image : request_.prompt.images) {
      if (image.id == 0) return fail(Error::InvalidImageId);
      // Ids 1, 2, 1 fail at the third image.
      if (!seen.insert(image.id).second) return fail(Error::DuplicateImageId);
    }
    return {};
  }

  // What a provider wants back of its own answers holds only under the login that they were made for.
  void dropOthersReplays() {
    // Matters only to a turn that goes on from an interrupted one; under the same model and login
    // the replays stay.
    if (!turn_.interrupted || turn_.interrupted->authority == authorityOf(turn_)) return;
    for (std::size_t at = 0; at < turn_.messages.size(); ++at) {
      if (!turn_.messages[at].replay || turn_.messages[at].fallbackText) continue;
      // Works on a copy and puts it back through replace(); the message keeps everything but its
      // replay.
      ModelMessage message = turn_.messages[at];
      message.replay.reset();
      turn_.messages.replace(at, std::move(message));
    }
  }

  // The model only hears where they are.
  void explainUnfitImages() const {
    for (const ImageEntry& image : request_.prompt.images) {
      if (!model::isUnfit(image)) continue;
      turn_.host.view.notice(
          fmt::format(
              "Image #{} is larger than model servers take, and tarv could not read it to make a smaller "
              "copy, so the model doesn't see it. Attach a smaller copy.",
              image.id),
          NoticeLevel::warning, false);
    }
  }

  void explainMissingTools() const {
    if (!model::onlyTalks(turn_)) return;
    turn_.host.view.notice(
        fmt::format("{} can only talk: it calls no tools, as supports_tool_use says in settings.json, and so "
                    "can't read or change files.",
                    turn_.options.model.model),
        NoticeLevel::warning, true);
  }

  void readPrompt() {
    const UserInput& prompt = request_.prompt;
    // Only the very first prompt of a session can count as a greeting, and only without images;
    // the environment can turn this off.
    turn_.greeting = request_.history.empty() && prompt.images.empty() && !request_.resume &&
                     env::flagDefaultOn("TARV_TRIVIAL_FAST_PATH") && turn::isBareGreeting(prompt.text);
    // A resumed turn or another sender says nothing about the language that the user writes.
    const bool usersWords = prompt.sender == Sender::user && !request_.resume;
    if (turn_.options.languageControl && usersWords && turn::readsAsEnglish(prompt.text))
      turn_.language = text::Script::latin;
  }

  // Settings take any name; --effort has been checked before.
  void explainUnknownEffort() const {
    const ReasoningEffort& effort = turn_.options.effort;
    // Silent when the model lists no efforts, as there is nothing to check against, and when
    // effortInstruction has a text for this effort.
    if (turn_.capabilities.efforts.empty() || !model::effortInstruction(effort).empty()) return;
    const auto problem =
        providers::checkReasoningEffort(turn_.capabilities, effort, turn_.options.model.model);
    if (problem) turn_.host.view.notice(providers::fallbackNotice(*problem, {}), NoticeLevel::warning, true);
  }

  // What the run does without because the list of models could not be loaded.
  void explainMissingCatalogue() const {
    const TurnOptions& run = turn_.options;
    // Asking for ultrafast as well keeps this false, so the notices on fast mode are not shown
    // then.
    const bool slow = run.fast && !run.ultrafast && !turn_.capabilities.supports.fast;
    const std::string images = imagesLeftOut();
    if (!slow && images.empty()) return;
    const auto failure = turn_.host.facts.catalogueFailure();
    // Without a failure of the catalogue there is nothing to blame on it, and these notices would
    // mislead.
    if (!failure) return;
    // A failed connection gets one sentence for both losses: "earlier images" with fast mode off
    // reads "so earlier images aren't reaching the model and fast mode is off until it loads".
    // Other failures get a notice for each.
    if (*failure == CatalogFailureReason::transport) {
      const bool gateway = run.model.provider.kind == ProviderKind::gateway;
      turn::sayOperational(
          turn_, fmt::format("tarv couldn't connect to {} to load the model catalog, so {}{}{}{} until it "
                             "loads. Check your network connection or firewall.",
                             gateway ? "AI Gateway" : "the model provider", images,
                             images.empty() ? "" : " aren't reaching the model",
                             slow && !images.empty() ? " and " : "", slow ? "fast mode is off" : ""));
      return;
    }
    if (!images.empty()) {
      turn::sayOperational(
          turn_,
          fmt::format("{}{} aren't reaching the model right now because image support couldn't be confirmed "
                      "(model catalog unavailable). tarv will retry automatically as the catalog recovers.",
                      text::toUpper(images[0]), images.substr(1)));
    }
    if (slow)
      turn::sayOperational(
          turn_, "Fast mode is unavailable for this model right now; continuing at standard speed.");
  }

  // "earlier images", "images from tools" or both, where nobody knows whether the model takes images.
  std::string imagesLeftOut() const {
    if (turn_.capabilities.images != ImageSupport::unknown) return {};
    bool users = false, tools = false;
    // Written as at + 1 < size() because size() - 1 would wrap around on an empty list.
    for (std::size_t at = 0; at + 1 < turn_.messages.size(); ++at) {  // the last one is the prompt
      users |= !turn_.messages[at].images.empty();
      tools |= !turn_.messages[at].resultImages.empty();
    }
    return fmt::format("{}{}{}", users ? "earlier images" : "", users && tools ? " and " : "",
                       tools ? "images from tools" : "");
  }

  Result<> addHistory() {
    // Only this local view is narrowed for a resume. The effort and the shell check below go by
    // request_.history, which stays whole.
    auto history = request_.history;
    UserInput& prompt = request_.prompt;
    std::string text = prompt.text;
    if (request_.resume) {
      history = compaction::withoutIdleResumes(history);
      // The model reads this text, while the record keeps the fixed note that is put into
      // prompt.text next. The two must not be mixed up: promptMessage gets the text separately for
      // that reason.
      text = compaction::resumePrompt(history);
      prompt.text = resumeNote::unfinished;  // by which the history knows a resumed turn
    }
    // Empties turn_.messages first, so the prompt can only be added afterwards.
    TRY(turn::readHistory(turn_, history, request_.resume, !prompt.images.empty()));
    const ModelRef& model = turn_.options.model;
    if (model.provider.kind == ProviderKind::gateway && modelIds::acceptsEffortUpdates(model.model)) {
      // Both values are needed later: firstEffort for the record and for rereading after a
      // compaction, the change for the prompt's message just below.
      auto [first, change] =
          model::sessionEffort(request_.history, turn_.capabilities.efforts, turn_.options.effort);
      turn_.firstEffort = std::move(first);
      turn_.record.turn.effortUpdate = std::move(change);
    }
    ModelMessage message = conversation::promptMessage(prompt, text);
    message.effortChange = turn_.record.turn.effortUpdate;
    turn_.messages.push_back(std::move(message));
    // Refused together with others it may have been: who attaches an image again has it tried again.
    for (const ImageEntry& image : prompt.images) std::erase(turn_.memory.refused, model::digestOf(image));
    if (request_.restarted && remembersShells(request_.history))
      turn::addNote(turn_, {.text = std::string(restartNotice)});
    return {};
  }

  // Notes are added in a fixed order: changed surroundings, the hooks' context, the requested
  // skills, then a changed menu, which toolboxMenu adds while the instructions are put together.
  Result<> addContext() {
    TRY(turn::noteContextChange(turn_));
    if (!hookContext_.empty()) turn::addNote(turn_, {.text = std::move(hookContext_)});
    addRequestedSkills();
    turn::setInstructions(turn_, toolboxMenu());
    const std::vector<std::string>& baseline = turn_.context.baseline();
    if (!baseline.empty()) turn_.record.turn.runtimeContext = baseline;
    return {};
  }

  void addRequestedSkills() {
    // In a resumed turn addHistory has replaced the prompt's text with a fixed note, so there are
    // no words of the user to search for skills.
    if (request_.prompt.sender != Sender::user || request_.resume) return;
    TurnTools::RequestedSkills skills = turn_.host.tools.requestedSkills(request_.prompt.text);
    if (!skills.notice.empty()) turn_.host.view.notice(skills.notice, NoticeLevel::info, false);
    if (!skills.text.empty()) turn::addNote(turn_, {.text = std::move(skills.text)});
  }

  // The same in every turn of the session; a note tells what has changed since.
  std::string toolboxMenu() {
    compaction::PreparedMenu skills = turn_.host.tools.skillsWithoutToolbox(turn_.capabilities.contextWindow);
    if (!skills.warning.empty()) turn_.host.view.notice(skills.warning, NoticeLevel::info, true);
    // A text from here takes the place of the toolbox's menu, which is then neither restored nor
    // prepared.
    if (!skills.text.empty()) return std::move(skills.text);
    compaction::MenuContents contents = turn_.host.tools.toolboxMenu();
    std::optional<compaction::HeldMenu> held = compaction::restoreMenu(request_.history);
    // An empty toolbox ends it only if the history holds no menu. With one held, prepareMenu still
    // runs and can tell the model what has changed.
    if (contents.entries.empty() && !held) return {};
    contents.contextWindow = turn_.capabilities.contextWindow;
    compaction::PreparedMenu menu =
        compaction::prepareMenu(held, contents, request_.history, turn_.record.turn);
    if (!menu.warning.empty()) turn_.host.view.notice(menu.warning, NoticeLevel::info, true);
    if (!menu.changeNote.empty()) turn::addNote(turn_, {.text = menu.changeNote});
    return std::move(menu.text);
  }

  TurnState& turn_;
  // Used up by run(), which moves the prompt out; the caller must read what it needs before.
  TurnRequest& request_;
  std::string hookContext_;
};

// The session never hears of such a prompt: it may hold just what must not be sent.
TurnResult endBlocked(const TurnHost& host, std::uint64_t turnId, std::string refusal) {
  log::event({.turn = turnId}, "agent", "prompt_finish", "reason=prompt_blocked");
  host.view.notice(refusal, NoticeLevel::warning, false);
  // Reported as completed, not as failed. Neither the recorder nor the end hooks are called on
  // this path.
  host.view.turnFinished(turnId, TurnEnd::completed, StopReason::endTurn);
  return {.reason = "prompt_blocked", .message = std::move(refusal)};
}

// A limit that can't be read must not mean none: it is there for the money.
std::uint64_t turnInputLimit(const TurnHost& host) {
  const std::string_view text = text::trim(env::get("TARV_TURN_INPUT_LIMIT").value_or(""));
  // One leading plus is dropped, so "+200000" reads as 200000.
  const auto limit = values::parseWholeNumber(text.substr(text.starts_with('+') ? 1 : 0));
  if (!limit && !text.empty()) {
    host.view.notice(fmt::format("TARV_TURN_INPUT_LIMIT=\"{}\" is no whole number of tokens, such as 200000, "
                                 "so there is no limit.",
                                 text::truncateWithEllipsis(text::allocSanitized(text), 40)),
                     NoticeLevel::warning, true);
  }
  return limit.value_or(0);
}

// The first answer is worth no wait for the provider's list of models, unless the run asks for something that
// only the list can confirm.
ModelCapabilities capabilitiesOf(const TurnHost& host, const TurnOptions& options,
                                 const TurnRequest& request) {
  const ModelCapabilities builtIn = options.provider->capabilities(options.model.model);
  // Takes what is known without waiting, and what the provider's code says if that is nothing.
  const ModelCapabilities known = host.facts.modelInfo(options.model.model, false).value_or(builtIn);
  // An effort missing from the known list may just be news to it, so it makes the run wait; an
  // automatic effort never does.
  const bool effortKnown =
      options.effort.automatic() || std::ranges::find(known.efforts, options.effort) != known.efforts.end();
  const bool speedKnown =
      (!options.fast || known.supports.fast) && (!options.ultrafast || known.supports.ultrafast);
  // Images in earlier turns count as well as those of the prompt, since the history is sent along.
  const bool imagesKnown = known.images != ImageSupport::unknown ||
                           (request.prompt.images.empty() && !turn::holdsImages(request.history));
  if (effortKnown && speedKnown && imagesKnown) return known;
  // If the wait brings an error, the earlier knowledge has to do, so a turn is not stopped here.
  return host.facts.modelInfo(options.model.model, true).value_or(known);
}

}  // namespace

TurnResult turn::startTurn(TurnHost& host, const TurnOptions& options, TurnRequest request) {
  turn::PromptWord hooks;
  // A resumed turn brings no new words of the user, so there is nothing to ask the hooks.
  if (!request.resume) hooks = turn::askPromptHooks(host, request.prompt, request.cancel);
  if (!hooks.refusal.empty()) return endBlocked(host, request.id, std::move(hooks.refusal));
  ProviderMemory ownMemory;
  // A caller that lends no memory gets one that lasts for this turn only.
  ProviderMemory& memory = request.memory ? *request.memory : ownMemory;
  memory.use(base::callKey(options.model.provider, options.model.model));
  // Comes after the hooks, which may have changed the prompt, and before the state, which takes
  // the capabilities over.
  ModelCapabilities capabilities = capabilitiesOf(host, options, request);
  TurnState turn{.host = host,
                 .options = options,
                 .id = request.id,
                 .cancel = std::move(request.cancel),
                 .signals = request.signals,
                 .memory = memory,
                 .warmer = request.warmer,
                 .capabilities = std::move(capabilities),
                 .interrupted = request.interrupted,
                 .openRetries = request.retries,
                 .inputLimit = turnInputLimit(host),
                 .context = ContextUpdates(request.history),
                 .credential = options.credential,
                 .history = request.history,
                 .startedAtMs = clock::nowMs()};
  // Read before TurnStart runs, which moves the prompt out of the request; afterwards the images
  // would seem to be gone.
  const bool hasImages = !request.prompt.images.empty();
  const bool crashLoop = request.crashes >= 3;
  // Runs even for a turn that is stopped right below, so that its prompt and history are in the
  // record which finishTurn commits.
  const Result<> started = TurnStart(turn, request, std::move(hooks.context)).run();
  if (!started)
    return turn::finishTurn(turn, {.reason = "error", .end = TurnEnd::failed, .error = started.error()});
  // Up to two crashes the turn is tried again; with the third it ends before the model is asked.
  if (crashLoop) {
    return turn::finishTurn(
        turn,
        Ending::failed("crash_loop",
                       "This turn crashed tarv three times, so tarv stopped it. Send a message to go on.",
                       Error::CrashLoop));
  }
  // Only images of this prompt stop the turn. For images of earlier turns or from tools,
  // explainMissingCatalogue gives at most a notice. capabilitiesOf has already waited for the list
  // by now, so asking again here would gain little.
  if (hasImages && turn.capabilities.images == ImageSupport::unknown) {
    return turn::finishTurn(
        turn, Ending::failed("image_support_unknown", unknownImages, Error::ModelImageCapabilityUnavailable));
  }
  return turn::finishTurn(turn, TurnDriver(turn).run());
}

}  // namespace tarv
