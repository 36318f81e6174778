// One tool call: a line, and below it what the call changed or said.
#include "src/state/file_changes.h"
#include "src/state/updates.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"
#include "src/views/transcript/parts.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using app::ToolCallEntry;

namespace {

// An opened row stays short: past these caps the rest is given as a count by `more_lines`.
constexpr std::size_t shown_changes = 60, shown_lines = 40;

using Changes = std::vector<diff::DiffLine>;

// The agent's name comes first, then the tool's own subject, then the path of the first diff.
// `computer_use` gives no subject of its own because `desktop_label` already puts the action and
// its detail in the label. An edit is cut to its file name, while a command or a pattern stays
// whole.
std::string subject_of(const ToolCallEntry& call, const AgentRequest& request) {
  if (!request.agent.empty()) return request.agent;
  const std::string subject = call.name == "computer_use" ? "" : app::tool_call_subject(call);
  if (subject.empty()) return call.diffs.empty() ? "" : short_subject(call.diffs.front().path);
  return call.kind == "edit" ? short_subject(subject) : subject;
}

// The first line of the output that reads like words.
std::string preview_of(const ToolCallEntry& call) {
  // A call with changes shows its counts through `add_counts` instead, so it gets no preview.
  if (call.kind == "edit" || !call.diffs.empty()) return {};
  std::string_view rest = call.text;
  while (!rest.empty()) {
    // On the last line `find` gives npos, which `min` turns into the length of what is left.
    const std::size_t end = std::min(rest.size(), rest.find('\n'));
    const std::string_view line = trim_white_space(rest.substr(0, end));
    // A line that opens like JSON or a bracketed tag is passed over, and the search goes on below
    // it.
    if (!line.empty() && line[0] != '[' && line[0] != '{')
      return words::truncate_chars(words::one_line(line), 48);
    // `end + 1` steps over the line break. The last line has none: with "ab" left, `end` is 2 and
    // 3 would be past the end, so the step is held to 2 and the loop ends.
    rest.remove_prefix(std::min(rest.size(), end + 1));
  }
  return {};
}

std::string more_lines(std::size_t count) {
  return i18n::tr_args("{n} more lines", {{"n", std::to_string(count)}});
}

Element changes_detail(const Changes& changes, const Theme& theme) {
  Element out = indented(theme).font_family(Family::mono).font_size(12).line_height(19);
  for (std::size_t i = 0; i < std::min(changes.size(), shown_changes); i++) {
    // Whatever is not '+' is drawn as removed. `add_counts` splits the signs the same way, so the
    // header agrees with this list.
    const bool added = changes[i].sign == '+';
    out.child(Box()
                  .row()
                  .gap(8)
                  .color(added ? added_color(theme) : theme.danger)
                  .child(Box().width(8).fixed().child(added ? "+" : "-"))
                  .child(Box().fill_rest().one_line().child(changes[i].line)));
  }
  // With 75 changes, 60 rows are drawn and this line says "15 more lines".
  if (changes.size() > shown_changes)
    out.child(Box().color(theme.text_5).child(more_lines(changes.size() - shown_changes)));
  return out;
}

Element output_detail(const std::string& text, const Theme& theme) {
  std::string_view output = text;
  // Blank output finds nothing: npos + 1 wraps to 0, and the view becomes empty.
  output = output.substr(0, output.find_last_not_of(" \t\r\n") + 1);
  // The count starts at 1 because text without a line break is still one line.
  std::size_t lines = 1, end = output.size();
  for (std::size_t at = 0; (at = output.find('\n', at)) != std::string_view::npos; at++) {
    if (lines++ == shown_lines) end = at;
  }
  std::string shown(output.substr(0, end));
  if (lines > shown_lines) shown += "\n" + more_lines(lines - shown_lines);
  return indented(theme)
      .font_family(Family::mono)
      .font_size(12)
      .line_height(19)
      .color(theme.text_4)
      .child(shown);
}

Element agent_detail(const AgentRequest& request, const std::string& output, const Theme& theme) {
  // The trimmed output is the answer unless it parses as JSON with one of the keys below.
  std::string result(trim_white_space(output));
  if (const auto answer = json::parse(result)) {
    // The later key overwrites the earlier one, so "result" wins when both are there. JSON with
    // neither is shown as it came.
    for (const char* key : {"error", "result"}) {
      if (const std::string* text = json::stringMember(*answer, key)) result = *text;
    }
  }
  Element out = indented(theme).gap(8).font_size(12.5F).line_height(19);
  if (!trim_white_space(request.message).empty())
    out.child(Box()
                  .padding({7, 10, 7, 10})
                  .corner_radius(10)
                  .fill(theme.overlay_1)
                  .color(theme.text)
                  .child(request.message));
  if (!result.empty()) out.child(Box().color(theme.text_2).child(result));
  return out;
}

void add_counts(Element& header, const Changes& changes, const Theme& theme) {
  if (changes.empty()) return;
  // Only additions are counted; the removed lines are the remainder, so the two numbers add up to
  // the whole list.
  const auto added = static_cast<std::size_t>(std::ranges::count(changes, '+', &diff::DiffLine::sign));
  header.child(Box()
                   .row()
                   .fixed()
                   .gap(5)
                   .font_size(12)
                   .child(Box().color(added_color(theme)).child("+" + std::to_string(added)))
                   .child(Box().color(theme.danger).child("-" + std::to_string(changes.size() - added))));
}

}  // namespace

