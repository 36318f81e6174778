/*
 * Decides which permission rule holds for a call. evaluateRules() goes from the last rule to the
 * first and returns the action of the first that fits() accepts, so later rules override earlier
 * ones. fits() chooses the comparison by subject: hosts, commands, paths or plain text. Allow
 * rules are matched more strictly than ask and deny rules, which may also match through other
 * names and parts of the subject. isToolDeniedOutright() uses the same evaluation to tell whether
 * a tool is refused whatever it is called with.
 */
#include "engine/permissions/rules.h"

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/base/text/utf8.h"
#include "engine/permissions/shell_words.h"

namespace tarv::permissions {
namespace {

constexpr std::string_view domainMark = "domain:";

// With `quotes`, wildcards between single quotes stand for themselves.
bool wildcardMatches(std::string_view pattern, std::string_view subject, bool quotes = false) {
  std::size_t p = 0, s = 0, retryPattern = pattern.npos, retrySubject = 0;
  bool quoted = false;
  while (s < subject.size()) {
    const char c = p < pattern.size() ? pattern[p] : '\0';
    if (p < pattern.size() && c == '*' && !quoted) {
      // Remembers the place after the last star and where in the subject it began. On a mismatch
      // the star takes one more byte and matching resumes there: `a*c` on `abcc` first ends at the
      // third byte, then goes back and ends at the fourth.
      retryPattern = ++p;
      retrySubject = s;
    } else if (p < pattern.size() && (c == subject[s] || (c == '?' && !quoted))) {
      if (quotes && c == '\'') quoted = !quoted;
      ++p;
      ++s;
    } else if (retryPattern != pattern.npos) {
      p = retryPattern;
      s = ++retrySubject;
      // Only a star outside quotes is remembered, so going back to it always lands outside quotes.
      quoted = false;
    } else {
      return false;
    }
  }
  while (p < pattern.size() && pattern[p] == '*' && !quoted) ++p;
  return p == pattern.size();
}

bool hasWildcard(std::string_view pattern) {
  return pattern.find_first_of("*?") != pattern.npos;
}

// Wildcards count only between plain commands: `git *` allows `git status` but not `git status; rm
// x`, since the semicolon makes it more than one command. Without a wildcard the text must be
// equal.
bool allowsCommand(std::string_view pattern, std::string_view command) {
  if (pattern == "*") return true;  // who allows every command means every one
  if (!hasWildcard(pattern)) return pattern == command;
  return isPlainShellCommand(pattern, true) && isPlainShellCommand(command, false) &&
         wildcardMatches(pattern, command, true);
}

// The subject must already begin with `domain:`, which evaluateRules() has checked; the prefix is
// cut off here unseen.
bool refusesHost(std::string_view pattern, std::string_view subject) {
  if (pattern == "*") return true;
  if (!pattern.starts_with(domainMark)) return false;
  const std::string host = url::canonicalHost(pattern.substr(domainMark.size()));
  return host.size() <= 253 && wildcardMatches(host, subject.substr(domainMark.size()));
}

bool namesTool(const PermissionRule& rule, std::span<const std::string> names) {
  // Only the rule's side goes through toolWord(), so a rule for `write` meets a call by the name
  // `edit`.
  const std::string word = toolWord(rule.permission);
  return std::ranges::any_of(
      names, [&](const std::string& name) { return wildcardMatches(word, text::lowered(name)); });
}

// The pattern as paths are written here: from the workspace, or absolute.
std::string pathPattern(std::string_view pattern, std::string_view workspace) {
  std::string path(pattern);
  if (path.starts_with("~/")) path.replace(0, 1, env::homeDir().value_or("~"));
  if (path == workspace) return ".";
  const std::string top = std::string(workspace) + (workspace.ends_with('/') ? "" : "/");
  if (path.starts_with(top)) path.erase(0, top.size());
  while (path.starts_with("./")) path.erase(0, 2);
  if (path.empty()) return ".";
  if (path.size() > 1 && path.ends_with('/')) path += "**";
  return path;
}

bool fitsPath(std::string_view pattern, std::string_view path) {
  constexpr std::string_view anyFolder = "**/";
  return patternMatches(pattern, path) ||
         (pattern.starts_with(anyFolder) && patternMatches(pattern.substr(anyFolder.size()), path));
}

// Ask and deny rules also hold for what lies below a folder that they name.
bool fitsFile(const PermissionRule& rule, const RuleSubject& subject) {
  const std::string pattern = pathPattern(rule.pattern, subject.workspace);
  if (fitsPath(pattern, subject.text)) return true;
  if (rule.action == RuleAction::allow) return false;
  // `.` is the workspace itself and so covers each relative path; an absolute one lies outside it.
  return (pattern == "." && !subject.text.starts_with('/')) ||
         std::ranges::any_of(subject.parts, [&](const std::string& part) { return fitsPath(pattern, part); });
}

bool fits(const PermissionRule& rule, const RuleSubject& subject) {
  const bool allow = rule.action == RuleAction::allow;
  if (subject.kind() == "web_fetch") {
    // To allow a fetch, a rule must name the tool and the host exactly, without wildcards. To
    // refuse one, wildcards will do in both.
    if (allow)
      return toolWord(rule.permission) == "web_fetch" && isExactDomain(rule.pattern) &&
             rule.pattern == subject.text;
    return wildcardMatches(toolWord(rule.permission), "web_fetch") && refusesHost(rule.pattern, subject.text);
  }
  // The names in `refusedAs` count for ask and deny rules only, so they can never widen what is
  // allowed.
  if (!namesTool(rule, subject.names) && (allow || !namesTool(rule, subject.refusedAs))) return false;
  if (allow && subject.command) return allowsCommand(rule.pattern, subject.text);
  if (!subject.workspace.empty()) return fitsFile(rule, subject);
  if (patternMatches(rule.pattern, subject.text)) return true;
  return !allow && std::ranges::any_of(subject.parts, [&](const std::string& part) {
    return patternMatches(rule.pattern, part);
  });
}

}  // namespace

bool patternMatches(std::string_view pattern, std::string_view subject) {
  constexpr std::string_view below = "/**";
  if (pattern.ends_with(below)) {
    const std::string_view base = pattern.substr(0, pattern.size() - below.size());
    if (base.empty() && subject.starts_with('/')) return true;
    if (!base.empty() && subject.starts_with(base) &&
        (subject.size() == base.size() || subject[base.size()] == '/'))
      return true;
  }
  return wildcardMatches(pattern, subject);
}

std::string toolWord(std::string_view name) {
  std::string word = text::lowered(name);
  return word == "write" ? "edit" : word;
}

// Accepts only what is on its list, so an unknown character makes a command not plain. `echo
// 'a;b'` passes and `echo a;b` does not; an assignment in front, a blank at either end or an empty
// text fails as well.
bool isPlainShellCommand(std::string_view text, bool allowWildcards) {
  if (!text::isValidUtf8(text)) return false;
  if (!permissions::assignedName(text.substr(0, text.find_first_of(" \t"))).empty()) return false;
  bool inWord = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == ' ' || c == '\t') {
      if (!inWord) return false;
      while (i + 1 < text.size() && (text[i + 1] == ' ' || text[i + 1] == '\t')) ++i;
      inWord = false;
      continue;
    }
    inWord = true;
    if (c == '\'') {
      const std::size_t end = text.find('\'', i + 1);
      if (end == text.npos) return false;
      const std::string_view quoted = text.substr(i + 1, end - i - 1);
      if (std::ranges::any_of(quoted, [](char q) { return q == '\0' || q == '\r' || q == '\n'; }))
        return false;
      // Goes on behind the closing quote with the word still open, so `a'b c'd` is one word.
      i = end;
    } else if (!text::isWordChar(c) && static_cast<unsigned char>(c) < 0x80 &&
               !std::string_view("%+,-./:=@").contains(c) && !(allowWildcards && (c == '*' || c == '?'))) {
      return false;
    }
  }
  return inWord;
}

