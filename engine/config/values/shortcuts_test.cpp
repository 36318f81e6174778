/*
 * Checks how shortcut settings are read, from the spelling of one chord up to a whole JSON object
 * of bindings. The chord test sends each text through parse and spelling and compares the normal
 * form that comes out. The table test parses complete objects and compares the error, key and
 * field reported for the first problem.
 */
#include "engine/config/values/shortcuts.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

// Gives "" when the text is no chord, so refused texts can be compared in the same way as accepted
// ones.
std::string spelled(std::string_view text) {
  const auto chord = chords::parse(text);
  return chord ? chords::spelling(*chord) : "";
}

TEST(Shortcuts, Chords) {
  EXPECT_EQ(spelled("CTRL+SHIFT+A"), "ctrl+shift+a");
  EXPECT_EQ(spelled("Shift+Alt+Left"), "alt+shift+left");
  // The second plus is the key itself; "ctrl+" in the list below stops before naming one and is
  // refused.
  EXPECT_EQ(spelled("ctrl++"), "ctrl++");
  EXPECT_EQ(spelled("ctrl+."), "ctrl+.");
  EXPECT_EQ(spelled("shift+f5"), "shift+f5");
  for (const char* text : {"", "+", "++", "ctrl+", "ctrl++a", "ctrl+ctrl+a", "cmd+a", "ctrl+f13", "a",
                           "shift+a", "enter", "shift+tab", "space", "ctrl+ "}) {
    EXPECT_EQ(spelled(text), "") << text;
  }
  EXPECT_TRUE(chords::findReserved(*chords::parse("Ctrl+C")));
  // One more modifier makes a different chord, so the reservation of ctrl+c does not reach
  // ctrl+shift+c.
  for (const char* text : {"alt+ctrl+c", "ctrl+shift+c", "ctrl+alt+enter"}) {
    EXPECT_FALSE(chords::findReserved(*chords::parse(text))) << text;
  }
  EXPECT_TRUE(shortcuts::sameKeyPath("shortcuts.Ctrl+1.model", "shortcuts.ctrl+1.model"));
  EXPECT_TRUE(shortcuts::sameKeyPath("shortcuts.CTRL+.", "shortcuts.ctrl+."));
  EXPECT_FALSE(shortcuts::sameKeyPath("shortcuts.ctrl+1.model", "shortcuts.ctrl+1"));
}

TEST(Shortcuts, NamesTheFirstProblem) {
  // A complete set of fields without braces. Cases append a second "fast_mode" or "model" to it,
  // and expect the repeated member's bad value to be reported.
  const std::string preset = R"("provider": "codex", "model": "m", "effort": "auto", "fast_mode": true)";
  const struct {
    std::string text;
    Error error;
    std::string key;
    std::string field;
  } cases[] = {
      {R"({"ctrl+1": "/effort low", "alt+m": {)" + preset + "}}", Error::None, "", ""},
      {"[]", Error::NotAnObject, "", ""},
      {R"({"x": "/fast"})", Error::UnknownChord, "x", ""},
      {R"({"ctrl+C": "/fast"})", Error::ReservedChord, "ctrl+C", ""},
      {R"({"ctrl+1": "/fast", "Ctrl+1": "/fast"})", Error::DuplicateChord, "Ctrl+1", ""},
      {R"({"ctrl+1": 5})", Error::InvalidAction, "ctrl+1", ""},
      {R"({"ctrl+1": "/Fast"})", Error::InvalidCommand, "ctrl+1", ""},
      {R"({"ctrl+1": "/ "})", Error::InvalidCommand, "ctrl+1", ""},
      {R"({"ctrl+1": "/fast\u200b"})", Error::InvalidCommand, "ctrl+1", ""},
      {R"({"ctrl+1": "/quit now"})", Error::RefusedCommand, "ctrl+1", ""},
      {R"({"ctrl+1": {"temperature": 1}})", Error::UnknownField, "ctrl+1", "temperature"},
      {R"({"ctrl+1": {"provider": "local"}})", Error::InvalidProvider, "ctrl+1", "provider"},
      {R"({"ctrl+1": {"provider": "codex"}})", Error::MissingField, "ctrl+1", "model"},
      {R"({"ctrl+1": {)" + preset + R"(, "fast_mode": "yes"}})", Error::InvalidFastMode, "ctrl+1",
       "fast_mode"},
      {R"({"ctrl+1": {)" + preset + R"(, "model": "m "}})", Error::InvalidModel, "ctrl+1", "model"},
  };
  // Stands in for the caller's rule on commands: "/quit now" is well formed, so it fails as
  // RefusedCommand and not as InvalidCommand.
  const auto mayRun = [](std::string_view command) { return !command.starts_with("/quit"); };
  for (const auto& c : cases) {
    const auto bindings = shortcuts::parse(*json::parse(c.text), mayRun);
    // Success becomes a default problem, which the first case compares with Error::None and two
    // empty texts.
    const ShortcutProblem problem = bindings ? ShortcutProblem{} : bindings.error();
    EXPECT_EQ(problem.error, c.error) << c.text;
    EXPECT_EQ(problem.key, c.key) << c.text;
    EXPECT_EQ(problem.field, c.field) << c.text;
  }
}

}  // namespace
}  // namespace tarv
