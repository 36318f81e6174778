/*
 * Runs one HTTP exchange on libcurl and hands out the body piece by piece. start() checks the URL,
 * takes a lane, sets the options and drives libcurl until the response head is whole; read()
 * drives it on for the body. Both wait in work(), which looks at cancelling, time limits and the
 * local address between turns. The callbacks run inside multiPerform: they move stage_ from
 * connecting over waiting to streaming and fill head_ and incoming_. The outcome stays in ended_
 * and error_ after release() has given the lane back.
 */
#include "engine/net/transfer.h"

#include <cerrno>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/net/proxy.h"
#include "engine/net/tls_store.h"
#include "native/net.h"

namespace tarv::net {
namespace {

using Clock = std::chrono::steady_clock;

// Also the longest sleep in work(), so that the address is looked at even while nothing arrives.
constexpr auto addressLookEvery = std::chrono::seconds(3);

// libcurl allocates the text, so it is copied and given back to libcurl's own free. A part that is
// absent gives an empty string.
std::string urlPart(CURLU* url, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (CurlLibrary::get()->urlGet(url, part, &text, flags) != CURLUE_OK) return {};
  std::string copy(text);
  CurlLibrary::get()->free(text);
  return copy;
}

// None means that the number tells nothing more; errorOf() then falls back on libcurl's code.
Error socketError(long code) {
  switch (code) {
    case ECONNREFUSED:
      return Error::ConnectionRefused;
    case ECONNRESET:
    case EPIPE:
      return Error::ConnectionResetByPeer;
    case ENETUNREACH:
      return Error::NetworkUnreachable;
    case EHOSTUNREACH:
      return Error::HostUnreachable;
    case ENETDOWN:
      return Error::NetworkDown;
    case ETIMEDOUT:
      return Error::ConnectionTimedOut;
    case EADDRNOTAVAIL:
      return Error::AddressUnavailable;
    default:
      return Error::None;
  }
}

bool has(const std::vector<Header>& headers, std::string_view name) {
  return std::any_of(headers.begin(), headers.end(),
                     [&](const Header& header) { return text::equalsIgnoreCase(header.name, name); });
}

}  // namespace

// Header values may be secret and libcurl does not erase its copies, so they are overwritten
// before the list is freed.
HeaderLines::~HeaderLines() {
  for (auto* line = lines_; line; line = line->next) std::memset(line->data, 0, std::strlen(line->data));
  if (lines_) CurlLibrary::get()->listFree(lines_);
}

// libcurl copies the line, so ours is wiped at once, also when appending fails. In that case
// lines_ still holds the old list, which the destructor frees.
void HeaderLines::add(std::string line) {
  auto* longer = CurlLibrary::get()->listAppend(lines_, line.c_str());
  SecretString::wipe(line);
  if (!longer) throw std::bad_alloc();
  lines_ = longer;
}

Transfer::Transfer(const Request& request)
    : cancel_(request.cancel),
      deadline_(request.deadline),
      connectLimit_(request.connectLimit),
      firstResponseLimit_(request.firstResponseLimit),
      stallLimit_(request.stallLimit) {}

Transfer::~Transfer() {
  release();
}

Result<> Transfer::start(const Request& request) {
  TRY(prepare(request));
  while (stage_ != Stage::streaming && !ended_) TRY(work());
  // work() reports no failure that came through finish(), so error_ has to be asked here.
  if (error_ != Error::None) return fail(error_);
  if (stage_ != Stage::streaming) return fail(Error::HttpHeadersInvalid);
  // For plain http the proxy's refusal arrives as an ordinary response. For https it answers the
  // CONNECT, and errorOf() recognises it.
  if (throughProxy_ && head_.status == 407) return fail(Error::ProxyAuthenticationRequired);
  return {};
}

Result<> Transfer::prepare(const Request& request) {
  if (!curl_) return fail(Error::Unsupported);
  url_.reset(curl_->urlNew());
  const auto parsed = curl_->urlSet(url_.get(), CURLUPART_URL, request.url.c_str(), urlFlags);
  if (parsed != CURLUE_OK) return fail(parsed == CURLUE_NO_HOST ? Error::UriMissingHost : Error::InvalidUrl);
  const auto scheme = text::lowered(urlPart(url_.get(), CURLUPART_SCHEME));
  const bool encrypted = scheme == "https";
  if (!encrypted && scheme != "http") return fail(Error::UnsupportedUriScheme);
  // useTrustRoots() needs the roots during the handshake. Loading them here lets a failure end the
  // request before a lane is taken.
  if (encrypted) TRY(trustRoots());
  const auto host = urlPart(url_.get(), CURLUPART_HOST);
  const auto origin = scheme + "://" + host + ":" + urlPart(url_.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT);
  name_ = request.method + " " + origin;

  lane_ = takeLane(origin);
  set(CURLOPT_ERRORBUFFER, errorText_);
  set(CURLOPT_CURLU, url_.get());
  set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_2TLS));
  set(CURLOPT_NOSIGNAL, 1L);
  // After a sleep or a change of network nobody else would tell us that the server is gone.
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_TCP_KEEPIDLE, 15L);
  set(CURLOPT_TCP_KEEPINTVL, 5L);
  set(CURLOPT_CONNECTTIMEOUT_MS, 86400000L);  // the limits here are ours
  // Without it, giving up waits for a name server that does not answer.
  set(CURLOPT_QUICK_EXIT, 1L);
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_HEADERFUNCTION, onHeadLine);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_WRITEFUNCTION, onBody);
  set(CURLOPT_WRITEDATA, this);
  set(CURLOPT_PREREQFUNCTION, onConnected);
  set(CURLOPT_PREREQDATA, this);
  set(CURLOPT_NOPROGRESS, 0L);
  set(CURLOPT_XFERINFOFUNCTION, onProgress);
  set(CURLOPT_XFERINFODATA, this);
  set(CURLOPT_ACCEPT_ENCODING, "");  // decodes what comes; addHeaders says whether we ask for it
  // Leaves the body as the server encoded it.
  if (request.keepEncoded) set(CURLOPT_HTTP_CONTENT_DECODING, 0L);
  // With libcurl's default paths cleared, its own certificate bundle adds nothing to our roots.
  if (encrypted) {
    set(CURLOPT_CAINFO, static_cast<char*>(nullptr));
    set(CURLOPT_CAPATH, static_cast<char*>(nullptr));
    set(CURLOPT_CA_CACHE_TIMEOUT, 0L);
    // libcurl refuses this option when its TLS library cannot support it. Going on would mean a
    // connection without our roots.
    if (set(CURLOPT_SSL_CTX_FUNCTION, useTrustRoots) != CURLE_OK)
      return fail(Error::CertificateBundleLoadFailure);
  }
  if (!request.address.empty()) {
    const bool ipv6 = request.address.contains(':');
    addresses_.add(ipv6 ? "::[" + request.address + "]:" : "::" + request.address + ":");
    set(CURLOPT_CONNECT_TO, addresses_.get());
  }
  chooseProxy(encrypted, host, urlPart(url_.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT));

  // Whatever is neither HEAD nor a GET without a body goes out as a POST under its own method
  // name. libcurl does not copy the body, so request.body must live until it is sent. An empty
  // body is passed as "", because a null pointer would make libcurl ask its read callback.
  if (request.method == "HEAD") {
    set(CURLOPT_NOBODY, 1L);
  } else if (request.method != "GET" || !request.body.empty()) {
    set(CURLOPT_POST, 1L);
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.empty() ? "" : request.body.data());
    set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  }
  TRY(addHeaders(request));
  // Comes last, when the options are complete; nothing is sent before work() runs.
  if (curl_->multiAdd(lane_->multi, lane_->easy) != CURLM_OK) return fail(Error::Unexpected);
  return {};
}

