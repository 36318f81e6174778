/*
 * Lists the files below a folder for the search tools and puts into words what the list lacks.
 * build runs the walk with a cap and a set of names to skip. The tool then writes its own answer
 * and passes the same listing to writeNotes, which appends the notes behind it.
 */
#include "engine/tools/file_index.h"

#include <fmt/format.h>

#include <set>

#include "native/paths.h"

namespace tarv::fileIndex {
namespace {

// Also printed in the note about a truncated list, so the two can't drift apart.
constexpr std::uint64_t maxFiles = 100'000;

// What builds and package managers leave behind. Inside a repository its own rules say what to leave out.
constexpr std::string_view skipNames[] = {".git",  ".zig-cache", "zig-out", "node_modules",
                                          ".next", "dist",       "build",   "coverage"};

}  // namespace

Result<walk::Listing> build(const ToolContext& context, std::string_view folder, walk::HiddenFolders hidden) {
  auto listing = walk::run(
      folder,
      {.maxFiles = maxFiles, .skipNames = skipNames, .hiddenFolders = hidden, .control = context.control});
  // Callers test for FileNotFound to tell the model about a bad folder. Other errors, such as a
  // cancelled call, pass through unchanged.
  if (!listing && listing.error() == Error::RootUnavailable) return fail(Error::FileNotFound);
  return listing;
}

void writeNotes(std::string& out, const walk::Listing& listing, bool found) {
  auto to = std::back_inserter(out);
  // The cap is the stronger reason: a list that is both truncated and incomplete gets only the
  // first line.
  if (listing.truncated) {
    fmt::format_to(
        to,
        "... candidate list may be incomplete; candidate cap {} reached before all files were discovered\n",
        maxFiles);
  } else if (listing.incomplete) {
    out += "... candidate list may be incomplete; some folders or git files could not be read\n";
  }
  if (listing.tooLong)
    fmt::format_to(to, "... skipped {} overlong candidate path{}\n", listing.tooLong,
                   listing.tooLong == 1 ? "" : "s");
  if (!listing.skipped.empty()) {
    // A set names each kind once and in order: a/build and b/build give "skipped 2 entries named
    // build". It holds views into the listing's paths, which outlive it.
    std::set<std::string_view> names;
    for (const std::string& path : listing.skipped) names.insert(paths::name(path));
    fmt::format_to(to, "... skipped {} entr{} named {} outside a git repository; pass path to search one\n",
                   listing.skipped.size(), listing.skipped.size() == 1 ? "y" : "ies", fmt::join(names, ", "));
  }
  if (!listing.repositories.empty()) {
    // Names at most ten but counts them all: with 12 repositories, ten are listed, followed by ",
    // ...".
    const std::span shown(listing.repositories.data(),
                          std::min<std::size_t>(listing.repositories.size(), 10));
    fmt::format_to(to, "... left out {} other repositor{} here: {}{}; pass path to search one\n",
                   listing.repositories.size(), listing.repositories.size() == 1 ? "y" : "ies",
                   fmt::join(shown, ", "), shown.size() < listing.repositories.size() ? ", ..." : "");
  }
  // Ignored files matter to the model only when the search came back empty. A caller that leaves
  // `found` at its default never gets this line.
  if (!found && listing.ignored)
    out += "... left out files that git ignores; they may exist: name one without wildcards, or pass path\n";
}

}  // namespace tarv::fileIndex
