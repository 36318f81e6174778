/*
 * Holds the table of slash commands and finds the entry that a text names. parseSlashCommand
 * returns that entry with the arguments trimmed but not yet split into words; the entry's kind,
 * target and defaults then decide what is run or shown. "/compact" and "/rename" aren't in the
 * table and are handled apart from it.
 */
#include "engine/acp/options/slash_table.h"

#include <algorithm>
#include <array>

#include "engine/base/text/text.h"

namespace tarv::acp {
namespace {

using enum SlashCommand::Kind;

// The order here is the order in the help text and in the announcement. `name` is what users type,
// `target` the engine command or the picker's id, so they may differ: "/settings" runs "config",
// and "/usage" and "/cost" both run "usage". Names must be unique, as the search stops at the
// first match. An engine entry without `defaults`, such as "/workspace", runs its target alone
// when no arguments are given.
constexpr SlashCommand table[] = {
    {"help", "List the slash commands", help},
    {"status", "Show runtime configuration and the session ID", engine, "status"},
    {"usage", "Show your provider's usage and spend", engine, "usage"},
    {"cost", "Show your provider's usage and spend", engine, "usage"},
    {"credits", "Show gateway credits balance", engine, "credits"},
    {.name = "doctor",
     .description = "Check the install, config, sessions and skills",
     .kind = engine,
     .target = "doctor",
     .defaults = "install config sessions skills",
     .hint = "[install|config|auth|mcp|sessions|git|skills|themes|--all]"},
    {"version", "Show the tarv version", engine, "--version"},
    {"model", "Show the current model and the models you can choose", option, "model"},
    {"effort", "Show the reasoning effort for the current model", option, "effort"},
    {"fast", "Show whether Fast mode is on", option, "fast"},
    {"ultrafast", "Show whether Ultrafast mode is on", option, "ultrafast"},
    {"provider", "Show the model provider and the providers you can choose", option, "provider"},
    {.name = "permissions",
     .description = "Show what tarv is allowed to do",
     .kind = option,
     .target = "mode",
     .also = "permissions"},
    {.name = "mcp",
     .description = "Manage MCP servers and their logins",
     .kind = engine,
     .target = "mcp",
     .defaults = "list",
     .hint = "[list|show|add|remove|login|logout|approve|reject]"},
    {.name = "hook",
     .description = "List, trust, and test hooks",
     .kind = engine,
     .target = "hook",
     .defaults = "list",
     .hint = "[list|show|trust|untrust|enable|disable|test|log]"},
    {.name = "mods",
     .description = "Install and manage mods",
     .kind = engine,
     .target = "mod",
     .defaults = "list",
     .hint = "[list|show|add|update|enable|disable|remove]"},
    {"skills", "List the skills this session can use", skills},
    {.name = "workspace",
     .description = "Manage additional workspace directories",
     .kind = engine,
     .target = "workspace",
     .hint = "[list|add PATH|remove PATH|clear]"},
    {"sessions", "List saved sessions in this workspace", engine, "sessions"},
    {"models", "List the models of every connected provider", engine, "models"},
    {.name = "settings",
     .description = "Show settings, or change one with set KEY VALUE",
     .kind = engine,
     .target = "config",
     .hint = "[set KEY VALUE]"},
};

}  // namespace

// The table lasts as long as the program, so the span and pointers to its entries stay valid.
std::span<const SlashCommand> slashCommands() {
  return table;
}

std::optional<SlashCall> parseSlashCommand(std::string_view text) {
  text = text::trim(text);
  if (!text.starts_with('/')) return {};
  text.remove_prefix(1);
  // Without a blank the search gives npos, and the name is all that is left. "/doctor git" gives
  // the name "doctor" and the arguments "git"; a lone "/" gives an empty name, which no entry has.
  const std::string_view name = text.substr(0, text.find_first_of(text::blanks));
  // The whole name must match, case included: neither "/Help" nor "/stat" is found.
  const auto command = std::ranges::find(table, name, &SlashCommand::name);
  if (command == std::end(table)) return {};
  return SlashCall{command, text::trim(text.substr(name.size()))};
}

}  // namespace tarv::acp
