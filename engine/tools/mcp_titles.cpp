/*
 * Makes a title for people from an MCP tool's name. titleFromToolName() splits the name into
 * server and tool, by the given server where it fits and else at the first underscore, and
 * composeTitle() turns the tool's name into words. No title comes back when there is nothing to
 * split or no word is left.
 */
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/tools/toolbox.h"

namespace tarv::mcpTitles {

std::optional<std::string> titleFromToolName(std::string_view name, std::string_view server) {
  constexpr std::string_view prefix = "mcp_", unknown = "an MCP tool";
  constexpr std::size_t longestName = 63;  // longer ones were shortened by the engine
  if (!name.starts_with(prefix)) return std::nullopt;
  const std::string_view rest = name.substr(prefix.size());
  std::string known(server);
  std::ranges::replace_if(
      known, [](char c) { return !text::isNameChar(c); }, '_');
  known += '_';
  const bool matched = !server.empty() && rest.size() > known.size() && rest.starts_with(known);
  const std::size_t end = matched ? known.size() - 1 : rest.find('_');
  if (end == rest.npos || end == 0) return std::nullopt;

  const std::string_view serverPart = rest.substr(0, end);
  std::string_view toolPart = rest.substr(end + 1);
  const std::string repeated = std::string(serverPart) + "_";
  // "mcp_github_github_search" names its server twice; the tool is then "search".
  if (toolPart.size() > repeated.size() && toolPart.starts_with(repeated))
    toolPart.remove_prefix(repeated.size());
  if (toolPart.empty()) return std::nullopt;
  // Without a matching server, a second underscore leaves open where the server's name ends, as in
  // "a_b_c", so neither part is named.
  if (name.size() > longestName || (!matched && std::ranges::count(rest, '_') != 1))
    return std::string(unknown);
  return composeTitle(serverPart, toolPart);
}

std::optional<std::string> composeTitle(std::string_view server, std::string_view tool) {
  std::string words;
  const auto at = [&](std::size_t i) { return i < tool.size() ? tool[i] : '\0'; };
  for (std::size_t i = 0; i < tool.size(); ++i) {
    // A capital starts a word after a small letter or digit, and the last capital of a run does so
    // before a small letter: "getHTTPUrl" becomes "get http url".
    const char before = i ? tool[i - 1] : '\0';
    const bool startsWord = text::isUpper(tool[i]) && (text::isLower(before) || text::isDigit(before) ||
                                                       (text::isUpper(before) && text::isLower(at(i + 1))));
    if ((tool[i] == '_' || startsWord) && !words.empty() && !words.ends_with(' ')) words += ' ';
    if (tool[i] != '_') words += text::toLower(tool[i]);
  }
  while (words.ends_with(' ')) words.pop_back();
  if (words.empty()) return std::nullopt;
  std::string title(server);
  if (!title.empty()) title[0] = text::toUpper(title[0]);
  return text::sanitized(title) + " to " + text::sanitized(words);
}

}  // namespace tarv::mcpTitles
