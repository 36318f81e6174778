/*
 * Reads JSON text into a Value tree and gives that tree its lookups, changes, number conversions
 * and comparison. `parse` first bounds the nesting, then checks the UTF-8, and only then runs the
 * recursive Parser, which relies on both. Numbers stay text until `integer`, `unsignedInteger` or
 * `real` converts them, so nothing is rounded on the way in. Objects are plain lists in which a
 * name can occur more than once; `find` and `byName` both let the last one count, so lookup and
 * comparison agree.
 */
#include "engine/base/json.h"

#include <fmt/format.h>

#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>

#include "engine/base/utf8.h"

namespace tarv::json {

namespace {

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

std::string_view trimBlanks(std::string_view text) {
  constexpr std::string_view blanks = " \t\n\r";
  auto first = text.find_first_not_of(blanks);
  // Without this, a text of blanks alone would go on to substr with npos as its start and throw.
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

// Checks the JSON grammar by hand, because from_chars is more lenient: it would take "01" or "1.",
// which JSON forbids.
bool isNumber(std::string_view text) {
  const char* p = text.data();
  const char* end = p + text.size();
  auto digits = [&] {
    const char* start = p;
    while (p != end && isDigit(*p)) ++p;
    return p != start;
  };
  if (p != end && *p == '-') ++p;
  // A leading zero must stand alone before the fraction or exponent. For "01" the walk stops at
  // the '1', and the last line answers false.
  if (p != end && *p == '0') {
    ++p;
  } else if (!digits()) {
    return false;
  }
  if (p != end && *p == '.') {
    ++p;
    if (!digits()) return false;
  }
  if (p != end && (*p == 'e' || *p == 'E')) {
    ++p;
    if (p != end && (*p == '+' || *p == '-')) ++p;
    if (!digits()) return false;
  }
  return p == end;
}

// Goes by the spelling, not the value: "1e3" is no integer text.
bool isIntegerText(std::string_view number) {
  return number.find_first_of(".eE") == number.npos;
}

// The four hexadecimal digits after "\u", or -1.
int readHex4(std::string_view text) {
  unsigned unit = 0;
  if (text.size() < 4) return -1;
  auto [end, error] = std::from_chars(text.data(), text.data() + 4, unit, 16);
  // from_chars stops quietly at the first character that is no digit, so "00g1" yields 0 without
  // an error; only the end position shows that fewer than four were read.
  return error == std::errc() && end == text.data() + 4 ? static_cast<int>(unit) : -1;
}

}  // namespace

// Copies the stretches between backslashes whole and decodes one escape per round. When it returns
// false, `out` keeps what was decoded up to there.
bool unescape(std::string& out, std::string_view text) {
  // An escape is never shorter than the UTF-8 it stands for, so this is enough when `out` starts
  // empty.
  out.reserve(text.size());
  while (true) {
    auto slash = text.find('\\');
    out.append(text.substr(0, slash));
    if (slash == text.npos) return true;
    if (slash + 1 == text.size()) return false;
    char code = text[slash + 1];
    text.remove_prefix(slash + 2);
    switch (code) {
      case '"':
      case '\\':
      case '/':
        out += code;
        break;
      case 'b':
        out += '\b';
        break;
      case 'f':
        out += '\f';
        break;
      case 'n':
        out += '\n';
        break;
      case 'r':
        out += '\r';
        break;
      case 't':
        out += '\t';
        break;
      case 'u': {
        int unit = readHex4(text);
        if (unit < 0) return false;
        text.remove_prefix(4);
        char32_t point = static_cast<char32_t>(unit);
        if (unit >= 0xd800 && unit < 0xe000) {
          point = 0xfffd;
          // Only a high surrogate may open a pair. The second escape is merely looked at here: if
          // it is no low surrogate it stays in `text`, and the next round decodes or refuses it by
          // itself.
          int low = unit < 0xdc00 && text.starts_with("\\u") ? readHex4(text.substr(2)) : -1;
          if (low >= 0xdc00 && low < 0xe000) {
            point = 0x10000 + ((static_cast<char32_t>(unit) - 0xd800) << 10) +
                    (static_cast<char32_t>(low) - 0xdc00);
            text.remove_prefix(6);
          }
        }
        utf8::append(out, point);
        break;
      }
      default:
        return false;
    }
  }
}

namespace {

// Reads one JSON text from its start to its end. Valid UTF-8 and sound nesting are checked before.
class Parser {
 public:
  explicit Parser(std::string_view text) : next_(text.data()), end_(text.data() + text.size()) {}

