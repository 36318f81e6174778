// What the turn loop adds to a run of 100 tool calls, with a model that answers at once.
//   tools/build release bench_turn && build/release/tests/bench/bench_turn
#include "native/std.h"

#include <fmt/core.h>
#include <time.h>

#include <chrono>

#include "engine/agent/calls/tool_round.h"
#include "engine/agent/context/turn_context.h"
#include "engine/agent/turn/turn.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/agent/turn/turn_start.h"
#include "engine/base/files/paths.h"
#include "engine/base/files/test_folder.h"
#include "engine/permissions/session_permissions.h"
#include "engine/providers/configured_backend.h"
#include "engine/sessions/session.h"
#include "engine/tools/rows.h"
#include "tests/support/scripted_model.h"

using namespace tarv;

namespace {

// Both the length of the scripted turn and the divisor of its times. The parameter of runRounds
// has the same name and hides it there.
constexpr int calls = 100;

// Time in which the thread sleeps or waits for a reply isn't counted either, so the difference of
// two readings is work done on this thread.
double ownMilliseconds() {  // of this thread: the model's side has its own
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// Measures one whole turn. The session is borrowed and may be null; then nothing is saved, and the
// gap between the two runs of a size is the cost of saving.
void run(std::size_t resultBytes, sessions::Session* session) {
  test::ScriptedModel model({});
  int asked = 0;
  model.otherwise([&](const test::ModelRequest&) {
    // Requests 1 to 100 are answered with a tool call and the 101st with text, which ends the
    // turn.
    return ++asked <= calls ? test::call("read_file", R"({"path":"src/main.cpp"})") : test::say("Done.");
  });
  ConfiguredProvider connection;
  connection.name = "local";
  connection.baseUrl = model.url();
  const auto provider = providers::configuredBackend(connection, nullptr);
  TurnOptions options{.provider = provider.get(),
                      .model = {provider->provider(), "scripted"},
                      .credential = Credential{.kind = CredentialKind::configured}};
  static const ToolDef tools[] = {toolRows::readFile, toolRows::editFile};
  const std::string workspace = fs::realPath(".").value_or("/");
  SessionPermissions permissions({.workspace = workspace, .tools = tools});
  TurnHost host;
  host.tools = tools;
  host.workspace = workspace;
  host.permissionMode = [] { return PermissionMode::automatic; };
  // The decision comes from SessionPermissions and not from a fixed answer, so its cost is within
  // the measured turn.
  host.decidePermission = [&](const ToolCall& call, PermissionMode mode) {
    return permissions.decideCall(call, mode);
  };
  host.runtimeContext = [] { return turnContext::runtimeContext({.workspace = "."}); };
  // No file is read. The result is resultBytes letters and the number of the request, so no two
  // are equal: at 200 bytes the seventh is 201 long.
  host.executeTool = [&](const ToolCall&, const ToolPermit&) -> Result<ToolRunResult> {
    return ToolRunResult{.output =
                             ToolOutput::success(std::string(resultBytes, 'x') + std::to_string(asked))};
  };
  if (session) {
    // The three hooks hold the bare pointer, so the session must outlive the turn. Without a
    // session they stay unset.
    host.saveResult = [session](std::string_view text) { return session->saveResult(text); };
    host.saveStep = [session](const RecoveryCheckpoint& turn) { return session->saveStep(turn); };
    host.commitTurn = [session](const ConversationFrame& turn) { return session->commitTurn(turn); };
  }

  const auto start = std::chrono::steady_clock::now();
  // Both clocks start after the setup, so building the model, the provider and the host is in
  // neither figure.
  const double before = ownMilliseconds();
  const TurnResult result = turn::startTurn(host, options, {.prompt = {.text = "Read it a hundred times."}});
  const double own = ownMilliseconds() - before;
  const double all =
      std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  // Everything the turn costs, its start and the closing reply included, is spread over the 100
  // calls: 250 ms of own time show as 2.50.
  fmt::print("{:6} bytes a result{}: {:.2f} ms a call, {:.2f} ms with the model's side ({} steps)\n",
             resultBytes, session ? ", saved" : "", own / calls, all / calls, result.steps);
}

// The tool round alone: what stands between a reply and its tools, with and without others beside it.
void runRounds(std::size_t calls) {
  constexpr int rounds = 1000;
  static const ToolDef tools[] = {toolRows::readFile};
  TurnHost host;
  host.tools = tools;
  host.workspace = fs::realPath(".").value_or("/");
  host.permissionMode = [] { return PermissionMode::automatic; };
  host.executeTool = [](const ToolCall&, const ToolPermit&) -> Result<ToolRunResult> {
    return ToolRunResult{.output = ToolOutput::success("text")};
  };
  // Default options without a provider are enough, as no model is asked here.
  const TurnOptions options;
  ToolRunner runner({.host = host, .options = options, .turnId = 1});
  // The reply is the same call repeated, id included: 20 calls are 20 copies.
  const std::vector<ToolCall> reply(
      calls, {.id = "1", .name = "read_file", .arguments = R"({"path":"src/main.cpp"})"});
  const auto start = std::chrono::steady_clock::now();
  for (int round = 0; round < rounds; ++round) {
    // prepare takes the calls and run is given none, so the order is fixed. One runner serves all
    // rounds.
    runner.prepare(reply, {});
    runner.run({});
  }
  const double all =
      std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
  // Microseconds of all rounds, divided by rounds and by calls: 400,000 us with 20 calls are 20 us
  // a call.
  fmt::print("{:2} calls in a reply: {:.0f} us a call\n", calls, all / rounds / static_cast<double>(calls));
}

}  // namespace

int main() {
  // One call bears the whole cost of a round, twenty share it; the difference shows how much
  // belongs to the round itself.
  runRounds(1);
  runRounds(20);
  TestFolder folder;
  const auto store = std::make_shared<sessions::SessionStore>(folder.path());
  for (const std::size_t bytes : {200u, 4000u, 30000u}) {
    run(bytes, nullptr);
    // Each size gets a session of its own, so turns saved for a smaller size don't weigh on the
    // next.
    auto session = sessions::Session::create(store, {.workspace = "/srv"}, {});
    run(bytes, session->get());
  }
}
