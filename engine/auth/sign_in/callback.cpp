/*
 * Serves the loopback port until a request proves to be the sign-in's answer. wait() accepts a
 * connection, reads and parses its head, answers preflights and stray requests itself, and turns
 * the matching GET into a Callback. That Callback carries the open socket as a BrowserVisit, so
 * the page can report how the sign-in ended once the code has been exchanged; a visit dropped
 * unanswered shows the failure page. Connections are handled one after another, which is why
 * reading and sending have time limits.
 */
#include "engine/auth/sign_in/callback.h"

#include <fmt/format.h>

#include "engine/auth/sign_in/callback_page.h"
#include "engine/base/system/system_error.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "native/net.h"

namespace tarv {
namespace {

constexpr std::size_t longestHead = 16384;
constexpr int longestRead = 250;  // milliseconds: browsers open spare connections that stay silent

// Views into the text that readHead() returned, which must outlive them.
struct Head {
  std::string_view method, target;
  std::string_view lines;  // the headers

  // The first header of that name; nothing when there is none.
  std::optional<std::string_view> header(std::string_view name) const {
    for (std::string_view rest = lines; !rest.empty();) {
      std::string_view line = text::next(rest, '\n');
      const std::size_t colon = line.find(':');
      if (colon != line.npos && text::equalsIgnoreCase(line.substr(0, colon), name))
        return text::trim(line.substr(colon + 1));
    }
    return {};
  }
};

// Up to the empty line; nothing when the browser is silent, gone, or says too much.
std::optional<std::string> readHead(const native::Handle& socket) {
  // One deadline for the whole head, so a browser that sends a few bytes at a time can't stretch
  // it beyond 250 ms.
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(longestRead);
  std::string head;
  std::array<char, 4096> buffer;
  while (!head.ends_with("\r\n\r\n")) {
    const auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()).count();
    // Once the time is up, a result of 0 bytes stands in for the read and ends the loop like a
    // closed connection.
    const auto got = left > 0 ? native::receive(socket, buffer, static_cast<int>(left))
                              : native::Result<std::size_t>(std::size_t{0});
    if (!got || *got == 0 || head.size() + *got > longestHead) return {};
    head.append(buffer.data(), *got);
  }
  return head;
}

std::optional<Head> parseHead(std::string_view text) {
  Head head;
  std::string_view line = text::next(text, '\n');
  // "GET /callback?code=x HTTP/1.1" gives the method, then the target. The version stays in line,
  // and a request without one is refused below.
  head.method = text::next(line, ' ');
  head.target = text::next(line, ' ');
  head.lines = text;
  if (head.method.empty() || head.target.empty() || line.empty()) return {};
  return head;
}

void send(const native::Handle& socket, std::string_view text) {
  constexpr int limit = 1000;
  if (!native::sendAll(socket, text, limit)) log::trace("auth", "the browser did not take its answer");
}

// The preflight with which a browser asks whether the sign-in page's script may call.
bool isPreflight(const Head& head, const CallbackRules& rules) {
  const auto method = head.header("access-control-request-method");
  const std::string_view path = head.target.substr(0, head.target.find('?'));
  // An empty allowedOrigin turns preflights off; such requests then get the "not found" page.
  return !rules.allowedOrigin.empty() && head.method == "OPTIONS" &&
         head.header("origin") == rules.allowedOrigin && method && text::equalsIgnoreCase(*method, "GET") &&
         path == rules.path;
}

SecretString queryValue(std::string_view query, std::string_view name) {
  while (!query.empty()) {
    std::string_view pair = text::next(query, '&');
    if (text::next(pair, '=') != name) continue;
    std::string plain(pair);
    // Must come before decoding, or a plus sent as %2B would turn into a space as well: "a+b%2Bc"
    // gives "a b+c".
    std::ranges::replace(plain, '+', ' ');
    return SecretString(url::percentDecode(plain));
  }
  return {};
}

std::optional<Callback> readAnswer(std::string_view query, std::string_view codeName = "code") {
  Callback callback{.code = queryValue(query, codeName),
                    .error = std::string(queryValue(query, "error").view()),
                    .description = std::string(queryValue(query, "error_description").view()),
                    .issuer = std::string(queryValue(query, "iss").view())};
  if (callback.code.empty() && callback.error.empty()) return {};
  return callback;
}

std::optional<Callback> readCallback(const Head& head, const CallbackRules& rules) {
  // Origin matters once a script may call. A plain page load without the header still passes; a
  // foreign origin doesn't.
  const auto origin = rules.allowedOrigin.empty() ? std::nullopt : head.header("origin");
  if (head.method != "GET" || (origin && *origin != rules.allowedOrigin) || head.target.contains('#'))
    return {};
  std::string_view query = head.target;
  if (text::next(query, '?') != rules.path) return {};
  // With secretPath the path compared above has already done the work of the state, so the query
  // isn't searched for one.
  return rules.secretPath ? readAnswer(query, rules.codeName) : callback::readQuery(query, rules.state);
}

}  // namespace

