/*
 * Draws the chip that names the current model and the menu behind it, with a search field, the
 * models in groups and a slider for the thinking level. model_picker() reads the "model" option
 * and hands it down to chip() and menu_of(). Rows and the Enter key both work from found_models(),
 * which filters what offered_models() has merged from the engine's choices and the live lists of
 * the providers. A pick goes back through app.set_config_option(). Handlers run later than the
 * drawing, so they hold copies and weak handles or look the option up again.
 */
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/action_table.h"
#include "src/ui/effort_slider.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/composer/pickers.h"
#include "src/views/menus.h"

namespace tarv::views {

using namespace ui;
using app::ConfigChoice;
using app::ConfigOption;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

constexpr const char* menu_name = "model";

// Only the first slash counts: "openrouter/some/model" gives "openrouter", and a value without a
// slash gives an empty view. The result points into the argument, which has to outlive it.
std::string_view provider_of(std::string_view value) {
  const std::size_t slash = value.find('/');
  return slash == std::string_view::npos ? std::string_view() : value.substr(0, slash);
}

// "my-llm_api" as "My LLM API"
std::string provider_label(std::string group) {
  constexpr std::string_view noise = " subscription";
  for (std::size_t at = 0; (at = group.find(noise)) != std::string::npos;) group.erase(at, noise.size());
  // A name with capitals is taken as already written for people and left as it is. Only names in
  // lower case are split into words and spelled anew.
  if (words::folded(group) != group) return group;
  static constexpr std::pair<std::string_view, const char*> known[] = {{"ai", "AI"},
                                                                       {"api", "API"},
                                                                       {"llm", "LLM"},
                                                                       {"xhigh", "Extra high"},
                                                                       {"deepseek", "DeepSeek"},
                                                                       {"lmstudio", "LM Studio"},
                                                                       {"openrouter", "OpenRouter"}};
  std::ranges::replace_if(
      group, [](char c) { return c == '-' || c == '_'; }, ' ');
  std::string out;
  for (const std::string_view word : words::split_words(group)) {
    const auto* const found =
        std::ranges::find(known, word, &std::pair<std::string_view, const char*>::first);
    out += (out.empty() ? "" : " ") + (found == std::end(known) ? words::capitalized(word) : found->second);
  }
  return out;
}

// An empty query is contained in every name, so it keeps all models. The value is searched as well
// as the name, so typing a provider's prefix finds its models. The order stays, which makes the
// first entry the one that Enter picks.
std::vector<ConfigChoice> found_models(const TarvApp& app, const ConfigOption& model) {
  std::vector<ConfigChoice> all = offered_models(model, app.engines.live_models);
  const std::string query = words::folded(trim_white_space(app.composer.model_search.read().content()));
  std::erase_if(all, [&](const ConfigChoice& choice) {
    return !words::folded(choice.name).contains(query) && !words::folded(choice.value).contains(query);
  });
  return all;
}

// The id and the value are copied into the handler, because the choice comes from a list that is
// gone once the menu is built. The deduced return type means that the body has to stand before its
// first use in model_row().
auto choose(const std::string& option, const std::string& value, Cx& cx) {
  return cx.listener([option, value](TarvApp& app, Cx& cx) {
    app.window.open_menu = std::nullopt;
    app.window.refocus_composer = true;
    app.set_config_option(option, value, cx);
    cx.notify();
  });
}

Element model_row(const ConfigOption& model, const ConfigChoice& choice, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool selected = choice.value == model.current_value;
  const std::string_view mark = brand::provider_icon(provider_of(choice.value), choice.name);
  Box out("mm-" + choice.value);
  out.row().height(28).fixed().padding_x(9).gap(8).align(Align::center).corner_radius(10);
  out.cursor(Cursor::pointer).font_size(13).color(selected ? theme.text : theme.text_2);
  out.fill(selected ? theme.overlay_2 : Color()).hover_style({.fill = theme.overlay_1});
  out.on_click(choose(model.id, choice.value, cx));
  // A provider without a mark gets an empty box of the same 14 by 14, so that the names stay in
  // one column.
  out.child(mark.empty() ? Box().size(14).fixed()
                         : icon("providers/" + std::string(mark), 14, selected ? theme.text : theme.text_4));
  return out.child(Box().fill_rest().one_line().child(brand::display_name(choice.name)));
}

Element model_list(const TarvApp& app, const ConfigOption& model, bool upwards, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<ConfigChoice> models = found_models(app, model);
  Box list("model-list");
  list.max_height(upwards ? 250 : 190).scroll_y();
  if (models.empty()) {
    // Asks again without the query, to tell an empty offer from a search that finds nothing.
    const bool none = offered_models(model, app.engines.live_models).empty();
    list.child(Box()
                   .padding({8, 10, 8, 10})
                   .font_size(12.5F)
                   .color(theme.text_5)
                   .child(none ? tr("No models yet") : tr("No matching models")));
  }
  // A caption is set wherever the group differs from the row before, so models of one group have
  // to stand together or their caption appears again. Choices without a group go under the
  // option's own name.
  const ConfigChoice* above = nullptr;
  for (const ConfigChoice& choice : models) {
    if (!above || above->group != choice.group)
      list.child(section_caption(provider_label(choice.group.value_or(model.name)), cx));
    above = &choice;
    list.child(model_row(model, choice, cx));
  }
  return list;
}

// The thinking levels, where the model has any.
const ConfigOption* effort_of(const TarvApp& app, const ConfigOption& model) {
  const ConfigOption* effort = app::option_of(app.options_in_force(), "thought_level");
  const ConfigChoice* current = model.choice(model.current_value);
  const bool has_none = current && current->efforts && current->efforts->empty();
  return effort && effort->choices.size() > 1 && !has_none ? effort : nullptr;
}

Element effort_slider(const ConfigOption& effort, Window& window, Cx& cx) {
  std::vector<EffortLevel> levels;
  for (const ConfigChoice& choice : effort.choices) levels.push_back({choice.value, choice.name});
  // Holds the option's id and a weak handle, since the slider calls this long after the reference
  // to the option may have gone.
  const auto change = [weak = cx.weak(), id = effort.id](const std::string& level, Window& window) {
    weak.update(window.app(), [&](TarvApp& app, Cx& cx) { app.set_config_option(id, level, cx); });
  };
  return Box()
      .fixed()
      .padding({4, 5, 6, 5})
      .child(EffortSlider({.levels = std::move(levels),
                           .current = effort.current_value,
                           .default_level = "medium",
                           .id = "model-effort-slider",
                           .on_change = change},
                          window));
}

Element menu_of(const TarvApp& app, const ConfigOption& model, bool upwards, Window& window, Cx& cx) {
  Element menu = popover("menu-model", cx).width(258).key_context("Picker");
  // Picks the first match. The option is looked up and filtered afresh, because options and query
  // may have changed since the menu was drawn; with no match the key does nothing.
  menu.on_action(picker::PickEnter, cx.listener([id = model.id](TarvApp& app, Cx& cx) {
    const ConfigOption* model = app::option_of(app.options_in_force(), "model");
    const std::vector<ConfigChoice> found = model ? found_models(app, *model) : std::vector<ConfigChoice>();
    if (found.empty()) return;
    app.window.refocus_composer = true;
    app.set_config_option(id, found.front().value, cx);
  }));
  menu.child(text_field(app.composer.model_search, cx).height(30).fixed().font_size(13).margin_bottom(4));
  menu.child(model_list(app, model, upwards, cx));
  menu.child(menu_item("mi-providers", tr("Connect more providers…"), false, cx)
                 .fixed()
                 .on_click(cx.listener(
                     [](TarvApp& app, Cx& cx) { app.open_settings(app::SettingsPage::providers, cx); })));
  if (const ConfigOption* effort = effort_of(app, model)) menu.child(effort_slider(*effort, window, cx));
  return menu;
}

// The current model may be missing from the option's choices. Its raw value then stands in for the
// name, and the same goes for the thinking level below.
Element chip(const TarvApp& app, const ConfigOption& model, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool open = app.window.open_menu == menu_name;
  const ConfigChoice* current = model.choice(model.current_value);
  const std::string name = current ? current->name : model.current_value;
  Box out("chip-model");
  out.row().height(26).fixed().padding({0, 7, 0, 8}).gap(5).align(Align::center).pill();
  out.cursor(Cursor::pointer).font_size(12.5F).color(open ? theme.text : theme.text_2);
  out.fill(open ? theme.overlay_1 : Color()).hover_style({.fill = theme.overlay_1, .color = theme.text});
  const std::string_view mark = brand::provider_icon(provider_of(model.current_value), name);
  if (!mark.empty()) out.child(icon("providers/" + std::string(mark), 14, theme.text_2));
  out.child(Box().max_width(148).one_line().child(brand::display_name(name)));
  if (const ConfigOption* effort = effort_of(app, model)) {
    const ConfigChoice* level = effort->choice(effort->current_value);
    out.child(
        Box("chip-effort").fixed().color(theme.text_4).child(level ? tr(level->name) : effort->current_value));
  }
  return out.child(icon("chevron-down", 11, theme.text_5));
}

}  // namespace

