// Below a finished turn: what it changed in files, and the way back.
#include "src/text/i18n.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using checkpoints::CheckpointFile;
using checkpoints::Conflict;
using checkpoints::TurnCheckpoint;
using checkpoints::UndoMode;
using i18n::tr;
using i18n::tr_args;

namespace {

// One turn's panel. `key` ends the ids of its elements.
struct Panel {
  // The references make a panel fit only for the drawing it is made in. Click handlers copy the
  // task id and `ord` instead of keeping the panel.
  const TurnCheckpoint& turn;
  std::string task, key;
  const Theme& theme;
  Cx& cx;
  // `undone` being there is what counts, even with an empty list. It also turns the wording from
  // undo to redo.
  bool is_undone() const { return turn.undone.has_value(); }
};

std::string many(const char* text, std::size_t count) {
  return tr_args(text, {{"n", std::to_string(count)}});
}

// The buttons differ by `mode`; whether a turn is undone or redone is not passed here. `id` is a
// prefix that keeps them apart within the panel, and `panel.key` keeps them apart between turns.
Element small_button(const Panel& panel, const char* id, const std::string& label, UndoMode mode) {
  return button(id + panel.key, label, false, panel.cx)
      .height(26)
      .font_size(12.5F)
      .on_click(panel.cx.listener([task = panel.task, ord = panel.turn.ord, mode](TarvApp& app, Cx& cx) {
        app.undo_turn(task, ord, mode, cx);
      }));
}

std::string reason(checkpoints::SkipReason why) {
  // The reason is used as an index, so the texts must stand in the order of `SkipReason`, and a
  // new reason needs its text at the same place.
  static constexpr const char* reasons[] = {
      "Undo needs Git, which is not installed.",
      "Undo is not available in this folder. Open a project folder to use it.",
      "This folder has too many files to save for Undo.",
      "Undo was still preparing when this turn started.",
      "Files could not be saved for Undo.",
  };
  return tr(reasons[static_cast<std::size_t>(why)]);
}

Element file_row(const CheckpointFile& file, const Theme& theme) {
  // A file without a state before the turn was added, one without a state after it was deleted,
  // and one with both was edited.
  const char* label = !file.before ? "Added" : !file.after ? "Deleted" : "Edited";
  // The label has a minimum width so that the paths line up below each other.
  return Box()
      .row()
      .gap(8)
      .child(Box().fixed().min_width(52).color(theme.text_4).child(Text(tr(label)).no_wrap()))
      .child(Box().min_width(0).one_line().font_family(Family::mono).font_size(12).child(file.path));
}

Element limits(const Theme& theme) {
  return Box()
      .color(theme.text_4)
      .child(
          tr("Undo covers files in this project. It leaves out ignored files such as .env and node_modules, "
             "large files, and Git commits."));
}

Element file_list(const Panel& panel) {
  constexpr std::size_t most = 50;
  const std::vector<CheckpointFile>& files = panel.turn.changes;
  Element list = indented(panel.theme).gap(3).color(panel.theme.text_2);
  // `first` may not ask for more than the span holds, hence the smaller of the two numbers. With
  // 60 files, 50 rows are drawn and "and 10 more" follows.
  for (const CheckpointFile& file : std::span(files).first(std::min(files.size(), most)))
    list.child(file_row(file, panel.theme));
  if (files.size() > most) list.child(many("and {n} more", files.size() - most));
  // The limits close the list, and `undo_panel` counts on that so as not to say them twice.
  return list.child(limits(panel.theme));
}

Element named_files(const Panel& panel, const char* title, const std::vector<std::string>& files) {
  return Box().child(tr(title)).child(
      Box().color(panel.theme.text).child(checkpoints::join_file_names(files)));
}

// Shown when an undo or a redo has met files that others may have touched. The user chooses
// between leaving those out, taking everything, and calling it off.
Element question(const Panel& panel, const Conflict& conflict) {
  Box out;
  out.gap(8);
  if (!conflict.changed_since.empty())
    out.child(named_files(panel, "These files changed after this step. Nothing has been replaced yet.",
                          conflict.changed_since));
  if (!conflict.shared.empty())
    out.child(named_files(panel, "Changed by a command, by you or by another task", conflict.shared));
  const bool redo = panel.is_undone();
  // A redo is measured by the files that were undone, an undo by the files that the turn changed.
  const std::size_t files = redo ? panel.turn.undone->size() : panel.turn.changes.size();
  const char* replace = conflict.changed_since.empty() ? "Undo all files"
                        : redo                         ? "Replace them and redo all"
                                                       : "Replace them and undo all";
  Box buttons;
  buttons.row().wrap().gap(6);
  // Offered only if files remain outside the two lists. With 5 files, 2 changed since and 1
  // shared, 3 is less than 5 and the button appears; with 5 in the lists there would be nothing
  // else to take.
  if (conflict.changed_since.size() + conflict.shared.size() < files)
    buttons.child(small_button(panel, "cpk-", tr(redo ? "Redo the other files" : "Undo the other files"),
                               UndoMode::other_files));
  buttons.child(small_button(panel, "cpr-", tr(replace), UndoMode::all));
  // Cancelling only forgets the stored state and touches no file. With no state left, `heading`
  // shows its button again.
  buttons.child(button("cpc-" + panel.key, tr("Cancel"), false, panel.cx)
                    .height(26)
                    .font_size(12.5F)
                    .on_click(panel.cx.listener([task = panel.task, ord = panel.turn.ord](TarvApp& app) {
                      app.turns.undo.erase({task, ord});
                    })));
  return out.child(buttons);
}

// What changed, and the button that takes it back. A turn that could not be kept has neither.
Element heading(const Panel& panel, const checkpoints::UndoState* state, bool open) {
  const std::size_t count = panel.turn.changes.size();
  const std::string text = panel.is_undone() ? tr("Undone")
                           : count == 1      ? tr("1 file changed")
                                             : many("{n} files changed", count);
  Box out;
  out.row()
      .align(Align::center)
      .gap(12)
      .child(opener("cp-" + panel.key, panel.cx)
                 .hover_style({.color = panel.theme.text})
                 .child(chevron(open, panel.theme))
                 .child(text));
  // After a message the button stays, so the user can try again. It is missing while work goes on
  // or a question is open, which keeps a second request from starting here. The first click sends
  // `UndoMode::check`; the other modes come from the buttons in `question`.
  if (!state || std::holds_alternative<std::string>(*state))
    out.child(small_button(panel, "cpu-", tr(panel.is_undone() ? "Redo" : "Undo turn"), UndoMode::check));
  if (state && std::holds_alternative<checkpoints::Working>(*state))
    out.child(
        pulsing_label("cpw-" + panel.key, tr(panel.is_undone() ? "Restoring" : "Undoing"), 12.5F, panel.cx));
  return out;
}

}  // namespace

