// Reads a call's arguments and words every mistake so that the model can put it right.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/tool_def.h"

namespace tarv::tools {

// The first mistake counts: later reads answer defaults, and answer() says what was wrong.
//   Arguments arguments("read_file", text);
//   request->path = arguments.text("path");
//   return arguments.answer(std::move(request));
class Arguments {
 public:
  Arguments(std::string_view tool, std::string_view text);

  // For fields that these readers don't know.
  const json::Value& object() const { return object_; }
  const json::Value* find(std::string_view name) const { return object_.find(name); }

  std::string text(std::string_view name) { return textOf(object_, name); }
  // Null counts as absent.
  std::optional<std::string> optionalText(std::string_view name);
  // One of the words; its index, 0 when absent or null.
  std::size_t word(std::string_view name, std::initializer_list<std::string_view> words);
  // Null is a mistake unless it may stand for "absent".
  bool flag(std::string_view name, bool nullIsAbsent = false) { return flagOf(object_, name, nullIsAbsent); }
  std::optional<std::uint64_t> integer(std::string_view name, std::int64_t minimum);
  // The same where null counts as absent, and a number that is too small is told from what is no integer.
  std::optional<std::uint64_t> count(std::string_view name, std::int64_t minimum);

  // The same of an object within the arguments.
  std::string textOf(const json::Value& object, std::string_view name);
  bool flagOf(const json::Value& object, std::string_view name, bool nullIsAbsent = false);

  // "{tool} {mistake}"
  void refuse(std::string_view mistake);
  // `field "path" must be a string`
  void refuseField(std::string_view name, std::string_view rule);
  bool refused() const { return !mistake_.empty(); }

  ParsedCall answer(std::unique_ptr<ToolRequest> request);

 private:
  std::string_view tool_;
  std::string mistake_;
  json::Value object_;
};

}  // namespace tarv::tools
