#include "engine/run/run_subagents.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/run/subagent_conversation.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/store.h"
#include "engine/sessions/stored_values.h"

namespace tarv {
namespace {

bool contains(std::string_view id, std::string_view part) {
  const auto same = [](char a, char b) { return text::toLower(a) == text::toLower(b); };
  return !std::ranges::search(id, part, same).empty();
}

// The ids that a name may stand for; several of them, and it is not clear which.
std::vector<std::string> modelsCalled(const std::vector<ModelEntry>& models, std::string_view name) {
  std::vector<std::string> found;
  for (const ModelEntry& model : models) {
    if (text::equalsIgnoreCase(model.id, name)) return {model.id};
    if (contains(model.id, name)) found.push_back(model.id);
  }
  return found;
}

// Those that share a word with it.
std::vector<std::string> modelsLike(const std::vector<ModelEntry>& models, std::string_view name) {
  constexpr std::size_t mostNamed = 3;
  std::vector<std::string> found;
  std::string_view rest = name;
  while (!rest.empty() && found.size() < mostNamed) {
    const std::size_t end = rest.find_first_of("/-. ");
    const std::string_view word = rest.substr(0, end);
    rest = end == rest.npos ? std::string_view() : rest.substr(end + 1);
    if (word.size() < 3) continue;
    for (const ModelEntry& model : models) {
      if (found.size() == mostNamed) break;
      if (contains(model.id, word) && std::ranges::find(found, model.id) == found.end())
        found.push_back(model.id);
    }
  }
  return found;
}

}  // namespace

RunSubagents::RunSubagents(const PromptRun& lead, AgentRuntime& runtime)
    : lead_(lead),
      runtime_(runtime),
      actions_(runtime, [this](const SubagentRequest& request) { return choose(request); }) {
  if (!lead.session) return;
  runtime.registry.open(*lead.session, *this, lead.base.settings.maxToolResultBytes);
  lead.tools.useSubagents(&actions_);
}

RunSubagents::~RunSubagents() {
  lead_.tools.useSubagents(nullptr);
  runtime_.registry.endAll({});  // none has outlived the run, unless it was never begun
}

std::unique_ptr<SubagentConversation> RunSubagents::open(const SubagentPlan& plan,
                                                         PendingApprovals& requests) {
  const std::lock_guard lock(mutex_);
  return std::make_unique<SubagentRun>(plan, lead_, *this, requests);
}

Result<SessionBinding> RunSubagents::bindingOf(const std::string& id) {
  sessions::SessionStore store(*lead_.base.settings.userHome);
  const auto folder = TRY(store.sessionFolder(id));
  if (!folder) return fail(Error::NotFound);
  const fs::File log = TRY(fs::openFile(*folder, "log.jsonl"));
  const sessions::LoadedLog loaded = TRY(sessions::loadSessionLog(log));
  const auto& stored = loaded.state.value(sessions::SetKey::prefs);
  if (!stored) return fail(Error::InvalidSessionFormat);
  return TRY(sessions::parseBinding(*stored)).binding;
}

Result<PermissionDecision> RunSubagents::decideFor(const PendingApprovals::Entry& request) {
  return lead_.tools.decideForChild(request.call, request.request);
}

std::string RunSubagents::userRequests() const {
  const std::lock_guard lock(mutex_);
  return userRequests_;
}

std::expected<SessionBinding, ToolOutput> RunSubagents::choose(const SubagentRequest& request) {
  const std::lock_guard lock(mutex_);
  userRequests_ = lead_.tools.reviewer().userRequests();
  // LATER: agent profiles; all subagents start in the main one.
  if (request.profile && *request.profile != "main") {
    return std::unexpected(agentsTool::refusal(
        "profile_unavailable",
        fmt::format("There is no agent profile \"{}\". Send the message again without profile.",
                    *request.profile)));
  }
  SessionBinding binding = lead_.base.binding();
  if (request.effort) binding.effort = *base::parseAutoOrName(*request.effort);
  if (!request.model) return binding;
  binding.model.model = *request.model;
  const std::vector<ModelEntry>& models = lead_.base.catalog.models();
  if (!lead_.base.listsModels() || models.empty()) return binding;
  const std::vector<std::string> found = modelsCalled(models, *request.model);
  if (found.size() == 1) {
    binding.model.model = found[0];
    return binding;
  }
  if (!found.empty()) {
    return std::unexpected(agentsTool::refusal(
        "ambiguous_model",
        fmt::format("model override '{}' matches multiple catalog models: {}. Retry with an exact catalog "
                    "model ID from `tarv models ls --json`.",
                    *request.model, fmt::join(found, ", "))));
  }
  const std::vector<std::string> like = modelsLike(models, *request.model);
  return std::unexpected(agentsTool::refusal(
      "unknown_model",
      fmt::format("unknown model override '{}'{} Run `tarv models ls --json` to list the exact IDs, or omit "
                  "model to inherit the parent's model.",
                  *request.model,
                  like.empty() ? std::string("; no catalog model names match it.")
                               : fmt::format(". Closest catalog matches: {}.", fmt::join(like, ", ")))));
}

}  // namespace tarv