Result<> Transfer::addHeaders(const Request& request) {
  if (!has(request.headers, "User-Agent")) headerLines_.add("User-Agent: tarv/0.0.20");
  // Headers that libcurl would add of its own.
  for (const auto* name : {"Accept", "Content-Type", "Expect"}) {
    // A name with nothing after the colon tells libcurl to leave that header out.
    if (!has(request.headers, name)) headerLines_.add(std::string(name) + ":");
  }
  // Takes back only the request for compression; a body that comes compressed anyway is still
  // decoded.
  if (!request.acceptCompressed) headerLines_.add("Accept-Encoding:");
  for (const auto& [name, value] : request.headers) {
    const auto text = value.view();
    // The length is given because the view would otherwise end at the zero. A zero matters since
    // libcurl takes the line as a C string and would cut it there.
    constexpr std::string_view lineEnds("\r\n\0", 3);
    // A line end inside would begin another header.
    if (text.find_first_of(lineEnds) != text.npos || name.find_first_of(lineEnds) != name.npos) {
      return fail(Error::HttpHeadersInvalid);
    }
    std::string line;
    // Exactly the final length, so the string does not grow and leave parts of a secret value in
    // freed memory.
    line.reserve(name.size() + text.size() + 2);
    line += name;
    line += text.empty() ? ";" : ": ";  // libcurl's way to send an empty value
    line += text;
    headerLines_.add(std::move(line));
  }
  set(CURLOPT_HTTPHEADER, headerLines_.get());
  return {};
}

