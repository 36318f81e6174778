/*
 * Searches one literal text in the files of a listing or in a single named file. For a listing,
 * each visitor gathers its finds in its own `Findings`, and only a shared count of matches links
 * them while they run. `merge` then puts the finds back into the order of the listing and cuts
 * them at the cap. A single file is searched directly, without visitors or merging.
 */
#include "engine/tools/grep_scan.h"

#include <deque>

#include "engine/base/files/files.h"
#include "engine/base/system/trace.h"
#include "engine/tools/file_scan.h"
#include "engine/tools/line_search.h"

namespace tarv::grepScan {
namespace {

struct FileResult {
  std::size_t index;  // in the list of files
  LineSearchResult found;
};

// What one thread has found.
struct Findings {
  std::vector<FileResult> files;
  std::uint64_t binary = 0;
};

LineSearch::Options optionsOf(const Query& query) {
  return {.countOnly = query.countOnly,
          .lineBytes = query.lineBytes,
          .maxLines = query.filesOnly ? 1 : maxMatches,
          .control = query.control};
}

// The first matches, whatever the threads did.
Outcome merge(std::deque<Findings>& findings, std::span<const walk::File* const> files) {
  Outcome outcome;
  std::vector<FileResult*> results;
  for (Findings& part : findings) {
    outcome.binary += part.binary;
    for (FileResult& result : part.files) results.push_back(&result);
  }
  // The index makes the order independent of the threads: files 0 and 5 from one and 2 from
  // another come out as 0, 2, 5.
  std::ranges::sort(results, {}, &FileResult::index);
  for (FileResult* result : results) {
    outcome.lines += result->found.count;
    ++outcome.files;
    for (MatchingLine& line : result->found.lines) {
      outcome.matches.push_back({files[result->index]->path(), line.number, std::move(line.text)});
      // The early return leaves `lines` and `files` short of the later results. Counting keeps no
      // lines, so it never gets here and its sums are complete.
      if (outcome.matches.size() == maxMatches) {
        outcome.capped = true;
        return outcome;
      }
    }
  }
  return outcome;
}

}  // namespace

Result<Outcome> scanTree(const walk::Listing& listing, std::string_view folder, std::string_view workspace,
                         const Query& query) {
  std::vector<const walk::File*> files;
  files.reserve(listing.files.size());
  for (const walk::File& file : listing.files) {
    if (!query.include || query.include->matches(file)) files.push_back(&file);
  }
  const LiteralSearch literal(query.pattern, query.ignoreCase);
  std::atomic<std::size_t> matches = 0;
  // A deque, because each visitor holds a reference to its element and later `emplace_back` calls
  // must not move it.
  std::deque<Findings> findings;
  const auto makeVisit = [&]() -> fileScan::Visit {
    const auto search = std::make_shared<LineSearch>(literal, optionsOf(query));
    return [&, search, &own = findings.emplace_back()](std::size_t index, const fs::File& file) {
      auto found = search->search(file);
      if (!found) {
        // A file that fails is only traced, and the scan goes on.
        log::trace("grep", "{}: {}", files[index]->path(), errorName(found.error()));
      } else if (found->binary) {
        ++own.binary;
      } else if (found->count) {
        matches += found->lines.size();  // none when only counting
        own.files.push_back({index, std::move(*found)});
      }
      // Once the visitors together hold 2000 lines, each answers false after its current file.
      return matches < maxMatches;
    };
  };
  const auto scanned = TRY(fileScan::run(
      files, {.folder = folder, .workspace = workspace, .mayShow = query.mayShow, .control = query.control},
      makeVisit));
  Outcome outcome = merge(findings, files);
  outcome.withheld = scanned.withheld;
  return outcome;
}

Result<Outcome> scanFile(std::string_view path, const Query& query) {
  // Asked before the file is opened, so nothing of a withheld file is read.
  if (query.mayShow && !query.mayShow(path)) return Outcome{.withheld = true};
  const LiteralSearch literal(query.pattern, query.ignoreCase);
  LineSearch::Options options = optionsOf(query);
  // The caller chose this file by name, so it is searched even when it is binary.
  options.binaryToo = true;
  LineSearch search(literal, options);
  const fs::File file = TRY(fs::openRegularFile(fs::here, path, {.severalLinks = true}));
  auto found = TRY(search.search(file));
  Outcome outcome{.capped = found.lines.size() == maxMatches, .lines = found.count, .files = found.count > 0};
  for (MatchingLine& line : found.lines) outcome.matches.push_back({"", line.number, std::move(line.text)});
  return outcome;
}

}  // namespace tarv::grepScan
