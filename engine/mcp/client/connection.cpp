/*
 * Sends requests to one MCP server and waits for their answers, on the caller's thread. request
 * gives each a number and an entry in pending_, sends it, and leaves the rest to await, which
 * finds replies, losses, progress and questions in that entry. listTools and callTool are loops
 * over request, one for pages, one for calls that ask for more. mutex_ guards the entries and is
 * released for sending and for the watch's callbacks.
 */
#include "engine/mcp/client/connection.h"

#include <fmt/format.h>

#include <set>

#include "engine/base/system/trace.h"
#include "engine/mcp/client/versions.h"

namespace tarv::mcp {
namespace {

constexpr auto slice = std::chrono::milliseconds(100);  // how late a cancel may be noticed
constexpr std::size_t mostPages = 100;
constexpr int mostAttempts = 10;  // of a call that asks for more each time

// Losses of the kinds ended, refused and sessionGone all become the default kind, lost; the last
// is marked by its own flag besides.
CallProblem problemOf(const Loss& loss) {
  using enum CallProblem::Kind;
  CallProblem problem{.reason = loss.reason, .status = loss.status, .mayHaveRun = loss.sent};
  problem.sessionGone = loss.kind == Loss::Kind::sessionGone;
  if (loss.kind == Loss::Kind::tooLarge) problem.kind = tooLarge;
  if (loss.kind == Loss::Kind::needsLogin) problem.kind = needsLogin;
  return problem;
}

}  // namespace

// The request's number doubles as its progress token, so progress can be matched to its entry. A
// modern server is told version, capabilities and client with each request.
std::string Connection::metaFor(std::uint64_t id) const {
  std::string meta;
  json::JsonWriter out(meta);
  out.beginObject().member("progressToken", id);
  if (modern_) {
    out.member("io.modelcontextprotocol/protocolVersion", version_)
        .key("io.modelcontextprotocol/clientCapabilities")
        .raw(capabilities_)
        .key("io.modelcontextprotocol/clientInfo")
        .raw(clientInfo());
  }
  out.endObject();
  return meta;
}

CallEnd Connection::request(std::string_view method, std::string_view members, const Patience& patience,
                            const CallWatch& watch, const CancelToken& cancel, const ToolCallText& call) {
  std::uint64_t id = 0;
  {
    std::lock_guard lock(mutex_);
    if (ended_) {
      CallProblem problem = problemOf(*ended_);
      // Whatever ended the connection, this request was never sent.
      problem.mayHaveRun = false;
      return std::unexpected(std::move(problem));
    }
    id = nextId_++;
    // The entry has to exist before the send, as the answer may come in on another thread before
    // send returns. It borrows the caller's watch, which is sound because await removes the entry
    // before this method returns.
    Pending& pending = pending_[id];
    pending.watch = &watch;
    pending.patience = patience;
    const Time now = std::chrono::steady_clock::now();
    pending.quietUntil = now + std::chrono::milliseconds(patience.quietMs);
    // The overall time is never shorter than the quiet time: 60,000 quiet and 10,000 overall give
    // 60,000 for both.
    pending.overallUntil = now + std::chrono::milliseconds(std::max(patience.quietMs, patience.overallMs));
  }
  // With number 7 and a cursor this gives {"_meta":{"progressToken":7},"cursor":"a"}, with more in
  // _meta for a modern server.
  const std::string params =
      fmt::format(R"({{"_meta":{}{}{}}})", metaFor(id), members.empty() ? "" : ",", members);
  const auto sent = channel_->send({.text = writeRequest(id, method, params),
                                    .request = id,
                                    .method = method,
                                    .name = call.name,
                                    .parameters = call.headers});
  if (!sent) {
    std::lock_guard lock(mutex_);
    // Put into the entry instead of returned, so that await reports it and removes the entry as
    // with any other loss.
    pending_[id].loss = Loss{.reason = "it takes no more requests", .sent = false};
  } else if (watch.sent) {
    watch.sent(id);
  }
  return await(id, watch, cancel);
}

CallEnd Connection::await(std::uint64_t id, const CallWatch& watch, const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  Pending& pending = pending_.at(id);
  // The entry goes first, then the lock, and only then is the server told, so nothing is sent
  // under the lock. pending dangles after this, so callers have to return at once.
  const auto leave = [&](CallProblem::Kind kind) {
    pending_.erase(id);
    lock.unlock();
    tellCancelled(id);
    return std::unexpected(CallProblem{.kind = kind, .mayHaveRun = true});
  };
  // The order of the checks matters: progress and questions are handled before the reply ends the
  // wait, and a reply that is there wins over a cancel or a timeout. After each callback the loop
  // starts afresh, because the entry may have changed while the lock was released.
  for (;;) {
    if (pending.progress && watch.progress) {
      const Progress progress = *std::exchange(pending.progress, std::nullopt);
      lock.unlock();
      watch.progress(progress);
      lock.lock();
      continue;
    }
    if (!pending.questions.empty()) {
      const auto question = pending.questions.front();
      lock.unlock();
      answerQuestion(watch, *question);
      lock.lock();
      // Removed by identity, not from the front, since the queue may have changed during the
      // answer. The shared pointer kept the question alive meanwhile.
      std::erase(pending.questions, question);
      continue;
    }
    if (pending.reply) {
      const Message reply = std::move(*pending.reply);
      pending_.erase(id);
      // A server's error is still an answer. The explicit CallAnswer keeps it on the inner level,
      // apart from a CallProblem, which says that no answer came.
      if (reply.error) return CallAnswer(std::unexpected(*reply.error));
      return CallAnswer(reply.result);
    }
    if (pending.loss) {
      CallProblem problem = problemOf(*pending.loss);
      pending_.erase(id);
      return std::unexpected(std::move(problem));
    }
    if (cancel.cancelled()) return leave(CallProblem::Kind::cancelled);
    const Time now = std::chrono::steady_clock::now();
    const Time due = std::min(pending.quietUntil, pending.overallUntil);
    if (openQuestions_ == 0 && now >= due) return leave(CallProblem::Kind::timedOut);
    // Cancelling is noticed by polling, so no wait is longer than a slice: with 5 seconds left it
    // wakes after 100 ms, with 30 ms left after 30. Open questions on this connection suspend the
    // timeout of all its requests; due may then have passed, and waiting for it would spin.
    changed_.wait_until(lock, openQuestions_ > 0 ? now + slice : std::min(now + slice, due));
  }
}

void Connection::tellCancelled(std::uint64_t id) {
  channel_->forget(id);
  send(writeNotification("notifications/cancelled", fmt::format(R"({{"requestId":{}}})", id)));
}

void Connection::send(std::string message) {
  // Read once, so that the test and the call use the same pointer. Failure is ignored, as no one
  // waits for a notification's answer.
  Channel* way = way_;
  if (way) (void)way->send({.text = std::move(message)});
}

std::expected<Connection::ToolList, std::string> Connection::listTools(const Patience& patience,
                                                                       const CancelToken& cancel) {
  ToolList all;
  std::set<std::string, std::less<>> names;
  std::string cursor;
  for (std::size_t page = 0; page < mostPages; ++page) {
    std::string members;
    if (!cursor.empty()) {
      members = "\"cursor\":";
      json::writeString(members, cursor);
    }
    auto end = request("tools/list", members, patience, {}, cancel);
    if (!end) {
      if (end.error().kind == CallProblem::Kind::timedOut)
        return std::unexpected("it never listed its tools");
      return std::unexpected(end.error().reason.empty() ? "its connection failed" : end.error().reason);
    }
    const CallAnswer& answer = *end;
    // Only a refusal by the server keeps the earlier pages; a timeout, a loss or an unreadable
    // page gives up the whole list.
    if (!answer && page > 0) break;  // a cursor that is refused leaves the pages before it
    if (!answer) {
      // No tools at all is how a server says that it has none.
      if (answer.error().code == errorCode::methodNotFound) return all;
      log::trace("mcp", "event=list_refused code={} message={}", answer.error().code, answer.error().message);
      return std::unexpected("the server answered the list with an error");
    }
    const json::Value* list = answer->find("tools");
    if (!list || !list->array()) return std::unexpected("the answer is not a readable tool list");
    const std::size_t before = names.size();
    for (const json::Value& tool : *list->array()) {
      const std::string* name = json::stringMember(tool, "name");
      // Tools without a name are dropped, and of several with the same name the first one stays.
      if (name && !name->empty() && names.insert(*name).second) all.tools.push_back(tool);
    }
    const json::Value* ttl = modern_ ? answer->find("ttlMs") : nullptr;
    if (const auto validMs = ttl ? ttl->unsignedInteger() : std::nullopt) {
      constexpr std::uint64_t longest = 86'400'000;
      const std::chrono::milliseconds valid(std::min(*validMs, longest));
      // The shortest time of all pages counts, and at most a day: pages with 300,000 and 60,000
      // give 60,000.
      all.validFor = std::min(all.validFor.value_or(valid), valid);
    }
    const std::string_view next = json::textMember(*answer, "nextCursor");
    // The same cursor again with no new names would go round in circles. Cursors that alternate
    // are stopped by mostPages, and what was gathered is returned.
    if (next.empty() || (next == cursor && names.size() == before)) break;
    cursor = next;
  }
  return all;
}

CallEnd Connection::callTool(const ToolCallText& call, const Patience& patience, const CallWatch& watch,
                             const CancelToken& cancel) {
  std::string members = "\"name\":";
  json::writeString(members, call.name);
  members += ",\"arguments\":";
  members += call.arguments;
  // The length without answers to the server's questions. Each round cuts back to it, so only the
  // newest answers are sent.
  const std::size_t plain = members.size();
  std::set<std::string> opened;
  for (int attempt = 1;; ++attempt) {
    CallEnd end = request("tools/call", members, patience, watch, cancel, call);
    const ServerError* error = end && !*end ? &end->error() : nullptr;
    // After the addresses were opened the same call is sent again, with members unchanged. On the
    // tenth attempt nothing is opened, and the error goes to the caller below.
    if (error && error->code == errorCode::addressToOpen && attempt < mostAttempts &&
        openAddresses(*error, watch, cancel, opened))
      continue;
    if (!end || !*end || json::textMember(**end, "resultType") != "input_required") return end;
    if (attempt == mostAttempts)
      return std::unexpected(CallProblem{.kind = CallProblem::Kind::tooManyQuestions, .mayHaveRun = true});
    members.resize(plain);
    std::optional<CallProblem> problem;
    // When answerInputs returns false it has to have filled problem, which is dereferenced here.
    if (!answerInputs(**end, watch, members, problem)) return std::unexpected(std::move(*problem));
  }
}

std::optional<Loss> Connection::ended() const {
  // Returns a copy made under the lock, since the channel's threads may report a loss at any time.
  std::lock_guard lock(mutex_);
  return ended_;
}

std::string Connection::foreignOutput() const {
  std::lock_guard lock(mutex_);
  return foreignOutput_;
}

}  // namespace tarv::mcp
