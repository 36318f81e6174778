// One row of the tool table: what a tool is called, how its calls are shown and judged, and how one is run.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/conversation/tool_output.h"
#include "engine/conversation/tool_schema.h"

namespace tarv {

struct FileMutationRequest;
struct ToolContext;

// A call whose arguments have been read.
class ToolRequest {
 public:
  virtual ~ToolRequest() = default;

  // Why the call may not run, as a text for the model. May put the arguments right.
  virtual std::optional<std::string> check(ToolContext&) { return std::nullopt; }
  // Errors end the call without a text of its own: Cancelled and the like. Failures that the model can act on
  // are outputs.
  virtual Result<ToolOutput> run(ToolContext& context) = 0;

  virtual bool writesFiles() const { return false; }
  virtual bool readOnly() const { return true; }
  virtual bool startsCommand() const { return false; }
  // Whether the call needs a terminal, which not every run can give.
  virtual bool needsTerminal() const { return false; }
  // Of write_file and edit_file, which run through the file mutation path and not through run().
  virtual const FileMutationRequest* fileMutation() const { return nullptr; }
};

// The request, or the answer to a call that can't be one.
using ParsedCall = std::expected<std::unique_ptr<ToolRequest>, ToolOutput>;

enum class ToolKind : std::uint8_t {
  find,
  search,
  read,
  savedResult,
  write,
  edit,
  webFetch,
  webSearch,
  plainCommand,  // every call runs a command; no tool of our own
  command,
  skillInstall,
  subagent,
  question,
  vision,
  hostTool,
  toolbox,
};

// How clients picture a running call.
enum class ToolActivity : std::uint8_t {
  none,
  globFiles,
  writeFile,
  editFile,
  reserved,
  command,
  subagent,
  question,
  mcp
};

// The argument that a call's one-line summary shows.
enum class SummaryField : std::uint8_t {
  none,
  name,
  path,
  pattern,
  url,
  command,
  description,
  source,
  resource,
  action,
  query,
  server,
  selector,
  sessionId,
  open,
  run,
  search,
};

// What permission rules compare: the tool's name, or something in the arguments.
enum class SubjectKind : std::uint8_t { name, readPath, searchRoot, writePath, editPath, command, url };

// How a call is titled while it runs and after it, where that depends on its arguments.
struct ActivityLabels {
  std::string present;  // "Waiting for"
  std::string past;     // "Observed"
  std::string subject;
};

enum class FieldClass : std::uint8_t { string, integer, number, boolean, object, array, stringArray, path };

struct ArgumentProblem {
  std::string field;
  FieldClass expected = FieldClass::string;
  bool known = false;  // the schema has this field
  bool required = false;
};

// A plain value; the rows of built-in tools are constants, each beside its tool. Rows of host tools are made
// at run time from the host's list of tools, which keeps their texts.
struct ToolDef {
  const ToolText* text = nullptr;
  const json::Value* schema = nullptr;  // of a host's tool, in place of text->parameters
  std::string_view subjectLabel;        // "file"; may be empty
  std::string_view present;             // "Reading"
  std::string_view past;                // "Read"

  ToolKind kind = ToolKind::read;
  ToolActivity activity = ToolActivity::none;
  SummaryField summaryField = SummaryField::none;
  SubjectKind subjectKind = SubjectKind::name;
  bool asksOutsideAuto = false;
  bool needsReview = false;        // auto mode has the safety review look at its calls
  bool webSearch = false;          // offered as the web search setting says
  bool internal = false;           // only reads what the engine itself keeps
  bool builtIn = true;             // false: a tool of the host
  bool idempotent = false;         // host tools: as the host declares them
  bool declaredReadOnly = false;   // likewise
  bool onDemand = false;           // this run's model reaches it through the toolbox, not in its requests
  std::string_view commandAction;  // the "action" that starts a command

  ParsedCall (*parse)(ToolContext& context, std::string_view arguments) = nullptr;

  // On the arguments as the model wrote them, unwrapped. Null where the tool needs no such help.
  std::optional<ActivityLabels> (*describe)(const json::Value& arguments) = nullptr;
  bool (*accepts)(ToolContext& context, std::string_view arguments) = nullptr;
  void (*findProblems)(const json::Value& arguments, std::vector<ArgumentProblem>& problems) = nullptr;
  // Puts a known misspelling right; answers which member it changed.
  std::optional<std::string> (*repair)(json::Value& arguments) = nullptr;
  // The action that a call without one must mean; empty when it could be several.
  std::string_view (*inferAction)(const json::Value& arguments) = nullptr;

  std::string_view name() const { return text->name; }

  // The first row of that name; null when there is none.
  static const ToolDef* find(std::span<const ToolDef> tools, std::string_view name);
};

}  // namespace tarv
