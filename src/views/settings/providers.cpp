// Where models come from: accounts, keys, servers on this computer and elsewhere.
#include "src/config/engine_command.h"
#include "src/config/model_lists.h"
#include "src/text/display.h"
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using config::CredentialKind;
using config::ProviderEntry;
using i18n::tr;

namespace {

// Where a key is made.
constexpr std::array<std::pair<std::string_view, const char*>, 4> consoles{
    {{"anthropic", "https://console.anthropic.com/settings/keys"},
     {"gemini", "https://aistudio.google.com/apikey"},
     {"poe", "https://poe.com/api/keys"},
     {"nano-gpt", "https://nano-gpt.com/api"}}};

std::string short_address(std::string_view url) {
  for (const std::string_view scheme : {"https://", "http://"}) {
    while (url.starts_with(scheme)) url.remove_prefix(scheme.size());
  }
  while (url.ends_with('/')) url.remove_suffix(1);
  return std::string(url);
}

// The order of the tests matters. Sign-in comes first and shows the model instead of the address;
// then providers without a key, then a stored key with its hint. What remains has no hint, so
// being ready is put down to a key from the environment. A local server may read "host/v1  ·  no
// key needed".
std::string status_of(const ProviderEntry& entry) {
  constexpr const char* between = "  ·  ";
  const std::string address = short_address(entry.base_url.value_or(""));
  // Without an address the text stands alone, so no separator is left hanging in front.
  const auto behind = [&](const std::string& text) {
    return address.empty() ? text : address + between + text;
  };
  if (entry.credential == CredentialKind::sign_in) {
    if (!entry.ready) return tr("Not signed in");
    return tr("Signed in") + (entry.model ? between + *entry.model : "");
  }
  if (entry.credential == CredentialKind::none) return behind(tr("no key needed"));
  if (entry.key_hint) return behind(tr("key") + " " + *entry.key_hint);
  return behind(tr(entry.ready ? "key from environment" : "no key yet"));
}

// Both results fill the same 20 by 20 slot, so titles line up whether or not there is an icon for
// the provider.
Element logo(std::string_view provider, std::string_view model, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string_view name = brand::provider_icon(provider, model);
  if (!name.empty())
    return Box().size(20).fixed().center().child(icon("providers/" + std::string(name), 18, theme.text_2));
  // The test for an empty name is needed because provider[0] may not be read on an empty view.
  const std::string letter = provider.empty() ? "" : std::string(1, text::toUpper(provider[0]));
  const Element tile =
      Box().size(15).center().corner_radius(4).fill(theme.overlay_2).font_size(10).child(letter);
  return Box().size(20).fixed().center().child(tile);
}

// Signing out takes one of two ways: for an oauth entry the stored key is removed here, otherwise
// the engine's own "logout" command is run, under the name the engine uses if that differs.
// use_any_ready_one comes last, so that it chooses once this credential is gone. The entry is
// captured by value because the work is handed to change_settings.
void disconnect(TarvApp& app, const ProviderEntry& entry, Cx& cx) {
  const auto leave = [entry]() -> Outcome<> {
    if (entry.oauth)
      TRY(config::remove_provider_key(entry.name));
    else
      TRY(config::run_engine_command("", {"logout", entry.engine_provider.value_or(entry.name)}));
    return config::use_any_ready_one();
  };
  app.change_settings(leave, "Disconnected", cx);
}

// Buttons depend on the kind of credential: sign-in entries get one of three states, key entries
// get the key button, and entries that need neither get at most the trash. Ids carry the
// provider's name because many cards share the page.
Elements controls(const TarvApp& app, const ProviderEntry& entry, Cx& cx) {
  const std::string& name = entry.name;
  Elements out;
  if (entry.credential == CredentialKind::sign_in) {
    // Tested before `ready`, so a sign-in under way shows its spinner even on an entry that is
    // already connected. "Try again" calls the same sign_in as "Connect", which gives a way out
    // when the first attempt was abandoned.
    if (app.settings.signing_in == name) {
      out.push_back(spinning("si-" + name, icon("loading", 15, theme_of(cx).text_4)));
      out.push_back(link_button("again-" + name, tr("Try again"), false, cx)
                        .on_click(cx.listener([entry](TarvApp& app, Cx& cx) { app.sign_in(entry, cx); })));
    } else if (entry.ready) {
      out.push_back(
          link_button("out-" + name, tr("Disconnect"), false, cx)
              .on_click(cx.listener([entry](TarvApp& app, Cx& cx) { disconnect(app, entry, cx); })));
    } else {
      out.push_back(link_button("in-" + name, tr("Connect"), true, cx)
                        .on_click(cx.listener([entry](TarvApp& app, Cx& cx) { app.sign_in(entry, cx); })));
    }
  }
  // The label goes by the stored hint and the emphasis by readiness: a key from the environment
  // still says "Add key", but without emphasis.
  if (entry.credential == CredentialKind::api_key)
    out.push_back(link_button("key-" + name, tr(entry.key_hint ? "Change key" : "Add key"), !entry.ready, cx)
                      .on_click(cx.listener([name](TarvApp& app, Cx& cx) { app.edit_key(name, cx); })));
  const auto remove = [name](TarvApp& app, Cx& cx) {
    app.change_settings([name] { return config::remove_provider(name); }, "Provider removed", cx);
  };
  // Cards are also drawn for presets that were never added, by way of preset_entry. Those are not
  // in the list, so there is nothing to remove; built-in entries never get the button either.
  const bool stored = std::ranges::find(app.settings.providers.entries, name, &ProviderEntry::name) !=
                      app.settings.providers.entries.end();
  if (!entry.builtin && stored)
    out.push_back(icon_button("rm-" + name, "trash", 15, cx).on_click(cx.listener(remove)));
  return out;
}

// The text field is one shared input, not one for each provider. Which provider it belongs to is
// held in `key_for`, and clearing that on Cancel is what makes the editor disappear from its card.
// `name` is used here only to find the console link.
Element key_editor(const TarvApp& app, const std::string& name, Cx& cx) {
  Box out;
  out.padding({0, 0, 12, 32}).gap(8);
  // Providers missing from the table simply get no link row. The address captured below is a
  // pointer into that constant table, so it stays valid for as long as the button does.
  const auto* console = std::ranges::find(consoles, name, [](const auto& each) { return each.first; });
  if (console != consoles.end())
    out.child(Box()
                  .row()
                  .align(Align::center)
                  .gap(10)
                  .child(link_button("provider-console", tr("Open provider console"), true, cx)
                             .on_click([url = console->second](MouseEvent&, Window& window) {
                               window.app().platform().open_url(url);
                             }))
                  .child(Box()
                             .font_size(12)
                             .color(theme_of(cx).text_4)
                             .child(tr("API usage may be billed separately."))));
  return out.child(
      Box()
          .row()
          .align(Align::center)
          .gap(8)
          .child(text_field(app.settings.key, cx).fill_rest())
          .child(button("key-save", tr("Save"), true, cx).on_click(cx.listener(&TarvApp::save_key)))
          .child(link_button("key-cancel", tr("Cancel"), false, cx).on_click(cx.listener([](TarvApp& app) {
            app.settings.key_for = std::nullopt;
          }))));
}

Element card(const TarvApp& app, const ProviderEntry& entry, Cx& cx) {
  const config::ProviderPreset* preset = config::find_preset(entry.name);
  // An entry that was added from a preset takes its label from the preset and not from what was
  // stored, so a new label there shows up at once. Built-in entries keep their own.
  const std::string label = preset && !entry.builtin ? std::string(preset->label) : entry.label;
  Element row =
      control_row({label, status_of(entry)}, side_by_side(controls(app, entry, cx), 2), cx).fill_rest();
  Box out;
  out.child(Box()
                .row()
                .align(Align::center)
                .gap(12)
                .child(logo(entry.name, entry.model.value_or(""), cx))
                .child(row));
  // At most one provider name is being edited, since `key_for` holds a single optional name; an
  // empty one equals no entry.
  if (app.settings.key_for == entry.name) out.child(key_editor(app, entry.name, cx));
  return out;
}

// Without a key the provider can be tried at once, so the connection check is passed along as the
// last argument. With one, a check would come before the key is typed, so the key editor is opened
// instead.
void add_preset(TarvApp& app, const std::string& name, bool needs_key, Cx& cx) {
  const auto add = [name] { return config::add_preset_provider(name); };
  if (!needs_key)
    return app.change_settings(add, "Provider added", cx, [name] { return config::check_connection(name); });
  app.change_settings(add, "Provider added", cx);
  app.edit_key(name, cx);
}

// Used for presets that are not set up yet. The handler keeps copies of the name and the flag, so
// it does not depend on the preset after this returns.
Element preset_row(const config::ProviderPreset& preset, Cx& cx) {
  const std::string name(preset.name);
  const auto add = [name, needs_key = preset.needs_key](TarvApp& app, Cx& cx) {
    add_preset(app, name, needs_key, cx);
  };
  Element control = link_button("preset-" + name, tr(preset.needs_key ? "Add key" : "Add"), false, cx);
  control.on_click(cx.listener(add));
  return Box()
      .row()
      .align(Align::center)
      .gap(12)
      .child(logo(preset.name, preset.default_model, cx))
      .child(
          control_row({std::string(preset.label), short_address(preset.base_url)}, control, cx).fill_rest());
}

// Reads the form up front on the app's side and saves in the background. `save` holds copies of
// everything, so typing on during the save changes nothing in what is stored. Only the name is
// trimmed here; address and model go on as typed.
void add_custom(TarvApp& app, Cx& cx) {
  app::SettingsState& settings = app.settings;
  const std::string name(trim_white_space(settings.name.read().content()));
  const auto save = [name, address = settings.address.read().content(),
                     model = settings.model.read().content(),
                     protocol = config::protocols[settings.protocol].id, needs_key = settings.needs_key] {
    return config::save_custom_provider(name, address, protocol, model, needs_key);
  };
  // The form stays until the provider is in the list: what was typed is not lost to a mistake.
  start_task(cx, [&app = cx.app(), weak = cx.weak(), save, name, needs_key = settings.needs_key]() -> Task<> {
    // The wait happens off the app state. What follows runs through the weak handle, since the app
    // may be gone by the time the save ends.
    const Outcome<> saved = co_await run_in_background(app, save);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // On failure only the message is shown: `adding` stays true and the fields keep their text,
      // so the user can correct it and save again.
      if (!saved) return self.tell_setting(saved, "", cx);
      self.settings.adding = false;
      for (const auto& input : {self.settings.name, self.settings.address, self.settings.model})
        input.update(cx, [](TextInput& field, const TextInput::Cx& cx) { field.set_text("", cx); });
      // A provider that needs a key passes without a connection, because its key is only asked for
      // two steps further down.
      const auto check = [name, needs_key] {
        return needs_key ? Outcome<>() : config::check_connection(name);
      };
      // The provider is already saved, so the change itself is empty. The call is made for what
      // goes with it: the "Provider added" message and the check.
      self.change_settings([] { return Outcome<>(); }, "Provider added", cx, check);
      if (needs_key) self.edit_key(name, cx);
    });
  }).detach();
}

