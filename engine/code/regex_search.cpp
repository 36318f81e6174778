// Searches the lines of files with a regular expression.
#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/code/line_writer.h"
#include "engine/code/regex_scan.h"
#include "engine/code/rows.h"
#include "engine/tools/file_index.h"
#include "engine/tools/glob_matcher.h"
#include "engine/tools/search_args.h"

namespace tarv::code_tools {
namespace {

constexpr std::string_view tool = "regex_search";
// The refusal in parseRegexSearch spells this number out, as the message in run does for mostTime,
// so text and constant change together.
constexpr std::size_t longestPattern = 1024;
constexpr std::chrono::seconds mostTime(60);

// parseRegexSearch casts a position in its list of words to this type, so the order here has to
// match the list there.
enum class Mode : std::uint8_t { matches, files, count };

struct RegexSearch final : ToolRequest {
  std::string pattern, path;
  std::optional<std::string> include;
  bool ignoreCase = false;
  Mode mode = Mode::matches;
  std::optional<std::uint64_t> headLimit;
  std::uint64_t offset = 0;

  Result<ToolOutput> run(ToolContext& context) override;
};

// What is wrong with the pattern, and what to write instead.
std::string describe(std::string_view pattern, const regex::SyntaxError& error) {
  return fmt::format(
      "is not a supported regex at byte {} (\"{}\"). {} Supported: literals, . ^ $ ( ) (?:) | * + ? and lazy "
      "forms, [...] classes, \\d \\w \\s \\D \\W \\S.",
      error.position, text::sanitized(pattern.substr(error.position, std::max<std::size_t>(error.length, 1))),
      regex::explanation(error.kind));
}

ToolOutput refuse(std::string_view field, std::string_view rule) {
  return ToolOutput::failure(fmt::format("{} field \"{}\" {}", tool, field, rule));
}

// The files of one search, and what was found in them.
struct Search {
  std::string root;  // a folder, or the only file
  walk::Listing listing;
  // These point into listing.files, so the listing must stay unchanged once they are filled in.
  std::vector<const walk::File*> files;  // none: the root is the file
  RegexOutcome found;

  std::string pathOf(std::size_t index, const ToolContext& context) const {
    const std::string path = files.empty() ? root : paths::join({root, files[index]->path()});
    return text::sanitized(toolPaths::displayPath(context.workspaceRoot, path));
  }
};

Result<> searchFolder(Search& search, const ToolContext& context, const RegexQuery& query,
                      const std::optional<GlobMatcher>& include) {
  search.listing = TRY(fileIndex::build(context, search.root, walk::HiddenFolders::includeInRepository));
  const std::string folder = toolPaths::displayPath(context.workspaceRoot, search.root);
  for (const walk::File& file : search.listing.files) {
    // Models name the searched folder in the glob, too, or leave it out.
    if (!include || include->matches(file) || include->matches(paths::join({folder, file.path()})))
      search.files.push_back(&file);
  }
  // found stays as it was made, so the report tells of no matches in 0 files.
  if (search.files.empty()) return {};
  search.found = TRY(scanFiles(query, search.files,
                               {.folder = search.root,
                                .workspace = context.workspaceRoot,
                                .mayShow = context.maySearch,
                                .control = query.control}));
  return {};
}

// A file named by path is searched whatever include says. The permission check that scanFiles gets
// as mayShow is made here by hand, before the file is opened.
Result<> searchFile(Search& search, const ToolContext& context, const RegexQuery& query) {
  if (context.maySearch && !context.maySearch(search.root)) {
    search.found.withheld = true;
    return {};
  }
  search.found = scanFile(query, TRY(fs::openRegularFile(fs::here, search.root, {.severalLinks = true})));
  return {};
}

// Turns the outcome of a search into the text of the answer. It holds references to the request,
// the search and the context, so it has to be used up while they live. write moves the text out,
// so a report can be written just once.
class Report {
 public:
  Report(const RegexSearch& request, const Search& search, const ToolContext& context, std::uint64_t limit)
      : request_(request),
        search_(search),
        found_(search.found),
        context_(context),
        limit_(limit),
        pattern_(text::sanitized(request.pattern)) {}

  std::string write() && {
    switch (request_.mode) {
      case Mode::matches:
        writeMatches();
        break;
      case Mode::files:
        writeFiles();
        break;
      case Mode::count:
        add("[regex] {} matches in {} files for {} ({} files searched)\n", found_.lines, found_.files.size(),
            pattern_, found_.searched);
    }
    if (found_.withheld) out_ += "... left out files that permission rules keep from being read\n";
    // This size is mostBytes in regex_scan.cpp, written out.
    writeSkipped(found_.tooLarge, "", " over 2 MiB");
    writeSkipped(found_.binary, "binary or non-UTF-8 ");
    writeSkipped(found_.unreadable, "unreadable ");
    fileIndex::writeNotes(out_, search_.listing, found_.lines != 0);
    return std::move(out_);
  }

 private:
  template <class... T>
  void add(fmt::format_string<T...> format, T&&... values) {
    fmt::format_to(std::back_inserter(out_), format, std::forward<T>(values)...);
  }

  void writeSkipped(std::uint64_t count, std::string_view kind, std::string_view size = "") {
    if (count) add("... skipped {} {}file{}{}\n", count, kind, count == 1 ? "" : "s", size);
  }

  // The part of a list that the answer shows, as the end of its first line tells.
  std::pair<std::uint64_t, std::uint64_t> writePage(std::uint64_t total) {
    // With 600 in total, offset 298 and limit 4 this gives 298 and 302, shown as 299-302. An
    // offset beyond the total is pulled back to it, so total - start cannot wrap and the page
    // comes out empty.
    const std::uint64_t start = std::min(request_.offset, total),
                        end = start + std::min(limit_, total - start);
    if (start == end) {
      add(" (none from offset {} on)\n", request_.offset);
    } else if (end - start < total) {
      add(" (showing {}-{})\n", start + 1, end);
    } else {
      out_ += '\n';
    }
    return {start, end};
  }

