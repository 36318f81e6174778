// The command line of `tarv mcp`, read.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/commands/command.h"

namespace tarv::mcp_cli {

struct CallRequest {
  enum class Form : std::uint8_t { tool, list, search, help };
  Form form = Form::tool;
  std::string text;                     // the tool, the server or the query
  std::optional<std::string> argument;  // of a tool: "-" for standard input, else JSON
};

struct Request {
  std::string_view subcommand;
  std::string name;  // of a server; empty for all
  bool json = false;
  bool project = false;
  bool global = false;
  bool openBrowser = true;
  bool signIn = true;
  json::Value entry;  // to add, as it is written into the file
  CallRequest call;
};

struct UsageProblem {
  enum class Usage : std::uint8_t { none, general, subcommand };
  std::string message;
  Usage usage = Usage::subcommand;
};

// `words`: the subcommand and what follows it; at least one.
std::expected<Request, UsageProblem> parseRequest(const CommandSpec& command, args::Args words);

}  // namespace tarv::mcp_cli
