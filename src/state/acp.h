// What the engine's messages hold, read into records. Every reader takes any JSON: what is missing or of
// another kind stays empty.
#pragma once

#include "engine/base/json/json.h"
#include "native/std.h"

namespace tarv::app {

struct EffortChoice {
  std::string value, name;
  bool operator==(const EffortChoice&) const = default;
};
struct ConfigChoice {
  std::string value, name;
  std::optional<std::string> group;
  std::optional<std::vector<EffortChoice>> efforts;  // absent: nothing is known of them
  bool operator==(const ConfigChoice&) const = default;
};
// A setting of a session: its model, mode, thinking level ...
struct ConfigOption {
  std::string id, name, category, current_value;
  std::vector<ConfigChoice> choices;
  const ConfigChoice* choice(std::string_view value) const;
  bool operator==(const ConfigOption&) const = default;
};
ConfigOption parse_config_option(const json::Value& value);
std::vector<ConfigOption> parse_config_options(const json::Value* array);
// Null when no option has the category.
ConfigOption* option_of(std::vector<ConfigOption>& options, std::string_view category);
const ConfigOption* option_of(const std::vector<ConfigOption>& options, std::string_view category);

struct AvailableCommand {
  std::string name, description;
};
std::vector<AvailableCommand> read_available_commands(const json::Value* array);

struct PlanEntry {
  std::string content, status;
  bool operator==(const PlanEntry&) const = default;
};
std::vector<PlanEntry> read_plan_entries(const json::Value* array);
// Of the tool "todo": items without a text are left out.
std::vector<PlanEntry> read_checklist_items(const json::Value* array);

struct PermissionOption {
  std::string id, name, kind;
};
std::vector<PermissionOption> read_permission_options(const json::Value* array);

struct ToolCallDiff {
  std::string path;
  std::optional<std::string> old_text;  // absent: the file is new
  std::string new_text;
};
std::string content_block_text(const json::Value* block);
std::string tool_call_content_text(const json::Value* content);
std::vector<ToolCallDiff> tool_call_diffs(const json::Value* content);
std::vector<std::string> read_location_paths(const json::Value* array);
std::vector<std::string> read_string_list(const json::Value* array);

}  // namespace tarv::app
