/*
 * Holds what the highlighter knows about each language and finds a language by a file name or a
 * bare word. Both are tables: rules is read by position, with one entry for each value of
 * Language, while endings is searched from the top. A mark or flag that an entry leaves out keeps
 * the default from Rules, which turns that reading off. The empty entries belong to markup,
 * markdown and plain: the first two have scanners that don't ask the rules, and plain text is
 * answered before a scan begins.
 */
#include "src/text/languages.h"

#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv::syntax {
namespace {

// In the order of Language.
constexpr Rules rules[] = {
    {.line_comment = "//",
     .block_comments = true,
     .quotes = "\"",
     .character_literals = true,
     .keywords =
         "as async await break const continue crate dyn else enum extern false fn for if impl in let loop "
         "match "
         "mod move mut pub ref return self Self static struct super trait true type unsafe use where while"},
    {.line_comment = "//",
     .quotes = "\"'",
     .keywords =
         "align and anytype break catch comptime const continue defer else enum errdefer error export extern "
         "false fn for if inline noalias null opaque or orelse packed pub return struct switch test "
         "threadlocal "
         "true try undefined union unreachable usingnamespace var volatile while"},
    {.line_comment = "//",
     .block_comments = true,
     .quotes = "\"'`",
     .dollar_words = true,
     .keywords =
         "abstract as async await break case catch class const continue default delete do else enum export "
         "extends false finally for from function if implements import in instanceof interface let new null "
         "of "
         "private protected public readonly return static super switch this throw true try type typeof "
         "undefined var void while yield"},
    {.line_comment = "#",
     .quotes = "\"'",
     .triple_strings = true,
     .keywords = "and as assert async await break class continue def del elif else except False finally for "
                 "from global "
                 "if import in is lambda None nonlocal not or pass raise return True try while with yield"},
    {.line_comment = "//",
     .block_comments = true,
     .quotes = "\"'`",
     .keywords =
         "break case chan const continue default defer else fallthrough false for func go goto if import "
         "interface map nil package range return select struct switch true type var"},
    {.quotes = "\"", .keys = true, .keywords = "true false null"},
    {.block_comments = true, .quotes = "\"'", .keys = true},
    {},
    {},
    {.line_comment = "#",
     .quotes = "\"'",
     .dollar_variables = true,
     .keywords =
         "if then else elif fi for while do done case esac in function return export local set unset source "
         "alias exit echo cd true false"},
    {.line_comment = "#",
     .quotes = "\"'",
     .triple_strings = true,
     .assigned_keys = true,
     .keywords = "true false"},
    {.line_comment = "#", .quotes = "\"'", .keys = true, .keywords = "true false null yes no"},
    {},
};

struct Ending {
  // Lower case, with a space between two, as language_of lowers the ending before it searches.
  std::string_view names;
  Language language;
};
// File endings and the words behind a fence share an entry, so "rs" and "rust" give the same
// language. The first entry that holds the word wins.
constexpr Ending endings[] = {
    {"rs rust", Language::rust},
    {"zig", Language::zig},
    {"js jsx mjs cjs ts tsx mts cts javascript typescript", Language::javascript},
    {"py pyi python python3", Language::python},
    {"go golang", Language::go},
    {"json jsonc json5 jsonl", Language::json},
    {"css scss less", Language::css},
    {"html htm xml svg vue svelte xhtml", Language::markup},
    {"md markdown mdx", Language::markdown},
    {"sh bash zsh shell console fish", Language::shell},
    {"toml", Language::toml},
    {"yaml yml", Language::yaml},
};

}  // namespace

const Rules& rules_of(Language language) {
  // The enum's value is the index, and nothing checks the range. A language added to the enum
  // needs its rules at the same place, or those behind it get a neighbour's and the last one reads
  // past the table.
  return rules[static_cast<std::size_t>(language)];
}

Language language_of(std::string_view name) {
  const std::string_view file = paths::name(name);
  // Without a dot rfind gives npos, and npos + 1 is 0, so the whole word is kept: "tsx" stays
  // "tsx", while "main.RS" becomes "rs".
  const std::string ending = text::lowered(file.substr(file.rfind('.') + 1));
  for (const Ending& known : endings) {
    if (text::holdsWord(known.names, ending)) return known.language;
  }
  return Language::plain;
}

}  // namespace tarv::syntax
