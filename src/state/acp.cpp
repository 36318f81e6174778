/*
 * Copies the engine's JSON messages into plain records and never reports an error: a missing or
 * mistyped member becomes an empty string, an absent optional or an empty list. The small helpers
 * at the top absorb those cases, so the readers below loop and copy without checks of their own.
 * Config options take the longest path, from option to choices, perhaps through a group, to the
 * efforts of each choice. Nothing is kept between calls.
 */
#include "src/state/acp.h"

namespace tarv::app {

namespace {

// The fallback stands in only for a member that is no string; one that is present but empty is
// returned empty.
std::string text_or(const json::Value& object, std::string_view key, std::string_view otherwise = {}) {
  const std::string* text = json::stringMember(object, key);
  return text ? *text : std::string(otherwise);
}

// Hands out a reference to one shared empty array when there is nothing to loop over, so callers
// can pass the result of `find` straight in. Otherwise the reference points into `value` and lives
// no longer than it.
const json::Array& elements(const json::Value* value) {
  static const json::Array none;
  const json::Array* array = value ? value->array() : nullptr;
  return array ? *array : none;
}

// Once a key is not found, `found` stays null and the remaining keys are skipped.
const json::Value* at(const json::Value& value, std::initializer_list<std::string_view> keys) {
  const json::Value* found = &value;
  for (const std::string_view key : keys) {
    if (found) found = found->find(key);
  }
  return found;
}

// No array gives nullopt, while an array without usable entries gives an empty list: the first
// means unknown, the second means none. An effort needs both its value and its name to count.
std::optional<std::vector<EffortChoice>> config_option_efforts(const json::Value& entry) {
  const json::Value* efforts = at(entry, {"_meta", "tarv", "efforts"});
  if (!efforts || !efforts->array()) return std::nullopt;
  std::vector<EffortChoice> out;
  for (const json::Value& effort : *efforts->array()) {
    const std::string* value = json::stringMember(effort, "value");
    const std::string* name = json::stringMember(effort, "name");
    if (value && name) out.push_back({*value, *name});
  }
  return out;
}

// A choice without a name shows its value: {"value":"high"} is named "high". The name is read
// before `value` is moved away.
ConfigChoice read_choice(const json::Value& entry, std::optional<std::string> group) {
  std::string value = text_or(entry, "value");
  std::string name = text_or(entry, "name", value);
  return {std::move(value), std::move(name), std::move(group), config_option_efforts(entry)};
}

// The first key that holds a string wins, even an empty one. Nullopt is kept apart from "", which
// matters for a group and for a diff's old text.
std::optional<std::string> label_of(const json::Value& entry, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys) {
    if (const std::string* text = json::stringMember(entry, key)) return *text;
  }
  return std::nullopt;
}

}  // namespace

// Compares the exact value, letter case included. The pointer leads into `choices` and is good
// only until that vector changes.
const ConfigChoice* ConfigOption::choice(std::string_view value) const {
  const auto found = std::ranges::find(choices, value, &ConfigChoice::value);
  return found == choices.end() ? nullptr : &*found;
}

// Choices arrive flat or in groups, and both end up in one flat list in the order sent.
// {"name":"Fast","options":[{"value":"a"},{"value":"b"}]} becomes the choices a and b, each with
// the group "Fast".
ConfigOption parse_config_option(const json::Value& value) {
  ConfigOption option{text_or(value, "id"),
                      text_or(value, "name"),
                      text_or(value, "category"),
                      text_or(value, "currentValue"),
                      {}};
  for (const json::Value& entry : elements(value.find("options"))) {
    const json::Value* inner = entry.find("options");
    // Without an inner array the entry is itself a choice and may name its group. An inner array
    // that is empty adds nothing.
    if (!inner || !inner->array()) {
      option.choices.push_back(read_choice(entry, label_of(entry, {"group"})));
      continue;
    }
    for (const json::Value& member : *inner->array())
      option.choices.push_back(read_choice(member, label_of(entry, {"name", "group"})));
  }
  return option;
}

std::vector<ConfigOption> parse_config_options(const json::Value* array) {
  std::vector<ConfigOption> out;
  for (const json::Value& value : elements(array)) out.push_back(parse_config_option(value));
  return out;
}

// The first option of the category wins. The pointer leads into `options`, so adding or removing
// options may invalidate it.
ConfigOption* option_of(std::vector<ConfigOption>& options, std::string_view category) {
  const auto found = std::ranges::find(options, category, &ConfigOption::category);
  return found == options.end() ? nullptr : &*found;
}
const ConfigOption* option_of(const std::vector<ConfigOption>& options, std::string_view category) {
  const auto found = std::ranges::find(options, category, &ConfigOption::category);
  return found == options.end() ? nullptr : &*found;
}

std::vector<AvailableCommand> read_available_commands(const json::Value* array) {
  std::vector<AvailableCommand> out;
  for (const json::Value& value : elements(array))
    out.push_back({text_or(value, "name"), text_or(value, "description")});
  return out;
}

std::vector<PlanEntry> read_plan_entries(const json::Value* array) {
  std::vector<PlanEntry> out;
  for (const json::Value& value : elements(array))
    out.push_back({text_or(value, "content"), text_or(value, "status", "pending")});
  return out;
}

// Filters after the shared reader, so a missing status still becomes "pending" here.
std::vector<PlanEntry> read_checklist_items(const json::Value* array) {
  std::vector<PlanEntry> out = read_plan_entries(array);
  std::erase_if(out, [](const PlanEntry& entry) { return entry.content.empty(); });
  return out;
}

std::vector<PermissionOption> read_permission_options(const json::Value* array) {
  std::vector<PermissionOption> out;
  for (const json::Value& value : elements(array))
    out.push_back({text_or(value, "optionId"), text_or(value, "name"), text_or(value, "kind")});
  return out;
}

// A "text" member is taken whatever the block's type. Failing that, a resource link gives its
// address and other blocks give nothing.
std::string content_block_text(const json::Value* block) {
  if (!block) return {};
  if (const std::string* text = json::stringMember(*block, "text")) return *text;
  return json::textMember(*block, "type") == "resource_link" ? text_or(*block, "uri") : std::string();
}

// Each item wraps its block in a "content" member of its own. The texts are joined with no
// separator, and items of other types, such as diffs, are passed over.
std::string tool_call_content_text(const json::Value* content) {
  std::string out;
  for (const json::Value& item : elements(content)) {
    if (json::textMember(item, "type") == "content") out += content_block_text(item.find("content"));
  }
  return out;
}

std::vector<ToolCallDiff> tool_call_diffs(const json::Value* content) {
  std::vector<ToolCallDiff> out;
  for (const json::Value& item : elements(content)) {
    if (json::textMember(item, "type") != "diff") continue;
    // `label_of` keeps a missing old text absent, where `text_or` would make a new file look like
    // one that was empty before.
    out.push_back({text_or(item, "path"), label_of(item, {"oldText"}), text_or(item, "newText")});
  }
  return out;
}

// Items without a path are dropped, so positions in the result need not match those in the array.
std::vector<std::string> read_location_paths(const json::Value* array) {
  std::vector<std::string> out;
  for (const json::Value& item : elements(array)) {
    if (const std::string* path = json::stringMember(item, "path")) out.push_back(*path);
  }
  return out;
}

std::vector<std::string> read_string_list(const json::Value* array) {
  std::vector<std::string> out;
  for (const json::Value& item : elements(array)) {
    if (const std::string* text = item.string()) out.push_back(*text);
  }
  return out;
}

}  // namespace tarv::app
