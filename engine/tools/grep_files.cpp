/*
 * Answers a text search in a folder or in one file, page by page. Parsing fills a request with
 * bounded values; `run` then resolves the root, completes the `query` that both kinds of search
 * read, and picks the search by what the root is. The outcome goes through `answer`, which picks
 * the entries, cuts out the page asked for and writes it as text. Notes on what was left out
 * follow after that. The query has to be complete before the search starts, because the limits,
 * the cancelling and the permission check travel in it.
 */
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/file_index.h"
#include "engine/tools/grep_scan.h"
#include "engine/tools/rows.h"
#include "engine/tools/search_args.h"

namespace tarv {
namespace {

constexpr std::string_view tool = "grep_files";
// 200 KiB, the read limit for a file from which context lines are taken.
constexpr std::size_t maxContextFile = 204'800;

// The order must stay that of the words in `parseGrepFiles`, whose result is cast to this type.
enum class Mode { matches, files, count };

// The part of a list that one answer shows.
struct Page {
  std::size_t start, end, total;
  bool more;

  // `offset` is cut to `total` before the limit is added, so a huge offset can't overflow the sum.
  // With 450 items, offset 400 and limit 200 the page is 400 to 450 and `more` is false. `end`
  // reads the member `start`, which therefore has to be declared before it.
  Page(std::size_t total, std::uint64_t offset, std::size_t limit)
      : start(std::min<std::uint64_t>(offset, total)),
        end(std::min(start + limit, total)),
        total(total),
        more(start + limit < total) {}
};

class GrepFiles : public ToolRequest {
 public:
  std::string path;
  Mode mode = Mode::matches;
  std::optional<std::string> include;
  std::uint64_t headLimit = 200;
  std::uint64_t offset = 0;
  std::uint64_t contextLines = 0;
  grepScan::Query query;

  Result<ToolOutput> run(ToolContext& context) override {
    auto root = toolPaths::resolveAnywhere(context, path);
    if (!root) {
      return tools::searchFailure(context, tool, "Unable to resolve grep search root: ", path, root.error());
    }
    if (include) {
      if (include->starts_with('!'))
        return ToolOutput::failure("grep_files field \"include\" can't exclude files; name those to search");
      auto matcher = GlobMatcher::makeFromList(*include);
      if (!matcher) {
        return ToolOutput::failure(
            "grep_files field \"include\" must be at most 4096 bytes, with at most 256 alternatives");
      }
      query.include = std::move(*matcher);
    }
    // In both of these modes the scan can do less: counting keeps no lines, and a list of files
    // needs one match of each.
    query.countOnly = mode == Mode::count;
    query.filesOnly = mode == Mode::files;
    query.lineBytes = context.limits.lineBytes;
    query.control = context.control;
    query.mayShow = context.maySearch;
    const auto info = fs::statTarget(fs::here, *root);
    if (!info)
      return tools::searchFailure(context, tool, "Unable to stat grep search root: ", *root, info.error());
    if (!info->isFolder() && !info->isFile())
      return toolPaths::failure(context, TwoFormText::naming("Not a regular file or directory: {}", *root));

    walk::Listing listing;
    auto outcome = info->isFolder() ? searchFolder(context, *root, listing) : searchFile(context, *root);
    if (!outcome) {
      // These two end the call as errors; other errors are worded for the model together with the
      // root they concern.
      if (outcome.error() == Error::Cancelled || outcome.error() == Error::TimedOut)
        return fail(outcome.error());
      return tools::searchFailure(
          context, tool,
          info->isFolder() ? "Unable to walk grep search root: " : "Unable to scan grep file root: ", *root,
          outcome.error());
    }
    std::string text = answer(context, *root, *outcome);
    if (outcome->withheld) text += "... left out files that permission rules keep from being read\n";
    if (outcome->binary)
      text += fmt::format("... left out {} binary file{}; name one in path to search it\n", outcome->binary,
                          outcome->binary == 1 ? "" : "s");
    // `listing` is filled by a folder search alone and stays empty for a single file.
    fileIndex::writeNotes(text, listing, outcome->files != 0 || !outcome->matches.empty());
    return ToolOutput::success(std::move(text));
  }

 private:
  Result<grepScan::Outcome> searchFolder(const ToolContext& context, const std::string& root,
                                         walk::Listing& listing) {
    listing = TRY(fileIndex::build(context, root, walk::HiddenFolders::includeInRepository));
    return grepScan::scanTree(listing, root, context.workspaceRoot, query);
  }

  Result<grepScan::Outcome> searchFile(const ToolContext& context, const std::string& file) {
    // A named file that `include` doesn't cover gives an empty outcome, so the answer reads as no
    // matches and not as a failure.
    if (query.include && !query.include->matches(toolPaths::displayPath(context.workspaceRoot, file)))
      return grepScan::Outcome();
    return grepScan::scanFile(file, query);
  }