std::optional<Callback> callback::readQuery(std::string_view query, const SecretString& state) {
  // The test for an empty state comes first because a query without a state would otherwise equal
  // it.
  return !state.empty() && queryValue(query, "state") == state ? readAnswer(query) : std::nullopt;
}

void BrowserVisit::answer(bool succeeded) {
  if (!socket_) return;
  send(socket_, callbackPage(succeeded ? CallbackPage::success : CallbackPage::failure, origin_));
  // After this the destructor's answer(false) finds no socket and sends no second page.
  socket_.close();
}

Result<CallbackListener> CallbackListener::open(std::initializer_list<std::uint16_t> ports) {
  for (const std::uint16_t port : ports) {
    auto socket = native::listenOnLoopback(port);
    // Port 0 lets the system choose, so the real number is asked of the socket. If that fails, the
    // next port is tried.
    const auto own = socket ? native::localPort(*socket) : std::unexpected(socket.error());
    if (own) return CallbackListener(std::move(*socket), *own);
  }
  return fail(Error::AddressInUse);
}

Result<Callback> CallbackListener::wait(const CallbackRules& rules, const CallControl& control,
                                        const std::function<std::optional<Callback>()>& instead) {
  constexpr int slice = 50;
  while (true) {
    // Accepting gives up after 50 ms, so a cancel, the deadline and an answer from instead() are
    // noticed soon even when no browser comes.
    if (const auto checked = control.check(); !checked)
      return fail(checked.error() == Error::Cancelled ? Error::Cancelled : Error::LoginTimedOut);
    if (auto answer = instead ? instead() : std::nullopt) return std::move(*answer);
    auto socket = native::acceptConnection(socket_, slice);
    if (!socket && socket.error() == native::SystemError(ETIMEDOUT)) continue;
    // The browser hung up before it was accepted; the port itself still works.
    if (!socket && socket.error() == native::SystemError(ECONNABORTED)) continue;
    if (!socket) return fail(Error::OAuthCallbackListenerFailed);
    const auto text = readHead(*socket);
    const auto head = text ? parseHead(*text) : std::nullopt;
    if (!text) continue;  // a spare connection
    if (head && isPreflight(*head, rules)) {
      send(*socket, preflightAnswer(rules.allowedOrigin));
      continue;
    }
    auto callback = head ? readCallback(*head, rules) : std::nullopt;
    if (!callback) {
      log::trace("auth", "a request that is no callback came to the sign-in's port");
      send(*socket, callbackPage(CallbackPage::notFound, {}));
      continue;
    }
    const bool fromScript = head->header("origin") == rules.allowedOrigin;
    // The visit copies the origin, so it may outlive the rules. A plain page load gets an empty
    // one and thus no CORS header.
    callback->browser.emplace(std::move(*socket), fromScript ? rules.allowedOrigin : std::string_view());
    return std::move(*callback);
  }
}

}  // namespace tarv
