/*
 * Reads messages straight out of session logs, which hold one JSON record a line. read_part
 * fetches a piece of a log, and read_message makes a message of a line or passes it over. The
 * latest messages and the first user texts come from these two, while the search compares raw
 * lines without parsing them. Pieces are cut at byte offsets, so each reader has to cope with a
 * half line at an edge.
 */
#include "src/tasks/session_log.h"

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/sessions/index.h"
#include "src/tasks/titles.h"
#include "src/text/words.h"

namespace tarv::threads {
namespace {

std::string store_path() {
  return resolveHomeFolder(env::homeDir().value_or(""), {"sessions", "v2"});
}

// A part of a log from `from` on; a negative one counts from its end.
std::string read_part(const std::string& id, std::int64_t from, std::size_t length) {
  // The id becomes part of a path, so it is checked before a file is opened.
  if (!sessions::isSessionId(id)) return {};
  const auto file = fs::openRegularFile(fs::here, store_path() + "/" + id + "/log.jsonl");
  const auto size = file ? fs::fileLength(*file) : fail(file.error());
  if (!size) return {};
  const std::int64_t end = static_cast<std::int64_t>(*size);
  const std::int64_t start = from < 0 ? std::max<std::int64_t>(end + from, 0) : from;
  // A start behind the end gives a negative difference; held at 0 before the cast, it can't become
  // a huge size. A log of 100 bytes read from -2097152 starts at 0 and gives 100.
  std::string part(std::min(length, static_cast<std::size_t>(std::max<std::int64_t>(end - start, 0))), '\0');
  part.resize(fs::readAllAt(*file, part, static_cast<std::uint64_t>(start)).value_or(0));
  return part;
}

bool holds_message(std::string_view line) {
  return line.find(R"("type":"user")") != line.npos || line.find(R"("type":"assistant")") != line.npos;
}

std::optional<LoggedMessage> read_message(std::string_view line) {
  // Searching text is cheaper than parsing, so other records are turned away first. A nested
  // member may match too, hence the record's own type is read below.
  if (!holds_message(line)) return {};
  const auto record = json::parseObject(line);
  const json::Value* data = record ? record->find("data") : nullptr;
  const std::string* text = data ? json::stringMember(*data, "text") : nullptr;
  if (!text || text->empty()) return {};
  const std::string_view type = json::textMember(*record, "type");
  if (type == "user") return LoggedMessage{true, std::string(strip_injected_blocks(*text))};
  if (type == "assistant") return LoggedMessage{false, *text};
  return {};
}

}  // namespace

std::vector<LoggedMessage> load_transcript_tail(const std::string& id) {
  constexpr std::int64_t window = 2 << 20;
  constexpr std::size_t most = 80;
  const std::string part = read_part(id, -window, window);
  std::string_view rest = part;
  std::vector<LoggedMessage> messages;
  // From the end: of a long log only the latest lines are parsed.
  while (!rest.empty() && messages.size() < most) {
    // rest still ends with the line break before the line just read, and loses it here. For the
    // first line rfind gives npos, start becomes 0 and the loop ends.
    if (rest.ends_with('\n')) rest.remove_suffix(1);
    const std::size_t start = rest.rfind('\n') + 1;
    if (auto message = read_message(rest.substr(start))) messages.push_back(std::move(*message));
    rest = rest.substr(0, start);
  }
  std::ranges::reverse(messages);
  return messages;
}

std::vector<std::string> first_user_texts(const std::string& id) {
  // 96 KiB. A last line cut off by it is no whole JSON object and is passed over.
  constexpr std::size_t window = 98304;
  const std::string part = read_part(id, 0, window);
  std::string_view rest = part;
  std::vector<std::string> texts;
  while (!rest.empty()) {
    auto message = read_message(text::next(rest, '\n'));
    if (message && message->from_user) texts.push_back(std::move(message->text));
  }
  return texts;
}

std::set<std::string> search_session_logs(std::string_view query, const CancelToken& cancel) {
  constexpr std::size_t step = 1 << 20;
  // As it stands inside a JSON string.
  std::string wanted;
  // A quote in the query gets its backslash here, as it has one in the log.
  json::writeEscapedContent(wanted, words::folded(query));
  std::set<std::string> found;
  const auto folder = fs::openDir(fs::here, store_path());
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return found;
  for (const fs::Entry& entry : *entries) {
    if (cancel.cancelled()) return found;
    std::string text;
    for (std::int64_t at = 0; !found.contains(entry.name) && !cancel.cancelled();) {
      const std::string part = read_part(entry.name, at, step);
      if (part.empty()) break;
      at += static_cast<std::int64_t>(part.size());
      text += part;
      std::string_view rest = text;
      for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
        const std::string_view line = rest.substr(0, end);
        if (holds_message(line) && words::folded(line).find(wanted) != line.npos) found.insert(entry.name);
      }
      // Keeps the unfinished line for the next piece, so that a text across the edge is found and
      // letters of several bytes are folded whole.
      text.erase(0, text.size() - rest.size());
    }
  }
  return found;
}

}  // namespace tarv::threads
