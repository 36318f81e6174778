/*
 * Holds the rules of one ignore file and tells which of them decides about a path. The constructor
 * turns lines into rules through add(), then sorts the rules' numbers into two tables, for exact
 * names and extensions, and a list for the others. match() asks the tables first and then tries
 * the list from its end, so the highest number that fits wins. It judges the given path alone: the
 * rule "foo/" says nothing about "foo/a", so callers must ask about the folders above too.
 */
#include "engine/base/git/ignore.h"

#include "engine/base/git/wildmatch.h"
#include "engine/base/text/text.h"

namespace tarv::ignore {
namespace {

constexpr std::string_view wildcards = "*?[\\";

// Blanks at a line's end count only after a backslash.
std::string_view withoutBlanksAtEnd(std::string_view line) {
  // Start of the run of blanks that reaches up to `i`, npos outside one. The character after a
  // backslash is skipped, so a blank there starts no run.
  std::size_t blanks = line.npos;
  for (std::size_t i = 0; i < line.size(); ++i) {
    if (line[i] == ' ') {
      blanks = std::min(blanks, i);
    } else {
      blanks = line.npos;
      if (line[i] == '\\' && ++i == line.size()) return line;
    }
  }
  return line.substr(0, blanks);
}

std::string_view extensionOf(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  return dot == name.npos ? std::string_view() : name.substr(dot);
}

}  // namespace

RuleSet::RuleSet(std::string_view base, std::string_view text, bool ignoreCase)
    : baseLength_(base.empty() ? 0 : base.size() + 1), ignoreCase_(ignoreCase) {
  if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
  while (!text.empty()) add(text::next(text, '\n'));

  // The tables' keys look into the rules' texts, so this waits until `rules_` has stopped growing.
  for (int i = 0; i < static_cast<int>(rules_.size()); ++i) {
    const Rule& rule = rules_[static_cast<std::size_t>(i)];
    // "*.o" is an extension, but "*.tar.gz" is not: its text ".tar.gz" differs from the extension
    // ".gz".
    const bool extension =
        rule.shape == Shape::nameEnd && !rule.text.empty() && extensionOf(rule.text) == rule.text;
    // The tables compare exactly, so when case is ignored all rules go to the list.
    if (ignoreCase || (rule.shape != Shape::name && !extension)) {
      others_.push_back(i);
      continue;
    }
    Last& last = (extension ? extensions_ : names_)[rule.text];
    // Numbers rise, so the last rule stays. Folders heed every rule, other entries only those
    // without a "/" at the end.
    last.folder = i;
    if (!rule.folderOnly) last.any = i;
  }
}

void RuleSet::add(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  line = line.substr(0, line.find('\0'));
  if (line.starts_with('#')) return;
  line = withoutBlanksAtEnd(line);
  Rule rule;
  // The marks come off before the text is looked at; "!" or "/" alone leaves nothing and makes no
  // rule.
  if ((rule.negated = line.starts_with('!'))) line.remove_prefix(1);
  if ((rule.folderOnly = line.ends_with('/'))) line.remove_suffix(1);
  if (line.empty()) return;

  // Asked after the last slash is gone but before the first is: "foo/" is a name at any depth,
  // while "/foo" is a path from the base.
  const bool nameOnly = !line.contains('/');
  if (line.starts_with('/')) line.remove_prefix(1);
  rule.literal = std::min(line.find_first_of(wildcards), line.size());
  const bool wild = rule.literal < line.size();
  if (!nameOnly) {
    rule.shape = wild ? Shape::wildPath : Shape::path;
  } else if (!wild) {
    rule.shape = Shape::name;
  } else if (rule.literal == 0 && line[0] == '*' && line.find_first_of(wildcards, 1) == line.npos) {
    rule.shape = Shape::nameEnd;
    line.remove_prefix(1);
  } else {
    rule.shape = Shape::wildName;
  }
  rule.text = line;
  rules_.push_back(std::move(rule));
}

bool RuleSet::fits(const Rule& rule, std::string_view path, std::string_view name) const {
  const glob::MatchOptions options{.pathname = rule.shape == Shape::wildPath, .ignoreCase = ignoreCase_};
  const auto equal = [&](std::string_view a, std::string_view b) {
    return ignoreCase_ ? text::equalsIgnoreCase(a, b) : a == b;
  };
  switch (rule.shape) {
    case Shape::name:
      return equal(rule.text, name);
    case Shape::nameEnd:
      return name.size() >= rule.text.size() && equal(rule.text, name.substr(name.size() - rule.text.size()));
    case Shape::path:
      return equal(rule.text, path);
    case Shape::wildName:
    case Shape::wildPath: {
      const std::string_view subject = rule.shape == Shape::wildName ? name : path;
      return equal(std::string_view(rule.text).substr(0, rule.literal), subject.substr(0, rule.literal)) &&
             glob::wildmatch(rule.text, subject, options);
    }
  }
  return false;
}

Verdict RuleSet::match(std::string_view path, bool isFolder) const {
  if (rules_.empty()) return Verdict::none;
  path.remove_prefix(baseLength_);
  const std::string_view name = path.substr(path.rfind('/') + 1);
  int best = -1;
  const auto look = [&](const std::unordered_map<std::string_view, Last>& table, std::string_view key) {
    if (table.empty() || key.empty()) return;
    const auto found = table.find(key);
    if (found != table.end()) best = std::max(best, isFolder ? found->second.folder : found->second.any);
  };
  look(names_, name);
  look(extensions_, extensionOf(name));
  // Rules before the best one can't win any more. For "keep.o" with "*.o" and "!keep.o" the tables
  // give 0 and 1, and 1 decides.
  for (auto i = others_.rbegin(); i != others_.rend() && *i > best; ++i) {
    const Rule& rule = rules_[static_cast<std::size_t>(*i)];
    if ((isFolder || !rule.folderOnly) && fits(rule, path, name)) best = *i;
  }
  if (best < 0) return Verdict::none;
  return rules_[static_cast<std::size_t>(best)].negated ? Verdict::reincluded : Verdict::ignored;
}

}  // namespace tarv::ignore
