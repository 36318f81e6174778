// What a server sends: answers, notices, and questions to the user.
#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/mcp/client/connection.h"

namespace tarv::mcp {
namespace {

constexpr std::size_t mostQuestions = 16;  // open at once
constexpr std::size_t mostInputs = 16;     // that one answer may ask for
constexpr std::size_t longestProgress = 160;

}  // namespace

// True means that the text became the reply of a waiting call, which tells the reader of a stream
// that it can stop. Notices, requests, unreadable text and replies that match no waiting call all
// give false.
bool Connection::received(std::string_view text, std::optional<std::uint64_t> request) {
  auto message = readMessage(text);
  if (!message) {
    // Many servers print lines for people there.
    log::trace("mcp", "event=foreign_output bytes={} error={}", text.size(), errorName(message.error()));
    std::lock_guard lock(mutex_);
    if (foreignOutput_.empty()) foreignOutput_ = text::truncateWithEllipsis(text, 160);
    return false;
  }
  // Both handlers run before the lock below is taken, because they lock mutex_ themselves.
  if (message->kind != Message::Kind::reply) {
    if (message->kind == Message::Kind::notification)
      takeNotification(*message);
    else
      takeRequest(std::move(*message), request);
    return false;
  }

  std::lock_guard lock(mutex_);
  // With a request number, the text came in on the exchange of that one call, so a reply numbered
  // for another is dropped. Without one, any waiting call may match.
  if (request && message->id && *message->id != *request) return false;  // not this one's answer
  // Some refuse the first request, whose method they don't know, without its number.
  const bool refusesFirst = !message->id && !request && message->error && nextId_ == 2;
  // The reply's own number comes first, then that of the exchange that carried it. A bare error
  // outside any exchange goes to call 1, but only while nextId_ is 2, that is, while 1 is the last
  // number given out. Later on it could belong to any call.
  const auto pending = pending_.find(message->id ? *message->id : request.value_or(refusesFirst ? 1 : 0));
  if (pending == pending_.end()) return false;
  pending->second.reply = std::move(*message);
  changed_.notify_all();
  return true;
}

// With a number, only that call is lost. Without one the whole connection is over: ended_ is set,
// and the loss reaches each waiting call.
void Connection::lost(std::optional<std::uint64_t> request, const Loss& loss) {
  log::trace("mcp", "event=lost kind={} status={} reason={}", static_cast<int>(loss.kind), loss.status,
             loss.reason);
  std::lock_guard lock(mutex_);
  if (!request) ended_ = loss;
  for (auto& [id, pending] : pending_) {
    // A reply that is already here counts more than a loss that comes after it.
    if ((request && *request != id) || pending.reply) continue;
    pending.loss = loss;
    // answerQuestion() checks this and then sends nothing.
    for (const auto& question : pending.questions) question->withdrawn.cancel();  // nobody takes an answer
  }
  changed_.notify_all();
}

void Connection::takeNotification(const Message& message) {
  const json::Value& params = message.params;
  if (message.method == "notifications/progress") {
    takeProgress(params);
  } else if (message.method == "notifications/tools/list_changed") {
    if (events_.toolsChanged) events_.toolsChanged();
  } else if (message.method == "notifications/cancelled") {
    if (const json::Value* id = params.find("requestId")) withdraw(*id);
  } else if (message.method == "notifications/elicitation/complete") {
    const std::string* id = json::stringMember(params, "elicitationId");
    if (!id) return;
    {
      // The lock covers only the insertion, so that the handler below runs without it. The number
      // is kept because the notice may come before openAddresses() starts to wait for it.
      std::lock_guard lock(mutex_);
      addressesDone_.insert(*id);
    }
    changed_.notify_all();
    if (events_.addressDone) events_.addressDone(*id);
  }
}

void Connection::takeProgress(const json::Value& params) {
  const json::Value* token = params.find("progressToken");
  const json::Value* value = params.find("progress");
  // The token has to be the number of a call, since it is looked up in pending_ as such. A notice
  // with a token of another type, or without a numeric value, is dropped.
  if (!token || !token->unsignedInteger() || !value || !value->real()) return;
  std::lock_guard lock(mutex_);
  const auto found = pending_.find(*token->unsignedInteger());
  if (found == pending_.end()) return;
  Pending& pending = found->second;
  // Progress has to grow to count. After 5, another 5 or a 3 changes nothing, so a server can't
  // keep a call alive by repeating itself.
  if (pending.lastProgress && *pending.lastProgress >= *value->real()) return;
  pending.lastProgress = *value->real();
  // Only the limit on silence moves. The overall limit stays, however much progress is told.
  pending.quietUntil = std::chrono::steady_clock::now() + std::chrono::milliseconds(pending.patience.quietMs);
  pending.progress =
      Progress{.value = *value->real(),
               .total = params.find("total") ? params.find("total")->real() : std::nullopt,
               .message = text::collapseToOneLine(json::textMember(params, "message"), longestProgress)};
  changed_.notify_all();
}

void Connection::takeRequest(Message message, std::optional<std::uint64_t> request) {
  if (message.method == "ping") return send(writeResult(message.serverId, "{}"));
  if (message.method != "elicitation/create")
    return send(writeError(message.serverId, errorCode::methodNotFound, "Method not found"));
  std::unique_lock lock(mutex_);
  // A question that came on the exchange of one call belongs to that call. One from elsewhere may
  // belong to any call whose watch can ask the user.
  const auto canAsk = [&](const auto& entry) {
    return (!request || entry.first == *request) && entry.second.watch->ask;
  };
  const auto asking = std::ranges::find_if(pending_, canAsk);
  // Which call asks can't be told: the user of one session must not answer for another.
  const bool unclear = std::ranges::any_of(pending_, [&](const auto& entry) {
    // Reading asking is allowed here although it may be the end of the map: then canAsk() is false
    // for every entry, and the right side is never reached.
    return canAsk(entry) && entry.second.watch->session != asking->second.watch->session;
  });
  if (unclear) {
    lock.unlock();
    return send(writeResult(message.serverId, R"({"action":"cancel"})"));
  }
  const bool full = openQuestions_ >= mostQuestions;
  if (asking == pending_.end() || full) {
    lock.unlock();
    return send(full ? writeError(message.serverId, errorCode::internalError, "Too many elicitations")
                     : writeError(message.serverId, errorCode::invalidParams, "Unsupported elicitation"));
  }
  // Only the first of several open questions starts the clock, so time during which they overlap
  // is counted once.
  if (openQuestions_++ == 0) firstQuestion_ = std::chrono::steady_clock::now();
  auto question = std::make_shared<Question>();
  question->withdrawn = CancelSource(asking->second.watch->cancel);
  question->serverId = std::move(message.serverId);
  question->params = std::move(message.params);
  asking->second.questions.push_back(std::move(question));
  changed_.notify_all();
}

// The number is the one the server gave its question, not one of ours. JSON-RPC allows strings as
// well as numbers there, hence the comparison of whole values.
void Connection::withdraw(const json::Value& serverId) {
  std::lock_guard lock(mutex_);
  for (auto& [id, pending] : pending_) {
    for (const auto& question : pending.questions) {
      if (json::valuesEqual(question->serverId, serverId)) question->withdrawn.cancel();
    }
  }
}

// On the thread of a call. What the user takes to answer counts for no call.
void Connection::answerQuestion(const CallWatch& watch, Question& question) {
  // The lock must not be held here: the user may take minutes, and messages for other calls have
  // to get in meanwhile.
  const auto answer = watch.ask(question.params, question.withdrawn.token());
  if (!question.withdrawn.cancelled()) {
    // A cancelled ask is told to the server as "cancel", any other failure as "decline".
    const bool gone = !answer && answer.error() == Error::Cancelled;
    send(writeResult(question.serverId, answer ? *answer
                                        : gone ? R"({"action":"cancel"})"
                                               : R"({"action":"decline"})"));
  }
  std::lock_guard lock(mutex_);
  // This also counts down for withdrawn questions. Otherwise the number would not come back to
  // zero, and the places under mostQuestions would run out.
  if (--openQuestions_ > 0) return;
  // With one question open from second 0 to 10 and another from 5 to 20, the first to close
  // returns above, and the second adds 20 seconds once to the limits.
  const auto paused = std::chrono::steady_clock::now() - firstQuestion_;
  for (auto& [id, pending] : pending_) {
    pending.quietUntil += paused;
    pending.overallUntil += paused;
  }
}

// The call needs the user to do something at an address first. True when it is worth another try. Servers
// need not tell when that is done.
bool Connection::openAddresses(const ServerError& error, const CallWatch& watch, const CancelToken& cancel,
                               std::set<std::string>& opened) {
  const json::Value* list = error.data ? error.data->find("elicitations") : nullptr;
  if (!list || !list->array() || list->array()->empty() || !watch.ask) return false;
  std::vector<std::string> ids;
  for (const json::Value& params : *list->array()) {
    // The number is noted even if the address was opened on an earlier try, so that its completion
    // is still waited for. Only the asking is skipped.
    ids.emplace_back(json::textMember(params, "elicitationId"));
    if (!opened.insert(std::string(json::textMember(params, "url"))).second) continue;
    const auto answer = watch.ask(params, cancel);
    const auto result = answer ? json::parse(*answer) : fail(answer.error());
    // Anything but a clear "accept", be it an error, unreadable text or a refusal, ends the matter
    // without another try.
    if (!result || json::textMember(*result, "action") != "accept") return false;
  }
  const auto retryAt = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  std::unique_lock lock(mutex_);
  const auto done = [&] {
    return std::ranges::all_of(ids, [&](const std::string& id) { return addressesDone_.contains(id); });
  };
  // The steps of 100 ms let a cancel be noticed when nothing notifies changed_. When the 30
  // seconds run out the result is still true, since silence doesn't mean that the user isn't done.
  while (!done() && !ended_ && !cancel.cancelled() && std::chrono::steady_clock::now() < retryAt)
    changed_.wait_for(lock, std::chrono::milliseconds(100));
  return !cancel.cancelled();
}

// The newer way: the answer says what is needed, and the call is made again with it.
bool Connection::answerInputs(const json::Value& result, const CallWatch& watch, std::string& members,
                              std::optional<CallProblem>& problem) {
  using Kind = CallProblem::Kind;
  const auto refuse = [&](Kind kind) {
    // The server has already answered this call once, so it may have done part of the work.
    problem = CallProblem{.kind = kind, .mayHaveRun = true};
    return false;
  };
  const json::Value* inputs = result.find("inputRequests");
  const std::string* state = json::stringMember(result, "requestState");
  // Either member is enough. With a state alone nobody is asked, and the call is repeated with
  // just that state.
  if ((!inputs && !state) || (inputs && !inputs->object())) return refuse(Kind::malformed);
  if (inputs && inputs->object()->size() > mostInputs) return refuse(Kind::malformed);
  std::string answers;
  json::JsonWriter out(answers);
  out.beginObject();
  bool givenUp = false;
  for (const json::Member& input : inputs ? *inputs->object() : json::Object()) {
    const json::Value* params = input.value.find("params");
    if (json::textMember(input.value, "method") != "elicitation/create" || !watch.ask || !params)
      return refuse(Kind::unanswerable);
    const auto answer =
        givenUp ? Result<std::string>(R"({"action":"cancel"})") : watch.ask(*params, watch.cancel);
    if (!answer && answer.error() == Error::Cancelled) return refuse(Kind::cancelled);
    if (!answer) return refuse(Kind::unanswerable);
    // This compares the exact text, so the ask handler has to write a cancel in just this form.
    givenUp |= *answer == R"({"action":"cancel"})";
    out.key(input.key).raw(*answer);
  }
  out.endObject();
  // The leading comma is there because this is appended to members written before. Nothing is
  // appended until all inputs are answered, so a refusal leaves members as it was.
  if (inputs && !inputs->object()->empty()) members += ",\"inputResponses\":" + answers;
  if (state) {
    members += ",\"requestState\":";
    json::writeString(members, *state);
  }
  return true;
}

}  // namespace tarv::mcp
