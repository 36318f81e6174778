/*
 * Links the subagents of a run to the run that leads them. A request first goes through choose,
 * which settles profile, effort and model or refuses; open then makes the conversation for the
 * plan. While subagents work, their permission requests and the end of their calls are passed to
 * the lead's tools and view. What a subagent has stored is read back from its own session. The
 * mutex guards the user's requests, which choose renews and userRequests hands out.
 */
#include "engine/run/run_subagents.h"

#include <fmt/format.h>

#include "engine/agent/turn/run_observer.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"
#include "engine/conversation/images.h"
#include "engine/mods/profiles/find.h"
#include "engine/run/subagent_conversation.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/store.h"
#include "engine/sessions/stored_values.h"

namespace tarv {
namespace {

bool contains(std::string_view id, std::string_view part) {
  const auto same = [](char a, char b) { return text::toLower(a) == text::toLower(b); };
  // An empty part is found nowhere: the search then yields an empty range, just as it does without
  // a match.
  return !std::ranges::search(id, part, same).empty();
}

// The ids that a name may stand for; several of them, and it is not clear which.
std::vector<std::string> modelsCalled(const std::vector<ModelEntry>& models, std::string_view name) {
  std::vector<std::string> found;
  for (const ModelEntry& model : models) {
    // An exact id ends the search and drops the partial matches found before it: for "nova-4", the
    // ids "x/nova-4-mini" and "nova-4" give only the second.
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
    // Short pieces would match too much. "acme/nova-4.5" is split into "acme", "nova", "4" and
    // "5", and only the first two are looked for; ids that match "acme" take the three places
    // first.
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
      actions_(
          runtime, [this](const SubagentRequest& request) { return choose(request); },
          [this](std::string_view text) { return findImages(text); }) {
  // Without a session the tools are never given the actions, so the model can't start subagents.
  if (!lead.session) return;
  runtime.registry.open(*lead.session, *this, lead.base.settings.maxToolResultBytes);
  lead.tools.useSubagents(&actions_);
}

RunSubagents::~RunSubagents() {
  // The tools hold a pointer to a member of this object, so it is taken back before that member
  // goes.
  lead_.tools.useSubagents(nullptr);
  runtime_.registry.endAll({});  // none has outlived the run, unless it was never begun
}

std::unique_ptr<SubagentConversation> RunSubagents::open(const SubagentPlan& plan,
                                                         PendingApprovals& requests) {
  const std::lock_guard lock(mutex_);
  return std::make_unique<SubagentRun>(plan, lead_, *this, requests);
}

void RunSubagents::begin(const UserInput& prompt) {
  // Kept apart from the history so that findImages can look here first for what the user has just
  // attached.
  promptImages_ = prompt.images;
  for (const std::string& notice : runtime_.registry.takeNotices()) {
    log::trace("subagent", "{}", notice);
    if (lead_.interactive) lead_.view.notice(notice, NoticeLevel::warning, true);
  }
  runtime_.registry.deliverOwed();
}

// With their bytes: the subagent's session keeps a copy of its own.
std::vector<ImageEntry> RunSubagents::findImages(std::string_view text) const {
  constexpr std::string_view opening = "[Image #";
  std::vector<ImageEntry> found;
  const auto take = [&](const std::vector<ImageEntry>& images, std::uint64_t id) {
    const auto image = std::ranges::find(images, id, &ImageEntry::id);
    // The first image of an id is the one kept, so a mention repeated in the text, or an id met
    // again in the history, adds nothing.
    if (image == images.end() || std::ranges::find(found, id, &ImageEntry::id) != found.end()) return;
    auto loaded = images::loadImage(*image, {.cancel = lead_.cancel});
    // An image that can't be loaded is left out and the rest go on; a later frame with the same id
    // may still supply it.
    if (!loaded) return log::trace("subagent", "event=image_left_out error={}", errorName(loaded.error()));
    ImageEntry copy = *image;
    copy.data = std::move(loaded->bytes);
    copy.blobPath.clear();
    found.push_back(std::move(copy));
  };
  for (std::size_t at = text.find(opening); at != text.npos; at = text.find(opening, at + 1)) {
    const std::string_view rest = text.substr(at + opening.size());
    // For "[Image #2] and" the rest is "2] and" and the number 2. Without a closing bracket the
    // whole rest is parsed, and the next line turns it down even if it is a number.
    const auto id = values::parseWholeNumber(rest.substr(0, std::min(rest.find(']'), rest.size())));
    if (!id || !rest.contains(']')) continue;
    take(promptImages_, *id);
    for (const ConversationFrame& frame : lead_.history) {
      if (const UserInput* input = inputOf(frame)) take(input->images, *id);
    }
  }
  return found;
}

// Without a lock, which the subagent itself may hold.
Result<SessionBinding> RunSubagents::bindingOf(const std::string& id) {
  // Reads the log file itself instead of opening the session. A missing folder gives NotFound, a
  // log without stored preferences InvalidSessionFormat; other errors are passed on as they are.
  sessions::SessionStore store(*lead_.base.settings.userHome);
  const auto folder = TRY(store.sessionFolder(id));
  if (!folder) return fail(Error::NotFound);
  const fs::File log = TRY(fs::openFile(*folder, "log.jsonl"));
  const sessions::LoadedLog loaded = TRY(sessions::loadSessionLog(log));
  const auto& stored = loaded.state.value(sessions::SetKey::prefs);
  if (!stored) return fail(Error::InvalidSessionFormat);
  return TRY(sessions::parseBinding(*stored)).binding;
}

// Opened as for its next turn, so that one which a crash has cut off counts, too.
SubagentTurn RunSubagents::readTurn(const std::string& id, const std::string& workId) {
  const auto session =
      sessions::Session::open(std::make_shared<sessions::SessionStore>(*lead_.base.settings.userHome), id,
                              {.host = SessionHost::child, .parent = lead_.session->id()});
  const auto stored = session ? (*session)->load() : fail(session.error());
  // Goes backwards, so the newest turn with this work id is returned. A session that can't be
  // opened or loaded counts as an empty history and gives an empty turn, as does an unknown id.
  // Counting from size down to 1 keeps the unsigned index from wrapping.
  for (std::size_t at = stored ? stored->history.size() : 0; at > 0; --at) {
    const ConversationFrame& frame = stored->history[at - 1];
    const UserInput* prompt = inputOf(frame);
    if (prompt && prompt->workId == workId) return subagentRun::turnOf(frame);
  }
  return {};
}

void RunSubagents::delegated(const Delegation& work) {
  if (lead_.observer) lead_.observer->delegated(work);
}

void RunSubagents::idle(const std::vector<std::string>& callIds) {
  for (const std::string& id : callIds) lead_.view.workEnded(id);
}

Result<PermissionDecision> RunSubagents::decideFor(const PendingApprovals::Entry& request) {
  // A copy, since the lead's tools are to see the id under which the call is shown, while the
  // pending entry keeps its own.
  ToolCall call = request.call;
  call.id = subagentRun::shownCallId(request.agent, call.id);
  return lead_.tools.decideForChild(call, request.request);
}

std::string RunSubagents::userRequests() const {
  const std::lock_guard lock(mutex_);
  return userRequests_;
}

std::expected<SubagentChoice, ToolOutput> RunSubagents::choose(const SubagentRequest& request) {
  const std::lock_guard lock(mutex_);
  // Taken anew at each choice, so userRequests answers with what the user had asked for by the
  // latest one.
  userRequests_ = lead_.tools.reviewer().userRequests();
  const LoadedSettings& settings = lead_.base.settings;
  // Starts from the lead's binding, which the profile overrides and the request overrides in turn:
  // with "low" in the profile and "high" in the request, the effort is high. What neither names is
  // inherited.
  SubagentChoice choice{.binding = lead_.base.binding()};
  if (request.profile) {
    auto profile =
        profiles::load(profiles::sourcesOf(settings.userHome, settings.workspace), *request.profile);
    if (!profile)
      return std::unexpected(agentsTool::refusal("profile_unavailable", std::move(profile.error().text)));
    choice.profile = std::move(*profile);
  }
  const Profile profile = choice.profile.value_or(Profile());
  if (profile.effort) choice.binding.effort = *profile.effort;
  if (request.effort) choice.binding.effort = *base::parseAutoOrName(*request.effort);
  if (const auto& model = request.model ? request.model : profile.model) {
    auto found = modelCalled(*model);
    if (!found) return std::unexpected(std::move(found.error()));
    // Only the model's name is replaced; the rest of the lead's model settings stay.
    choice.binding.model.model = std::move(*found);
  }
  return choice;
}

// The model's id; a refusal when the name stands for several or for none.
std::expected<std::string, ToolOutput> RunSubagents::modelCalled(const std::string& name) const {
  const std::vector<ModelEntry>& models = lead_.base.catalog.models();
  // With no catalog to check against, the name is taken as it stands.
  if (!lead_.base.listsModels() || models.empty()) return name;
  const std::vector<std::string> found = modelsCalled(models, name);
  // A single partial match is enough, and its full id is returned in place of the name given.
  if (found.size() == 1) return found[0];
  if (!found.empty()) {
    return std::unexpected(agentsTool::refusal(
        "ambiguous_model",
        fmt::format("model override '{}' matches multiple catalog models: {}. Retry with an exact catalog "
                    "model ID from `tarv models ls --json`.",
                    name, fmt::join(found, ", "))));
  }
  // Reached only when no id contains the whole name, so the search falls back to its words, to
  // offer the model something to retry with.
  const std::vector<std::string> like = modelsLike(models, name);
  return std::unexpected(agentsTool::refusal(
      "unknown_model",
      fmt::format("unknown model override '{}'{} Run `tarv models ls --json` to list the exact IDs, or omit "
                  "model to inherit the parent's model.",
                  name,
                  like.empty() ? std::string("; no catalog model names match it.")
                               : fmt::format(". Closest catalog matches: {}.", fmt::join(like, ", ")))));
}

}  // namespace tarv
