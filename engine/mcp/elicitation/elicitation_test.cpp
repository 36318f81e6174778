// What users are asked on behalf of MCP servers, and what of their answers reaches the server.
#include <gmock/gmock.h>

#include "engine/mcp/elicitation/dialog.h"

namespace tarv {
namespace {

using mcp_elicit::FormField;
using testing::HasSubstr;

json::Value parsed(std::string_view text) {
  return json::parse(text).value();
}

// A user with a plan: each answer is an option's label, or else typed.
class Planned final : public mcp_elicit::Screen {
 public:
  explicit Planned(std::vector<std::string> answers) : answers_(std::move(answers)) {}

  Result<std::optional<mcp_elicit::Reply>> ask(const std::string& prompt,
                                               const std::vector<mcp_elicit::Option>& options,
                                               const CancelToken&) override {
    prompts.push_back(prompt);
    // The prompt is already added, so the size counts it too. Once the plan has run out the user
    // gives no reply, which the dialogs take as a cancel.
    if (prompts.size() > answers_.size()) return std::nullopt;
    const std::string& answer = answers_[prompts.size() - 1];
    // Labels must match in full. Everything else comes back as typed text without an option, even
    // where the prompt offered options.
    const auto option = std::ranges::find(options, answer, &mcp_elicit::Option::label);
    if (option == options.end()) return mcp_elicit::Reply{.option = {}, .text = answer};
    return mcp_elicit::Reply{.option = option - options.begin(), .text = {}};
  }
  bool openBrowser(const std::string& url) override {
    opened = url;
    return browserWorks;
  }

  std::vector<std::string> prompts;
  std::string opened;
  bool browserWorks = true;

 private:
  const std::vector<std::string> answers_;
};

// Gives the answer or the name of the error as text, so one comparison covers both. What is passed
// as more lands in the schema right after the properties and has to begin with a comma. The
// message has a line break, to see how it is shown.
std::string ask(Planned& user, std::string_view properties, std::string_view more = "") {
  const std::string params =
      R"({"message":"why","requestedSchema":{"type":"object","title":"Form","properties":)" +
      std::string(properties) + std::string(more) + "}}";
  const auto answer = mcp_elicit::askForm(
      user, {.server = "docs", .toolCallId = {}, .message = "why\nnot", .params = parsed(params)}, {});
  return answer ? *answer : std::string(errorName(answer.error()));
}

TEST(Elicitation, AFormIsFilledFieldByField) {
  const std::string_view fields = R"({"name":{"type":"string"},"count":{"type":"integer","minimum":1},
    "sure":{"type":"boolean"},"size":{"type":"string","enum":["s","l"],"enumNames":["Small","Large"]},
    "tags":{"type":"array","items":{"type":"string","enum":["a","b"]}},"note":{"type":"string","default":"-"}})";
  const std::string_view required = R"(,"required":["name","count","sure","size","tags"])";
  // The first four fields take one answer each. The list takes one for each of its choices, so
  // Include and Exclude both belong to tags. The note is optional and has a default, so it is
  // first asked how to fill it, and Skip settles that. Submit answers the review.
  Planned user({"Ann \"A\"", "3", "True", "Large", "Include", "Exclude", "Skip", "Submit"});
  EXPECT_EQ(
      ask(user, fields, required),
      R"({"action":"accept","content":{"name":"Ann \"A\"","count":3,"sure":true,"size":"l","tags":["a"]}})");
  // The line break in the message arrives escaped, so the server's words can't start a line of
  // their own in the prompt.
  EXPECT_EQ(user.prompts[0], "MCP server docs requests name (required)\nReason: why\\x0anot");
  // The review shows the title Large, where the submitted content has the value l.
  EXPECT_THAT(user.prompts.back(), HasSubstr("- size: Large\n- tags: a\n- note: (skipped)\n"));
}

