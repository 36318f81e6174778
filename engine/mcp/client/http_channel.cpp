/*
 * Carries messages to an MCP server over HTTP and hands what comes back to the inbox. send() gives
 * a message a task with its own thread, where post() goes through tryPost() and exchange(), which
 * handles logins and redirects, to takeAnswer(). An answer is a JSON body or an event stream,
 * which resume() can take up again after a break. The tasks share address, version, session and
 * task list under mutex_. speak() has to settle the version before opened(), which starts a
 * listening stream for the older protocol only. To end, beginStop() cancels the tasks and
 * waitStopped() gives them time to finish.
 */
#include "engine/mcp/client/http_channel.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/mcp/client/versions.h"
#include "engine/mcp/launch.h"
#include "engine/net/sse.h"
#include "native/threads.h"

namespace tarv::mcp {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr int mostLogins = 2;  // that one request may need
constexpr int mostRedirects = 3;
constexpr int mostResumes = 2;
constexpr int mostReopenings = 8;  // in a row, of a listening stream that breaks at once
constexpr std::uint32_t usualRetryMs = 1000;
constexpr auto shortStream = std::chrono::seconds(10);
constexpr auto noticeLimit = std::chrono::seconds(30);
constexpr auto stopLimit = milliseconds(2000);

bool hasHeader(const std::vector<net::Header>& headers, std::string_view name) {
  return std::ranges::any_of(
      headers, [&](const net::Header& header) { return text::equalsIgnoreCase(header.name, name); });
}

// Header values are ASCII; anything else goes out in this form.
std::string headerValue(std::string_view value) {
  const auto plain = [](char c) { return c >= ' ' && c <= '~'; };
  // A plain value that happens to look like the encoded form is encoded too, or the server would
  // decode what was never encoded. So are values with a space at either end, which HTTP may strip.
  // As an example, "é" in UTF-8 becomes "=?base64?w6k=?=".
  const bool looksEncoded = value.starts_with("=?base64?") && value.ends_with("?=");
  if (value.empty() ||
      (std::ranges::all_of(value, plain) && value.front() != ' ' && value.back() != ' ' && !looksEncoded))
    return std::string(value);
  return fmt::format("=?base64?{}?=", base64::encode(value));
}

bool isType(const net::ResponseHead& head, std::string_view type) {
  // Parameters are cut off first, so "application/json; charset=utf-8" counts as
  // "application/json".
  const std::string* value = head.find("Content-Type");
  return value &&
         text::equalsIgnoreCase(text::trim(std::string_view(*value).substr(0, value->find(';'))), type);
}

// A server that moved its address by a "/" is still the same.
std::optional<std::string> movedTo(const std::string& from, const net::ResponseHead& head) {
  const std::string* location = head.find("Location");
  // Of the redirects only these two oblige the client to repeat the same method and body, which a
  // POST needs.
  if ((head.status != 307 && head.status != 308) || !location) return std::nullopt;
  const auto old = url::splitUrl(from);
  // A location that starts with "//" names a host of its own and has to pass the comparison below.
  if (location->starts_with('/') && !location->starts_with("//"))
    return fmt::format("{}://{}{}", old->scheme, old->hostAndPort, *location);
  const auto target = url::splitUrl(*location);
  // The configured headers and the login go along to the new address, so encryption, port and host
  // must all stay the same. Only the rest of the address may change.
  const bool same = target && target->encrypted() == old->encrypted() &&
                    target->portNumber() == old->portNumber() &&
                    url::canonicalHost(target->host) == url::canonicalHost(old->host);
  return same ? std::optional(*location) : std::nullopt;
}

Loss connectionFailed(const net::Exchange& exchange, Error error) {
  return {.reason = fmt::format("the connection failed ({})", versions::startFailure(error)),
          .sent = exchange.requestSent()};
}

}  // namespace

