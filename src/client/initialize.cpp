/*
 * Assembles the JSON with which the desktop introduces itself to an engine. initialize_params
 * builds one string of instructions from three sources in a fixed order: the brief, the text for
 * persistent mode, and what memory holds for the folder. That string travels beside the tool
 * catalogue inside the client's capabilities, so the engine gets the tools and the advice on them
 * together. session_meta is separate and depends on nothing.
 */
#include "src/client/initialize.h"

#include "engine/base/version.h"
#include "src/memory/search.h"
#include "src/store/db.h"
#include "src/tools/desktop_tools.h"

namespace tarv {

namespace {

// A stretch of the brief. With an empty `tool` it is used in every case; otherwise that tool must
// be offered.
struct Piece {
  std::string_view text;
  std::string_view tool = {};  // without it the piece is left out
};

// LATER: how to reach the user on Telegram.
constexpr Piece working_brief[] = {
    {"Answer directly. "
     "For implementation, inspect only relevant files, batch independent reads and edits, then run one "
     "focused check. "
     "For a standalone static page use plain HTML and CSS unless asked otherwise. "
     "Skip scaffolding, dependency installs and planning for trivial work. "
     "If the same failure repeats, change approach or report the blocker. "
     "Never poll or wait indefinitely on a hanging command or long build: check status once, diagnose "
     "stalls or timeouts, and if a long-running task is still running in the background, leave it running "
     "and tell the user clearly what is running and where its logs are so you can finish cleanly. "
     "Stop when verified. "
     "You can spawn up to 50 parallel subagents with the `subagent` tool"},
    {", or run a team via `team_ask`", "team_ask"},
    {", or delegate to the crew via `crew_delegate`", "crew_delegate"},
    {" when parallel work finishes tasks faster. "
     "Pass `model` (and `effort`) in `subagent` `action: \"message\"` calls to delegate research/linting to "
     "fast/cheap models and architecture/reviews to frontier models. "},
    {"Use the native `tides` tool to create, list, run, pause, or update recurring Tides automations. ",
     "tides"},
    {"Use the native `attention` tool to read or update the user's My Attention tasks, Markdown pages, and "
     "structured databases. ",
     "attention"},
    {"For desktop tasks inspect_state before screenshots and batch safe actions. ", "computer_use"},
    {"Ask before sensitive or irreversible actions including purchases, deletion, login and sending "
     "messages. "
     "Use concise Markdown."},
};

// Begins with a blank because the last piece of the brief ends right after its full stop.
constexpr std::string_view persistent_mode =
    " Persistent mode is ON: work autonomously end-to-end without stopping for routine check-ins, diagnose "
    "and fix "
    "build or test failures yourself, and only stop when the task is verified complete or truly blocked on "
    "user "
    "input.";

}  // namespace

json::Value initialize_params(const std::string& folder) {
  std::string instructions;
  for (const Piece& piece : working_brief) {
    // Pieces are joined without a separator, so each brings its own blanks and punctuation. With
    // `crew_delegate` offered but not `team_ask`, the sentence reads "the `subagent` tool, or
    // delegate to the crew via `crew_delegate` when parallel work finishes tasks faster."
    if (piece.tool.empty() || app_tools::is_offered(piece.tool)) instructions += piece.text;
  }
  // Off unless the user turned it on. Preferences are read on each call, so a change reaches the
  // next engine that is started.
  if (db::preferences().flag("persistent_mode", false)) instructions += persistent_mode;
  instructions += memory::memory_context(folder);
  const json::Value none(json::Object{});
  // Tells the engine not to expect this client to read or write text files for it; `terminal`
  // below does the same for commands.
  json::Value files(json::Object{{"readTextFile", false}, {"writeTextFile", false}});
  json::Value capabilities(json::Object{
      {"fs", std::move(files)},
      {"terminal", false},
      {"session", json::Object{{"notices", none}}},
      {"_meta", json::Object{{"tarv", json::Object{{"configOptionUpdates", true}}}}},
      {"libtarv",
       json::Object{{"tools", app_tools::tool_catalogue()}, {"instructions", std::move(instructions)}}}});
  json::Value info(json::Object{{"name", "tarv-app"}, {"title", "Tarv"}, {"version", engineVersion}});
  return json::Object{{"protocolVersion", 1},
                      {"clientCapabilities", std::move(capabilities)},
                      {"clientInfo", std::move(info)}};
}

json::Value session_meta() {
  return json::Object{{"tarv", json::Object{{"profileMcpServers", true}}}};
}

}  // namespace tarv
