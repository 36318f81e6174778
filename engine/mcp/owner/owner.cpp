/*
 * Runs the owner process, and the short-lived one that starts it. A lock file decides who is the
 * owner; only its holder touches the socket file, listens, and gives each accepted session a
 * thread with a Client. All of them draw on one Servers object, which outlives them, because the
 * accepting loop returns only when no visit is left.
 */
#include "engine/mcp/owner/owner.h"

#include <list>

#include "engine/base/files/durable.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/system_error.h"
#include "engine/base/system/trace.h"
#include "engine/mcp/owner/client.h"
#include "engine/mcp/owner/endpoint.h"
#include "native/folders.h"
#include "native/local_socket.h"
#include "native/net.h"
#include "native/process.h"

namespace tarv::mcp_owner {
namespace {

constexpr auto lingering = std::chrono::milliseconds(500);  // without any client
constexpr std::size_t mostClients = 256;

struct Visit {
  std::unique_ptr<Client> client;
  std::atomic<bool> over = false;
  std::jthread thread;
};

// Accepts sessions until there was none for a while.
void serveAll(const native::Handle& listener, Servers& servers) {
  using std::chrono::steady_clock;
  // A list, since each thread holds a reference to its visit.
  std::list<Visit> visits;
  auto lastVisit = steady_clock::now();
  while (!visits.empty() || steady_clock::now() - lastVisit < lingering) {
    auto socket = native::acceptConnection(listener, 100);
    std::erase_if(visits, [](const Visit& visit) { return visit.over.load(); });
    // While anybody is here the clock starts anew, so the 500 ms run from the last session's end.
    if (!visits.empty() || socket) lastVisit = steady_clock::now();
    // Going on here drops the socket, which closes a connection that is not the user's own or one
    // too many.
    if (!socket || !native::peerIsOurs(*socket) || visits.size() >= mostClients) continue;
    Visit& visit = visits.emplace_back();
    visit.client = std::make_unique<Client>(servers, std::move(*socket));
    visit.thread = std::jthread([&visit] {
      visit.client->serve();
      // Ending a client waits for its calls, and perhaps for a server to stop. On this thread that
      // doesn't hold up new sessions, and setting over afterwards keeps the join in the loop
      // short.
      visit.client.reset();  // here, where it may take its time
      visit.over = true;
    });
  }
}

Result<> runOwner(std::string_view homeFolder) {
  const Endpoint endpoint = endpointIn(homeFolder);
  const fs::Folder home = TRY(fs::openDir(fs::here, homeFolder));
  const fs::Folder folder = TRY(durable::openPrivateDir(home, "run"));
  // Doesn't wait for the lock. It is held until this function returns, so the deletion below can't
  // hit the socket of a living owner.
  const auto lock = fs::acquireLockFile(folder, endpoint.lockName, 0);
  if (!lock && lock.error() == Error::LockBusy) return {};
  if (!lock) return fail(lock.error());
  (void)fs::deleteFile(fs::here, endpoint.socketPath);  // of an owner that was killed
  const native::Handle listener = TRY(fromSystem(native::listenAtPath(endpoint.socketPath)));
  Servers servers(env::homeDir().value_or("/"));
  log::trace("mcp-owner", "listening at {}", endpoint.socketPath);
  serveAll(listener, servers);
  // Before the lock is let go, so that the next owner's socket stays.
  (void)fs::deleteFile(fs::here, endpoint.socketPath);
  log::trace("mcp-owner", "ended");
  return {};
}

}  // namespace

int start(std::string_view homeFolder) {
  constexpr int longestMs = 5000;
  const std::string socket = endpointIn(homeFolder).socketPath;
  const auto owner = native::spawn({.program = native::ownExecutable(),
                                    .arguments = {"tarv", std::string(runWord), std::string(homeFolder)}});
  for (int waited = 0; owner && waited < longestMs; waited += 5) {
    // Checked before connecting: a child that found another owner ends with 0, which is success
    // here, too.
    if (const auto ended = owner->poll()) return ended->code();
    // The trial connection is dropped at once, but the owner counts it as a visit, so its
    // lingering begins again.
    if (native::connectToPath(socket)) return 0;
    clock::sleepMs(5);
  }
  return 1;
}

int run(std::string_view homeFolder) {
  const auto ended = runOwner(homeFolder);
  if (!ended) log::trace("mcp-owner", "failed: {}", errorName(ended.error()));
  return ended ? 0 : 1;
}

}  // namespace tarv::mcp_owner
