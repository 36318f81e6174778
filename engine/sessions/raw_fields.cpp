/*
 * Finds where JSON values end by walking the text, without building a tree or decoding on the way.
 * The endOf functions take a position and return the one just past their token, or npos, and
 * endOfValue joins them for nested values. RawFields uses them to cut an object into pairs of name
 * and raw value; a reader then looks up its member and decodes only that one. The pairs are views,
 * so the text given to splitObject or splitMembers must outlive the RawFields, and the split must
 * have succeeded before its members are relied on.
 */
#include "engine/sessions/raw_fields.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t none = std::string_view::npos;

bool isBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

std::size_t skipBlanks(std::string_view text, std::size_t at) {
  while (at < text.size() && isBlank(text[at])) ++at;
  return at;
}

// `at` stands on the opening quote. Escapes are checked but not decoded, so an escaped quote is
// stepped over and only a bare one ends the string.
std::size_t endOfString(std::string_view text, std::size_t at) {
  for (++at; at < text.size(); ++at) {
    auto c = static_cast<unsigned char>(text[at]);
    if (c == '"') return at + 1;
    if (c < 0x20) return none;
    if (c != '\\') continue;
    if (++at >= text.size()) return none;
    if (text[at] == 'u') {
      // The u and its four digits need five characters, which lets the loop below read without a
      // bounds check. It stops on the last digit, and the outer loop steps past that.
      if (text.size() - at < 5) return none;
      for (int digit = 0; digit < 4; ++digit)
        if (!text::isHexDigit(text[++at])) return none;
    } else if (std::string_view("\"\\/bfnrt").find(text[at]) == none) {
      return none;
    }
  }
  return none;
}

std::size_t endOfDigits(std::string_view text, std::size_t at) {
  std::size_t start = at;
  while (at < text.size() && text::isDigit(text[at])) ++at;
  // An empty run is an error: that is how `-`, `1.` and `1e` are refused.
  return at == start ? none : at;
}

std::size_t endOfNumber(std::string_view text, std::size_t at) {
  if (at < text.size() && text[at] == '-') ++at;
  std::size_t whole = at;
  at = endOfDigits(text, at);
  // A leading zero must be the whole part by itself: `0` and `0.5` pass, `01` does not.
  if (at == none || (at - whole > 1 && text[whole] == '0')) return none;
  // With no digit after the point `at` becomes npos, which is never below the size, so the
  // exponent is skipped and npos is returned.
  if (at < text.size() && text[at] == '.') at = endOfDigits(text, at + 1);
  if (at < text.size() && (text[at] == 'e' || text[at] == 'E')) {
    ++at;
    if (at < text.size() && (text[at] == '+' || text[at] == '-')) ++at;
    at = endOfDigits(text, at);
  }
  return at;
}

// Needs `at` inside the text. What follows a word is not looked at: for `nullx` the answer is the
// position of the x, and refusing that is up to the caller.
std::size_t endOfScalar(std::string_view text, std::size_t at) {
  if (text[at] == '"') return endOfString(text, at);
  for (std::string_view word : {"true", "false", "null"})
    if (text.substr(at).starts_with(word)) return at + word.size();
  return endOfNumber(text, at);
}

// Past a key, its colon and the blanks around them.
std::size_t endOfKey(std::string_view text, std::size_t at) {
  if (at >= text.size() || text[at] != '"') return none;
  at = endOfString(text, at);
  if (at == none) return none;
  at = skipBlanks(text, at);
  return at < text.size() && text[at] == ':' ? skipBlanks(text, at + 1) : none;
}

// Spares the JSON decoder when a string has no escapes, as its contents are then just the text
// between the quotes. An empty answer only means that this shortcut doesn't apply.
std::optional<std::string_view> plainString(std::string_view raw) {
  if (raw.size() < 2 || raw.front() != '"' || raw.back() != '"') return std::nullopt;
  std::string_view inner = raw.substr(1, raw.size() - 2);
  if (inner.find_first_of("\\\"") != none) return std::nullopt;
  return inner;
}

std::optional<std::uint64_t> plainNumber(std::string_view raw) {
  // Nineteen digits make at most 9999999999999999999, which is below 2^64, so the sum below can't
  // overflow. parseU64Number reads longer numbers with overflow checks.
  if (raw.empty() || raw.size() > 19 || (raw.size() > 1 && raw[0] == '0')) return std::nullopt;
  std::uint64_t value = 0;
  for (char c : raw) {
    if (!text::isDigit(c)) return std::nullopt;
    value = value * 10 + static_cast<std::uint64_t>(c - '0');
  }
  return value;
}

}  // namespace

