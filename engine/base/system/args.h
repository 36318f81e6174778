// Reads the arguments of a command against the flags that it takes, and words what is wrong with them.
//   args::ArgCursor cursor(flags, args);
//   while (auto arg = TRY(cursor.next())) {
//     if (arg->is("--json")) json = true;
//     else if (arg->positional()) ...
//   }
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::args {

using Args = std::span<const std::string_view>;

struct FlagSpec {
  std::string_view text;  // as help shows it; a blank means that it takes a value: "--model <id>"
  std::string_view description = {};
  std::string_view replacement = {};  // set: the flag was removed, and this says what to use
  std::string_view choices = {};      // the values that a shell completes, with blanks between them
  bool hidden = false;

  constexpr std::string_view name() const { return text.substr(0, text.find(' ')); }
  constexpr bool takesValue() const { return text.contains(' '); }
};
using FlagSet = std::span<const FlagSpec>;

// One argument: a flag with its value, or a positional word.
struct Arg {
  const FlagSpec* flag = nullptr;
  std::string_view text;

  bool positional() const { return !flag; }
  bool is(std::string_view name) const { return flag && flag->name() == name; }
};

struct FlagIssue {
  enum class Kind : std::uint8_t { unknown, needsValue, takesNoValue, removed };
  Kind kind;
  std::string_view flag;  // as typed, without its value
  std::string_view hint;  // the flag that was probably meant, or what replaced it
};
std::string describe(const FlagIssue& issue);

class ArgCursor {
 public:
  struct Options {
    // Ends at the first argument that is no flag of the set, and leaves it in rest().
    bool leadingOnly = false;
    bool dashPositional = false;  // takes "-5" as a word
  };

  ArgCursor(FlagSet flags, Args args) : flags_(flags), args_(args) {}
  ArgCursor(FlagSet flags, Args args, Options options) : flags_(flags), args_(args), options_(options) {}

  // The next argument, or nothing at the end. Its only error is InvalidFlag; issue() then says what is wrong.
  Result<std::optional<Arg>> next();

  Args rest() const { return args_; }
  const std::optional<FlagIssue>& issue() const { return issue_; }

 private:
  const FlagSpec* find(std::string_view name) const;
  std::unexpected<Error> refuse(FlagIssue::Kind kind, std::string_view flag, std::string_view hint = {});

  FlagSet flags_;
  Args args_;
  Options options_;
  bool optionsEnded_ = false;
  std::optional<FlagIssue> issue_;
};

// Whether `--json` is among the arguments, whatever else is wrong with them.
bool hasJsonFlag(FlagSet flags, Args args);

// Finds what a mistyped word meant: the candidate with the fewest edits, the first of equals, if any has at
// most `allowed`.
class DidYouMean {
 public:
  explicit DidYouMean(std::string_view typed, std::size_t allowed = 2)
      : typed_(typed), distance_(allowed + 1) {}
  void offer(std::string_view candidate);
  std::string_view best() const { return best_; }  // empty when nothing is near

 private:
  std::string_view typed_;
  std::string_view best_;
  std::size_t distance_;
};

}  // namespace tarv::args
