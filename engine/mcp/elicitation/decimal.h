// Decimal numbers as they are written: 0.1 is a tenth here, and 0.3 is three of them.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::mcp_elicit {

struct Decimal {
  std::string digits = "0";  // without zeros at either end
  std::int64_t exponent = 0;
  bool negative = false;

  bool isZero() const { return digits == "0"; }
  bool isInteger() const { return exponent >= 0; }
  std::strong_ordering operator<=>(const Decimal& other) const;
  bool operator==(const Decimal& other) const = default;
  // `divisor` is positive. False also for numbers that nobody writes into a form.
  bool isMultipleOf(const Decimal& divisor) const;

  // Errors: InvalidSchema (no JSON number), LimitExceeded.
  static Result<Decimal> read(const json::Value& value);
};

}  // namespace tarv::mcp_elicit
