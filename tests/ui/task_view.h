// A task as the desktop may show it: the toolkit's layout at work on a whole window.
#pragma once

#include "src/ui/text_input.h"

namespace tarv::ui::gallery {

class TaskView {
 public:
  static Entity<TaskView> create(App& app);
  Element render(Window& window, Context<TaskView>& cx);

 private:
  Element sidebar(const App& app) const;
  Element composer(const App& app) const;

  Entity<TextInput> message_;
  BlockState blocks_{7};
};

}  // namespace tarv::ui::gallery
