/*
 * Sums up the bytes a call wrote in one phrase: their number, then a JSON shape or a count of
 * lines. describeData tests the nesting, parses, and hands the value to a ShapeWriter made for
 * that one use, which walks it recursively and gathers the shape in a single string. An array is
 * shown by its length and its first element, so differing later elements don't appear, except
 * through the words their members share.
 */
#include "engine/commands/mcp/data_shape.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::mcp_cli {
namespace {

// In bytes. The walk tests it only on entering a value, so the text can overshoot; write() then
// cuts it back and adds the ellipsis.
constexpr std::size_t longestShape = 1500;
constexpr std::size_t mostDepth = 128;

class ShapeWriter {
 public:
  std::string write(const json::Value& value) {
    writeValue(value, 0, nullptr);
    if (out_.size() <= longestShape) return std::move(out_);
    return std::string(utf8::prefix(out_, longestShape)) + "…";
  }

 private:
  void writeValue(const json::Value& value, int depth, const json::Array* siblings) {
    if (out_.size() > longestShape) return;
    if (depth >= 8) {
      out_ += "…";
      return;
    }
    constexpr std::string_view names[] = {"null", "boolean", "number", "string"};
    if (value.kind() < json::Kind::array) {
      out_ += names[static_cast<std::size_t>(value.kind())];
    } else if (const json::Array* items = value.array()) {
      if (items->empty()) {
        out_ += "[]";
        return;
      }
      // The whole array goes along with its first element, so that an object there can look up the
      // values of its members in all the elements.
      out_ += fmt::format("[{} × ", items->size());
      writeValue(items->front(), depth + 1, items);
      out_ += ']';
    } else {
      writeObject(*value.object(), depth, siblings);
    }
  }

  void writeObject(const json::Object& object, int depth, const json::Array* siblings) {
    out_ += '{';
    for (const json::Member& member : object) {
      if (&member != object.data()) out_ += ", ";
      // Keys with characters that the shape itself uses are quoted, or they would read as part of
      // it.
      const bool plain = !member.key.empty() && text::isOneLine(member.key) &&
                         member.key.find_first_of("|\"\\,:{}[]") == member.key.npos;
      if (plain) {
        out_ += member.key;
      } else {
        json::writeString(out_, member.key);
      }
      const std::string words = siblings ? repeatedWords(*siblings, member.key) : "";
      if (!words.empty()) {
        out_.append(": ").append(words);
      } else if (depth <= 1) {
        // Deeper objects show bare keys: [{"a": {"b": 1}}] becomes [1 × {a: {b}}], as the inner
        // object is at depth 2.
        out_ += ": ";
        writeValue(member.value, depth + 1, nullptr);
      }
    }
    out_ += '}';
  }

  // The values of a member that has few short ones in all of the objects: "open"|"closed".
  static std::string repeatedWords(const json::Array& objects, const std::string& key) {
    // "open", "closed", "open" counts 3 values and 2 words, so both words are listed. Three
    // different ids count 3 and 3, and give nothing.
    constexpr std::size_t mostWords = 8, longestWord = 32;
    std::vector<std::string_view> words;
    std::size_t count = 0;
    for (const json::Value& object : objects) {
      const json::Value* value = object.find(key);
      if (!value || value->isNull()) continue;
      if (!value->string() || value->string()->size() > longestWord) return {};
      ++count;
      if (std::ranges::find(words, *value->string()) != words.end()) continue;
      if (words.size() == mostWords) return {};
      words.push_back(*value->string());
    }
    if (words.size() == count) return {};  // nothing repeats
    std::string text;
    for (const std::string_view word : words) {
      if (!text.empty()) text += '|';
      json::writeString(text, word);
    }
    return text;
  }

  std::string out_;
};

}  // namespace

std::string describeData(std::string_view data) {
  if (data.empty()) return "wrote 0 bytes";
  if (json::textNestsDeeperThan(data, mostDepth))
    return fmt::format("wrote {} bytes, nested more than {} levels deep", data.size(), mostDepth);
  if (const auto value = json::parse(data, mostDepth))
    return fmt::format("wrote {} bytes of JSON: {}", data.size(), ShapeWriter().write(*value));
  // A last line without a newline counts too: "a\nb" and "a\nb\n" both have 2 lines.
  const auto lines = std::ranges::count(data, '\n') + (data.ends_with('\n') ? 0 : 1);
  return fmt::format("wrote {} bytes of text in {} lines", data.size(), lines);
}

}  // namespace tarv::mcp_cli
