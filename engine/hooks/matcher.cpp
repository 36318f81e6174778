/*
 * Turns a matcher's text into one of three forms and holds subjects against it. Empty text and "*"
 * leave both members empty, which accepts everything; word characters and "|" give a list of
 * names, compared whole; anything else becomes a regular expression.
 */
#include "engine/hooks/matcher.h"

#include "engine/base/text/text.h"

namespace tarv::hooks {

Result<Matcher> Matcher::compile(std::string_view text) {
  constexpr std::size_t longest = 1024;
  if (text.size() > longest) return fail(Error::MatcherTooLong);
  Matcher matcher;
  if (text.empty() || text == "*") return matcher;
  const auto isNameByte = [](char c) { return text::isWordChar(c) || c == '|'; };
  if (std::ranges::all_of(text, isNameByte)) {
    while (!text.empty()) {
      const std::string_view name = text::next(text, '|');
      if (!name.empty()) matcher.names_.emplace_back(name);
    }
    // Text such as "|" names nothing, and an empty list would accept every subject.
    if (matcher.names_.empty()) return fail(Error::InvalidMatcher);
    return matcher;
  }
  auto pattern = regex::compile(text);
  if (!pattern)
    return fail(pattern.error() == Error::InvalidPattern ? Error::InvalidMatcher : Error::MatcherTooLong);
  matcher.pattern_ = std::make_shared<const regex::Program>(std::move(*pattern));
  return matcher;
}

bool Matcher::accepts(std::string_view subject) const {
  if (pattern_) return pattern_->matches(subject);
  return names_.empty() || std::ranges::find(names_, subject) != names_.end();
}

}  // namespace tarv::hooks
