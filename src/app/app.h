// The application's state: everything that the window shows, and what the user can do with it.
//
// The fields stand in groups, each in its own header of src/state. What touches one group only is done by the
// view that shows it; what crosses groups is a member here.
#pragma once

#include "src/state/chat.h"
#include "src/state/composer.h"
#include "src/state/engines.h"
#include "src/state/panel.h"
#include "src/state/project.h"
#include "src/state/turns.h"
#include "src/state/window.h"
#include "src/state/work.h"

namespace tarv::app {

class TarvApp {
 public:
  using Cx = ui::Context<TarvApp>;
  // Builds the window. The views stand above this folder and are handed to it.
  using Draw = ui::Element (*)(TarvApp& app, ui::Window& window, Cx& cx);

  static ui::Entity<TarvApp> create(ui::App& app, Draw draw);
  ui::Element render(ui::Window& window, Cx& cx) { return draw_(*this, window, cx); }

  WorkState work;
  EngineLinks engines;
  TurnTables turns;
  ProjectState project;
  WindowState window;
  SidebarState sidebar;
  ComposerState composer;
  ChatState chat;
  RightPanelState panel;

 private:
  explicit TarvApp(Draw draw) : draw_(draw) {}
  void create_inputs(Cx& cx);

  Draw draw_;
};

}  // namespace tarv::app
