#include "engine/commands/ask_run.h"

#include <fmt/format.h>

#include "engine/agent/context/project_instructions.h"
#include "engine/agent/context/system_prompt.h"
#include "engine/agent/context/turn_context.h"
#include "engine/agent/model/provider_memory.h"
#include "engine/agent/run_support.h"
#include "engine/agent/turn/turn_start.h"
#include "engine/auth/status.h"
#include "engine/base/error_text.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/ask_images.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/settings/settings_update.h"
#include "engine/config/values/value_words.h"
#include "engine/config/values/workspace_dirs.h"
#include "engine/net/http.h"
#include "engine/providers/effort_check.h"
#include "engine/providers/failure.h"
#include "engine/providers/open_backend.h"

namespace tarv {
namespace {

// For all tries of one model call.
std::uint64_t retryBudget() {
  constexpr std::uint64_t usual = 300'000;
  const auto test =
      values::parseWholeNumber(env::get("TARV_TEST_RECOVERY_RETRY_BUDGET_MS").value_or(""), usual);
  return test && *test >= 100 ? *test : usual;
}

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
  TRY(loadSettings());
  result.model = settings_.model.model;
  result.provider = base::providerName(settings_.model.provider);
  TRY(tellNotices());
  TRY(checkModel(result));
  if (options_.resume) {
    TRY(keepBinding());
  } else if (!options_.noSave) {
    TRY(session_.create(settings_, binding()));
  }

