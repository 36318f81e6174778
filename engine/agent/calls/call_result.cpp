#include "engine/agent/calls/call_result.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/result_text.h"
#include "engine/sessions/saved_result.h"

namespace tarv::toolCalls {
namespace {

constexpr std::size_t noisyCap = 16384;    // of outputs that are long by nature
constexpr std::size_t keptPreview = 4096;  // in the session's log

// Images are read again by a name of their own; the text begins with it.
std::string saveImages(ToolResult& result, TurnRecorder& recorder) {
  if (result.images.empty() || !recorder.savesResults()) return {};
  auto saved = recorder.saveResult(sessions::imageBlocks(result.images));
  if (!saved) {
    log::trace("tool", "event=images_not_saved error={}", errorName(saved.error()));
    return {};
  }
  result.imageHandle = "image-" + *saved;
  return fmt::format("Saved images: {}. Use read_tool_result with this handle to load them again.\n",
                     result.imageHandle);
}

// Cuts an output to `cap` bytes, less for some tools. What is cut is saved before, where `save` can do it,
// and the model told how to read the rest. `tool` as the model calls it.
ModelFacingResult prepareModelFacing(std::string_view tool, std::string output, std::size_t cap,
                                     TurnRecorder& recorder) {
  ModelFacingResult result{.originalBytes = output.size()};
  std::string text = toolResults::textOrBinaryNote(std::move(output));
  const bool longByNature = tool == "shell" || (tool.starts_with("mcp_") && recorder.savesResults());
  const std::size_t most = longByNature ? std::min(cap, noisyCap) : cap;
  result.storedBytes = text.size();
  if (text.size() <= most) {
    result.text = std::move(text);
    return result;
  }

  result.cut = true;
  const auto saved = recorder.savesResults() ? recorder.saveResult(text) : fail(Error::BlobStoreClosed);
  if (saved) {
    result.handle = *saved;
    result.preview = toolResults::clipMiddle(text, keptPreview);
  } else if (recorder.savesResults()) {
    log::trace("tool", "event=result_not_saved error={}", errorName(saved.error()));
  }
  if (tool == "read_tool_result")  // a preview of a preview would lead nowhere
    result.text = toolResults::capModelFacingResult(tool, std::move(text), most).text;
  else if (saved)
    result.text = toolResults::savedPreview(result.handle, text, most);
  else
    result.text = toolResults::truncateMiddle(tool, std::move(text), most).text;
  if (!saved) result.storedBytes = result.text.size();
  return result;
}

}  // namespace

ToolResult finish(const ToolCall& call, CallOutcome& outcome, std::size_t cap, TurnRecorder& recorder) {
  ToolRunResult& run = outcome.run;
  ToolResult result{.callId = call.id,
                    .toolName = call.name,
                    .failed = run.output.failed,
                    .providerNative = call.providerExecuted,
                    .createdAtMs = clock::nowMs(),
                    .images = std::move(run.output.images),
                    .file = run.file,
                    .replay = run.output.replay,
                    .process = run.output.process,
                    .terminal = run.output.terminal};
  const std::string note = saveImages(result, recorder);
  const std::size_t room = cap > note.size() ? cap - note.size() : 0;
  ModelFacingResult text = prepareModelFacing(call.name, std::move(run.output.text), room, recorder);
  result.output = note + text.text;
  result.truncated = text.cut;
  result.outputHandle = std::move(text.handle);
  result.outputBytes = text.originalBytes;
  result.storedBytes = text.cut ? text.storedBytes : result.output.size();
  if (!text.preview.empty()) result.preview = std::move(text.preview);
  if (!text.cut && !run.displayText.empty()) {
    std::string shown = toolResults::textOrBinaryNote(run.displayText);
    if (shown != result.output) result.displayOutput = std::move(shown);
  }
  return result;
}

}  // namespace tarv::toolCalls
