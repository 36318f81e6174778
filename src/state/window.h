// What the window shows besides a task.
#pragma once

#include "native/cancel.h"
#include "src/state/media.h"
#include "src/state/settings.h"
#include "src/system/desktop.h"
#include "src/system/updates.h"
#include "src/ui/task.h"
#include "src/ui/window.h"

namespace tarv::app {

// Where the user can go, and come back to.
struct Route {
  enum class Kind : std::uint8_t { new_task, attention, settings, task };
  Kind kind = Kind::new_task;
  SettingsPage page = SettingsPage::general;
  std::string task;
  bool operator==(const Route&) const = default;
};

struct UpdateState {
  enum class Kind : std::uint8_t { idle, checking, up_to_date, available, installing, ready, failed };
  Kind kind = Kind::idle;
  updates::UpdateInfo info = {};  // available, installing and ready: only the restart is missing
  std::string error = {};
  std::shared_ptr<CancelSource> cancel = {};  // installing
};

struct WindowState {
  bool settings_open = false, extensions_open = false, attention_open = false, tides_open = false,
       crew_open = false, glide_open = false;
  void close_pages() {
    settings_open = extensions_open = attention_open = tides_open = crew_open = glide_open = false;
    open_menu = std::nullopt;
  }
  // Something else than the conversation or a new task shows.
  bool has_page() const {
    return settings_open || extensions_open || attention_open || tides_open || crew_open || glide_open;
  }
  std::vector<Route> back, forward;
  bool navigating = false;               // the history stays as it is
  std::optional<std::string> open_menu;  // the element id of the one open menu
  std::optional<ui::Point> menu_anchor;
  std::optional<std::string> notice;  // the one message; it goes by itself
  std::string timed_notice;           // whose time runs
  ui::Task<> notice_timer;
  bool refocus_composer = false;  // with the next frame
  ui::FocusHandle focus;          // moves there with the next frame
  ui::FocusHandle root_focus = ui::FocusHandle::create();
  bool show_shortcuts = false;
  bool narrow = false;       // too much so for the sidebar, a conversation and the panel side by side
  std::size_t greeting = 0;  // counts new tasks, to greet differently
  std::size_t ideas = 0;     // the first one that shows
  std::optional<MediaViewer> media;
  ui::FocusHandle media_focus = ui::FocusHandle::create();
  UpdateState update;
  std::unique_ptr<process::Child> keep_awake;  // while a task works
  std::vector<ui::Subscription> subscriptions;
  std::vector<ui::Task<>> running;  // for as long as the window lives
};

}  // namespace tarv::app
