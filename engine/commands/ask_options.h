// What `tarv ask` is asked: its flags, and the prompt from the arguments or from standard input.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "engine/commands/command.h"
#include "engine/config/settings/settings_object.h"
#include "engine/sessions/open.h"

namespace tarv {

enum class AskFormat : std::uint8_t { text, json, events };

struct AskOptions {
  std::string prompt;
  bool promptMended = false;  // it held bytes that are no text
  std::optional<sessions::ResumeTarget> resume;
  AgentRunFlags run;
  std::vector<std::string> images;  // paths as given
  std::optional<std::string> system;
  std::optional<std::uint64_t> commandLimitMs;        // of each shell command
  Settings settings;                                  // for this run only
  std::vector<ToolPlacementArgument> toolPlacements;  // likewise
  AskFormat format = AskFormat::text;
  bool promptPermissions = false;
  bool quiet = false;
  bool noSave = false;
  bool noColor = false;
  bool rawAnswer = false;  // Markdown as the model wrote it, also at a terminal
};

namespace ask {

struct Mistake {
  Error code = Error::InvalidAskArgs;
  std::string message;
  int status = commands::usageError;
};

// Reads standard input when the arguments hold no prompt.
std::expected<AskOptions, Mistake> parseOptions(const CommandCall& call);

// In which form the command line wants its answer, whatever else is wrong with it.
AskFormat requestedFormat(const CommandCall& call);

}  // namespace ask
}  // namespace tarv
