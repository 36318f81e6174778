/*
 * Turns the callbacks of a run into `libtarv/hook` notifications, one for each event. A callback
 * hands send() a lambda that fills the event's data; send() wraps it with the session's ids, the
 * current step and the time, and writes it to the output. stepStarted() sets the step that later
 * events carry. One counter numbers both MCP operations and waits, and the events that follow up
 * on them must bring back the id that the first returned.
 */
#include "engine/acp/updates/event_stream.h"

#include "engine/agent/subagents/host.h"
#include "engine/base/digest/random_hex.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

using acp::EventData;

void tellReply(EventData& data, const ModelReply& reply) {
  // Indexed by the value of the finish reason, so the order must follow that enum; a reason added
  // there without a text here would be read past the end.
  constexpr std::string_view reasons[] = {"stop", "length", "content-filter", "tool-calls", "error", "other"};
  data.content("output", reply.text);
  data.out.textOrNull("finishReason",
                      reply.finish ? reasons[static_cast<std::size_t>(*reply.finish)] : std::string_view());
  data.out.textOrNull("generationId", reply.generationId).textOrNull("provider", reply.servedBy).key("usage");
  writeUsage(data.out, reply.usage, UsageForm::runEvent);
  data.calls(reply.calls);
}

}  // namespace

EventStream::EventStream(RpcOutput& output, Run run)
    : output_(output), run_(std::move(run)), execution_(digest::randomHex(16)) {}

void EventStream::send(std::string_view type, const std::function<void(EventData&)>& tell) {
  EventData data(run_.captures);
  // Runs at once, before the envelope is written: callers may capture by reference, and
  // truncated() below covers all that was told.
  tell(data);
  const std::string told = data.take();
  std::string params;
  json::JsonWriter(params)
      .beginObject()
      .member("version", 1)
      .member("sessionId", run_.sessionId)
      .member("rootSessionId", run_.rootSessionId)
      .textOrNull("parentSessionId", run_.parentSessionId)
      .textOrNull("sourceSessionId", run_.parentSessionId)
      .textOrNull("workId", run_.workId)
      .member("turnId", run_.turnId.empty() ? execution_ : run_.turnId)
      .member("executionId", execution_)
      .member("stepIndex", step_.load())
      .member("timestamp", clock::nowMs())
      .member("type", type)
      .key("data")
      .raw(told)
      .member("contentCaptured", run_.captures)
      .member("contentTruncated", data.truncated())
      .endObject();
  const auto sent = acp::writeRpcMessage(output_, RpcNotification{"libtarv/hook", params});
  // A notification that can't be written is only traced; the callbacks return nothing to fail
  // with, so the run goes on.
  if (!sent) log::trace("hooks", "event={} not sent: {}", type, errorName(sent.error()));
}

void EventStream::turnStarted(bool resumed, std::string_view input) {
  send("turn.start", [&](EventData& data) {
    data.out.member("resumed", resumed);
    data.content("input", input);
  });
}

void EventStream::turnEnded(const TurnResult& turn) {
  constexpr std::string_view outcomes[] = {"completed", "interrupted", "failed", "paused"};
  send("turn.end", [&](EventData& data) {
    data.out.member("outcome", outcomes[static_cast<std::size_t>(turn.end)])
        .textOrNull("error", turn.error ? errorName(*turn.error) : std::string_view());
  });
}

void EventStream::stepStarted(std::uint64_t step) {
  // Stored before sending, so that step.start carries its own number. It stays after step.end:
  // turn.end still tells the last step, and events before the first step tell 0.
  step_ = step;
  send("step.start", [](EventData&) {});
}

void EventStream::stepEnded() {
  send("step.end", [](EventData&) {});
}

void EventStream::onModelCall(const ModelCallEvent& event) {
  constexpr std::string_view types[] = {"model.start", "model.admitted", "model.output_start", "model.end"};
  send(types[static_cast<std::size_t>(event.kind)], [&](EventData& data) {
    // Counted from 1: the call numbered 0 is told as 1.
    data.out.member("modelCallId", event.call + 1);
    // Only the start reads the request and only the end reads the reply, which may be missing even
    // then.
    if (event.kind == ModelCallEvent::Kind::started) data.request(*event.request);
    if (event.kind != ModelCallEvent::Kind::ended) return;
    data.out.textOrNull("error", event.failure).member("cancelled", event.cancelled);
    if (event.reply) tellReply(data, *event.reply);
  });
}

void EventStream::permissionAsked(const ToolCall& call) {
  send("permission.start", [&](EventData& data) { data.call(call); });
}

void EventStream::permissionDecided(const ToolCall& call, const Result<PermissionDecision>& decision) {
  send("permission.end", [&](EventData& data) {
    data.call(call);
    // One of the two is always without a text: error() may be asked only when there is no
    // decision.
    data.out
        .textOrNull("decision", decision ? permissions::outcomeName(decision->outcome) : std::string_view())
        .textOrNull("error", decision ? std::string_view() : errorName(decision.error()));
  });
}

void EventStream::toolStarted(const ToolCall& call) {
  send("tool.start", [&](EventData& data) {
    data.call(call);
    data.out.member("rerun", false);
  });
}

