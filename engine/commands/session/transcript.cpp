/*
 * Renders a loaded transcript as plain text. transcriptText() writes a header and then visits the
 * frames in order with a Writer, whose call operators each handle one kind of frame and append to
 * one shared string. Text from the session is sanitized on the way, since it ends up on a
 * terminal.
 */
#include "engine/commands/session/transcript.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/text/display_text.h"
#include "engine/compaction/block.h"
#include "engine/sessions/item_names.h"

namespace tarv::session_cli {
namespace {

using text::sanitized;

// Serves as the visitor for std::visit, so each kind of frame needs a call operator here, or the
// code doesn't compile.
class Writer {
 public:
  // Arguments are formatted as they come. Callers have to wrap strings from the session in
  // sanitized(); only block() does that by itself.
  template <class... Args>
  Writer& line(fmt::format_string<Args...> format, Args&&... args) {
    fmt::format_to(std::back_inserter(out_), format, std::forward<Args>(args)...);
    out_ += '\n';
    return *this;
  }

  // Lines of the conversation itself.
  Writer& block(std::string_view content) {
    out_ += content.empty() ? "(empty)" : text::allocSanitized(content);
    // Ends the content with a newline only if it lacks one, so the next label starts on its own
    // line and no blank line slips in.
    if (!out_.ends_with('\n')) out_ += '\n';
    return *this;
  }

  void user(const UserInput& input) {
    line("[user]").block(input.text);
    if (!input.images.empty()) line("[images] {}", input.images.size());
    for (const ImageEntry& image : input.images)
      line(" - {} ({})", sanitized(image.path), sanitized(image.mediaType));
  }

  // Shared by answered and interrupted turns. A turn that went straight to its answer gets no
  // "[execution]" heading at all.
  void work(const TurnRecord& turn) {
    if (turn.steps.empty() && turn.files.empty() && turn.steering.empty() && turn.contextNotes.empty())
      return;
    line("[execution]");
    for (const ModelStep& step : turn.steps) {
      if (step.assistant) line("assistant:").block(*step.assistant);
      for (const ToolCall& call : step.calls) {
        line("tool_call: {} {}", sanitized(call.id), sanitized(call.name));
        line("arguments:").block(call.arguments);
      }
      for (const ToolResult& result : step.results) {
        line("tool_result: {} {} {}", sanitized(result.callId), sanitized(result.toolName),
             outcome(result.failed));
        line("output:").block(result.output);
      }
    }
    for (const FileChange& file : turn.files)
      line("file: {} {} {}", sessions::nameOf(sessions::fileActionNames, file.action), outcome(file.failed),
           sanitized(file.path));
  }

  void operator()(const AnsweredTurn& turn) {
    user(turn.user);
    work(turn.turn);
    line("[assistant]").block(turn.assistant);
  }

  // An interrupted turn may have stopped before there was an answer or a tool call, so both are
  // optional, and "tool: (none)" says outright that no call was pending.
  void operator()(const InterruptedTurn& turn) {
    user(turn.user);
    work(turn.turn);
    if (turn.assistant) line("[assistant]").block(*turn.assistant);
    line("[interrupted]");
    if (turn.call)
      line("tool_call_id: {}", sanitized(turn.call->id)).line("tool_name: {}", sanitized(turn.call->name));
    else
      line("tool: (none)");
    if (!turn.completedTools.empty())
      line("completed_tools: {}", sanitized(fmt::format("{}", fmt::join(turn.completedTools, ", "))));
  }

  void operator()(const CompactedSummary& summary) {
    line("[compacted] removed_turns={} compactions={}", summary.removedTurns, summary.compactionCount);
    // If the summary can't be expanded, it is shown in its stored form rather than left out.
    block(compaction::expandSummary(summary.summary).value_or(summary.summary));
  }

  // Moves the text out, so it has to be the last call on a Writer.
  std::string take() { return std::move(out_); }

 private:
  static std::string_view outcome(bool failed) { return failed ? "failure" : "success"; }

  std::string out_;
};

}  // namespace

std::string transcriptText(const Transcript& transcript) {
  Writer out;
  out.line("[session] {}", sanitized(transcript.id));
  if (!transcript.address.empty()) out.line("address: {}", sanitized(transcript.address));
  out.line("created_at_ms: {}", transcript.createdMs).line("updated_at_ms: {}", transcript.updatedMs);
  out.line("language: {}", sanitized(transcript.language)).line("history_len: {}", transcript.frames.size());
  if (transcript.tail) out.line("first_turn: {}", transcript.first() + 1);
  if (transcript.frames.empty()) out.line("").line("(no history yet)");
  for (std::size_t i = transcript.first(); i < transcript.frames.size(); ++i) {
    // Numbers count from 1 over the whole history, not over the part shown: if first() is 7, the
    // output starts with "[turn 8]", matching the first_turn line above.
    out.line("").line("[turn {}]", i + 1);
    std::visit(out, transcript.frames[i]);
  }
  return out.take();
}

}  // namespace tarv::session_cli
