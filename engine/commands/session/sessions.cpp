/*
 * Lists saved sessions for `tarv sessions`, page by page, or the live ones, or hands over to the
 * conversion. runSessions() parses the options first, settles the combinations that need no store,
 * and then fetches a page or the live sessions. The fetched data goes to pure formatting
 * functions, which get the home folder and the current time as values, so their output depends on
 * their arguments alone. Some of these helpers also serve the other session commands.
 */
#include "engine/commands/session/sessions.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/commands/session/live_sessions.h"
#include "engine/commands/session/request.h"
#include "engine/config/values/value_words.h"
#include "engine/sessions/title.h"
#include "engine/terminal/table.h"

namespace tarv {
namespace {

// What the command line asked for. The query goes to the store as it is; the flags choose the
// source and the form of the answer.
struct Options {
  sessions::ListQuery query;
  bool all = false;
  bool json = false;
  bool live = false;
  bool convert = false;
  std::string_view paging;  // the first flag that chooses a page
};

// Accepts an optional leading word, "ls" or "convert", and flags after it. The error that comes
// back matters little: runSessions() reports each of them as the same usage error.
Result<Options> parseOptions(const CommandCall& call) {
  Options options;
  args::ArgCursor cursor(call.command.flags, call.args);
  bool first = true;
  while (const auto arg = TRY(cursor.next())) {
    // The exchange clears `first` whatever the first argument is, so a word counts only at the
    // very start: "ls --all" is accepted, "--all ls" is not.
    const bool isWord = std::exchange(first, false) && arg->positional();
    // Once "convert" was seen, only --json may follow. As the word must also come first, convert
    // never meets --live, --all or a paging flag.
    if (options.convert && !arg->is("--json")) return fail(Error::InvalidLocalSurfaceArgs);
    // Only the first paging flag is kept, to be named in the message if --live turns up as well,
    // before or after it.
    if (options.paging.empty() && (arg->is("--limit") || arg->is("--cursor")))
      options.paging = arg->flag->name();
    if (arg->is("--all")) {
      options.all = true;
    } else if (arg->is("--json")) {
      options.json = true;
    } else if (arg->is("--live")) {
      options.live = true;
    } else if (arg->is("--limit")) {
      options.query.limit = TRY(values::parseWholeNumber(arg->text, 100));
      if (options.query.limit == 0) return fail(Error::InvalidSessionListLimit);
    } else if (arg->is("--cursor")) {
      options.query.after = TRY(sessions::parseListCursor(arg->text));
    } else if (isWord && arg->text == "convert") {
      options.convert = true;
    } else if (!isWord || arg->text != "ls") {
      return fail(Error::InvalidLocalSurfaceArgs);
    }
  }
  return options;
}

}  // namespace

std::string commands::titleOf(const sessions::ListedSession& session) {
  return session.title.value_or(std::string(sessions::untitled));
}

std::string commands::shortPath(const std::string& path, const std::string& home) {
  // The character after the prefix has to be a slash or the end. With the home "/home/ada",
  // "/home/ada/lamp" becomes "~/lamp" and "/home/ada" becomes "~", but "/home/adam" stays whole.
  const bool below =
      !home.empty() && path.starts_with(home) && (path.size() == home.size() || path[home.size()] == '/');
  return below ? "~" + path.substr(home.size()) : path;
}

// Ages are rounded down to whole units, so 90 minutes read "1h ago".
std::string commands::relativeAge(std::int64_t thenMs, std::int64_t nowMs) {
  constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;
  const std::int64_t age = nowMs - thenMs;
  // A time in the future gives a negative age and lands here too, which covers clocks that
  // disagree a little.
  if (age < minute) return "just now";
  if (age < hour) return fmt::format("{}m ago", age / minute);
  if (age < day) return fmt::format("{}h ago", age / hour);
  if (age < 7 * day) return fmt::format("{}d ago", age / day);
  // From exactly seven days on, the local calendar date is shown; "unknown" stands in if the time
  // can't be converted.
  const auto date = time::localDateTimeFromMs(static_cast<std::uint64_t>(thenMs));
  return date ? fmt::format("{:04}-{:02}-{:02}", date->year, date->month, date->day) : "unknown";
}

std::string commands::sessionsText(const SessionListing& listing) {
  const auto& [sessions, next, unreadable] = listing.page;
  // Empty if nothing was skipped. It is worked out before the check for an empty list, because a
  // page may hold nothing but unreadable sessions, and the answer then has to say so.
  const std::string skipped =
      unreadable.empty()
          ? ""
          : fmt::format("Skipped {} unreadable saved session{}; run tarv session recover <session id>: {}\n",
                        unreadable.size(), unreadable.size() == 1 ? "" : "s", fmt::join(unreadable, ", "));
  const std::string_view scope = listing.all ? "in all workspaces" : "in this workspace";
  if (sessions.empty())
    return fmt::format("No {}saved sessions {}.\n{}", skipped.empty() ? "" : "readable ", scope, skipped);

  std::vector<terminal::Column> columns{{"TITLE"}, {"TURNS", true}, {"UPDATED"}, {"SESSION ID"}};
  if (listing.all) columns.push_back({"WORKSPACE"});
  std::vector<terminal::Row> rows;
  for (const sessions::ListedSession& session : sessions) {
    terminal::Row& row = rows.emplace_back();
    // The cells follow the order of `columns`. WORKSPACE is added last to both, under the same
    // condition; otherwise the cells would not fit their headings.
    row = {titleOf(session), std::to_string(session.turns),
           relativeAge(static_cast<std::int64_t>(session.updatedMs), listing.nowMs), session.id};
    if (listing.all) row.emplace_back(shortPath(session.workspace, listing.userHome));
  }
  // If a further page exists, the count covers this page only, so the heading says "Newest 2 saved
  // sessions" and not that there are 2.
  std::string out = fmt::format("{}{} saved session{} {}{}\n\n", next ? "Newest " : "", sessions.size(),
                                sessions.size() == 1 ? "" : "s", scope, next ? "" : ", newest first");
  out += terminal::table(columns, rows) + "\n";
  if (next) {
    // The command repeats --all, so that the next page is taken from the same scope as this one.
    out += terminal::hintLine("More", fmt::format("tarv sessions {}--cursor {}", listing.all ? "--all " : "",
                                                  sessions::writeListCursor(*next)));
  }
  return out + terminal::hintLine("Read a session", "tarv session <session id> --tail 5") +
         terminal::hintLine("Continue one", "tarv ask --resume <session id> \"...\"") +
         terminal::hintLine("Running now", "tarv sessions --live") + skipped;
}

// Expects an object that is already open and leaves it open: the caller may put its own members
// before or after these, and has to end the object. "preview" is always null.
void commands::writeMembers(json::JsonWriter& out, const sessions::ListedSession& session) {
  out.member("id", session.id).member("title", titleOf(session)).key("preview").null();
  out.textOrNull("workspace_root", session.workspace).textOrNull("origin_workspace_root", session.origin);
  out.member("created_at_ms", session.createdMs).member("updated_at_ms", session.updatedMs);
  out.member("history_len", session.turns).member("conversation_language", session.language);
}

std::string commands::sessionsJson(const sessions::SessionPage& page) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "sessions").member("count", std::uint64_t{page.sessions.size()});
  // skipped_invalid, has_more and next_cursor are left out when they don't apply, so a reader must
  // take their absence as none or no.
  if (!page.unreadable.empty()) out.member("skipped_invalid", std::uint64_t{page.unreadable.size()});
  if (page.next) out.member("has_more", true).member("next_cursor", sessions::writeListCursor(*page.next));
  out.key("sessions").beginArray();
  for (const sessions::ListedSession& session : page.sessions) {
    writeMembers(out.beginObject(), session);
    out.endObject();
  }
  out.endArray().endObject();
  return line += '\n';
}

