// A form that an MCP server asks the user to fill in, and what its answers must be like.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/mcp/elicitation/decimal.h"

namespace tarv::mcp_elicit {

struct FormChoice {
  std::string value;
  std::string title;
  std::string description;  // may be empty
};

struct FormField {
  enum class Kind : std::uint8_t { text, number, integer, boolean, oneChoice, manyChoices };
  enum class Format : std::uint8_t { any, email, uri, date, dateTime };

  std::string name;
  std::string title;  // may be empty, as the description
  std::string description;
  Kind kind = Kind::text;
  Format format = Format::any;
  bool required = false;
  std::optional<json::Value> usual;  // the default
  std::vector<FormChoice> choices;
  std::optional<std::uint64_t> least, most;  // characters of a text, or choices
  std::optional<Decimal> minimum, maximum, multipleOf;
  std::string pattern;  // a regular expression; may be empty

  const std::string& label() const { return title.empty() ? name : title; }
};

using Form = std::vector<FormField>;

// Reads a "requestedSchema". Errors: InvalidSchema, UnsupportedSchema (more than a flat form), LimitExceeded,
// SecretField (forms never ask for passwords and the like), InvalidResponse (a default that doesn't fit).
Result<Form> readForm(const json::Value& schema);

// Error: InvalidResponse.
Result<> checkValue(const FormField& field, const json::Value& value);
// All values of a form, an object.
Result<> checkContent(const Form& form, const json::Value& content);

// Whether a name or title asks for something that servers must not learn this way.
bool looksLikeSecret(std::string_view text);

}  // namespace tarv::mcp_elicit
