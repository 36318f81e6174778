/*
 * Keeps unsent messages, one draft for each owner, in memory and in the store. A changed text
 * marks its owner in unsaved_drafts_, and one saver task writes the marked ones until none are
 * left. Tags and attachments take another way: they are stored together by save_draft_parts and
 * read back by load_draft_parts. composer.owner says whose draft the composer shows, so its
 * content must be kept before the owner changes.
 */
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::app {

namespace {
constexpr double settle_ms = 180;  // of typing that is written at once
}

void TarvApp::composer_changed(Cx& cx) {
  const std::string& text = composer.input.read().content();
  const auto trigger = composer_trigger(text);
  // Another trigger means another list, so the choice starts at its top again.
  if (composer.trigger != trigger) composer.picked = 0;
  composer.trigger = trigger;
  keep_draft(composer.owner, composer.message(), cx);
  cx.notify();
}

Message& TarvApp::draft(const std::string& owner) {
  const auto [at, is_new] = work.drafts.try_emplace(owner);
  // The store is asked once for each owner; afterwards the copy in memory counts.
  if (is_new) at->second.text = db::get_draft(owner).value_or("");
  return at->second;
}

void TarvApp::keep_draft(const std::string& owner, Message message, Cx& cx) {
  if (owner.empty()) return;
  Message& kept = draft(owner);
  // Compared before the move overwrites it. Changed tags or attachments reach the draft in memory,
  // but only a changed text starts a save.
  const bool is_saved = kept.text == message.text;
  kept = std::move(message);
  if (is_saved) return;
  unsaved_drafts_.insert(owner);
  // A saver that still runs finds the new owner in its next round, so there is no need for a
  // second one.
  if (draft_saver_.is_done()) save_drafts(cx);
}

void TarvApp::save_drafts(Cx& cx) {
  draft_saver_ = ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    // Also what is typed while it saves.
    while (true) {
      // Waits before it takes the drafts, so quick typing becomes one write. Keys at 0, 50 and 100
      // ms are all in the write at 180 ms; one that comes during that write is left for the next
      // round.
      co_await ui::wait_ms(app, settle_ms);
      std::map<std::string, std::string> drafts;
      weak.update(app, [&](TarvApp& self, Cx&) { drafts = self.take_unsaved_drafts(); });
      if (drafts.empty()) co_return;
      const auto save = [drafts] { return write_drafts(drafts); };
      const Outcome<> saved = co_await ui::save_in_background(app, save);
      if (!saved) weak.update(app, [&](TarvApp& self, Cx& cx) { self.show_notice(saved.error(), cx); });
    }
  });
}

std::map<std::string, std::string> TarvApp::take_unsaved_drafts() {
  std::map<std::string, std::string> drafts;
  // The exchange clears the marks, so an owner who types during the save is marked anew.
  for (const std::string& owner : std::exchange(unsaved_drafts_, {})) drafts[owner] = work.drafts[owner].text;
  return drafts;
}

Outcome<> TarvApp::write_drafts(const std::map<std::string, std::string>& drafts) {
  for (const auto& [owner, text] : drafts) {
    if (const auto saved = db::save_draft(owner, text); !saved) return saved;
  }
  return {};
}

// Taken out at once: after a crash, what was sent meanwhile must not come again.
void TarvApp::load_draft_parts() {
  const auto saved = db::get_pref("draft_parts");
  if (!saved || !saved->object() || saved->object()->empty()) return;
  for (const json::Member& each : *saved->object()) {
    // draft() also reads the stored text, so the tags join it and don't stand in an empty message.
    draft(each.key).tags = read_string_list(each.value.find("tags"));
    draft(each.key).attachments = read_string_list(each.value.find("attachments"));
  }
  (void)db::set_pref("draft_parts", json::Object());
}

void TarvApp::save_draft_parts() const {
  const auto list = [](const std::vector<std::string>& texts) {
    return json::Array(texts.begin(), texts.end());
  };
  json::Value parts((json::Object()));
  for (const auto& [owner, message] : work.drafts) {
    if (message.tags.empty() && message.attachments.empty()) continue;
    parts.set(owner, json::Object{{"tags", list(message.tags)}, {"attachments", list(message.attachments)}});
  }
  // With nothing to keep, nothing is written: load_draft_parts has already emptied the stored
  // value.
  if (!parts.object()->empty()) (void)db::set_pref("draft_parts", std::move(parts));
}

void TarvApp::show_draft(const std::string& owner, Cx& cx) {
  // Before the owner changes: afterwards the old text would be kept as the new owner's draft.
  keep_draft(composer.owner, composer.message(), cx);
  composer.owner = owner;
  fill_composer(cx);
}

void TarvApp::fill_composer(Cx& cx) {
  // A copy, so that it stays whole if the draft is replaced while the composer is filled. The text
  // goes in last, when tags and attachments already match it.
  const Message message = draft(composer.owner);
  composer.tags = message.tags;
  composer.attachments = message.attachments;
  set_composer_text(message.text, cx);
}

void TarvApp::give_back(const std::string& owner, const Message& message, Cx& cx) {
  // The owner may be the one in the composer, whose newest text must be in the draft before it is
  // joined below.
  keep_draft(composer.owner, composer.message(), cx);
  const Message& later = draft(owner);
  Message all = message;
  // "fix it" before a draft "and test" gives two lines; with an empty draft the trim takes the
  // line break away again.
  all.text = ui::trim_white_space(message.text + "\n" + later.text);
  const auto add = [](std::vector<std::string>& to, const std::vector<std::string>& more) {
    for (const std::string& each : more) {
      if (std::ranges::find(to, each) == to.end()) to.push_back(each);
    }
  };
  add(all.tags, later.tags);
  add(all.attachments, later.attachments);
  keep_draft(owner, std::move(all), cx);
  if (owner == composer.owner) fill_composer(cx);
}

void TarvApp::give_back_queue(TaskState& task, Cx& cx) {
  // From the back, because each message goes before what is there. With A and B queued and C in
  // the draft, B makes "B, C" and then A makes "A, B, C", the order in which they were written.
  for (; !task.queued.empty(); task.queued.pop_back()) give_back(task.id, task.queued.back().message, cx);
}

void TarvApp::set_composer_text(std::string text, Cx& cx) {
  // Set ahead of the text, so that composer_changed finds the trigger unchanged.
  composer.trigger = composer_trigger(text);
  composer.picked = 0;
  composer.input.update(cx, [&](ui::TextInput& input, ui::Context<ui::TextInput>& input_cx) {
    input.set_text(std::move(text), input_cx);
  });
}

void TarvApp::attach(const std::vector<std::string>& paths, Cx& cx) {
  for (const std::string& path : paths) composer.attach(path);
  cx.notify();
}

void TarvApp::pick_attachments(Cx& cx) {
  cx.app().platform().ask_paths({.many = true, .prompt = i18n::tr("Attach")},
                                [&app = cx.app(), weak = cx.weak()](const std::vector<std::string>& paths) {
                                  // The answer comes later, when the state may be gone, hence the
                                  // weak reference.
                                  weak.update(app, [&](TarvApp& self, Cx& cx) { self.attach(paths, cx); });
                                });
}

}  // namespace tarv::app
