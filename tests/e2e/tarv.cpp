#include "tests/e2e/tarv.h"

#include <gtest/gtest.h>

#include "engine/base/system/clock.h"

namespace tarv::test::e2e {

std::string shell(std::vector<std::string> arguments) {
  process::RunOptions options;
  options.arguments = {"/bin/sh", "-c"};
  std::ranges::move(arguments, std::back_inserter(options.arguments));
  return process::run(options)->output;
}

json::Value parsed(const std::string& line) {
  auto value = json::parse(line);
  EXPECT_TRUE(value) << line;
  return value ? std::move(*value) : json::Value();
}

std::string text(const json::Value& object, std::string_view name) {
  const std::string* member = json::stringMember(object, name);
  return member ? *member : "(none)";
}

bool within(std::int64_t milliseconds, const std::function<bool()>& holds) {
  for (std::int64_t end = clock::monotonicMs() + milliseconds; clock::monotonicMs() < end;
       clock::sleepMs(20)) {
    if (holds()) return true;
  }
  return holds();
}

// Stands beside this test program.
std::string Tarv::program() {
  const auto own = native::ownExecutable();
  return own.substr(0, own.rfind('/')) + "/tarv";
}

Tarv::Tarv()
    : environment{{"HOME", home.path()}, {"PATH", "/usr/local/bin:/usr/bin:/bin"}, {"LANG", "C.UTF-8"}},
      settings_(json::Object{}) {
  (void)fs::makeDir(home.folder(), ".tarv", 0700);
}

Ended Tarv::run(std::vector<std::string> arguments, std::string input) const {
  process::RunOptions options;
  arguments.insert(arguments.begin(), program());
  options.arguments = std::move(arguments);
  options.folder = workspace.path();
  options.environment = environment;
  options.input = process::Stream::pipe;
  options.inputText = std::move(input);
  options.timeoutMs = timeoutMs;
  auto result = process::run(options);
  if (!result) {
    ADD_FAILURE() << "tarv did not end by itself: " << errorName(result.error());
    return {};
  }
  return {result->end.code(), std::move(result->output), std::move(result->errorOutput)};
}

std::string Tarv::runAtTerminal(const std::string& command, const std::string& question,
                                const std::string& answer, const std::string& typedBefore,
                                const std::vector<std::string>& later) const {
  constexpr const char* person =
      "{ printf %s \"$1\"; shift; while [ $# -gt 0 ]; do"
      " [ -z \"$2\" ] || until grep -q \"$1\" ~/screen; do sleep 0.01; done; printf %s \"$2\"; shift 2;"
      " done; } | script -qfec \"$0\" ~/screen";
  process::RunOptions terminal;
  terminal.arguments = {"sh", "-c", person, program() + " " + command, typedBefore, question, answer};
  terminal.arguments.insert(terminal.arguments.end(), later.begin(), later.end());
  terminal.folder = workspace.path();
  terminal.environment = environment;
  terminal.timeoutMs = timeoutMs;
  const auto run = process::run(terminal);
  EXPECT_TRUE(run) << "tarv did not end by itself";
  return run ? run->output : "";
}

process::Child Tarv::start(std::vector<std::string> arguments) const {
  arguments.insert(arguments.begin(), program());
  return process::startChild(
             {.arguments = std::move(arguments), .folder = workspace.path(), .environment = environment})
      .value();
}

void Tarv::useModel(const ScriptedModel& model, Wire wire, json::Object more) {
  if (wire == Wire::gateway) {
    environment["TARV_TEST_GATEWAY_CHAT_URL"] = model.url() + "/v4/ai/language-model";
    environment["TARV_TEST_GATEWAY_MODELS_URL"] = model.url() + "/models";
    environment["AI_GATEWAY_API_KEY"] = "scripted-key";
    return;
  }
  const char* protocol = wire == Wire::responses  ? "openai-responses"
                         : wire == Wire::messages ? "anthropic-messages"
                                                  : "openai-chat-completions";
  json::Object connection{
      {"protocol", protocol}, {"base_url", model.url()}, {"auth", json::Object{{"type", "none"}}}};
  std::ranges::move(more, std::back_inserter(connection));
  set("providers", json::Object{{"scripted", std::move(connection)}});
  set("models", json::Object{{"scripted", "scripted"}});
  set("provider", "scripted");
}

void Tarv::set(std::string_view key, json::Value value) {
  settings_.set(key, std::move(value));
  home.write(".tarv/settings.json", json::toIndentedText(settings_));
}

}  // namespace tarv::test::e2e
