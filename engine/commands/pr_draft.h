// A model's draft as GitHub takes it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::github {

struct Draft {
  std::string title;
  std::string body;
};

// Nothing when the answer has no title line with a body below it.
std::optional<Draft> parseDraft(std::string_view answer);

}  // namespace tarv::github
