// Who shows a question to the user and brings the answer back: a terminal, or a test.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"

namespace tarv::mcp_elicit {

struct Option {
  std::string label;
  std::string description;  // may be empty
};

struct Reply {
  std::optional<std::size_t> option;  // picked by its number or its label
  std::string text;                   // else what was typed
};

class Screen {
 public:
  virtual ~Screen() = default;
  // All texts are fit to be shown. Without options the user types one. Nothing: the question was left without
  // an answer. Errors: Cancelled, TerminalHungUp, McpInputTimedOut.
  virtual Result<std::optional<Reply>> ask(const std::string& prompt, const std::vector<Option>& options,
                                           const CancelToken& cancel) = 0;
  // False: it did not open.
  virtual bool openBrowser(const std::string& url) = 0;
};

}  // namespace tarv::mcp_elicit
