#include "src/app/app.h"

namespace tarv::app {

using ui::TextInput;

ui::Entity<TarvApp> TarvApp::create(ui::App& app, Draw draw) {
  return app.create<TarvApp>([&](Cx& cx) {
    TarvApp self(draw);
    self.create_inputs(cx);
    return self;
  });
}

void TarvApp::create_inputs(Cx& cx) {
  const struct {
    ui::Entity<TextInput>& input;
    const char* placeholder;
    bool multiline = false;
  } inputs[] = {
      {composer.input, "Ask anything, / for commands", true},
      {composer.model_search, "Search models"},
      {composer.answer, "Type your own answer"},
      {sidebar.search, "Search tasks"},
      {sidebar.rename_input, "Project name"},
      {panel.file_search, "Search files"},
      {panel.preview_address, "Enter URL or localhost port"},
      {project.branch_input, "New branch name..."},
      {project.commit_input, "Commit message..."},
  };
  for (const auto& each : inputs)
    each.input = TextInput::create(cx, each.placeholder, {.multiline = each.multiline});
}

}  // namespace tarv::app
