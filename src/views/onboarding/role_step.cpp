// What the user makes: the agent's first note about them.
#include "src/memory/notes.h"
#include "src/views/onboarding/steps.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// The id is saved as the profile_role preference and goes into the element ids, so changing one
// loses a choice already saved. The crew is the first part of the sprite's key, as in maker-idle
// and maker-work.
struct Role {
  const char *id, *title, *subtitle, *crew;
};
constexpr std::array<Role, 4> roles{
    {{"developer", "Software developer", "Code, bugs, builds", "maker"},
     {"designer", "Product designer", "Screens and motion", "writer"},
     {"founder", "Founder or indie maker", "Idea to launch", "keeper"},
     {"researcher", "Student or researcher", "Sources and answers", "critic"}}};
// remember() knows its note by these exact tags: with others it would miss a note already written
// and add a second.
constexpr std::string_view tags = "onboarding,role";

// Only our own note is written anew: others that begin so are the user's.
Outcome<> remember(const Role& role) {
  // The title goes in as it stands in the table, while the card shows it through tr(), so the note
  // doesn't change with the language.
  const std::string content = std::string("Role: ") + role.title;
  for (const MemoryNote& note : memory::list_memories()) {
    if (note.is_global() && note.tags == tags) return memory::update_memory(note.id, content);
  }
  TRY(memory::add_memory("global", "", "profile", content, tags));
  return {};
}

void choose(TarvApp& app, const Role& role, Cx& cx) {
  app.tell_setting(db::set_pref("profile_role", role.id), "", cx);
  // The job holds a copy of the role, whose pointers lead to string literals, so it stays valid
  // whenever the job runs.
  cx.app().executor().save([role] { (void)remember(role); });
}

}  // namespace

Element role_cards(Window& window, Cx& cx) {
  const auto [width, height] = window.size();
  const Theme& theme = theme_of(cx);
  const Color ink = ink_of(theme);
  const std::string chosen = db::preferences().text("profile_role").value_or("");
  // Four cards take up to 94% of the width, each 330 at most: a width of 1200 gives 282, one of
  // 1600 gives 330. At 1200 by 800 the base is the lesser of 400 and 315.84.
  const float card = std::min(0.94F * 0.25F * width, 330.0F), base = std::min(0.5F * height, 1.12F * card);
  Box out;
  out.absolute().inset(0, 0, 0, 0);
  for (std::size_t i = 0; i < roles.size(); i++) {
    const Role& role = roles[i];
    const bool selected = chosen == role.id;
    const float size = (selected ? 1.12F : 0.94F) * base, face = 0.66F * size;
    // Centres the row: with a width of 1200 and cards of 282, the first begins at 36 and the
    // second at 318. The 4 must match the number of roles.
    const float left = static_cast<float>(i) * card + (width - 4 * card) / 2;
    Box text;
    text.absolute().inset({}, 0, 0, 0).padding(8).gap(2).align(Align::center).corner_radius(20);
    text.text_align(TextAlign::center);
    if (selected) text.fill(ink);
    const Color color = selected ? theme.bg.with_alpha(1) : ink;
    text.child(Box().font_size(14.5F).font_weight(600).color(color).child(tr(role.title)));
    text.child(
        Box().font_size(12.5F).font_weight(500).color(color.with_alpha(0.77F)).child(tr(role.subtitle)));
    // The box begins one face above 73.5% of the height and the feet stand at y = face, so figures
    // of both sizes share one ground line. The listener may keep a reference to the role because
    // the table is static.
    out.child(Box(std::string("ob-role-") + role.id)
                  .absolute()
                  .inset(0.735F * height - face, {}, {}, left)
                  .width(card)
                  .height(face + 74)
                  .cursor(Cursor::pointer)
                  .on_click(cx.listener([&role](TarvApp& app, Cx& cx) { choose(app, role, cx); }))
                  .child(character({.id = std::string("ob-face-") + role.id,
                                    .key = std::string(role.crew) + (selected ? "-work" : "-idle"),
                                    .x = card / 2,
                                    .y = face,
                                    .size = size,
                                    .still = !selected},
                                   window))
                  .child(text));
  }
  return out;
}

Element notify_row(Cx& cx) {
  // An unset preference counts as on, so the first click then saves false.
  const bool on = db::preferences().flag("notifications", true);
  const auto flip = [on](TarvApp& app, Cx& cx) {
    app.tell_setting(db::set_pref("notifications", !on), "", cx);
  };
  return Box("ob-notify")
      .row()
      .padding({14, 0, 0, 0})
      .gap(12)
      .align(Align::center)
      .cursor(Cursor::pointer)
      .font_size(14)
      .font_weight(500)
      .on_click(cx.listener(flip))
      .child(toggle_switch("ob-notify-t", on, cx))
      .child(tr("A quiet ping when a task is done"));
}

}  // namespace tarv::views
