// Finds where a name is defined and where it is used, in one file or in all of a folder.
#include <fmt/format.h>

#include <deque>

#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/code/definition_lines.h"
#include "engine/code/line_writer.h"
#include "engine/code/rows.h"
#include "engine/tools/arguments.h"
#include "engine/tools/file_index.h"
#include "engine/tools/file_scan.h"
#include "engine/tools/literal_search.h"
#include "engine/tools/tool_paths.h"

namespace tarv::code_tools {
namespace {

constexpr std::string_view tool = "find_symbol";
constexpr std::size_t mostDefinitions = 40, mostUses = 80, mostFileBytes = 2u << 20, lineBudget = 200;

struct SymbolLine {
  std::size_t file;  // in the list of files
  std::uint64_t number;
  // A copy, since the search reuses its buffer for the next file.
  std::string text;
};

// The first lines of a kind, and how many there are.
struct SymbolLines {
  std::size_t most;
  std::vector<SymbolLine> first = {};
  std::uint64_t count = 0;

  // Goes on counting when `first` is full, so the report can tell how many lines it leaves out.
  void add(SymbolLine line) {
    ++count;
    if (first.size() < most) first.push_back(std::move(line));
  }
  // Puts both lists in the order of the files. The sort is stable, so lines of one file keep the
  // order in which they were found, and sorting before the cut means that lines of later files are
  // dropped. Merging 60 and 50 uses gives a count of 110 and keeps 80, so the report tells of 30
  // more.
  void merge(SymbolLines other) {
    count += other.count;
    std::ranges::move(other.first, std::back_inserter(first));
    std::ranges::stable_sort(first, {}, &SymbolLine::file);
    if (first.size() > most) first.resize(most);
  }
};

struct Findings {
  SymbolLines definitions{mostDefinitions}, uses{mostUses};
  // `files` counts those with the name in them, `searched` those whose content could be read,
  // `skipped` those where it couldn't.
  std::uint64_t files = 0, searched = 0, skipped = 0;

  void merge(Findings other) {
    definitions.merge(std::move(other.definitions));
    uses.merge(std::move(other.uses));
    files += other.files;
    searched += other.searched;
    skipped += other.skipped;
  }
};

// Goes through files one after the other; for one thread.
class SymbolSearch {
 public:
  SymbolSearch(const LiteralSearch& name, Findings& findings) : name_(name), findings_(findings) {}

  void search(std::size_t index, std::string_view path, const fs::File& file) {
    const auto content = read(file);
    if (!content) {
      ++findings_.skipped;
      return;
    }
    ++findings_.searched;
    // A quick test of the whole content that spares going through its lines. It also hits parts of
    // longer names, which searchLines() sorts out with findWholeWord().
    if (name_.find(*content) != content->npos) searchLines(index, languageOfPath(path), *content);
  }

 private:
  // Nothing: too large, binary or unreadable.
  std::optional<std::string_view> read(const fs::File& file) {
    constexpr std::size_t firstBlock = 64u << 10;  // enough to know most binary files by
    // One byte more than the limit: a length of 2097153 tells a larger file from one of exactly 2
    // MiB, which is still taken.
    const std::span all(buffer_.get(), mostFileBytes + 1);
    auto length = fs::readAllAt(file, all.first(firstBlock), 0);
    // A first block that isn't full is the whole file, and a zero byte in a full one spares
    // reading the rest. The second read lands right behind the first in the buffer; its length
    // counts just its own part, hence the addition.
    if (length && *length == firstBlock && !std::string_view(all.data(), firstBlock).contains('\0')) {
      length = fs::readAllAt(file, all.subspan(firstBlock), firstBlock);
      if (length) *length += firstBlock;
    }
    if (!length || *length > mostFileBytes) return std::nullopt;
    // Points into the buffer and holds until the next read().
    const std::string_view text(all.data(), *length);
    return text::isValidUtf8(text) ? std::optional(text) : std::nullopt;
  }