// libcurl copies these strings, so the temporaries need not outlive the calls.
void Transfer::chooseProxy(bool encrypted, const std::string& host, const std::string& port) {
  const auto* proxy = proxyFromEnvironment().choose(encrypted, host, port);
  throughProxy_ = proxy != nullptr;
  set(CURLOPT_PROXY,
      proxy ? ("http://" + proxy->host).c_str() : "");  // empty: libcurl shall not look for one
  set(CURLOPT_NOPROXY, "");
  if (!proxy) return;
  set(CURLOPT_PROXYPORT, long(proxy->port));
  if (!proxy->hasLogin) return;
  set(CURLOPT_PROXYAUTH, long(CURLAUTH_BASIC));
  set(CURLOPT_PROXYUSERNAME, std::string(proxy->user.view()).c_str());
  set(CURLOPT_PROXYPASSWORD, std::string(proxy->password.view()).c_str());
}

// Replaces both limits; an empty one lifts that limit. The next round of work() goes by the new
// values.
void Transfer::setDeadline(std::optional<Instant> deadline, std::optional<Milliseconds> stallLimit) {
  deadline_ = deadline;
  stallLimit_ = stallLimit;
}

// The deadline is a fixed time, the other limits run from lastProgress_. If the last progress was
// at 10 s, a stall limit of 30 s ends at 40 s, and a deadline at 35 s comes first. On a tie the
// deadline stays.
Transfer::Limit Transfer::nearestLimit() const {
  Limit limit;
  if (deadline_) limit.time = *deadline_;
  const auto consider = [&](std::optional<Milliseconds> time, Error error) {
    if (time && lastProgress_ + *time < limit.time) limit = {lastProgress_ + *time, error};
  };
  // While waiting without a limit for the first response, the stall limit applies.
  if (stage_ == Stage::connecting) {
    consider(connectLimit_, Error::ConnectionSetupTimedOut);
  } else if (stage_ == Stage::waiting && firstResponseLimit_) {
    consider(firstResponseLimit_, Error::Timeout);
  } else {
    consider(stallLimit_, Error::StreamStalled);
  }
  return limit;
}

// Lets libcurl work until there is news: the response head, bytes of the body, or the end.
Result<> Transfer::work() {
  // Needed to tell a head that has just become whole from a body already under way; otherwise each
  // round of a streaming transfer would return without news.
  const Stage before = stage_;
  for (;;) {
    const auto now = Clock::now();
    const Limit limit = nearestLimit();
    if (cancel_.cancelled()) return breakOff(Error::Cancelled);
    if (now >= limit.time) return breakOff(limit.error);
    if (addressIsGone(now)) return breakOff(Error::LocalAddressGone);
    int running = 0, left = 0;
    curl_->multiPerform(lane_->multi, &running);
    // finish() gets the result by value, because the message does not outlive the removal of the
    // handle in release().
    if (const auto* message = curl_->multiMessage(lane_->multi, &left)) finish(message->data.result);
    // Must stand before the poll: once finish() has run, the lane is given back.
    if (ended_ || !incoming_.empty() || (stage_ == Stage::streaming && before != stage_)) return {};

    // Asked again, since multiPerform may have changed the stage and with it the limit that
    // counts.
    const auto wait = std::min<Clock::duration>(nearestLimit().time - now, addressLookEvery);
    // Lets a cancel wake the poll at once. A negative descriptor means there is none to watch.
    curl_waitfd cancelled{cancel_.fd(), CURL_WAIT_POLLIN, 0};
    // The time is rounded up: 0.4 ms cut down to 0 would make the loop spin until the limit is
    // reached.
    curl_->multiPoll(
        lane_->multi, &cancelled, cancelled.fd >= 0 ? 1 : 0,
        static_cast<int>(std::chrono::ceil<Milliseconds>(std::max(wait, Clock::duration::zero())).count()),
        nullptr);
  }
}

