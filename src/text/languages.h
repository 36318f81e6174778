// How the highlighter reads each language.
#pragma once

#include "src/text/highlight.h"

namespace tarv::syntax {

struct Rules {
  std::string_view line_comment = {};
  bool block_comments = false;      // /* ... */
  std::string_view quotes = {};     // a backtick string may span lines
  bool triple_strings = false;      // """ ... """, over several lines
  bool character_literals = false;  // 'a'
  bool keys = false;                // a word or string before ":" is a key; words hold "-"
  bool assigned_keys = false;       // a word that begins the line, before "="
  bool dollar_words = false;        // $name is a word
  bool dollar_variables = false;    // $NAME and ${NAME}
  std::string_view keywords = {};   // with a space between two
};

const Rules& rules_of(Language language);

}  // namespace tarv::syntax