// Draws the form from the settings state and keeps nothing itself, so it can be rebuilt at any
// time without losing input. add_custom reads the same fields on save.
Element custom_form(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::SettingsState& settings = app.settings;
  const auto field = [&](const char* label, const Entity<TextInput>& input) {
    return Box()
        .fill_rest()
        .gap(6)
        .child(Box().font_size(12).color(theme.text_4).child(tr(label)))
        .child(text_field(input, cx));
  };
  Elements formats;
  // The index is what gets stored, and add_custom uses it to look up the protocol's id, so both
  // must go by the same table.
  for (std::size_t i = 0; i < std::size(config::protocols); i++)
    formats.push_back(chip(Id("proto", i), tr(config::protocols[i].label), settings.protocol == i, cx)
                          .on_click(cx.listener([i](TarvApp& app) { app.settings.protocol = i; })));
  // Only closes the form. The typed text stays in the inputs and is there when the form is opened
  // again.
  const auto cancel = [](TarvApp& app) { app.settings.adding = false; };
  return Box()
      .padding(18)
      .gap(14)
      .corner_radius(14)
      .fill(theme.overlay_1)
      .child(Box().font_size(13.5F).font_weight(500).color(theme.text).child(tr("Add a provider")))
      .child(side_by_side(std::move(formats), 4))
      .child(Box().row().gap(12).child(field("Name", settings.name)).child(field("Model", settings.model)))
      .child(Box().row().child(field("Base URL", settings.address)))
      .child(Box()
                 .row()
                 .gap(8)
                 .align(Align::center)
                 .child(toggle_switch("needs-key", settings.needs_key, cx)
                            .on_click(cx.listener([](TarvApp& app) { app.settings.needs_key ^= true; })))
                 .child(Box().fill_rest().font_size(13).child(tr("Needs an API key")))
                 .child(button("add-cancel", tr("Cancel"), false, cx).on_click(cx.listener(cancel)))
                 .child(button("add-save", tr("Add provider"), true, cx).on_click(cx.listener(add_custom))));
}

}  // namespace

