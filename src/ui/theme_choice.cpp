/*
 * Leads from stored preferences to the palette in the App's global. apply_theme_choice() stores an
 * id and hands over to apply_theme(), which reads it back, resolves it with the system's
 * appearance and sets the result. current_colors() answers with the three base colours alone,
 * which also feed the palette of a custom theme. Values that are missing or can't be read fall
 * back to a default.
 */
#include "src/ui/theme_choice.h"

#include <fmt/core.h>

#include "engine/base/files/files.h"
#include "src/ui/platform.h"

namespace tarv::theme {

std::string theme_choice(const Preferences& preferences) {
  return preferences.text("theme").value_or("dark");
}

void apply_theme_choice(std::string id, Preferences& preferences, ui::App& app) {
  (void)preferences.set("theme", std::move(id));
  // Reads the choice from the preferences, so it must be stored before this.
  apply_theme(preferences, app);
}

void apply_theme(const Preferences& preferences, ui::App& app) {
  app.set_global(resolve_palette(theme_choice(preferences), app.platform().is_dark(), preferences));
}

ui::Theme resolve_palette(std::string_view id, bool system_is_dark, const Preferences& preferences) {
  const bool blur = preferences.flag("blur", false);
  if (id == "custom") {
    // This goes by the stored choice and not by `id`, so "custom" must be stored as well. Whether
    // the palette is dark follows from the background's luminance, with the limit that
    // custom_colors() uses for its default text.
    const BaseColors colors = current_colors(preferences);
    return build_palette(relative_luminance(colors.bg) < 0.35F, colors.bg, colors.text, colors.accent, blur);
  }
  // From here on `id` names a built-in theme, or an unknown one that theme_named() replaces.
  if (id == "system" || id.empty()) id = system_is_dark ? "dark" : "light";
  const ThemeDef& theme = theme_named(id);
  const auto accent = accent_override(preferences.text("accent").value_or(""));
  return build_palette(theme.dark, theme.bg, theme.text, accent.value_or(theme.accent), blur);
}

BaseColors current_colors(const Preferences& preferences, bool system_is_dark) {
  std::string choice = theme_choice(preferences);
  if (choice == "system") choice = system_is_dark ? "dark" : "light";
  BaseColors out;
  if (choice == "custom") {
    // Must outlive the call of custom_colors() below: the views that member() returns point into
    // its strings.
    const json::Value custom = preferences.get("custom_theme").value_or(nullptr);
    const auto member = [&](const char* name) {
      const std::string* text = json::stringMember(custom, name);
      return text ? std::optional<std::string_view>(*text) : std::nullopt;
    };
    out = custom_colors(member("bg"), member("text"), member("accent"));
  } else {
    const ThemeDef& theme = theme_named(choice);
    out = {theme.bg, theme.text, theme.accent};
  }
  // The accent preference wins over the theme's accent, a custom theme's included.
  out.accent = accent_override(preferences.text("accent").value_or("")).value_or(out.accent);
  return out;
}

// Six digits with leading zeros, as parse_hex_color() takes no other length but three: 1 is
// written "000001". The accent preference is cleared, or it would go on hiding the accent saved
// here.
void save_custom_theme(const BaseColors& colors, Preferences& preferences) {
  const auto hex = [](std::uint32_t color) { return fmt::format("{:06x}", color & 0xFFFFFF); };
  (void)preferences.set(
      "custom_theme",
      json::Object{{"bg", hex(colors.bg)}, {"text", hex(colors.text)}, {"accent", hex(colors.accent)}});
  (void)preferences.set("accent", nullptr);
}

// The file is looked up at each call, so a picture that was deleted or a path to a folder gives
// nothing.
std::optional<std::string> background_image(const Preferences& preferences) {
  auto path = preferences.text("bg_image");
  if (!path) return std::nullopt;
  const auto info = fs::statTarget(fs::here, *path);
  return info && info->isFile() ? path : std::nullopt;
}

bool dither_backdrop_enabled(const Preferences& preferences) {
  return preferences.flag("dither_backdrop", true);
}

bool show_task_title(const Preferences& preferences) {
  return preferences.flag("show_task_title", true);
}

}  // namespace tarv::theme
