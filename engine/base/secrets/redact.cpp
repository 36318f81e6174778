/*
 * Finds secrets in a text and replaces them with a mark. SecretFinder moves through the text part
 * by part: plain text is one part, while in JSON nextString makes a part of each string and uses
 * the member name before it to judge the content. next returns one finding at a time and remembers
 * its position, so callers repeat it until it returns nothing. Tool arguments are parsed instead
 * and masked member by member, falling back to the plain text search when they do not parse.
 */
#include "engine/base/secrets/redact.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/secrets/secret_scanner.h"
#include "engine/base/secrets/secret_tokens.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::redact {

namespace {

constexpr std::size_t npos = std::string_view::npos;

// Where a JSON string ends whose content starts here.
std::size_t stringEnd(std::string_view text, std::size_t i) {
  while (i < text.size() && text[i] != '"') i += text[i] == '\\' ? 2 : 1;
  // Skipping an escape as two characters can overshoot when the text is cut off behind a
  // backslash.
  return std::min(i, text.size());
}

// Whether the text is a JSON document or several, whole or cut off; a log line that begins with "[" is none.
bool isJson(std::string_view text) {
  text = text::trim(text);
  if (!text.starts_with('{') && !text.starts_with('[')) return false;
  // Only the characters are checked, not the grammar: outside strings, those of punctuation,
  // numbers, true, false and null may occur. "[INFO]" fails at its "I".
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '"') {
      i = stringEnd(text, i + 1);
    } else if (!std::string_view("{}[],:+-.eE0123456789truefalsn \t\r\n").contains(text[i])) {
      return false;
    }
  }
  return true;
}

}  // namespace

SecretFinder::SecretFinder(std::string_view text, std::size_t position)
    : text_(text), position_(position), isJson_(isJson(text)) {
  // For JSON the part stays empty, which makes the first call of next fetch a string.
  if (!isJson_) part_.end = text.size();
}

std::optional<SecretFinding> SecretFinder::next(std::size_t limit) {
  while (true) {
    while (position_ >= part_.end) {
      if (!isJson_ || !nextString()) return {};
    }
    // A starting position inside a part is kept; one before it moves up to the part's start.
    position_ = std::max(position_, part_.start);
    if (position_ >= limit) return {};
    std::optional<SecretFinding> found;
    if (part_.secret) {
      found = SecretFinding{position_, part_.end - position_, *part_.secret};
    } else {
      std::size_t start = part_.start;
      // The scanner gets only this part, so position and limit are made relative to it and the
      // finding is shifted back. The limit cannot underflow: start is at most position_, which is
      // below limit.
      found = findSecret(text_.substr(start, part_.end - start), position_ - start, limit - start);
      if (found) found->start += start;
    }
    // Continues behind the finding in the same part, or leaves the part when it holds nothing
    // more.
    position_ = found ? found->start + found->length : part_.end;
    if (found) return found;
  }
}

// In JSON each string is searched by itself, so that no secret reaches beyond it, and a member's name may
// tell that all of its text is one.
bool SecretFinder::nextString() {
  // A string's content starts at 1 or later, so a start of 0 means that none was read yet.
  for (std::size_t i = part_.start == 0 ? 0 : part_.end + 1; i < text_.size(); ++i) {
    if (text_[i] != '"') {
      // A name counts only for a string right behind its colon: in "password": ["x"] the bracket
      // drops it.
      if (text_[i] != ':' && !std::string_view(text::blanks).contains(text_[i])) key_ = {};
      continue;
    }
    part_ = {i + 1, stringEnd(text_, i + 1), {}};
    std::string_view content = text_.substr(part_.start, part_.end - part_.start);
    // Taken and cleared at once, so that the name cannot apply to a second string.
    std::string_view key = std::exchange(key_, {});
    std::size_t after = text_.find_first_not_of(text::blanks, part_.end + 1);
    if (after != npos && text_[after] == ':') {
      // A string followed by a colon is a member name: it is kept for the next string, and is
      // itself searched as well.
      key_ = content;
    } else if (content.starts_with(mark)) {
      // Already masked: the name no longer makes the whole text a secret, though its content is
      // still searched.
      return true;
    } else if (text::containsIgnoreCase(key, "password") && std::ranges::all_of(key, text::isWordChar)) {
      part_.secret = SecretKind::passwordField;
    } else if (text::equalsIgnoreCase(key, "cookie") || text::equalsIgnoreCase(key, "set-cookie")) {
      if (startsWithCookie(content)) part_.secret = SecretKind::cookie;
    } else if (text::containsIgnoreCase(key, "api-key") ||
               (text::equalsIgnoreCase(key, "authorization") && text::startsWithIgnoreCase(content, "basic "))) {
      part_.secret = SecretKind::token;
    }
    return true;
  }
  return false;
}

