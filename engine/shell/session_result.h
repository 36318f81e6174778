// What a call of the shell tool tells the model: how its command stands, and what it wrote since the last
// answer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/base/system/process.h"
#include "engine/conversation/tool_result.h"

namespace tarv::shell {

struct SessionResult {
  // notStarted: there was no process to be had, and nothing ran.
  enum class State : std::uint8_t { running, completed, stopped, lost, notStarted };

  std::string id;
  std::string command;
  std::string folder;
  State state = State::running;
  std::optional<process::ExitStatus> end;  // as far as it is known
  std::string output;                      // since the last result
  std::uint64_t standardOutputBytes = 0;   // in all
  std::uint64_t standardErrorBytes = 0;
  std::optional<std::uint64_t> durationMs;
  std::uint64_t runningMs = 0;        // while it runs
  std::uint64_t quietMs = 0;          // likewise: since its last output
  std::string error;                  // name of what ended it, if not the command itself
  std::optional<OutputHandle> saved;  // the whole output, where the model did not see all of it
  std::string notice;                 // told once
  bool quiet = false;                 // so long without output that the model should look after it
  bool addressable = false;           // the model knows the id
  bool truncated = false;             // some of the output was never shown
  bool incomplete = false;            // some was lost
  bool startupEnds = false;           // the user's startup files keep commands from running

  bool running() const { return state == State::running; }
  bool isError() const;

  std::string text;  // all this for the model, as JSON
};

struct ResultText {
  std::string json;
  bool cut = false;      // some of the output is missing in it
  bool escaped = false;  // the output was no text and looks different
};
// The answer in at most `limit` bytes, the middle of the output left out if need be.
ResultText resultText(const SessionResult& result, std::size_t limit);

// Adds a member to a finished answer.
void addMember(std::string& json, std::string_view name, std::string_view text);

}  // namespace tarv::shell
