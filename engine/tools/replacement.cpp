/*
 * Works out a file's new content from a list of replacements. find turns one replacement into a
 * Match: the places of its old text, and a new text fitted to the file. applyReplacements first
 * matches each one against the content as it was; add collects the places that don't overlap and
 * change writes them all in one pass. What failed there then runs one by one, in the given order,
 * on the result so far. A Change only points to its text, so the matches must outlive the call of
 * change.
 */
#include "engine/tools/replacement.h"

#include <fmt/format.h>

#include <deque>

#include "engine/conversation/prompt_tags.h"
#include "engine/tools/closest_lines.h"
#include "engine/tools/mutation.h"

namespace tarv::editFile {
namespace {

struct Place {
  std::size_t at, size;
};

// The search goes on behind each hit, so places come in order and don't overlap: "aa" in "aaaa"
// stands at 0 and 2, not at 1. An empty needle has to leave first, since it is found anywhere and
// a step of size 0 would loop without end.
std::vector<Place> placesOf(std::string_view content, std::string_view needle) {
  std::vector<Place> places;
  if (needle.empty()) return places;
  for (std::size_t at = 0; (at = content.find(needle, at)) != content.npos; at += needle.size())
    places.push_back({at, needle.size()});
  return places;
}

// Models copy the engine's own tags as they were shown them, "&lt;" for "<".
std::string unescapeReservedTags(std::string_view text) {
  constexpr std::string_view escaped = "&lt;";
  std::string out;
  for (std::size_t at = 0; (at = text.find(escaped)) != text.npos;) {
    const std::string_view after = text.substr(at + escaped.size());
    out += text.substr(0, at);
    // An escaped bracket that no engine tag follows stays escaped, since it may be the file's own
    // text. A slash in front of the tag name is skipped for the test, so closing tags count too.
    out += conversation::isEngineTagAt(after, after.starts_with('/') ? 1 : 0) ? "<" : escaped;
    text = after;
  }
  return out += text;
}

std::string withCarriageReturns(std::string_view text) {
  std::string out;
  for (char c : text) {
    // A line feed that already has its CR gets no second one, so mixed text comes out with CR LF
    // throughout.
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
  // Without a line feed there are no line ends to follow, so the answer is no.
  return feeds > 0;
}

// Places where the text stands when a line may end in LF or CR LF.
std::vector<Place> placesWithAnyLineEnds(std::string_view content, std::string_view needle) {
  std::string plain;
  std::vector<std::size_t> dropped;  // where in `plain` a CR is missing
  plain.reserve(content.size());
  for (std::size_t i = 0; i < content.size(); ++i) {
    if (content.substr(i, 2) == "\r\n")
      dropped.push_back(plain.size());
    else
      plain += content[i];
  }
  std::string wanted(needle);
  for (std::size_t at = 0; (at = wanted.find("\r\n", at)) != wanted.npos;) wanted.erase(at, 1);
  // Turns a place in `plain` into one in `content` by adding the CRs dropped before it. For
  // "a\r\nb\nc\r\nd" `dropped` is {1, 5}; a match of "a\nb\nc" ends at 5 in `plain`, one CR lies
  // before that, so it ends at 6 in the content. The CR at 5 itself isn't counted, which keeps the
  // line end behind the match whole.
  const auto original = [&](std::size_t at) {
    return at + static_cast<std::size_t>(std::ranges::lower_bound(dropped, at) - dropped.begin());
  };
  std::vector<Place> places = placesOf(plain, wanted);
  for (Place& place : places) {
    const std::size_t start = original(place.at);
    place = {start, original(place.at + place.size) - start};
  }
  return places;
}

struct Match {
  std::vector<Place> places;
  std::string newText;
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
  // Without `quoteFile` the answer gives the count but no line of the file.
  if (!quoteFile) {
    return fmt::format(
        "edit_file failed: old_string is not unique (found {} occurrences), provide more context", count);
  }
  return notUniqueText(content, oldText, count);
}

}  // namespace

// The text comes back unchanged when it has no line feed or already holds a CR, when the file
// isn't CR LF throughout, or when the added CRs would take it over maxFileBytes.
std::string withLineEndsOf(std::string_view file, std::string_view text) {
  if (!text.contains('\n') || text.contains('\r') || !hasOnlyCrLf(file)) return std::string(text);
  std::string converted = withCarriageReturns(text);
  return converted.size() > fileMutation::maxFileBytes ? std::string(text) : converted;
}

namespace {

// Tries the exact text, then the text with engine tags unescaped, then any mix of line ends. A
// later way runs only when the ones before found no place, so a looser match can't displace an
// exact one.
std::expected<Match, std::string> find(std::string_view content, const EditReplacement& replacement,
                                       bool quoteFile) {
  const std::string& oldText = replacement.oldText;
  if (oldText == replacement.newText)
    return std::unexpected("edit_file failed: old_string and new_string are identical");
  // In an empty file an empty old text has one place: the start, with nothing to take away.
  if (oldText.empty() && content.empty()) return Match{{{0, 0}}, replacement.newText};
  if (oldText.empty()) {
    return std::unexpected(
        "edit_file failed: old_string is empty. Give the text that new_string replaces, or use write_file to "
        "replace the whole file.");
  }

  Match match{placesOf(content, oldText), replacement.newText};
  std::string searched = oldText;
  // An old text on a single line says nothing about line ends, so the whole file decides those of
  // the new text.
  if (!match.places.empty() && !oldText.contains('\n'))
    match.newText = withLineEndsOf(content, match.newText);
  if (match.places.empty()) {
    if (std::string plain = unescapeReservedTags(oldText); plain != oldText) {
      match = {placesOf(content, plain), unescapeReservedTags(replacement.newText)};
      if (!match.places.empty()) searched = std::move(plain);
    }
  }
  if (match.places.empty() && oldText.contains('\n') && content.contains("\r\n")) {
    match = {placesWithAnyLineEnds(content, oldText), replacement.newText};
    if (!match.places.empty()) {
      const Place& first = match.places.front();
      // A failure text has to look for what really stands in the file, not for the old text with
      // other line ends. The first place also decides, for all places, whether the new text gets
      // CR LF.
      searched = content.substr(first.at, first.size);
      if (searched.contains("\r\n")) match.newText = withCarriageReturns(match.newText);
    }
  }
  const std::size_t count = match.places.size();
  if (count == 0 || (count > 1 && !replacement.all))
    return std::unexpected(matchFailureText(content, searched, count, quoteFile));
  return match;
}

struct Change {
  Place place;
  const std::string* text;
};

// False, and nothing added, when a place of the match is already changed.
bool add(std::vector<Change>& changes, const Match& match) {
  // Works on a copy, so a refusal leaves `changes` as it was. After sorting by start, comparing
  // neighbours is enough: in "ab" the places of "ab" and "b" overlap, as 0 + 2 > 1, while a place
  // that starts just where the last one ends is accepted.
  std::vector<Change> all = changes;
  for (const Place& place : match.places) all.push_back({place, &match.newText});
  std::ranges::stable_sort(all, {}, [](const Change& change) { return change.place.at; });
  for (std::size_t i = 1; i < all.size(); ++i) {
    if (all[i - 1].place.at + all[i - 1].place.size > all[i].place.at) return false;
  }
  changes = std::move(all);
  return true;
}

// Needs the changes in order and without overlap, as add leaves them, because `done` only moves
// forward through the content.
std::expected<std::string, std::string> change(std::string_view content, std::span<const Change> changes) {
  std::string result;
  std::size_t done = 0;
  for (const Change& change : changes) {
    result.append(content, done, change.place.at - done).append(*change.text);
    done = change.place.at + change.place.size;
    // Ends the growth early; the size check after the loop is then sure to fail.
    if (result.size() > fileMutation::maxFileBytes) break;
  }
  if (result.size() + (content.size() - done) > fileMutation::maxFileBytes) {
    return std::unexpected(
        "edit_file failed: the edit would make the file larger than the 16 MiB limit for edit_file; make the "
        "change with a shell command instead");
  }
  // append returns a reference, so without the move the whole text would be copied.
  return std::move(result.append(content, done));
}

}  // namespace

std::expected<std::string, std::string> applyReplacements(std::string_view content,
                                                          std::span<const EditReplacement> replacements,
                                                          bool quoteFile) {
  // A deque doesn't move its elements when it grows at the end; in a vector they would move and
  // the pointers would dangle.
  std::deque<Match> matches;  // keeps the texts that the changes point to
  std::vector<Change> changes;
  std::vector<const EditReplacement*> later;
  for (const EditReplacement& replacement : replacements) {
    // An error of this round is dropped, as the replacement gets another try below, so quoting the
    // file for it would be wasted work.
    auto match = find(content, replacement, false);
    if (!match || !add(changes, matches.emplace_back(std::move(*match)))) later.push_back(&replacement);
  }
  auto result = change(content, changes);
  for (const EditReplacement* replacement : later) {
    if (!result) break;
    const auto match = find(*result, *replacement, quoteFile);
    if (!match) {
      const auto before = find(content, *replacement, quoteFile);  // tells of the file as it is
      // If the original did hold a usable match, the other changes spoiled it, and the error about
      // the changed text is the one to give.
      return std::unexpected(before ? match.error() : before.error());
    }
    changes.clear();
    // Can't be refused: the list is empty and the places of one match don't overlap.
    add(changes, *match);
    result = change(*result, changes);
  }
  return result;
}

}  // namespace tarv::editFile
