// What running a tool gives: the executor's answer, then what the turn makes of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/conversation/tool_result.h"
#include "engine/conversation/usage.h"

namespace tarv {

struct ToolOutput {
  std::string text;  // for the model
  bool failed = false;
  std::vector<ToolImage> images;

  // Commands only.
  std::string commandRecord;  // JSON text: {"kind":"command",…}
  std::optional<ProcessOutcome> process;
  std::optional<TerminalOutcome> terminal;
  std::optional<OutputHandle> replay;

  static ToolOutput success(std::string text) { return {.text = std::move(text)}; }
  static ToolOutput failure(std::string text) { return {.text = std::move(text), .failed = true}; }
};

// A dispatched call's outcome, with what the turn has to do after it.
struct ToolRunResult {
  ToolOutput output;
  std::string displayText;  // for the user; empty: the output's text
  Shared<FilePresentation> file;
  std::vector<std::string> notices;  // lines for the user
  std::string modelNote;             // a message of its own for the model, after the results
  TokenUsage usage;                  // of the model calls that the tool made
  bool toolsChanged = false;         // read the tool list again before the next call
  bool skillContent = false;         // the output is a skill's complete text
  bool ran = true;                   // false: refused or answered without running
  bool wholeFileRead = false;        // the model has seen all of the file
};

// The result as the model gets it, cut to its limit.
struct ModelFacingResult {
  std::string text;
  std::string handle;   // under which the whole text was saved; may be empty
  std::string preview;  // at most 4096 bytes, kept with the record of a saved text
  std::uint64_t originalBytes = 0;
  std::uint64_t storedBytes = 0;
  bool cut = false;
  std::string displayText;     // for the user; empty: the same text
  std::string questionAnswer;  // of ask_user_question
};

}  // namespace tarv
