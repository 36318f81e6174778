/*
 * Reads the Bearer challenge out of a WWW-Authenticate header and handles lists of scopes.
 * parseChallenge() walks the header once: the helpers cut a token or value off the front of the
 * view they are given, so the rest is always what is still unread. A word followed by "=" is a
 * parameter of the scheme before it; any other word starts a new scheme. Broken input is skipped,
 * never reported.
 */
#include "engine/mcp/sign_in/challenge.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::mcp_oauth {
namespace {

constexpr std::string_view separators = " \t\r\n,";

// Empty when the text starts with one of the stop characters; the caller must then move on itself.
std::string_view takeToken(std::string_view& rest) {
  const std::string_view token = rest.substr(0, rest.find_first_of(" \t\r\n,=\""));
  rest.remove_prefix(token.size());
  return token;
}

// A value in quotes or without.
std::string takeValue(std::string_view& rest) {
  std::string value;
  if (!rest.starts_with('"')) {
    value = rest.substr(0, rest.find_first_of(separators));
    rest.remove_prefix(value.size());
    return value;
  }
  rest.remove_prefix(1);
  while (!rest.empty() && rest[0] != '"') {
    // A backslash makes the next character literal, so an escaped quote doesn't end the value.
    if (rest[0] == '\\' && rest.size() > 1) rest.remove_prefix(1);
    value += rest[0];
    rest.remove_prefix(1);
  }
  // Without a closing quote the value runs to the end of the header.
  if (!rest.empty()) rest.remove_prefix(1);
  return value;
}

void setParameter(BearerChallenge& challenge, std::string_view name, const std::string& value) {
  if (text::equalsIgnoreCase(name, "scope")) challenge.scopes = splitScopes(value);
  if (text::equalsIgnoreCase(name, "error")) challenge.error = utf8::prefix(value, 64);
  if (text::equalsIgnoreCase(name, "error_description")) challenge.description = utf8::prefix(value, 240);
  if (text::equalsIgnoreCase(name, "resource_metadata")) challenge.resourceMetadata = value;
}

}  // namespace

BearerChallenge parseChallenge(std::string_view header) {
  BearerChallenge challenge;
  bool inBearer = false;
  for (;;) {
    header.remove_prefix(std::min(header.find_first_not_of(separators), header.size()));
    if (header.empty()) return challenge;
    const std::string_view token = takeToken(header);
    if (token.empty()) {  // no header that anybody should send
      // Steps over a stray "=" or quote, without which the loop would never end.
      header.remove_prefix(1);
      continue;
    }
    header.remove_prefix(std::min(header.find_first_not_of(text::blanks), header.size()));
    if (!header.starts_with('=')) {
      // In 'Basic realm="x", Bearer scope="a b"' the word Basic leaves inBearer false, so realm is
      // ignored; Bearer sets it, and scope gives "a" and "b".
      inBearer = text::equalsIgnoreCase(token, "bearer");
      continue;
    }
    header.remove_prefix(1);
    header.remove_prefix(std::min(header.find_first_not_of(text::blanks), header.size()));
    const std::string value = takeValue(header);
    if (inBearer) setParameter(challenge, token, value);
  }
}

std::vector<std::string> splitScopes(std::string_view text) {
  std::vector<std::string> scopes;
  while (!text.empty()) {
    const std::string_view scope = text::next(text, ' ');
    // Several blanks in a row give empty pieces, which are dropped; addScopes() drops repeated
    // scopes.
    if (!scope.empty()) addScopes(scopes, {std::string(scope)});
  }
  return scopes;
}

std::string joinScopes(const std::vector<std::string>& scopes) {
  std::string text;
  for (const std::string& scope : scopes) text.append(text.empty() ? "" : " ").append(scope);
  return text;
}

void addScopes(std::vector<std::string>& scopes, const std::vector<std::string>& more) {
  for (const std::string& scope : more) {
    if (std::ranges::find(scopes, scope) == scopes.end()) scopes.push_back(scope);
  }
}

}  // namespace tarv::mcp_oauth
