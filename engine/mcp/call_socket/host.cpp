/*
 * Listens on a local socket and answers the calls of commands that hold a token. The first admit
 * opens the socket and starts one thread that accepts; an accepted connection becomes a Visit with
 * its own thread, which reads one request, checks it, calls answer_ and sends the reply. mutex_
 * guards the tokens and the visits and is not held while an answer runs. A Pass refers to its
 * host, so the host has to outlive it.
 */
#include "engine/mcp/call_socket/host.h"

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/files.h"
#include "engine/base/system/system_error.h"
#include "engine/base/system/trace.h"
#include "native/folders.h"
#include "native/local_socket.h"
#include "native/net.h"
#include "native/paths.h"

namespace tarv::mcp_call {
namespace {

constexpr std::size_t mostVisits = 64;
constexpr std::size_t mostRequestBytes = mostArgumentBytes + 65'536;
constexpr int longestRequest = 10'000;  // milliseconds until it is all there

Reply refusal(Reason reason, std::string text) {
  return {.status = Status::refused, .reason = reason, .text = std::move(text)};
}

// A request ends with a line, but its arguments may have more lines than one.
std::optional<std::string> readWhole(const native::Handle& socket) {
  std::optional<std::string> text(std::in_place);
  std::array<char, 65536> buffer;
  while (text->size() <= mostRequestBytes) {
    const auto got = native::receive(socket, buffer, longestRequest);
    if (!got || *got == 0) return {};
    text->append(buffer.data(), *got);
    // The cheap look at the ending spares a parse after each piece. It is not enough alone:
    // arguments over several lines can have "}\n" in their middle, as in {"arguments":{"a":{}\n,
    // which does not parse yet.
    if (text->ends_with("}\n") && json::parseObject(*text)) break;
  }
  // May be longer than mostRequestBytes, 1,048,576 + 65,536 = 1,114,112; replyTo then refuses it
  // as too large, whereas an empty optional gets no answer at all.
  return text;
}

}  // namespace

void Host::close() {
  // Nothing to do when no command was ever admitted, or on the destructor's call after an explicit
  // close.
  if (!listener_ || stopping_.exchange(true)) return;
  (void)native::connectToPath(path_);  // wakes the thread that accepts
  // Assigning an empty jthread joins the old one. From here on no visit is added, so the swap
  // below gets them all.
  acceptor_ = {};
  (void)fs::deleteFile(fs::here, path_);
  std::list<Visit> visits;  // they may need the lock to end
  {
    const std::lock_guard lock(mutex_);
    visits.swap(visits_);
  }
  // All are told to end before the first is joined, which happens when the list is destroyed on
  // return. The sockets are shut down and not closed, as the visits' threads still use them.
  for (Visit& visit : visits) {
    visit.gone.cancel();
    native::shutDown(visit.socket);
  }
}

Host::Pass::~Pass() {
  const std::lock_guard lock(host_.mutex_);
  host_.tokens_.erase(variables_.at("TARV_MCP_CALL_TOKEN"));
}

Result<> Host::open() {
  path_ = paths::join({native::tempFolder(), "tarv-call-" + digest::randomHex(8)});
  // On failure listener_ stays empty, so the next admit tries again with a new path.
  listener_ = TRY(fromSystem(native::listenAtPath(path_)));
  acceptor_ = std::jthread([this] { acceptAll(); });
  return {};
}

std::shared_ptr<Host::Pass> Host::admit() {
  const std::lock_guard lock(mutex_);
  if (!listener_) {
    if (const auto opened = open(); !opened) {
      log::trace("mcp-call", "no socket for commands: {}", errorName(opened.error()));
      return nullptr;
    }
  }
  const std::string token = *tokens_.insert(digest::randomHex(32)).first;
  return std::make_shared<Pass>(*this,
                                env::Map{{"TARV_MCP_CALL_SOCKET", path_}, {"TARV_MCP_CALL_TOKEN", token}});
}

void Host::acceptAll() {
  while (true) {
    auto socket = native::acceptConnection(listener_);
    if (!socket || stopping_) return;
    const std::lock_guard lock(mutex_);
    // Finished visits leave the list here, before they are counted. Their threads no longer need
    // the lock, so joining them under it can't block.
    removeFinished();
    if (!native::peerIsOurs(*socket)) continue;
    if (visits_.size() >= mostVisits) {
      const Reply busy =
          refusal(Reason::busy, "Too many MCP calls are running. Nothing ran; try again later.");
      (void)native::sendAll(*socket, writeReplyHead(busy) + busy.text, 0);
      continue;
    }
    // A std::list keeps its elements in place, so the thread's reference holds while other visits
    // come and go, and through the swap in close.
    Visit& visit = visits_.emplace_back();
    visit.socket = std::move(*socket);
    visit.thread = std::jthread([this, &visit] { serve(visit); });
  }
}

void Host::removeFinished() {
  std::erase_if(visits_, [](const Visit& visit) { return visit.over.load(); });
}

void Host::serve(Visit& visit) {
  const auto text = readWhole(visit.socket);
  if (text) {
    // Whoever hangs up wants no answer any more.
    std::jthread watch([&visit] {
      std::array<char, 64> buffer;
      while (native::receive(visit.socket, buffer).value_or(0) > 0) {
      }
      visit.gone.cancel();
    });
    const Reply reply = replyTo(visit, *text);
    if (!native::sendAll(visit.socket, writeReplyHead(reply) + reply.text, longestRequest))
      log::trace("mcp-call", "a command did not take its answer");
    // Ends the receive in watch, which is joined at the end of this block. Without it a command
    // that reads until the end and this thread would wait for each other.
    native::shutDown(visit.socket);
  }
  // Last, since removeFinished may destroy the visit as soon as it sees this.
  visit.over = true;
}

Reply Host::replyTo(const Visit& visit, std::string_view text) {
  if (text.size() > mostRequestBytes) return refusal(Reason::tooLarge, "The request is too large.");
  const auto request = readRequest(text);
  if (!request && request.error() == Error::UnsupportedReply)
    return refusal(Reason::unsupportedVersion, "The running tarv session is another tarv version.");
  if (!request) return refusal(Reason::malformed, "The request is malformed.");
  {
    const std::lock_guard lock(mutex_);
    if (!tokens_.contains(request->token))
      return refusal(Reason::unauthorized, "The command that may make this call has ended.");
  }
  // Called without the lock, and by several visits at once, so answer_ has to bear calls from many
  // threads. The token was checked once: a call that has begun goes on when its pass ends.
  return answer_(*request, visit.gone.token());
}

}  // namespace tarv::mcp_call
