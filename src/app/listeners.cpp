// What happens when the user types or presses Enter in the window's text inputs.
#include "src/app/app.h"
#include "src/ui/unicode.h"

namespace tarv::app {

using ui::TextInput;
using ui::TextInputEvent;

// The handlers capture nothing, which lets them convert to the plain function pointer that listen
// takes; they reach all state through self. Each call appends another set of subscriptions, so a
// second call would make every handler run twice.
void TarvApp::listen_to_inputs(Cx& cx) {
  const auto listen = [&](const ui::Entity<TextInput>& input,
                          void (*f)(TarvApp&, const TextInputEvent&, Cx&)) {
    window.subscriptions.push_back(cx.subscribe<TextInputEvent>(input, f));
  };

  listen(composer.input, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    // For a pasted image the event's text is handed to attach as the one item to add. Every other
    // kind of event falls through to composer_changed.
    if (event.kind == TextInputEvent::submit) return self.send_message(event.text, cx);
    if (event.kind == TextInputEvent::image_pasted) return self.attach({event.text}, cx);
    self.composer_changed(cx);
  });
  listen(composer.answer, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    // A typed answer goes to the first waiting permission of the open task. It is trimmed and
    // prefixed, so " yes " is sent as "__text__:yes"; a blank one is ignored and the permission
    // keeps waiting.
    const TaskState* task = self.work.active_thread();
    const std::string answer(ui::trim_white_space(event.text));
    if (event.kind == TextInputEvent::submit && !answer.empty() && task && !task->permissions.empty())
      self.answer_permission(json::Value(task->permissions.front().id), "__text__:" + answer, cx);
    cx.notify();
  });
  listen(palette.input, [](TarvApp& self, const TextInputEvent&, Cx& cx) {
    // The old row and scroll position belong to the list as it was before this event, so both go
    // back to the top.
    self.palette.selected = 0;
    self.palette.scroll = {};
    cx.notify();
  });
  listen(find.input, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    // Changed text drops the current hit, so step_find starts without one. Enter keeps the hit, so
    // the same call steps on from it.
    if (event.kind == TextInputEvent::changed) self.find.item = std::nullopt;
    self.step_find(true, cx);
  });
  listen(sidebar.search, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    // The search runs again only when the text changed; other events just redraw.
    if (event.kind == TextInputEvent::changed) self.search_tasks(cx);
    cx.notify();
  });
  listen(sidebar.rename_input, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    if (event.kind == TextInputEvent::submit) self.rename_project(cx);
    cx.notify();
  });
  listen(project.branch_input, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    // A blank name does nothing but redraw. The check works on a trimmed copy, while create_branch
    // gets the text as typed.
    if (event.kind == TextInputEvent::submit && !ui::trim_white_space(event.text).empty())
      self.create_branch(event.text, cx);
    cx.notify();
  });
  listen(project.commit_input, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    if (event.kind == TextInputEvent::submit) return self.commit_changes(cx);
    // Any event but a submit clears the status of the last commit, which spoke of an earlier
    // message.
    self.project.commit_status = std::nullopt;
    cx.notify();
  });
  listen(panel.preview_address, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    if (event.kind == TextInputEvent::submit) self.open_preview_address(event.text, cx);
  });
  listen(settings.key, [](TarvApp& self, const TextInputEvent& event, Cx& cx) {
    if (event.kind == TextInputEvent::submit) return self.save_key(cx);
    cx.notify();
  });
  // No state hangs on these four inputs here, so a redraw is all their events need.
  for (const auto& input :
       {settings.filter, settings.provider_search, composer.model_search, panel.files.search})
    listen(input, [](TarvApp&, const TextInputEvent&, Cx& cx) { cx.notify(); });
}

}  // namespace tarv::app
