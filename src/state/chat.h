// How the open conversation shows.
#pragma once

#include <set>

#include "src/ui/element.h"

namespace tarv::app {

struct ChatState {
  static constexpr std::size_t turns_at_once = 12;
  std::set<std::string> expanded;                  // opened blocks; a tool call's key is its id
  std::map<std::string, std::size_t> shown_turns;  // by task, when more than turns_at_once
  ui::BlockState rows;                             // of the transcript
  std::string rows_of;                             // the task that they belong to
  std::vector<std::string> row_keys;
  ui::ScrollHandle scroll = rows.scroll();
  double answered = -1e9;  // when the user answered a request last; ui::App::now()
  bool follow_end = true;
  bool away = false;  // from its end: a button leads back
  void show_end() {
    follow_end = true;
    scroll.scroll_to_end();
  }
};

}  // namespace tarv::app
