/*
 * Answers a prompt in one or more turns and keeps the run's history in step with them.
 * answerPrompt sets up subagents, monitors and steering, then lets runToEnd call its lambda for
 * each turn, which goes through runTurn. There the options are built, which also begins the turn
 * for the tools, and a Recorder takes in what the turn commits or compacts. compactNow uses the
 * same parts to shrink the history without a prompt.
 */
#include "engine/run/run_turns.h"

#include <fmt/format.h>

#include "engine/agent/context/system_prompt.h"
#include "engine/agent/model/cache_warmer.h"
#include "engine/agent/subagents/team_note.h"
#include "engine/agent/turn/compact_session.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/agent/turn/turn_start.h"
#include "engine/base/system/env.h"
#include "engine/config/values/value_words.h"
#include "engine/mods/profiles/find.h"
#include "engine/mods/profiles/guide.h"
#include "engine/monitors/monitors.h"
#include "engine/run/run_facts.h"
#include "engine/run/run_hooks.h"
#include "engine/run/run_recorder.h"
#include "engine/run/run_subagents.h"
#include "engine/sessions/open.h"
#include "engine/skills/warnings.h"

namespace tarv {
namespace {

// Raised before it is used, so the first turn has the id 1. Atomic, as runs on several threads may
// draw from it.
std::atomic<std::uint64_t> lastTurn = 0;  // of this process

// For all tries of one model call.
std::uint64_t retryBudget() {
  constexpr std::uint64_t usual = 300'000;
  // A value that can't be parsed or lies below 100 is passed over: 99 gives the usual 300,000 ms,
  // which is five minutes, while 100 is taken as it is.
  const auto test =
      values::parseWholeNumber(env::get("TARV_TEST_RECOVERY_RETRY_BUDGET_MS").value_or(""), usual);
  return test && *test >= 100 ? *test : usual;
}

// Has the run's history go on with the turn, and shrink with compactions.
class Recorder final : public RunRecorder {
 public:
  explicit Recorder(const PromptRun& run)
      : RunRecorder(run.session,
                    [&run](std::string_view text) { run.view.notice(text, NoticeLevel::warning, false); }),
        history_(run.history) {}

  // Only sets the frame aside; finish adds it to the history once the turn is over. If saving
  // fails, TRY returns first, and finish finds nothing to add.
  Result<> commitTurn(const ConversationFrame& turn) override {
    TRY(RunRecorder::commitTurn(turn));
    ended_ = turn;
    return {};
  }

  Result<std::span<const ConversationFrame>> compact(const compaction::Compacted& compacted) override {
    // The new history is worked out and the session written before history_ changes, so a failure
    // in either leaves it as it was. The span returned points into history_ and holds only until
    // that changes again.
    auto left = TRY(compaction::compactedHistory(history_, compacted));
    if (session()) TRY(session()->compact(compacted.summary, compacted.cut));
    // With one frame left, no earlier turn stands beside it, and the cut has reached into the
    // running turn. What it took adds up: cuts of 4 and then 3 steps give 7, which finish leaves
    // out of the committed frame.
    if (left.size() == 1) {
      gone_.steps += compacted.cut.steps;
      gone_.steering += compacted.cut.steering;
    }
    history_ = std::move(left);
    return history_;
  }

  // After the turn.
  void finish() {
    // A turn that was never committed leaves no trace in the history. If the frame can't be
    // sliced, it is added whole.
    if (!ended_) return;
    auto left = sessions::sliceHistory(std::span(&*ended_, 1), gone_);
    history_.push_back(left ? std::move(left->front()) : std::move(*ended_));
  }

