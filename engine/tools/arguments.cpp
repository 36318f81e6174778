#include "engine/tools/arguments.h"

#include <fmt/format.h>

#include "engine/conversation/tool_arguments.h"

namespace tarv::tools {

Arguments::Arguments(std::string_view tool, std::string_view text) : tool_(tool) {
  auto parsed = conversation::parseUniqueJson(text);
  if (!parsed) {
    refuse("arguments must be valid JSON");
  } else if (!parsed->object()) {
    refuse("arguments must be an object");
  } else {
    auto inner = parsed->find("request") ? conversation::unwrapRequestArgs(*parsed) : std::nullopt;
    object_ = inner ? std::move(*inner) : std::move(*parsed);
  }
}

std::string Arguments::textOf(const json::Value& object, std::string_view name) {
  const json::Value* value = object.find(name);
  if (!value) {
    refuse(fmt::format("requires string field \"{}\"", name));
  } else if (const std::string* text = value->string()) {
    return *text;
  } else {
    refuseField(name, "must be a string");
  }
  return {};
}

std::optional<std::string> Arguments::optionalText(std::string_view name) {
  const json::Value* value = find(name);
  if (!value || value->isNull()) return std::nullopt;
  return text(name);
}

std::size_t Arguments::word(std::string_view name, std::initializer_list<std::string_view> words) {
  auto given = optionalText(name);
  if (!given || refused()) return 0;
  auto found = std::ranges::find(words, *given);
  if (found != words.end()) return static_cast<std::size_t>(found - words.begin());
  refuseField(name, fmt::format("must be one of {}", fmt::join(words, ", ")));
  return 0;
}

bool Arguments::flagOf(const json::Value& object, std::string_view name, bool nullIsAbsent) {
  const json::Value* value = object.find(name);
  if (!value || (nullIsAbsent && value->isNull())) return false;
  if (auto flag = value->boolean()) return *flag;
  refuseField(name, "must be a boolean");
  return false;
}

std::optional<std::uint64_t> Arguments::integer(std::string_view name, std::int64_t minimum) {
  const json::Value* value = find(name);
  if (!value) return std::nullopt;
  auto number = value->integer();
  if (number && *number >= minimum) return static_cast<std::uint64_t>(*number);
  refuseField(name, minimum > 0 ? "must be a positive integer" : "must be a non-negative integer");
  return std::nullopt;
}

std::optional<std::uint64_t> Arguments::count(std::string_view name, std::int64_t minimum) {
  const json::Value* value = find(name);
  if (!value || value->isNull()) return std::nullopt;
  const auto number = value->integer();
  if (number && *number >= minimum) return static_cast<std::uint64_t>(*number);
  refuseField(name, !number        ? "must be an integer"
                    : minimum == 0 ? "must not be negative"
                                   : fmt::format("must be at least {}", minimum));
  return std::nullopt;
}

void Arguments::refuse(std::string_view mistake) {
  if (mistake_.empty()) mistake_ = fmt::format("{} {}", tool_, mistake);
}

void Arguments::refuseField(std::string_view name, std::string_view rule) {
  refuse(fmt::format("field \"{}\" {}", name, rule));
}

ParsedCall Arguments::answer(std::unique_ptr<ToolRequest> request) {
  if (refused()) return std::unexpected(ToolOutput::failure(std::move(mistake_)));
  return request;
}

}  // namespace tarv::tools