TEST(Elicitation, WhatDoesntFitCanBeEdited) {
  const std::string_view fields = R"({"n":{"type":"number","maximum":5},"t":{"type":"string"}})";
  const std::string_view required = R"(,"required":["n","t"])";
  // 7 is over the maximum, so the first Edit answers the question after a misfit. The second pass
  // asks n again, trims the blanks off 2.50 and takes x for t. The next Edit comes from the
  // review; the third pass keeps n and replaces t.
  Planned user({"7", "Edit", " 2.50 ", "x", "Edit", "Keep current", "Edit value", "y", "Submit"});
  EXPECT_EQ(ask(user, fields, required), R"({"action":"accept","content":{"n":2.50,"t":"y"}})");
  Planned leaver({"2", "x", "Decline"});
  EXPECT_EQ(ask(leaver, fields, required), R"({"action":"decline"})");
  // The plan ends before t is asked, and the missing reply cancels the form.
  Planned silent({"2"});
  EXPECT_EQ(ask(silent, fields, required), R"({"action":"cancel"})");
  // Edit is first typed as the number, which doesn't parse, and then chosen as the option. Eight
  // attempts use 16 of the 40 answers, so the limit ends this and not the end of the plan.
  Planned stubborn(std::vector<std::string>(40, "Edit"));
  EXPECT_EQ(ask(stubborn, R"({"n":{"type":"number"}})", R"(,"required":["n"])"), "RetryLimitExceeded");
}

TEST(Elicitation, AnAddressIsShownBeforeItOpens) {
  McpQuestion question{.server = "docs", .toolCallId = {}, .message = {}, .params = {}};
  question.isAddress = true;
  // Capital letters, and not in the first label, so the warning has to ignore case and look at
  // each label.
  question.url = "https://login.XN--abc.example/a?b=c";
  question.host = "login.XN--abc.example";
  Planned user({"Open URL"});
  EXPECT_EQ(mcp_elicit::askAddress(user, question, {}), R"({"action":"accept"})");
  EXPECT_EQ(user.opened, question.url);
  EXPECT_THAT(user.prompts[0],
              HasSubstr("Complete URL: https://login.XN--abc.example/a?b=c\nWarning: This host uses "
                        "Punycode"));
  Planned wary({"Decline"});
  EXPECT_EQ(mcp_elicit::askAddress(wary, question, {}), R"({"action":"decline"})");
  // Still empty, so openBrowser() was not called.
  EXPECT_EQ(wary.opened, "");
  // The browser fails after the consent and again after the retry; going on by hand is still an
  // accept.
  Planned remote({"Open URL", "Retry browser", "Continue manually"});
  remote.browserWorks = false;
  EXPECT_EQ(mcp_elicit::askAddress(remote, question, {}), R"({"action":"accept"})");
}

TEST(Elicitation, FormsThatCantBeAskedAreRefused) {
  // Secrets are found in the name and in the title. The last case has a default that breaks the
  // field's own minLength; it is checked like an answer and so gives InvalidResponse, not
  // InvalidSchema.
  const std::pair<std::string_view, Error> cases[] = {
      {R"({"a":{"type":"object"}})", Error::UnsupportedSchema},
      {R"({"a":{}})", Error::InvalidSchema},
      {R"({"userPassword":{"type":"string"}})", Error::SecretField},
      {R"({"a":{"type":"string","title":"Your API key"}})", Error::SecretField},
      {R"({"a":{"type":"string","minLength":2,"maxLength":1}})", Error::InvalidSchema},
      {R"({"a":{"type":"number","multipleOf":0}})", Error::InvalidSchema},
      {R"({"a":{"type":"string","enum":["x","x"]}})", Error::InvalidSchema},
      {R"({"a":{"type":"string","minLength":2,"default":"x"}})", Error::InvalidResponse},
  };
  for (const auto& [fields, error] : cases) {
    Planned user({});
    EXPECT_EQ(ask(user, fields), errorName(error)) << fields;
    // The refusal comes while the schema is read, before anything is asked.
    EXPECT_TRUE(user.prompts.empty());
  }
  // These hold key, token or pin only as a part of a longer word.
  for (const char* harmless : {"keyboard", "tokenizer", "spinner", "pins_left"})
    EXPECT_FALSE(mcp_elicit::looksLikeSecret(harmless)) << harmless;
}