 private:
  std::vector<ConversationFrame>& history_;
  std::optional<ConversationFrame> ended_;
  sessions::HistoryPosition gone_;  // what compactions have taken of the turn
};

// `--system` stands above what a profile says in place of the built-in prompt.
std::string withProfile(const PromptRun& run, std::string base) {
  const auto& profile = run.base.settings.profile;
  // With a system text from the command line, a profile still has its say as long as it doesn't
  // replace the prompt. A subagent gets the base unchanged.
  if (!profile || run.subagent || (run.system && profile->replacesPrompt)) return base;
  return profiles::promptFor(*profile, base);
}

// Does more than collect texts: it begins the turn for the tools, so call it once a turn. The
// offered tools and the skills read below are fresh only after that call.
std::vector<std::string> instructions(const PromptRun& run, const UserInput& prompt) {
  const bool tiny = run.base.settings.model.model == "apple-on-device";  // the whole prompt leaves it no room
  std::vector<std::string> texts{
      withProfile(run, run.system ? std::string(*run.system)
                       : tiny     ? "Answer directly. Use tools for requested changes. Stop when done."
                                  : std::string(prompts::systemPrompt()))};
  ProjectInstructions rules = run.tools.beginTurn(run.history, prompt);
  if (ToolDef::find(run.tools.offered(), "subagent") && !run.subagent) {
    const LoadedSettings& settings = run.base.settings;
    std::string guide =
        profiles::guide(profiles::list(profiles::sourcesOf(settings.userHome, settings.workspace)));
    if (!guide.empty()) texts.push_back(std::move(guide));
  }
  for (const std::string& notice : rules.notices) run.view.notice(notice, NoticeLevel::info, true);
  const std::string unread = skills::discoveryWarning(run.tools.skills().all().diagnostics);
  if (!unread.empty()) run.view.notice(unread, NoticeLevel::warning, true);
  if (!rules.text.empty()) texts.push_back(std::move(rules.text));
  if (const auto hooks = run.base.hooks.load(); hooks && run.session) {
    std::string added = hooks->context(run.session->id());
    if (!added.empty()) texts.push_back(std::move(added));
  }
  if (!run.sessionInstructions.empty()) texts.emplace_back(run.sessionInstructions);
  if (!run.clientInstructions.empty()) {
    texts.push_back(fmt::format("<client_instructions>\n{}\n</client_instructions>", run.clientInstructions));
  }
  return texts;
}

TurnOptions optionsFor(const PromptRun& run, const UserInput& prompt) {
  const LoadedSettings& settings = run.base.settings;
  // instructions() begins the turn for the tools, so whatever they should use in it has to be set
  // before the options are built.
  return {.provider = run.base.provider.get(),
          .model = settings.model,
          .credential = settings.credential.credential,
          .effort = settings.effort,
          .fast = settings.fastMode,
          .ultrafast = settings.ultrafastMode,
          .providerOrder = settings.providerOrder,
          .providerStrict = settings.providerStrict,
          .instructions = instructions(run, prompt),  // the user may have changed them since the last turn
          .maxSteps = settings.maxAgentSteps,
          .maxToolResultBytes = settings.maxToolResultBytes,
          .autoCompactPercent = settings.autoCompactPercent,
          .retryBudgetMs = retryBudget(),
          .sessionId = run.session ? run.session->id() : "",
          .subagent = run.subagent};
}

// Tells the agent of its subagents, too, as they were when the turn began.
class LeadFacts final : public RunFacts {
 public:
  LeadFacts(const PromptRun& run, AgentRegistry& team)
      : RunFacts(run.base, run.tools, run.interactive, run.cancel), team_(team) {}

  // Has to be called before each turn, or the model is told of the team as it was earlier. If the
  // list can't be read, the old note is dropped, not kept.
  void beginTurn() {
    const auto team = team_.list();
    note_ = team ? subagents::teamNote(*team) : std::nullopt;
  }
  Result<std::vector<std::string>> runtimeContext() override {
    std::vector<std::string> texts = TRY(RunFacts::runtimeContext());
    if (note_) texts.push_back(*note_);
    return texts;
  }

 private:
  AgentRegistry& team_;
  std::optional<std::string> note_;
};

// From the user, as far as the run hears them, and from subagents.
Result<TakenSteering> takeSteering(const PromptRun& run, AgentRuntime& runtime, SteeringBoundary boundary) {
  TakenSteering mail = runtime.worker.takeSteering(boundary);
  // After a cancel the user's queue isn't touched; only the worker's mail is handed over.
  if (!run.takeSteering || boundary == SteeringBoundary::cancelled) return mail;
  TakenSteering said = TRY(run.takeSteering(boundary));
  if (said.decision == SteeringDecision::none) return mail;
  // The user's items stand first and their decision holds for all: two from the user and one from
  // a subagent make three, in that order.
  std::ranges::move(mail.items, std::back_inserter(said.items));
  return said;
}

// The monitors that the answer's turns start. They end with it.
class RunMonitors {
 public:
  // The callbacks hold the worker and this object, so it has to stay where it is and must not
  // outlive the runtime.
  RunMonitors(const PromptRun& run, AgentRuntime& runtime)
      : tools_(run.tools), runtime_(runtime), monitors_([&worker = runtime.worker](std::string text) {
          (void)worker.postWork({.text = std::move(text), .sender = Sender::child});
        }) {
    tools_.useMonitors(&monitors_);
    runtime_.awaits = [this] { return monitors_.watching(); };
  }
  // This body runs before monitors_ is destroyed, so neither the tools nor the runtime is left
  // with a way to a registry that is gone.
  ~RunMonitors() {
    tools_.useMonitors(nullptr);
    runtime_.awaits = nullptr;
  }

