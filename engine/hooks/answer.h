// What one hook says to its event, by exit code, standard output and standard error.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/hooks/event.h"

namespace tarv::hooks {

enum class Decision : std::uint8_t { none, allow, ask, deny };

// Nothing stands for what the hook has not spoken of.
struct Answer {
  Decision decision = Decision::none;
  std::optional<std::string> reason;
  std::optional<std::string> input;    // in place of the tool's arguments, or of the prompt
  std::optional<std::string> context;  // for the model
  std::optional<std::string> goOn;     // the agent shall not stop yet: what it is told
  std::optional<std::string> stop;     // the turn shall end: why
  std::optional<std::string> output;   // in place of the tool's result
  std::optional<std::string> message;  // for the user
  bool retry = false;                  // the model may try a refused call once more
};

struct Failure {
  enum class Kind : std::uint8_t {
    notStarted,
    timedOut,
    cancelled,
    exitCode,
    signal,
    unreadable,
    tooMuchOutput,
  };
  Kind kind{};
  std::string detail = {};
  std::uint32_t number = 0;  // the exit code or the signal
};
// "timed out", "exited with code 3: no such host"
std::string failureText(const Failure& failure);
std::string_view failureWord(Failure::Kind kind);  // for traces

using Reply = std::variant<Answer, Failure>;

// How a hook's process ended by itself.
struct Finished {
  std::uint32_t exitCode = 0;
  std::string output;
  std::string errorOutput;
};
// With `blockOnFailure` any exit code but 0 and 2 is a failure, whatever was written.
Reply readReply(HookEvent event, const Finished& run, bool blockOnFailure);

// The first so many characters. A byte that is no text counts as one.
std::string_view firstCharacters(std::string_view text, std::size_t most);

}  // namespace tarv::hooks
