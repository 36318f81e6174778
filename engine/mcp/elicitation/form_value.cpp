// Whether a value fits its field.
#include <algorithm>
#include <chrono>

#include "engine/base/text/number.h"
#include "engine/base/text/regex.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/mcp/elicitation/form.h"

namespace tarv::mcp_elicit {
namespace {

using Kind = FormField::Kind;

// An empty text is refused here, so isUri can read text[0] once this has passed.
bool isPlain(std::string_view text) {
  return !text.empty() && std::ranges::none_of(text, [](char c) { return c == ' ' || text::isControl(c); });
}

bool isEmail(std::string_view text) {
  const auto at = text.find('@');
  return isPlain(text) && at != text.npos && at > 0 && text.find('@', at + 1) == text.npos &&
         text.substr(at + 1).contains('.');
}

// What stands before the first colon is the scheme, which starts with a letter, and something must
// follow the colon: "mailto:a" fits, "mailto:" doesn't.
bool isUri(std::string_view text) {
  const auto colon = text.find(':');
  return isPlain(text) && colon != text.npos && colon + 1 < text.size() && text::isLetter(text[0]) &&
         text::isName(text.substr(0, colon), colon, "+-.");
}

// "2024-02-29"; the digits of `pattern` are checked, its other characters must stand there.
bool hasShape(std::string_view text, std::string_view pattern) {
  return text.size() == pattern.size() && std::ranges::equal(text, pattern, [](char c, char expected) {
           return expected == '0' ? text::isDigit(c) : c == expected;
         });
}

// Gives 0 for what can't be read as a number. Callers check the shape first, so the digits are
// known to be there.
unsigned numberAt(std::string_view text, std::size_t position, std::size_t length = 2) {
  return text::parseNumber<unsigned>(text.substr(position, length)).value_or(0);
}

// The shape lets through dates that don't exist; ok() then refuses a month 0 or 13 and
// "2023-02-29", but takes "2024-02-29". The year 0 is valid to chrono and needs its own test.
bool isDate(std::string_view text) {
  using namespace std::chrono;
  if (!hasShape(text, "0000-00-00")) return false;
  const unsigned y = numberAt(text, 0, 4);
  return y > 0 &&
         year_month_day(year(static_cast<int>(y)), month(numberAt(text, 5)), day(numberAt(text, 8))).ok();
}

// Serves both "hh:mm:ss" and the "hh:mm" of an offset: a text shorter than 8 has no seconds to
// check. The caller has checked the shape.
bool isClockTime(std::string_view text, unsigned mostSeconds) {
  return numberAt(text, 0) <= 23 && numberAt(text, 3) <= 59 &&
         (text.size() < 8 || numberAt(text, 6) <= mostSeconds);
}

// Takes "2024-02-29T10:00:00.5+01:00" apart by position: 10 characters of date, the letter, 8 of
// time, then an optional fraction and the zone. The zone is required, so a text of just 19
// characters is refused, and `rest` below has at least one character.
bool isDateTime(std::string_view text) {
  constexpr std::size_t seconds = 19;  // where they end
  if (text.size() <= seconds || !isDate(text.substr(0, 10)) || text::toLower(text[10]) != 't') return false;
  const std::string_view time = text.substr(11, 8);
  // A second of 60 is allowed, for leap seconds.
  if (!hasShape(time, "00:00:00") || !isClockTime(time, 60)) return false;
  std::string_view rest = text.substr(seconds);
  if (rest[0] == '.') {
    // The end of the fraction, or of the text when only digits follow. ".5Z" gives 2 and leaves
    // "Z"; ".Z" gives 1, a point without digits, and is refused.
    const auto digits = std::min(rest.find_first_not_of("0123456789", 1), rest.size());
    if (digits == 1) return false;
    rest.remove_prefix(digits);
  }
  if (rest == "Z" || rest == "z") return true;
  return (rest.starts_with('+') || rest.starts_with('-')) && hasShape(rest.substr(1), "00:00") &&
         isClockTime(rest.substr(1), 0);
}

bool fitsFormat(FormField::Format format, std::string_view text) {
  switch (format) {
    case FormField::Format::email:
      return isEmail(text);
    case FormField::Format::uri:
      return isUri(text);
    case FormField::Format::date:
      return isDate(text);
    case FormField::Format::dateTime:
      return isDateTime(text);
    case FormField::Format::any:
      return true;
  }
  return true;
}

// Both limits are inclusive, and one that is not set doesn't limit.
bool isWithin(const FormField& field, std::size_t count) {
  return count >= field.least.value_or(0) && count <= field.most.value_or(SIZE_MAX);
}

bool fitsText(const FormField& field, const std::string& text) {
  // Counts the bytes that begin a character, so "hé" has 2 characters though it takes 3 bytes. The
  // count means something only for valid UTF-8, which the next line makes sure of.
  const auto characters = std::ranges::count_if(text, [](char c) { return !utf8::isContinuation(c); });
  if (!text::isValidUtf8(text) || !isWithin(field, static_cast<std::size_t>(characters))) return false;
  // A pattern in words that this engine doesn't know is left to the server.
  const auto pattern = field.pattern.empty() ? fail(Error::None) : regex::compile(field.pattern, false);
  // No pattern at all also arrives here as an error, so `!pattern` covers that and one that didn't
  // compile. The format is checked in either case.
  return (!pattern || pattern->matches(text)) && fitsFormat(field.format, text);
}

// Compares with the value of a choice, not with the title.
bool isChoice(const FormField& field, const json::Value& value) {
  return value.string() &&
         std::ranges::find(field.choices, *value.string(), &FormChoice::value) != field.choices.end();
}

bool fitsChoices(const FormField& field, const json::Array& values) {
  for (auto value = values.begin(); value != values.end(); ++value) {
    // Each value is compared with those before it, so ["a","b","a"] fails at its third. An empty
    // list passes unless `least` asks for more.
    const auto isSame = [&](const json::Value& other) { return json::valuesEqual(other, *value); };
    if (!isChoice(field, *value) || std::any_of(values.begin(), value, isSame)) return false;
  }
  return isWithin(field, values.size());
}

// Minimum and maximum are themselves allowed. The limits count for both kinds; only an integer
// must also be whole.
bool fitsNumber(const FormField& field, const json::Value& value) {
  const auto number = Decimal::read(value);
  return number && (field.kind == Kind::number || number->isInteger()) &&
         (!field.minimum || *number >= *field.minimum) && (!field.maximum || *number <= *field.maximum) &&
         (!field.multipleOf || number->isMultipleOf(*field.multipleOf));
}

bool fits(const FormField& field, const json::Value& value) {
  switch (field.kind) {
    case Kind::text:
      return value.string() && fitsText(field, *value.string());
    case Kind::number:
    case Kind::integer:
      return fitsNumber(field, value);
    case Kind::boolean:
      // Asks whether there is a boolean, not what it is: false is an answer, too.
      return value.boolean().has_value();
    case Kind::oneChoice:
      return isChoice(field, value);
    case Kind::manyChoices:
      return value.array() && fitsChoices(field, *value.array());
  }
  return false;
}

}  // namespace

Result<> checkValue(const FormField& field, const json::Value& value) {
  if (!fits(field, value)) return fail(Error::InvalidResponse);
  return {};
}

}  // namespace tarv::mcp_elicit
