// The tool calls of a prompt as the client follows them: each is announced once, shows its progress and
// output while it runs, and is closed once. From any thread.
#pragma once

#include <array>
#include <map>
#include <mutex>

#include "engine/acp/updates/tool_view.h"
#include "engine/acp/updates/update_sink.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_output.h"
#include "engine/conversation/turn_events.h"

namespace tarv::acp {

namespace updates {
struct ToolCallChange;
}

class ToolCallUpdates {
 public:
  struct Setup {
    UpdateSink& updates;
    ToolViewer::Setup tools;
    // The client adds new output to what it shows; others show the last piece alone.
    bool clientAppends = false;
    std::function<void()> beforeAnnouncement = {};  // may be empty
  };
  explicit ToolCallUpdates(const Setup& setup)
      : updates_(setup.updates),
        viewer_(setup.tools),
        clientAppends_(setup.clientAppends),
        beforeAnnouncement_(setup.beforeAnnouncement) {}

  // A call that is known already is not announced again; the answer is what came of the first time.
  Result<> announce(const ToolCall& call, std::string_view title = {});
  bool announced(std::string_view callId) const;

  void onEvent(const ToolEvent& event);
  // What a call gave, before its end is told.
  void onResult(const ToolCall& call, const ToolRunResult& result);

  void progress(std::string_view callId, std::string_view line);
  void output(std::string_view callId, OutputStream stream, std::string_view bytes);
  // Sends what is held back of a character that was cut.
  void flushOutput(std::string_view callId);

  void close(std::string_view callId, ToolCallStatus status, std::string_view text);
  // What a closed call had begun has ended: a subagent's work.
  void workEnded(std::string_view callId);
  // Calls that nobody has reported the end of. Those of subagents may go on.
  void closeOpen(std::string_view text);

 private:
  struct Call {
    Error failure = Error::None;  // of its announcement: the client does not know it
    bool closed = false;
    bool hostedSearch = false;
    std::array<std::string, 2> cut;  // the beginning of a character, of each stream
    std::string shown;               // the last output, for clients that don't add it up themselves
    std::optional<std::string> preview;
    Shared<FilePresentation> file;
  };

  Call& announceLocked(const ToolCall& call, std::string_view title);
  Call* find(std::string_view id);
  void sendOutput(std::string_view id, Call& call, std::string text);
  void flushLocked(std::string_view id, Call& call);
  void end(const ToolEvent& event);
  void closeLocked(Call& call, const updates::ToolCallChange& end);
  Result<> send(std::string_view update);

  UpdateSink& updates_;
  ToolViewer viewer_;
  const bool clientAppends_;
  const std::function<void()> beforeAnnouncement_;
  mutable std::mutex mutex_;  // held while an update is sent: those of a call keep their order
  std::map<std::string, Call, std::less<>> calls_;
};

}  // namespace tarv::acp
