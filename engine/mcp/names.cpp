/*
 * Scores names against a query in falling steps, from the whole query found in the name down to a
 * single word of it, and keeps those that share the highest score. findName settles on a name only
 * when it alone leads among names that contain the whole query; otherwise it offers the leaders to
 * choose from.
 */
#include "engine/mcp/names.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::mcp_tools {
namespace {

// The views point into the query's text, so that must outlive them. "git--log" gives "git" and
// "log": the empty piece between the dashes is skipped.
std::vector<std::string_view> tokensOf(std::string_view query) {
  constexpr std::size_t mostTokens = 16;
  std::vector<std::string_view> tokens;
  while (!query.empty() && tokens.size() < mostTokens) {
    const std::size_t end = std::min(query.find_first_of(" -/_"), query.size());
    if (end > 0) tokens.push_back(query.substr(0, end));
    query.remove_prefix(std::min(end + 1, query.size()));
  }
  return tokens;
}

// All characters of the query, in their order, with others between them.
bool isSubsequence(std::string_view name, std::string_view query) {
  // Drops the query's first character at each match, so "gst" is used up by "git status".
  for (const char c : name) {
    if (!query.empty() && text::toLower(c) == text::toLower(query[0])) query.remove_prefix(1);
  }
  return query.empty();
}

}  // namespace

std::uint32_t matchScore(std::string_view name, std::string_view query) {
  if (name.empty() || query.empty()) return 0;
  const auto length = static_cast<std::uint32_t>(query.size());
  if (text::containsIgnoreCase(name, query)) {
    // For "send", "mail/send" gets 120 + 4, but "mail/send_all" only 100 + 4.
    const bool lastPart = name.size() > query.size() && name[name.size() - query.size() - 1] == '/' &&
                          text::equalsIgnoreCase(name.substr(name.size() - query.size()), query);
    return (name.starts_with(query) || lastPart ? 120 : 100) + std::min(length, 50u);
  }
  const auto tokens = tokensOf(query);
  const auto occurs = [&](std::string_view token) { return text::containsIgnoreCase(name, token); };
  if (tokens.size() > 1 && std::ranges::all_of(tokens, occurs)) {
    return 80 + 5 * static_cast<std::uint32_t>(tokens.size());
  }
  if (isSubsequence(name, query)) return 40 + std::min(length, 20u);
  return std::ranges::any_of(tokens, occurs) ? 20 : 0;
}

NameMatch findName(const std::vector<std::string>& names, std::string_view query) {
  constexpr std::size_t mostShown = 4;
  const auto contains = [&](const std::string& name) { return text::containsIgnoreCase(name, query); };
  // Once a name contains the whole query, names that merely resemble it are out.
  const bool contained = !query.empty() && std::ranges::any_of(names, contains);
  std::uint32_t best = 0;
  std::vector<std::string> closest;
  for (const std::string& name : names) {
    if (contained && !contains(name)) continue;
    const std::uint32_t score = matchScore(name, query);
    // A better score makes the names collected so far worthless; equal ones gather.
    if (score > best) closest.clear();
    best = std::max(best, score);
    if (score == best && score > 0) closest.push_back(name);
  }
  if (contained && closest.size() == 1) return {.name = closest[0], .closest = {}};
  if (closest.size() > mostShown) closest.resize(mostShown);
  return {.name = {}, .closest = std::move(closest)};
}

}  // namespace tarv::mcp_tools
