// What a provider says about an error: nearly every server has a form of its own for it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::providers {

struct ErrorWords {
  std::string label;          // "insufficient_quota": its code, else its type; may be empty
  std::string type;           // beside a code that says something else
  std::string message;        // in a sentence; may be empty
  std::string provider;       // who refused, behind a router
  std::optional<int> status;  // the HTTP status that an error inside a stream would have had
};

// {"error":{"code":…,"message":…}}, a list around it, {"detail":…}, {"message":…} … Nothing is filled for
// any other text.
ErrorWords readErrorWords(std::string_view body);

// What the server says in words, in any form: a message, the title of an error page, a plain text. May be
// empty.
std::string saidIn(int status, std::string_view body);

// One sentence for the user: "API request failed · HTTP 429 · rate_limited: Slow down". At most 1 KiB.
std::string describeFailure(int status, std::string_view body, std::string_view prefix);

}  // namespace tarv::providers