// The order counts: usage mistakes are answered before the home folder or the store is touched,
// and convert leaves before a workspace is looked up.
Result<int> runSessions(const CommandCall& call) {
  auto options = parseOptions(call);
  if (!options) return commands::reportUsageError(call, Error::InvalidLocalSurfaceArgs);
  if (options->live && !options->paging.empty()) {
    TRY(commands::reportFailure(
        call, Error::InvalidLocalSurfaceArgs,
        fmt::format("--live lists every live session, so it takes no {}", options->paging)));
    // The usage line is plain text, so it is kept out of the way of those who asked for JSON.
    if (!options->json) TRY(commands::writeUsageLine(call));
    return commands::usageError;
  }
  if (options->convert) return session_cli::runConvert(call, options->json);

  const auto userHome = env::homeDir();
  if (!userHome) return session_cli::refuse(call, options->json, Error::HomeNotSet);
  // With --all the workspace stays unset, which stands for every workspace. Otherwise it is the
  // real path of the current folder, with symbolic links resolved.
  if (!options->all) options->query.workspace = TRY(fs::realPath("."));
  sessions::SessionStore store(*userHome);
  if (options->live) {
    const auto found = commands::findLiveSessions(store, options->query.workspace);
    if (!found) return session_cli::refuse(call, options->json, found.error());
    TRY(call.out.write(options->json ? commands::liveJson(*found)
                                     : commands::liveText(*found, {.all = options->all,
                                                                   .colors = commands::showsColors(),
                                                                   .userHome = *userHome,
                                                                   .nowMs = clock::nowMs()})));
    return commands::succeeded;
  }
  auto page = sessions::listSessions(store, options->query);
  if (!page) return session_cli::refuse(call, options->json, page.error());
  // The page is moved into the listing, so `page` must not be read after this.
  const commands::SessionListing listing{std::move(*page), options->all, *userHome, clock::nowMs()};
  TRY(call.out.write(options->json ? commands::sessionsJson(listing.page) : commands::sessionsText(listing)));
  return commands::succeeded;
}

}  // namespace tarv
