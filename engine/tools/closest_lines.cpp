#include "engine/tools/closest_lines.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"

namespace tarv::editFile {
namespace {

constexpr std::size_t mostOldLines = 256, mostFileLines = 100'000;
constexpr std::size_t mostQuotedLines = 40, mostQuotedBytes = 4096;
constexpr std::size_t mostExcerpts = 3, mostExcerptBytes = 2048, mostNamedLines = 5;

std::string_view trimmed(std::string_view line) {
  return text::trim(line, " \t\r");
}

std::string_view withoutLineEnd(std::string_view text) {
  if (text.ends_with('\n')) text.remove_suffix(1);
  if (text.ends_with('\r')) text.remove_suffix(1);
  return text;
}

std::size_t lineStart(std::string_view content, std::size_t at) {
  const std::size_t feed = at == 0 ? content.npos : content.rfind('\n', at - 1);
  return feed == content.npos ? 0 : feed + 1;
}

struct Lines {
  std::vector<std::string_view> trimmed;
  std::vector<std::size_t> starts;  // one more than lines: the end of the text
};

std::optional<Lines> fileLines(std::string_view content) {
  Lines lines;
  std::size_t at = 0;
  do {
    if (lines.trimmed.size() == mostFileLines) return std::nullopt;
    const std::size_t end = std::min(content.find('\n', at), content.size());
    lines.starts.push_back(at);
    lines.trimmed.push_back(trimmed(content.substr(at, end - at)));
    at = end + 1;
  } while (at < content.size());
  lines.starts.push_back(content.size());
  return lines;
}

// Each file line that equals an old line votes for the place at which the two would stand side by side.
std::optional<std::size_t> startByVotes(const Lines& file, const std::vector<std::string_view>& old) {
  std::unordered_map<std::string_view, std::vector<std::size_t>> oldAt;
  for (std::size_t j = 0; j < old.size(); ++j) {
    if (old[j].size() >= 4) oldAt[old[j]].push_back(j);
  }
  std::vector<std::uint32_t> votes(file.trimmed.size() + old.size());
  std::optional<std::size_t> best;
  for (std::size_t i = 0; i < file.trimmed.size(); ++i) {
    const auto found = oldAt.find(file.trimmed[i]);
    if (found == oldAt.end()) continue;
    for (std::size_t j : found->second) {
      const std::size_t place = i + old.size() - 1 - j;
      ++votes[place];
      if (!best || votes[place] > votes[*best]) best = place;
    }
  }
  if (!best) return std::nullopt;
  return *best >= old.size() - 1 ? *best - (old.size() - 1) : 0;
}

// No line is the same: the one that begins or ends most like the longest old line.
std::optional<std::size_t> startByLikeness(const Lines& file, const std::vector<std::string_view>& old) {
  const auto longest = std::ranges::max_element(old, {}, &std::string_view::size);
  if (longest->size() < 8) return std::nullopt;
  std::size_t bestScore = 0, bestLine = 0;
  for (std::size_t i = 0; i < file.trimmed.size(); ++i) {
    const std::string_view line = file.trimmed[i];
    const auto head = std::ranges::mismatch(line, *longest).in1 - line.begin();
    const auto tail =
        std::mismatch(line.rbegin(), line.rend(), longest->rbegin(), longest->rend()).first - line.rbegin();
    const auto score = static_cast<std::size_t>(std::max(head, tail));
    if (score > bestScore) bestScore = score, bestLine = i;
  }
  if (bestScore < 8 || 2 * bestScore < longest->size()) return std::nullopt;
  const auto before = static_cast<std::size_t>(longest - old.begin());
  return bestLine >= before ? bestLine - before : 0;
}

}  // namespace

std::optional<LineRange> closestLines(std::string_view content, std::string_view oldText) {
  while (oldText.ends_with('\n')) oldText.remove_suffix(1);
  std::vector<std::string_view> old;
  do {
    old.push_back(trimmed(text::next(oldText, '\n')));
  } while (!oldText.empty() && old.size() < mostOldLines);

  const auto file = fileLines(content);
  if (!file) return std::nullopt;
  auto start = startByVotes(*file, old);
  if (!start) start = startByLikeness(*file, old);
  if (!start) return std::nullopt;

  const std::size_t lines = std::min({old.size(), file->trimmed.size() - *start, mostQuotedLines});
  for (std::size_t last = *start + lines; last > *start; --last) {
    const std::string_view text =
        withoutLineEnd(content.substr(file->starts[*start], file->starts[last] - file->starts[*start]));
    if (text.size() <= mostQuotedBytes) return LineRange{*start + 1, last, text};
  }
  return std::nullopt;
}

std::string notUniqueText(std::string_view content, std::string_view oldText, std::size_t count) {
  struct Place {
    std::size_t at, line;
  };
  std::vector<Place> places;  // the first of each line
  std::size_t line = 1, counted = 0;
  for (std::size_t at = 0; (at = content.find(oldText, at)) != content.npos; at += oldText.size()) {
    line += static_cast<std::size_t>(std::count(content.begin() + static_cast<std::ptrdiff_t>(counted),
                                                content.begin() + static_cast<std::ptrdiff_t>(at), '\n'));
    counted = at;
    if (!places.empty() && places.back().line == line) continue;
    places.push_back({at, line});
    if (places.size() > mostNamedLines) break;
  }
  const bool more = places.size() > mostNamedLines;
  if (more) places.pop_back();
  std::string named;
  for (const Place& place : places) named += fmt::format("{}{}", named.empty() ? "" : ", ", place.line);
  std::string text = fmt::format(
      "edit_file failed: old_string is not unique (found {} occurrences, on line{} {}{}), provide more "
      "context",
      count, places.size() == 1 ? "" : "s", named, more ? ", ..." : "");

  std::size_t excerpts = 0, bytes = 0, quotedTo = 0;
  for (const Place& place : places) {
    if (excerpts == mostExcerpts) break;
    if (excerpts && place.at < quotedTo) continue;
    std::size_t start = lineStart(content, place.at), first = place.line;
    for (int above = 0; above < 2 && start > 0; ++above, --first) start = lineStart(content, start - 1);
    while (excerpts && start < quotedTo) {
      start = content.find('\n', start) + 1;
      ++first;
    }
    std::size_t end = place.at + oldText.size();
    end = oldText.ends_with('\n') ? end - 1 : std::min(content.find('\n', end), content.size());
    std::string_view excerpt = content.substr(start, end - start);
    if (excerpt.ends_with('\r')) excerpt.remove_suffix(1);
    bytes += excerpt.size();
    if (bytes > mostExcerptBytes) break;
    const auto feeds = static_cast<std::size_t>(std::ranges::count(excerpt, '\n'));
    text += feeds ? fmt::format("\nLines {}-{} read:\n", first, first + feeds)
                  : fmt::format("\nLine {} reads:\n", first);
    text += excerpt;
    quotedTo = end + 1;
    ++excerpts;
  }
  return text;
}

}  // namespace tarv::editFile
