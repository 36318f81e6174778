// JSON as the engine reads and writes it: an ordered value that keeps duplicate members and numbers as
// written, and a compact writer.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/error.h"

namespace tarv::json {

struct Member;
class Value;
using Array = std::vector<Value>;
using Object = std::vector<Member>;

// A number as it was written, so that 1.0, 1e3 and 20-digit integers go out as they came in.
struct Number {
  std::string text;
  bool operator==(const Number&) const = default;
};

enum class Kind : std::uint8_t { null, boolean, number, string, array, object };

class Value {
 public:
  Value() = default;  // null
  Value(std::nullptr_t) {}
  // Exactly bool, or every pointer would be one.
  template <std::same_as<bool> T>
  Value(T value) : data_(value) {}
  Value(int value) : Value(static_cast<std::int64_t>(value)) {}
  Value(unsigned value) : Value(static_cast<std::uint64_t>(value)) {}
  Value(std::int64_t value);
  Value(std::uint64_t value);
  Value(double value);  // null when it is no finite number
  Value(Number value) : data_(std::move(value)) {}
  Value(std::string value) : data_(std::move(value)) {}
  Value(std::string_view value) : data_(std::string(value)) {}
  Value(const char* value) : data_(std::string(value)) {}
  Value(Array value);
  Value(Object value);

  Kind kind() const { return static_cast<Kind>(data_.index()); }
  bool isNull() const { return kind() == Kind::null; }

  // Each answers nothing when the value is of another kind, or the number does not fit: 1.0 and 1e3 are no
  // integers.
  std::optional<bool> boolean() const;
  std::optional<std::int64_t> integer() const;
  std::optional<std::uint64_t> unsignedInteger() const;
  std::optional<double> real() const;
  const std::string* string() const { return std::get_if<std::string>(&data_); }
  const Number* number() const { return std::get_if<Number>(&data_); }
  const Array* array() const { return std::get_if<Array>(&data_); }
  const Object* object() const { return std::get_if<Object>(&data_); }
  std::string* string() { return std::get_if<std::string>(&data_); }
  Array* array() { return std::get_if<Array>(&data_); }
  Object* object() { return std::get_if<Object>(&data_); }

  // The member's value; of several with one name the last. Null pointer when absent or when this is no
  // object.
  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  // Replaces the member in its place, or appends it. This must be an object.
  Value& set(std::string_view key, Value value);
  // Removes every member of that name; tells whether there was one. This must be an object.
  bool remove(std::string_view key);

 private:
  std::variant<std::monostate, bool, Number, std::string, Array, Object> data_;
};

struct Member {
  std::string key;
  Value value;
};

// The member's text; null when it is absent or no string.
inline const std::string* stringMember(const Value& object, std::string_view name) {
  const Value* value = object.find(name);
  return value ? value->string() : nullptr;
}

// The same; empty when there is none.
inline std::string_view textMember(const Value& object, std::string_view name) {
  const std::string* text = stringMember(object, name);
  return text ? std::string_view(*text) : std::string_view();
}

// One whole JSON text. Errors: TooDeep (more than `depth` levels, refused before anything is allocated),
// SyntaxError for anything else that is not valid JSON in valid UTF-8.
inline constexpr std::size_t maxDepth = 256;
Result<Value> parse(std::string_view text, std::size_t depth = maxDepth);
// Nothing when the text is anything but an object.
std::optional<Value> parseObject(std::string_view text, std::size_t depth = maxDepth);

// Equal kinds, numbers by value (but 1 is not 1.0), arrays in order, objects by name whatever the order of
// their members.
bool valuesEqual(const Value& a, const Value& b);

bool textNestsDeeperThan(std::string_view text, std::size_t limit);
bool valueNestsDeeperThan(const Value& value, std::size_t limit);
// Appends what stands between the quotes of a JSON string, decoded; false for a bad escape. A surrogate
// without its partner becomes U+FFFD.
bool unescape(std::string& out, std::string_view content);
// The decoded text when `text` is exactly one JSON string, blanks around it allowed.
std::optional<std::string> parseStringValue(std::string_view text);

// Appends `text` as a JSON string, quotes included. Bytes from 0x7f upwards are copied unless `asciiOnly`.
void writeString(std::string& out, std::string_view text, bool asciiOnly = false);
void writeEscapedContent(std::string& out, std::string_view text, bool asciiOnly = false);

// Appends the value, compact, members in their order.
void write(std::string& out, const Value& value, bool asciiOnly = false);
std::string toText(const Value& value);
// The same with two blanks for each level, as settings files are written.
std::string toIndentedText(const Value& value);

// Writes compact JSON in the order of its calls; commas and colons are its own business.
//   JsonWriter w(out);
//   w.beginObject().member("id", id).key("tags").beginArray().value("a").endArray().endObject();
class JsonWriter {
 public:
  explicit JsonWriter(std::string& out, bool asciiOnly = false) : out_(out), asciiOnly_(asciiOnly) {}

  JsonWriter& beginObject() { return open('{'); }
  JsonWriter& endObject() { return close('}'); }
  JsonWriter& beginArray() { return open('['); }
  JsonWriter& endArray() { return close(']'); }
  JsonWriter& key(std::string_view name);

  JsonWriter& null() { return raw("null"); }
  template <std::same_as<bool> T>
  JsonWriter& value(T value) {
    return raw(value ? "true" : "false");
  }
  JsonWriter& value(int value) { return this->value(static_cast<std::int64_t>(value)); }
  JsonWriter& value(unsigned value) { return this->value(static_cast<std::uint64_t>(value)); }
  JsonWriter& value(std::int64_t value);
  JsonWriter& value(std::uint64_t value);
  JsonWriter& value(double value);  // null when it is no finite number
  JsonWriter& value(std::string_view value);
  JsonWriter& value(const std::string& value) { return this->value(std::string_view(value)); }
  JsonWriter& value(const char* value) { return this->value(std::string_view(value)); }
  JsonWriter& value(const Value& value);
  // Text that already is one JSON value.
  JsonWriter& raw(std::string_view json);

  template <class T>
  JsonWriter& member(std::string_view name, const T& value) {
    return key(name).value(value);
  }
  // Leaves the member out when there is no value.
  template <class T>
  JsonWriter& member(std::string_view name, const std::optional<T>& value) {
    return value ? member(name, *value) : *this;
  }
  // Writes null in its place.
  template <class T>
  JsonWriter& memberOrNull(std::string_view name, const std::optional<T>& value) {
    key(name);
    return value ? this->value(*value) : null();
  }
  // Null for an empty text.
  JsonWriter& textOrNull(std::string_view name, std::string_view text) {
    key(name);
    return text.empty() ? null() : value(text);
  }

 private:
  void separate();
  JsonWriter& open(char bracket);
  JsonWriter& close(char bracket);

  std::string& out_;
  bool asciiOnly_;
  bool needsComma_ = false;
};

}  // namespace tarv::json
