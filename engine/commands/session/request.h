// What the forms of `tarv session` are asked for, and how they say that it can't be done.
#pragma once

#include "engine/commands/command.h"

namespace tarv::session_cli {

struct Request {
  std::string selector;  // "last", an id, "<id>/<agent>"
  bool byId = false;     // an id, whatever it reads like
  std::optional<std::uint64_t> tail;
  bool json = false;

  bool asksFor(std::string_view word) const { return !byId && selector == word; }
};
// InvalidArgument for anything but one selector and the command's flags.
Result<Request> parseRequest(const CommandCall& call, args::Args args);

// The error as session commands name it: they don't tell stores from files.
Error commandError(Error error);
std::string describeError(Error error);
// About a session that can't be read; `address` is what the user called it.
std::string describeError(Error error, std::string_view address);

// Each tells the user and answers the exit status. Errors are those of writing.
Result<int> refuse(const CommandCall& call, bool json, Error error);
Result<int> refuse(const CommandCall& call, bool json, std::string_view code, std::string_view message);

// The forms of `tarv session`. The word that names the form is the first argument, but for runShow.
Result<int> runShow(const CommandCall& call);
Result<int> runFork(const CommandCall& call);
Result<int> runRecover(const CommandCall& call);
Result<int> runRemove(const CommandCall& call);
// Of `tarv sessions`.
Result<int> runConvert(const CommandCall& call, bool json);

}  // namespace tarv::session_cli