std::size_t endOfValue(std::string_view text, std::size_t at) {
  // Used as a stack in place of recursion, so deep nesting costs a byte a level and no call
  // frames. For `{"a":[1]}` it grows to `{[`, each closing bracket pops one, and the answer is 9.
  std::string open;  // the containers around the current position
  for (;;) {
    at = skipBlanks(text, at);
    if (at >= text.size()) return none;
    char first = text[at];
    if (first == '{' || first == '[') {
      std::size_t next = skipBlanks(text, at + 1);
      // Only here, right after its opening bracket, may a container close without a value. After a
      // comma another value or key must come, which refuses `[1,]` and `{"a":1,}`.
      if (next < text.size() && text[next] == (first == '{' ? '}' : ']')) {
        at = next + 1;
      } else {
        open += first;
        at = first == '{' ? endOfKey(text, next) : next;
        if (at == none) return none;
        continue;
      }
    } else {
      at = endOfScalar(text, at);
      if (at == none) return none;
    }
    for (;;) {  // a value has ended: close what it closes, or go on to the next one
      // Text behind the outermost value is left unread: `1 2` gives 1. Callers that want exactly
      // one value compare the answer with the size.
      if (open.empty()) return at;
      at = skipBlanks(text, at);
      if (at >= text.size()) return none;
      if (text[at] == (open.back() == '{' ? '}' : ']')) {
        open.pop_back();
        ++at;
        continue;
      }
      if (text[at] != ',') return none;
      at = skipBlanks(text, at + 1);
      if (open.back() == '{') at = endOfKey(text, at);
      if (at == none) return none;
      break;
    }
  }
}

Result<> validateRawValue(std::string_view text) {
  constexpr std::size_t maxValueBytes = 0x3f0000;
  // Tested before the scan, so oversized text is refused without being walked, whatever it holds.
  if (text.size() > maxValueBytes) return fail(Error::TooLarge);
  // endOfValue skips blanks in front, so they need a test of their own. Blanks behind show in the
  // result: `1 ` ends at 1 but has size 2.
  if (text.empty() || isBlank(text.front()) || endOfValue(text, 0) != text.size())
    return fail(Error::InvalidArgument);
  return {};
}

