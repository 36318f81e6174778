/*
 * Gives the Value tree its number conversions, member lookup and changes, equality and nesting
 * limits, and decodes string escapes. Parsing is left to a Document: `parse` makes a Value from
 * its root field, and `parseObject` and `parseStringValue` narrow that result to one kind. A
 * number is held as text and converted at each request. Since an object is a list that may repeat
 * a name, `find`, `remove` and `byName` have to agree that the last one counts.
 */
#include "engine/base/json/json.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "engine/base/json/json_document.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::json {

namespace {

bool isIntegerText(std::string_view number) {
  return number.find_first_of(".eE") == number.npos;
}

// The four hexadecimal digits after "\u", or -1.
int readHex4(std::string_view text) {
  unsigned unit = 0;
  if (text.size() < 4) return -1;
  auto [end, error] = std::from_chars(text.data(), text.data() + 4, unit, 16);
  // A valid unit is at most 0xffff, so -1 can't be mistaken for one. The end position is compared
  // because from_chars accepts fewer digits than it is offered.
  return error == std::errc() && end == text.data() + 4 ? static_cast<int>(unit) : -1;
}

}  // namespace

// Decodes one backslash per round and removes it from `text` together with its code, so an escaped
// backslash can't start another escape. On false, `out` holds the part already decoded.
bool unescape(std::string& out, std::string_view text) {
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
          int low = unit < 0xdc00 && text.starts_with("\\u") ? readHex4(text.substr(2)) : -1;
          if (low >= 0xdc00 && low < 0xe000) {
            point = 0x10000 + ((static_cast<char32_t>(unit) - 0xd800) << 10) +
                    (static_cast<char32_t>(low) - 0xdc00);
            // The low half's backslash, "u" and four digits; the high half was removed above.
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

Value::Value(Array value) : data_(std::move(value)) {}
Value::Value(Object value) : data_(std::move(value)) {}
Value::Value(std::int64_t value) : data_(Number{fmt::format_int(value).str()}) {}
Value::Value(std::uint64_t value) : data_(Number{fmt::format_int(value).str()}) {}
Value::Value(double value) {
  // Infinity and NaN can't be written in JSON, so `data_` keeps its default, null.
  if (std::isfinite(value)) data_ = Number{fmt::format("{}", value)};
}

namespace {
template <class T>
std::optional<T> readNumber(const Number* number) {
  if (!number) return {};
  T value{};
  const char* end = number->text.data() + number->text.size();
  auto [stop, error] = std::from_chars(number->text.data(), end, value);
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
  // Runs backwards, which makes the last duplicate win.
  auto member =
      std::find_if(members->rbegin(), members->rend(), [&](const Member& m) { return m.key == key; });
  return member == members->rend() ? nullptr : &member->value;
}

Value* Value::find(std::string_view key) {
  // The cast is sound because this overload is called on a value that isn't const.
  return const_cast<Value*>(std::as_const(*this).find(key));
}

Value& Value::set(std::string_view key, Value value) {
  // With a=1, a=2 in the list, setting "a" changes the second and leaves the first, which `find`
  // doesn't reach.
  if (Value* old = find(key)) return *old = std::move(value);
  return object()->emplace_back(Member{std::string(key), std::move(value)}).value;
}

bool Value::remove(std::string_view key) {
  // Erasing only the last duplicate would uncover the one before it.
  return std::erase_if(*object(), [&](const Member& member) { return member.key == key; }) > 0;
}

Result<Value> parse(std::string_view text, std::size_t depth) {
  Document document;
  // A failure returns from here with the document's own error. The value is made while `document`
  // still exists.
  const Field root = TRY(document.parse(text, depth));
  return root.value();
}

// For callers to whom a syntax error, too many levels and a text of another kind are all the same.
std::optional<Value> parseObject(std::string_view text, std::size_t depth) {
  auto value = parse(text, depth);
  return value && value->object() ? std::optional(std::move(*value)) : std::nullopt;
}

namespace {

// The members by name; of several with one name the last.
std::vector<const Member*> byName(const Object& object) {
  std::vector<const Member*> members;
  members.reserve(object.size());
  // Reverse order puts the last duplicate ahead of its namesakes; the sort has to be stable to
  // keep it so, as unique retains the first of each group. The pointers lead into `object`, which
  // must not change while they are used.
  for (auto member = object.rbegin(); member != object.rend(); ++member) members.push_back(&*member);
  std::stable_sort(members.begin(), members.end(), [](auto* a, auto* b) { return a->key < b->key; });
  auto end = std::unique(members.begin(), members.end(), [](auto* a, auto* b) { return a->key == b->key; });
  members.erase(end, members.end());
  return members;
}

bool numbersEqual(const Number& a, const Number& b) {
  if (a == b) return true;
  if (isIntegerText(a.text) || isIntegerText(b.text)) return false;
  auto left = readNumber<double>(&a);
  // A number beyond the range of double converts to nothing and equals only its own spelling,
  // which the first test has handled.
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
      // Recurses for each pair of elements, and arrays of different length are unequal.
      return std::ranges::equal(*a.array(), *b.array(), valuesEqual);
    case Kind::object:
      return std::ranges::equal(byName(*a.object()), byName(*b.object()), [](auto* left, auto* right) {
        return left->key == right->key && valuesEqual(left->value, right->value);
      });
  }
  return false;
}

// Works on raw text before any parsing, so it counts brackets without checking that they pair up;
// ones inside strings are skipped.
bool textNestsDeeperThan(std::string_view text, std::size_t limit) {
  std::size_t depth = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '"') {
      do {
        i = text.find('"', i + 1);
        if (i == text.npos) return false;
        std::size_t slashes = 0;
        while (text[i - 1 - slashes] == '\\') ++slashes;
        // In "a\\" two backslashes precede the last quote, so it closes the string; in "a\"b" one
        // does, and the search continues.
        if (slashes % 2 == 0) break;
      } while (true);
    } else if (c == '[' || c == '{') {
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
  // Zero is settled before `deeper` runs, as limit - 1 would wrap to a huge number and let any
  // depth through.
  if (const Array* array = value.array()) return limit == 0 || std::ranges::any_of(*array, deeper);
  if (const Object* object = value.object())
    return limit == 0 || std::ranges::any_of(*object, deeper, &Member::value);
  return false;
}

std::optional<std::string> parseStringValue(std::string_view text) {
  text = text::trim(text);
  if (!text.starts_with('"')) return {};
  auto value = parse(text);
  // Text after the closing quote makes `parse` fail, so '"a" "b"' gives nothing.
  if (!value || !value->string()) return {};
  return std::move(*value->string());
}

}  // namespace tarv::json
