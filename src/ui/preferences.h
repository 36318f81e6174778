// What the user has set in the desktop: a JSON value for each key.
#pragma once

#include "engine/base/json/json.h"
#include "native/std.h"

namespace tarv {

// db::preferences() has those of the user; tests have some in memory.
class Preferences {
 public:
  virtual ~Preferences() = default;
  virtual std::optional<json::Value> get(std::string_view key) const = 0;
  virtual Result<> set(std::string_view key, json::Value value) = 0;

  // `otherwise` stands for a value that is missing or of another kind.
  bool flag(std::string_view key, bool otherwise) const {
    const auto value = get(key);
    return value ? value->boolean().value_or(otherwise) : otherwise;
  }
  std::optional<std::string> text(std::string_view key) const {
    const auto value = get(key);
    const std::string* found = value ? value->string() : nullptr;
    return found ? std::optional(*found) : std::nullopt;
  }
};

}  // namespace tarv