TEST(Elicitation, ValuesAreCheckedExactly) {
  struct Case {
    std::string_view field, good, bad;  // JSON values with blanks between them
  };
  // Lengths count characters: é alone is too short for a minimum of 2, though it has two bytes in
  // UTF-8. 3.0 and 1e2 are integers by value, not by spelling. 0.3 is a multiple of 0.1, which
  // binary floating point would get wrong. 1900 has no leap day, as it divides by 100 but not by
  // 400, while 2000 has one. The second 60 is valid in a time. A list may not hold the same choice
  // twice.
  const Case cases[] = {
      {R"({"type":"string","minLength":2,"maxLength":3})", R"("é!" "abc")", R"("é" "abcd" 1 null)"},
      {R"({"type":"integer"})", "3 3.0 1e2 -4", R"(3.5 1e-1 "3" true)"},
      {R"({"type":"number","multipleOf":0.1})", "0.3 12 0 -0.70", "0.35 1e-9"},
      {R"({"type":"number","multipleOf":3})", "-9 0 3e1", "10 1.5"},
      {R"({"type":"number","minimum":-1,"maximum":1})", "-1 0 1.000 0.99", "-1.0001 1e1"},
      {R"({"type":"string","format":"email"})", R"("a@b.c")", R"("a" "a@b" "@b.c" "a@@b.c" "a b@c.d")"},
      {R"({"type":"string","format":"uri"})", R"("mailto:x" "https://a/b")", R"("a" "://a" "a b:c")"},
      {R"({"type":"string","format":"date"})", R"("2024-02-29" "2000-02-29")",
       R"("2023-02-29" "1900-02-29" "0000-01-01" "2024-13-01" "2024-1-01")"},
      {R"({"type":"string","format":"date-time"})", R"("2024-05-01T10:20:30Z" "2024-05-01t10:20:60.5+02:00")",
       R"("2024-05-01T10:20:30" "2024-05-01T24:00:00Z" "2024-05-01T10:20:30.Z" "2024-05-01T10:20:30+2")"},
      {R"({"type":"string","pattern":"^a+$"})", R"("aa")", R"("ab")"},
      {R"({"type":"string","pattern":"^a{2}$"})", R"("anything")", "1"},  // the server will tell
      {R"({"type":"array","minItems":1,"items":{"anyOf":[{"const":"x","title":"X"},{"const":"y","title":"Y"}]}})",
       R"(["x"] ["y","x"])", R"([] ["x","x"] ["z"] "x")"},
  };
  for (const Case& test : cases) {
    const auto form = mcp_elicit::readForm(
        parsed(R"({"type":"object","properties":{"f":)" + std::string(test.field) + "}}"));
    // Ends the test at a field that can't be read, as the loop below takes the first field of the
    // form.
    ASSERT_TRUE(form) << test.field;
    for (const auto& [values, expected] : {std::pair(test.good, true), std::pair(test.bad, false)}) {
      std::string_view rest = values;
      while (!rest.empty()) {
        std::string_view value = rest.substr(0, rest.find(' '));
        if (!json::parse(value))
          value = rest.substr(0, rest.find(' ', value.size() + 1));  // a blank in a text
        // The last value has no blank after it, so the length to remove is capped at what is left.
        rest.remove_prefix(std::min(value.size() + 1, rest.size()));
        EXPECT_EQ(mcp_elicit::checkValue(form->front(), parsed(value)).has_value(), expected)
            << test.field << " " << value;
      }
    }
  }
}

TEST(Elicitation, AnswersOfOthersAreChecked) {
  McpQuestion question{
      .server = {},
      .toolCallId = {},
      .message = {},
      .params = parsed(
          R"({"requestedSchema":{"type":"object","properties":{"a":{"type":"string"}},"required":["a"]}})")};
  const auto fits = [&](std::string_view answer) {
    return mcp_elicit::checkAnswer(question, parsed(answer)).has_value();
  };
  EXPECT_TRUE(fits(R"({"action":"accept","content":{"a":"b"}})"));
  // The content of a decline isn't looked at, whatever its type.
  EXPECT_TRUE(fits(R"({"action":"decline","content":7})"));
  // In turn: no content, a required field missing, an action in capitals, a field the form doesn't
  // have, and no action at all.
  for (const char* bad : {R"({"action":"accept"})", R"({"action":"accept","content":{}})",
                          R"({"action":"ACCEPT"})", R"({"action":"accept","content":{"a":"b","c":1}})", "{}"})
    EXPECT_FALSE(fits(bad)) << bad;
  // The same question as an address: content was required before and is now refused, even when
  // empty.
  question.isAddress = true;
  EXPECT_TRUE(fits(R"({"action":"accept"})"));
  EXPECT_FALSE(fits(R"({"action":"accept","content":{}})"));
}

}  // namespace
}  // namespace tarv