void redactInPlace(std::string& text) {
  SecretFinder finder(text);
  auto found = finder.next();
  if (!found) return;
  std::string out;
  std::size_t done = 0;
  // The finder still reads the old text here, so the masked copy grows separately and replaces it
  // only after the last finding.
  for (; found; found = finder.next()) {
    out.append(text, done, found->start - done).append(mark);
    done = found->start + found->length;
    // The trace gets the kind and the length, not the secret.
    log::trace("tool", "masked a secret: kind={} length={}", static_cast<int>(found->kind), found->length);
  }
  out.append(text, done);
  text = std::move(out);
}

std::string redactSecrets(std::string_view text) {
  std::string out(text);
  redactInPlace(out);
  return out;
}

std::string shortened(std::string_view text, std::size_t maximum) {
  // Masks before cutting, since a secret cut in two might no longer be recognised.
  return text::truncateWithEllipsis(redactSecrets(text), maximum);
}

namespace {

// A name must equal one of these in full, ignoring case; "my_token" does not, so its value is only
// searched.
constexpr std::string_view secretFields[] = {
    "password",      "passwd",       "token",         "api_key",      "apikey",        "secret",
    "secret_key",    "secretkey",    "client_secret", "clientsecret", "access_token",  "accesstoken",
    "refresh_token", "refreshtoken", "auth_token",    "authtoken",    "id_token",      "idtoken",
    "private_key",   "privatekey",   "access_key",    "accesskey",    "authorization", "cookie",
    "set_cookie",    "setcookie",    "credential",    "credentials"};

void redactValue(json::Value& value, bool isWebFetch) {
  if (std::string* text = value.string()) redactInPlace(*text);
  if (json::Array* items = value.array()) {
    for (json::Value& item : *items) redactValue(item, isWebFetch);
  }
  if (json::Object* members = value.object()) {
    for (auto& [key, member] : *members) {
      // Tested before the secret names, and at any depth, since the flag is handed down.
      if (isWebFetch && key == "url") {
        member = member.string() ? allocRedacted(*member.string()) : "[redacted URL]";
      } else if (std::ranges::any_of(secretFields,
                                     [&](auto field) { return text::equalsIgnoreCase(key, field); })) {
        // Replaces the value whatever its type, nested objects and arrays included.
        member = "[REDACTED]";
      } else {
        redactValue(member, isWebFetch);
      }
    }
  }
}

}  // namespace

std::string redactToolArguments(std::string_view toolName, std::string_view arguments) {
  bool isWebFetch = toolName == "web_fetch";
  auto value = json::parse(arguments);
  // Without an object there is no "url" member to find, so nothing of the arguments is kept. The
  // inner quotes make the result a JSON string.
  if (isWebFetch && !(value && value->object())) return "\"[redacted URL]\"";
  if (!value) return redactSecrets(arguments);
  redactValue(*value, isWebFetch);
  return json::toText(*value);
}

}  // namespace tarv::redact
