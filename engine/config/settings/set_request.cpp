#include "engine/config/settings/set_request.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/files/home.h"
#include "engine/base/provider_ref.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_object.h"
#include "engine/config/values/theme_value.h"
#include "engine/config/values/value_words.h"

namespace tarv::settings {
namespace {

using Value = std::optional<json::Value>;

enum class Form : std::uint8_t { flag, percent, steps, bytes, effort, name, theme, channel };

struct SettableKey {
  std::string_view key;
  Form form = Form::flag;
};

constexpr SettableKey settableKeys[] = {
    {"auto_compact_percent", Form::percent},
    {"auto_upgrade"},
    {"cache_warming"},
    {"collapse_tool_calls"},
    {"context"},
    {"effort", Form::effort},
    {"experimental.hooks"},
    {"experimental.mods"},
    {"experimental.monitor"},
    {"experimental.sandbox_execution"},
    {"fast_mode"},
    {"jorn_resume_rule"},
    {"jorn_session_rename"},
    {"max_agent_steps", Form::steps},
    {"max_tool_result_bytes", Form::bytes},
    {"message_background"},
    {"prompt_history.enabled"},
    {"provider_strict"},
    {"sandbox_project", Form::name},
    {"sandbox_team", Form::name},
    {"session_titles"},
    {"slash_menu_categories"},
    {"sound.attention_required"},
    {"sound.max"},
    {"sound.turn_end"},
    {"status_line.context"},
    {"status_line.session"},
    {"status_line.workspace"},
    {"theme", Form::theme},
    {"ultrafast_mode"},
    {"update_channel", Form::channel},
};

// What to do about keys that the command line does not set; "~/.tarv" stands for the home folder.
constexpr std::pair<std::string_view, std::string_view> hints[] = {
    {"model models codex_model grok_model", "use /model in a session"},
    {"provider", "use tarv provider <name>"},
    {"permission_mode", "use /permissions in a session, or --permission-mode for one run"},
    {"permission", "use /permissions in a session"},
    {"credential_source", "use tarv login"},
    {"review_model", "edit ~/.tarv/settings.json, or set TARV_REVIEW_MODEL for one run"},
    {"workspaces additional_directories", "use tarv workspace"},
    {"enabledMcpjsonServers disabledMcpjsonServers", "use tarv mcp approve or reject"},
    {"enableAllProjectMcpServers", "use /trust in a session"},
    {"context_limits", "use --context-limit for one run, or edit ~/.tarv/settings.json"},
    {"language", "use --lang or TARV_LANG for one run, or edit ~/.tarv/settings.json"},
    {"provider_order", "use --provider-order for one run, or edit ~/.tarv/settings.json"},
    {"yolo_acknowledged fast_mode_model_bound skill_match_fuzzy", "tarv manages it"},
    {"status_line", "set status_line.context, status_line.session, or status_line.workspace"},
    {"sound", "set sound.attention_required, sound.max, or sound.turn_end"},
    {"prompt_history", "set prompt_history.enabled"},
    {"experimental", "set experimental.hooks, experimental.monitor, or experimental.sandbox_execution"},
    {"shortcuts", "set shortcuts.<chord> to a command such as /fast or a model preset, or unset it"},
};

std::string hintFor(std::string_view key) {
  const std::string_view head = key.substr(0, key.find('.'));
  if (head == "tool_placement")
    return fmt::format("set tool_placement.<tool> to always or on_demand, for one of {}",
                       fmt::join(movableTools, ", "));
  for (const auto& [keys, hint] : hints) {
    if (text::holdsWord(keys, head)) return fs::abbreviateHome(hint);
  }
  return "edit " + fileLabel();
}

Value wholeNumber(std::string_view text, std::uint64_t least, std::uint64_t most) {
  const auto number = values::parseWholeNumber(text, most);
  return number && *number >= least ? Value(*number) : Value();
}

Value themeOf(std::string_view text) {
  const auto value = values::parseTheme(text);
  if (!value) return {};
  if (value->kind != ThemeValue::Kind::named) return text::lowered(text);
  return values::isThemeName(text) ? Value(text) : Value();
}

Value read(Form form, std::string_view text) {
  switch (form) {
    case Form::flag:
      if (const auto on = values::parseSwitchWord(text)) return json::Value(*on);
      return {};
    case Form::percent:
      return wholeNumber(text, 10, 80);
    case Form::steps:
      return wholeNumber(text, 0, UINT32_MAX);
    case Form::bytes:
      return wholeNumber(text, 1024, UINT32_MAX);
    case Form::effort:
      return base::parseAutoOrName(text) ? Value(text) : Value();
    case Form::name:
      return values::isShortName(text, 100) ? Value(text) : Value();
    case Form::theme:
      return themeOf(text);
    case Form::channel:
      return parseChannel(text::lowered(text)) ? Value(text::lowered(text)) : Value();
  }
  return {};
}

std::string_view adviceFor(Form form) {
  switch (form) {
    case Form::flag:
      return "true or false";
    case Form::percent:
      return "a whole number from 10 to 80";
    case Form::steps:
      return "a whole number of steps; 0 means no limit";
    case Form::bytes:
      return "a whole number of bytes, at least 1024";
    case Form::effort:
      return "auto or an effort name such as high";
    case Form::name:
      return "1 to 100 letters, digits, -, _, or .; the names . and .. are not allowed";
    case Form::theme:
      return "off for the terminal's own colors, tarv for tarv's own (the default), light, dark, a theme "
             "tarv ships (see /theme), or the name of a theme file in ~/.tarv/themes or an enabled mod";
    case Form::channel:
      return "stable or dev";
  }
  return {};
}

std::unexpected<SetRefusal> badValue(std::string_view advice) {
  return std::unexpected(SetRefusal{true, fs::abbreviateHome(advice)});
}

}  // namespace

std::expected<json::Value, SetRefusal> parseSetValue(std::string_view key, std::string_view text) {
  if (parseToolPlacementKey(key)) {
    if (!toolPlacement::parseWord(text)) return badValue("always or on_demand");
    return json::Value(text::lowered(text));
  }
  const auto known = std::ranges::find(settableKeys, key, &SettableKey::key);
  if (known == std::end(settableKeys)) return std::unexpected(SetRefusal{false, hintFor(key)});
  Value value = read(known->form, text);
  if (!value) return badValue(adviceFor(known->form));
  return std::move(*value);
}

std::string describeRefusal(const SetRefusal& refusal, std::string_view key, std::string_view text,
                            std::string_view source) {
  const std::string name = text::sanitized(key);
  if (refusal.badValue)
    return fmt::format("invalid value for {}: {} (use {})", name, text::sanitized(text), refusal.advice);
  return fmt::format("can't change {} with {}; {}", name, source, refusal.advice);
}

}  // namespace tarv::settings
