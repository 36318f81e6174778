// Runs the hooks of one event.
#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/hooks/hook_log.h"
#include "engine/hooks/process.h"
#include "engine/hooks/registry.h"
#include "engine/shell/launch.h"

namespace tarv::hooks {

namespace {

// Starts from the variables that shell commands get, then sets the hook's own over them. The
// project folder goes under two names with the same value, so a script may read either.
env::Map environmentFor(const EventInput& input) {
  env::Map variables = shell::commandEnvironment({.session = input.sessionId, .agent = input.agent});
  variables["TARV_PROJECT_DIR"] = variables["CLAUDE_PROJECT_DIR"] = input.folder;
  variables["TARV_HOOK_EVENT"] = eventName(input.event);
  return variables;
}

// The two forms of what the hooks read; each is written when the first hook needs it.
class Documents {
 public:
  // Keeps a reference, so the input must outlive this object.
  explicit Documents(const EventInput& input) : input_(input) {}
  const std::string& of(Source source) {
    const bool outside = usesOutsideNames(source);
    // The bool is the index: 0 for tarv's own names, 1 for the outside ones. An empty string means
    // not written yet, and hooks that share a form share one document.
    std::string& document = written_[outside];
    if (document.empty()) document = writeInput(input_, outside);
    return document;
  }

 private:
  const EventInput& input_;
  std::array<std::string, 2> written_;
};

Reply replyOf(const ProcessRequest& request, const EventInput& input) {
  auto ended = runProcess(request);
  if (auto* failure = std::get_if<Failure>(&ended)) return std::move(*failure);
  Reply reply = readReply(input.event, std::get<Finished>(ended), request.hook.blockOnFailure);
  // A hook that was given outside names also answers with them, so new tool arguments are
  // translated back. Only preToolUse needs this: for a prompt, `input` is plain text.
  auto* answer = std::get_if<Answer>(&reply);
  if (answer && answer->input && input.event == HookEvent::preToolUse &&
      usesOutsideNames(request.hook.source))
    answer->input = ownArguments(input.subject, *answer->input);
  return reply;
}

void note(const Hook& hook, const Reply& reply, std::int64_t ms) {
  // Only the short word of a failure is traced, not its detail.
  const auto* failure = std::get_if<Failure>(&reply);
  log::trace("hooks", "hook {} {} {} in {} ms", hook.id, eventName(hook.event),
             failure ? fmt::format("failed ({})", failureWord(failure->kind)) : "answered", ms);
}

}  // namespace

// The file may have been changed since it was loaded, and the user's mind, too.
Trust Registry::trustNow(const HookSet& set, const ConfiguredHook& hook) const {
  const Group& group = set.groupOf(hook);
  std::string problem;
  const auto file = readHookFile(group.path, fileSource(group.source), workspace_, problem);
  // A file that cannot be read any more counts as changed, too.
  if (!file || file->sourceDigest(group.source) != group.digest) return Trust::changed;
  // Without a home folder or a readable trust store nobody can have agreed, so the hook waits.
  const auto store = userHome_ ? readTrust(trustPath(*userHome_)) : fail(Error::HomeNotSet);
  return store ? store->judge(group.source, group.path, group.digest, workspace_) : Trust::waiting;
}

Outcome Registry::run(const EventInput& input, const RunOptions& options) {
  const auto set = hooks();
  Documents documents(input);
  std::vector<HookResult> results;
  bool cancelled = false;
  for (const ConfiguredHook& one : set->hooks) {
    const Hook& hook = one.hook;
    // `untrusted` skips the question of trust, both here and below, but a disabled hook or a
    // refused set still does not run.
    const bool runs = options.untrusted ? !one.disabled && !set->trustRefused : set->mayRun(one);
    if (!runs || !takes(hook, input.event, input.subject, input.otherName)) continue;
    // Asked before each matching hook. What earlier hooks have answered is kept and merged below.
    if (options.cancel.cancelled()) {
      cancelled = true;
      break;
    }
    // Asked after the matcher and just before the start, because it reads files and the answer may
    // have changed while earlier hooks ran.
    const Trust trust = options.untrusted ? Trust::trusted : trustNow(*set, one);
    if (trust != Trust::trusted) {
      log::trace("hooks", "hook {} {} did not run: {}", hook.id, eventName(input.event),
                 trust == Trust::changed ? "its hook file changed since the person trusted it"
                                         : "it waits for trust");
      // A changed file becomes a result, so that the merged outcome can tell of it; a hook that
      // waits for trust leaves only a trace.
      if (trust == Trust::changed) results.push_back({hook.id, hook.blockOnFailure, Changed()});
      continue;
    }
    const std::int64_t start = clock::monotonicMs();
    std::int64_t limit = hook.timeoutMs;
    // The deadline is shared by all hooks of the run. With a timeout of 60000 ms and 1500 ms left,
    // this hook gets 1500. When nothing is left, it counts as timed out without being started.
    if (options.deadline) limit = std::min(limit, *options.deadline - start);
    Reply reply = limit <= 0 ? Failure{Failure::Kind::timedOut}
                             : replyOf({.hook = hook,
                                        .input = documents.of(hook.source),
                                        .folder = input.folder,
                                        .environment = environmentFor(input),
                                        .timeoutMs = limit,
                                        .cancel = options.cancel,
                                        .owner = owner_},
                                       input);
    // Must come before the visit below, which moves the contents out of `reply`.
    note(hook, reply, clock::monotonicMs() - start);
    // Changed() only fills the place until the visit puts the answer or the failure there.
    HookResult result{hook.id, hook.blockOnFailure, Changed()};
    std::visit([&result](auto& said) { result.said = std::move(said); }, reply);
    results.push_back(std::move(result));
  }
  // No hook had anything to do with the event, so there is nothing to merge or to log.
  if (results.empty() && !cancelled) return {};
  Outcome outcome = mergeResults(input.event, std::move(results));
  // Adds to what the merge has found and does not overwrite it.
  outcome.cancelled |= cancelled;
  if (userHome_ && outcome.ran + outcome.notRun > 0) writeLog(*userHome_, input, outcome);
  return outcome;
}

}  // namespace tarv::hooks
