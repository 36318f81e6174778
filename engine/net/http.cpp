/*
 * Sends HTTP requests and reads their responses through Transfer objects. An Exchange owns one
 * transfer at a time; send() replaces it for each redirect it follows, and the other methods pass
 * on to the last one. A caller sends first and then reads pieces until an empty one comes, or has
 * readAll() gather them under a size limit. Apart from requestSent(), the forwarding methods need
 * an earlier send(), as they use the transfer without a check.
 */
#include "engine/net/http.h"

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/net/transfer.h"
#include "engine/net/trust_roots.h"
#include "native/threads.h"

namespace tarv::net {

// The first of several equal names wins. The pointer leads into headers and lasts only as long as
// they stay unchanged.
const std::string* ResponseHead::find(std::string_view name) const {
  for (const auto& [key, value] : headers) {
    if (text::equalsIgnoreCase(key, name)) return &value;
  }
  return nullptr;
}

std::optional<std::uint64_t> ResponseHead::retryAfter() const {
  const auto* value = find("Retry-After");
  return value ? parseRetryAfter(*value) : std::nullopt;
}

// Takes a plain number, so 120 comes back as 120; the header's date form is not interpreted.
std::optional<std::uint64_t> parseRetryAfter(std::string_view value) {
  return text::parseNumber<std::uint64_t>(value);
}

SecretString bearer(const SecretString& token) {
  std::string text;
  // The 7 is the length of the prefix with its space. With all the room reserved, appending does
  // not move the text and leave a copy of the token in freed memory.
  text.reserve(token.view().size() + 7);
  text += "Bearer ";
  text += token.view();
  return SecretString(std::move(text));
}

// These are defined here because a unique_ptr can destroy its Transfer only where that type is
// complete.
Exchange::Exchange() = default;
Exchange::~Exchange() = default;
Exchange::Exchange(Exchange&&) noexcept = default;
Exchange& Exchange::operator=(Exchange&&) noexcept = default;

namespace {

// Where the response sends us; an empty text when it does not.
Result<std::string> redirectTarget(const std::string& from, const ResponseHead& head) {
  constexpr std::array redirects{301, 302, 303, 307, 308};
  const auto* location = head.find("Location");
  // A Location header alone is not enough: with status 201, for one, it is ignored.
  if (!location || std::find(redirects.begin(), redirects.end(), head.status) == redirects.end())
    return std::string();
  const auto* curl = CurlLibrary::get();
  const std::unique_ptr<CURLU, FreeUrl> url(curl->urlNew());
  char* text = nullptr;
  // Setting the URL a second time on one handle resolves it against the first, so a relative
  // Location works: from path /a/b, the value c leads to /a/c.
  if (curl->urlSet(url.get(), CURLUPART_URL, from.c_str(), 0) != CURLUE_OK ||
      curl->urlSet(url.get(), CURLUPART_URL, location->c_str(), 0) != CURLUE_OK ||
      curl->urlGet(url.get(), CURLUPART_URL, &text, 0) != CURLUE_OK) {
    return fail(Error::HttpRedirectLocationInvalid);
  }
  std::string target(text);
  curl->free(text);
  // An encrypted request is not carried on over plain HTTP; such a redirect is an error.
  if (text::startsWithIgnoreCase(from, "https:") && !target.starts_with("https:")) {
    return fail(Error::HttpRedirectLocationInvalid);
  }
  return target;
}

// A URL that cannot be split counts as another server, which makes send() drop headers rather than
// keep them.
bool sameServer(std::string_view a, std::string_view b) {
  const auto from = url::splitUrl(a), to = url::splitUrl(b);
  return from && to && from->encrypted() == to->encrypted() && from->portNumber() == to->portNumber() &&
         url::canonicalHost(from->host) == url::canonicalHost(to->host);
}

}  // namespace

Result<> Exchange::send(const Request& request) {
  transfer_ = std::make_unique<Transfer>(request);
  TRY(transfer_->start(request));
  // For other methods, or when redirects are not wanted, the caller gets the redirect response
  // itself.
  if (!request.followRedirects || request.method != "GET") return {};

  Request next = request;
  for (int hops = 0;; ++hops) {
    auto target = TRY(redirectTarget(next.url, transfer_->head()));
    if (target.empty()) return {};
    // Three redirects are followed, at hops 0, 1 and 2; a fourth fails.
    if (hops == 3) return fail(Error::TooManyHttpRedirects);
    if (!sameServer(next.url, target)) {
      // Only these two headers go on to another server, so credentials stay behind. What is
      // dropped here stays dropped, even if a later redirect leads back.
      std::erase_if(next.headers, [](const Header& header) {
        return !text::equalsIgnoreCase(header.name, "Accept") &&
               !text::equalsIgnoreCase(header.name, "User-Agent");
      });
    }
    next.url = std::move(target);
    transfer_ = std::make_unique<Transfer>(next);
    TRY(transfer_->start(next));
  }
}

const ResponseHead& Exchange::head() const {
  return transfer_->head();
}
Result<std::string_view> Exchange::read() {
  return transfer_->read();
}
void Exchange::noteProgress() {
  transfer_->noteProgress();
}
Stage Exchange::stage() const {
  return transfer_->stage();
}
bool Exchange::requestSent() const {
  return transfer_ && transfer_->requestSent();
}
bool Exchange::connectionReused() const {
  return transfer_->connectionReused();
}
void Exchange::setDeadline(std::optional<Instant> deadline, std::optional<Milliseconds> stallLimit) {
  transfer_->setDeadline(deadline, stallLimit);
}

// Reads what is left of the body until its end, an error, the deadline or 1 MiB, whichever comes
// first, and drops the result. The new deadline replaces the earlier one and stays set.
void Exchange::drain(Milliseconds time) {
  constexpr std::size_t limit = 1 << 20;
  setDeadline(std::chrono::steady_clock::now() + time, std::nullopt);
  (void)readAll(limit);
}

Result<std::string> Exchange::readAll(std::size_t limit) {
  std::string body;
  for (;;) {
    const auto piece = TRY(read());
    if (piece.empty()) return body;
    // The body never exceeds the limit, so the subtraction cannot wrap. With a limit of 10 and 8
    // bytes held, a piece of 2 fits and one of 3 fails.
    if (piece.size() > limit - body.size()) return fail(Error::StreamTooLong);
    body += piece;
    noteProgress();
  }
}

Result<Response> requestCancellable(const Request& request, std::size_t bodyLimit) {
  Exchange exchange;
  TRY(exchange.send(request));
  auto body = TRY(exchange.readAll(bodyLimit));
  // A cancellation may come after the last piece; without this check the call would still report
  // success.
  TRY(checkCancelled(request.cancel));
  return Response{exchange.head(), std::move(body)};
}

void warmUp(std::string_view url) {
  // Being static, the thread is started by the first call alone, and later calls do nothing,
  // whatever their URL. The scheme is worked out beforehand, so the thread does not depend on the
  // caller's text.
  static std::jthread loader = native::tryThread([encrypted = text::startsWithIgnoreCase(url, "https:")] {
    if (!CurlLibrary::get()) return;
    returnLane(takeLane(""));
    if (encrypted) (void)trustRoots();
  });
}

// Sorts errors by kind. The flag tells a response that broke off, true, from one that is malformed
// or unsupported, false. Errors not listed count as transport failures with the flag set.
TransferFailure classifyReadError(Error error) {
  using enum Error;
  switch (error) {
    case Cancelled:
      return {TransferFailureKind::cancelled, false};
    case EndOfStream:
    case HttpChunkTruncated:
    case HttpRequestTruncated:
    case HttpBodyCutOff:
      return {TransferFailureKind::badResponse, true};
    case HttpChunkInvalid:
    case HttpHeadersOversize:
    case HttpHeadersInvalid:
    case HttpContentEncodingUnsupported:
    case HttpConnectionHeaderUnsupported:
    case HttpHeaderContinuationsUnsupported:
    case HttpTransferEncodingUnsupported:
    case InvalidContentLength:
      return {TransferFailureKind::badResponse, false};
    default:
      return {TransferFailureKind::transport, true};
  }
}

}  // namespace tarv::net