  // The end test refuses anything after the value, such as the second number in "1 2".
  bool readAll(Value& out) { return readValue(out) && next_ == end_; }

 private:
  void skipBlanks() {
    while (next_ != end_ && (*next_ == ' ' || *next_ == '\n' || *next_ == '\r' || *next_ == '\t')) ++next_;
  }

  bool take(char c) {
    if (next_ == end_ || *next_ != c) return false;
    ++next_;
    return true;
  }

  bool takeWord(std::string_view word) {
    if (!std::string_view(next_, end_).starts_with(word)) return false;
    next_ += word.size();
    return true;
  }

  // A value and the blanks on both sides of it.
  bool readValue(Value& out) {
    // Blanks are skipped here before and after the value, so the array and object readers find a
    // comma or closing bracket directly.
    skipBlanks();
    if (next_ == end_) return false;
    bool sound = false;
    switch (*next_) {
      case '{':
        sound = readObject(out);
        break;
      case '[':
        sound = readArray(out);
        break;
      case '"':
        out = std::string();
        // Decodes straight into the string held by `out`, which saves a copy.
        sound = readString(*out.string());
        break;
      case 't':
        out = true;
        sound = takeWord("true");
        break;
      case 'f':
        out = false;
        sound = takeWord("false");
        break;
      case 'n':
        // `out` is not assigned, so it must arrive as null. It does: callers pass a freshly made
        // Value.
        sound = takeWord("null");
        break;
      default:
        sound = readNumber(out);
    }
    skipBlanks();
    return sound;
  }

  bool readArray(Value& out) {
    ++next_;
    // Set before the first element, so that "[]" gives an empty array and not null.
    out = Array();
    skipBlanks();
    if (take(']')) return true;
    do {
      // The reference stays valid during the recursion, because this array doesn't grow until the
      // element is complete. A trailing comma as in "[1,]" fails here: the ']' is read as a number
      // with no text.
      if (!readValue(out.array()->emplace_back())) return false;
    } while (take(','));
    return take(']');
  }

  bool readObject(Value& out) {
    ++next_;
    out = Object();
    skipBlanks();
    if (take('}')) return true;
    do {
      skipBlanks();
      Member& member = out.object()->emplace_back();
      // Tested after each comma as well, so '{"a":1,}' is refused.
      if (next_ == end_ || *next_ != '"' || !readString(member.key)) return false;
      skipBlanks();
      if (!take(':') || !readValue(member.value)) return false;
    } while (take(','));
    return take('}');
  }

  // Finds the closing quote first and decodes afterwards, so a string without escapes is a single
  // copy.
  bool readString(std::string& out) {
    const char* start = ++next_;
    bool escapes = false;
    while (true) {
      next_ = findSpecial(next_, end_);
      if (next_ == end_ || static_cast<unsigned char>(*next_) < 0x20) return false;
      if (*next_ == '"') break;
      escapes = true;
      if (end_ - next_ < 2) return false;
      // Steps over the escaped character too, or the quote in \" would end the string. Whether the
      // escape is a valid one is left to `unescape`.
      next_ += 2;
    }
    std::string_view content(start, next_++);
    if (escapes) return unescape(out, content);
    out.assign(content);
    return true;
  }

