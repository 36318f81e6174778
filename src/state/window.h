// What the window shows besides a task.
#pragma once

#include "src/ui/task.h"
#include "src/ui/window.h"

namespace tarv::app {

enum class SettingsPage : std::uint8_t {
  general,
  appearance,
  memory,
  extras,
  pet,
  import,
  providers,
  runtime,
  skills,
  shortcuts,
  usage,
  about
};

// Where the user can go, and come back to.
struct Route {
  enum class Kind : std::uint8_t { new_task, attention, settings, task };
  Kind kind = Kind::new_task;
  SettingsPage page = SettingsPage::general;
  std::string task;
  bool operator==(const Route&) const = default;
};

struct WindowState {
  bool settings_open = false, extensions_open = false, attention_open = false, tides_open = false,
       crew_open = false, glide_open = false;
  std::vector<Route> back, forward;
  bool navigating = false;               // the history stays as it is
  std::optional<std::string> open_menu;  // the element id of the one open menu
  std::optional<ui::Point> menu_anchor;
  std::optional<std::string> notice;  // the one message line
  bool refocus_composer = false;      // with the next frame
  ui::FocusHandle root_focus = ui::FocusHandle::create();
  bool show_shortcuts = false;
  std::vector<ui::Subscription> subscriptions;
  std::vector<ui::Task<>> running;  // for as long as the window lives
};

}  // namespace tarv::app
