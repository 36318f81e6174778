// Signs in to a provider from the window, step by step, and connects it.
#pragma once

#include <functional>
#include <string>

#include "engine/base/cancel.h"
#include "src/text/outcome.h"

namespace tarv::sign_ins {

// The user's side of a sign-in. Both are called from the thread that signs in.
struct Person {
  std::function<bool(const std::string& url)> browse;           // shows a page; false when it can't
  std::function<void(const std::string& code)> show_code = {};  // to be typed on that page
  CancelToken cancel = {};
};

// "openrouter", "copilot", "kimi-code", "mimo" or "ollama-cloud". Takes minutes: not for the main thread.
// Afterwards the provider stands in the settings and is the one in use while there was none.
Outcome<> connect(const std::string& provider, const Person& person);

}  // namespace tarv::sign_ins
