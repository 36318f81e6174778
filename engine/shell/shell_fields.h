// The fields of a shell call: which action takes which, and how each is read.
#pragma once

#include <array>

#include "engine/shell/shell_request.h"

namespace tarv::shell {

enum class FieldType : std::uint8_t { action, text, profile, shell, boolean, yield, timeout };

struct Field {
  std::string_view name;
  FieldType type = FieldType::text;
  unsigned actions = 0;  // bit N: ShellAction N takes it
};

// In the order of a corrected call.
inline constexpr std::array<Field, 12> fields{{
    {"action", FieldType::action, 0b111},
    {"command", FieldType::text, 0b001},
    {"cwd", FieldType::text, 0b001},
    {"profile", FieldType::profile, 0b001},
    {"shell", FieldType::shell, 0b001},
    {"tty", FieldType::boolean, 0b001},
    {"yield_time_ms", FieldType::yield, 0b011},
    {"timeout_ms", FieldType::timeout, 0b001},
    {"reload", FieldType::boolean, 0b001},
    {"session_id", FieldType::text, 0b110},
    {"chars", FieldType::text, 0b010},
    {"force", FieldType::boolean, 0b100},
}};
const Field* findField(std::string_view name);
inline bool takes(ShellAction action, const Field& field) {
  return field.actions >> static_cast<unsigned>(action) & 1;
}

inline constexpr std::array<std::string_view, 3> actionWords{"run", "interact", "stop"};
std::optional<ShellAction> readAction(const json::Value* value);
inline std::string_view requiredField(ShellAction action) {
  return action == ShellAction::run ? "command" : "session_id";
}

std::optional<CommandProfile> readProfile(const json::Value& value);
std::optional<ShellSpec> readShell(const json::Value& value);
// Also a whole number written as 5e3 or as a text.
std::optional<std::uint64_t> readNumber(const json::Value& value, std::uint64_t maximum);

// Null, or a text that says so.
bool standsForNull(const json::Value& value);
// "", false or 0, as models fill in what they don't mean.
bool isBlank(const json::Value& value);
void dropNulls(json::Value& arguments);
// Fields that mean nothing for the action: blank ones, and a shell that would run anyway.
void dropBlanks(json::Value& arguments, ShellAction action);

// The names that the action does not take, sorted.
std::vector<std::string> refusedFields(const json::Value& arguments, ShellAction action);

// Fills in everything but the action's own defaults; false when a field is unknown or of the wrong type.
bool readFields(const json::Value& arguments, ShellRequest& request);

}  // namespace tarv::shell
