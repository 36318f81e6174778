#include "engine/tools/replacement.h"

#include <fmt/format.h>

#include "engine/conversation/prompt_tags.h"
#include "engine/tools/closest_lines.h"
#include "engine/tools/mutation.h"

namespace tarv::editFile {
namespace {

std::size_t countOccurrences(std::string_view content, std::string_view needle) {
  std::size_t count = 0;
  if (needle.empty()) return count;
  for (std::size_t at = 0; (at = content.find(needle, at)) != content.npos; at += needle.size()) ++count;
  return count;
}

// Models copy the engine's own tags as they were shown them, "&lt;" for "<".
std::string unescapeReservedTags(std::string_view text) {
  constexpr std::string_view escaped = "&lt;";
  std::string out;
  for (std::size_t at = 0; (at = text.find(escaped)) != text.npos;) {
    const std::string_view after = text.substr(at + escaped.size());
    out += text.substr(0, at);
    out += conversation::isEngineTagAt(after, after.starts_with('/') ? 1 : 0) ? "<" : escaped;
    text = after;
  }
  return out += text;
}

std::string withCarriageReturns(std::string_view text) {
  std::string out;
  for (char c : text) {
    if (c == '\n' && !out.ends_with('\r')) out += '\r';
    out += c;
  }
  return out;
}

// Whether every line but the last, which may have no end, ends with CR LF.
bool hasOnlyCrLf(std::string_view text) {
  std::size_t feeds = 0;
  for (std::size_t at = 0; (at = text.find('\n', at)) != text.npos; ++at, ++feeds) {
    if (at == 0 || text[at - 1] != '\r') return false;
  }
  return feeds > 0;
}

struct Match {
  std::string_view oldText, newText;
  std::size_t count = 0;
};

// What the model is told when the old text was found `count` times: not at all, or more than once.
std::string matchFailureText(std::string_view content, std::string_view oldText, std::size_t count,
                             bool quoteFile) {
  if (count == 0) {
    const auto closest = quoteFile ? closestLines(content, oldText) : std::nullopt;
    if (!closest) {
      return "edit_file failed: old_string not found in file. Re-read the file to see its current contents; "
             "if the change is already applied, do not retry this edit.";
    }
    const bool one = closest->first == closest->last;
    return fmt::format(
        "edit_file failed: old_string not found in file; the closest match is {}.\n{} currently "
        "read{}:\n{}\nIf the change is already applied, do not retry this edit.",
        one ? fmt::format("line {}", closest->first)
            : fmt::format("lines {}-{}", closest->first, closest->last),
        one ? "It" : "They", one ? "s" : "", closest->text);
  }
  if (!quoteFile) {
    return fmt::format(
        "edit_file failed: old_string is not unique (found {} occurrences), provide more context", count);
  }
  return notUniqueText(content, oldText, count);
}

}  // namespace

std::string withLineEndsOf(std::string_view file, std::string_view text) {
  if (!text.contains('\n') || text.contains('\r') || !hasOnlyCrLf(file)) return std::string(text);
  std::string converted = withCarriageReturns(text);
  return converted.size() > fileMutation::maxFileBytes ? std::string(text) : converted;
}

std::expected<std::string, std::string> applyReplacement(std::string_view content,
                                                         const EditReplacement& replacement, bool quoteFile) {
  if (replacement.oldText == replacement.newText)
    return std::unexpected("edit_file failed: old_string and new_string are identical");

  Match match{replacement.oldText, replacement.newText, countOccurrences(content, replacement.oldText)};
  std::string oldText, newText;
  if (match.count && !replacement.oldText.contains('\n')) {
    newText = withLineEndsOf(content, replacement.newText);
    match.newText = newText;
  }
  auto tryForm = [&](std::string (*form)(std::string_view)) {
    if (match.count) return;
    std::string changed = form(replacement.oldText);
    if (changed == replacement.oldText) return;
    const std::size_t count = countOccurrences(content, changed);
    if (count == 0) return;
    oldText = std::move(changed);
    newText = form(replacement.newText);
    match = {oldText, newText, count};
  };
  tryForm(unescapeReservedTags);
  if (content.contains("\r\n")) tryForm(withCarriageReturns);

  if (match.count == 0 || (match.count > 1 && !replacement.all))
    return std::unexpected(matchFailureText(content, match.oldText, match.count, quoteFile));

  // The sizes can't overflow: both texts and the content are files or arguments in memory.
  const std::size_t size = content.size() - match.count * match.oldText.size();
  if (match.newText.size() > 0 &&
      (fileMutation::maxFileBytes < size ||
       (fileMutation::maxFileBytes - size) / match.newText.size() < match.count)) {
    return std::unexpected(
        "edit_file failed: the edit would make the file larger than the 16 MiB limit for edit_file; make the "
        "change with a shell command instead");
  }
  std::string result;
  result.reserve(size + match.count * match.newText.size());
  std::size_t done = 0;
  for (std::size_t at = 0; (at = content.find(match.oldText, done)) != content.npos;) {
    result.append(content, done, at - done).append(match.newText);
    done = at + match.oldText.size();
  }
  return result.append(content, done);
}

}  // namespace tarv::editFile