  result.sessionId = session_.id();
  AskTools tools({settings_, options_, addedFolders_, session_, output_, cancel_});
  TurnHost host;
  fillHost(host, tools, result);
  session_.fill(host);
  const TurnOptions turn{.provider = provider_.get(),
                         .model = settings_.model,
                         .credential = settings_.credential.credential,
                         .effort = settings_.effort,
                         .fast = settings_.fastMode,
                         .ultrafast = settings_.ultrafastMode,
                         .providerOrder = settings_.providerOrder,
                         .providerStrict = settings_.providerStrict,
                         .instructions = instructions(tools),
                         .maxSteps = settings_.maxAgentSteps,
                         .maxToolResultBytes = settings_.maxToolResultBytes,
                         .autoCompactPercent = settings_.autoCompactPercent,
                         .retryBudgetMs = retryBudget(),
                         .sessionId = result.sessionId};
  if (output_.tells(AskFormat::events)) output_.event(turnStartLine(result.sessionId, settings_.model));
  return finish(result, tools, runTurns(host, turn, tools));
}

// One turn answers the prompt. More follow only where subagents have something to say after it.
TurnResult AskRun::runTurns(TurnHost& host, TurnOptions options, AskTools& tools) {
  TurnResult sum;
  ProviderMemory memory;
  const auto runTurn = [&](TurnRequest request) {
    request.memory = &memory;
    const bool first = request.id == 1;
    if (const auto loaded = first ? Result<>() : session_.reload(); !loaded) {
      sum.end = TurnEnd::failed;
      sum.error = loaded.error();
      return false;
    }
    if (const auto* session = session_.resumed()) {
      request.history = session->history;
      // Only where a turn that still stands names a shell; startTurn leaves out what the model knows already.
      request.restarted = first && !sessions::shellSessionsOf(session->history).empty();
    }
    if (!first) options.instructions = instructions(tools);  // the user may have changed them since
    TurnResult turn = turn::startTurn(host, options, std::move(request));
    turn.usage.add(sum.usage);
    turn.steps += sum.steps;
    sum = std::move(turn);
    return sum.end == TurnEnd::completed;
  };
  subagents::runToEnd(runtime_, {.text = options_.prompt, .images = std::move(images_)}, cancel_, runTurn);
  return sum;
}

Result<> AskRun::attachImages(AskResult& result) {
  for (const std::string& path : options_.images) {
    auto image = ask::attachImage(path, images_.size() + 1);
    if (!image) {
      const auto& [error, reason] = image.error();
      if (!output_.tells(AskFormat::json))
        output_.line(
            fmt::format("tarv ask: failed to attach image \"{}\": {}", text::sanitized(path), reason));
      result.error = fmt::format("{}: {}", errorName(error), path);
      return fail(error);
    }
    images_.push_back(std::move(*image));
  }
  return {};
}

Result<> AskRun::loadSettings() {
  RunRequest request;
  static_cast<AgentRunFlags&>(request) = options_.run;
  request.contextLimits = flags_.contextLimits;
  request.toolPlacements = flags_.toolPlacements;
  std::ranges::copy(options_.toolPlacements, std::back_inserter(request.toolPlacements));
  request.overrides = options_.settings;
  if (const auto* resumed = session_.resumed()) {
    request.workspace = resumed->workspace;
    // What the session ran with last stands between the flags and everything else.
    if (const auto& last = resumed->settings.binding) {
      const bool sameProvider = !request.provider || isSameProvider(*request.provider, last->model.provider);
      if (!request.provider) request.provider = last->model.provider;
      if (!request.model && sameProvider) request.model = last->model.model;
      if (!request.effort) request.effort = last->effort;
      if (!request.fastMode) request.fastMode = last->fast;
      if (!request.ultrafastMode) request.ultrafastMode = last->ultrafast;
    }
  }
  settings_ = TRY(run::loadCommandSettings(request));
  if (!env::get("TARV_BENCH"))
    net::warmUp(settings_.connection ? settings_.connection->baseUrl : connections::gatewayBaseUrl());
  provider_ = TRY(providers::openBackend(settings_.model.provider, settings_.connection, &tokens_));
  const auto folders = TRY(workspaceDirs::build(settings_.workspace, settings_.additionalDirectories,
                                                flags_.addDirs, flags_.noAdditionalDirs));
  for (const auto& folder : folders.entries) {
    if (folder.active) addedFolders_.push_back(folder.path);
  }
  return {};
}

// Also keeps in mind that the user has been told what full access means.
Result<> AskRun::tellNotices() {
  if (settings_.permissionMode == PermissionMode::fullAccess && !settings_.fullAccessConfirmed) {
    output_.dimLine("Full access enabled: tarv permission checks disabled");
    const auto home = settings_.userHome ? HomeDir::open(*settings_.userHome, HomeDir::Access::own)
                                         : fail(Error::HomeNotSet);
    const auto saved = home ? settings::applyPatch(*home, UserPatch{.set = {{"yolo_acknowledged", true}}})
                            : fail(home.error());
    if (!saved) {
      output_.line(
          fmt::format("tarv ask: failed to save full access acknowledgment: {}", errorName(saved.error())));
    }
  }
  const std::string placement = toolPlacement::olderWordsText(options_.toolPlacements);
  if (!placement.empty()) output_.line("tarv ask: --config: " + placement);
  for (const SettingsNotice& notice : settings_.notices) {
    const bool tightened = notice.kind == SettingsNoticeKind::privateStatePermissionsTightened;
    output_.line(
        fmt::format("tarv ask: {}: {}", severityOf(notice.kind),
                    tightened ? fmt::format("Other users could write to {0}, so tarv took that access away. "
                                            "If you didn't write {0}/settings.json yourself, check it.",
                                            home::homeWord())
                              : settings::noticeText(notice)));
  }
  return {};
}

Result<> AskRun::checkModel(AskResult& result) {
  const auto refuse = [&](std::string_view text, Error error) {
    output_.failure(text);
    result.error = errorName(error);
    return fail(error);
  };
  // LATER: with an Ombrel Pass the gateway's default model is another one.
  if (settings_.missingCredential)
    return refuse(*settings_.missingCredential, Error::StartupCredentialMissing);
  const bool gateway = settings_.model.provider.kind == ProviderKind::gateway;
  if (gateway) catalog_.refresh(provider_, listRequest());
  if (!options_.run.effort) return {};
  const ModelCapabilities model = TRY(modelInfo(settings_.model.model, true));
  const auto refusal = providers::checkReasoningEffort(model, *options_.run.effort, settings_.model.model);
  if (!refusal) return {};
  if (!gateway || catalog_.loaded()) return refuse(*refusal, Error::UnavailableReasoningEffort);
  output_.notice("system", "warning",
                 "The gateway's list of models has not come yet. --effort holds as soon as it is there.");
  return {};
}

// Custom connections say themselves what their models can do; a list would cost a request.
Result<ModelCapabilities> AskRun::modelInfo(std::string_view model, bool wait) {
  if (settings_.model.provider.kind == ProviderKind::gateway) {
    if (wait)
      TRY(catalog_.ensureFresh(provider_, listRequest()));
    else
      catalog_.refresh(provider_, listRequest());
  }
  return connections::capabilitiesFor(catalog_.models(), model, provider_->capabilities(model));
}

ModelListRequest AskRun::listRequest() const {
  return {.credential = settings_.credential.credential, .control = {.cancel = cancel_}};
}

SessionBinding AskRun::binding() const {
  return {settings_.model, settings_.effort, settings_.fastMode, settings_.ultrafastMode};
}

// What the flags chose holds for the session's later runs too, but for a model that those can't rely on.
Result<> AskRun::keepBinding() {
  const std::optional<SessionBinding>& before = session_.resumed()->settings.binding;
  SessionBinding chosen = binding();
  const std::string& model = settings_.model.model;
  const std::string_view provider = base::providerName(settings_.model.provider);
  if (options_.run.model) TRY(modelInfo(model, true));
  const bool unlisted =
      options_.run.model && catalog_.loaded() &&
      std::ranges::find(catalog_.models(), model, &ModelEntry::id) == catalog_.models().end();
  if (unlisted) {
    output_.line(fmt::format("tarv ask: note: --model {} is not kept for this session: {} does not list it",
                             text::sanitized(model), provider));
  }
  if (unlisted || settings_.modelSource == ProvenanceLayer::environment) {
    if (!before) return {};
    const bool switched = !isSameProvider(before->model.provider, settings_.model.provider);
    if (switched && settings_.savedModel) {
      chosen.model.model = *settings_.savedModel;
    } else {
      chosen.model = before->model;
    }
    if (switched && !settings_.savedModel) {
      output_.line(
          fmt::format("tarv ask: note: --provider {0} is not kept for this session: no {0} model is set {1}",
                      provider, unlisted ? "in the settings" : "outside TARV_MODEL"));
    }
  }
  return before == chosen ? Result<>() : session_.setBinding(chosen);
}

std::vector<std::string> AskRun::instructions(AskTools& tools) {
  const bool tiny = settings_.model.model == "apple-on-device";  // the whole prompt would leave it no room
  std::vector<std::string> texts{options_.system ? *options_.system
                                 : tiny ? "Answer directly. Use tools for requested changes. Stop when done."
                                        : std::string(prompts::systemPrompt())};
  if (!settings_.projectInstructions) return texts;
  using Kind = ContextLimitKind;
  const auto limit = [&](Kind kind) { return settings_.contextLimits[static_cast<std::size_t>(kind)]; };
  rules_.emplace(ProjectInstructionRequest{
      .workspace = settings_.workspace,
      .fileLimit = limit(Kind::projectInstructionFile),
      .totalLimit = limit(Kind::projectInstructionsTotal),
      .mayUse = [&tools](std::string_view path, bool) { return tools.mayReadInstructions(path); },
      .mayReadOutside = [&tools](std::string_view path) { return tools.mayReadInstructions(path); }});
  const auto* resumed = session_.resumed();
  ProjectInstructions rules =
      rules_->beginTurn(resumed ? resumed->history : std::span<const ConversationFrame>());
  for (std::string& notice : rules.notices) {
    if (runtime_.notices.markNoticeSeen(notice)) output_.notice("system", "neutral", std::move(notice));
  }
  if (!rules.text.empty()) texts.push_back(std::move(rules.text));
  return texts;
}

void AskRun::fillHost(TurnHost& host, AskTools& tools, AskResult& result) {
  tools.fill(host);
  if (settings_.projectInstructions)
    host.projectRules = [this](const std::vector<CallTarget>& targets) { return rules_->load(targets); };
  host.assistantOutput = [this](const AssistantOutput& output) {
    session_.awaitPrompt();
    output_.answer(output);
  };
  host.takeSteering = [this](SteeringBoundary boundary) { return runtime_.worker.takeSteering(boundary); };
  host.notice = [this](std::string_view text, NoticeLevel, bool once) {
    if (once && !runtime_.notices.markNoticeSeen(text)) return;
    output_.notice("system", "neutral", std::string(text));
  };
  host.event = [this, &result](const AgentEvent& event) {
    if (const auto* served = std::get_if<event::ServedModel>(&event)) result.servedModel = served->model;
    if (std::holds_alternative<event::RecoveryCleared>(event)) output_.clearRecovery();
  };
  host.showRecovery = [this](const ModelRecovery& recovery) { output_.recovery(recovery); };
  host.providerError = [this, &result](int status, std::string_view said,
                                       std::optional<CredentialKind> credential) -> std::string {
    if (status == 401 && credential) result.authFailure = AskAuthFailure{*credential, status};
    const auto& connection = settings_.connection;
    return run::refusalText(status, said, credential, connection ? &*connection : nullptr);
  };
  host.runtimeContext = [this]() -> Result<std::vector<std::string>> {
    return turnContext::runtimeContext({.workspace = settings_.workspace,
                                        .model = binding(),
                                        .addedFolders = addedFolders_,
                                        .permissionMode = settings_.permissionMode,
                                        .interactive = false});
  };
  host.modelInfo = [this](std::string_view model, bool wait) { return modelInfo(model, wait); };
  host.catalogueFailure = [this]() -> std::optional<CatalogFailureReason> {
    return catalog_.failure() ? std::optional(catalog_.failure()->reason) : std::nullopt;
  };
  host.refreshCredential = [this](CredentialKind kind, CredentialRefresh mode) {
    return run::renewCredential(settings_, kind, mode, cancel_);
  };
}

Result<> AskRun::finish(AskResult& result, AskTools& tools, TurnResult turn) {
  output_.endAnswer();
  result.steps = turn.steps;
  result.usage = turn.usage;
  if (turn.end == TurnEnd::completed && turn.message.empty()) {
    result.finalOutput = std::move(turn.answer);
  } else if (turn.end == TurnEnd::completed) {  // but not the work: the user has read why
    result.exitCode = commands::failed;
    result.error = errorName(Error::Incomplete);
  } else {
    const Error error =
        turn.error.value_or(turn.end == TurnEnd::interrupted ? Error::Cancelled : Error::ProviderFailed);
    const bool refused = error == Error::NonInteractivePermissionRequired;
    tools.calls().endOpen(refused ? ToolOutcome::denied : ToolOutcome::failed, errorName(error));
    result.exitCode = commands::failed;
    result.error = errorName(error);
    if (error == Error::ConfiguredCommandAuthFailed)
      result.authFailure = AskAuthFailure{.kind = CredentialKind::configured, .unauthorized = false};
    if (turn.error && turn.message.empty() && !refused && error != Error::Cancelled) {
      auto cause = connections::describeConfigError(
          error, [this](const ConfiguredProvider& connection) { return tokens_.failure(connection); });
      if (!cause) cause = connections::runFailureText(error);
      output_.failure(cause ? *cause : errorMessage(error));
    }
  }
  result.toolCalls = tools.calls().takeRecords();
  run::traceFinish(cancel_.cancelled() ? run::RunEnd::turnCancelled : run::RunEnd::askFinished,
                   result.sessionId);
  if (const Error lost = output_.lost(); lost != Error::None) return fail(lost);
  return {};
}

}  // namespace tarv
