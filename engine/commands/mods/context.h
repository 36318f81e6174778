// What the subcommands of `tarv mod` work with.
#pragma once

#include <string>

#include "engine/base/cancel.h"
#include "engine/base/system/output.h"
#include "engine/commands/mods/request.h"
#include "engine/mods/entries.h"
#include "engine/mods/refusal.h"

namespace tarv::mod_cli {

struct Context {
  output::Sink& out;
  output::Sink& err;
  std::string modsPath;
  std::string_view subcommand;
  CancelToken cancel;

  // "tarv mod add: <sentence>" for the user; answers the exit status.
  Result<int> refuse(std::string_view sentence) const;
};

// A name, a source or a path as messages show it.
std::string shown(std::string_view text, std::size_t most = 1024);
// Why a mod could not be changed: "mod 'docs' is not installed."
std::string refusalText(const mods::ModFailure& failure, std::string_view mod);
// "mod link is broken."
std::string_view problemText(mods::ModEntryProblem problem);

// When a change takes effect; begins with a blank.
constexpr std::string_view applyNote =
    " Running tarv sessions pick up skills, agent profiles, and MCP servers on their next message. Model "
    "connections and themes apply when tarv starts.";

// Each answers the exit status.
Result<int> listMods(const Context& context, const Request& request);
Result<int> showMod(const Context& context, const Request& request);
Result<int> addMod(const Context& context, const Request& request);
Result<int> updateMods(const Context& context, const Request& request);

}  // namespace tarv::mod_cli
