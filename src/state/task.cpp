/*
 * Keeps the list of items that a conversation shows, as pieces of text, plans and prompts arrive.
 * A streamed piece joins the last item when role and message id allow it, and otherwise begins a
 * new one. Thoughts stay open and are timed until an agent message, a prompt or a new plan card
 * closes them, so the closing comes before the new item is added. The other functions search or
 * count the items, find a local address in text, or turn a prompt back into what was written.
 */
#include "src/state/task.h"

#include "engine/base/text/text.h"
#include "src/text/display.h"
#include "src/ui/unicode.h"

namespace tarv::app {

namespace {

// "![Image](file:///home/ada/cat.png)", as prompts carry their pictures.
std::string media_path(std::string_view line) {
  line = ui::trim_white_space(line);
  const std::size_t start = line.find("](");
  // The check for "](" must come before the cut below: in "![a](b)" it is at 3, so the path starts
  // at 5 and is 7 - 3 - 3 = 1 long.
  if (!line.starts_with("![") || !line.ends_with(')') || start == std::string_view::npos) return {};
  std::string path = words::file_url_to_path(line.substr(start + 2, line.size() - start - 3));
  return words::media_kind_of_path(path) == words::MediaKind::other ? "" : path;
}

// Whether streamed text goes on with a message: unless both have ids that differ.
bool continues(const std::optional<std::string>& message, const std::optional<std::string>& chunk) {
  // A missing id on either side counts as a match, so an engine that sends no ids still gets one
  // message per run of pieces.
  return !message || !chunk || *message == *chunk;
}

}  // namespace

void TaskState::close_thoughts(double now) {
  // Goes through the whole list, since a notice may have landed behind an open thought and a
  // second thought begun after it.
  for (ChatItem& item : items) {
    auto* thought = std::get_if<Thought>(&item);
    if (!thought || thought->done) continue;
    thought->done = true;
    // Whole seconds, cut off: 4900 ms give 4. The floor of 0 keeps a negative time out of the
    // unsigned cast.
    thought->seconds = static_cast<std::uint64_t>(std::max(0.0, now - thought->started) / 1000);
  }
}

void TaskState::append_chunk(Role role, std::string_view text, const std::optional<std::string>& message_id,
                             double now) {
  ChatItem* last = items.empty() ? nullptr : &items.back();
  if (role == Role::user) {
    auto* message = last ? std::get_if<UserMessage>(last) : nullptr;
    if (message && continues(message->message_id, message_id)) {
      message->text += text;
      return;
    }
    push_user_message(std::string(text), {}, now);
    std::get<UserMessage>(items.back()).message_id = message_id;
  } else if (role == Role::agent) {
    auto* message = last ? std::get_if<AgentMessage>(last) : nullptr;
    if (message && continues(message->message_id, message_id)) {
      message->text += text;
      // Takes over an id that comes late, so that a later piece with another id begins its own
      // message.
      if (!message->message_id) message->message_id = message_id;
      return;
    }
    // Blank text may continue a message but not begin one, and it leaves an open thought open.
    if (text::isBlank(text)) return;
    close_thoughts(now);
    items.emplace_back(AgentMessage{std::string(text), message_id});
  } else {
    auto* thought = last ? std::get_if<Thought>(last) : nullptr;
    if (thought && !thought->done) {
      thought->text += text;
    } else if (!text::isBlank(text)) {
      items.emplace_back(Thought{std::string(text), now});
    }
  }
}

void TaskState::push_user_message(std::string text, Message message, double now) {
  close_thoughts(now);
  items.emplace_back(UserMessage{std::move(text), {}, std::move(message)});
}

void TaskState::set_plan(std::vector<PlanEntry> entries, double now) {
  // Copied first, because the entries are moved into a card below.
  plan = entries;
  for (std::size_t i = items.size(); i-- > 0;) {
    // Stops at the latest prompt: cards of earlier turns keep their entries.
    if (std::holds_alternative<UserMessage>(items[i])) break;
    if (auto* card = std::get_if<PlanItem>(&items[i])) {
      card->entries = std::move(entries);
      return;
    }
  }
  close_thoughts(now);
  items.emplace_back(PlanItem{std::move(entries)});
}

void TaskState::detect_preview_address(std::string_view text) {
  static constexpr std::string_view prefixes[] = {
      "http://localhost:", "http://127.0.0.1:", "http://0.0.0.0:", "http://[::1]:", "https://localhost:"};
  for (const std::string_view prefix : prefixes) {
    const std::size_t start = text.rfind(prefix);
    if (start == std::string_view::npos) continue;
    const std::string_view rest = text.substr(start);
    // After "[::1]", whose bracket would end the address.
    std::string address(rest.substr(0, rest.find_first_of(" \t\n\v\f\r\"'),<>]`", prefix.size())));
    while (address.ends_with('.')) address.pop_back();
    if (const std::size_t any = address.find("0.0.0.0"); any != std::string::npos)
      address.replace(any, 7, "localhost");
    const std::size_t shortest =
        prefix == "http://0.0.0.0:" ? std::string_view("http://localhost:").size() : prefix.size();
    if (address.size() <= shortest) continue;
    preview_url = std::move(address);
    return;
  }
}

// The pointer goes into `items` and must not be kept while items are added.
ToolCallEntry* TaskState::tool_call(std::string_view call_id) {
  for (ChatItem& item : items) {
    auto* call = std::get_if<ToolCallEntry>(&item);
    if (call && call->id == call_id) return call;
  }
  return nullptr;
}

bool TaskState::has_answer() const {
  const auto began = items.begin() + static_cast<std::ptrdiff_t>(std::min(turn_start, items.size()));
  return std::any_of(began, items.end(), [](const ChatItem& item) {
    return std::holds_alternative<AgentMessage>(item) || std::holds_alternative<Thought>(item) ||
           std::holds_alternative<ToolCallEntry>(item);
  });
}

std::size_t TaskState::user_messages(std::size_t before) const {
  const auto end = items.begin() + static_cast<std::ptrdiff_t>(std::min(before, items.size()));
  return static_cast<std::size_t>(std::count_if(
      items.begin(), end, [](const ChatItem& item) { return std::holds_alternative<UserMessage>(item); }));
}

Message written_message(const UserMessage& prompt) {
  // An empty one means that the engine told of the prompt, so its text is taken apart line by
  // line.
  if (!prompt.message.is_empty()) return prompt.message;
  Message out;
  for (std::size_t at = 0; at < prompt.text.size();) {
    const std::size_t end = std::min(prompt.text.size(), prompt.text.find('\n', at));
    const std::string line = prompt.text.substr(at, end - at);
    if (std::string path = media_path(line); !path.empty()) {
      out.attachments.push_back(std::move(path));
    } else {
      out.text += line + "\n";
    }
    at = end + 1;
  }
  out.text = ui::trim_white_space(out.text);
  return out;
}

}  // namespace tarv::app
