/*
 * Opens the listed files on up to eight threads and hands each one to a visitor. The threads draw
 * chunks from one shared counter, and each has its own visitor and its own open folder, so that
 * only the atomic members are shared. Once all threads are done, the call control is checked
 * again, so a cancelled scan ends as an error and not as a partial outcome.
 */
#include "engine/tools/file_scan.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "native/threads.h"

namespace tarv::fileScan {
namespace {

// The shared counter is touched once per chunk, not once per file.
constexpr std::size_t chunkSize = 16;  // files that a thread takes at once

class Scan {
 public:
  Scan(std::span<const walk::File* const> files, const Options& options) : files_(files), options_(options) {}

  Result<Outcome> run(const std::function<Visit()>& makeVisit) {
    root_ = TRY(fs::open(fs::here, options_.folder, {.access = native::Access::pass, .folder = true}));
    // Below 64 files one thread does it all. hardware_concurrency may answer 0, which the clamp
    // raises to 1.
    const std::size_t threads =
        files_.size() < 64 ? 1 : std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, 8);
    // Made here, one after the other, so makeVisit needs no lock and the vector no longer grows
    // when threads hold references into it.
    std::vector<Visit> visits;
    while (visits.size() < threads) visits.push_back(makeVisit());
    {
      // Starts at 1 because this thread uses visits[0]. The end of the block joins the helpers,
      // which must happen before the results are read and before `visits` goes away.
      std::atomic<std::size_t> visit = 1;
      std::vector<std::jthread> others;
      native::addHelpers(others, threads - 1, [&] { work(visits[visit++]); });
      work(visits[0]);
    }
    TRY(options_.control.check());
    return Outcome{withheld_, unreadable_};
  }

 private:
  void work(const Visit& visit) {
    fs::Folder folder;  // of the file before: most files have the same one
    const char* folderName = nullptr;
    for (std::size_t start; (start = next_.fetch_add(chunkSize)) < files_.size();) {
      if (enough_ || !options_.control.check()) return;
      for (std::size_t i = start; i < std::min(files_.size(), start + chunkSize); ++i) {
        const walk::File& file = *files_[i];
        // Compares where the folder's name is stored, not its text. An equal name stored elsewhere
        // merely costs one more open.
        if (file.folder.data() != folderName) {
          auto opened = fs::open(root_, file.folder.empty() ? "." : file.folder,
                                 {.access = native::Access::pass, .folder = true});
          // If the folder can't be opened, it stays empty and each of its files fails in open()
          // below. As folderName is set all the same, the folder is not tried again for the next
          // file.
          folder = opened ? std::move(*opened) : fs::Folder();
          folderName = file.folder.data();
        }
        const auto opened = open(folder, file);
        if (!opened) {
          log::trace("scan", "{}: {}", file.path(), errorName(opened.error()));
          if (!file.link) ++unreadable_;
        } else if (!*opened) {
          // An empty file without an error means that mayShow refused it, which is reported apart
          // from unreadable files.
          withheld_ = true;
        } else if (!visit(i, *opened)) {
          enough_ = true;
        }
      }
    }
  }

  // No file: it may not be shown.
  Result<fs::File> open(const fs::Folder& folder, const walk::File& file) const {
    const auto& mayShow = options_.mayShow;
    if (!folder) return fail(Error::FileNotFound);
    if (mayShow && !mayShow(paths::join({options_.folder, file.path()}))) return fs::File();
    // Listed as a plain file, it is opened as one: a link that has taken its place since is not
    // followed.
    if (!file.link) return fs::open(folder, file.name, {.followLinks = false});
    // For a link, the workspace and mayShow are checked against the real target, since the link's
    // own name says nothing about where it leads. The resolved path is then opened, not the link.
    const std::string target = TRY(fs::realPathAt(folder, file.name));
    if (!paths::containsPath(options_.workspace, target)) return fail(Error::PathOutsideWorkspace);
    if (mayShow && !mayShow(target)) return fs::File();
    return fs::openRegularFile(fs::here, target, {.severalLinks = true});
  }

  const std::span<const walk::File* const> files_;
  const Options& options_;
  fs::Folder root_;
  std::atomic<std::size_t> next_ = 0;
  std::atomic<bool> enough_ = false, withheld_ = false;
  std::atomic<std::uint64_t> unreadable_ = 0;
};

}  // namespace

Result<Outcome> run(std::span<const walk::File* const> files, const Options& options,
                    const std::function<Visit()>& makeVisit) {
  return Scan(files, options).run(makeVisit);
}

}  // namespace tarv::fileScan