// Where a provider has a live list, that list replaces the engine's choices for it, at the place
// of the first one. Take the choices a/x, b/y, a/z, a live list of x and w for a, and a/z in use:
// the result is a/z, a/x, a/w, b/y. Other choices pass through unchanged.
std::vector<ConfigChoice> offered_models(const ConfigOption& model,
                                         const std::map<std::string, std::vector<std::string>>& live) {
  std::vector<ConfigChoice> out;
  std::set<std::string, std::less<>> expanded;
  // Each provider is expanded once, so its later choices add nothing. live.at() throws for an
  // unknown provider, so callers make sure first that it has a list.
  const auto expand = [&](const std::string& provider, const std::optional<std::string>& group) {
    if (!expanded.insert(provider).second) return;
    std::vector<std::string> ids = live.at(provider);
    // The one in use stays, even when its provider no longer tells of it.
    if (provider_of(model.current_value) == provider) {
      // The provider was cut off at a slash, so one more than its length skips that slash and
      // leaves the bare id.
      const std::string current = model.current_value.substr(provider.size() + 1);
      if (std::ranges::find(ids, current) == ids.end()) ids.insert(ids.begin(), current);
    }
    for (const std::string& id : ids) {
      // Live lists hold only ids; the readable name is borrowed from the engine's choice, if it
      // has one.
      const ConfigChoice* known = model.choice(provider + "/" + id);
      out.push_back({provider + "/" + id, known ? known->name : id, group, std::nullopt});
    }
  };
  for (const ConfigChoice& choice : model.choices) {
    const std::string provider(provider_of(choice.value));
    live.contains(provider) ? expand(provider, choice.group) : out.push_back(choice);
  }
  // Adds the providers the engine did not mention, in the map's sorted order and with their own
  // name as the group. Those done above are skipped by the expand step.
  for (const auto& [provider, ids] : live) expand(provider, provider);
  return out;
}

std::optional<Element> model_picker(TarvApp& app, Window& window, bool upwards, Cx& cx) {
  const ConfigOption* model = app::option_of(app.options_in_force(), "model");
  if (!model) return std::nullopt;
  const bool open = app.window.open_menu == menu_name;
  // "open" is the state at the time of drawing, so a click that closes the menu ends after the
  // toggle. One that opens it clears the last search, moves the focus to the field and asks for
  // fresh models, so the list starts out unfiltered.
  const auto toggle = [call = toggle_menu(menu_name, cx), open, weak = cx.weak()](Window& window) {
    call(window);
    if (open) return;
    weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
      TarvApp::clear_input(app.composer.model_search, cx);
      window.focus(app.composer.model_search.read().focus_handle());
      app.refresh_models(cx);
    });
  };
  // The menu's lambda refers to this function's arguments and locals, so it may be called only
  // before the function returns. The toggle outlives it and therefore holds copies and a weak
  // handle.
  return dropdown({.id = "model-picker",
                   .button = chip(app, *model, cx),
                   .open = open,
                   .menu = [&] { return menu_of(app, *model, upwards, window, cx); },
                   .toggle = toggle,
                   .upwards = upwards,
                   .right = true});
}

}  // namespace tarv::views
