// The theme that the user chose, from the preferences to the colours that every view draws with.
#pragma once

#include "src/ui/app.h"
#include "src/ui/preferences.h"
#include "src/ui/theme.h"

namespace tarv::theme {

// The id of a theme, "system" or "custom".
std::string theme_choice(const Preferences& preferences);
// Stores the choice and shows it in every window.
void apply_theme_choice(std::string id, Preferences& preferences, ui::App& app);
// The same for a choice that stands: after other preferences, or the system's appearance, have changed.
void apply_theme(const Preferences& preferences, ui::App& app);
ui::Theme resolve_palette(std::string_view id, bool system_is_dark, const Preferences& preferences);

// Of the theme that shows, with the user's own accent.
BaseColors current_colors(const Preferences& preferences, bool system_is_dark = true);
// Takes effect when "custom" is applied.
void save_custom_theme(const BaseColors& colors, Preferences& preferences);

// The picture behind the chats, while its file is there.
std::optional<std::string> background_image(const Preferences& preferences);
bool dither_backdrop_enabled(const Preferences& preferences);
bool show_task_title(const Preferences& preferences);

}  // namespace tarv::theme
