/*
 * Finds the files whose paths match a glob and answers with a list or just their number. The
 * folders before the first wildcard are split off, so that the walk starts there and doesn't list
 * the whole tree; the rest goes to a GlobMatcher, which is tried on each listed file. A root that
 * is itself a file is matched directly. All these ways end in answer(), so the wording is the
 * same.
 */
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/tools/file_index.h"
#include "engine/tools/glob_matcher.h"
#include "engine/tools/rows.h"
#include "engine/tools/search_args.h"

namespace tarv {
namespace {

constexpr std::string_view tool = "glob_files";

// A glob's folder without wildcards, where the search can begin, and what is left of the glob.
struct SplitGlob {
  // Views into the glob, which must outlive them.
  std::string_view base, rest;
};
SplitGlob split(std::string_view glob) {
  const std::size_t wild = std::min(glob.find_first_of("*?[{"), glob.size());
  const std::size_t slash = glob.substr(0, wild).rfind('/');
  if (slash == glob.npos) return {"", glob};
  return {slash == 0 ? "/" : glob.substr(0, slash), glob.substr(slash + 1)};
}

// Whether a folder named ".x" stands in the path.
bool namesHiddenFolder(std::string_view path) {
  // The part behind the last slash is not looked at, since it may be a file: ".github/x" counts,
  // "src/.env" doesn't. The names "." and ".." are no hidden folders.
  while (path.contains('/')) {
    const std::string_view part = text::next(path, '/');
    if (part.size() > 1 && part[0] == '.' && part != "..") return true;
  }
  return false;
}

class GlobFiles : public ToolRequest {
 public:
  std::string pattern;
  std::string path;
  bool countOnly = false;

  Result<ToolOutput> run(ToolContext& context) override {
    auto root = toolPaths::resolveAnywhere(context, path);
    if (!root) return rootFailure(context, path, root.error());
    auto info = fs::statTarget(fs::here, *root);
    if (!info) return rootFailure(context, path, info.error());
    // With a file as root there is nothing to walk, and the pattern is compared with the file's
    // name alone.
    if (!info->isFolder()) return searchFile(context, *root);

    const auto [base, rest] = split(pattern);
    if (!base.empty() && base != ".") {
      auto below = fs::resolveToolPath(*root, base, env::homeDir(), false);
      auto belowInfo = below ? fs::statTarget(fs::here, *below) : Result<fs::FileInfo>(fail(below.error()));
      if (!belowInfo && belowInfo.error() != Error::FileNotFound)
        return rootFailure(context, base, belowInfo.error());
      // A base that is missing or is a file is no mistake in the call: the glob simply matches
      // nothing there.
      if (!belowInfo || !belowInfo->isFolder()) return ToolOutput::success(answer({}, 0, 0));
      // From here on the root is the folder below, so the matcher needs only the rest, and the
      // prefix is derived from the new root.
      root = std::move(below);
    }
    auto matcher = GlobMatcher::make(rest, pattern.contains('/'));
    if (!matcher) return tooLong();

    std::string prefix = toolPaths::displayPath(context.workspaceRoot, *root);
    // At the top of the workspace the shown paths need no folder in front.
    if (prefix == ".") prefix.clear();
    // Hidden folders are walked only if the call names one, in its path or its pattern.
    const bool hidden = namesHiddenFolder(prefix) || namesHiddenFolder(pattern);
    auto listing =
        fileIndex::build(context, *root, hidden ? walk::HiddenFolders::include : walk::HiddenFolders::skip);
    // Stopping the call is not a search failure that the model should read about, so both errors
    // are passed on.
    if (!listing && (listing.error() == Error::Cancelled || listing.error() == Error::TimedOut))
      return fail(listing.error());
    if (!listing)
      return tools::searchFailure(context, tool, "Unable to discover glob candidates: ", *root,
                                  listing.error());

    std::vector<std::string> found;
    std::uint64_t count = 0;
    for (const walk::File& file : listing->files) {
      if (!matcher->matches(file)) continue;
      ++count;
      if (countOnly) continue;
      // Stops at the first match beyond the limit. The count is then the limit plus one, by which
      // answer() knows that the list was cut. When only counting, the loop goes through all files
      // instead.
      if (count > context.limits.listEntries) break;
      found.push_back(paths::join({prefix, file.path()}));
    }
    // Asked for by its name, a file is found though git ignores it.
    if (count == 0 && rest.find_first_of("*?{") == rest.npos) {
      // The "[" is missing from this set of wildcards on purpose of the lookup: a name such as
      // "[id].tsx" is tried literally if it matched nothing as a glob.
      const auto named = fs::statTarget(fs::here, paths::join({*root, rest}));
      if (named && named->isFile()) {
        ++count;
        if (!countOnly) found.push_back(paths::join({prefix, rest}));
      }
    }
    std::string text = answer(found, count, context.limits.listEntries);
    // The count decides, not the list, which stays empty when only counting.
    fileIndex::writeNotes(text, *listing, count != 0);
    return ToolOutput::success(std::move(text));
  }

 private:
  static ToolOutput rootFailure(ToolContext& context, std::string_view path, Error error) {
    return tools::searchFailure(context, tool, "Unable to resolve glob search root: ", path, error);
  }

  static ToolOutput tooLong() {
    return ToolOutput::failure(
        "glob_files field \"pattern\" must be at most 4096 bytes, with at most 256 alternatives");
  }

  Result<ToolOutput> searchFile(const ToolContext& context, const std::string& file) {
    auto matcher = GlobMatcher::make(pattern);
    if (!matcher) return tooLong();
    if (!matcher->matches(paths::name(file))) return ToolOutput::success(answer({}, 0, 0));
    return ToolOutput::success(answer({toolPaths::displayPath(context.workspaceRoot, file)}, 1, 1));
  }

  std::string answer(const std::vector<std::string>& found, std::uint64_t count, std::size_t limit) const {
    // Has to come first, because an empty list would otherwise read as no matches.
    if (countOnly) return fmt::format("[glob] count {} matches for {}\n", count, pattern);
    if (found.empty()) return fmt::format("[glob] no matches for {}\n", pattern);
    std::string text = fmt::format("[glob] {} matches for {}\n", found.size(), pattern);
    for (const std::string& path : found)
      text.append(" - ").append(text::allocSanitized(path, true)).append("\n");
    if (count > limit) text += fmt::format("... truncated to first {} matches\n", limit);
    return text;
  }
};

}  // namespace

ParsedCall tools::parseGlobFiles(ToolContext&, std::string_view text) {
  Arguments arguments(tool, text);
  auto request = std::make_unique<GlobFiles>();
  request->pattern = arguments.text("pattern");
  request->path = searchPath(arguments);
  // word() answers with the position in the list, so 1 is "count".
  request->countOnly = arguments.word("mode", {"matches", "count"}) == 1;
  return arguments.answer(std::move(request));
}

}  // namespace tarv
