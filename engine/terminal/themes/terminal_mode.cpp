/*
 * Judges the terminal by its environment variables alone, without asking the terminal itself. Each
 * function stands on its own; missing variables give no answer for the background and false for
 * the other two.
 */
#include "engine/terminal/themes/terminal_mode.h"

#include <charconv>

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"

namespace tarv::terminal {

std::optional<bool> isLightTerminal() {
  const std::string_view colors = env::get("COLORFGBG").value_or("");
  // The background is the last field, whether there are two or three: "0;15" is light and "15;0"
  // dark.
  const std::size_t last = colors.rfind(';');
  if (last == colors.npos) return {};
  std::uint8_t background = 0;
  const char* end = colors.data() + colors.size();
  const auto [parsed, error] = std::from_chars(colors.data() + last + 1, end, background);
  // The field must be a number to its end. A word such as "default" gives no answer, nor does 300,
  // which does not fit the type.
  if (error != std::errc() || parsed != end) return {};
  return background == 7 || background > 8;  // 8 is dark grey
}

bool showsHyperlinks() {
  // Inside tmux and screen the variables of the terminal around them still stand.
  if (env::get("TMUX") || env::get("STY")) return false;
  const std::string_view program = env::get("TERM_PROGRAM").value_or(""),
                         kind = env::get("TERM").value_or("");
  // Stays 0 if the version is missing or does not start with a number, as from_chars then leaves
  // it alone.
  int vte = 0;
  const std::string_view version = env::get("VTE_VERSION").value_or("");
  std::from_chars(version.data(), version.data() + version.size(), vte);
  return text::isOneOf(program, {"iTerm.app", "WezTerm", "vscode", "ghostty", "Hyper", "rio"}) ||
         text::isOneOf(kind, {"xterm-kitty", "xterm-ghostty", "alacritty", "foot", "wezterm", "contour"}) ||
         vte >= 5000 || env::get("WT_SESSION") || env::get("KONSOLE_VERSION");
}

bool hasTrueColor() {
  return text::isOneOf(env::get("COLORTERM").value_or(""), {"truecolor", "24bit"});
}

}  // namespace tarv::terminal
