/*
 * Checks the making of titles in two ways: sourceText, cleanAnswer and pickModel on fixed inputs,
 * and generate and Task against a scripted model that plays its replies in order. The scripts
 * therefore depend on how many calls each step makes.
 */
#include "engine/agent/model/title.h"

#include <gtest/gtest.h>

#include "engine/providers/configured_backend.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

using test::ScriptedModel;

// Connects to the scripted model as a configured provider. There is no renewCredential, so a test
// that wants a second call after a 401 has to set one.
titles::Request request(const ScriptedModel& model) {
  ConfiguredProvider connection;
  connection.name = "local";
  connection.baseUrl = model.url();
  connection.protocol = Protocol::openaiResponses;
  return {.provider = providers::configuredBackend(connection, nullptr),
          .model = "scripted",
          .source = "Please mend the lamp.",
          .credential = Credential{.kind = CredentialKind::configured}};
}

TEST(Titles, NamesWhatTheUserWrote) {
  // 2049 bytes in all, as "é" takes two. The limit of 2048 falls inside it, so the whole character
  // has to go.
  const std::string long2048 = std::string(2047, 'a') + "é";
  const std::pair<std::string, std::optional<std::string_view>> cases[] = {
      {" Mend it. \n", "Mend it."},
      {"<environment_context>cwd</environment_context>\n<pasted_content id=1>x</pasted_content> Mend it.",
       "Mend it."},
      {"<environment_context>cwd</environment_context>", "<environment_context>cwd</environment_context>"},
      {"<system-reminder>open", "<system-reminder>open"},
      {"/status", {}},
      {"/explain this", "/explain this"},
      {"\xff", {}},
      {long2048, std::string_view(long2048).substr(0, 2047)},
  };
  for (const auto& [prompt, source] : cases) EXPECT_EQ(titles::sourceText(prompt), source) << prompt;
}

TEST(Titles, TakesTheTitleOutOfAnAnswer) {
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {"\"Mend the lamp\"\nIt is broken.", "Mend the lamp"},
      {"<think>A lamp?</think>\n**Title: Mend the lamp**", "Mend the lamp"},
      {"<think>A lamp? A lamp", {}},
      {"# TITLE: `Mend`", "Mend"},
      {"Mend\tit", "Mendit"},
      {std::string(59, 'a') + "éé", std::string(59, 'a')},
      {"**", {}},
  };
  for (const auto& [answer, title] : cases) EXPECT_EQ(titles::cleanAnswer(answer), title) << answer;
}

TEST(Titles, TheGatewayHasAQuickModelForThem) {
  // Written with capitals to show that case doesn't matter. The last check passes only the first
  // entry, so the quick model is missing.
  const std::vector<ModelEntry> both{{.id = "Maker/Big"}, {.id = "zai/glm-5.3-flash"}};
  EXPECT_EQ(titles::pickModel("maker/big", "usual", both), "zai/glm-5.3-flash");
  EXPECT_EQ(titles::pickModel("maker/other", "usual", both), "usual");
  EXPECT_EQ(titles::pickModel("maker/big", "usual", std::span(both).first(1)), "usual");
}

TEST(Titles, AsksOnceMoreWithAnotherSecret) {
  // The first title uses up a 401 and the answer, the second two 401s, the third the 500, which
  // isn't tried again: 2 + 2 + 1 calls.
  ScriptedModel model({test::failure(401, "{}"), test::say("Mend the lamp"), test::failure(401, "{}"),
                       test::failure(401, "{}"), test::failure(500, "{}")});
  titles::Request asked = request(model);
  asked.renewCredential = [] { return Credential{.kind = CredentialKind::configured}; };
  EXPECT_EQ(titles::generate(asked), "Mend the lamp");
  EXPECT_EQ(titles::generate(asked).error().detail, "unauthorized");
  EXPECT_EQ(titles::generate(asked).error().reason, titles::Failure::providerFailed);
  EXPECT_EQ(model.requests().size(), 5u);
}

TEST(Titles, ATaskEndsWithTheWait) {
  ScriptedModel model({test::say("Mend the lamp"), test::silence()});
  EXPECT_EQ(titles::Task(request(model)).take(std::chrono::seconds(20), {}), "Mend the lamp");
  // The model stays silent, so take gives up after a millisecond, cancels the call and joins the
  // thread.
  EXPECT_EQ(titles::Task(request(model)).take(std::chrono::milliseconds(1), {}), std::nullopt);
}

}  // namespace
}  // namespace tarv
