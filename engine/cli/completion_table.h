// What shells complete, gathered from the catalogue of commands and the table of settings.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/cli/catalogue.h"

namespace tarv::cli {

struct CompletionWord {
  std::string_view word;
  std::string_view description;
};

// One place on the command line.
struct CompletionNode {
  enum class Keys : std::uint8_t { none, any, settable };
  std::string path;  // the words before it: "", "config", "config set"
  std::vector<CompletionWord> words;
  std::vector<CompletionWord> flags;
  Keys keys = Keys::none;  // which settings may follow
};

struct CompletionTable {
  struct Values {
    std::string_view flag;
    std::vector<std::string_view> words;
  };
  std::vector<CompletionNode> nodes;
  std::vector<std::string_view> takesValue;  // flags
  std::vector<Values> values;                // of flags that take certain ones
  std::vector<std::string> keys;
  std::vector<std::string> settableKeys;
};

CompletionTable completionTable();

}  // namespace tarv::cli
