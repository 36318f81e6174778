// How much work a turn can do, and what the agent may use.
#include "src/config/connections.h"
#include "src/config/engine_command.h"
#include "src/views/option_picker.h"
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// The value is both what gets stored and the end of the chip's id; the label is English and
// translated when drawn. Click listeners keep the value's pointer, so it must point at text that
// lives on, such as a literal.
struct Choice {
  const char *value, *label;
};

// Chips that store one of several texts.
Element choices(const char* prefix, const char* preference, const char* usual, std::span<const Choice> all,
                Cx& cx) {
  // Without a stored text the usual one counts as chosen, so its chip is marked before anything
  // was saved. A stored text that matches no choice leaves every chip unmarked.
  const std::string chosen = db::preferences().text(preference).value_or(usual);
  Elements chips;
  for (const Choice& each : all) {
    // The click comes after this function has returned, so the listener copies the two pointers
    // and refers to nothing local.
    const auto choose = [preference, value = each.value](TarvApp& app, Cx& cx) {
      app.change_settings([preference, value] { return db::set_pref(preference, value); }, "", cx);
    };
    // The prefix keeps ids apart on a page. An empty one makes the bare value the id, "quick" for
    // instance, so at most one such set of chips can use the same values.
    chips.push_back(chip(std::string(prefix) + each.value, tr(each.label), chosen == each.value, cx)
                        .on_click(cx.listener(choose)));
  }
  return side_by_side(std::move(chips), 2);
}

// Unlike choices() and engine_switch(), which write to db preferences, this saves through
// config::change_settings, into the settings that config::read_settings answers.
Element compaction_choice(Cx& cx) {
  const int chosen = config::auto_compact_percent();
  Elements chips;
  // A threshold set to something else, say 70, marks none of the three chips.
  for (const int percent : {45, 65, 80}) {
    const std::string number = std::to_string(percent);
    const auto choose = [percent](TarvApp& app, Cx& cx) {
      // The patch names a single key, and the percentage is stored as a JSON number, not as the
      // text on the chip.
      const auto save = [percent] {
        return config::change_settings(UserPatch{.set = {{"auto_compact_percent", json::Value(percent)}}});
      };
      app.change_settings(save, "Compaction threshold updated", cx);
    };
    chips.push_back(chip("cmp-" + number, number + "%", chosen == percent, cx).on_click(cx.listener(choose)));
  }
  return side_by_side(std::move(chips), 2);
}

// Engines read these when they start.
Element engine_switch(const RowText& row, const char* id, const char* preference, bool otherwise, Cx& cx) {
  // The switch is read while it is drawn, and a click stores the opposite of what was shown then.
  // With nothing stored and a fallback of true, the switch shows on and the first click stores
  // false.
  const bool on = db::preferences().flag(preference, otherwise);
  const auto flip = [preference, on](TarvApp& app, Cx& cx) {
    app.change_settings([preference, on] { return db::set_pref(preference, !on); }, "", cx);
  };
  return control_row(row, toggle_switch(id, on, cx).on_click(cx.listener(flip)), cx);
}

}  // namespace

// Nothing is kept between calls: each one reads the stored values again, so a redraw after a
// change shows the new choice.
Elements runtime_page(TarvApp& app, Cx& cx) {
  // The description below compares against these same values, so a new budget needs a chip here
  // and a text there.
  static constexpr std::array<Choice, 3> budgets{
      {{"quick", "Quick"}, {"focused", "Focused"}, {"standard", "Standard"}}};
  // This fallback has to be the same as the one given to choices() below, or the description and
  // the marked chip disagree while nothing is stored.
  const std::string budget = db::preferences().text("run_budget").value_or("standard");
  // Whatever is neither "quick" nor "focused" gets the text about no limits, an unknown stored
  // value included.
  const char* limits = budget == "quick"     ? "6 steps and 32k estimated input tokens per turn."
                       : budget == "focused" ? "16 steps and 128k estimated input tokens per turn."
                                             : "No step limit and no input token limit per turn.";
  Elements out{
      page_heading("Agent & Runtime", "Choose how much work a turn can do and which tools it can use.", cx),
      section("Run budget",
              {control_row({tr("Agent limits"), tr(limits)},
                           choices("", "run_budget", "standard", budgets, cx), cx),
               Box()
                   .padding({0, 0, 12, 0})
                   .font_size(12.5F)
                   .line_height(18)
                   .color(theme_of(cx).text_4)
                   .child(tr("Estimates include repeated input. Output, compaction and separate agents can "
                             "add cost."))},
              cx),
      section("Autonomy & Speed",
              {engine_switch({tr("Persistent mode"),
                              tr("Keep working autonomously, self-heal errors, and verify before finishing"),
                              "sliders"},
                             "cap-persist", "persistent_mode", false, cx),
               control_row({tr("Auto-compaction threshold"),
                            tr("Compact older turns earlier to save tokens and keep replies fast"), "clock"},
                           compaction_choice(cx), cx)},
              cx)};
  // Without a picker the whole section is left out, heading and all. It is added here, between the
  // fixed sections, to keep its place above the capabilities.
  if (auto effort = option_picker(app, "thought_level", cx)) {
    out.push_back(section("Reasoning & effort", {control_row({tr("Effort")}, *effort, cx)}, cx));
  }
  // LATER: models for pictures, sound and video; parallel agents of the crew; computer use.
  out.push_back(
      section("Capabilities & limits",
              {engine_switch({tr("Prompt caching"),
                              tr("Reuse system prompt, skills, and conversation prefixes across turns to "
                                 "cut latency and input token cost"),
                              "engine"},
                             "cap-pcache", "prompt_caching", true, cx),
               engine_switch({tr("Keep Anthropic cache warm"),
                              tr("Gently refreshes Claude's 5-minute prompt cache during short pauses in "
                                 "active coding sessions "
                                 "so follow-up turns avoid full cache writes"),
                              "clock"},
                             "cap-warmer", "cache_warming", false, cx),
               engine_switch({tr("Compact greeting context"),
                              tr("Trim heavy workspace dumps on simple greetings like 'hi' while keeping "
                                 "full skills, thinking, "
                                 "and tools active for real tasks"),
                              "sliders"},
                             "cap-fastpath", "trivial_fast_path", true, cx)},
              cx));
  return out;
}

}  // namespace tarv::views
