/*
 * Keeps the list of a session's servers, finds the tool a model names, and ends servers that are
 * idle or no longer configured. A lookup narrows the servers to candidates, has them load their
 * tools side by side, then searches the lists they hold. Callers get plain pointers; these stay
 * valid for the manager's life because all_ keeps servers that use has replaced. mutex_ guards
 * only the current list, which is copied out before any slow work. The first loading also starts a
 * thread that looks for idle servers.
 */
#include "engine/mcp/manager.h"

#include "engine/config/values/value_words.h"
#include "native/threads.h"

namespace tarv {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// All are told to stop before any is waited for, so they end at the same time. With the shared
// deadline ten servers get 3.5 seconds, not 35.
void stop(const std::vector<mcp::Server*>& servers) {
  const auto deadline = steady_clock::now() + milliseconds(3500);  // for all of them together
  for (mcp::Server* server : servers) server->beginStop();
  for (mcp::Server* server : servers) server->waitStopped(deadline);
}

std::vector<std::string> namesOf(const std::vector<McpServerConfig>& servers) {
  std::vector<std::string> names;
  for (const McpServerConfig& server : servers) names.push_back(server.name);
  return names;
}

// With both allowed this gives {"elicitation":{"form":{},"url":{}}}. The comma stands only between
// two entries.
std::string capabilities(const McpManager::Setup& setup) {
  if (!setup.asksForms && !setup.asksAddresses) return "{}";
  return std::string(R"({"elicitation":{)") + (setup.asksForms ? R"("form":{})" : "") +
         (setup.asksForms && setup.asksAddresses ? "," : "") + (setup.asksAddresses ? R"("url":{})" : "") +
         "}}";
}

// Ten minutes, unless the variable holds a whole number above 0; 0 or other text falls back to the
// usual time.
milliseconds idleTime() {
  constexpr std::uint64_t usual = 600'000;
  const auto test = values::parseWholeNumber(env::get("TARV_TEST_MCP_IDLE_MS").value_or(""));
  return milliseconds(test && *test > 0 ? *test : usual);
}

}  // namespace

McpManager::McpManager(Setup setup)
    : session_{.surroundings = {std::move(setup.workspace), std::move(setup.userHome)},
               .capabilities = capabilities(setup),
               .authorizer = setup.authorizer,
               .names = names_,
               .addressDone = std::move(setup.addressDone),
               .toolsChanged = std::move(setup.toolsChanged),
               .share = std::move(setup.share)} {
  // Must come after session_ is filled, since every new server is built with it.
  use(std::move(setup.servers));
}

// The thread is only asked to stop here. It is joined when idleWatch_ is destroyed, which as the
// last member goes first, before the servers and the mutex it uses.
McpManager::~McpManager() {
  idleWatch_.request_stop();
  stop(servers_);
}

void McpManager::use(std::vector<McpServerConfig> servers) {
  names_.setServers(namesOf(servers));
  std::vector<mcp::Server*> before = this->servers(), now;
  for (McpServerConfig& config : servers) {
    // The whole configuration must be equal, not just the name. A match leaves `before`, so two
    // equal entries can't share one server, and what remains there at the end is to be stopped.
    const auto same = std::ranges::find(before, config, [](const mcp::Server* one) { return one->config(); });
    if (same != before.end()) {
      now.push_back(*same);
      before.erase(same);
    } else {
      now.push_back(all_.emplace_back(std::make_unique<mcp::Server>(std::move(config), session_)).get());
    }
  }
  {
    std::lock_guard lock(mutex_);
    servers_ = std::move(now);
  }
  // Outside the lock, because stopping may take seconds and servers() would block meanwhile.
  stop(before);
}

// A copy, so that callers can go through it without holding the lock while use changes the list.
std::vector<mcp::Server*> McpManager::servers() const {
  std::lock_guard lock(mutex_);
  return servers_;
}

std::vector<McpServerStatus> McpManager::status() const {
  std::vector<McpServerStatus> all;
  for (const mcp::Server* server : servers()) all.push_back(server->status());
  return all;
}

mcp::Server* McpManager::find(std::string_view name) const {
  for (mcp::Server* server : servers()) {
    if (server->config().name == name) return server;
  }
  return nullptr;
}

std::vector<mcp::Server*> McpManager::candidates(std::string_view modelName) const {
  const std::string owner = names_.serverOf(modelName);
  std::vector<mcp::Server*> found;
  for (mcp::Server* server : servers()) {
    const std::string& name = server->config().name;
    // A known owner is the only candidate. Otherwise the name has to do, and it may fit several
    // servers.
    if (owner.empty() ? mcp_tools::mayBelongTo(modelName, name) : name == owner) found.push_back(server);
  }
  return found;
}

std::optional<McpManager::Found> McpManager::findTool(std::string_view modelName, const CancelToken& cancel) {
  const std::vector<mcp::Server*> candidates = this->candidates(modelName);
  loadTools(candidates, cancel);
  for (mcp::Server* server : candidates) {
    // A candidate that could not load its tools has no list and is passed over, so one broken
    // server doesn't spoil the search. The first match in the order of the configuration wins.
    const auto tools = server->knownTools();
    if (!tools) continue;
    const auto tool = std::ranges::find(*tools, modelName, &McpTool::modelName);
    if (tool != tools->end()) return Found{server, *tool};
  }
  return std::nullopt;
}

void McpManager::loadTools(std::span<mcp::Server* const> servers, const CancelToken& cancel) {
  if (servers.empty()) return;
  watchIdleServers();
  std::vector<std::jthread> others;
  // The caller's thread takes the first server, so a single one needs no other thread. The rest
  // are joined when `others` is destroyed at the end, which is why capturing `cancel` by reference
  // works. Results are dropped here; findTool asks the servers for them.
  for (mcp::Server* server : servers.subspan(1))
    others.push_back(native::threadOrHere([server, &cancel] { (void)server->tools(cancel); }));
  (void)servers[0]->tools(cancel);
}

void McpManager::loadToolsWithin(milliseconds longest, std::span<mcp::Server* const> servers,
                                 const CancelToken& cancel) {
  if (servers.empty()) return;
  watchIdleServers();
  // One end for all: every server begins loading before the first is waited for, so three slow
  // ones take `longest` together, not three times that.
  const auto end = steady_clock::now() + longest;
  std::vector<mcp::Server*> awaited;
  for (mcp::Server* server : servers) {
    if (server->beginLoading()) awaited.push_back(server);
  }
  for (mcp::Server* server : awaited) server->awaitLoading(end, cancel);
}

void McpManager::watchIdleServers() {
  // Runs once per manager, however many threads load tools at the same time.
  std::call_once(watched_, [this] {
    idleWatch_ = native::tryThread([this](const std::stop_token& stop) { stopIdleServers(stop); });
  });
}

void McpManager::stopIdleServers(const std::stop_token& stop) {
  const milliseconds idle = idleTime();
  std::mutex mutex;
  std::condition_variable_any wake;
  std::unique_lock lock(mutex);
  for (;;) {
    // Sleeps half the idle time, but between 50 ms and a minute: ten minutes give one minute, a
    // test's 100 ms give 50. The predicate is always false, so only the time or a stop request
    // ends the wait. The mutex guards nothing; the wait needs one.
    wake.wait_for(lock, stop, std::clamp(idle / 2, milliseconds(50), milliseconds(60'000)),
                  [] { return false; });
    if (stop.stop_requested()) return;
    // Asks for the list each time, so servers that use brought in are watched as well.
    for (mcp::Server* server : servers()) server->stopIfIdle(steady_clock::now() - idle);
  }
}

}  // namespace tarv
