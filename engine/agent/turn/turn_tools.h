// What a turn's tools may do, and how they are run.
#pragma once

#include <span>
#include <string>

#include "engine/agent/context/session_rules.h"
#include "engine/base/cancel.h"
#include "engine/compaction/toolbox_menu.h"
#include "engine/config/values/permission_types.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_output.h"
#include "engine/permissions/decision.h"

namespace tarv {

struct PreparedFileMutation;

// What a call may use that was allowed to run.
struct ToolPermit {
  std::vector<SessionGrant> grants;        // given with the decision; the session knows them already
  PreparedFileMutation* change = nullptr;  // of write_file and edit_file: exactly what was agreed to
  CancelToken cancel;                      // the turn's
  bool userUnanswered = false;             // of calls that may wait for subagents: see ToolContext
  std::optional<UnaskedCommand> unasked;
};

// What a hook says to a call before anything else is asked about it.
struct ToolCheckAnswer {
  enum class Verdict : std::uint8_t { proceed, rewrite, block };
  Verdict verdict = Verdict::proceed;
  std::string text;  // the new arguments, or why the call may not run
};

class TurnTools {
 public:
  virtual ~TurnTools() = default;

  // Those that the model is offered.
  virtual std::span<const ToolDef> offered() const { return {}; }
  // What it reaches through the toolbox beside them.
  virtual compaction::MenuContents toolboxMenu() const { return {}; }
  // The skills that it may read where it has no toolbox; else nothing.
  virtual compaction::PreparedMenu skillsWithoutToolbox(
      std::optional<std::uint64_t> /*contextWindow*/) const {
    return {};
  }
  // The texts of skills that the user's prompt asks for by name, and what the user hears of them.
  struct RequestedSkills {
    std::string text;
    std::string notice;
  };
  virtual RequestedSkills requestedSkills(std::string_view /*prompt*/) const { return {}; }
  virtual std::string_view workspace() const { return {}; }  // absolute, without links
  // Whether there is a tool of that name, which the user's rules keep from being offered.
  virtual bool isDenied(std::string_view /*tool*/) { return false; }
  // The title of a call: "Reading src/main.cpp".
  virtual std::string describeCall(const ToolCall&) { return {}; }

  virtual Result<ToolCheckAnswer> checkCall(const ToolCall&) { return ToolCheckAnswer{}; }
  // By what this run has; a text is the refusal that the model reads.
  virtual std::optional<std::string> refusal(const ToolCall&) { return std::nullopt; }
  // The same for a change that was prepared: the model may not know what it would overwrite.
  virtual std::optional<std::string> refusal(const PreparedFileMutation&) { return std::nullopt; }
  virtual PermissionMode permissionMode() { return PermissionMode::ask; }
  // For edit_file and write_file, and for any other call. May wait for the user.
  virtual Result<PermissionDecision> decideMutation(const ToolCall&, const PreparedFileMutation&,
                                                    PermissionMode) {
    return PermissionDecision{};
  }
  virtual Result<PermissionDecision> decidePermission(const ToolCall&, PermissionMode) {
    return PermissionDecision{};
  }
  // A file's text, as far as nobody has to be asked.
  virtual bool mayRead(std::string_view /*path*/) { return true; }
  // The user's rules for the folders that a call reaches, as far as the model has not read them
  // (session_rules.h).
  virtual FoundRules projectRules(const std::vector<CallTarget>&) { return {}; }
  // A compaction has left this much: rules in what it removed have to be read again.
  virtual void conversationShrank(std::span<const ConversationFrame>) {}

  // Several calls may run at once, each on a thread of its own.
  virtual Result<ToolRunResult> execute(const ToolCall&, const ToolPermit&) {
    return fail(Error::UnsupportedTool);
  }
};

}  // namespace tarv