bool isValidRuleHost(std::string_view host) {
  if (host.starts_with('[')) return std::ranges::none_of(host, text::isUpper) && url::hostAddress(host);
  // Starts as if after a dot, so that one check refuses an empty host, a leading dot and two dots
  // in a row; the last line refuses a dot at the end.
  char previous = '.';
  for (const char c : host) {
    if (c == '.' ? previous == '.' : !text::isLetterOrDigit(c) && c != '-') return false;
    previous = c;
  }
  return previous != '.';
}

bool isExactDomain(std::string_view subject) {
  return subject.starts_with(domainMark) && isValidRuleHost(subject.substr(domainMark.size())) &&
         std::ranges::none_of(subject, text::isUpper);
}

std::optional<RuleAction> evaluateRules(std::span<const PermissionRule> rules, const RuleSubject& subject) {
  // Without an exact host no rule is asked at all, not even a deny for every host.
  if (subject.kind() == "web_fetch" && !isExactDomain(subject.text)) return std::nullopt;
  // With deny `*` followed by allow `git status`, that one command is allowed and others are
  // denied; in the reverse order all are denied.
  for (std::size_t i = rules.size(); i-- > 0;) {
    if (fits(rules[i], subject)) return rules[i].action;
  }
  return std::nullopt;
}

bool isToolDeniedOutright(std::span<const PermissionRule> rules, std::vector<std::string> names) {
  const auto coversAll = [&](const PermissionRule& rule) {
    // An empty pattern needs its own check, as it too has no character other than a star.
    return !rule.pattern.empty() && rule.pattern.find_first_not_of('*') == rule.pattern.npos &&
           namesTool(rule, names);
  };
  const auto last = std::find_if(rules.rbegin(), rules.rend(), coversAll);
  if (last == rules.rend() || last->action != RuleAction::deny) return false;
  // Only rules after the last one that covers everything can still make an exception; the distance
  // to the end is just the index behind it.
  const auto later = rules.subspan(static_cast<std::size_t>(rules.rend() - last));
  // Read before the names are moved into the subject; there must be at least one.
  const bool command = names.front() == "bash";
  RuleSubject subject{.names = std::move(names), .text = "", .command = command};
  return std::ranges::none_of(later, [&](const PermissionRule& rule) {
    if (rule.action == RuleAction::deny || !namesTool(rule, subject.names)) return false;
    // Takes the rule's own pattern as a sample call. After deny `*`, allow `git status` is such an
    // exception, unless a still later deny `git *` takes it back.
    subject.text = rule.pattern;
    const auto decision = evaluateRules(rules, subject);
    return decision && *decision != RuleAction::deny;
  });
}

}  // namespace tarv::permissions
