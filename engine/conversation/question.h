// A question that a tool puts to the user.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tarv {

struct AskOption {
  std::string label;
  std::optional<std::string> description;
};

struct AskQuestion {
  std::string text;
  std::vector<AskOption> options;  // the user may always write another answer
};

// One answer for each question; nothing when the user cancelled.
using AskAnswers = std::optional<std::vector<std::string>>;

}  // namespace tarv
