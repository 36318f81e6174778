/*
 * Draws the list of keyboard shortcuts as a card over a dimmed window, or nothing while its flag
 * in the window state is off. The rows are display text and bind no keys, so a changed shortcut
 * has to be changed here too. Descriptions go through translation, while key names are shown as
 * written.
 */
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/overlays/overlays.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

std::optional<Element> shortcuts(const TarvApp& app, TarvApp::Cx& cx) {
  static constexpr std::pair<const char*, const char*> rows[] = {{"Ctrl+N", "New task"},
                                                                 {"Ctrl+K", "Search tasks"},
                                                                 {"Ctrl+L", "Focus message box"},
                                                                 {"Ctrl+.", "Stop task"},
                                                                 {"Ctrl+B", "Toggle sidebar"},
                                                                 {"Ctrl+J", "Toggle side panel"},
                                                                 {"Ctrl+O", "Open folder"},
                                                                 {"Ctrl+,", "Settings"},
                                                                 {"Ctrl+/", "Keyboard shortcuts"},
                                                                 {"/", "Commands"},
                                                                 {"@", "Mention a file or connector"}};
  // An empty optional tells the caller that there is nothing to lay over the window, which differs
  // from an empty element that would still cover it.
  if (!app.window.show_shortcuts) return std::nullopt;
  const Theme& theme = theme_of(cx);
  // Clearing the flag is all that closing takes, as the next draw then returns early. The scrim's
  // click and the Escape key share this listener.
  const auto close = cx.listener([](TarvApp& app) { app.window.show_shortcuts = false; });
  Element card = popover("shortcuts", cx).width(360).padding(20).corner_radius(18).gap(10);
  card.child(Box()
                 .padding({0, 0, 4, 0})
                 .font_size(15)
                 .font_weight(500)
                 .color(theme.text)
                 .child(tr("Keyboard shortcuts")));
  for (const auto& [keys, label] : rows) {
    card.child(Box()
                   .row()
                   .align(Align::center)
                   .child(Box().fill_rest().font_size(13).color(theme.text_2).child(tr(label)))
                   .child(Box().fixed().font_size(12.5F).color(theme.text_4).child(keys)));
  }
  // The scrim fills the window and occludes what lies beneath, so the views under it don't get the
  // pointer while the card is shown.
  return Box("shortcuts-scrim")
      .absolute()
      .inset(0, 0, 0, 0)
      .center()
      .fill(Color{0, 0, 0, 0.35F})
      .occlude()
      .on_click(close)
      .on_escape(close)
      .child(entrance("shortcuts-in", card, 8));
}

}  // namespace tarv::views