Result<> Transfer::breakOff(Error error) {
  // Kept, so that a later read() fails too instead of reporting the end of the body.
  error_ = error;
  ended_ = true;
  // Else the next request would wait on the same dead connection.
  if (error != Error::Cancelled) set(CURLOPT_FORBID_REUSE, 1L);
  // Only after the option above, since libcurl decides whether to keep the connection when the
  // handle is removed.
  release();
  return fail(error_);
}

// After a change of network or a sleep nothing comes any more, and nobody says so.
bool Transfer::addressIsGone(Instant now) {
  // The address is empty until onConnected() has stored one, and then there is nothing to check.
  if (localAddress_.empty() || now - addressLookedAt_ < addressLookEvery) return false;
  addressLookedAt_ = now;
  return !native::isOwnAddress(localAddress_);
}

// The view stays good until the next read(), which clears or refills outgoing_. An empty one means
// the end of the body.
Result<std::string_view> Transfer::read() {
  outgoing_.clear();
  if (cancel_.cancelled()) return fail(Error::Cancelled);
  while (incoming_.empty() && !ended_) TRY(work());
  std::swap(incoming_, outgoing_);
  // Bytes that came before a failure are handed out first; the error follows with the next call.
  if (outgoing_.empty() && error_ != Error::None) return fail(error_);
  return outgoing_;
}

void Transfer::finish(CURLcode code) {
  ended_ = true;
  if (code != CURLE_OK) {
    // Must run before release(), because errorOf() asks the easy handle for details.
    error_ = errorOf(code);
    log::trace("http", "{}: {} ({})", name_, errorName(error_), errorText_);
  }
  release();
}

// The handle leaves the multi handle first and is then reset, so that the lane goes back without
// pointers to this object. Open connections belong to the multi handle and survive the reset.
void Transfer::release() {
  if (!lane_) return;
  curl_->multiRemove(lane_->multi, lane_->easy);
  curl_->easyReset(lane_->easy);
  returnLane(std::move(lane_));
}

long Transfer::info(CURLINFO which) const {
  long value = 0;
  curl_->getInfo(lane_->easy, which, &value);
  return value;
}

Error Transfer::errorOf(CURLcode code) const {
  const Error socket = socketError(info(CURLINFO_OS_ERRNO));
  // The proxy itself is spoken to without TLS, so a TLS error here comes from the server behind it
  // and keeps its own name below.
  if (throughProxy_ && stage_ == Stage::connecting) {
    if (info(CURLINFO_HTTP_CONNECTCODE) == 407) return Error::ProxyAuthenticationRequired;
    if (code != CURLE_PEER_FAILED_VERIFICATION && code != CURLE_SSL_CONNECT_ERROR)
      return Error::ProxyConnectFailed;
  }
  switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST:
      return Error::UnknownHostName;
    case CURLE_COULDNT_CONNECT:
      return socket == Error::None ? Error::ConnectionRefused : socket;
    case CURLE_OPERATION_TIMEDOUT:
      return Error::ConnectionTimedOut;
    case CURLE_PEER_FAILED_VERIFICATION:
      return Error::TlsCertificateNotVerified;
    case CURLE_SSL_CONNECT_ERROR:
      return Error::TlsInitializationFailed;
    // Also what useTrustRoots() returns when the store cannot be made.
    case CURLE_SSL_CACERT_BADFILE:
      return Error::CertificateBundleLoadFailure;
    case CURLE_GOT_NOTHING:
      return Error::HttpConnectionClosing;
    case CURLE_PARTIAL_FILE:
      return Error::HttpBodyCutOff;
    case CURLE_SEND_ERROR:
      return socket == Error::None ? Error::WriteFailed : socket;
    case CURLE_WEIRD_SERVER_REPLY:
    case CURLE_UNSUPPORTED_PROTOCOL:
      return Error::HttpHeadersInvalid;
    case CURLE_BAD_CONTENT_ENCODING:
      return Error::HttpContentEncodingUnsupported;
    case CURLE_WRITE_ERROR:
      // Our callbacks refuse what is too long.
      return stage_ == Stage::streaming ? Error::StreamTooLong : Error::HttpHeadersOversize;
    case CURLE_OUT_OF_MEMORY:  // also its word for a header of more than 100 KB
      // Once the request is on its way this is taken for an oversized header; at other stages
      // memory has really run out.
      if (stage_ == Stage::waiting) return Error::HttpHeadersOversize;
      throw std::bad_alloc();
    default:
      return socket == Error::None ? Error::ReadFailed : socket;
  }
}

