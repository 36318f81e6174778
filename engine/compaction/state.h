// What a compaction knows of the turns that it removed. It travels in the summary that stands for them,
// behind a marker line.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/frame.h"

namespace tarv::compaction {

struct NoteEntry {
  std::string id;  // the kind (R rule, F fact, D decision, S status, O open point) and a number: "R3"
  std::string text;

  bool operator==(const NoteEntry&) const = default;
};

struct UsedCapability {
  bool mcp = false;  // an MCP tool; else a skill
  std::string name;
  std::uint64_t calls = 1;
  std::uint64_t firstTool = 0;  // numbers of tool calls count from 1; 0: none known
  std::uint64_t lastTool = 0;

  bool operator==(const UsedCapability&) const = default;
};

struct ToolLine {
  std::uint64_t number = 0;
  std::string line;  // what the call was
  std::string why;   // what it showed

  bool operator==(const ToolLine&) const = default;
};

struct SavedTurn {
  std::uint64_t number = 0;
  std::vector<std::string> users;  // word for word; the later ones came while the assistant worked
  std::string work;                // what the assistant did in between
  std::string final;               // its reply, word for word
  std::uint64_t firstTool = 0;
  std::uint64_t lastTool = 0;
  std::vector<ToolLine> tools;

  bool operator==(const SavedTurn&) const = default;
};

// The turn that ran when the compaction was made.
struct OpenTurn {
  std::vector<std::string> users;  // added while the assistant worked
  std::string work;
  std::string text;  // a notice before the turn's body when a later compaction continues it
  std::uint64_t lastPart = 0;
  std::uint64_t firstTool = 0;
  std::uint64_t lastTool = 0;
  std::vector<ToolLine> tools;

  bool operator==(const OpenTurn&) const = default;
};

// A summary that the provider made itself.
struct ProviderBlock {
  std::string provider;
  std::string model;
  std::string text;
  std::string partsJson;
  std::uint64_t keptTurns = 0;  // so many turns after the summary stay bound to it
  std::vector<std::string> runtimeContext;
  std::optional<std::string> reasoningAnchor;

  bool operator==(const ProviderBlock&) const = default;
};

struct State {
  std::vector<NoteEntry> entries;
  std::vector<UsedCapability> used;
  std::string earlier;  // summary of the compactions before
  std::vector<SavedTurn> turns;
  std::optional<OpenTurn> open;
  std::uint64_t turnCount = 0;  // highest numbers saved word for word
  std::uint64_t toolCount = 0;
  std::uint64_t ledgerCount = 0;
  std::array<std::uint64_t, 5> highest{};  // note numbers given so far, of R, F, D, S, O
  bool saved = true;
  std::optional<ProviderBlock> provider;
  std::vector<std::string> runtimeContext;
  std::optional<ToolboxMenu> toolboxMenu;

  bool operator==(const State&) const = default;
};

// The marker line and the state as JSON.
std::string writeState(const State& state);
// Nothing when the text has no marker or what follows it can't be read.
std::optional<State> parseState(std::string_view text);

// Whether a frame's summary starts the history anew: a compaction's or that of a cleared history.
bool isHandOff(const ConversationFrame& frame);
bool hasMarker(std::string_view text);

}  // namespace tarv::compaction