// An Authorization header from the configuration takes precedence and switches the authorizer off.
// The test reads headers_, as the parameter has been moved from by then, so headers_ has to be
// declared before authorizer_ in the class.
HttpChannel::HttpChannel(const McpServerConfig& server, std::vector<net::Header> headers,
                         McpAuthorizer* authorizer, Inbox& inbox)
    : server_(server),
      headers_(std::move(headers)),
      authorizer_(hasHeader(headers_, "Authorization") ? nullptr : authorizer),
      inbox_(inbox),
      url_(server.url) {}

HttpChannel::~HttpChannel() {
  // Declared outside the block so that the threads are joined after the lock is released. They
  // take mutex_ themselves and could not finish while it is held here. Moving the list keeps its
  // nodes in place, so the references the threads hold stay valid.
  std::list<Task> tasks;
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
    tasks = std::move(tasks_);
    for (Task& task : tasks) task.cancel.cancel();
  }
}  // the threads end with their tasks

void HttpChannel::start(std::optional<std::uint64_t> request, std::function<void(const CancelToken&)> run) {
  std::list<Task> ended;  // joined without the lock
  std::unique_lock lock(mutex_);
  // Finished tasks are cleared away whenever a new one starts, which keeps the list from growing
  // with each message.
  for (auto task = tasks_.begin(); task != tasks_.end();) {
    const auto next = std::next(task);
    if (task->done) ended.splice(ended.end(), tasks_, task);
    task = next;
  }
  // The thread keeps a reference to this element. A list leaves it where it is when others are
  // added or removed, which a vector would not.
  Task& task = tasks_.emplace_back();
  task.request = request;
  task.thread = native::tryThread([&task, run = std::move(run)] {
    run(task.cancel.token());
    // This comes last, because from here on another start() may take the task out and join its
    // thread.
    task.done = true;
  });
  if (task.thread.joinable()) return;
  // Without a thread nothing would ever mark this task as done. The loss is reported after
  // unlocking, so that the inbox isn't called with mutex_ held.
  tasks_.pop_back();
  lock.unlock();
  inbox_.lost(request, {});
}

Result<> HttpChannel::send(Outgoing message) {
  {
    std::lock_guard lock(mutex_);
    if (stopping_) return fail(Error::NotRunning);
  }
  // The server must have this one before the next.
  if (message.method == "notifications/initialized") {
    // Posted on the caller's thread, so send() returns only when the exchange is over. How it
    // ended isn't reported.
    post(message, {});
    return {};
  }
  const std::optional<std::uint64_t> request = message.request;
  // The message only refers to its method and name, and the caller's text may be gone when the
  // thread runs. The closure therefore owns copies, and the message is pointed at them once the
  // closure has its final place.
  start(request, [this, method = std::string(message.method), name = std::string(message.name),
                  message = std::move(message)](const CancelToken& cancel) mutable {
    message.method = method;
    message.name = name;
    post(message, cancel);
  });
  return {};
}

// A cancelled post() tells the inbox nothing, so whoever forgets a request must not wait for its
// loss.
void HttpChannel::forget(std::uint64_t request) {
  std::lock_guard lock(mutex_);
  for (Task& task : tasks_)
    if (task.request == request) task.cancel.cancel();
}

void HttpChannel::speak(std::string_view version, bool modern) {
  std::lock_guard lock(mutex_);
  version_ = version;
  modern_ = modern;
  if (version.empty()) session_.clear();  // that of a greeting which came to nothing
}

void HttpChannel::opened() {
  if (!modern_) start(std::nullopt, [this](const CancelToken& cancel) { listen(cancel); });
}

