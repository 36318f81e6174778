// The slash commands: one table for the client's list of them, for /help and for running them.
#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace tarv::acp {

struct SlashCommand {
  enum class Kind : std::uint8_t {
    help,
    engine,  // a command of `tarv`
    option,  // shows one of the session's pickers
    skills,
  };

  std::string_view name;
  std::string_view description;
  Kind kind;
  std::string_view target = {};    // the command of tarv, or the option's id
  std::string_view defaults = {};  // its arguments when the user gives none, with blanks between them
  std::string_view hint = {};      // what it takes, for the client
  std::string_view also = {};      // a command of tarv that is run afterwards
};

std::span<const SlashCommand> slashCommands();

// Before the table: they have work of their own to do in the session.
inline constexpr SlashCommand compactCommand{"compact", "Summarize context into a fresh window", {}};
inline constexpr SlashCommand renameCommand{
    "rename", "Rename the session, or name it again from recent messages", {}};

struct SlashCall {
  const SlashCommand* command;
  std::string_view arguments;  // without blanks around them
};
// Nothing for any text that is not a command of the table.
std::optional<SlashCall> parseSlashCommand(std::string_view text);

}  // namespace tarv::acp