// Builds the header from left to right, and below it one detail block if the row is open. The
// wording and icon come from tool_words, and what is shown beside them depends on whether the call
// is busy, failed or hands work to an agent.
Element tool_row(const TarvApp& app, const ToolCallEntry& call, bool turn_runs, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool failed = call.status == "failed", is_agent = is_agent_call(call);
  const bool busy = is_working(call, turn_runs);
  // Other calls get an empty request, so the checks of `message` and `model` below need no second
  // look at `is_agent`.
  const AgentRequest request = is_agent ? agent_request(call) : AgentRequest();
  // `kept` shares ownership of the list and must outlive `changes`, which only refers into it.
  const std::shared_ptr<const Changes> kept = app::changed_lines(call);
  const Changes& changes = *kept;
  const bool can_open =
      !trim_white_space(call.text).empty() || !call.diffs.empty() || !request.message.empty();
  // The id is the one given to `opener` below; the two must stay alike. An id left in `expanded`
  // does not open a row that has nothing to show.
  const bool open = can_open && app.chat.expanded.contains("tr-" + call.id);

  Element header = opener("tr-" + call.id, cx);
  // A row without detail keeps its opener but shows a plain arrow, so that it does not look
  // clickable.
  if (!can_open) header.cursor(Cursor::arrow);
  const std::string name = tool_call_icon(call), label = tool_call_label(call, busy);
  if (busy) {
    header.child(pulsing("tic-" + call.id, icon(name, 14, theme.text).fixed()))
        .child(pulsing_label("tsh-" + call.id, label, 13, cx));
  } else {
    header.child(icon(name, 14, failed ? theme.danger : theme.text_5).fixed())
        .child(Box()
                   .fixed()
                   .font_size(13)
                   .line_height(21)
                   .color(failed ? theme.danger : theme.text_4)
                   .child(label));
  }
  const std::string subject = subject_of(call, request);
  const std::string first(trim_white_space(subject.substr(0, trim_white_space(subject).find('\n'))));
  if (!first.empty())
    header.child(Box()
                     .min_width(0)
                     .one_line()
                     .font_family(Family::mono)
                     .font_size(12)
                     .color(theme.text_2)
                     .child(words::truncate_chars(first, 68)));
  // Only an agent call can have a model, since `request` is empty for the others.
  if (!request.model.empty())
    header.child(Box()
                     .fixed()
                     .padding({1, 6, 1, 6})
                     .corner_radius(6)
                     .fill(theme.overlay_1)
                     .font_size(11)
                     .color(theme.text_4)
                     .child(brand::display_name(request.model)));
  // A busy call has no settled output, and a failed one is told by its colour, so neither gets a
  // preview.
  if (const std::string preview = busy || failed ? "" : preview_of(call); !preview.empty())
    header.child(Box().min_width(0).one_line().font_size(12).color(theme.text_5).child(preview));
  add_counts(header, changes, theme);
  if (can_open) header.child(chevron(open, theme));

  Box out;
  out.gap(4).child(header);
  if (!open) return out;
  // This comes before the choice below, so an agent call shows its message and answer even when it
  // has changed files.
  if (is_agent) return out.child(agent_detail(request, call.text, theme));
  // Changed lines win over output text; the text is used only when there are none.
  return out.child(changes.empty() ? output_detail(call.text, theme) : changes_detail(changes, theme));
}

}  // namespace tarv::views