// LATER: other agents' command lines as providers, for which a bridge between the two is missing.
Elements providers_page(TarvApp& app, Cx& cx) {
  // The page is built in three passes: providers already in the list, then presets that are not,
  // then the sections in fixed order with the custom form at the end. The search narrows the first
  // two and leaves the form alone.
  const Theme& theme = theme_of(cx);
  // An empty or blank search becomes an empty string, which any text contains, so everything is
  // listed.
  const std::string query = text::lowered(trim_white_space(app.settings.provider_search.read().content()));
  const auto matches = [&](std::string_view name, std::string_view label) {
    return text::lowered(name).contains(query) || text::lowered(label).contains(query);
  };
  const std::vector<ProviderEntry>& known = app.settings.providers.entries;
  const auto is_known = [&](std::string_view name) {
    return std::ranges::find(known, name, &ProviderEntry::name) != known.end();
  };
  Elements accounts, own, local, keys;
  for (const ProviderEntry& entry : known) {
    if (matches(entry.name, entry.label))
      (entry.builtin || entry.oauth ? accounts : own).push_back(card(app, entry, cx));
  }
  for (const config::ProviderPreset& preset : config::provider_presets()) {
    // A preset that is already set up was drawn in the loop above; without this it would appear
    // twice.
    if (!matches(preset.name, preset.label) || is_known(preset.name)) continue;
    // The two names differ, so the test above does not catch this pair: with "ollama" in the list,
    // the "ollama-local" preset is not offered as well.
    if (preset.name == "ollama-local" && is_known("ollama")) continue;
    // Accounts to sign in to get a full card even before they are connected, because the card
    // holds the Connect button. preset_entry makes an entry for it that is not in the list.
    if (config::is_oauth_provider(preset.name)) {
      accounts.push_back(card(app, config::preset_entry(preset), cx));
    } else {
      (preset.base_url.starts_with("http://") ? local : keys).push_back(preset_row(preset, cx));
    }
  }
  Elements out{page_heading("Providers", "Connect accounts or add API keys. Keys stay on this device.", cx),
               Box()
                   .row()
                   .align(Align::center)
                   .gap(10)
                   .padding({0, 0, 20, 2})
                   .child(icon("search", 14, theme.text_5).fixed())
                   .child(Box().fill_rest().child(ChildView(app.settings.provider_search)))};
  // Skips a group with no rows, so a search does not leave headings over empty cards.
  const auto add = [&](const char* title, Elements rows) {
    if (!rows.empty()) out.push_back(section(title, std::move(rows), cx));
  };
  add("Connect", std::move(accounts));
  add("Your providers", std::move(own));
  add("On this computer", std::move(local));
  add("API keys", std::move(keys));
  const auto open_form = [](TarvApp& app) {
    app.settings.adding = true;
    // Puts the cursor in the name field as the form opens, so typing can start without another
    // click.
    app.window.focus = app.settings.name.read().focus_handle();
  };
  out.push_back(app.settings.adding
                    ? custom_form(app, cx)
                    : Box().row().child(button("add-provider", tr("Add a custom provider"), false, cx)
                                            .on_click(cx.listener(open_form))));
  return out;
}

}  // namespace tarv::views
