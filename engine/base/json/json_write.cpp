/*
 * Turns values into JSON text, compact or indented. JsonWriter appends to a string it doesn't own
 * and places commas by one flag, needsComma_, which its methods hand on from call to call.
 * IndentedWriter adds line breaks around the same output and keeps just the beginning while
 * counting the rest, so preview() can tell the full size without holding the full text. Both get
 * their escapes from writeEscapedContent().
 */
#include <fmt/format.h>

#include <cmath>
#include <cstring>

#include "engine/base/json/json_preview.h"
#include "engine/base/text/utf8.h"

namespace tarv::json {

namespace {

// The first byte from there on that can't stand in a string as it is: eight are tested at once.
std::size_t nextToEscape(std::string_view text, std::size_t from, bool asciiOnly) {
  // The lowest mark must belong to the earliest byte, which holds only if the first byte in memory
  // is the lowest of the word.
  static_assert(std::endian::native == std::endian::little);
  constexpr std::uint64_t ones = 0x0101010101010101, tops = 0x80 * ones;
  const auto zeros = [](std::uint64_t bytes) { return (bytes - ones) & ~bytes & tops; };
  for (; from + 8 <= text.size(); from += 8) {
    std::uint64_t bytes = 0;
    std::memcpy(&bytes, text.data() + from, 8);
    std::uint64_t found = zeros(bytes ^ '"' * ones) | zeros(bytes ^ '\\' * ones);
    found |= (bytes - 0x20 * ones) & ~bytes & tops;
    // Bytes from 0x80 up have their top bit set already and need no arithmetic; 0x7f is looked for
    // like a quote.
    if (asciiOnly) found |= (bytes & tops) | zeros(bytes ^ 0x7f * ones);
    if (found != 0) return from + static_cast<std::size_t>(std::countr_zero(found)) / 8;
  }
  const auto escapes = [=](char byte) {
    const auto c = static_cast<unsigned char>(byte);
    return c < 0x20 || c == '"' || c == '\\' || (asciiOnly && c >= 0x7f);
  };
  return static_cast<std::size_t>(
      std::find_if(text.begin() + static_cast<std::ptrdiff_t>(from), text.end(), escapes) - text.begin());
}

}  // namespace

void writeEscapedContent(std::string& out, std::string_view text, bool asciiOnly) {
  // Text before this offset has been written. Runs without escapes are appended in one piece when
  // the next escape or the end is reached.
  std::size_t done = 0;
  for (std::size_t i = nextToEscape(text, 0, asciiOnly); i < text.size();
       i = nextToEscape(text, i + 1, asciiOnly)) {
    const auto c = static_cast<unsigned char>(text[i]);
    out.append(text, done, i - done);
    switch (c) {
      case '"':
        out += "\\\"";
        break;
      case '\\':
        out += "\\\\";
        break;
      case '\b':
        out += "\\b";
        break;
      case '\t':
        out += "\\t";
        break;
      case '\n':
        out += "\\n";
        break;
      case '\f':
        out += "\\f";
        break;
      case '\r':
        out += "\\r";
        break;
      default: {
        auto [length, point] = utf8::decodeAt(text, i);
        // The loop goes on at i + 1, so this moves i to the character's last byte; otherwise its
        // remaining bytes would be escaped again.
        i += length - 1;
        // Characters above U+FFFF need two escapes. U+1F600 less 0x10000 is 0xf600: its upper
        // bits, 0x3d, give d83d here, and its lower ten, 0x200, give de00 in the line shared with
        // shorter characters.
        if (point > 0xffff) {
          point -= 0x10000;
          fmt::format_to(std::back_inserter(out), "\\u{:04x}", 0xd800 + (point >> 10));
          point = 0xdc00 + (point & 0x3ff);
        }
        fmt::format_to(std::back_inserter(out), "\\u{:04x}", static_cast<std::uint32_t>(point));
      }
    }
    done = i + 1;
  }
  out.append(text, done);
}

void writeString(std::string& out, std::string_view text, bool asciiOnly) {
  out += '"';
  writeEscapedContent(out, text, asciiOnly);
  out += '"';
}

void write(std::string& out, const Value& value, bool asciiOnly) {
  JsonWriter(out, asciiOnly).value(value);
}

std::string toText(const Value& value) {
  std::string out;
  write(out, value);
  return out;
}

namespace {

struct IndentedWriter {
  std::size_t most;
  std::string out = {};
  std::size_t dropped = 0;  // behind the first `most` bytes