// Returning another number than size makes libcurl stop with CURLE_WRITE_ERROR, which errorOf()
// translates by stage.
std::size_t Transfer::onHeadLine(char* data, std::size_t, std::size_t size, void* self) {
  return static_cast<Transfer*>(self)->takeHeadLine({data, size}) ? size : 0;
}

std::size_t Transfer::onBody(char* data, std::size_t, std::size_t size, void* self) {
  // What comes at once is little, unless a compressed body is made to burst.
  constexpr std::size_t mostAtOnce = 32u << 20;
  std::string& incoming = static_cast<Transfer*>(self)->incoming_;
  // The buffer grows only within one multiPerform, since work() returns as soon as it holds bytes.
  // Returning 0 ends the transfer as StreamTooLong.
  if (incoming.size() + size > mostAtOnce) return 0;
  incoming.append(data, size);
  return size;
}

// libcurl calls this when the connection stands, TLS and tunnel included, and just before it sends
// the request. From here on the server may have seen the request, and the limits for waiting
// replace the one for connecting.
int Transfer::onConnected(void* self, char*, char* localAddress, int, int) {
  auto& transfer = *static_cast<Transfer*>(self);
  transfer.localAddress_ = localAddress ? localAddress : "";
  transfer.addressLookedAt_ = Clock::now();
  transfer.stage_ = Stage::waiting;
  transfer.requestSent_ = true;
  // No new connection was made for this transfer, so an open one was used.
  transfer.connectionReused_ = transfer.info(CURLINFO_NUM_CONNECTS) == 0;
  transfer.noteProgress();
  return CURL_PREREQFUNC_OK;
}

// Nobody can answer a request that is still on its way.
int Transfer::onProgress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t sent) {
  auto& transfer = *static_cast<Transfer*>(self);
  // The count is a running total, so only a change is progress. The limit for the first response
  // thus runs from the last bytes sent.
  if (std::exchange(transfer.sent_, sent) != sent && transfer.stage_ == Stage::waiting)
    transfer.noteProgress();
  return 0;
}

// Gets the head line by line. An empty line after a final status ends it and moves on to
// streaming, which lets start() return. After a 100 the stage stays waiting and the next status
// line begins anew.
bool Transfer::takeHeadLine(std::string_view line) {
  constexpr std::size_t limit = 65536;
  if (stage_ == Stage::streaming) return true;  // a trailer
  // Not set back at a new status line, so the limit holds for all heads of the exchange together.
  headBytes_ += line.size();
  if (headBytes_ > limit) return false;
  line = text::trim(line);
  if (line.starts_with("HTTP/")) {
    // Drops the headers of an interim response, so that they do not mix with the final ones.
    head_ = {};
    head_.status = std::atoi(line.substr(std::min(line.find(' '), line.size())).data());
  } else if (!line.empty()) {
    // A line without a colon becomes a name with an empty value.
    const auto colon = std::min(line.find(':'), line.size());
    head_.headers.emplace_back(line.substr(0, colon),
                               text::trim(line.substr(std::min(colon + 1, line.size()))));
  } else if (head_.status >= 200) {  // below are notes on the way, such as 100
    stage_ = Stage::streaming;
    noteProgress();
  }
  return true;
}

}  // namespace tarv::net
