// A turn's way to the hooks: it knows whose turn it is, and tells the user what they have to say.
#pragma once

#include "engine/hooks/registry.h"

namespace tarv {

class HookContext {
 public:
  struct Turn {
    std::string sessionId;
    std::string agent;  // the name of a subagent
    std::uint64_t id = 0;
    std::string folder;
    HookSurface surface{};
    std::function<std::string_view()> permissionMode;
    // What other agents call the tool of an MCP server: "mcp__github__create_issue".
    std::function<std::string(std::string_view tool)> outsideName;
    // With `once`, a line that the user has seen already is dropped.
    std::function<void(std::string_view line, bool warning, bool once)> tell;
  };
  // The registry is lent.
  HookContext(hooks::Registry& registry, Turn turn) : registry_(registry), turn_(std::move(turn)) {}

  bool isSubagent() const { return turn_.surface == HookSurface::subagent; }
  // Ask this before you gather what the event tells.
  bool listens(HookEvent event, std::string_view subject = {}) const {
    return registry_.listens(event, subject, otherName(subject));
  }
  hooks::Outcome fire(HookEvent event, std::string subject, std::vector<hooks::Field> fields,
                      const CancelToken& cancel);
  void fireInBackground(HookEvent event, std::string subject, std::vector<hooks::Field> fields);
  std::string takeNotes() const { return registry_.takeNotes(turn_.sessionId); }
  // Whether the model may read a file of instructions. `nested`: it was found from a folder that a call
  // reached.
  bool mayLoad(std::string_view path, std::string_view text, bool nested, const CancelToken& cancel);
  void tell(std::string_view line, bool warning) const { turn_.tell(line, warning, false); }

  // What hooks have said of a call before it: whether it may run, or a person is to be asked.
  void advise(std::string callId, hooks::Decision decision);
  hooks::Decision adviceOn(const std::string& callId) const;

 private:
  std::string otherName(std::string_view subject) const {
    return subject.starts_with("mcp_") && turn_.outsideName ? turn_.outsideName(subject) : std::string();
  }
  hooks::EventInput inputFor(HookEvent event, std::string subject, std::vector<hooks::Field> fields) const;

  hooks::Registry& registry_;
  const Turn turn_;
  mutable std::mutex mutex_;  // guards the rest: several calls may run at once
  std::map<std::string, hooks::Decision> advice_;
};

namespace hooks {

// What a hook adds for the model, as the model reads it.
std::string contextBlock(HookEvent event, std::string_view context, std::string_view tool = {});
// Why a hook has ended the turn, for the user.
std::string endedTurnMessage(std::string_view reason);

}  // namespace hooks
}  // namespace tarv