// Goes from the row's first item to the number of its prompt, from there to the undo point, and
// from that to the checkpoint. If a step finds nothing, the panel is an empty box.
Element undo_panel(const TarvApp& app, const RowPlace& place, Cx& cx) {
  const std::size_t prompt = place.task.user_messages(place.row.items.front());
  const auto point = place.task.undo_points.find(prompt);
  const TurnCheckpoint* turn =
      point == place.task.undo_points.end() ? nullptr : app.turns.find(place.task.id, point->second);
  Box out;
  if (!turn) return out;
  const Panel panel{*turn, place.task.id, Id(place.task.id, prompt), theme_of(cx), cx};
  // The same pair of task id and `ord` is erased by Cancel, so both places must build it alike.
  const auto found = app.turns.undo.find({place.task.id, turn->ord});
  const checkpoints::UndoState* state = found == app.turns.undo.end() ? nullptr : &found->second;
  const bool open = app.chat.expanded.contains("cp-" + panel.key);

  out.gap(8).font_size(12.5F).line_height(19).color(panel.theme.text_2);
  // A turn without changes has no heading, but the notes below may still explain why.
  if (!turn->changes.empty()) out.child(heading(panel, state, open));
  if (!turn->changes.empty() && open) out.child(file_list(panel));
  // Once the turn is undone, the note about large files is dropped. One file has its own sentence,
  // so that the translated text need not handle both singular and plural.
  if (!turn->undone && turn->skipped == 1) out.child(tr("1 large file also changed and cannot be undone."));
  if (!turn->undone && turn->skipped > 1)
    out.child(many("{n} large files also changed and cannot be undone.", turn->skipped));
  // An open list already ends with the limits, so they are added here only when that list is not
  // drawn.
  const bool tells_limits = open && !turn->changes.empty();
  if (!turn->undone && turn->left_out && !tells_limits) out.child(limits(panel.theme));
  if (turn->why) out.child(reason(*turn->why));
  // The text is shown as stored, without translation here, and `heading` offers its button beside
  // it.
  if (state && std::holds_alternative<std::string>(*state)) out.child(std::get<std::string>(*state));
  if (state && std::holds_alternative<Conflict>(*state))
    out.child(question(panel, std::get<Conflict>(*state)));
  return out;
}

}  // namespace tarv::views
