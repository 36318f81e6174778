#include "tests/e2e/tarv.h"

#include <gtest/gtest.h>

namespace tarv::test {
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

void Tarv::useModel(const ScriptedModel& model, Wire wire) {
  if (wire == Wire::gateway) {
    environment["TARV_TEST_GATEWAY_CHAT_URL"] = model.url() + "/v4/ai/language-model";
    environment["TARV_TEST_GATEWAY_MODELS_URL"] = model.url() + "/models";
    environment["AI_GATEWAY_API_KEY"] = "scripted-key";
    return;
  }
  const char* protocol = wire == Wire::responses  ? "openai-responses"
                         : wire == Wire::messages ? "anthropic-messages"
                                                  : "openai-chat-completions";
  set("providers", json::Object{{"scripted", json::Object{{"protocol", protocol},
                                                          {"base_url", model.url()},
                                                          {"auth", json::Object{{"type", "none"}}}}}});
  set("models", json::Object{{"scripted", "scripted"}});
  set("provider", "scripted");
}

void Tarv::set(std::string_view key, json::Value value) {
  settings_.set(key, std::move(value));
  home.write(".tarv/settings.json", json::toIndentedText(settings_));
}

}  // namespace tarv::test