  void newLine(std::size_t depth) {
    out.append("\n").append(2 * depth, ' ');
    if (out.size() <= most) return;
    // Once cut, out is exactly `most` bytes long, so later text lands behind the beginning and is
    // counted and cut at the next line. Between two line breaks a single key or value may still
    // exceed the limit.
    dropped += out.size() - most;
    out.resize(most);
  }
  void write(const Value& value, std::size_t level);
};

void IndentedWriter::write(const Value& value, std::size_t level) {
  auto writeAll = [&](char open, char close, const auto& items, auto writeItem) {
    out += open;
    for (bool first = true; const auto& item : items) {
      if (!std::exchange(first, false)) out += ',';
      newLine(level + 1);
      writeItem(item);
    }
    newLine(level);
    out += close;
  };
  // Empty arrays and objects fall through to the compact writer, which gives [] or {} without a
  // line break.
  if (const Array* array = value.array(); array && !array->empty()) {
    writeAll('[', ']', *array, [&](const Value& item) { write(item, level + 1); });
  } else if (const Object* object = value.object(); object && !object->empty()) {
    writeAll('{', '}', *object, [&](const Member& member) {
      writeString(out, member.key);
      out += ": ";
      write(member.value, level + 1);
    });
  } else {
    json::write(out, value);
  }
}

}  // namespace

std::string toIndentedText(const Value& value) {
  // With this limit newLine() never cuts, so the text comes out whole.
  return preview(value, std::string::npos).text;
}

Preview preview(const Value& value, std::size_t most) {
  IndentedWriter writer{.most = most};
  writer.write(value, 0);
  // Must be taken before the resize. For [1] and a limit of 4, out ends with 5 bytes and 2 were
  // dropped, which makes 7. The resize is still needed for what follows the last line break.
  const std::size_t size = writer.out.size() + writer.dropped;
  writer.out.resize(std::min(writer.out.size(), most));
  return {std::move(writer.out), size};
}

// Called before each key, bracket or value that begins something. It leaves the flag set, so
// whatever comes next gets a comma unless open() or key() clears it.
void JsonWriter::separate() {
  if (needsComma_) out_ += ',';
  needsComma_ = true;
}

JsonWriter& JsonWriter::open(char bracket) {
  separate();
  out_ += bracket;
  needsComma_ = false;
  return *this;
}

JsonWriter& JsonWriter::close(char bracket) {
  out_ += bracket;
  needsComma_ = true;
  return *this;
}

JsonWriter& JsonWriter::key(std::string_view name) {
  separate();
  writeString(out_, name, asciiOnly_);
  out_ += ':';
  needsComma_ = false;
  return *this;
}

// The text goes in unchecked, so the caller must pass exactly one JSON value.
JsonWriter& JsonWriter::raw(std::string_view json) {
  separate();
  out_ += json;
  return *this;
}

JsonWriter& JsonWriter::value(std::int64_t value) {
  fmt::format_int text(value);
  return raw({text.data(), text.size()});
}

JsonWriter& JsonWriter::value(std::uint64_t value) {
  fmt::format_int text(value);
  return raw({text.data(), text.size()});
}

JsonWriter& JsonWriter::value(double value) {
  // JSON has no way to write infinity or NaN, so null stands in for them.
  return std::isfinite(value) ? raw(fmt::format("{}", value)) : null();
}

JsonWriter& JsonWriter::value(std::string_view value) {
  separate();
  writeString(out_, value, asciiOnly_);
  return *this;
}

JsonWriter& JsonWriter::value(const Value& value) {
  switch (value.kind()) {
    case Kind::null:
      return null();
    case Kind::boolean:
      // The parameter hides the method of the same name, hence this->.
      return this->value(*value.boolean());
    case Kind::number:
      // The number's own text is used, so 1.0 or 1E+400 comes out as it was read.
      return raw(value.number()->text);
    case Kind::string:
      return this->value(std::string_view(*value.string()));
    case Kind::array:
      beginArray();
      for (const Value& item : *value.array()) this->value(item);
      return endArray();
    case Kind::object:
      beginObject();
      for (const Member& item : *value.object()) key(item.key).value(item.value);
      return endObject();
  }
  return *this;
}

}  // namespace tarv::json
