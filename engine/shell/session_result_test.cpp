/*
 * Tests the shortening of output, the size limit of the JSON answer and the guidance after a
 * failed command. The cases build results by hand through finished, so no process is started.
 */
#include "engine/shell/session_result.h"

#include <gtest/gtest.h>

#include "engine/base/json/json.h"
#include "engine/shell/output_excerpt.h"
#include "engine/shell/retry_guidance.h"

namespace tarv::shell {
namespace {

TEST(OutputExcerpt, KeepsBothEndsOfWhatWasNotRead) {
  // Ten bytes leave five for either end: of the 16 appended, "abcde" and "lmnop" stay and 6 are
  // dropped.
  OutputExcerpt excerpt(10);
  excerpt.append("abcdefgh");
  excerpt.append("ijklmnop");
  EXPECT_TRUE(excerpt.cut());
  EXPECT_EQ(excerpt.take(true), "abcde\n[... 6 bytes truncated ...]\nlmnop");
  // take has emptied the excerpt, so the count starts anew.
  excerpt.append("next");
  EXPECT_FALSE(excerpt.cut());
  EXPECT_EQ(excerpt.take(true), "next");

  for (char c = 'a'; c <= 'z'; ++c) excerpt.append({&c, 1});
  EXPECT_EQ(excerpt.take(true), "abcde\n[... 16 bytes truncated ...]\nvwxyz");
  // The text has 44 bytes. Five at either end would hold two of the three bytes of a €, so both
  // signs go entirely and 6 bytes remain.
  excerpt.append("abc€ and then something with a long €abc");  // the cuts fall into both signs
  EXPECT_EQ(excerpt.take(true), "abc\n[... 38 bytes truncated ...]\nabc");
}

SessionResult finished(std::uint32_t code, std::string output) {
  SessionResult result{.state = SessionResult::State::completed,
                       .end = process::ExitStatus{process::ExitStatus::Kind::exited, code},
                       .output = std::move(output)};
  // Read from the result, because the parameter has been moved from.
  result.standardOutputBytes = result.output.size();
  return result;
}

TEST(SessionResult, StaysWithinItsLimit) {
  std::string lines;
  while (lines.size() < 100'000) lines += "a \"quoted\" line € of output\n";
  ResultText text = resultText(finished(0, lines), 16384);
  EXPECT_TRUE(text.cut);
  EXPECT_LE(text.json.size(), 16384u);
  // The lower bound shows that the search uses nearly all the room it has.
  EXPECT_GT(text.json.size(), 16000u);
  json::Value answer = json::parse(text.json).value();
  EXPECT_EQ(answer.find("output_truncated")->boolean(), true);
  EXPECT_TRUE(answer.find("output_delta")->string()->contains("\n... bytes omitted ...\n"));
  SessionResult saved = finished(0, lines);
  saved.saved = OutputHandle{.handle = "tape"};
  EXPECT_TRUE(resultText(saved, 16384).json.contains("bytes omitted; use full_output_handle"));

  // One invalid byte makes the whole output no text, and the limit must hold on that path too.
  lines.insert(50'000, "\xff");
  text = resultText(finished(0, lines), 16384);
  EXPECT_TRUE(text.cut);
  EXPECT_LE(text.json.size(), 16384u);
}

TEST(SessionResult, GuidesTheNextTry) {
  // Exit code, output, and a part of the expected guidance; an empty part expects none.
  const std::tuple<std::uint32_t, std::string, std::string_view> cases[] = {
      {2, "bash: -c: line 1: unexpected EOF while looking for matching `''\n", "line by line"},
      {1, "zsh:1: unmatched \"\n", "nothing executed"},
      {1, "zsh:1: unmatched \"\nmore\n", ""},
      {2, "/bin/bash: line 1: conditional binary operator expected: condition expected syntax error\n", ""},
      {1, "\nno file\n\nUsage: cp FROM TO\n", "usage error"},
      {1, "a\nb\nc\nd\nusage: cp FROM TO\n", ""},
      {0, "usage: cp FROM TO\n", ""},
  };
  for (auto& [code, output, part] : cases) {
    std::string_view guidance = retryGuidance(finished(code, output));
    // Needed beside the next check, since an empty part is contained in whatever guidance comes
    // back.
    EXPECT_EQ(guidance.empty(), part.empty()) << output;
    EXPECT_TRUE(guidance.contains(part)) << guidance;
  }
}

}  // namespace
}  // namespace tarv::shell