std::vector<net::Header> HttpChannel::headersOf(const Outgoing* message, std::string_view lastId) {
  std::vector<net::Header> headers = headers_;
  // The kind of content is fixed by the protocol, so configured values give way and each of these
  // headers appears once.
  std::erase_if(headers, [](const net::Header& header) {
    return text::equalsIgnoreCase(header.name, "Accept") ||
           text::equalsIgnoreCase(header.name, "Content-Type");
  });
  headers.emplace_back("Accept", message ? "application/json, text/event-stream" : "text/event-stream");
  if (message) headers.emplace_back("Content-Type", "application/json");
  std::lock_guard lock(mutex_);
  if (!version_.empty()) headers.emplace_back("MCP-Protocol-Version", version_);
  if (!session_.empty()) headers.emplace_back("Mcp-Session-Id", session_);
  if (!lastId.empty()) headers.emplace_back("Last-Event-ID", lastId);
  if (message && modern_) {
    if (!message->method.empty()) headers.emplace_back("Mcp-Method", message->method);
    if (!message->name.empty()) headers.emplace_back("Mcp-Name", headerValue(message->name));
    for (const auto& [name, value] : message->parameters)
      headers.emplace_back("Mcp-Param-" + name, headerValue(value));
  }
  return headers;
}

HttpChannel::Answer HttpChannel::exchange(net::Request request, const CancelToken& cancel) {
  request.cancel = cancel;
  // Kept without a login, since each round starts from it again. Otherwise a renewed Authorization
  // header would stand next to the refused one.
  const std::vector<net::Header> plain = request.headers;
  int logins = 0, redirects = 0;
  bool sentAgain = false;
  // Anew for each request: the user may have signed in or out.
  const CallControl control{.deadline = request.deadline, .cancel = cancel};
  SecretString login;
  // Having no login yet isn't an error. The request goes out without one, and the server's 401
  // starts the renewal below.
  if (authorizer_) login = authorizer_->authorization(server_, control).value_or(SecretString());
  for (;;) {
    {
      std::lock_guard lock(mutex_);
      request.url = url_;
    }
    request.headers = plain;
    if (!login.empty()) request.headers.emplace_back("Authorization", login);
    Answer answer;
    if (const auto sent = answer.exchange.send(request); !sent) {
      // A connection that was kept may have ended meanwhile.
      if (!answer.exchange.requestSent() && sent.error() != Error::Cancelled &&
          !std::exchange(sentAgain, true))
        continue;
      answer.loss = connectionFailed(answer.exchange, sent.error());
      return answer;
    }
    const net::ResponseHead& head = answer.exchange.head();
    if (const std::string* session = head.find("Mcp-Session-Id")) {
      std::lock_guard lock(mutex_);
      if (session_.empty()) session_ = *session;
    }
    // Three redirects are followed. The answer to the next one is returned to the caller as it is.
    if (const auto target = movedTo(request.url, head); target && redirects++ < mostRedirects) {
      std::lock_guard lock(mutex_);
      // Kept for the whole channel, so later requests go straight to the new address.
      url_ = *target;
      continue;
    }
    const std::string* challenge = head.find("WWW-Authenticate");
    // A 403 usually means that a login won't help. Only with this word in the challenge can a
    // login with more rights change the outcome.
    const bool wantsAccess =
        head.status == 403 && challenge && challenge->find("insufficient_scope") != challenge->npos;
    if (head.status != 401 && !wantsAccess) return answer;
    // The server turned the request away before running it, hence sent is false. The exits below
    // return this loss, some with another kind or reason.
    answer.loss = Loss{.kind = Loss::Kind::needsLogin, .status = head.status, .sent = false};
    if (const auto own = ownLogin(server_)) {
      answer.loss->kind = Loss::Kind::refused;
      answer.loss->reason = "the server refused " + *own;
      return answer;
    }
    // Two renewals are allowed: logins is 0 and 1 when they happen, and at 2 the third refusal is
    // returned.
    if (!authorizer_ || logins++ == mostLogins) return answer;
    auto renewal = authorizer_->renew(server_, head.status, challenge ? *challenge : "", login, control);
    if (!renewal.authorization) {
      answer.loss->reason = std::move(renewal.problem);
      if (renewal.passing) answer.loss->kind = Loss::Kind::refused;
      return answer;
    }
    login = std::move(*renewal.authorization);
  }
}