  bool readNumber(Value& out) {
    const char* start = next_;
    while (next_ != end_ && (isDigit(*next_) || std::string_view("+-.eE").contains(*next_))) ++next_;
    out = Number{std::string(start, next_)};
    return isNumber(out.number()->text);
  }

  // The first quote, backslash or control character; eight bytes at a time.
  static const char* findSpecial(const char* p, const char* end) {
    constexpr std::uint64_t ones = 0x0101010101010101, tops = 0x8080808080808080;
    for (; end - p >= 8; p += 8) {
      std::uint64_t word;
      std::memcpy(&word, p, 8);
      std::uint64_t quotes = word ^ (ones * '"'), slashes = word ^ (ones * '\\');
      // Sets the top bit of each byte that is below 0x20, a quote or a backslash: the xor turns
      // the wanted character into zero, and subtracting one from zero borrows into the top bit. A
      // borrow can mark a later byte wrongly, but only after a real hit, so the lowest mark is
      // right.
      std::uint64_t found =
          ((word - ones * 0x20) & ~word) | ((quotes - ones) & ~quotes) | ((slashes - ones) & ~slashes);
      // The lowest byte must be the first in memory, as on little-endian machines. A hit in the
      // third byte sets bit 23, and 23 / 8 = 2 is its offset.
      if (found & tops) return p + std::countr_zero(found & tops) / 8;
    }
    while (p != end && static_cast<unsigned char>(*p) >= 0x20 && *p != '"' && *p != '\\') ++p;
    return p;
  }

