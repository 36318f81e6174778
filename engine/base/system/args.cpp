/*
 * Walks a command's words from front to back and matches them against its flag table.
 * ArgCursor::next() takes words off the front of args_, so rest() is what hasn't been read yet,
 * and a mistake is kept in issue_ for describe() to put into words. Results, issues and hints are
 * views into the caller's words and flag table, which must outlive them.
 */
#include "engine/base/system/args.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"

namespace tarv::args {
namespace {

constexpr std::size_t longestName = 64;  // longer words get no suggestion

std::size_t editDistance(std::string_view a, std::string_view b) {
  // One slot more than the longest name, for the empty prefix; DidYouMean::offer keeps longer
  // words out.
  std::array<std::size_t, longestName + 1> row;
  for (std::size_t j = 0; j <= b.size(); ++j) row[j] = j;
  for (std::size_t i = 1; i <= a.size(); ++i) {
    std::size_t diagonal = row[0];
    row[0] = i;
    for (std::size_t j = 1; j <= b.size(); ++j) {
      // One row serves for the whole table: the old row[j] is the cell above, and it becomes the
      // diagonal of the next column, so it must be saved before it is overwritten.
      const std::size_t above = row[j];
      row[j] = std::min({above + 1, row[j - 1] + 1, diagonal + (a[i - 1] != b[j - 1])});
      diagonal = above;
    }
  }
  return row[b.size()];
}

bool looksLikeFlag(std::string_view word) {
  return word.size() >= 2 && word[0] == '-' && word != "--";
}

// "--name=value" is named by what stands before the '='.
std::string_view flagName(std::string_view word) {
  return word.starts_with("--") ? word.substr(0, word.find('=')) : word;
}

}  // namespace

std::string describe(const FlagIssue& issue) {
  switch (issue.kind) {
    case FlagIssue::Kind::unknown: {
      // Only an unknown flag can hold arbitrary typed characters; in the other cases it equals a
      // name from the table.
      std::string text = "unknown flag " + text::sanitized(issue.flag);
      if (!issue.hint.empty()) text += fmt::format(" (did you mean {}?)", issue.hint);
      return text;
    }
    case FlagIssue::Kind::needsValue:
      return fmt::format("{} needs a value", issue.flag);
    case FlagIssue::Kind::takesNoValue:
      return fmt::format("{} doesn't take a value", issue.flag);
    case FlagIssue::Kind::removed:
      return fmt::format("{} was removed; {}", issue.flag, issue.hint);
  }
  return {};
}

const FlagSpec* ArgCursor::find(std::string_view name) const {
  // A set may list "--", but it is no flag to be matched: "--=x" has that name and ends up as
  // unknown.
  if (name == "--") return nullptr;
  const auto flag = std::ranges::find(flags_, name, &FlagSpec::name);
  return flag == flags_.end() ? nullptr : &*flag;
}

std::unexpected<Error> ArgCursor::refuse(FlagIssue::Kind kind, std::string_view flag, std::string_view hint) {
  issue_ = FlagIssue{kind, flag.substr(0, flag.find('=')), hint};
  return fail(Error::InvalidFlag);
}

Result<std::optional<Arg>> ArgCursor::next() {
  if (args_.empty()) return std::nullopt;
  std::string_view word = args_.front();
  // Looked at before the word is taken, so the word that ends the reading stays first in rest(),
  // "--" included.
  if (options_.leadingOnly && (!looksLikeFlag(word) || !find(flagName(word)))) return std::nullopt;
  // Taken before any check, so the call after an error goes on with the next word. hasJsonFlag
  // relies on this to come to an end.
  args_ = args_.subspan(1);
  if (optionsEnded_) return Arg{nullptr, word};
  if (word == "--") {
    optionsEnded_ = true;
    // Goes one level deep at most: the flag just set makes the inner call return the next word as
    // it is, even a second "--".
    return next();
  }
  if (!looksLikeFlag(word)) return Arg{nullptr, word};
  if (options_.dashPositional && word[1] != '-' && !find(word)) return Arg{nullptr, word};

  const std::string_view name = flagName(word);
  const FlagSpec* flag = find(name);
  if (!flag) {
    DidYouMean meant(name);
    for (const FlagSpec& other : flags_) {
      if (other.replacement.empty() && !other.hidden && other.text.starts_with('-') && other.name() != "--") {
        meant.offer(other.name());
      }
    }
    return refuse(FlagIssue::Kind::unknown, word, meant.best());
  }
  if (!flag->replacement.empty()) return refuse(FlagIssue::Kind::removed, word, flag->replacement);
  const bool hasValue = name.size() < word.size();
  if (!flag->takesValue()) {
    if (hasValue) return refuse(FlagIssue::Kind::takesNoValue, word);
    return Arg{flag, {}};
  }
  // The name stops at the first '=', so "--model=x=y" gives "x=y" and "--model=" an empty value.
  if (hasValue) return Arg{flag, word.substr(name.size() + 1)};
  if (args_.empty()) return refuse(FlagIssue::Kind::needsValue, word);
  // Taken whatever it looks like: after "--model" even "--fast" or "--" is the value.
  const std::string_view value = args_.front();
  args_ = args_.subspan(1);
  return Arg{flag, value};
}

bool hasJsonFlag(FlagSet flags, Args args) {
  ArgCursor cursor(flags, args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) continue;  // the word with the mistake has been passed
    if (!*arg) return false;
    if ((*arg)->is("--json")) return true;
  }
}

void DidYouMean::offer(std::string_view candidate) {
  if (typed_.size() > longestName || candidate.size() > longestName) return;
  const std::size_t distance = editDistance(typed_, candidate);
  // The limit starts at one more than allowed, so with 2 allowed a distance of 2 still gets in.
  // After that only a smaller one replaces it, which keeps the first of equals.
  if (distance >= distance_) return;
  distance_ = distance;
  best_ = candidate;
}

}  // namespace tarv::args
