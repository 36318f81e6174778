/*
 * Reads from a shell answer how many mistakes a refused request had, for two error codes with
 * lists of their own. Text that isn't such an answer gives nothing.
 */
#include "engine/agent/shell_answers.h"

#include "engine/base/json.h"

namespace tarv::shellAnswers {

std::optional<std::size_t> countRequestProblems(std::string_view answer) {
  // Both codes start this way, so an answer without this text can be passed over before the costly
  // parse.
  if (!answer.contains("\"invalid_")) return std::nullopt;  // most answers, and long ones
  const auto body = json::parse(answer);
  const json::Value* error = body ? body->find("error") : nullptr;
  const std::string* code = error ? json::stringMember(*error, "code") : nullptr;
  if (!code) return std::nullopt;
  const auto list = [&](std::string_view name) {
    const json::Value* value = error->find(name);
    return value ? value->array() : nullptr;
  };
  if (*code == "invalid_action_fields") {
    // Needs an action as well. An empty list here counts as 0, whereas an empty problems list
    // below gives nothing; two problems give 2.
    const json::Array* fields = json::stringMember(*error, "action") ? list("invalid_fields") : nullptr;
    return fields ? std::optional(fields->size()) : std::nullopt;
  }
  const json::Value* executed = error->find("executed");
  const json::Array* problems = list("problems");
  if (*code != "invalid_shell_request" || !executed || executed->boolean() != false || !problems ||
      problems->empty() ||
      !std::ranges::all_of(*problems, [](const json::Value& one) { return one.string(); }))
    return std::nullopt;
  return problems->size();
}

}  // namespace tarv::shellAnswers
