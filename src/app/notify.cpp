// What the user hears of tasks while looking elsewhere.
#include "src/app/app.h"
#include "src/app/turn_end.h"
#include "src/store/db.h"
#include "src/system/desktop.h"
#include "src/text/i18n.h"

namespace tarv::app {

bool TarvApp::window_is_active(Cx& cx) {
  // One active window is enough, whichever it is.
  return std::ranges::any_of(cx.app().windows(),
                             [](ui::Window* each) { return each->platform().is_active(); });
}

void TarvApp::tell_turn_end(const TaskState& task, TurnEnd end, Cx& cx) {
  // The notification and the sound have separate preferences, both on by default, so either can
  // come without the other. A stopped task makes no sound.
  tell_outside(i18n::tr(end == TurnEnd::finished ? "Task finished" : "Task stopped"),
               task.title.value_or(i18n::tr("Task")), cx);
  if (end == TurnEnd::finished && db::preferences().flag("sound", true))
    cx.app().executor().in_background(system::play_completion_sound);
}

void TarvApp::tell_outside(const std::string& title, const std::string& text, Cx& cx) {
  if (!db::preferences().flag("notifications", true)) return;
  // Both strings are copied, since the job can outlive the references.
  cx.app().executor().in_background([title, text] { system::show_notification(title, text); });
}

// The machine stays awake while a task works.
void TarvApp::update_keep_awake(Cx& cx) {
  // All tasks count, not just the open one. The held child stands for the wake lock: it is dropped
  // once nothing runs or the preference is off.
  const bool works = std::ranges::any_of(work.tasks, [](const auto& entry) { return entry.second.running; });
  if (!works || !db::preferences().flag("keep_awake", true)) {
    window.keep_awake = nullptr;
  } else if (!window.keep_awake) {
    // A second child is never started while one is held. If starting fails, keep_awake stays null
    // and the next call tries again.
    if (auto child = system::keep_awake())
      window.keep_awake = std::make_unique<process::Child>(std::move(*child));
  }
  cx.notify();
}

}  // namespace tarv::app
