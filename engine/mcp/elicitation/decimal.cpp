/*
 * Holds JSON numbers as a sign, decimal digits and a power of ten, and orders and divides them
 * without binary rounding. read() brings each number into one form, so that 1.0, 1 and 10e-1
 * become the same Decimal. The ordering and isMultipleOf() lean on that form and would give wrong
 * results on digits with zeros left at the end.
 */
#include "engine/mcp/elicitation/decimal.h"

#include <algorithm>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_elicit {
namespace {

constexpr std::size_t mostDigits = 4096;
constexpr std::int64_t mostExponent = 1'000'000;

}  // namespace

Result<Decimal> Decimal::read(const json::Value& value) {
  if (!value.number()) return fail(Error::InvalidSchema);
  std::string_view text = value.number()->text;
  Decimal number;
  number.negative = text.starts_with('-');
  if (number.negative) text.remove_prefix(1);
  if (const auto mark = text.find_first_of("eE"); mark != text.npos) {
    std::string_view exponent = text.substr(mark + 1);
    if (exponent.starts_with('+')) exponent.remove_prefix(1);
    const auto written = text::parseNumber<std::int64_t>(exponent);
    // Refused here, before any sums, so that adding digit counts to the exponent later stays far
    // from overflow.
    if (!written || std::abs(*written) > mostExponent) return fail(Error::LimitExceeded);
    number.exponent = *written;
    text = text.substr(0, mark);
  }
  const auto point = text.find('.');
  number.digits = text.substr(0, point);
  // 2.50 becomes digits 250 with exponent -2; the loop below then makes it 25 with exponent -1.
  if (point != text.npos) {
    number.digits += text.substr(point + 1);
    number.exponent -= static_cast<std::int64_t>(text.size() - point - 1);
  }
  if (number.digits.size() > mostDigits) return fail(Error::LimitExceeded);
  // For 0.00 there is no other digit, so everything goes and a plain zero is returned; -0 loses
  // its sign that way and equals 0.
  number.digits.erase(0, number.digits.find_first_not_of('0'));
  if (number.digits.empty()) return Decimal();
  while (number.digits.back() == '0') {
    number.digits.pop_back();
    ++number.exponent;
  }
  return number;
}

std::strong_ordering Decimal::operator<=>(const Decimal& other) const {
  const auto sign = [](const Decimal& n) { return n.isZero() ? 0 : n.negative ? -1 : 1; };
  if (sign(*this) != sign(other) || isZero()) return sign(*this) <=> sign(other);
  // The place of the first digit: 10 is 1 with exponent 1, so 2, while 9 gives 1. Hence 10 is
  // greater although its digits sort before 9.
  const auto magnitude = [](const Decimal& n) {
    return n.exponent + static_cast<std::int64_t>(n.digits.size());
  };
  // Without zeros at the end, digits compare as text does.
  const auto order = magnitude(*this) != magnitude(other) ? magnitude(*this) <=> magnitude(other)
                                                          : digits.compare(other.digits) <=> 0;
  // Below zero the larger magnitude is the smaller number.
  return negative ? 0 <=> order : order;
}

bool Decimal::isMultipleOf(const Decimal& divisor) const {
  if (isZero()) return true;
  // Bounds the loop that appends zeros, which an exponent near a million would otherwise drive.
  constexpr std::int64_t mostZeros = 8192;
  const std::int64_t shift = exponent - divisor.exponent;  // of this, in units of the divisor's last digit
  if (shift < 0 || shift > mostZeros) return false;        // this has a finer last digit than any multiple
  const auto unit = text::parseNumber<std::uint64_t>(divisor.digits);
  if (!unit || *unit == 0) return false;
  // The rest stays below a 64-bit unit, but ten times it may not fit into 64 bits. For 12 and 0.1
  // the shift is 1 and the unit 1, so the rest ends at 0.
  unsigned __int128 rest = 0;
  for (const char digit : digits) rest = (rest * 10 + static_cast<unsigned>(digit - '0')) % *unit;
  for (std::int64_t i = 0; i < shift; ++i) rest = rest * 10 % *unit;
  return rest == 0;
}

}  // namespace tarv::mcp_elicit