void HttpChannel::post(const Outgoing& message, const CancelToken& cancel) {
  const bool subscribes = message.method == "subscriptions/listen";
  for (int broken = 0;;) {
    const auto began = steady_clock::now();
    const auto loss = tryPost(message, cancel);
    // Whoever cancelled no longer waits, so neither the call nor the connection is reported as
    // lost.
    if (cancel.cancelled()) return;
    if (!subscribes) {
      // A session is shared by all calls, so its end is reported for the whole connection and not
      // just for this request.
      if (loss && loss->kind == Loss::Kind::sessionGone) inbox_.lost(std::nullopt, *loss);
      if (loss && message.request) inbox_.lost(message.request, *loss);
      return;
    }
    // Proxies cut silent streams; a server that does it at once does not mean to keep one.
    broken = steady_clock::now() - began < shortStream ? broken + 1 : 1;
    if ((loss && loss->status >= 400) || broken > mostReopenings) return;
    // The wait doubles from 1 second to 2, 4, 8 and 16, then stays at 30. The inner limit keeps
    // the shift small however high the count is.
    if (cancel.waitFor(std::min(1000 << std::min(broken - 1, 5), 30'000))) return;
  }
}

std::optional<Loss> HttpChannel::tryPost(const Outgoing& message, const CancelToken& cancel) {
  net::Request request{.method = "POST", .headers = headersOf(&message), .body = message.text};
  // Requests get no deadline here. Their callers watch the time and stop them through forget().
  if (!message.request) request.deadline = steady_clock::now() + noticeLimit;  // nobody else watches these
  Answer answer = exchange(std::move(request), cancel);
  if (answer.loss) return answer.loss;
  return takeAnswer(answer.exchange, message, cancel);
}

std::optional<Loss> HttpChannel::takeAnswer(net::Exchange& exchange, const Outgoing& message,
                                            const CancelToken& cancel) {
  const net::ResponseHead& head = exchange.head();
  const bool fine = head.status >= 200 && head.status < 300;
  if (!message.request) {
    exchange.drain();
    return fine ? std::nullopt : std::optional(Loss{.kind = Loss::Kind::refused, .status = head.status});
  }
  // For the question whether the call may have run, a 4xx counts as not sent. After a 2xx or a 5xx
  // it may have.
  const Loss refused{.kind = Loss::Kind::refused,
                     .reason = fmt::format("the server answered with HTTP {}", head.status),
                     .status = head.status,
                     .sent = fine || head.status >= 500};
  // A 404 means an ended session only if there was one. Without a session the body is still looked
  // at below, as it may hold a proper error reply.
  if (head.status == 404) {  // whatever stands in the answer
    std::lock_guard lock(mutex_);
    if (!session_.empty()) {
      return Loss{
          .kind = Loss::Kind::sessionGone, .reason = "its session ended", .status = 404, .sent = false};
    }
  }
  if (isType(head, "text/event-stream")) {
    Stream stream;
    readStream(exchange, message.request, cancel, stream);
    if (stream.answered) return std::nullopt;
    // Only a stream that began with success is worth taking up again.
    return fine ? resume(std::move(stream), message, cancel) : refused;
  }
  if (isType(head, "application/json")) {
    const auto body = exchange.readAll(longestMessage);
    if (!body && body.error() == Error::StreamTooLong) return Loss{.kind = Loss::Kind::tooLarge};
    if (!body) return connectionFailed(exchange, body.error());
    // The body is offered to the inbox whatever the status is, because servers also put a JSON-RPC
    // error into a 4xx. Its reason says more than the bare status.
    if (inbox_.received(*body, message.request)) return std::nullopt;
    if (fine) return Loss{.reason = "the server's answer was malformed"};
  }
  return refused;
}

void HttpChannel::readStream(net::Exchange& exchange, std::optional<std::uint64_t> request,
                             const CancelToken& cancel, Stream& stream) {
  net::SseReader reader(exchange, {.maxEventBytes = longestMessage, .resumable = true}, cancel);
  while (!stream.answered) {
    const auto event = reader.next();
    // There are three outcomes: an error, which is left in the stream for resume() to judge, an
    // orderly end, and an event.
    if (!event) stream.error = event.error();
    if (!event || !*event) return;
    // Noted before the data is handled and also for events without data, so that a new stream
    // continues after the last event seen.
    if ((*event)->id) stream.lastId = *(*event)->id;
    if ((*event)->retryMs) stream.retryMs = (*event)->retryMs;
    if (!(*event)->data.empty()) stream.answered = inbox_.received((*event)->data, request);
  }
  exchange.drain();
}

// A stream that broke may be taken up again, where its events had numbers.
std::optional<Loss> HttpChannel::resume(Stream stream, const Outgoing& message, const CancelToken& cancel) {
  for (int tries = 0; tries < mostResumes && !stream.lastId.empty(); ++tries) {
    // An event that was too large would be too large again, so asking for it once more is
    // pointless. The wait follows the server's wish, or is one second.
    if (stream.error == Error::EventTooLarge || cancel.waitFor(stream.retryMs.value_or(usualRetryMs))) break;
    Answer answer = exchange({.method = "GET", .headers = headersOf(nullptr, stream.lastId)}, cancel);
    if (answer.loss || answer.exchange.head().status != 200) break;
    readStream(answer.exchange, message.request, cancel, stream);
    if (stream.answered) return std::nullopt;
  }
  if (stream.error == Error::EventTooLarge) return Loss{.kind = Loss::Kind::tooLarge};
  return Loss{.reason = "the connection ended before the answer"};
}

// What the server sends of itself. Many offer no such stream.
void HttpChannel::listen(const CancelToken& cancel) {
  // Lives outside the loop so that the last event number and the server's wait carry over to the
  // next connection.
  Stream stream;
  for (int broken = 0; broken <= mostReopenings;) {
    const auto began = steady_clock::now();
    Answer answer = exchange({.method = "GET", .headers = headersOf(nullptr, stream.lastId)}, cancel);
    if (answer.loss || answer.exchange.head().status != 200 ||
        !isType(answer.exchange.head(), "text/event-stream")) {
      // An HTTP error or another content type means that the server offers no such stream, and
      // that is final. Only a connection that failed without any status is tried again.
      if (!answer.loss || answer.loss->status != 0 || cancel.cancelled()) return;
    } else {
      readStream(answer.exchange, std::nullopt, cancel, stream);
    }
    broken = steady_clock::now() - began < shortStream ? broken + 1 : 1;
    const auto usual = static_cast<std::uint32_t>(std::min(1000 << std::min(broken - 1, 5), 30'000));
    // A wait that the server asked for replaces the growing one computed above.
    if (cancel.waitFor(stream.retryMs.value_or(usual))) return;
  }
}

void HttpChannel::beginStop() {
  std::string session;
  {
    std::lock_guard lock(mutex_);
    // The first call does the work and later ones return here. From now on send() refuses new
    // messages.
    if (std::exchange(stopping_, true)) return;
    session = session_;
    for (Task& task : tasks_) task.cancel.cancel();
  }
  if (session.empty()) return;
  // start() doesn't look at stopping_, so this farewell still gets its thread. It has to come
  // after the loop above, which would otherwise cancel it too.
  start(std::nullopt, [this](const CancelToken& cancel) {
    (void)exchange(
        {.method = "DELETE", .headers = headersOf(nullptr), .deadline = steady_clock::now() + stopLimit},
        cancel);
  });
}

// The lock is taken anew for each look, since tasks may need it to finish. Tasks still running at
// the deadline are left to the destructor, which cancels and joins them.
void HttpChannel::waitStopped(steady_clock::time_point deadline) {
  const auto allDone = [this] {
    std::lock_guard lock(mutex_);
    return std::ranges::all_of(tasks_, [](const Task& task) { return task.done.load(); });
  };
  while (steady_clock::now() < deadline && !allDone()) std::this_thread::sleep_for(milliseconds(5));
}

}  // namespace tarv::mcp
