// Connects the first model provider, without the settings.
#include "src/config/model_lists.h"
#include "src/text/display.h"
#include "src/views/onboarding/steps.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using config::CredentialKind;
using config::ProviderEntry;
using i18n::tr;

namespace {

// LATER: the sign-ins of other agents' command lines on this computer.
std::vector<ProviderEntry> choices(const TarvApp& app) {
  // The list of names sets both which providers are offered and their order. One that is already
  // in the settings is taken from there, as that entry knows whether it is ready; otherwise its
  // preset stands in. A name with neither is left out.
  std::vector<ProviderEntry> out;
  const std::vector<ProviderEntry>& known = app.settings.providers.entries;
  for (const char* name : {"codex", "grok", "copilot", "openrouter", "anthropic", "gemini", "deepseek",
                           "mistral", "groq", "cohere", "ollama-local", "lmstudio"}) {
    const config::ProviderPreset* preset = config::find_preset(name);
    const auto entry = std::ranges::find(known, name, &ProviderEntry::name);
    if (entry == known.end() && !preset) continue;
    out.push_back(entry == known.end() ? config::preset_entry(*preset) : *entry);
    // Cuts a remark in brackets, so "Name (remark)" becomes "Name". Without one, find gives npos
    // and the whole label stays. The entry is a copy, so the settings keep their own label.
    if (preset) out.back().label = preset->label.substr(0, preset->label.find(" ("));
  }
  return out;
}

// A server on this computer is only connected once it answers.
Outcome<> add_local(const ProviderEntry& entry) {
  // Asked before anything is saved, so a server that isn't running leaves the settings as they
  // were. Without a base URL the question goes out with an empty one.
  if (!config::server_answers(entry.base_url.value_or("")))
    return told(i18n::tr_args("Start {name}, then try again", {{"name", entry.label}}));
  return config::add_preset_provider(entry.name);
}

// The kind of credential decides the way: sign in, connect to a server on this computer, or ask
// for a key. The notice and the key form of an earlier card are cleared first, so they don't stay
// beside the new choice.
void choose(TarvApp& app, const ProviderEntry& entry, Cx& cx) {
  app.settings.notice = app.settings.key_for = std::nullopt;
  if (entry.credential == CredentialKind::sign_in) return app.sign_in(entry, cx);
  // Both functions hold copies, so they don't depend on the entry that was passed in.
  if (entry.credential == CredentialKind::none)
    return app.change_settings([entry] { return add_local(entry); }, "Connected", cx,
                               [name = entry.name] { return config::check_connection(name); });
  const auto& known = app.settings.providers.entries;
  // A provider that isn't in the settings yet is added before its key is asked for; one that is
  // there goes straight to the key.
  if (std::ranges::find(known, entry.name, &ProviderEntry::name) == known.end())
    app.change_settings([name = entry.name] { return config::add_preset_provider(name); }, "", cx);
  app.edit_key(entry.name, cx);
}

// Being ready comes before the kind of credential, so a connected provider no longer asks for
// anything. The texts are translated by the caller.
const char* state_of(const ProviderEntry& entry) {
  if (entry.ready) return "Connected";
  if (entry.credential == CredentialKind::sign_in) return "Sign in";
  return entry.credential == CredentialKind::none ? "Runs on this computer" : "Paste an API key";
}

Element card(const TarvApp& app, const ProviderEntry& entry, bool tall, Cx& cx) {
  const Color ink = ink_of(theme_of(cx));
  const bool busy = app.settings.signing_in == entry.name;
  // A card is filled when its provider is connected and also while its key is being asked for,
  // which ties the form below the grid to its card.
  const bool marked = entry.ready || app.settings.key_for == entry.name;
  const std::string_view brand = brand::provider_icon(entry.name, entry.model.value_or(""));
  // Providers without an icon of their own get the cube.
  const std::string name = brand.empty() ? "cube" : "providers/" + std::string(brand);
  Box out("ob-p-" + entry.name);
  out.row().height(tall ? 88 : 70).padding_x(14).gap(12).align(Align::center).corner_radius(18).color(ink);
  if (marked) out.fill(ink.with_alpha(0.16F));
  // A click on a busy one begins anew: its page may have been closed.
  out.cursor(Cursor::pointer)
      .hover_style({.fill = ink.with_alpha(0.1F)})
      .on_click(cx.listener([entry](TarvApp& app, Cx& cx) { choose(app, entry, cx); }));
  out.child(busy ? spinning("ob-busy", icon("loading", 22, ink)) : icon(name, 22, ink).fixed());
  return out.child(
      Box()
          .fill_rest()
          .gap(2)
          .child(Box().one_line().font_size(tall ? 16.5F : 15).font_weight(600).child(entry.label))
          .child(Box().one_line().font_size(12.5F).color(ink.with_alpha(0.76F)).child(tr(state_of(entry)))));
}

// The form is shown for as long as key_for names its provider, so cancelling has only to empty
// that.
Element key_form(const TarvApp& app, const ProviderEntry& entry, Cx& cx) {
  const auto cancel = [](TarvApp& app) { app.settings.key_for = std::nullopt; };
  return Box()
      .gap(8)
      .padding({10, 4, 4, 4})
      .child(Box()
                 .font_size(13)
                 .font_weight(500)
                 .color(ink_of(theme_of(cx)))
                 .child(i18n::tr_args("API key for {name}", {{"name", entry.label}})))
      .child(Box()
                 .row()
                 .gap(8)
                 .align(Align::center)
                 .child(text_field(app.settings.key, cx).fill_rest())
                 .child(button("ob-key-save", tr("Save"), true, cx).on_click(cx.listener(&TarvApp::save_key)))
                 .child(button("ob-key-cancel", tr("Cancel"), false, cx).on_click(cx.listener(cancel))));
}

}  // namespace

// Takes a column count above zero, as the rows advance by it. Below the cards come the key form,
// when one is wanted, and then the notice.
Element provider_step(const TarvApp& app, int columns, bool tall, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<ProviderEntry> all = choices(app);
  Box out;
  out.gap(4);
  for (std::size_t i = 0; i < all.size(); i += static_cast<std::size_t>(columns)) {
    Box line;
    line.row().gap(4);
    // This runs past the last card and fills up with empty boxes, so that the cards of a short row
    // keep their width: 11 cards in 3 columns end with two cards and a blank.
    for (std::size_t k = i; k < i + static_cast<std::size_t>(columns); k++)
      line.child(Box().fill_rest().child(k < all.size() ? card(app, all[k], tall, cx) : Box()));
    out.child(line);
  }
  // An empty key_for equals no name, so the search ends at the end and no form is shown. A form
  // also goes once its provider is ready, even if key_for still names it.
  const auto wanted = std::ranges::find(all, app.settings.key_for, &ProviderEntry::name);
  if (wanted != all.end() && !wanted->ready) out.child(key_form(app, *wanted, cx));
  if (app.settings.notice) {
    const bool failed = app.settings.notice_failed;
    const Color color = failed ? theme.danger : ink_of(theme);
    out.child(Box("ob-notice")
                  .row()
                  .gap(8)
                  .padding({10, 4, 4, 4})
                  .align(Align::center)
                  .font_size(13)
                  .color(color)
                  .child(icon(failed ? "alert" : "info", 16, color).fixed())
                  .child(Box().fill_rest().child(*app.settings.notice)));
  }
  return out;
}

}  // namespace tarv::views
