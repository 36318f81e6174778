// The list of projects and tasks.
#pragma once

#include <set>

#include "src/ui/text_input.h"

namespace tarv::app {

// A side column on its way in or out.
struct Slide {
  double start = 0;  // ui::App::now()
  bool opening = false;
};

struct SidebarState {
  bool shown = true;  // wanted; in a narrow window the panel takes its place
  bool drawn = true;  // with the latest frame
  std::optional<Slide> slide;
  bool search_open = false;
  ui::Entity<ui::TextInput> search;
  std::string query;           // that `hits` answer
  std::set<std::string> hits;  // tasks whose conversation holds it
  bool show_archived = false, projects_folded = false;
  std::set<std::string> folded_projects;  // by folder key
  std::set<std::string> full_projects;    // those that show all of their tasks
  std::set<std::string> folded_forks;
  std::optional<std::string> hovered, renaming;
  ui::Entity<ui::TextInput> rename_input;
  ui::ScrollHandle scroll;
};

}  // namespace tarv::app
