/*
 * Reads a JSON text strictly and, if that fails, once more with comments and trailing commas
 * blanked out. Both readings go through the same parser and then merge repeated members, so
 * callers see one value per name either way. If the second reading fails too, the error of the
 * first is returned, so its line and column fit the text before any blanking.
 */
#include "engine/code/json_file.h"

#include <fmt/format.h>

#include <unordered_map>

#include "engine/base/json/json_document.h"
#include "engine/base/text/text.h"

namespace tarv::code_tools {
namespace {

// Works from the inside out and packs the kept members to the front: {"a":1,"b":2,"a":3} becomes
// {"a":3,"b":2}.
void mergeRepeats(json::Value& value) {
  if (json::Array* items = value.array()) std::ranges::for_each(*items, mergeRepeats);
  json::Object* members = value.object();
  if (!members) return;
  std::unordered_map<std::string_view, std::size_t> places;
  std::size_t kept = 0;
  for (std::size_t i = 0; i < members->size(); ++i) {
    json::Member& member = (*members)[i];
    mergeRepeats(member.value);
    const auto known = places.find(member.key);
    if (known != places.end()) {
      (*members)[known->second].value = std::move(member.value);
      continue;
    }
    if (kept != i) (*members)[kept] = std::move(member);
    // The key is viewed in its final slot, after the move, since moving a short string can change
    // where its characters lie. Kept slots are not moved again, so the views hold until the loop
    // ends.
    places.emplace((*members)[kept].key, kept);
    ++kept;
  }
  members->resize(kept);
}

std::string describe(Error error, std::string_view text, const char* stoppedAt) {
  if (error == Error::TooDeep) return fmt::format("it nests deeper than {} levels", json::maxDepth);
  const std::string_view read(text.data(), stoppedAt);
  const std::size_t lineStart = read.rfind('\n') + 1;
  return fmt::format("{} at line {}, column {}",
                     read.size() == text.size() ? "the file ends early" : "unexpected character",
                     1 + std::ranges::count(read, '\n'), 1 + read.size() - lineStart);
}

std::expected<json::Value, std::string> readStrictly(std::string_view text) {
  json::Document document;
  const auto root = document.parse(text);
  if (!root) return std::unexpected(describe(root.error(), text, document.stoppedAt()));
  json::Value value = root->value();
  mergeRepeats(value);
  return value;
}

// Calls visit(text, i) for each character outside of strings; it answers where to go on.
template <class Visit>
void outsideStrings(std::string& text, Visit visit) {
  for (std::size_t i = 0; i < text.size();) {
    if (text[i] != '"') {
      // The answer must lie beyond i, or the loop would stay on the same character.
      i = visit(i);
      continue;
    }
    // A backslash skips the character after it, so an escaped quote does not end the string. A
    // string left open runs i past the end, which also ends the outer loop.
    for (++i; i < text.size() && text[i] != '"'; ++i) i += text[i] == '\\';
    ++i;
  }
}

// Spaces in place of what JSON lacks, so that everything else keeps its place.
std::string withoutExtras(std::string text) {
  outsideStrings(text, [&](std::size_t i) {
    const std::string_view rest = std::string_view(text).substr(i);
    std::size_t length = 0;
    if (rest.starts_with("//")) {
      length = rest.find('\n');
    } else if (rest.starts_with("/*")) {
      length = rest.find("*/", 2);
      if (length != rest.npos) length += 2;
    } else {
      return i + 1;
    }
    // A comment with no end has length npos, which is cut here to the rest of the text.
    const std::size_t end = i + std::min(length, rest.size());
    for (; i < end; ++i) {
      if (text[i] != '\n') text[i] = ' ';
    }
    return end;
  });
  outsideStrings(text, [&](std::size_t i) {
    if (text[i] == ',') {
      const std::size_t next = text.find_first_not_of(text::wideBlanks, i + 1);
      if (next != text.npos && (text[next] == ']' || text[next] == '}')) text[i] = ' ';
    }
    return i + 1;
  });
  return text;
}

}  // namespace

std::expected<JsonFile, std::string> readJson(std::string_view text) {
  // A byte order mark at the front is dropped, and error columns count from behind it.
  if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
  auto strict = readStrictly(text);
  if (strict) return JsonFile{.value = std::move(*strict)};
  auto lenient = readStrictly(withoutExtras(std::string(text)));
  // The mark is also set when a trailing comma was all that needed blanking.
  if (lenient) return JsonFile{.value = std::move(*lenient), .comments = true};
  return std::unexpected(std::move(strict.error()));
}

}  // namespace tarv::code_tools
