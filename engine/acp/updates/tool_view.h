// A tool call as the client shows it, live or from a stored conversation.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/acp/tool_identities.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_result.h"

namespace tarv::acp {

// The client picks an icon and a verb by it.
enum class ToolCallKind : std::uint8_t { read, edit, remove, move, search, execute, think, fetch, other };
enum class ToolCallStatus : std::uint8_t { pending, inProgress, completed, failed };

struct ToolCallView {
  std::string id;
  std::string name;
  std::string title;
  ToolCallKind kind = ToolCallKind::other;
  std::optional<std::string> input;  // the arguments, secrets masked, as JSON text
  bool internal = false;             // only reads what the engine itself keeps
  std::optional<ToolIdentity> mcp;

  // Of a call with a result.
  ToolCallStatus status = ToolCallStatus::pending;
  std::optional<std::string> content;
  Shared<FilePresentation> file;
  // A saved result that the call reads and no call before it has given: its title is missing that call.
  std::string unknownHandle;
};

// Makes views of the calls of one session. Of calls that are viewed in their order, those that read a saved
// result are named by the call that gave it.
class ToolViewer {
 public:
  struct Setup {
    std::span<const ToolDef> tools;  // lent, unless `ownTools` holds them
    std::string workspace;
    // Of a tool that is not among `tools`. May be empty.
    std::function<std::optional<ToolIdentity>(std::string_view name)> identity = {};
    std::shared_ptr<const std::vector<ToolDef>> ownTools = {};
  };
  explicit ToolViewer(Setup setup) : setup_(std::move(setup)) {}

  // `title`: what a running turn calls it; empty: made here.
  ToolCallView view(const ToolCall& call, const ToolResult* result = nullptr, std::string_view title = {});

  // Saved results by name, with a few words on the call that gave each.
  using Labels = std::map<std::string, std::string, std::less<>>;
  Labels& labels() { return labels_; }
  const std::string& workspace() const { return setup_.workspace; }

 private:
  std::string titleOf(const ToolCall& call) const;
  void remember(const ToolCall& call, const ToolResult& result);

  const Setup setup_;
  Labels labels_;
};

ToolCallKind toolKindOf(std::string_view toolName);
// Searches that providers run have one name for the client.
std::string_view shownToolName(std::string_view toolName);

// What the client is shown of an output: its beginning, or all of a refusal.
std::string outputPreview(std::string_view toolName, std::string_view output, bool failed);

}  // namespace tarv::acp
