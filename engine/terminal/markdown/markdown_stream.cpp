/*
 * Cuts the incoming text into lines and gives each to takeLine, where the open block either takes
 * it or ends and lets a new one begin. Finished lines are written at once, except that a table is
 * held back until it ends and notes until finish(). preview() runs the same steps on a copy, so
 * the unfinished end looks as the rules for complete lines would have it while the real state
 * stays untouched. finish() writes what is left and resets the state for the next text.
 */
#include "engine/terminal/markdown/markdown_stream.h"

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/terminal/markdown/table_grid.h"

namespace tarv::terminal {
namespace {

// In bytes, without the header. The row that reaches it is not added but begins a new block.
constexpr std::size_t largestTable = 32'768;
constexpr std::size_t longestPreview = 32'768;  // a longer line appears when it is complete

}  // namespace

void MarkdownStream::feed(std::string& out, std::string_view text) {
  // `out` may already hold text of the caller; only what is added here counts for lineFeeds_.
  const std::size_t before = out.size();
  std::size_t end = text.find('\n');
  const bool completesLine = end != text.npos;
  for (; end != text.npos; end = text.find('\n')) {
    unfinished_ += text.substr(0, end);
    text.remove_prefix(end + 1);
    // Removed only from the joined line, since "\r" and "\n" may arrive in different pieces.
    if (unfinished_.ends_with('\r')) unfinished_.pop_back();
    takeLine(out, text::allocSanitized(unfinished_));
    unfinished_.clear();
  }
  unfinished_ += text;
  // Within a word nothing new can be shown, but for code.
  const bool endsWord =
      block_ == Block::fence || std::ranges::any_of(text, [](char c) { return c < 0 || text::isSpace(c); });
  // While a table is open the preview shows its complete lines alone, so a piece without a line
  // feed changes nothing.
  previewChanges_ =
      completesLine || (endsWord && block_ != Block::table && unfinished_.size() < longestPreview);
  countLineFeeds(std::string_view(out).substr(before));
}

void MarkdownStream::finish(std::string& out) {
  const std::size_t before = out.size();
  if (!unfinished_.empty()) takeLine(out, text::allocSanitized(std::exchange(unfinished_, {})));
  // A table that the text ends with is still unwritten at this point.
  endBlock(out);
  // Has to come before writeNotes, which takes the distance to the text from lineFeeds_.
  countLineFeeds(std::string_view(out).substr(before));
  writeNotes(out);
  writer_.notes() = {};
  items_.clear();
  quote_.reset();
  afterBlank_ = true;
}

std::string MarkdownStream::preview() const {
  // takeLine and endBlock change the state, so they work on a copy that is thrown away.
  MarkdownStream copy(*this);
  copy.unfinished_.clear();
  std::string out;
  if (block_ == Block::table) {
    // A header that begins with "|" is shown as a table before its divider has arrived; another
    // one appears as text.
    if (table_.size() == 1 && table_[0].starts_with('|')) copy.table_.push_back(dividerFor(table_[0]));
    copy.endBlock(out);
    return out;
  }
  // A character whose last bytes are still to come is left out.
  const std::string line = text::allocSanitized(
      text::trim(std::string_view(unfinished_).substr(0, utf8::wholeLength(unfinished_)), "\r"));
  const std::string_view shown = shownOf(line);
  if (!shown.empty()) copy.takeLine(out, shown);
  if (copy.block_ == Block::table) copy.endBlock(out);  // text, as long as no divider follows
  // The line is still open, so what is shown must end where its text does.
  if (out.ends_with('\n')) out.pop_back();
  // feed() never writes notes, so the one being received is shown here.
  if (copy.block_ == Block::note) copy.writeNotes(out);
  return out;
}

// The part of an unfinished line that stays as it is, whatever follows.
std::string_view MarkdownStream::shownOf(std::string_view line) const {
  const std::string_view text = text::trim(line, " \t");
  // Fence marks alone may yet become the closing fence, so they wait.
  if (block_ == Block::fence) return text.find_first_not_of(fence_.mark) == text.npos ? "" : line;
  if (block_ == Block::indentedCode && indentOf(line).columns >= codeColumn_) return line;
  // Such a line would open a fence or a table, and its own text is not yet what will be seen.
  if (text.starts_with("```") || text.starts_with("~~~") || text.starts_with('|')) return {};
  line = line.substr(0, settledLength(line));
  line = line.substr(0, line.find_last_not_of(" \t") + 1);
  return isOnlyMarks(line) ? "" : line;
}

// A line that ends a block may begin the next one. afterBlank_ is set last, because beginBlock
// needs what it says about the line before.
void MarkdownStream::takeLine(std::string& out, std::string_view line) {
  if (!goesOn(out, line)) beginBlock(out, line);
  afterBlank_ = text::isBlank(line);
}

// Takes a line of the open block, or ends the block.
bool MarkdownStream::goesOn(std::string& out, std::string_view line) {
  // Leaving the switch by `break` ends the block and passes the line on to beginBlock; `return
  // true` means that the line is used up, as a closing fence is.
  switch (block_) {
    case Block::none:
      return false;
    case Block::fence:
      closesFence(line, fence_) ? endBlock(out) : writeCode(out, dropIndent(line, fence_.indent));
      return true;
    case Block::indentedCode:
      if (text::isBlank(line)) {
        // Held back: they become lines of code if more code follows, and plain empty lines from
        // endBlock if not.
        ++blankLines_;
        return true;
      }
      if (indentOf(line).columns < codeColumn_) break;
      for (; blankLines_ > 0; --blankLines_) writeCode(out, {});
      writeCode(out, dropIndent(line, codeColumn_));
      return true;
    case Block::table:
      // The second line must be a divider; after it, any line with a pipe is a row.
      if (!(table_.size() == 1 ? isDivider(line) : hasPipe(line))) break;
      tableSize_ += line.size();
      if (tableSize_ >= largestTable) break;
      table_.emplace_back(line);
      return true;
    case Block::note:
      if (indentOf(line).columns < 2) break;
      writer_.notes().goOn(dropIndent(line, 2));
      return true;
  }
  endBlock(out);
  return false;
}

void MarkdownStream::endBlock(std::string& out) {
  const Block ended = std::exchange(block_, Block::none);
  if (ended == Block::indentedCode) out.append(std::exchange(blankLines_, 0), '\n');
  if (ended != Block::table) return;
  const auto lines = std::exchange(table_, {});
  tableSize_ = 0;
  // A header without a divider was no table and is written as an ordinary line. There is at least
  // one line, as beginBlock stores the header when it opens the block.
  lines.size() > 1 ? writeGrid(out, lines, writer_) : writeLine(out, lines[0]);
}

void MarkdownStream::beginBlock(std::string& out, std::string_view line) {
  if (const auto note = parseNote(line)) {
    writer_.notes().define(note->label, note->text);
    block_ = Block::note;
    return;
  }
  // quote_ is set only after plain quoted text, so this line goes on with that paragraph and gets
  // the same bars.
  if (quote_ && isPlainText(line)) {
    writeQuoted(out, text::trim(line, " \t"));
    out += '\n';
    return;
  }
  quote_.reset();
  // Open items survive an empty line, since their text may go on below it.
  if (text::isBlank(line)) {
    out += '\n';
    return;
  }
  // Items whose text begins farther right than this line are closed next; that loop stops at the
  // latest when none is left, as itemColumn() is then 0.
  const std::size_t indent = indentOf(line).columns;
  while (itemColumn() > indent) items_.pop_back();
  // What looks like code may be an item below another one.
  if (afterBlank_ && indent >= itemColumn() + 4 &&
      (!parseListItem(line) || text::trim(line).starts_with('+'))) {
    block_ = Block::indentedCode;
    // Four columns beyond the item's text: below "- a", whose text begins in column 2, code begins
    // in column 6.
    codeColumn_ = itemColumn() + 4;
    writeCode(out, dropIndent(line, codeColumn_));
  } else if (const auto fence = openingFence(line)) {
    block_ = Block::fence;
    // The line that opens the fence is itself not written.
    fence_ = *fence;
  } else if (hasPipe(line)) {
    block_ = Block::table;
    table_.emplace_back(line);
  } else {
    writeLine(out, line);
  }
}

}  // namespace tarv::terminal
