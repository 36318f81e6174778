#include "engine/tools/grep_scan.h"

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/tools/line_search.h"

namespace tarv::grepScan {
namespace {

constexpr std::size_t chunkSize = 16;  // files that a worker takes at once

struct FileResult {
  const walk::File* file;
  LineSearchResult found;
};

LineSearch::Options optionsOf(const Query& query) {
  return {.countOnly = query.countOnly,
          .lineBytes = query.lineBytes,
          .maxLines = query.filesOnly ? 1 : maxMatches,
          .control = query.control};
}

class Scan {
 public:
  Scan(std::vector<const walk::File*> files, std::string_view folder, std::string_view workspace,
       const Query& query)
      : files_(std::move(files)),
        folder_(folder),
        workspace_(workspace),
        query_(query),
        literal_(query.pattern, query.ignoreCase),
        chunks_((files_.size() + chunkSize - 1) / chunkSize) {}

  Result<Outcome> run() {
    root_ = TRY(fs::open(fs::here, folder_, {.access = native::Access::pass, .folder = true}));
    const std::size_t workers =
        files_.size() < 64 ? 1
                           : std::min({std::size_t{std::max(1u, std::thread::hardware_concurrency())},
                                       std::size_t{8}, chunks_.size()});
    {
      std::vector<std::jthread> threads;
      for (std::size_t i = 1; i < workers; ++i) threads.emplace_back([this] { work(); });
      work();
    }
    TRY(query_.control.check());
    return merge();
  }

 private:
  void work() {
    LineSearch search(literal_, optionsOf(query_));
    fs::Folder folder;  // of the file before: most files have the same one
    const char* folderName = nullptr;
    for (std::size_t chunk; (chunk = next_++) < chunks_.size();) {
      if (matches_ >= maxMatches || !query_.control.check()) return;
      const std::size_t end = std::min(files_.size(), (chunk + 1) * chunkSize);
      for (std::size_t i = chunk * chunkSize; i < end; ++i) {
        const walk::File& file = *files_[i];
        if (file.folder.data() != folderName) {
          auto opened = fs::open(root_, file.folder.empty() ? "." : file.folder,
                                 {.access = native::Access::pass, .folder = true});
          folder = opened ? std::move(*opened) : fs::Folder();
          folderName = file.folder.data();
        }
        auto found = searchFile(search, folder, file);
        if (!found) {
          log::trace("grep", "{}: {}", file.path(), errorName(found.error()));
        } else if (found->binary) {
          ++binary_;
        } else if (found->count) {
          if (!query_.countOnly) matches_ += found->lines.size();
          chunks_[chunk].push_back({&file, std::move(*found)});
        }
      }
    }
  }

  Result<LineSearchResult> searchFile(LineSearch& search, const fs::Folder& folder, const walk::File& file) {
    if (!folder) return fail(Error::FileNotFound);
    if (query_.mayShow && !query_.mayShow(paths::join({folder_, file.path()}))) return withhold();
    if (!file.link) return search.search(TRY(fs::open(folder, file.name, {.followLinks = false})));
    const std::string target = TRY(fs::realPathAt(folder, file.name));
    if (!paths::containsPath(workspace_, target)) return fail(Error::PathOutsideWorkspace);
    if (query_.mayShow && !query_.mayShow(target)) return withhold();
    return search.search(TRY(fs::openRegularFile(fs::here, target, {.severalLinks = true})));
  }

  std::unexpected<Error> withhold() {
    withheld_ = true;
    return fail(Error::AccessDenied);
  }

  // Every chunk that was begun is complete, so these are the first matches whatever the threads did.
  Outcome merge() {
    Outcome outcome{.withheld = withheld_, .binary = binary_};
    for (auto& chunk : chunks_) {
      for (FileResult& result : chunk) {
        outcome.lines += result.found.count;
        ++outcome.files;
        for (MatchingLine& line : result.found.lines) {
          outcome.matches.push_back({result.file->path(), line.number, std::move(line.text)});
          if (outcome.matches.size() == maxMatches) {
            outcome.capped = true;
            return outcome;
          }
        }
      }
    }
    return outcome;
  }

  const std::vector<const walk::File*> files_;
  const std::string_view folder_, workspace_;
  const Query& query_;
  const LiteralSearch literal_;
  fs::Folder root_;
  std::vector<std::vector<FileResult>> chunks_;  // each written by one worker
  std::atomic<std::size_t> next_ = 0;
  std::atomic<std::size_t> matches_ = 0;
  std::atomic<bool> withheld_ = false;
  std::atomic<std::uint64_t> binary_ = 0;
};

}  // namespace

Result<Outcome> scanTree(const walk::Listing& listing, std::string_view folder, std::string_view workspace,
                         const Query& query) {
  std::vector<const walk::File*> files;
  files.reserve(listing.files.size());
  for (const walk::File& file : listing.files) {
    if (!query.include || query.include->matches(file)) files.push_back(&file);
  }
  return Scan(std::move(files), folder, workspace, query).run();
}

Result<Outcome> scanFile(std::string_view path, const Query& query) {
  if (query.mayShow && !query.mayShow(path)) return Outcome{.withheld = true};
  const LiteralSearch literal(query.pattern, query.ignoreCase);
  LineSearch::Options options = optionsOf(query);
  options.binaryToo = true;
  LineSearch search(literal, options);
  const fs::File file = TRY(fs::openRegularFile(fs::here, path, {.severalLinks = true}));
  auto found = TRY(search.search(file));
  Outcome outcome{.capped = found.lines.size() == maxMatches, .lines = found.count, .files = found.count > 0};
  for (MatchingLine& line : found.lines) outcome.matches.push_back({"", line.number, std::move(line.text)});
  return outcome;
}

}  // namespace tarv::grepScan