  bool isDefinition(SourceLanguage language, SourceLine line, std::string_view rest) const {
    // In Markdown each hit is thus listed as a reference, even in a heading.
    if (language == SourceLanguage::markdown) return false;
    // Asked of the line as it stands, before withParameters() may replace it with a joined one.
    if (definesConstant(language, line, name_.literal())) return true;
    std::string joined;
    line = withParameters(language, line, rest, joined);
    return isDefinitionLine(language, line) && definesName(language, line.trimmed, name_.literal());
  }

  // Adds a line once, however often the name stands in it, as the search goes on at the next line
  // after a hit. In "a\nfoo foo\nb\nfoo" the first foo, at 2, has one line end before it, so its
  // number is 2, and `at` moves to 10. The next hit, at 12, has two more line ends since 2, so its
  // number is 4. Counting on from `counted` avoids going over the start of the file again for each
  // hit.
  void searchLines(std::size_t index, SourceLanguage language, std::string_view content) {
    std::uint64_t number = 1;
    std::size_t counted = 0;  // up to there
    bool found = false;
    for (std::size_t at = 0; (at = findWholeWord(content, name_.literal(), at)) != content.npos;) {
      const std::size_t start = content.rfind('\n', at) + 1;  // 0 on the first line
      number +=
          static_cast<std::uint64_t>(std::ranges::count(content.substr(counted, start - counted), '\n'));
      // exchange() gives the old value, so a file counts at its first hit alone.
      if (!std::exchange(found, true)) ++findings_.files;
      counted = start;
      std::string_view rest = content.substr(start);
      SourceLine line{.whole = nextLine(rest)};
      at = content.size() - rest.size();
      line.trimmed = trimLine(line.whole);
      const bool defines = isDefinition(language, line, rest);
      // A little more than is shown tells that the line goes on.
      (defines ? findings_.definitions : findings_.uses)
          .add({index, number, std::string(utf8::prefix(line.trimmed, lineBudget + 4))});
    }
  }

  const LiteralSearch& name_;
  Findings& findings_;
  // Made once for all files of this search and not filled with zeros, since read() looks at no
  // more than it has read.
  const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(mostFileBytes + 1);
};

class FindSymbol final : public ToolRequest {
 public:
  std::string name, path;

  Result<ToolOutput> run(ToolContext& context) override {
    const auto root = toolPaths::resolve(context, tool, path);
    if (!root) return root.error();
    const auto info = fs::statTarget(fs::here, *root);
    const LiteralSearch literal(name, false);
    // A path that can't be examined goes to searchFile(), which counts it as skipped if it can't
    // be opened.
    return info && info->isFolder() ? searchFolder(context, *root, literal)
                                    : searchFile(context, *root, literal);
  }

 private:
  ToolOutput searchFile(const ToolContext& context, const std::string& file, const LiteralSearch& literal) {
    Findings findings;
    // Without a maySearch rule nothing is withheld. A withheld file isn't opened, so the counts
    // stay 0 and the note says why.
    const bool withheld = context.maySearch && !context.maySearch(file);
    if (!withheld) {
      if (const auto opened = fs::openRegularFile(fs::here, file, {.severalLinks = true}))
        SymbolSearch(literal, findings).search(0, file, *opened);
      else
        ++findings.skipped;
    }
    std::string text =
        report(findings, [&](std::size_t) { return toolPaths::displayPath(context.workspaceRoot, file); });
    if (withheld) text += withheldNote;
    return ToolOutput::success(std::move(text));
  }

