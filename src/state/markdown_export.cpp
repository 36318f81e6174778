/*
 * Writes a conversation as Markdown: title, project, messages, tool calls as list items, and last
 * the files changed with their counts. `task_markdown` sends each item to the `Writer` overload
 * for its type, and all of them append to one text through `section` or `line`. A separate
 * function makes a file name from the title.
 */
#include "src/state/markdown_export.h"

#include "engine/base/text/utf8.h"
#include "native/paths.h"
#include "src/state/file_changes.h"
#include "src/state/updates.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::app {

namespace {

// Within as many backticks as the text needs.
std::string code_span(std::string_view text) {
  // The fence is one backtick longer than the longest run inside: "a`b" becomes "`` a`b ``". The
  // inner spaces keep a backtick at either end of the text apart from the fence.
  std::size_t longest = 0, run = 0;
  for (const char c : text) {
    run = c == '`' ? run + 1 : 0;
    longest = std::max(longest, run);
  }
  if (longest == 0) return "`" + std::string(text) + "`";
  const std::string fence(longest + 1, '`');
  return fence + " " + std::string(text) + " " + fence;
}

// `std::visit` needs an `add` for each kind of item, so kinds that are left out have empty ones.
class Writer {
 public:
  void add(const UserMessage& message) {
    const Message written = written_message(message);
    section("## You\n\n" + written.text);
    for (const std::string& path : written.attachments)
      section("Attached: " + std::string(paths::name(path)));
  }
  void add(const AgentMessage& message) {
    const std::string_view text = message.text;
    // Cuts at the first follow-ups marker; without one, `find` gives npos and the whole text
    // stays. A message that holds only the marker gets no heading.
    const std::string_view said = ui::trim_white_space(text.substr(0, text.find("[[followups:")));
    if (!said.empty()) section("## Tarv\n\n" + std::string(said));
  }
  void add(const NoticeItem& notice) {
    std::string quoted = "> ";
    // Each line break gets a new "> ", so that a detail of several lines stays within the quote.
    for (const char c : notice.title + (notice.detail ? "\n" + *notice.detail : "")) {
      quoted += c;
      if (c == '\n') quoted += "> ";
    }
    section(quoted);
  }
  void add(const ToolCallEntry& call) {
    // Put on one line, since a break would end the list item's code span.
    std::string text(ui::trim_white_space(words::one_line(tool_call_subject(call))));
    if (text.empty()) text = ui::trim_white_space(words::one_line(call.title));
    if (!text.empty()) line(code_span(text) + (call.status == "failed" ? " (failed)" : ""));
  }
  void add(const Thought&) {}
  void add(const PlanItem&) {}
  void add(const ErrorItem&) {}

  void section(const std::string& text) {
    // List items end in a single line break, so the first section after them adds the blank line
    // that closes the list.
    if (std::exchange(in_list_, false)) out_ += "\n";
    out_ += text + "\n\n";
  }
  void line(const std::string& text) {
    out_ += "- " + text + "\n";
    in_list_ = true;
  }
  std::string take() { return std::string(ui::trim_white_space(out_)) + "\n"; }

 private:
  std::string out_;
  bool in_list_ = false;
};

}  // namespace

std::string task_markdown(std::string_view title, const std::string& project, const std::string& folder,
                          const std::vector<ChatItem>& items) {
  Writer out;
  out.section("# " + std::string(ui::trim_white_space(title)));
  if (!project.empty()) out.section("Project: " + project);
  for (const ChatItem& item : items) std::visit([&](const auto& each) { out.add(each); }, item);
  // Counted over the whole conversation: a file edited twice is listed once, as in "`a.c` (+2
  // -1)".
  const std::vector<FileChange> changes = collect_file_changes(items, folder);
  if (!changes.empty()) out.section("## Files changed");
  for (const FileChange& change : changes) {
    out.line(code_span(change.path) + " (+" + std::to_string(change.added) + " -" +
             std::to_string(change.removed) + ")");
  }
  return out.take();
}

std::string export_file_name(std::string_view title) {
  constexpr std::size_t longest = 60;
  std::string name;
  for (std::size_t at = 0; at < title.size();) {
    // At least one byte, so that the loop moves on even when decoding reports no length.
    const std::size_t length = std::max<std::size_t>(1, utf8::decodeAt(title, at).length);
    const std::string_view letter = title.substr(at, length);
    at += length;
    // Letters of several bytes stay unless they are white space, so titles in other scripts keep
    // their words. The cast is needed because `isalnum` is undefined for negative values.
    const bool stays = length > 1 ? !words::is_white_space(utf8::decodeAt(letter, 0).point)
                                  : std::isalnum(static_cast<unsigned char>(letter[0])) || letter[0] == '_';
    if (stays) {
      name += letter;
    } else if (!name.empty() && !name.ends_with('-')) {
      // A run of dropped characters makes one dash, and none at the start: "Fix the login!" is
      // "Fix-the-login-" at this point.
      name += '-';
    }
  }
  // Shortened before the dashes are trimmed, since the cut itself can leave one at the end.
  name = words::first_chars(name, longest);
  while (name.ends_with('-')) name.pop_back();
  return (name.empty() ? "task" : name) + ".md";
}

}  // namespace tarv::app
