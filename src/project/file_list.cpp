/*
 * Lists a project's files together with the folders that hold them, and finds the best few for
 * what is typed. The walk gives only files, so the folders are derived from their paths. Choosing
 * works on a finished list and doesn't touch the disk, so one list can serve many queries. A lower
 * score is better.
 */
#include "src/project/file_list.h"

#include <set>

#include "engine/base/git/walk.h"
#include "engine/base/text/text.h"
#include "src/text/words.h"

namespace tarv::project {

namespace {

constexpr std::size_t most_shown = 10;
constexpr std::uint64_t most_files = 20'000;
constexpr std::size_t contained = 1000;  // worse than any name that begins so

// Without its last "/" a folder has a name like a file: "src/deep/" gives "deep". A path without
// "/" is its own name, as npos + 1 is 0.
std::string_view name_of(std::string_view path) {
  if (path.ends_with('/')) path.remove_suffix(1);
  return path.substr(path.rfind('/') + 1);
}

// For "main", "src/main.cpp" scores its 12 bytes and "docs/domain.md" 14 + 1000. Only the path is
// folded here; the query is compared as it comes.
std::optional<std::size_t> rank(std::string_view path, std::string_view query) {
  // With nothing typed, each level costs 10 more, so "src/" with 14 goes before "src/main.cpp"
  // with 22.
  if (query.empty()) return path.size() + 10 * static_cast<std::size_t>(std::ranges::count(path, '/'));
  const std::string lowered = words::folded(path);
  if (name_of(lowered).starts_with(query)) return path.size();
  if (lowered.contains(query)) return path.size() + contained;
  return std::nullopt;
}

}  // namespace

namespace {

std::vector<std::string> list(const std::string& folder, walk::Options options) {
  constexpr std::array<std::string_view, 4> built{"dist", "target", "build", "node_modules"};
  options.skipNames = built;
  const auto listing = walk::run(folder, options);
  if (!listing) return {};
  std::vector<std::string> out;
  std::set<std::string, std::less<>> folders;
  for (const walk::File& file : listing->files) {
    out.push_back(file.path());
    // Climbs from the file's folder: "src/deep" adds "src/deep/", then "src/". A folder already
    // known ends the climb, as its parents went in with it.
    for (std::size_t end = file.folder.size(); end != 0 && end != std::string_view::npos;
         end = file.folder.rfind('/', end - 1)) {
      if (!folders.insert(std::string(file.folder.substr(0, end)) + "/").second) break;
    }
  }
  out.insert(out.end(), folders.begin(), folders.end());
  return out;
}

}  // namespace

std::vector<std::string> list_files(const std::string& folder) {
  return list(folder, {.maxFiles = most_files});
}

std::vector<std::string> list_all_files(const std::string& folder) {
  return list(folder, {.hiddenFolders = walk::HiddenFolders::includeInRepository});
}

std::vector<std::string> matching_files(const std::vector<std::string>& files, std::string_view query) {
  // Pairs compare by score, then by path, so equal scores come in a fixed order. The views point
  // into `files`; the result holds copies.
  std::vector<std::pair<std::size_t, std::string_view>> ranked;
  for (const std::string& path : files) {
    if (const auto score = rank(path, query)) ranked.emplace_back(*score, path);
  }
  const std::size_t count = std::min(most_shown, ranked.size());
  std::ranges::partial_sort(ranked, ranked.begin() + static_cast<std::ptrdiff_t>(count));
  std::vector<std::string> out;
  for (std::size_t i = 0; i < count; i++) out.emplace_back(ranked[i].second);
  return out;
}

}  // namespace tarv::project