  void writeMatches() {
    if (found_.lines == 0)
      return add("[regex] no matches for {} ({} files searched)\n", pattern_, found_.searched);
    add("[regex] {} matches for {}", found_.lines, pattern_);
    const auto [start, end] = writePage(found_.lines);
    // run had the first offset + limit matches kept, and end is above neither that sum nor the
    // total, so the index is in range.
    for (std::uint64_t i = start; i < end; ++i) {
      const RegexMatch& match = found_.matches[i];
      add(" - {}:{}: ", search_.pathOf(match.file, context_), match.line);
      // match.text can hold one byte over the limit. That byte is not shown, but it makes the
      // "..." appear.
      writeClippedLine(out_, match.text, context_.limits.lineBytes);
    }
    // end counts from zero, so it is also the offset of the first match not shown.
    if (end < found_.lines) add("... more matches available; use offset {} to continue\n", end);
  }

  // The scan notes each file with a match in all modes and without a limit, so this list is cut by
  // the page alone.
  void writeFiles() {
    const std::uint64_t total = found_.files.size();
    if (total == 0) return add("[regex] no files match {} ({} files searched)\n", pattern_, found_.searched);
    add("[regex] {} files match {}", total, pattern_);
    const auto [start, end] = writePage(total);
    for (std::uint64_t i = start; i < end; ++i) add(" - {}\n", search_.pathOf(found_.files[i], context_));
    if (end < total) add("... more files available; use offset {} to continue\n", end);
  }

  const RegexSearch& request_;
  const Search& search_;
  const RegexOutcome& found_;
  const ToolContext& context_;
  const std::uint64_t limit_;
  const std::string pattern_;
  std::string out_;
};

Result<ToolOutput> RegexSearch::run(ToolContext& context) {
  auto root = toolPaths::resolve(context, tool, path);
  if (!root) return root.error();
  // Syntax was checked while parsing, so a failure here is told as one of complexity. The program
  // has to outlive the search, because the query refers to it.
  const auto program = regex::compile(pattern, ignoreCase, regex::Scope::line);
  if (!program) return refuse("pattern", "is too complex; split it into simpler searches");
  std::optional<GlobMatcher> matcher;
  if (include) {
    auto made = GlobMatcher::makeFromList(*include);
    if (!made) return refuse("include", "must be at most 4096 bytes, with at most 256 alternatives");
    matcher = std::move(*made);
  }

  // head_limit can lower the context's limit but not raise it.
  const std::uint64_t most = context.limits.listEntries, limit = std::min(headLimit.value_or(most), most);
  // The sum stops at UINT64_MAX. If it wrapped, a huge offset would leave a small number of lines
  // to keep.
  const std::uint64_t end = offset + std::min(limit, UINT64_MAX - offset);
  // The files and count modes keep no line texts; lines and files are still counted in full.
  RegexQuery query{.program = *program,
                   .mostLines = mode == Mode::matches ? end : 0,
                   .lineBytes = context.limits.lineBytes,
                   .control = context.control};
  const auto latest = std::chrono::steady_clock::now() + mostTime;
  // True when the 60 seconds end before the caller's deadline, or the caller set none. A timeout
  // is told differently below depending on this.
  const bool ownLimit = !query.control.deadline || latest < *query.control.deadline;
  if (ownLimit) query.control.deadline = latest;

  Search search{.root = std::move(*root)};
  // A path that cannot be examined goes to searchFile too, where opening it gives the error to
  // report.
  const auto info = fs::statTarget(fs::here, search.root);
  const auto done = info && info->isFolder() ? searchFolder(search, context, query, matcher)
                                             : searchFile(search, context, query);
  if (done) return ToolOutput::success(Report(*this, search, context, limit).write());
  // Running out of the tool's own time gives an answer with advice. A cancelled call or the
  // caller's deadline goes up as an error instead.
  if (done.error() == Error::TimedOut && ownLimit) {
    return ToolOutput::failure(
        "regex_search gave up after 60 seconds; search a smaller folder with path or include, or use a "
        "simpler "
        "pattern");
  }
  if (done.error() == Error::Cancelled || done.error() == Error::TimedOut) return fail(done.error());
  return tools::searchFailure(context, tool, "regex_search could not read ", search.root, done.error());
}

}  // namespace

ParsedCall parseRegexSearch(ToolContext&, std::string_view text) {
  // A refusal does not return at once: arguments keeps it while the other fields are read, and
  // answer settles whether the request is handed over.
  tools::Arguments arguments(tool, text);
  auto request = std::make_unique<RegexSearch>();
  request->pattern = arguments.text("pattern");
  request->path = tools::searchPath(arguments);
  request->include = arguments.optionalText("include");
  // A blank glob counts as none, so it rules out no file.
  if (request->include && text::isBlank(*request->include)) request->include.reset();
  if (request->pattern.empty()) arguments.refuseField("pattern", "must not be empty");
  request->mode = static_cast<Mode>(arguments.word("mode", {"matches", "files_with_matches", "count"}));
  request->ignoreCase = arguments.flag("case_insensitive", true);
  request->headLimit = arguments.count("head_limit", 1);
  request->offset = arguments.count("offset", 0).value_or(0);
  if (request->pattern.size() > longestPattern)
    arguments.refuseField("pattern", "must be at most 1024 bytes");
  if (const auto error = regex::diagnose(request->pattern))
    arguments.refuseField("pattern", describe(request->pattern, *error));
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
