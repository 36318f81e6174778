// A message that names something from outside, written twice: for the model and for the user.
#pragma once

#include <string>
#include <string_view>

namespace tarv {

struct TwoFormText {
  std::string text;
  std::string displayText;  // empty: the same text

  // Every "{}" of the pattern stands for the name.
  static TwoFormText naming(std::string_view pattern, std::string_view name);
};

}  // namespace tarv
