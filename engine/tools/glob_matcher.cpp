#include "engine/tools/glob_matcher.h"

#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv {
namespace {

// Both for names and for paths: on a mismatch the last star takes one unit more.
template <class Pattern, class Text, class IsStar, class Fits>
bool matchWithStars(const Pattern& pattern, const Text& text, IsStar isStar, Fits fits) {
  std::size_t p = 0, t = 0, star = pattern.size(), retry = 0;
  while (t < text.size()) {
    if (p < pattern.size() && isStar(pattern[p])) {
      star = p++;
      retry = t;
    } else if (p < pattern.size() && fits(pattern[p], text[t])) {
      ++p, ++t;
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
      pattern, name, [](char p) { return p == '*'; }, [](char p, char c) { return p == c || p == '?'; });
}

}  // namespace

Result<GlobMatcher> GlobMatcher::make(std::string glob) {
  if (glob.size() > 4096) return fail(Error::PatternTooLong);
  GlobMatcher matcher;
  std::string_view rest = glob;
  matcher.wholePath_ = rest.contains('/');
  do {
    matcher.segments_.emplace_back(text::next(rest, '/'));
  } while (!rest.empty());
  if (glob.ends_with('/')) matcher.segments_.emplace_back();  // a folder, and we match files
  return matcher;
}

bool GlobMatcher::matches(const walk::File& file) const {
  if (!wholePath_) return matchName(segments_[0], file.name);
  // Most files fail by their own name already.
  const std::string& last = segments_.back();
  return (last == "**" || matchName(last, file.name)) && matchesPath(file.path());
}

bool GlobMatcher::matches(std::string_view path) const {
  return wholePath_ ? matchesPath(path) : matchName(segments_[0], paths::name(path));
}

bool GlobMatcher::matchesPath(std::string_view path) const {
  std::vector<std::string_view> parts;
  while (!path.empty()) parts.push_back(text::next(path, '/'));
  return matchWithStars(
      segments_, parts, [](const std::string& segment) { return segment == "**"; }, matchName);
}

}  // namespace tarv
