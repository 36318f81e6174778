/*
 * Checks how set requests are read and refused, through parseSetValue and describeRefusal. The
 * first test compares stored values from a table, the second whole messages, so a reworded advice
 * or file label shows up here.
 */
#include "engine/config/settings/set_request.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(SetRequest, TakesWhatTheKeyTakes) {
  struct Case {
    std::string_view key, text, value;  // an empty value: refused
  };
  // 4294967296 is one more than 32 bits hold, and True shows that switch words mind their case.
  const Case cases[] = {
      {"fast_mode", "on", "true"},
      {"fast_mode", "True", ""},
      {"auto_compact_percent", "80", "80"},
      {"auto_compact_percent", "9", ""},
      {"max_tool_result_bytes", "1_024", "1024"},
      {"max_agent_steps", "4294967296", ""},
      {"effort", "High", R"("High")"},
      {"theme", "DARK", R"("dark")"},
      {"theme", "a b", ""},
      {"sandbox_team", "..", ""},
      {"update_channel", "Dev", R"("dev")"},
      {"tool_placement.shell", "Direct", R"("direct")"},
      {"tool_placement.shell", "never", ""},
  };
  for (const Case& c : cases) {
    const auto value = settings::parseSetValue(c.key, c.text);
    // Compared as JSON text, where quotes tell a string from a number or a boolean.
    EXPECT_EQ(value ? json::toText(*value) : "", c.value) << c.key << "=" << c.text;
    // Each refusal in the table must blame the value; a key that can't be set at all would fail
    // here.
    EXPECT_TRUE(value || value.error().badValue);
  }
}

TEST(SetRequest, SaysWhatToDoInstead) {
  const auto message = [](std::string_view key, std::string_view text) {
    // Takes error() without a check, so use it only for requests that are refused.
    return settings::describeRefusal(settings::parseSetValue(key, text).error(), key, text, "tarv config");
  };
  EXPECT_EQ(message("permission_mode", "ask"),
            "can't change permission_mode with tarv config; use /permissions in a session, or "
            "--permission-mode for "
            "one run");
  EXPECT_EQ(message("providers", "{}"),
            "can't change providers with tarv config; edit ~/.tarv/settings.json");
  EXPECT_EQ(message("experimental.workspace_capture", "on"),
            "can't change experimental.workspace_capture with tarv config; edit ~/.tarv/settings.json");
  EXPECT_EQ(message("context", "1"), "invalid value for context: 1 (use true or false)");
}

}  // namespace
}  // namespace tarv
