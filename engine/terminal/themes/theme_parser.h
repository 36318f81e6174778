// Reads the text of a theme: tarv's own format, or the colour theme of a code editor.
#pragma once

#include "engine/base/json/json.h"
#include "engine/terminal/themes/theme.h"
#include "engine/terminal/themes/theme_problem.h"

namespace tarv::terminal {

struct ParsedTheme {
  std::optional<TerminalTheme> theme;  // nothing when there are errors
  std::vector<ThemeProblem> problems;
};
ParsedTheme parseTheme(std::string_view text, bool trueColor);

inline void setStyle(TerminalTheme& theme, ThemeSlot slot, const ThemeStyle& style, bool trueColor) {
  theme[slot] = Style(styleSequence(style, trueColor));
}

// An editor's theme: keys such as "editor.background", and rules for kinds of code.
bool isEditorTheme(const json::Value& root);
ParsedTheme readEditorTheme(const json::Value& root, bool trueColor);

}  // namespace tarv::terminal
