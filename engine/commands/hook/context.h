// What the subcommands of `tarv hook` work with.
#pragma once

#include "engine/base/system/output.h"
#include "engine/commands/command.h"
#include "engine/hooks/hook_set.h"

namespace tarv::hook_cli {

struct Request {
  std::string command;  // "list", "show" ...
  std::string subject;  // the id of a hook, or the name of an event
  bool json = false;
  std::optional<std::string> match;
  std::optional<std::string> input;
  std::uint64_t limit = 20;
};

struct Context {
  output::Sink& out;
  output::Sink& err;
  std::string userHome;
  bool enabled = false;  // experimental.hooks
  bool agent = false;    // the agent itself runs the command
  hooks::HookSet set;    // of the folder

  const std::string& workspace() const { return set.workspace; }
};

// "hook_list", as JSON answers name themselves.
std::string kindOf(std::string_view command);
// Tells why the command did not do it; answers the exit status.
Result<int> refuse(const Context& context, const Request& request, std::string_view code,
                   std::string_view message, int status = commands::failed);
Result<int> refuseUnknown(const Context& context, const Request& request);
// For errors of the trust store.
Result<int> refuse(const Context& context, const Request& request, Error error);

// The "status" of a hook in JSON, and as people read it.
struct StateWords {
  std::string_view json;
  std::string_view text;
};
StateWords stateOf(const hooks::HookSet& set, const hooks::ConfiguredHook& hook);

// Each answers the exit status.
Result<int> list(const Context& context, const Request& request);
Result<int> show(const Context& context, const Request& request);
Result<int> trust(const Context& context, const Request& request);
Result<int> untrust(const Context& context, const Request& request);
Result<int> setState(const Context& context, const Request& request);
Result<int> test(const Context& context, const Request& request);
Result<int> showLog(const Context& context, const Request& request);

}  // namespace tarv::hook_cli