 private:
  RunTools& tools_;
  AgentRuntime& runtime_;
  MonitorRegistry monitors_;
};

// Has the turn's tools tell whoever watches it.
class WatchedTools {
 public:
  // Tied to the scope, so the tools let go of the observer however runTurn is left.
  explicit WatchedTools(const PromptRun& run) : tools_(run.tools) { tools_.useObserver(run.observer); }
  ~WatchedTools() { tools_.useObserver(nullptr); }

 private:
  RunTools& tools_;
};

}  // namespace

TurnResult runTurn(const PromptRun& run, TurnFacts& facts, TurnRequest request) {
  request.id = ++lastTurn;
  // Read now, because the request is moved away before the answer is needed.
  const bool resumes = request.resume;
  Recorder recorder(run);
  const TurnHooks hooks(run, request.id);
  const WatchedTools watched(run);
  TurnHost host{run.view, run.tools, recorder, facts, run.takeSteering, hooks.get(), run.observer};
  const TurnOptions options = optionsFor(run, request.prompt);
  request.history = run.history;
  request.memory = &run.memory;
  // The warmer learns of the provider in any case, but the turn gets it only if the setting is on.
  if (run.base.settings.cacheWarming) request.warmer = run.warmer;
  if (run.warmer) run.warmer->use(run.base.provider);
  TurnResult turn = turn::startTurn(host, options, std::move(request));
  // Only now does the committed frame join run.history, which the turn itself has worked from.
  recorder.finish();
  // The turn has taken the place of the one that it went on with.
  if (resumes && run.session) {
    // finish has put the resumed turn behind the one that it replaces, so the history is taken
    // from the session again. If loading fails, it stays as finish left it.
    if (auto loaded = run.session->load()) run.history = std::move(loaded->history);
  }
  return turn;
}

Result<TokenUsage> compactNow(const PromptRun& run) {
  if (run.warmer) run.warmer->use(run.base.provider);
  RunFacts facts(run.base, run.tools, run.interactive, run.cancel);
  Recorder recorder(run);
  const std::uint64_t id = ++lastTurn;
  const TurnHooks hooks(run, id);
  TurnHost host{run.view, run.tools, recorder, facts, {}, hooks.get(), run.observer};
  // The prompt is empty, but the tools begin a turn all the same, so that the options are as fresh
  // as those of a real one.
  const TurnOptions options = optionsFor(run, {});
  return turn::compactSession(
      host, options, {.id = id, .history = run.history, .cancel = run.cancel, .memory = &run.memory});
}

TurnResult answerPrompt(const PromptRun& given, AgentRuntime& runtime, TurnRequest first) {
  PromptRun run = given;
  // Calls the function of given, not of run: run's own is the one being set here and would call
  // itself without end.
  run.takeSteering = [&](SteeringBoundary boundary) { return takeSteering(given, runtime, boundary); };
  LeadFacts facts(run, runtime.registry);
  RunSubagents subagents(run, runtime);
  RunMonitors monitors(run, runtime);
  TurnResult sum;
  bool begun = false;
  const auto next = [&](TurnRequest request) {
    // Only the first turn uses the caller's request, with the prompt and cancel that runToEnd
    // hands in. Things like resume therefore don't carry over to later turns.
    if (!std::exchange(begun, true)) {
      subagents.begin(request.prompt);
      first.prompt = std::move(request.prompt);
      first.cancel = std::move(request.cancel);
      request = std::move(first);
    }
    facts.beginTurn();
    TurnResult turn = runTurn(run, facts, std::move(request));
    // The latest turn gives the result and takes over the totals so far: after turns of 3 and 5
    // steps, sum has 8 steps and the end of the second.
    turn.usage.add(sum.usage);
    turn.steps += sum.steps;
    sum = std::move(turn);
    return sum.end == TurnEnd::completed;
  };
  subagents::BetweenTurns between;
  if (given.takeSteering) {
    between.listen = [&] {  // the user's words begin a turn
      // Asks given directly, since run's version would also empty the worker's mail. An error
      // simply adds no work.
      auto said = given.takeSteering(SteeringBoundary::model);
      for (std::size_t at = 0; said && at < said->items.size(); ++at)
        (void)runtime.worker.postWork(std::move(said->items[at]));
    };
  }
  if (run.interactive) between.answerRequests = [&] { runtime.registry.answerRequests(); };
  // Moved out to runToEnd, which gives it back in the first request; next then puts it into first
  // again.
  UserInput prompt = std::move(first.prompt);
  subagents::runToEnd(runtime, std::move(prompt), run.cancel, next, between);
  return sum;
}

}  // namespace tarv