  // Both point into the text given to the constructor, which has to outlive the Parser.
  const char* next_;
  const char* end_;
};

}  // namespace

Value::Value(Array value) : data_(std::move(value)) {}
Value::Value(Object value) : data_(std::move(value)) {}
Value::Value(std::int64_t value) : data_(Number{fmt::format_int(value).str()}) {}
Value::Value(std::uint64_t value) : data_(Number{fmt::format_int(value).str()}) {}
Value::Value(double value) {
  // JSON has no spelling for infinity or NaN, so those leave the value null.
  if (std::isfinite(value)) data_ = Number{fmt::format("{}", value)};
}

namespace {
template <class T>
std::optional<T> readNumber(const Number* number) {
  if (!number) return {};
  T value{};
  const char* end = number->text.data() + number->text.size();
  auto [stop, error] = std::from_chars(number->text.data(), end, value);
  // The whole text must be used up. Read as an integer, "1.5" stops at the dot and gives nothing,
  // as does a number out of range or a negative one read as unsigned.
  if (error != std::errc() || stop != end) return {};
  return value;
}
}  // namespace

std::optional<bool> Value::boolean() const {
  const bool* value = std::get_if<bool>(&data_);
  return value ? std::optional(*value) : std::nullopt;
}
std::optional<std::int64_t> Value::integer() const {
  return readNumber<std::int64_t>(number());
}
std::optional<std::uint64_t> Value::unsignedInteger() const {
  return readNumber<std::uint64_t>(number());
}
std::optional<double> Value::real() const {
  return readNumber<double>(number());
}

const Value* Value::find(std::string_view key) const {
  const Object* members = object();
  if (!members) return nullptr;
  // Searched from the back, so that the last of several equal names is found first.
  auto member =
      std::find_if(members->rbegin(), members->rend(), [&](const Member& m) { return m.key == key; });
  return member == members->rend() ? nullptr : &member->value;
}

Value* Value::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}

// Replaces the member `find` sees; earlier ones of the same name stay. The reference returned is
// into the member list and doesn't survive the list's growth.
Value& Value::set(std::string_view key, Value value) {
  if (Value* old = find(key)) return *old = std::move(value);
  return object()->emplace_back(Member{std::string(key), std::move(value)}).value;
}

// Takes out all duplicates, since removing just the last would let `find` bring up an earlier one.
bool Value::remove(std::string_view key) {
  return std::erase_if(*object(), [&](const Member& member) { return member.key == key; }) > 0;
}

Result<Value> parse(std::string_view text, std::size_t depth) {
  // Comes first because the Parser recurses once for each level, and this bounds the stack it can
  // use.
  if (textNestsDeeperThan(text, depth)) return fail(Error::TooDeep);
  Value value;
  if (!utf8::isValid(text) || !Parser(text).readAll(value)) return fail(Error::SyntaxError);
  return value;
}

namespace {

// The members by name; of several with one name the last.
std::vector<const Member*> byName(const Object& object) {
  std::vector<const Member*> members;
  members.reserve(object.size());
  // Collected back to front, so the last duplicate leads its group, the stable sort keeps it there
  // and unique retains it. Members a=1, b=2, a=3 become a=3, b=2.
  for (auto member = object.rbegin(); member != object.rend(); ++member) members.push_back(&*member);
  std::stable_sort(members.begin(), members.end(), [](auto* a, auto* b) { return a->key < b->key; });
  auto end = std::unique(members.begin(), members.end(), [](auto* a, auto* b) { return a->key == b->key; });
  members.erase(end, members.end());
  return members;
}

bool numbersEqual(const Number& a, const Number& b) {
  if (a == b) return true;
  // Differently written integers are different, and comparing them as doubles could make large
  // neighbours equal. Only two texts with a fraction or exponent go on, so 1.0 equals 1e0.
  if (isIntegerText(a.text) || isIntegerText(b.text)) return false;
  auto left = readNumber<double>(&a);
  return left && left == readNumber<double>(&b);
}

}  // namespace

bool valuesEqual(const Value& a, const Value& b) {
  if (a.kind() != b.kind()) return false;
  switch (a.kind()) {
    case Kind::null:
      return true;
    case Kind::boolean:
      return a.boolean() == b.boolean();
    case Kind::number:
      return numbersEqual(*a.number(), *b.number());
    case Kind::string:
      return *a.string() == *b.string();
    case Kind::array:
      return std::ranges::equal(*a.array(), *b.array(), valuesEqual);
    case Kind::object:
      return std::ranges::equal(byName(*a.object()), byName(*b.object()), [](auto* left, auto* right) {
        return left->key == right->key && valuesEqual(left->value, right->value);
      });
  }
  return false;
}

bool textNestsDeeperThan(std::string_view text, std::size_t limit) {
  std::size_t depth = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '"') {
      do {
        // A quote ends the string if an even number of backslashes precedes it; after an odd
        // number it is escaped and the search goes on. Counting back stops at the opening quote at
        // the latest.
        i = text.find('"', i + 1);
        // An unclosed string swallows the rest, so no further level can open. The syntax error is
        // for the parser to report.
        if (i == text.npos) return false;
        std::size_t slashes = 0;
        while (text[i - 1 - slashes] == '\\') ++slashes;
        if (slashes % 2 == 0) break;
      } while (true);
    } else if (c == '[' || c == '{') {
      // Asked before counting, so exactly `limit` levels pass: with 1, "[]" is fine and "[[" is
      // not.
      if (depth == limit) return true;
      ++depth;
    } else if ((c == ']' || c == '}') && depth > 0) {
      --depth;
    }
  }
  return false;
}

bool valueNestsDeeperThan(const Value& value, std::size_t limit) {
  auto deeper = [limit](const Value& inner) { return valueNestsDeeperThan(inner, limit - 1); };
  // An empty array is a level too. The test for zero comes first so that `deeper` never subtracts
  // from 0 and wraps around.
  if (const Array* array = value.array()) return limit == 0 || std::ranges::any_of(*array, deeper);
  if (const Object* object = value.object())
    return limit == 0 || std::ranges::any_of(*object, deeper, &Member::value);
  return false;
}

std::optional<std::string> parseStringValue(std::string_view text) {
  text = trimBlanks(text);
  // Spares other kinds of text a full parse.
  if (!text.starts_with('"')) return {};
  auto value = parse(text);
  if (!value || !value->string()) return {};
  return std::move(*value->string());
}

}  // namespace tarv::json
