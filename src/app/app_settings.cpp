// What the settings' pages do that the rest of the window feels.
#include "src/accounts/connect.h"
#include "src/app/app.h"
#include "src/config/engine_command.h"
#include "src/config/files.h"
#include "src/config/model_lists.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::app {
namespace {

struct Loaded {
  config::ProviderList providers;
  std::string proxy, no_proxy;
};

Loaded load() {
  Loaded out{.providers = config::load_providers()};
  const auto desktop = config::read_json_file(config::home_path("desktop.json"));
  // Without a readable file or a proxy entry, both texts stay empty.
  const json::Value* proxy = desktop ? desktop->find("proxy") : nullptr;
  if (proxy) out.proxy = json::textMember(*proxy, "url");
  if (proxy) out.no_proxy = json::textMember(*proxy, "noProxy");
  return out;
}

}  // namespace

void TarvApp::open_settings(SettingsPage page, Cx& cx) {
  // This comes before the flags change, because it records the place that is being left.
  record_history();
  // The filter is cleared on the way in, but kept when moving from one settings page to another.
  if (!window.settings_open) clear_input(settings.filter, cx);
  window.close_pages();
  window.settings_open = true;
  sidebar.shown = true;
  settings.page = page;
  settings.notice = std::nullopt;
  // A key field left open is closed, so it doesn't show again on the new page.
  settings.key_for = std::nullopt;
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    const Loaded loaded = co_await ui::run_in_background(app, load);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.settings.providers = loaded.providers;
      set_input(self.settings.proxy, loaded.proxy, cx);
      set_input(self.settings.no_proxy, loaded.no_proxy, cx);
      cx.notify();
    });
  }).detach();
  if (page == SettingsPage::usage) read_usage(cx);
  cx.notify();
}

void TarvApp::refresh_providers(Cx& cx) {
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    config::ProviderList providers = co_await ui::run_in_background(app, config::load_providers);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.settings.providers = std::move(providers);
      cx.notify();
    });
  }).detach();
}

void TarvApp::choose_language(std::string_view code, Cx& cx) {
  const auto saved = db::set_pref("language", std::string(code));
  i18n::load_language(i18n::system_language(std::string(code)), cx.app().platform().assets());
  window.open_menu = std::nullopt;
  // The preference is already written, and the function only passes its outcome on. Going through
  // here reloads the providers, restarts idle engines and shows an error if the writing failed.
  change_settings([saved] { return saved; }, "", cx);  // engines answer in the user's language, too
}

void TarvApp::read_usage(Cx& cx) {
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    const auto read = [] { return std::make_shared<const threads::UsageStats>(threads::read_usage_stats()); };
    std::shared_ptr<const threads::UsageStats> stats = co_await ui::run_in_background(app, read);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.settings.usage = std::move(stats);
      cx.notify();
    });
  }).detach();
}

void TarvApp::set_input(const ui::Entity<ui::TextInput>& input, const std::string& text, Cx& cx) {
  input.update(cx, [&](ui::TextInput& self, const ui::TextInput::Cx& cx) { self.set_text(text, cx); });
}

void TarvApp::tell_setting(const Outcome<>& outcome, const std::string& message, Cx& cx) {
  settings.notice_failed = !outcome;
  settings.notice = outcome ? i18n::tr(message) : i18n::tr(outcome.error());
  // An empty text means no notice at all, not a blank line.
  if (settings.notice->empty()) settings.notice = std::nullopt;
  cx.notify();
}

void TarvApp::change_settings(std::function<Outcome<>()> change, std::string message, Cx& cx,
                              std::function<Outcome<>()> check) {
  ui::start_task(cx,
                 [&app = cx.app(), weak = cx.weak(), change = std::move(change), message = std::move(message),
                  check = std::move(check)]() -> ui::Task<> {
                   // The steps depend on their order: the change is made, the providers are read
                   // again, and only then are engines restarted, so that they start with the new
                   // settings. After a failed change the providers are still read, but no engine
                   // is restarted.
                   const Outcome<> outcome = co_await ui::run_in_background(app, change);
                   config::ProviderList providers =
                       co_await ui::run_in_background(app, config::load_providers);
                   weak.update(app, [&](TarvApp& self, Cx& cx) {
                     self.settings.providers = std::move(providers);
                     if (outcome) self.restart_idle_engines(cx);
                     self.tell_setting(outcome, message, cx);
                   });
                   // The check runs after the success is on show. If it fails, its error replaces
                   // that message, and if it passes, nothing more is said.
                   if (!outcome || !check) co_return;
                   const Outcome<> checked = co_await ui::run_in_background(app, check);
                   if (!checked)
                     weak.update(app, [&](TarvApp& self, Cx& cx) { self.tell_setting(checked, "", cx); });
                 })
      .detach();
}

void TarvApp::edit_key(const std::string& provider, Cx& cx) {
  settings.key_for = provider;
  // Emptied, so that a key typed for another provider isn't carried over to this one.
  set_input(settings.key, "", cx);
  window.focus = settings.key.read().focus_handle();
  cx.notify();
}

