// How the toolbox tool reaches what a session offers on demand: built-in tools, the host's tools, MCP tools.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/two_form_text.h"

namespace tarv {

// The session's MCP tools; filled by whoever runs the servers.
class McpToolbox {
 public:
  virtual ~McpToolbox() = default;

  struct Tool {
    std::string answer;      // ready for the model; empty: there is only the definition
    std::string definition;  // JSON text
  };
  // Errors end the call: Cancelled. A tool that can't be had is none.
  virtual Result<std::optional<Tool>> find(std::string_view name, const ToolContext& context) = 0;
  virtual bool mayOpen(std::string_view name) = 0;  // by the permission rules
  // The tool's server changed after the session began, so that this session can't use it.
  virtual bool changedSince(std::string_view /*name*/) { return false; }

  virtual std::vector<std::string> servers() const { return {}; }
  struct Search {
    std::string words;
    std::string server;  // to search alone; empty: all
    std::uint64_t limit = 5;
    std::string cursor;  // of an earlier page
  };
  // {"tools":[…],"total_matches":…,…} as JSON text. Errors: Cancelled, and what is wrong with the search.
  virtual Result<std::string> search(const Search&, const ToolContext&) {
    return fail(Error::McpInputRequired);
  }
  // Nothing when there is no such tool. `arguments`: a JSON object as text.
  virtual Result<std::optional<ToolOutput>> run(std::string_view /*name*/, std::string_view /*arguments*/,
                                                ToolContext&) {
    return std::nullopt;
  }
};

// The session's skills.
class SkillToolbox {
 public:
  virtual ~SkillToolbox() = default;

  struct Opening {
    std::string target;    // a skill's name, its folder or its place as the menu gives it
    std::string resource;  // a file of the skill; empty: its instructions
    std::optional<std::uint64_t> offset;
  };
  virtual bool holds(std::string_view name) const = 0;
  // Nothing when there is no such skill. Error: Cancelled.
  virtual Result<std::optional<ToolOutput>> open(const Opening& opening, ToolContext& context) = 0;

  struct Matches {
    std::string list;  // JSON text of an array
    std::uint64_t count = 0;
    std::uint64_t total = 0;
  };
  virtual Matches search(std::string_view words, std::uint64_t limit, const ToolContext& context) const = 0;
};

class ToolboxHost {
 public:
  struct Contents {
    std::span<const ToolDef> tools;      // of the session
    std::vector<std::string> hostTools;  // names of tools that the desktop carries out
    std::vector<std::string> menu;       // names of the built-in tools that are offered on demand
    McpToolbox* mcp = nullptr;           // may be null
  };
  explicit ToolboxHost(Contents contents) : contents_(std::move(contents)) {}

  // Why a tool does not run from here: the turn unwraps such calls before (toolbox::unwrapRunCall).
  Result<TwoFormText> run(std::string_view name, const ToolContext& context = {}) const;

  struct Opened {
    TwoFormText text;
    bool mcp = false;
  };
  // A tool's definition; nothing when the toolbox has no such tool.
  Result<std::optional<Opened>> open(std::string_view name, const ToolContext& context = {}) const;

  // The built-in tools on the menu that have one of the words, the best first.
  std::vector<const ToolDef*> search(std::string_view words) const;

 private:
  Contents contents_;
};

}  // namespace tarv
