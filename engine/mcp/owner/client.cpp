/*
 * Serves one session over its link: a loop reads messages and hands listings and calls to threads
 * of their own, so that it stays free to receive the cancels and answers they depend on. A session
 * has to register a server first and gets just one; key_ and server_ then stay as they are, while
 * the mutex guards the work list and the open questions. A question from the server is sent on to
 * the session, and the asking thread sleeps until the loop stores the answer. At the end the
 * server's callbacks are cut off before the work is cancelled and joined.
 */
#include "engine/mcp/owner/client.h"

#include <algorithm>

#include "engine/base/system/trace.h"
#include "native/process.h"

namespace tarv::mcp_owner {
namespace {

// Listings count, too, as they stand in the same work list.
constexpr std::size_t mostCalls = 24;

// As the server lists them, but for what nobody needs.
json::Value toJson(const McpTool& tool) {
  // A schema that can't be parsed becomes an empty object, so one bad tool doesn't spoil the list.
  return json::Object{{"name", tool.name},
                      {"title", tool.title},
                      {"description", tool.description},
                      {"inputSchema", json::parse(tool.inputSchema).value_or(json::Object())},
                      {"annotations", json::Object{{"readOnlyHint", tool.readOnly}}}};
}

// The session keeps the time; here a call ends when it is cancelled.
constexpr std::uint32_t noLimit = 86'400'000;

McpServerConfig readConfig(const std::string& key, const json::Value& config) {
  McpServerConfig server;
  server.name = key;
  server.startupTimeoutMs = server.operationTimeoutMs = noLimit;
  server.workingFolder = json::textMember(config, "cwd");
  const json::Value* arguments = config.find("argv");
  // An argument that isn't a string becomes an empty one, so that those after it keep their
  // places.
  for (const json::Value& argument : arguments && arguments->array() ? *arguments->array() : json::Array())
    server.args.push_back(argument.string() ? *argument.string() : "");
  // ["node", "s.js"] becomes the command "node" with the one argument "s.js".
  if (!server.args.empty()) {
    server.command = server.args.front();
    server.args.erase(server.args.begin());
  }
  const json::Value* variables = config.find("env");
  for (const json::Value& variable : variables && variables->array() ? *variables->array() : json::Array())
    server.env.emplace_back(json::textMember(variable, "name"), json::textMember(variable, "value"));
  return server;
}

std::string_view outcomeOf(mcp::CallProblem::Kind kind) {
  // Indexed by the kind's number: the words must stay in the order of the enum, and a new kind
  // needs a word here.
  constexpr std::string_view words[] = {
      "cancelled", "lost", "lost", "lost", "needs_auth", "malformed", "rounds_exceeded", "unsupported_input"};
  return words[static_cast<std::size_t>(kind)];
}

json::Value answerOf(const mcp::CallAnswer& answer) {
  if (answer) return json::Object{{"result", *answer}};
  json::Value failure = json::Object{{"code", answer.error().code}, {"message", answer.error().message}};
  if (answer.error().data) failure.set("data", *answer.error().data);
  return json::Object{{"failure", std::move(failure)}};
}

}  // namespace

Client::~Client() {
  if (server_) server_->letGo(this);  // it starts no more work here
  {
    // The lock covers only the cancelling. Work that is ending may still need the mutex in ask, so
    // joining it under the lock would never finish.
    const std::lock_guard lock(mutex_);
    for (Work& work : work_) work.cancel.cancel();
  }
  work_.clear();  // waits for them
}

void Client::serve() {
  link_.send(message("welcome", {{"owner", native::ownPid()}}));
  while (true) {
    const auto message = link_.receive();
    if (!message || !take(*message)) return;
  }
}

// False at the end.
bool Client::take(const json::Value& message) {
  const std::string_view kind = json::textMember(message, "t");
  if (kind == "bye") return false;
  if (kind == "register") {
    startServer(message);
  } else if (kind == "need" || kind == "call") {
    // The key has to match as well, so a request for another server is never run on this one.
    if (!server_ || json::textMember(message, "key") != key_) {
      refuse("not_registered", message);
    } else if (kind == "need") {
      start(0, [this](const CancelToken& cancel) { listTools(cancel); });
    } else {
      // The message is copied, since the loop's own goes away before the thread is done with it.
      start(number(message, "id").value_or(0),
            [this, message](const CancelToken& cancel) { callTool(message, cancel); });
    }
  } else if (kind == "cancel") {
    const std::lock_guard lock(mutex_);
    const auto work = std::ranges::find(work_, number(message, "id").value_or(0), &Work::call);
    if (work != work_.end()) work->cancel.cancel();
  } else if (kind == "answer") {
    takeAnswer(message);
  }
  return true;
}

void Client::refuse(std::string_view reason, const json::Value& request) {
  log::trace("mcp-owner", "owner request refused reason={}", reason);
  json::Value refusal = message("refused", {{"reason", reason}});
  // With the id the session can tell which call was refused; a "need" may have none.
  if (const auto call = number(request, "id")) refusal.set("call", *call);
  link_.send(refusal);
}

void Client::startServer(const json::Value& message) {
  const json::Value* config = message.find("config");
  if (server_ || !config) return refuse("too_many_keys", message);
  key_ = json::textMember(message, "key");
  // May block while a former server with this key is still ending; no messages of this session are
  // read meanwhile.
  server_ = servers_.take(key_, readConfig(key_, *config));
  // Comes last, because the callbacks can run on other threads at once and use key_ and server_.
  server_->hold(
      this, {.addressDone =
                 [this](std::string_view id) {
                   link_.send(mcp_owner::message("elicitation_complete", {{"key", key_}, {"id", id}}));
                 },
             .toolsChanged = [this] { start(0, [this](const CancelToken& cancel) { listTools(cancel); }); }});
}

void Client::start(std::uint32_t call, std::function<void(const CancelToken&)> task) {
  const std::lock_guard lock(mutex_);
  // Done is the last thing a thread sets, so joining these here takes hardly any time, even under
  // the lock.
  std::erase_if(work_, [](const Work& work) { return work.done.load(); });
  if (work_.size() >= mostCalls) return refuse("too_many_calls", message("call", {{"id", call}}));
  // A list, as the thread keeps a reference to its entry while others come and go.
  Work& work = work_.emplace_back();
  work.call = call;
  work.thread = std::jthread([&work, task = std::move(task)] {
    task(work.cancel.token());
    work.done = true;
  });
}

void Client::listTools(const CancelToken& cancel) {
  const auto tools = server_->server().tools(cancel);
  // A cancelled listing sends nothing, not even a refusal.
  if (cancel.cancelled()) return;
  json::Value answer = message("tools", {{"key", key_}, {"ok", tools.has_value()}});
  if (tools) {
    json::Array list;
    for (const McpTool& tool : **tools) list.push_back(toJson(tool));
    answer.set("tools", std::move(list));
    answer.set("instructions", server_->server().instructions());
  } else {
    answer.set("list_refusal", tools.error());
  }
  link_.send(answer);
}

void Client::callTool(const json::Value& request, const CancelToken& cancel) {
  const std::uint32_t id = number(request, "id").value_or(0);
  mcp::CallWatch watch{.session = this};
  // These callbacks refer to locals of this method, so they may run only until the call below
  // returns.
  watch.progress = [&](const mcp::Progress& progress) {
    json::Value told = message("progress", {{"id", id}, {"progress", progress.value}});
    if (progress.total) told.set("total", *progress.total);
    told.set("message", progress.message);
    link_.send(told);
  };
  // Two ways to end a question early: the server withdraws it, or the whole call is cancelled.
  watch.ask = [&](const json::Value& params, const CancelToken& withdrawn) {
    return ask(params, withdrawn, cancel);
  };
  const std::string* arguments = json::stringMember(request, "arguments");
  const auto end = server_->server().call({.name = std::string(json::textMember(request, "tool"))},
                                          arguments ? *arguments : "{}", watch, cancel);
  // Three layers: no value means that the call was not accepted, an error that it broke down on
  // the way, and a value is the server's answer, which can itself be a failure.
  if (!end) return refuse("too_many_calls", request);
  json::Value called = message("called", {{"id", id}});
  if (*end) {
    called.set("outcome", **end ? "result" : "failure");
    called.set("answer", answerOf(**end));
  } else {
    const mcp::CallProblem& problem = end->error();
    called.set("outcome", outcomeOf(problem.kind));
    // Tells the session whether the tool may have had an effect although no answer came.
    called.set("maybe_ran", problem.mayHaveRun);
    called.set("oversized", problem.kind == mcp::CallProblem::Kind::tooLarge);
    called.set("reason", problem.reason);
  }
  link_.send(called);
}

// What the server asks during a call goes to the session that made the call.
Result<std::string> Client::ask(const json::Value& params, const CancelToken& withdrawn,
                                const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  const std::uint32_t n = ++lastQuestion_;
  // Entered before the question is sent, so that even the quickest answer finds it. The reference
  // stays good without the lock, because a map doesn't move its entries.
  Question& question = questions_[n];
  lock.unlock();
  link_.send(message("question", {{"key", key_}, {"n", n}, {"params", params}}));
  lock.lock();
  // Cancelling either token doesn't wake answered_, so the loop looks at them every 100 ms.
  const auto slice = std::chrono::milliseconds(100);
  while (!question.answer && !withdrawn.cancelled() && !cancel.cancelled()) answered_.wait_for(lock, slice);
  const auto answer = std::move(question.answer);
  questions_.erase(n);
  lock.unlock();
  // An answer that came in time counts, even if the call was cancelled in the same moment.
  if (answer) return *answer;
  link_.send(message("elicit_withdrawn", {{"key", key_}, {"n", n}}));
  return fail(Error::Cancelled);
}

void Client::takeAnswer(const json::Value& message) {
  const json::Value* answer = message.find("answer");
  const std::lock_guard lock(mutex_);
  const auto question = questions_.find(number(message, "n").value_or(0));
  if (question == questions_.end() || !answer) return;  // it was withdrawn meanwhile
  // Stored as text under the lock, then all waiters are woken, since several questions share one
  // condition and each looks for its own answer.
  question->second.answer = json::toText(*answer);
  answered_.notify_all();
}

}  // namespace tarv::mcp_owner
