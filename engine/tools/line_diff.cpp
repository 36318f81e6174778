/*
 * Compares two texts line by line and prepares the result for display. `compute` makes the full
 * list of rows, and the two other entry points read it: `preview` picks a handful of rows for a
 * prompt, while `fold` keeps the changes with some context until a byte budget is used up. The
 * rows are views into the compared texts, so both texts must outlive them. Line numbers count from
 * 1, and 0 marks a side on which the row doesn't exist.
 */
#include "engine/tools/line_diff.h"

#include <fmt/format.h>

#include "engine/base/text/diff.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/utf8.h"

namespace tarv::lineDiff {
namespace {

constexpr std::size_t previewRows = 6;
constexpr std::size_t previewRowBytes = 4096;
constexpr std::size_t contextLines = 5;

// Carriage returns belong to their lines here: a change of line ends is a change.
std::vector<std::string_view> linesOf(std::string_view text) {
  // A final line feed starts no further line: "a\nb" and "a\nb\n" both give two lines. `compute`
  // therefore has to look at the ends of the texts itself.
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    lines.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

bool isChange(const DiffRow& row) {
  return row.kind != DiffLineKind::context;
}

DiffLine lineOf(const DiffRow& row, std::string text) {
  DiffLine line{.text = std::move(text), .kind = row.kind};
  if (row.oldLine) line.oldLine = row.oldLine;
  if (row.newLine) line.newLine = row.newLine;
  return line;
}

// The rows of a prompt: the changes, with the lines around them where there is room.
std::vector<const DiffRow*> choosePreviewRows(const ChangeRows& change) {
  // Pointers into `change.rows`, which must not change while they are in use.
  std::vector<const DiffRow*> chosen;
  for (const DiffRow& row : change.rows) {
    if (isChange(row)) chosen.push_back(&row);
  }
  if (chosen.empty()) return chosen;
  if (chosen.size() > previewRows) {
    // Three rows from the front and two from the back stay, which makes six with the null entry.
    // Of ten changes the fourth to the eighth go.
    chosen.erase(chosen.begin() + 3, chosen.end() - 2);
    chosen.insert(chosen.begin() + 3, nullptr);  // stands for what was left out
    return chosen;
  }
  const DiffRow* first = chosen.front();
  const DiffRow* last = chosen.back();
  // All rows lie in one vector, so the distance tells whether the changes touch: rows 4, 5 and 8
  // span five places but are three.
  if (static_cast<std::size_t>(last - first) + 1 != chosen.size()) return chosen;  // several stretches
  const bool before = first != &change.rows.front();
  const bool after = last != &change.rows.back();
  // Both neighbours or neither: four changes with a line on each side make six rows, five would
  // make seven.
  if (chosen.size() + before + after > previewRows) return chosen;
  if (before) chosen.insert(chosen.begin(), first - 1);
  if (after) chosen.push_back(last + 1);
  return chosen;
}

std::string omittedText(std::uint64_t additions, std::uint64_t deletions) {
  if (additions == 0) return fmt::format("⋯ -{} omitted", deletions);
  if (deletions == 0) return fmt::format("⋯ +{} omitted", additions);
  return fmt::format("⋯ +{} -{} omitted", additions, deletions);
}

}  // namespace

ChangeRows compute(std::string_view before, std::string_view after) {
  const auto oldLines = linesOf(before);
  const auto newLines = linesOf(after);
  ChangeRows change;
  change.rows.reserve(std::max(oldLines.size(), newLines.size()) + 1);
  std::vector<DiffRow> added;  // of the stretch at hand, to follow what it removes
  // Puts the held additions behind the deletions of their stretch, so edits in the order -, +, -,
  // + come out as -, -, +, +. It has to run before each context row and once after the loop, or
  // additions would land too late or be lost.
  auto endStretch = [&] {
    change.rows.insert(change.rows.end(), added.begin(), added.end());
    added.clear();
  };
  for (const text::LineEdit& edit : text::diffLines(oldLines, newLines)) {
    const auto oldLine = static_cast<std::uint32_t>(edit.oldIndex + 1);
    const auto newLine = static_cast<std::uint32_t>(edit.newIndex + 1);
    if (edit.kind == text::LineEditKind::remove) {
      ++change.deletions;
      change.rows.push_back({oldLines[edit.oldIndex], oldLine, 0, DiffLineKind::deletion});
    } else if (edit.kind == text::LineEditKind::insert) {
      ++change.additions;
      added.push_back({newLines[edit.newIndex], 0, newLine, DiffLineKind::addition});
    } else {
      endStretch();
      change.rows.push_back({oldLines[edit.oldIndex], oldLine, newLine, DiffLineKind::context});
    }
  }
  // When one text is empty, the rows already show everything as added or removed, and a note on
  // the last line end would say nothing new.
  const bool bothHaveText = !before.empty() && !after.empty();
  // Comes before the last `endStretch`, so that this deletion also stands ahead of the additions.
  // Its counterpart below comes after it for the same reason.
  if (bothHaveText && before.ends_with('\n') && !after.ends_with('\n')) {
    ++change.deletions;
    change.rows.push_back({"(trailing newline removed)", static_cast<std::uint32_t>(oldLines.size() + 1), 0,
                           DiffLineKind::deletion});
  }
  endStretch();
  if (bothHaveText && !before.ends_with('\n') && after.ends_with('\n')) {
    ++change.additions;
    change.rows.push_back({"(trailing newline added)", 0, static_cast<std::uint32_t>(newLines.size() + 1),
                           DiffLineKind::addition});
  }
  return change;
}

DiffPreview preview(const ChangeRows& change, bool fileExisted, bool becomesEmpty) {
  DiffPreview result{.additions = change.additions, .deletions = change.deletions};
  const auto chosen = choosePreviewRows(change);
  if (chosen.empty()) {
    result.lines.push_back({.text = !fileExisted && becomesEmpty ? "empty file" : "no content changes",
                            .kind = DiffLineKind::notice});
    return result;
  }
  // Starts from the totals and takes off what is shown: ten additions with five of them chosen
  // leave "⋯ +5 omitted".
  std::uint64_t hiddenAdditions = change.additions, hiddenDeletions = change.deletions;
  for (const DiffRow* row : chosen) {
    if (row && row->kind == DiffLineKind::addition) --hiddenAdditions;
    if (row && row->kind == DiffLineKind::deletion) --hiddenDeletions;
  }
  for (const DiffRow* row : chosen) {
    if (!row) {
      result.truncated = true;
      result.lines.push_back(
          {.text = omittedText(hiddenAdditions, hiddenDeletions), .kind = DiffLineKind::elision});
      continue;
    }
    std::string text = text::truncateWithEllipsis(row->text, previewRowBytes);
    // A row cut for its length counts as truncation too, not just left out rows.
    result.truncated |= row->text.size() > previewRowBytes;
    result.lines.push_back(lineOf(*row, std::move(text)));
  }
  return result;
}

std::vector<DiffLine> fold(const ChangeRows& change, std::size_t budget) {
  const auto& rows = change.rows;
  std::vector<DiffLine> lines;
  std::size_t used = 0, left = 0;
  auto add = [&](DiffLine line) {
    // Rows that no longer fit are added up as well, so `used` only grows and what is kept is an
    // unbroken beginning. With a budget of 10, rows of four bytes cost five each: two are kept,
    // and from the third on they are only counted in `left`.
    used += line.text.size() + 1;
    if (left || used > budget)
      ++left;
    else
      lines.push_back(std::move(line));
  };
  auto show = [&](std::size_t from, std::size_t to) {
    for (; from < to; ++from) add(lineOf(rows[from], text::toValidUtf8(rows[from].text)));
  };
  if (change.additions + change.deletions == 0)
    return {{.text = "No content changes", .kind = DiffLineKind::notice}};

  for (std::size_t i = 0; i < rows.size();) {
    // The end of the stretch of rows that, like row `i`, are all changes or all context. It lies
    // at least one past `i`, so the loop moves on.
    const auto end = static_cast<std::size_t>(
        std::find_if(rows.begin() + static_cast<std::ptrdiff_t>(i), rows.end(),
                     [&](const DiffRow& row) { return isChange(row) != isChange(rows[i]); }) -
        rows.begin());
    // Changes are shown whole. Context keeps five rows next to a change, so none at the start of
    // the first stretch or the end of the last. Thirty unchanged rows between two changes become
    // five rows, "20 unchanged lines ⋯" and five rows; ten are shown in full.
    const std::size_t head = isChange(rows[i]) ? end - i : i == 0 ? 0 : contextLines;
    const std::size_t tail = isChange(rows[i]) || end == rows.size() ? 0 : contextLines;
    if (end - i <= head + tail) {
      show(i, end);
    } else {
      show(i, i + head);
      add({.text = fmt::format("{} unchanged lines ⋯", end - i - head - tail),
           .kind = DiffLineKind::elision});
      show(end - tail, end);
    }
    i = end;
  }
  // Added past the budget on purpose, not through `add`, which would only count it.
  if (left)
    lines.push_back({.text = fmt::format("{} more rows not saved ⋯", left), .kind = DiffLineKind::elision});
  return lines;
}

}  // namespace tarv::lineDiff
