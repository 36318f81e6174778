/*
 * Finds the title to show for a task and turns its time into a short age. A stored title wins if
 * something usable is left once the injected blocks are stripped; otherwise resolve_title goes to
 * the session's log, where the user's messages pass the same stripping and placeholder checks.
 * Titles taken from the log stay in a map behind a mutex, keyed by id and valid for one update
 * time.
 */
#include "src/tasks/titles.h"

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "src/tasks/greet.h"
#include "src/tasks/session_log.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::threads {
namespace {

using i18n::tr;
using ui::trim_white_space;

constexpr std::string_view injected[] = {"environment_context", "environmentcontext", "pasted_content",
                                         "pastedcontent",       "ide_opened_file",    "system-reminder",
                                         "user_instructions"};

// The text behind a block at its beginning; nothing when it begins with none.
std::optional<std::string_view> behind_block(std::string_view text) {
  for (const std::string_view name : injected) {
    if (!text.starts_with("<") || !text.substr(1).starts_with(name)) continue;
    const std::string_view after = text.substr(1 + name.size());
    // The name has to end here, so a longer tag that merely begins with a listed name is not taken
    // for a block.
    if (after.empty() || !std::string_view("> \n").contains(after[0])) continue;
    const std::string closing = "</" + std::string(name) + ">";
    const std::size_t end = text.find(closing);
    // A block that is never closed swallows the rest: the result is an empty view, not nullopt,
    // and the caller's loop ends on its next pass.
    return end == text.npos ? std::string_view() : trim_white_space(text.substr(end + closing.size()));
  }
  return {};
}

std::string title_from_log(const std::string& id) {
  std::string quick;
  for (const std::string& text : first_user_texts(id)) {
    const std::string_view wish = strip_injected_blocks(text);
    if (wish.empty() || wish[0] == '<' || words::looks_like_secret(wish)) continue;
    std::string title = greet::title_from_message(wish);
    if (is_placeholder_title(title) || title == tr("New task")) continue;
    if (title != tr("Quick chat")) return title;
    // A "Quick chat" title is only a fallback: later messages may still give a better one, and the
    // last such title is returned if none does.
    quick = std::move(title);
  }
  if (!quick.empty()) return quick;
  // The last five characters of the id tell untitled sessions apart; the min keeps the subtraction
  // from wrapping for shorter ids.
  return tr("Session") + " · " + id.substr(id.size() - std::min<std::size_t>(id.size(), 5));
}

}  // namespace

std::string_view strip_injected_blocks(std::string_view text) {
  text = trim_white_space(text);
  while (const auto rest = behind_block(text)) text = *rest;
  constexpr std::string_view request = "## My request:";
  // Looked for before the AGENTS.md check, so that a request written below such instructions is
  // kept rather than dropped with them.
  if (const std::size_t at = text.find(request); at != text.npos)
    return trim_white_space(text.substr(at + request.size()));
  if (text.starts_with("# AGENTS.md instructions") || text.starts_with("AGENTS.md instructions")) return {};
  return text;
}

bool is_placeholder_title(std::string_view title) {
  title = trim_white_space(title);
  return title.empty() || title[0] == '<' ||
         text::isOneOf(text::lowered(title), {"untitled", "new task", "new chat", "untitled chat",
                                              "untitled task", "untitled session", "untitled conversation"});
}

std::string resolve_title(const std::string& id, std::string_view title, std::uint64_t updated_ms) {
  const std::string_view stored = strip_injected_blocks(title);
  if (!is_placeholder_title(stored) && stored != tr("New task")) return std::string(stored);

  static std::mutex mutex;
  static std::unordered_map<std::string, std::pair<std::uint64_t, std::string>> known;
  constexpr std::size_t most_known = 4096;
  {
    // The lock is not held while the log is read, so one slow file doesn't block other titles. Two
    // threads may then read the same log, and the later result replaces the earlier.
    std::lock_guard lock(mutex);
    const auto found = known.find(id);
    if (found != known.end() && found->second.first == updated_ms) return found->second.second;
  }
  std::string found = title_from_log(id);
  std::lock_guard lock(mutex);
  if (known.size() >= most_known) known.clear();
  known[id] = {updated_ms, found};
  return found;
}

// Tells the unit by the size of the number: 1'700'000'000 is taken as seconds and multiplied,
// 1.7e12 is kept, 1.7e15 is divided by a thousand and 1.7e18 by a million, all giving 1.7e12.
// Below 1e9 the time counts as unknown.
std::uint64_t to_milliseconds(std::uint64_t time) {
  constexpr std::uint64_t thousand = 1000, million = thousand * thousand, billion = thousand * million;
  if (time < billion) return 0;
  if (time < 10 * billion) return time * thousand;
  if (time < million * billion) return time;
  return time < billion * billion ? time / thousand : time / million;
}

std::string relative_time(std::uint64_t time) {
  constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;
  const std::uint64_t then = to_milliseconds(time);
  if (then == 0) return {};
  // A time ahead of this clock gives age 0 and so "now". Units are cut, not rounded: 90 minutes
  // are "1h", and 364 days are "12mo" since a month counts as 30 days.
  const std::int64_t age = std::max<std::int64_t>(clock::nowMs() - static_cast<std::int64_t>(then), 0);
  const auto in = [&](std::int64_t unit) { return i18n::Argument{"n", std::to_string(age / unit)}; };
  if (age < minute) return tr("now");
  if (age < hour) return i18n::tr_args("{n}m", {in(minute)});
  if (age < day) return i18n::tr_args("{n}h", {in(hour)});
  if (age < 30 * day) return i18n::tr_args("{n}d", {in(day)});
  if (age < 365 * day) return i18n::tr_args("{n}mo", {in(30 * day)});
  return i18n::tr_args("{n}y", {in(365 * day)});
}

}  // namespace tarv::threads
