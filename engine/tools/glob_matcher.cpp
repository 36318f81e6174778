/*
 * Breaks globs into segments once, then holds file names and paths against them. `add` does the
 * building: it writes out one pair of braces at a time by calling itself for each alternative, and
 * splits a glob without such braces at its slashes. Names and paths share one wildcard loop, which
 * takes "*" over the bytes of a name and "**" over the parts of a path. A file matches when one
 * glob of the matcher fits.
 */
#include "engine/tools/glob_matcher.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"

namespace tarv {
namespace {

constexpr std::size_t maxBytes = 4096, maxAlternatives = 256;

// Both for names and for paths: on a mismatch the last star takes one unit more. `fits` answers how many
// units of the text a part of the pattern takes; 0: it doesn't fit.
template <class Pattern, class Text, class IsStar, class Fits>
bool matchWithStars(const Pattern& pattern, const Text& text, IsStar isStar, Fits fits) {
  // `star` at pattern.size() means that no star was met yet. With "a*bc" on "abbc" the "c" fails
  // at the second "b", so `p` returns to just behind the star and `t` to `retry`, now 2, from
  // where the rest fits.
  std::size_t p = 0, t = 0, star = pattern.size(), retry = 0;
  while (t < text.size()) {
    if (p < pattern.size() && isStar(pattern[p])) {
      star = p++;
      retry = t;
    } else if (const std::size_t taken = p < pattern.size() ? fits(pattern[p], text, t) : 0) {
      ++p, t += taken;
    } else if (star < pattern.size()) {
      p = star + 1;
      t = ++retry;
    } else {
      return false;
    }
  }
  while (p < pattern.size() && isStar(pattern[p])) ++p;
  return p == pattern.size();
}

bool matchName(std::string_view pattern, std::string_view name) {
  return matchWithStars(
      pattern, name, [](char p) { return p == '*'; },
      [](char p, std::string_view text, std::size_t at) -> std::size_t {
        // "?" takes a whole UTF-8 character, so two bytes for "é"; other pattern bytes take one
        // equal byte.
        return p == '?' ? utf8::decodeAt(text, at).length : p == text[at];
      });
}

bool matchPath(const std::vector<std::string>& segments, std::string_view path) {
  std::vector<std::string_view> parts;
  while (!path.empty()) parts.push_back(text::next(path, '/'));
  return matchWithStars(
      segments, parts, [](const std::string& segment) { return segment == "**"; },
      [](const std::string& segment, const auto& names, std::size_t at) -> std::size_t {
        return matchName(segment, names[at]);
      });
}

// Cuts at the commas that stand in no braces.
std::vector<std::string_view> alternatives(std::string_view list) {
  std::vector<std::string_view> found;
  std::size_t start = 0;
  int depth = 0;
  for (std::size_t i = 0; i <= list.size(); ++i) {
    // The end of the list counts as a last comma: "*.{h,cpp},*.md" gives "*.{h,cpp}" and "*.md",
    // and an empty list gives one empty entry.
    if (i == list.size() || (list[i] == ',' && depth == 0)) {
      found.push_back(list.substr(start, i - start));
      start = i + 1;
    } else {
      depth += (list[i] == '{') - (list[i] == '}');
    }
  }
  return found;
}

// The first pair of braces that holds a comma: {0, 0} when there is none.
std::pair<std::size_t, std::size_t> findBraces(std::string_view glob) {
  for (std::size_t open = glob.find('{'); open != glob.npos; open = glob.find('{', open + 1)) {
    int depth = 0;
    for (std::size_t i = open; i < glob.size(); ++i) {
      depth += (glob[i] == '{') - (glob[i] == '}');
      if (depth > 0) continue;
      // A pair without a comma of its own stays literal, and the search goes on at the next "{",
      // which may lie inside it.
      if (alternatives(glob.substr(open + 1, i - open - 1)).size() > 1) return {open, i};
      break;
    }
  }
  return {};
}

}  // namespace

Result<GlobMatcher> GlobMatcher::make(std::string_view glob, bool wholePath) {
  GlobMatcher matcher;
  TRY(matcher.add(std::string(glob), wholePath));
  return matcher;
}

Result<GlobMatcher> GlobMatcher::makeFromList(std::string_view globs) {
  GlobMatcher matcher;
  for (const std::string_view glob : alternatives(globs))
    TRY(matcher.add(std::string(text::trim(glob)), false));
  return matcher;
}

Result<> GlobMatcher::add(std::string text, bool wholePath) {
  if (text.size() > maxBytes || globs_.size() == maxAlternatives) return fail(Error::PatternTooLong);
  // `close` is 0 only when no pair was found. "{a,b}.{c,d}" first becomes "a.{c,d}" and "b.{c,d}",
  // then four globs.
  if (const auto [open, close] = findBraces(text); close) {
    for (const std::string_view one : alternatives(std::string_view(text).substr(open + 1, close - open - 1)))
      TRY(add(text.substr(0, open).append(one).append(text, close + 1), wholePath));
    return {};
  }
  // Decided before "./" is dropped, so "./a.cpp" still matches only at the top folder.
  Glob glob{.wholePath = wholePath || text.contains('/')};
  std::string_view rest = text;
  while (rest.starts_with("./")) rest.remove_prefix(2);
  // Runs at least once: even an empty glob gets a segment, which both `matches` rely on.
  do {
    glob.segments.emplace_back(text::next(rest, '/'));
  } while (!rest.empty());
  if (text.ends_with('/')) glob.segments.emplace_back();  // a folder, and we match files
  globs_.push_back(std::move(glob));
  return {};
}

bool GlobMatcher::matches(const walk::File& file) const {
  return std::ranges::any_of(globs_, [&](const Glob& glob) {
    // Most files fail by their own name already.
    const std::string& last = glob.segments.back();
    const bool named = (last == "**" && glob.wholePath) || matchName(last, file.name);
    return named && (!glob.wholePath || matchPath(glob.segments, file.path()));
  });
}

bool GlobMatcher::matches(std::string_view path) const {
  return std::ranges::any_of(globs_, [&](const Glob& glob) {
    return glob.wholePath ? matchPath(glob.segments, path) : matchName(glob.segments[0], paths::name(path));
  });
}

}  // namespace tarv
