// What the user is writing.
#pragma once

#include "src/state/match.h"
#include "src/state/task.h"
#include "src/ui/text_input.h"

namespace tarv::app {

struct ComposerState {
  ui::Entity<ui::TextInput> input;
  std::vector<std::string> tags;         // "/plan", "$review"
  std::vector<std::string> attachments;  // paths
  void add_tag(const std::string& tag) {
    if (std::ranges::find(tags, tag) == tags.end()) tags.push_back(tag);
  }
  void attach(const std::string& path) {
    if (std::ranges::find(attachments, path) == attachments.end()) attachments.push_back(path);
  }
  Message message() const { return {input.read().content(), tags, attachments}; }
  std::string owner;  // whose draft this is: see WorkState::drafts
  std::optional<ComposerTrigger> trigger;
  std::size_t picked = 0;  // in that menu
  int skill_tab = 0;
  bool plan_open = false;
  ui::Entity<ui::TextInput> answer;  // to a question, in the user's own words
  ui::Entity<ui::TextInput> model_search;
  bool context_pinned = false;
};

}  // namespace tarv::app
