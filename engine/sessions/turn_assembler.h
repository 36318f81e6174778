// Puts the items of one turn together again, each only where it may stand.
#pragma once

#include "engine/sessions/item_reader.h"

namespace tarv::sessions {

// Operations fail with InvalidConversationFrame when the item has no place there, and then change nothing.
class TurnAssembler {
 public:
  bool open() const { return open_; }
  const UserInput& user() const { return user_; }
  UserInput& user() { return user_; }
  const TurnRecord& turn() const { return turn_; }  // without the step that is not complete yet

  Result<> begin(UserInput user);
  Result<> addAssistant(items::AssistantItem item);
  Result<> addCall(ToolCall call);
  Result<> addResult(ToolResult result);
  Result<> addSteering(std::string text, Sender sender);
  Result<> addNote(ContextNote note);
  void addModelCall(ModelCallRecord call);
  // The turn's beginning: refused once the turn has content.
  Result<> setEffort(ReasoningEffort effort, std::optional<ReasoningEffort> update);
  Result<> setRuntimeContext(std::vector<std::string> messages);
  Result<> setToolboxMenu(ToolboxMenu menu);
  Result<> setToolboxNoted(ToolboxNoted noted);
  // A try was followed by another one, which its record could not know.
  void noteResend(std::uint64_t nextTry, std::optional<std::string> cause);

  // The result of that call, wherever it stands in the turn; null without one.
  ToolResult* findResult(std::string_view callId);
  // What the end of an interrupted turn will say beside the interruption itself.
  InterruptedTurn& interruption() { return interruption_; }

  // Calls that ran when the engine stopped, and the answer they came with, become a step of their own.
  void addPartlyRun(std::vector<ToolCall> calls, std::optional<std::string> text);

  // Something of the open step is lost: calls without a result count as partly run, and the turn can go on.
  void closeDamagedStep();

  Result<AnsweredTurn> finish(items::EndItem end);
  // `interruption()` holds how it ended. Of calls without a result, `told` says that the agent lived to see
  // the end: the first was cut off and the others never ran. Else any of them may have run.
  Result<InterruptedTurn> interrupt(items::EndItem end, bool told);
  void reset() { *this = TurnAssembler(); }

 private:
  bool hasContent() const;
  bool replyHolds() const { return reply_ && (!reply_->empty() || replay_); }
  void closeStep();
  void dropOrCloseReply();
  TurnRecord take(items::EndItem end);

  bool open_ = false;
  UserInput user_;
  TurnRecord turn_;
  std::optional<std::string> reply_;  // of the step that is not complete yet
  Shared<ProviderReplay> replay_;
  std::vector<ToolCall> calls_;
  std::vector<ToolResult> results_;
  InterruptedTurn interruption_;
};

// What the model reads of a call that was cut off.
ToolResult partlyRunResult(const ToolCall& call);

}  // namespace tarv::sessions
