/*
 * Holds the tables that connect keys and menu entries to named actions, and handles some actions
 * that concern the whole application. install_actions hands the key table to the app's KeyMap,
 * which appends it in the order written here, and registers handlers that App::run_action finds by
 * name. action_named searches the same tables, so a name is found just when it has a key or a menu
 * entry. Handlers for other actions, such as GoBack or text_input::Copy, are not registered here.
 */
#include "src/ui/action_table.h"

namespace tarv::ui {

namespace {

// Matches a text input anywhere, also one inside a picker, where both sets of keys apply.
constexpr const char* input = "TextInput";
constexpr const char* in_picker = "Picker > TextInput";

// The order counts: of two bindings that match at the same depth, KeyMap tries the later first.
// With the contexts "Picker" and "TextInput", the key "up" matches two rows at depth 2, and PickUp
// comes before text_input::Up because its row stands lower. Rows without a context match at depth
// 0, so they come after those that match by context. Modifiers may stand in any order:
// "shift-ctrl-left" and "ctrl-shift-left" parse alike.
constexpr KeyBinding bindings[] = {
    {"backspace", text_input::Backspace, input},
    {"delete", text_input::Delete, input},
    {"left", text_input::Left, input},
    {"right", text_input::Right, input},
    {"shift-left", text_input::SelectLeft, input},
    {"shift-right", text_input::SelectRight, input},
    {"ctrl-a", text_input::SelectAll, input},
    {"ctrl-v", text_input::Paste, input},
    {"ctrl-c", text_input::Copy, input},
    {"ctrl-x", text_input::Cut, input},
    {"home", text_input::Home, input},
    {"end", text_input::End, input},
    {"shift-enter", text_input::InsertBreak, input},
    {"enter", text_input::Submit, input},
    {"alt-left", text_input::WordLeft, input},
    {"alt-right", text_input::WordRight, input},
    {"ctrl-left", text_input::WordLeft, input},
    {"ctrl-right", text_input::WordRight, input},
    {"shift-alt-left", text_input::SelectWordLeft, input},
    {"shift-alt-right", text_input::SelectWordRight, input},
    {"shift-ctrl-left", text_input::SelectWordLeft, input},
    {"shift-ctrl-right", text_input::SelectWordRight, input},
    {"cmd-left", text_input::Home, input},
    {"cmd-right", text_input::End, input},
    {"up", text_input::Up, input},
    {"down", text_input::Down, input},
    {"shift-up", text_input::SelectUp, input},
    {"shift-down", text_input::SelectDown, input},
    {"shift-home", text_input::SelectHome, input},
    {"shift-end", text_input::SelectEnd, input},
    {"ctrl-home", text_input::TextStart, input},
    {"ctrl-end", text_input::TextEnd, input},
    {"shift-ctrl-home", text_input::SelectTextStart, input},
    {"shift-ctrl-end", text_input::SelectTextEnd, input},
    {"shift-cmd-left", text_input::SelectHome, input},
    {"shift-cmd-right", text_input::SelectEnd, input},
    {"alt-backspace", text_input::DeleteWordLeft, input},
    {"ctrl-backspace", text_input::DeleteWordLeft, input},
    {"ctrl-delete", text_input::DeleteWordRight, input},
    {"cmd-backspace", text_input::DeleteToStart, input},
    {"ctrl-z", text_input::Undo, input},
    {"ctrl-shift-z", text_input::Redo, input},
    {"ctrl-y", text_input::Redo, input},
    {"ctrl-cmd-space", text_input::ShowCharacterPalette, input},
    {"up", picker::PickUp, in_picker},
    {"down", picker::PickDown, in_picker},
    {"left", picker::PickLeft, in_picker},
    {"right", picker::PickRight, in_picker},
    {"enter", picker::PickEnter, in_picker},
    {"ctrl-q", command::Quit},
    {"ctrl-n", command::NewThread},
    {"ctrl-[", command::GoBack},
    {"ctrl-]", command::GoForward},
    {"ctrl-b", command::ToggleSidebar},
    {"ctrl-j", command::ToggleRightPanel},
    {"ctrl-,", command::OpenSettings},
    {"ctrl-k", command::SearchThreads},
    {"ctrl-o", command::OpenFolder},
    {"ctrl-.", command::StopTask},
    {"ctrl-l", command::FocusComposer},
    {"ctrl-/", command::ShowShortcuts},
    {"ctrl-shift-p", tarv_extras::CommandPalette},
    {"ctrl-f", tarv_extras::FindInTask},
    {"ctrl-shift-s", tarv_extras::SavedPrompts},
};

}  // namespace

std::span<const KeyBinding> default_bindings() {
  // The table has static storage, so the span stays valid.
  return bindings;
}

const std::vector<Menu>& menu_bar() {
  // Built on the first call and then shared, so references to it stay valid. An empty {} entry has
  // a null label and so is a separator.
  static const std::vector<Menu> menus = {
      {"Tarv",
       {{"About Tarv", command::OpenWebsite},
        {},
        {"Settings", command::OpenSettings},
        {},
        {"Hide Tarv", command::Hide},
        {"Hide Others", command::HideOthers},
        {"Show All", command::ShowAll},
        {},
        {"Quit Tarv", command::Quit}}},
      {"File",
       {{"New task", command::NewThread},
        {"Open folder", command::OpenFolder},
        {},
        {"Stop task", command::StopTask}}},
      {"Edit",
       {{"Cut", text_input::Cut},
        {"Copy", text_input::Copy},
        {"Paste", text_input::Paste},
        {"Select all", text_input::SelectAll}}},
      {"View",
       {{"Toggle sidebar", command::ToggleSidebar},
        {"Toggle side panel", command::ToggleRightPanel},
        {"Search", command::SearchThreads},
        {"Focus message box", command::FocusComposer},
        {"Keyboard shortcuts", command::ShowShortcuts}}},
      {"Window", {{"Minimize", command::Minimize}, {"Zoom", command::Zoom}}},
      {"Help", {{"Tarv help", command::OpenHelp}, {"Website", command::OpenWebsite}}},
  };
  return menus;
}

// Every action has a key or stands in a menu.
std::optional<Action> action_named(std::string_view name) {
  for (const KeyBinding& binding : bindings) {
    // Returns the table's Action, not one made from name: an Action keeps a bare pointer, and the
    // caller's text may be gone before it is used.
    if (name == binding.action.name) return binding.action;
  }
  for (const Menu& menu : menu_bar()) {
    for (const MenuEntry& entry : menu.entries) {
      // A separator's action has the name ""; without the label check an empty name would find it.
      if (entry.label && name == entry.action.name) return entry.action;
    }
  }
  return std::nullopt;
}

void install_actions(App& app, std::string website) {
  // Bindings that are added after this call win over these at the same depth.
  app.keys().bind(bindings);
  app.on_action(command::Quit, [](Window& window) { window.app().quit(); });
  app.on_action(command::Minimize, [](Window& window) { window.platform().minimize(); });
  app.on_action(command::Zoom, [](Window& window) { window.platform().zoom(); });
  // Desktops on Linux hide no applications: minimizing comes nearest, and the others are theirs to show.
  app.on_action(command::Hide, [](Window& window) {
    for (Window* each : window.app().windows()) each->platform().minimize();
  });
  // An empty handler still makes run_action return true, so the command counts as handled.
  app.on_action(command::HideOthers, [](Window&) {});
  app.on_action(command::ShowAll, [](Window&) {});
  // The handlers outlive this call, so each keeps its own copy of website. It must come without a
  // slash at its end, as "/docs" is appended.
  app.on_action(command::OpenHelp,
                [website](Window& window) { window.app().platform().open_url(website + "/docs"); });
  app.on_action(command::OpenWebsite,
                [website](Window& window) { window.app().platform().open_url(website); });
}

}  // namespace tarv::ui