void TarvApp::save_key(Cx& cx) {
  if (!settings.key_for) return;
  // Copied, as the user may open another provider's field while the key is being saved.
  const std::string name = *settings.key_for;
  const SecretString key(settings.key.read().content());
  if (ui::trim_white_space(key.view()).empty()) return tell_setting(told("The key is empty"), "", cx);
  // The field keeps the key until it is saved.
  const auto save = [name, key, &app = cx.app(), weak = cx.weak()] {
    const Outcome<> saved = config::save_provider_key(name, key.view());
    if (saved)
      app.executor().post([&app, weak, name] {
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          if (self.settings.key_for == name) self.settings.key_for = std::nullopt;
          set_input(self.settings.key, "", cx);
          cx.notify();
        });
      });
    return saved;
  };
  // The connection is tried only once the key is stored, so a failed check leaves the key saved
  // and tells of the problem.
  change_settings(save, "Key saved on this device", cx, [name] { return config::check_connection(name); });
}

// An engine keeps the settings that held when it started. Those that are idle start anew, the others before
// their next prompt.
void TarvApp::restart_idle_engines(Cx& cx) {
  engines.options.clear();
  engines.provider_missing = false;
  std::optional<ThreadEntry> open;
  std::vector<std::string> idle;
  for (auto& [id, task] : work.tasks) {
    // Fresh sessions are left to the discarding step at the end.
    if (task.fresh) continue;
    // Marked before the busy test, so a task that can't be stopped now still carries the sign that
    // its engine has old settings.
    task.outdated = true;
    // A running task, one that waits for a permission and one that leaves something running must
    // keep their engine.
    if (task.running || !task.permissions.empty() || task.leaves_running) continue;
    // The entry is copied, so the thread can be loaded again after its task is erased.
    if (work.open_session == id && work.listed(id)) open = *work.listed(id);
    // Ids are only collected here, because erasing from the map inside this loop would break the
    // iteration.
    idle.push_back(id);
  }
  for (const std::string& id : idle) {
    // The session entry goes first, since its key is read from the task that the next line erases.
    engines.sessions.erase(work.tasks[id].engine->id());
    work.tasks.erase(id);
  }
  discard_empty_tasks(cx);
  if (open) load_session(*open, cx);
}

void TarvApp::notes_changed(const std::string& by_task, Cx& cx) {
  for (auto& [id, task] : work.tasks) {
    // The task that made the change is left out. The others are marked whether idle or busy, and
    // none is stopped here.
    if (id != by_task) task.outdated = true;
  }
  discard_empty_tasks(cx);
}

void TarvApp::sign_in(const config::ProviderEntry& provider, Cx& cx) {
  if (settings.sign_in) settings.sign_in->cancel();
  // Besides cancelling, this pointer tells one attempt from the next: the result is taken only if
  // the settings still hold the same one.
  const auto source = std::make_shared<CancelSource>();
  settings.sign_in = source;
  settings.signing_in = provider.name;
  tell_setting({}, i18n::tr_args("Finish signing in to {name} in your browser", {{"name", provider.label}}),
               cx);
  // The sign-in calls these functions from the background, so each piece of window work is posted.
  // What it needs is captured by value, since the caller's strings may be gone when it runs.
  const auto on_screen = [&app = cx.app(), weak = cx.weak()](auto f) {
    app.executor().post([&app, weak, f] { weak.update(app, f); });
  };
  const sign_ins::Person person{
      .browse =
          [on_screen](const std::string& url) {
            on_screen([url](TarvApp&, Cx& cx) { cx.app().platform().open_url(url); });
            return true;
          },
      .show_code =
          [on_screen](const std::string& code) {
            on_screen([code](TarvApp& self, Cx& cx) {
              cx.app().platform().set_clipboard({.text = code});
              self.tell_setting(
                  {}, i18n::tr_args("Enter code {code} in your browser. It is copied.", {{"code", code}}),
                  cx);
            });
          },
      .cancel = source->token()};
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), provider, person, source]() -> ui::Task<> {
    // The engine has the sign-ins of its own providers.
    const auto act = [provider, person]() -> Outcome<> {
      if (provider.oauth) return sign_ins::connect(provider.name, person);
      const std::string name = provider.engine_provider.value_or(provider.name);
      // A failed or cancelled login returns at once, so the provider is considered for use only
      // after a login that worked.
      TRY(config::run_engine_command("", {"login", name}, person.cancel));
      return config::use_if_none_is_ready(provider.name);
    };
    const Outcome<> outcome = co_await ui::run_in_background(app, act);
    config::ProviderList providers = co_await ui::run_in_background(app, config::load_providers);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // An attempt that was cancelled for a newer one ends here, and so can't clear the newer
      // one's state or show its own error.
      if (self.settings.sign_in != source) return;  // another one has begun
      self.settings.sign_in = nullptr;
      self.settings.signing_in = std::nullopt;
      self.settings.providers = std::move(providers);
      if (outcome) self.restart_idle_engines(cx);
      self.tell_setting(outcome, "Account updated", cx);
    });
  }).detach();
}

}  // namespace tarv::app