void EventStream::toolEnded(const ToolCall& call, const ToolRunResult& run, bool cancelled) {
  send("tool.end", [&](EventData& data) {
    const bool failed = run.output.failed;
    data.call(call);
    data.content("output", run.output.text);
    // Cancelled wins over failed: a call that is both is told as cancelled.
    data.out.member("status", cancelled ? "cancelled" : failed ? "failure" : "success").key("error").null();
    // Without any usage the key is left out. Otherwise a missing count becomes 0: an input of 12
    // with no output gives 12 and 0.
    if (run.usage == TokenUsage()) return;
    data.out.key("usage")
        .beginObject()
        .member("inputTokens", run.usage.input.value_or(0))
        .member("outputTokens", run.usage.output.value_or(0))
        .member("webSearchRequests", 0)
        .endObject();
  });
}

void EventStream::resultGiven(const ToolCall& call, const ToolResult& result) {
  send("tool.result", [&](EventData& data) {
    data.call(call);
    data.content("output", result.output);
    data.out.member("status", result.failed ? "failure" : "success");
  });
}

void EventStream::delegated(const Delegation& work) {
  using sessions::ChildOutcome;
  // Serves both ends of a delegation: no outcome yet means dispatched, and an outcome other than
  // ok or cancelled counts as failed.
  const std::string_view phase = !work.outcome                              ? "dispatched"
                                 : *work.outcome == ChildOutcome::ok        ? "completed"
                                 : *work.outcome == ChildOutcome::cancelled ? "cancelled"
                                                                            : "failed";
  send("delegation", [&](EventData& data) {
    data.out.member("callId", work.callId)
        .member("childSessionId", work.childId)
        .member("workId", work.workId)
        .key("operationId")
        .null()
        .member("phase", phase);
  });
}

// The child keeps the root's id and takes this session as its parent: under root A, a child C of B
// still names A as root. Its work id doubles as turn id. It writes to the same output, which must
// outlive it, but has an execution id and counters of its own, so its operation ids start at 1
// again.
std::unique_ptr<RunObserver> EventStream::forSubagent(std::string sessionId, std::string workId) {
  return std::make_unique<EventStream>(output_, Run{.sessionId = std::move(sessionId),
                                                    .rootSessionId = run_.rootSessionId,
                                                    .parentSessionId = run_.sessionId,
                                                    .turnId = workId,
                                                    .workId = workId,
                                                    .captures = run_.captures});
}

std::uint64_t EventStream::serverAsked(std::string_view callId, std::string_view server,
                                       std::string_view tool, std::string_view transport) {
  // Atomic, so concurrent callers get different ids. The id is returned even if the event wasn't
  // written, and requestSent() and serverAnswered() need it.
  const std::uint64_t id = ++operations_;
  send("mcp.start", [&](EventData& data) {
    data.out.member("operationId", id)
        .textOrNull("callId", callId)
        .member("server", server)
        .member("tool", tool)
        .member("transport", transport);
  });
  return id;
}

void EventStream::requestSent(std::uint64_t operation, std::uint64_t request) {
  send("mcp.request", [&](EventData& data) {
    data.out.member("operationId", operation).member("requestId", request).member("requestIdKind", "jsonrpc");
  });
}

void EventStream::serverAnswered(std::uint64_t operation, std::string_view status) {
  send("mcp.end", [&](EventData& data) {
    data.out.member("operationId", operation).member("status", status).key("error").null();
  });
}

std::uint64_t EventStream::waitStarted(const Wait& wait) {
  // From the same counter as the MCP operations: after an operation 1 the next wait is 2.
  const std::uint64_t id = ++operations_;
  send("wait.start", [&](EventData& data) {
    data.out.member("requestId", id)
        .member("kind", wait.kind)
        .textOrNull("callId", wait.callId)
        .key("externalId")
        .null()
        .textOrNull("server", wait.server);
    data.content("prompt", wait.prompt);
    data.content("schemaJson", wait.schemaJson);
    data.out.member("questionCount", std::uint64_t{wait.questions.size()});
    // The count is told in any case; without captures the event ends here, with no questions key
    // at all.
    if (!data.captures()) return;
    data.out.key("questions").beginArray();
    for (const AskQuestion& question : wait.questions) {
      data.out.beginObject();
      data.content("question", question.text);
      // A question without options is told as input, and its options array is still written,
      // empty.
      data.out.member("submission", question.options.empty() ? "input" : "choice")
          .key("options")
          .beginArray();
      for (const AskOption& option : question.options) {
        data.out.beginObject();
        data.content("label", option.label);
        data.content("description", option.description);
        data.out.endObject();
      }
      data.out.endArray().endObject();
    }
    data.out.endArray();
  });
  return id;
}

void EventStream::waitEnded(std::uint64_t id, std::string_view outcome,
                            std::span<const std::string> answers) {
  send("wait.end", [&](EventData& data) {
    data.out.member("requestId", id).member("outcome", outcome).key("error").null();
    // Without captures there is no answers key, which the client can tell from an empty list of
    // answers.
    if (!data.captures()) return;
    data.out.key("answers").beginArray();
    for (const std::string& answer : answers) data.out.value(answer);
    data.out.endArray();
  });
}

}  // namespace tarv
