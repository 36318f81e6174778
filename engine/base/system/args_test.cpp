/*
 * Runs ArgCursor over short argument lists and compares everything it read as a single string. The
 * helper read() stops at the first mistake or at the end, and shows the first unread word behind a
 * bar. hasJsonFlag is tested on its own, as it reads on after mistakes.
 */
#include "engine/base/system/args.h"

#include <gtest/gtest.h>

namespace tarv::args {
namespace {

// Has one of each sort: with and without a value, removed, hidden, with a single dash, and the
// bare "--". --fast and --last differ in one letter to make a tie possible.
constexpr FlagSpec flags[] = {
    {"--model <id>"},
    {"--fast"},
    {"--last"},
    {.text = "--old <id>", .replacement = "use --model <id>"},
    {.text = "--fasd", .hidden = true},
    {"-r"},
    {"--"},
};

// What a cursor reads, as one text: words, flag=value, and the mistake that ended it.
std::string read(std::vector<std::string_view> args, ArgCursor::Options options = {}) {
  std::string all;
  ArgCursor cursor(flags, args, options);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return all + "! " + describe(*cursor.issue());
    if (!*arg) break;
    // A flag without a value shows as "--fast= ", and an empty word leaves only its blank.
    all += (*arg)->flag ? std::string((*arg)->flag->name()) + "=" : "";
    all += std::string((*arg)->text) + " ";
  }
  if (!cursor.rest().empty()) all += "| " + std::string(cursor.rest().front());
  return all;
}

TEST(Args, AreReadAgainstTheFlags) {
  EXPECT_EQ(read({"--model=x=y", "--model", "--fast", "word", "-", ""}),
            "--model=x=y --model=--fast word -  ");
  EXPECT_EQ(read({"--fast", "--", "--fast", "--"}), "--fast= --fast -- ");
  EXPECT_EQ(read({"-r", "-5"}, {.dashPositional = true}), "-r= -5 ");
  EXPECT_EQ(read({"--fast", "ask", "--model", "x"}, {.leadingOnly = true}), "--fast= | ask");
  EXPECT_EQ(read({"--model=x", "--json"}, {.leadingOnly = true}), "--model=x | --json");
  EXPECT_EQ(read({"--", "x"}, {.leadingOnly = true}), "| --");
}

TEST(Args, MistakesAreNamed) {
  EXPECT_EQ(read({"--model"}), "! --model needs a value");
  EXPECT_EQ(read({"--fast=1"}), "! --fast doesn't take a value");
  EXPECT_EQ(read({"--old=1"}), "! --old was removed; use --model <id>");
  // Two swapped letters cost two edits, just within the limit; the value is dropped from the
  // message.
  EXPECT_EQ(read({"--modle=x"}), "! unknown flag --modle (did you mean --model?)");
  // Two letters replaced and one too many make three edits from --model, so no hint is given.
  EXPECT_EQ(read({"--mxdxlx"}), "! unknown flag --mxdxlx");
  EXPECT_EQ(read({"--aast"}), "! unknown flag --aast (did you mean --fast?)");  // the first of equals
  EXPECT_EQ(read({"-5"}), "! unknown flag -5 (did you mean -r?)");
  EXPECT_EQ(read({"--f\x1b[31m"}), "! unknown flag --f\\x1b[31m");
  // At 72 characters the word is over the limit for suggestions.
  EXPECT_EQ(read({"--" + std::string(70, 'x')}).substr(0, 20), "! unknown flag --xxx");
}

TEST(Args, JsonIsFoundBehindMistakes) {
  static constexpr FlagSpec json[] = {{"--json"}};
  const std::vector<std::string_view> args = {"word", "--bad", "--json=1", "--json"};
  EXPECT_TRUE(hasJsonFlag(json, args));
  // The first three words hold only "--json=1", which is refused because the flag takes no value.
  EXPECT_FALSE(hasJsonFlag(json, Args(args).first(3)));
}

}  // namespace
}  // namespace tarv::args