  std::string answer(const ToolContext& context, const std::string& root, const grepScan::Outcome& outcome) {
    const std::string pattern = text::allocSanitized(query.pattern, true);
    if (mode == Mode::count)
      return fmt::format("[grep] count {} matching lines in {} files for {}\n", outcome.lines, outcome.files,
                         pattern);

    std::vector<std::size_t> items;  // the first match of each file, or every match
    for (std::size_t i = 0; i < outcome.matches.size(); ++i) {
      // Matches of one file stand next to each other, so a path that differs from the one before
      // starts a new file.
      if (mode == Mode::matches || i == 0 || outcome.matches[i].path != outcome.matches[i - 1].path)
        items.push_back(i);
    }
    const Page page(items.size(), offset, std::min<std::uint64_t>(headLimit, context.limits.listEntries));
    const std::string_view things = mode == Mode::files ? "files with matches" : "matches";
    const std::string_view short_ = mode == Mode::files ? "files" : "matches";
    std::string text;
    auto out = std::back_inserter(text);
    // Also reached by an offset past the end: offset 500 of 450 gives "no matches for x at offset
    // 500 (450 total matches)".
    if (page.start == page.end) {
      fmt::format_to(out, "[grep] no {} for {}", things, pattern);
      if (page.total) fmt::format_to(out, " at offset {} ({} total {})", offset, page.total, short_);
    } else {
      fmt::format_to(out, "[grep] {} {} for {}", page.end - page.start, things, pattern);
      // People count from 1, offsets from 0: offset 200 with 200 of 450 shown reads "showing
      // 201-400 of 450". `page.end` is then 400, which is just the offset that continues the list.
      if (offset || page.more)
        fmt::format_to(out, " (showing {}-{} of {})", page.start + 1, page.end, page.total);
    }
    text += '\n';
    for (std::size_t i = page.start; i < page.end; ++i) {
      const grepScan::Match& match = outcome.matches[items[i]];
      // An empty path comes from `scanFile`, where the root is itself the file.
      const std::string file = match.path.empty() ? root : paths::join({root, match.path});
      const std::string shown =
          text::allocSanitized(toolPaths::displayPath(context.workspaceRoot, file), true);
      if (mode == Mode::files)
        fmt::format_to(out, " - {}\n", shown);
      else
        writeMatch(text, file, shown, match);
    }
    if (page.more)
      fmt::format_to(out, "... more {} available; use offset {} to continue\n", short_, page.end);
    if (outcome.capped) {
      fmt::format_to(
          out, "... match collection cap reached at {} matches before all candidate files were scanned\n",
          grepScan::maxMatches);
    }
    return text;
  }

  void writeMatch(std::string& text, const std::string& file, const std::string& shown,
                  const grepScan::Match& match) const {
    std::string content;
    // Views into `content`, which must stay unchanged while they are used.
    std::vector<std::string_view> lines;
    if (contextLines) {
      // The file is read again here, after the search. If that fails, `lines` stays empty and the
      // match is written without context; its own line comes from the search in either case.
      auto whole = fs::readFile(fs::here, file, {.limit = maxContextFile});
      if (whole) content = std::move(*whole);
      for (std::string_view rest = content; !rest.empty();) lines.push_back(text::next(rest, '\n'));
    }
    const auto writeAround = [&](std::uint64_t from, std::uint64_t to) {
      // `n` counts from 1 like the match lines. The bound on `lines.size()` also covers a file
      // that has become shorter since the search.
      for (std::uint64_t n = from; n <= std::min<std::uint64_t>(to, lines.size()); ++n) {
        fmt::format_to(std::back_inserter(text), "   {}:{}- ", shown, n);
        writeLine(text, lines[n - 1]);
      }
    };
    writeAround(match.line > contextLines ? match.line - contextLines : 1, match.line - 1);
    fmt::format_to(std::back_inserter(text), " - {}:{}: ", shown, match.line);
    writeLine(text, match.text);
    writeAround(match.line + 1, match.line + contextLines);
  }

  // As it is, so that the model can copy it into an edit.
  void writeLine(std::string& text, std::string_view line) const {
    // Measured before the cut: the search keeps one byte more than `lineBytes`, and that byte
    // shows here that the line was longer.
    const bool cut = line.size() > query.lineBytes;
    line = utf8::prefix(line, query.lineBytes);
    if (line.ends_with('\r')) line.remove_suffix(1);
    text.append(utf8::repaired(line)).append(cut ? "...\n" : "\n");
  }
};

}  // namespace

ParsedCall tools::parseGrepFiles(ToolContext&, std::string_view text) {
  Arguments arguments(tool, text);
  auto request = std::make_unique<GrepFiles>();
  std::string& pattern = request->query.pattern = arguments.text("pattern");
  // A line copied with its end still works: "foo();\r\n" becomes "foo();". The line feed has to go
  // first, since the carriage return stands before it. Only one line end is dropped, so "a\n\n" is
  // refused below.
  if (pattern.ends_with('\n')) pattern.pop_back();
  if (pattern.ends_with('\r')) pattern.pop_back();
  if (pattern.contains('\n'))
    arguments.refuseField("pattern", "must be one line; search for one line of the text");
  request->path = searchPath(arguments);
  request->include = arguments.optionalText("include");
  // A blank `include` counts as none; as a glob it would leave out the files.
  if (request->include && text::isBlank(*request->include)) request->include.reset();
  request->query.ignoreCase = arguments.flag("case_insensitive", true);
  request->mode = static_cast<Mode>(arguments.word("mode", {"matches", "files_with_matches", "count"}));
  request->headLimit = std::min<std::uint64_t>(arguments.integer("head_limit", 1).value_or(200), 200);
  request->offset = arguments.integer("offset", 0).value_or(0);
  request->contextLines = std::min<std::uint64_t>(arguments.integer("context_lines", 0).value_or(0), 5);
  return arguments.answer(std::move(request));
}

}  // namespace tarv
