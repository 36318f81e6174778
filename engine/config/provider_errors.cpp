/*
 * Finds where a settings object breaks a rule by parsing its `providers` a second time, with a
 * path that a failed read leaves pointing at the fault.
 */
#include "engine/config/provider_errors.h"

#include <fmt/format.h>

#include "engine/config/field_errors.h"
#include "engine/config/provider_definition.h"

namespace tarv::providers {

std::optional<std::string> describeRefusal(const json::Value& settings, Error error) {
  const auto rule = configFieldErrorText(error);
  const json::Value* value = settings.find("providers");
  if (!rule || !value) return {};
  ConfigPath path;
  const auto set = parseObject(*value, nullptr, path);
  // If parsing now stops at a different error, the path belongs to that one.
  if (set || set.error() != error) return {};
  return fmt::format("providers{}{}: {}", path.text().empty() ? "" : ".", path.text(), *rule);
}

}  // namespace tarv::providers
