/*
 * Answers a call with an indented tree of folders, their file counts and their files.
 * parseFolderTree reads the arguments into a FolderTree, whose run sorts the listing's files into
 * Nodes and lets a TreeWriter print them. The tree is built in full whatever the depth, so the
 * counts include files too deep to be shown. Nodes hold views into the listing, which therefore
 * has to live until the text is written.
 */
#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/tools/arguments.h"
#include "engine/tools/file_index.h"
#include "engine/tools/rows.h"
#include "engine/tools/tool_paths.h"

namespace tarv {
namespace {

constexpr std::string_view tool = "folder_tree";
// Folders, files and the "more files" lines each take a row; the headline and the notes don't.
constexpr std::size_t maxRows = 400, maxFilesShown = 25;

struct Node {
  std::string_view name;
  std::vector<std::unique_ptr<Node>> folders;  // as the sorted paths name them, each at once
  std::vector<std::string_view> files;
  std::uint64_t fileCount = 0;  // of everything below

  // Looks only at the folder added last, which is enough as long as the files of one folder come
  // in a row. With the order a, b, a the folder a would show up twice.
  Node& folder(std::string_view wanted) {
    if (folders.empty() || folders.back()->name != wanted) {
      folders.push_back(std::make_unique<Node>());
      folders.back()->name = wanted;
    }
    return *folders.back();
  }
};

class TreeWriter {
 public:
  TreeWriter(std::string& out, std::uint64_t depth) : out_(out), depth_(depth) {}

  bool full() const { return rows_ >= maxRows; }

  // Folders come before the files beside them. When the rows run out, begin() refuses and each
  // level returns in turn.
  void write(const Node& node, std::uint64_t level = 1) {
    for (const auto& folder : node.folders) {
      if (!begin(level)) return;
      fmt::format_to(std::back_inserter(out_), "{}/ ({})\n", text::sanitized(folder->name),
                     folder->fileCount);
      // A folder at the last level still gets its row with the count, but not its content. Depth 1
      // thus shows the top folders and the files beside them.
      if (level < depth_) write(*folder, level + 1);
    }
    // begin() has already counted the row and written the indentation when the body runs, so the
    // line about the rest uses that row. With 30 files, 25 names are followed by "... 5 more
    // files".
    for (std::size_t i = 0; i < node.files.size() && begin(level); ++i) {
      if (i == maxFilesShown) {
        fmt::format_to(std::back_inserter(out_), "... {} more files\n", node.files.size() - i);
        return;
      }
      text::writeSanitized(out_, node.files[i]);
      out_ += '\n';
    }
  }

 private:
  bool begin(std::uint64_t level) {
    if (full()) return false;
    ++rows_;
    out_.append(2 * (level - 1), ' ');
    return true;
  }

  std::string& out_;
  const std::uint64_t depth_;
  std::size_t rows_ = 0;
};

class FolderTree : public ToolRequest {
 public:
  std::string path;
  std::uint64_t depth = 0;

  Result<ToolOutput> run(ToolContext& context) override {
    auto folder = toolPaths::resolve(context, tool, path);
    if (!folder) return std::move(folder.error());
    auto listing = fileIndex::build(context, *folder, walk::HiddenFolders::skip);
    // A folder that is denied or missing is something the model can act on and becomes an output.
    // Other errors, such as a cancelled call, end the call.
    if (!listing && listing.error() == Error::AccessDenied)
      return toolPaths::accessDenied(tool, path, listing.error());
    if (!listing && listing.error() != Error::FileNotFound) return fail(listing.error());
    if (!listing)
      return toolPaths::failure(context, TwoFormText::naming("folder_tree: {} is not a folder.", path));

    Node root;
    for (const walk::File& file : listing->files) {
      Node* node = &root;
      // Goes down one folder per part of the path and counts the file in each. A file c in a/b
      // raises the count of a and of b, and its name is kept in b alone. The root's own count
      // stays 0, so the headline takes the size of the listing.
      for (std::string_view rest = file.folder; !rest.empty();) {
        node = &node->folder(text::next(rest, '/'));
        ++node->fileCount;
      }
      node->files.push_back(file.name);
    }
    std::string text = fmt::format("[tree] {} ({} files, depth {})\n",
                                   xml::escaped(toolPaths::displayPath(context.workspaceRoot, *folder)),
                                   listing->files.size(), depth);
    TreeWriter writer(text, depth);
    writer.write(root);
    if (writer.full())
      text += fmt::format("... cut at {} rows; pass a folder in path or a smaller depth\n", maxRows);
    fileIndex::writeNotes(text, *listing);
    return ToolOutput::success(std::move(text));
  }
};

}  // namespace

ParsedCall tools::parseFolderTree(ToolContext&, std::string_view text) {
  constexpr std::uint64_t deepest = 8;
  Arguments arguments(tool, text);
  auto request = std::make_unique<FolderTree>();
  request->path = arguments.optionalText("path").value_or(".");
  // Without a depth it is 2; anything above 8 is lowered to 8 without a complaint.
  request->depth = std::min<std::uint64_t>(arguments.count("depth", 1).value_or(2), deepest);
  return arguments.answer(std::move(request));
}

}  // namespace tarv
