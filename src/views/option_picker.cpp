/*
 * Builds a chip that shows the current value of one session option and, when open, a menu of its
 * choices. The option is looked up anew at each call, and a click on a choice goes to the app
 * through set_config_option. Whether the menu is open is kept in the window's open_menu, under a
 * name made from the key.
 */
#include "src/views/option_picker.h"

#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/menus.h"

namespace tarv::views {
namespace {

using app::ConfigChoice;
using app::ConfigOption;
using app::TarvApp;

// The first match in list order wins, by category or by id. The result points into the given list
// and is valid no longer than that list.
const ConfigOption* find_option(const std::vector<ConfigOption>& options, std::string_view key) {
  const auto found = std::ranges::find_if(
      options, [&](const ConfigOption& option) { return option.category == key || option.id == key; });
  return found == options.end() ? nullptr : &*found;
}

ui::Element menu_of(const ConfigOption& option, const std::string& key, TarvApp::Cx& cx) {
  ui::Element menu = ui::popover("menu-" + key, cx).min_width(180).max_height(360).scroll_y();
  std::optional<std::string> group;
  bool first = true;
  for (const ConfigChoice& choice : option.choices) {
    // A caption comes where the group changes, but not above the first choice: groups A, A, B give
    // one caption, before B. A choice without a group gets none.
    if (!first && choice.group && choice.group != group) menu.child(ui::section_caption(*choice.group, cx));
    group = choice.group;
    first = false;
    // The listener keeps copies, since it runs on a later click, when the options may have been
    // replaced.
    const auto choose = [key, id = option.id, value = choice.value, category = option.category](
                            TarvApp& self, TarvApp::Cx& context) {
      // A level is tried out: its menu stays open.
      if (category != "thought_level") self.window.open_menu = std::nullopt;
      self.set_config_option(id, value, context);
      context.notify();
    };
    menu.child(ui::menu_item("mi-" + key + "-" + choice.value, i18n::tr(choice.name),
                             choice.value == option.current_value, cx)
                   .on_click(cx.listener(choose)));
  }
  return menu;
}

}  // namespace

std::optional<ui::Element> option_picker(TarvApp& app, const std::string& key, TarvApp::Cx& cx,
                                         bool upwards) {
  const ConfigOption* option = find_option(app.options_in_force(), key);
  if (!option) return {};
  // Null when the current value is not among the choices; the chip then shows the raw value.
  const ConfigChoice* current = option->choice(option->current_value);
  const std::string menu = "option-" + key;
  const bool open = app.window.open_menu == menu;
  return ui::dropdown(
      {.id = menu,
       .button = ui::dropdown_chip("chip-" + key, current ? i18n::tr(current->name) : option->current_value,
                                   open, cx),
       .open = open,
       .menu = [option, &key, &cx] { return menu_of(*option, key, cx); },
       .toggle = toggle_menu(menu, cx),
       .upwards = upwards});
}

}  // namespace tarv::views
