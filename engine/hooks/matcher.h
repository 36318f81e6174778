// Narrows a hook to some of an event's subjects: "Bash|Edit" names them, any other text is a regular
// expression.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text/regex.h"

namespace tarv::hooks {

class Matcher {
 public:
  Matcher() = default;  // takes every subject

  // Errors: InvalidMatcher, MatcherTooLong.
  static Result<Matcher> compile(std::string_view text);

  bool accepts(std::string_view subject) const;
  // The subjects that it names one by one.
  const std::vector<std::string>& names() const { return names_; }

 private:
  std::vector<std::string> names_;
  std::shared_ptr<const regex::Program> pattern_;
};

}  // namespace tarv::hooks
