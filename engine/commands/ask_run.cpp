/*
 * Carries one prompt from the command line to a filled AskResult. Images are read first; then a
 * resumed session is opened, because its folder and its binding decide how the settings load; then
 * come the notices, the model check and the session's binding or creation. After that the turn
 * runs, and finish sorts its end into output, exit code and error. `result` is passed by reference
 * and filled along the way, so a step that fails leaves what the earlier ones wrote.
 */
#include "engine/commands/ask_run.h"

#include <fmt/format.h>

#include "engine/agent/run_support.h"
#include "engine/base/error_text.h"
#include "engine/base/files/paths.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/ask_images.h"
#include "engine/commands/ask_view.h"
#include "engine/commands/terminal_questions.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/settings/settings_update.h"
#include "engine/mods/profiles/guide.h"
#include "engine/permissions/report.h"
#include "engine/providers/effort_check.h"
#include "engine/run/run_turns.h"

namespace tarv {
namespace {

// One JSON object on one line, for programs that read the output line by line; session_id is empty
// when the run is not saved.
std::string turnStartLine(std::string_view sessionId, const ModelRef& model) {
  std::string line;
  json::JsonWriter(line)
      .beginObject()
      .member("type", "turn_start")
      .member("session_id", sessionId)
      .member("model", model.model)
      .member("provider", base::providerName(model.provider))
      .endObject();
  return line += '\n';
}

// A flag only names its provider.
bool isSameProvider(const ProviderRef& a, const ProviderRef& b) {
  return base::providerName(a) == base::providerName(b);
}

// "note: ", or the louder word where the connection is not the one that the user asked for.
std::string_view severityOf(SettingsNoticeKind kind) {
  using enum SettingsNoticeKind;
  return kind == unsupportedProxy || kind == refusedGatewayBaseUrl ? "warning" : "note";
}

}  // namespace

Result<> AskRun::run(AskResult& result) {
  TRY(attachImages(result));
  if (options_.resume) TRY(session_.resume(*options_.resume));
  TRY(loadSettings(result));
  // Stands before the checks below, so that a run refused by them still names its model and
  // provider.
  result.model = base_.settings.model.model;
  result.provider = base::providerName(base_.settings.model.provider);
  TRY(tellNotices());
  TRY(checkModel(result));
  // Must come after checkModel: a refused model then neither changes the binding of a resumed
  // session nor leaves a new session behind.
  if (options_.resume) {
    TRY(keepBinding());
  } else if (!options_.noSave) {
    TRY(session_.create(base_.settings, base_.binding()));
  }

  result.sessionId = session_.id();
  const auto* resumed = session_.resumed();
  TerminalQuestions questions(output::standardError());
  AskTools tools(
      {.base = base_,
       .session = session_.session(),
       .stored = resumed ? resumed->settings.permissions.value_or(PermissionState()) : PermissionState(),
       .commandLimitMs = options_.commandLimitMs,
       .questions = &questions},
      options_, output_, questions, cancel_);
  if (output_.tells(AskFormat::events)) output_.event(turnStartLine(result.sessionId, base_.settings.model));
  // runTurns ends before finish begins, since arguments are evaluated first; finish thus sees the
  // calls that the turn recorded in `tools`.
  return finish(result, tools, runTurns(tools, result));
}

TurnResult AskRun::runTurns(AskTools& tools, AskResult& result) {
  AskView view(output_, tools.calls(), runtime_.notices, base_, result);
  ProviderMemory memory;
  std::vector<ConversationFrame> history;
  if (const auto* resumed = session_.resumed()) history = resumed->history;
  const PromptRun run{.base = base_,
                      .tools = tools,
                      .view = view,
                      .session = session_.session(),
                      .history = history,
                      .memory = memory,
                      .cancel = cancel_,
                      .system = options_.system};
  // attachImages counted from 1, before it looked at any history. If the history's next number is
  // 4, two new images get 1 + 3 = 4 and 2 + 3 = 5, so they don't share numbers with earlier ones.
  // Without images the history needn't be searched.
  const std::uint64_t number = images_.empty() ? 1 : nextImageNumber(history);
  for (ImageEntry& image : images_) image.id += number - 1;
  TurnRequest first{.prompt = {.text = options_.prompt, .images = std::move(images_)}};
  // Only where a turn that still stands names a shell; the turn leaves out what the model knows already.
  first.restarted = !sessions::shellSessionsOf(history).empty();
  return answerPrompt(run, runtime_, std::move(first));
}

Result<> AskRun::attachImages(AskResult& result) {
  for (const std::string& path : options_.images) {
    auto image = ask::attachImage(path, images_.size() + 1, cancel_);
    if (!image) {
      const auto& [error, reason] = image.error();
      if (!output_.tells(AskFormat::json))
        output_.tell(fmt::format("failed to attach image \"{}\": {}", text::sanitized(path), reason));
      // Set in each format, with the path as the user gave it. The told line is cleaned for
      // display and left out for JSON, where this field carries the message.
      result.error = fmt::format("{}: {}", errorName(error), path);
      return fail(error);
    }
    images_.push_back(std::move(*image));
  }
  return {};
}

Result<> AskRun::loadSettings(AskResult& result) {
  RunRequest request;
  static_cast<AgentRunFlags&>(request) = options_.run;
  request.contextLimits = flags_.contextLimits;
  request.toolPlacements = flags_.toolPlacements;
  std::ranges::copy(options_.toolPlacements, std::back_inserter(request.toolPlacements));
  request.overrides = options_.settings;
  // A resumed session brings its own folder and, if it has one, the binding to go on with. That is
  // why resume must come before this.
  if (const auto* resumed = session_.resumed()) {
    request.workspace = resumed->workspace;
    if (const auto& last = resumed->settings.binding) request.goOnWith(*last);
  }
  std::vector<SettingsNotice> notices;
  request.notices = &notices;
  std::string problem;
  request.problem = &problem;
  auto loaded = run::loadCommandSettings(request);
  if (!loaded) {
    tellSettings(notices);  // they may name the cause
    // With an empty `problem` result.error stays unset, which tells the caller that the user has
    // not read the cause yet.
    if (!problem.empty()) {
      output_.failure(text::sanitized(problem));
      result.error = errorName(loaded.error());
    }
    return fail(loaded.error());
  }
  base_.settings = std::move(*loaded);
  output_.useTheme(base_.settings.theme);
  TRY(base_.openProvider());
  // A resumed session may stand elsewhere; the flags mean the folder that the user is in.
  const std::string here = fs::realPath(".").value_or(base_.settings.workspace);
  std::vector<std::string> added;
  // With `here` at /a/b, the flag ../lib means /a/lib, even if the session works in /c. An empty
  // name is passed on without being resolved.
  for (const std::string& folder : flags_.addDirs)
    added.push_back(folder.empty() ? folder : paths::resolve({here, folder}));
  return base_.openFolders(added, flags_.noAdditionalDirs);
}

void AskRun::tellSettings(const std::vector<SettingsNotice>& notices) {
  for (const SettingsNotice& notice : notices) {
    const bool tightened = notice.kind == SettingsNoticeKind::privateStatePermissionsTightened;
    output_.tell(
        fmt::format("{}: {}", severityOf(notice.kind),
                    tightened ? fmt::format("Other users could write to {0}, so tarv took that access away. "
                                            "If you didn't write {0}/settings.json yourself, check it.",
                                            home::homeWord())
                              : settings::noticeText(notice)));
  }
}

// Also keeps in mind that the user has been told what full access means.
Result<> AskRun::tellNotices() {
  if (base_.settings.permissionMode == PermissionMode::fullAccess && !base_.settings.fullAccessConfirmed) {
    output_.dimLine("Full access enabled: tarv permission checks disabled");
    // An unset or unopenable home becomes an error here and is handed on through `saved`, so one
    // message covers the three ways to fail. None of them ends the run.
    const auto home = base_.settings.userHome ? HomeDir::open(*base_.settings.userHome, HomeDir::Access::own)
                                              : fail(Error::HomeNotSet);
    const auto saved = home ? settings::applyPatch(*home, UserPatch{.set = {{"yolo_acknowledged", true}}})
                            : fail(home.error());
    if (!saved) {
      output_.tell(fmt::format("failed to save full access acknowledgment: {}", errorName(saved.error())));
    }
  }
  for (const std::string& note : profiles::notesOn(base_.settings.profile.value_or(Profile())))
    output_.line("tarv ask: note: " + note);
  const std::string placement = toolPlacement::olderWordsText(options_.toolPlacements);
  if (!placement.empty()) output_.tell("--config: " + placement);
  tellSettings(base_.settings.notices);
  for (const PermissionRule& rule : base_.settings.permissionRules) {
    if (const std::string problem = permissions::unknownToolWarning(rule); !problem.empty())
      output_.tell("note: " + problem);
  }
  if (options_.promptMended)
    output_.tell("note: some bytes of the prompt are no UTF-8 text, and were replaced by \ufffd");
  return {};
}

Result<> AskRun::checkModel(AskResult& result) {
  const auto refuse = [&](std::string_view text, Error error) {
    output_.failure(text);
    result.error = errorName(error);
    return fail(error);
  };
  // LATER: with an Ombrel Pass the gateway's default model is another one.
  if (base_.settings.missingCredential)
    return refuse(*base_.settings.missingCredential, Error::StartupCredentialMissing);
  // Asked for even without --effort, since keepBinding looks into the catalog too.
  if (base_.listsModels()) base_.catalog.refresh(base_.provider, base_.listRequest(cancel_));
  if (!options_.run.effort) return {};
  const ModelCapabilities model = TRY(base_.modelInfo(base_.settings.model.model, true));
  const auto refusal =
      providers::checkReasoningEffort(model, *options_.run.effort, base_.settings.model.model);
  if (!refusal) return {};
  // The refusal is final if the provider has no list, or if the list has arrived. Until then the
  // capabilities may be incomplete, so the user is warned and the run goes on.
  if (!base_.listsModels() || base_.catalog.loaded())
    return refuse(*refusal, Error::UnavailableReasoningEffort);
  output_.notice("system", "warning",
                 "The provider's list of models has not come yet. --effort holds as soon as it is there.");
  return {};
}

// What the flags chose holds for the session's later runs too, but for a model that those can't rely on.
Result<> AskRun::keepBinding() {
  // Needs a resumed session, as run() makes sure. Its binding may still be empty.
  const std::optional<SessionBinding>& before = session_.resumed()->settings.binding;
  SessionBinding chosen = base_.binding();
  const std::string& model = base_.settings.model.model;
  const std::string_view provider = base::providerName(base_.settings.model.provider);
  // The value isn't needed here; the call comes before the catalog is read, and its error ends the
  // run.
  if (options_.run.model) TRY(base_.modelInfo(model, true));
  // A catalog that has not loaded proves nothing, so the model then counts as listed.
  const bool unlisted =
      options_.run.model && base_.catalog.loaded() &&
      std::ranges::find(base_.catalog.models(), model, &ModelEntry::id) == base_.catalog.models().end();
  if (unlisted) {
    output_.tell(fmt::format("note: --model {} is not kept for this session: {} does not list it",
                             text::sanitized(model), provider));
  }
  if (unlisted || base_.settings.modelSource == ProvenanceLayer::environment) {
    if (!before) return {};
    const bool switched = !isSameProvider(before->model.provider, base_.settings.model.provider);
    // Say the session stands at provider A with model a, and this run uses B with a model from
    // TARV_MODEL. If the settings save a model s, B and s are kept; if not, A and a return
    // together, so that no name is paired with the wrong provider.
    if (switched && base_.settings.savedModel) {
      chosen.model.model = *base_.settings.savedModel;
    } else {
      chosen.model = before->model;
    }
    if (switched && !base_.settings.savedModel) {
      output_.tell(fmt::format("note: --provider {0} is not kept for this session: no {0} model is set {1}",
                               provider, unlisted ? "in the settings" : "outside TARV_MODEL"));
    }
  }
  // An empty `before` is unequal to any binding, so a first one is written; an unchanged one costs
  // no write.
  return before == chosen ? Result<>() : session_.setBinding(chosen);
}

// A failed turn shows in exitCode and error while the function still succeeds; its own failure
// means that output was lost.
Result<> AskRun::finish(AskResult& result, AskTools& tools, TurnResult turn) {
  output_.endAnswer();
  for (const std::string& command : tools.runningCommands()) {
    output_.notice("system", "neutral",
                   "Ended with tarv: " + text::collapseToOneLine(redact::redactSecrets(command), 200));
  }
  result.steps = turn.steps;
  result.usage = turn.usage;
  for (SubagentUsage& one : runtime_.registry.usage())
    result.subagents.push_back({std::move(one.id), std::move(one.name), one.usage});
  if (turn.end == TurnEnd::completed && turn.message.empty()) {
    result.finalOutput = std::move(turn.answer);
  } else if (turn.end == TurnEnd::completed) {  // but not the work: the user has read why
    result.exitCode = commands::failed;
    result.error = errorName(Error::Incomplete);
  } else {
    // A turn may end without naming an error: an interruption then counts as Cancelled, and any
    // other end as ProviderFailed.
    const Error error =
        turn.error.value_or(turn.end == TurnEnd::interrupted ? Error::Cancelled : Error::ProviderFailed);
    const bool refused = error == Error::NonInteractivePermissionRequired;
    // Calls still without a result are closed here, which must come before takeRecords below
    // collects them.
    tools.calls().endOpen(refused ? ToolOutcome::denied : ToolOutcome::failed, errorName(error));
    result.exitCode = commands::failed;
    result.error = errorName(error);
    if (error == Error::ConfiguredCommandAuthFailed)
      result.authFailure = AskAuthFailure{.kind = CredentialKind::configured, .unauthorized = false};
    // Says nothing where the user already knows: the turn gave a message, AskTools::settle
    // reported the blocked action, or the user cancelled.
    if (turn.error && turn.message.empty() && !refused && error != Error::Cancelled) {
      auto cause = connections::describeConfigError(
          error, [this](const ConfiguredProvider& connection) { return base_.tokens.failure(connection); });
      if (!cause) cause = connections::runFailureText(error);
      std::string text = cause ? *cause : errorMessage(error);
      if (error == Error::NoSpaceLeft && !options_.noSave)
        text += "; free some room, or use --no-save, which keeps no session";
      output_.failure(text);
    }
  }
  result.toolCalls = tools.calls().takeRecords();
  run::traceFinish(cancel_.cancelled() ? run::RunEnd::turnCancelled : run::RunEnd::askFinished,
                   result.sessionId);
  // Lost output outweighs a completed turn: the caller gets the error although `result` holds the
  // answer.
  if (const Error lost = output_.lost(); lost != Error::None) return fail(lost);
  return {};
}

}  // namespace tarv