  Result<ToolOutput> searchFolder(ToolContext& context, const std::string& folder,
                                  const LiteralSearch& literal) {
    const auto listing = fileIndex::build(context, folder, walk::HiddenFolders::includeInRepository);
    if (!listing && toolPaths::isAccessDenied(listing.error()))
      return toolPaths::accessDenied(tool, path, listing.error());
    if (!listing && listing.error() == Error::FileNotFound)
      return toolPaths::failure(context, TwoFormText::naming("find_symbol: no folder at {}.", path));
    if (!listing) return fail(listing.error());

    // SymbolLine::file is an index into this list, and its pointers lead into `listing`; neither
    // may change before the report is written.
    std::vector<const walk::File*> files;
    for (const walk::File& file : listing->files) files.push_back(&file);
    // A deque, as each search keeps a reference to its part and emplace_back() on a deque leaves
    // those valid; a growing vector would move the parts.
    std::deque<Findings> parts;
    const auto makeVisit = [&]() -> fileScan::Visit {
      // Each visit writes to findings of its own, so the searches need no lock among them. A
      // SymbolSearch can't be copied, but the lambda that shares it can.
      const auto search = std::make_shared<SymbolSearch>(literal, parts.emplace_back());
      return [&, search](std::size_t index, const fs::File& file) {
        search->search(index, files[index]->name, file);
        return true;
      };
    };
    const auto scanned = fileScan::run(files,
                                       {.folder = folder,
                                        .workspace = context.workspaceRoot,
                                        .mayShow = context.maySearch,
                                        .control = context.control},
                                       makeVisit);
    // A cancelled scan still reports what it found. It has no result, so the steps below that need
    // one test `scanned` first.
    if (!scanned && scanned.error() != Error::Cancelled) return fail(scanned.error());

    Findings all;
    for (Findings& part : parts) all.merge(std::move(part));
    if (scanned) all.skipped += scanned->unreadable;
    std::string text = report(all, [&](std::size_t index) {
      return toolPaths::displayPath(context.workspaceRoot, paths::join({folder, files[index]->path()}));
    });
    if (!scanned) text += "... stopped early: the turn was cancelled\n";
    if (scanned && scanned->withheld) text += withheldNote;
    fileIndex::writeNotes(text, *listing, all.files != 0);
    return ToolOutput::success(std::move(text));
  }

  std::string report(const Findings& found, const std::function<std::string(std::size_t)>& pathOf) const {
    const auto counted = [](std::uint64_t count, std::string_view thing) {
      return fmt::format("{} {}{}", count, thing, count == 1 ? "" : "s");
    };
    std::string text =
        fmt::format("[symbol] {}: {}, {} in {} ({} searched)\n", text::sanitized(name),
                    counted(found.definitions.count, "definition"), counted(found.uses.count, "other line"),
                    counted(found.files, "file"), found.searched);
    const auto writeLines = [&](std::string_view title, const SymbolLines& lines) {
      if (lines.count) text.append(title).append(":\n");
      for (const SymbolLine& line : lines.first) {
        text += fmt::format(" - {}:{}: ", text::sanitized(pathOf(line.file)), line.number);
        writeClippedLine(text, line.text, lineBudget);
      }
      // Can't wrap below 0, since whatever is in `first` was counted, too.
      if (const std::uint64_t more = lines.count - lines.first.size())
        text += fmt::format("... {} more; pass a narrower path to see them\n", more);
    };
    writeLines("definitions", found.definitions);
    writeLines("references", found.uses);
    if (found.skipped)
      text += fmt::format("... skipped {}\n", counted(found.skipped, "large, binary or unreadable file"));
    return text;
  }

  static constexpr std::string_view withheldNote =
      "... left out files that permission rules keep from being read\n";
};

// "parse" of " Config::parse() ".
std::string_view lastName(std::string_view name) {
  name = text::trim(name);
  if (name.ends_with("()")) name.remove_suffix(2);
  // Without a separator npos + 1 gives 0 and the name stays whole. "Config::" leaves nothing,
  // which parseFindSymbol() refuses.
  return name.substr(name.find_last_of(".:#") + 1);
}

}  // namespace

ParsedCall parseFindSymbol(ToolContext&, std::string_view text) {
  tools::Arguments arguments(tool, text);
  auto request = std::make_unique<FindSymbol>();
  const std::string name = arguments.text("name");
  request->path = arguments.optionalText("path").value_or(".");
  // Cut down before the check, so "Config::parse()" passes as "parse".
  request->name = lastName(name);
  if (request->name.empty() || request->name.size() > 256 || !startsName(request->name[0]) ||
      !std::ranges::all_of(request->name, continuesName))
    arguments.refuseField("name",
                          "must be one identifier, such as parseConfig. Use grep_files or regex_search "
                          "for other text.");
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