std::optional<std::uint64_t> parseU64Number(std::string_view raw) {
  raw = text::trim(raw);
  if (auto plain = plainNumber(raw)) return plain;
  if (raw == "-0") return 0;
  // Past this test the text is a well-formed number that starts with a digit, so the steps below
  // read it without checking its form again.
  if (raw.empty() || !text::isDigit(raw[0]) || endOfNumber(raw, 0) != raw.size()) return std::nullopt;

  // The digits without their point, and how many of them stand before it.
  std::string digits;
  std::int64_t whole = 0;
  std::size_t at = 0;
  bool afterPoint = false;
  for (; at < raw.size() && raw[at] != 'e' && raw[at] != 'E'; ++at) {
    if (raw[at] == '.') {
      afterPoint = true;
      continue;
    }
    digits += raw[at];
    if (!afterPoint) ++whole;
  }
  // An exponent only moves the point: `1.25e2` has the digits 125 with one before the point, and 1
  // + 2 = 3 makes all of them whole.
  if (at < raw.size()) {
    bool negative = raw[++at] == '-';
    if (negative || raw[at] == '+') ++at;
    // The cap keeps this sum from overflowing, however many digits the exponent has.
    std::int64_t exponent = 0;
    for (; at < raw.size(); ++at)
      exponent = std::min<std::int64_t>(exponent * 10 + (raw[at] - '0'), 1'000'000'000);
    whole += negative ? -exponent : exponent;
  }
  std::uint64_t value = 0;
  for (std::int64_t place = 0;
       place < std::max<std::int64_t>(whole, static_cast<std::int64_t>(digits.size())); ++place) {
    auto digit = static_cast<std::uint64_t>(
        place < static_cast<std::int64_t>(digits.size()) ? digits[static_cast<std::size_t>(place)] - '0' : 0);
    // Behind the point only zeros are allowed: `120e-1` is 12, while `12e-1` leaves a 2 there and
    // is refused.
    if (place >= whole) {
      if (digit != 0) return std::nullopt;
      continue;
    }
    // With the digits used up a 0 stays 0, so `0e99999` ends here and doesn't count through its
    // exponent. Any other value soon overflows if many places are left, which ends the loop too.
    if (value == 0 && place >= static_cast<std::int64_t>(digits.size())) return 0;
    if (__builtin_mul_overflow(value, std::uint64_t{10}, &value) ||
        __builtin_add_overflow(value, digit, &value))
      return std::nullopt;
  }
  return value;
}

Result<std::vector<std::string_view>> splitArray(std::string_view raw) {
  raw = text::trim(raw);
  std::vector<std::string_view> elements;
  if (raw.size() < 2 || raw.front() != '[' || endOfValue(raw, 0) != raw.size()) return fail(Error::BadBody);
  // endOfValue has accepted the whole array, so each element has an end and the closing bracket
  // stops the loop. In `[1, 2]` the first element ends at 2, the comma leads on to 4, and the
  // second ends at 5, on the bracket.
  for (std::size_t at = skipBlanks(raw, 1); raw[at] != ']';) {
    std::size_t end = endOfValue(raw, at);
    elements.push_back(raw.substr(at, end - at));
    at = skipBlanks(raw, end);
    if (raw[at] == ',') at = skipBlanks(raw, at + 1);
  }
  return elements;
}

Result<> RawFields::splitObject(std::string_view object) {
  object = text::trim(object);
  // Only the outer braces are tested here. Of `{"a":1}}` the last one is taken off, and
  // splitMembers meets the other where a comma should be.
  if (object.size() < 2 || object.front() != '{' || object.back() != '}') return fail(Error::BadBody);
  return splitMembers(object.substr(1, object.size() - 2));
}

Result<> RawFields::splitMembers(std::string_view text) {
  // Drops the members of an earlier split, so one object can be used again. On BadBody the members
  // ahead of the bad one stay in the list.
  members_.clear();
  std::size_t at = skipBlanks(text, 0);
  if (at == text.size()) return {};
  for (;;) {
    std::size_t value = endOfKey(text, at);
    if (value == none) return fail(Error::BadBody);
    std::size_t end = endOfValue(text, value);
    if (end == none) return fail(Error::BadBody);
    // endOfKey has accepted the key, so there is a closing quote to find. Name and value are
    // stored undecoded and without the blanks around them.
    members_.emplace_back(text.substr(at + 1, text.find('"', at + 1) - at - 1),
                          text.substr(value, end - value));
    at = skipBlanks(text, end);
    // The text may end only after a value: a trailing comma leads back to endOfKey, which finds no
    // key.
    if (at == text.size()) return {};
    if (text[at] != ',') return fail(Error::BadBody);
    at = skipBlanks(text, at + 1);
  }
}

// A member that is null comes back as the text `null` here, while the typed readers treat it as
// missing.
std::optional<std::string> RawFields::optRaw(std::string_view key) const {
  return rawValue(key).transform([](std::string_view raw) { return std::string(raw); });
}

std::optional<std::string_view> RawFields::rawValue(std::string_view key) const {
  for (const auto& [name, value] : members_)
    if (name == key) return value;
  return std::nullopt;
}

Result<std::optional<std::string>> RawFields::optText(std::string_view key) const {
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  if (auto plain = plainString(*raw)) return std::string(*plain);
  auto text = json::parseStringValue(*raw);
  if (!text) return fail(Error::BadBody);
  return text;
}

Result<std::string> RawFields::requiredText(std::string_view key) const {
  std::optional<std::string> text = TRY(optText(key));
  // Missing and null are both refused; an empty string is a value and passes.
  if (!text) return fail(Error::BadBody);
  return std::move(*text);
}

Result<std::optional<std::uint64_t>> RawFields::optU64(std::string_view key) const {
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  auto value = parseU64Number(*raw);
  if (!value) return fail(Error::BadBody);
  return value;
}

Result<std::uint64_t> RawFields::requiredU64(std::string_view key) const {
  std::optional<std::uint64_t> value = TRY(optU64(key));
  if (!value) return fail(Error::BadBody);
  return *value;
}

Result<std::optional<bool>> RawFields::optBool(std::string_view key) const {
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  if (*raw == "true") return true;
  if (*raw == "false") return false;
  return fail(Error::BadBody);
}

// A missing member, null and `[]` all give an empty list. One element that can't be read refuses
// the whole array.
Result<std::vector<std::string>> RawFields::textArray(std::string_view key) const {
  std::vector<std::string> texts;
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return texts;
  for (std::string_view element : TRY(splitArray(*raw))) {
    auto text = json::parseStringValue(element);
    if (!text) return fail(Error::BadBody);
    texts.push_back(std::move(*text));
  }
  return texts;
}

Result<std::vector<std::uint64_t>> RawFields::u64Array(std::string_view key) const {
  std::vector<std::uint64_t> numbers;
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return numbers;
  for (std::string_view element : TRY(splitArray(*raw))) {
    auto number = parseU64Number(element);
    if (!number) return fail(Error::BadBody);
    numbers.push_back(*number);
  }
  return numbers;
}

// Only plain digits count as a position, so `1.0`, which optU64 would read, is refused. With three
// names 2 is the last position; 3 and unknown names end in BadBody.
Result<std::optional<std::size_t>> RawFields::optName(std::string_view key, const std::string_view* names,
                                                      std::size_t count) const {
  auto raw = rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  // front() has something to read, as splitMembers stores no empty value.
  if (raw->front() == '"') {
    std::string text = TRY(requiredText(key));
    const auto* found = std::find(names, names + count, text);
    if (found != names + count) return static_cast<std::size_t>(found - names);
  } else if (auto code = plainNumber(*raw); code && *code < count) {
    return static_cast<std::size_t>(*code);
  }
  return fail(Error::BadBody);
}

}  // namespace tarv::sessions
