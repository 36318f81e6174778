// A task: its conversation with the engine as the window shows it.
#pragma once

#include <deque>
#include <map>

#include "src/state/acp.h"

namespace tarv {
class EngineClient;
}

namespace tarv::app {

// What the user writes in the composer.
struct Message {
  std::string text;
  std::vector<std::string> tags;         // "/plan", "$review"
  std::vector<std::string> attachments;  // paths
  bool is_empty() const { return text.empty() && attachments.empty(); }
};

struct SentPicture {
  std::string type, data;  // "image/png"; in base64
};

// The items of a conversation. Instants are milliseconds of ui::App::now().
struct UserMessage {
  std::string text;
  std::optional<std::string> message_id;
  Message message;  // as it was written, for sending it again; empty when the engine told of it
  std::vector<SentPicture> pictures = {};  // that the engine told of, until they are files
};
// What the user wrote; for a message that the engine tells of, its pictures are found in its text.
Message written_message(const UserMessage& prompt);
struct AgentMessage {
  std::string text;
  std::optional<std::string> message_id;
};
struct Thought {
  std::string text;
  double started = 0;
  std::uint64_t seconds = 0;  // known once it is done
  bool done = false;
};
struct ToolCallEntry {
  std::string id, name, title, kind, status, text;
  std::vector<ToolCallDiff> diffs;
  std::vector<std::string> locations;
  json::Value raw_input;
  bool work_ended = false;  // a subagent's, which goes on after the call
};
struct PlanItem {
  std::vector<PlanEntry> entries;
};
struct NoticeItem {
  std::string level, title;
  std::optional<std::string> detail;
};
struct ErrorItem {
  std::string text;
};
using ChatItem =
    std::variant<UserMessage, AgentMessage, Thought, ToolCallEntry, PlanItem, NoticeItem, ErrorItem>;

struct PermissionRequest {
  std::string title, kind, subject, text;
  std::vector<PermissionOption> options;
  json::Value id;  // no other request of the task has it
  // Called once; without an option when nobody decided.
  std::function<void(const std::optional<std::string>& option)> answer;
  bool is_question = false;
};

struct QueuedPrompt {
  std::string text;    // as the conversation shows it
  json::Array blocks;  // as the engine gets it
  Message message;     // as it was written
};

struct TaskState {
  std::string id;      // of the engine's session
  std::string folder;  // its own, a worktree's for example
  std::optional<std::string> title;
  std::vector<ChatItem> items;  // the oldest first
  std::vector<ConfigOption> options;
  std::vector<AvailableCommand> commands;
  std::vector<PlanEntry> plan;
  std::optional<std::pair<std::uint64_t, std::uint64_t>> usage;  // tokens used, of how many
  std::deque<PermissionRequest> permissions;                     // the first one shows, the others wait
  std::optional<std::string> recovery;                           // while the model's answer is tried again
  std::optional<std::string> preview_url;  // the last local address in what the agent said
  std::shared_ptr<EngineClient> engine;
  bool running = false;
  bool loaded = false;          // the engine has sent its history
  bool fresh = false;           // made in this run, nothing sent yet
  bool leaves_running = false;  // what its commands have started ends with its engine
  bool outdated = false;        // settings or notes have changed since its engine started
  std::optional<double> turn_started;
  std::size_t turn_start = 0;                      // the item that began the turn
  std::map<std::size_t, std::uint64_t> turn_secs;  // how long turns took; the first prompt is 0
  std::map<std::size_t, std::uint64_t>
      undo_points;  // which of their checkpoints belong to them; the same keys
  std::vector<std::string> tried_models;
  std::deque<QueuedPrompt> queued;

  bool is_unused() const { return fresh && items.empty(); }
  bool has_answer() const;  // anything that the agent has said or done in the latest turn

  enum class Role : std::uint8_t { user, agent, thought };
  // Adds streamed text to the last item, or begins a new one.
  void append_chunk(Role role, std::string_view text, const std::optional<std::string>& message_id,
                    double now);
  void push_user_message(std::string text, Message message, double now);
  void close_thoughts(double now);
  // A plan stays one card for the whole turn.
  void set_plan(std::vector<PlanEntry> entries, double now);
  void detect_preview_address(std::string_view text);
  ToolCallEntry* tool_call(std::string_view call_id);
  std::size_t user_messages(std::size_t before = SIZE_MAX) const;
};

}  // namespace tarv::app
