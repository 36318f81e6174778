// The difference between two files, or between a file and a text of the model's own.
#include <fmt/format.h>

#include "engine/base/text/diff.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/code/line_writer.h"
#include "engine/code/rows.h"
#include "engine/code/text_file.h"
#include "engine/tools/arguments.h"

namespace tarv::code_tools {
namespace {

// longestText counts bytes, 1 MiB in all. The messages below spell out 1024 KiB, 1500 and 20
// themselves, so a changed limit needs its message changed, too.
constexpr std::size_t longestText = 1024 << 10, longestLine = 2000, mostLines = 1500, mostContext = 20;

using text::LineEdit, text::LineEditKind;
using Edits = std::span<const LineEdit>;

std::size_t count(Edits edits, LineEditKind kind) {
  return static_cast<std::size_t>(std::ranges::count(edits, kind, &LineEdit::kind));
}

// Each stretch of changes with the unchanged lines around it; those that touch are one.
std::vector<Edits> findHunks(Edits edits, std::size_t context) {
  // The hunks are views into `edits`, which must outlive them. With the edits =1 -2 +x =3 -4 +y =5
  // and a context of 0, the changes at 1 and 2 give the range 1 to 3 and those at 4 and 5 the
  // range 4 to 6: two hunks. With a context of 3 the first change alone reaches from 0 to 5, which
  // takes in the second group: one hunk.
  std::vector<Edits> hunks;
  std::size_t start = 0, end = 0;
  const auto finish = [&] {
    // Nothing is open before the first change, and edits that are all equal leave it so. No empty
    // hunk gets out, which lets writeHeader() read hunk[0].
    if (end > start) hunks.push_back(edits.subspan(start, end - start));
  };
  for (std::size_t i = 0; i < edits.size(); ++i) {
    if (edits[i].kind == LineEditKind::equal) continue;
    // Takes off at most i, since an unsigned index would wrap below 0 near the start.
    const std::size_t from = i - std::min(i, context);
    // A start equal to `end` joins the open hunk, as no unchanged line lies between them to leave
    // out.
    if (from > end) {
      finish();
      start = from;
    }
    end = std::min(i + 1 + context, edits.size());
  }
  finish();
  return hunks;
}

struct DiffFiles final : ToolRequest {
  std::string path;
  std::optional<std::string> otherPath, text;  // one of them
  std::size_t context = 3;

  Result<ToolOutput> run(ToolContext& context) override;
};

// Holds references to both files and views into their content, so they must outlive it. write()
// gives its text away and thus serves once, hence the &&.
class DiffWriter {
 public:
  DiffWriter(const TextFile& before, const TextFile& after)
      : before_(before),
        after_(after),
        oldLines_(text::splitLines(before.content)),
        newLines_(text::splitLines(after.content)) {}

  std::string write(std::size_t context) && {
    const std::string oldName = text::sanitized(before_.path), newName = text::sanitized(after_.path);
    const std::vector<LineEdit> edits = text::diffLines(oldLines_, newLines_);
    const std::vector<Edits> hunks = findHunks(edits, context);
    // Lines are compared without their ends, so files without a hunk may still differ in bytes;
    // the contents decide which message is true.
    if (hunks.empty()) {
      return fmt::format("[diff] {} and {} {}\n", oldName, newName,
                         before_.content == after_.content
                             ? "are identical"
                             : "have the same lines; they differ only in line endings or a final newline");
    }
    // The totals count all edits, so they stay right when the lines below are cut.
    out_ = fmt::format("[diff] {0} -> {1}: {2} hunk{3}, +{4} -{5} lines\n--- {0}\n+++ {1}\n", oldName,
                       newName, hunks.size(), hunks.size() == 1 ? "" : "s",
                       count(edits, LineEditKind::insert), count(edits, LineEditKind::remove));
    for (const Edits hunk : hunks) {
      // When a hunk ends exactly at the limit, the next one gets no header and its first line
      // brings the note instead. A diff of exactly 1500 lines has no note.
      if (written_ < mostLines) writeHeader(hunk);
      for (const LineEdit& edit : hunk) {
        if (written_++ < mostLines) {
          writeLine(edit);
          continue;
        }
        out_ += "... diff cut at 1500 lines; diff a narrower part, such as with read_file ranges\n";
        return std::move(out_);
      }
    }
    return std::move(out_);
  }

 private:
  // An empty side is named by the line before it.
  void writeHeader(Edits hunk) {
    // Unchanged lines count on both sides. For =4 -5 +x +y that is 4 - 2 = 2 old and 4 - 1 = 3 new
    // lines; with indexes counted from 0, both sides start at 3 + 1: "@@ -4,2 +4,3 @@".
    const std::size_t oldCount = hunk.size() - count(hunk, LineEditKind::insert);
    const std::size_t newCount = hunk.size() - count(hunk, LineEditKind::remove);
    fmt::format_to(std::back_inserter(out_), "@@ -{},{} +{},{} @@\n", hunk[0].oldIndex + (oldCount > 0),
                   oldCount, hunk[0].newIndex + (newCount > 0), newCount);
  }

  void writeLine(const LineEdit& edit) {
    const bool added = edit.kind == LineEditKind::insert;
    out_ += added ? '+' : edit.kind == LineEditKind::remove ? '-' : ' ';
    writeClippedLine(out_, added ? newLines_[edit.newIndex] : oldLines_[edit.oldIndex], longestLine);
  }

  const TextFile& before_;
  const TextFile& after_;
  const std::vector<std::string_view> oldLines_, newLines_;
  std::string out_;
  std::size_t written_ = 0;
};

Result<ToolOutput> DiffFiles::run(ToolContext& toolContext) {
  const auto before = readTextFile(toolContext, "diff_files", path);
  if (!before) return before.error();
  if (text && !utf8::isValid(*text))
    return ToolOutput::failure("diff_files field \"text\" must be UTF-8 text");
  // Moves the given text out of the request, which therefore serves for one run.
  const auto after = otherPath ? readTextFile(toolContext, "diff_files", *otherPath)
                               : TextFile{"(given text)", std::move(*text)};
  if (!after) return after.error();
  return ToolOutput::success(DiffWriter(*before, *after).write(context));
}

}  // namespace

ParsedCall parseDiffFiles(ToolContext&, std::string_view text) {
  tools::Arguments arguments("diff_files", text);
  auto request = std::make_unique<DiffFiles>();
  request->path = arguments.text("path");
  request->otherPath = arguments.optionalText("other_path");
  request->text = arguments.optionalText("text");
  if (text::isBlank(request->path)) arguments.refuseField("path", "must name a file");
  // Equal means both or neither. An empty text counts as given and compares the file with nothing.
  if (request->otherPath.has_value() == request->text.has_value()) {
    arguments.refuse(
        "needs exactly one of other_path (a second file) or text (content to compare the file with)");
  }
  if (request->text && request->text->size() > longestText) {
    arguments.refuseField("text", "must be at most 1024 KiB; write it to a file and pass other_path instead");
  }
  // Missing and null both keep the default of 3.
  if (const json::Value* lines = arguments.find("context_lines"); lines && !lines->isNull()) {
    const auto number = lines->integer();
    if (!number) {
      arguments.refuseField("context_lines", "must be an integer");
    } else if (*number < 0 || *number > static_cast<std::int64_t>(mostContext)) {
      arguments.refuseField("context_lines", "must be from 0 to 20");
    } else {
      request->context = static_cast<std::size_t>(*number);
    }
  }
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
