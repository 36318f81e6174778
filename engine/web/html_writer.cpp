/*
 * Writes Markdown into a stack of flows: the page at the bottom and one more for each open table
 * cell, with the top one being written. Most calls only note what is due, such as breaks, a
 * heading's sign, a mark or a link, and the next word settles it; so an empty heading, mark or
 * link leaves nothing behind. Code is gathered aside until its outermost block ends. A table is
 * held until it closes, then goes into the flow beneath as rows or as separate blocks. finish()
 * closes what is still open and takes the text out.
 */
#include "engine/web/html_writer.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::web {
namespace {

constexpr std::size_t deepest =
    16;  // lists, quotes, tables and marks within each other; more is an attack or a mistake

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

// The column of line numbers beside a program.
bool isLineNumbers(std::string_view cell) {
  // The backtick in front is needed: a cell "42" is data, while "```\n1\n2\n```" is a column of
  // line numbers.
  return cell.find_first_not_of("`0123456789 \n") == cell.npos && cell.starts_with('`');
}

}  // namespace

// Requests don't add up: the largest one stands until begin() settles it. Right behind an item's
// sign none is taken, so that "<li><p>a" stays on one line as "- a".
void HtmlWriter::need(int breaks) {
  Flow& to = flow();
  if (code_ > 0 || to.atItem == to.text.size()) return;
  to.breaks = std::max(to.breaks, breaks);
  to.space = false;
}

// The limit is checked before a piece is added, so the last one may reach beyond it.
void HtmlWriter::put(std::string_view piece) {
  if (written_ >= most) return;
  written_ += piece.size();
  flow().text += piece;
}

// What stands before a line: in a quote, a line that goes on in a numbered item gets ">    ". A
// new item of an inner list is indented by the outer lists only, as its own sign comes next.
std::string HtmlWriter::margin(const Flow& flow, bool item) {
  std::string out;
  for (int i = 0; i < flow.quotes; i++) out += "> ";
  for (const List& list : flow.lists) {
    // What goes on within a list's item stands below its text.
    const bool below = &list != &flow.lists.back() || (!item && list.begun);
    if (below) out += list.numbered ? "   " : "  ";
  }
  return out;
}

void HtmlWriter::begin(bool item) {
  Flow& to = flow();
  if (to.breaks == 0) return;
  const int breaks = std::exchange(to.breaks, 0);
  if (to.link && to.link->start != none) {  // a link is one line
    to.space = true;
    return;
  }
  // Marks don't reach over a break. They are closed here and opened again by the next word:
  // "**a**", then "**b**".
  closeMarks(0);
  while (!to.text.empty() && to.text.back() == ' ') to.text.pop_back();
  if (!to.text.empty()) {
    // Breaks that already stand there count: with two due behind "a\n", one is added.
    const int had = to.text.ends_with("\n\n") ? 2 : to.text.ends_with('\n') ? 1 : 0;
    to.text.append(static_cast<std::size_t>(std::max(0, breaks - had)), '\n');
  }
  put(margin(to, item));
}

// Order matters here: the break and margin come first, then the space, the heading's sign, the
// link's start and the marks. `word` is never empty, as text() passes at least one character.
void HtmlWriter::word(std::string_view word) {
  Flow& to = flow();
  bool spaced = std::exchange(to.space, false) && to.breaks == 0;
  begin();
  // begin() sets the space again when a break fell inside a link and became a blank.
  spaced |= std::exchange(to.space, false);
  if (spaced && !to.text.empty() && !isBlank(to.text.back())) to.text += ' ';
  if (const int level = std::exchange(to.heading, 0))
    to.text.append(static_cast<std::size_t>(level), '#') += ' ';
  // Noted before the marks are written, so that they fall within the brackets: "[**a**](x)".
  if (to.link && to.link->start == none) to.link->start = to.text.size();
  // Must be asked before marks are added, since their signs would then be the last characters.
  const bool follows = !spaced && !to.text.empty() && text::isLetterOrDigit(to.text.back());
  for (Mark& mark : to.marks) {
    if (mark.at != none) continue;
    mark.at = to.text.size();
    put(mark.sign);
  }
  // 10 to the power of 3 is not 103.
  if (std::exchange(to.raised, false) && follows && !to.link && text::isDigit(word[0])) to.text += '^';
  put(word);
}

void HtmlWriter::text(std::string_view text) {
  if (code_ > 0) {
    codeText_ += text;
    codeBegun_ |= !text::isBlank(text);
    return;
  }
  for (std::size_t at = 0; at < text.size();) {
    if (isBlank(text[at])) {
      // Only noted, not written, so that blanks at the end of one call and the start of the next
      // make one space.
      flow().space = true;
      at++;
      continue;
    }
    std::size_t end = at;
    while (end < text.size() && !isBlank(text[end])) end++;
    word(text.substr(at, end - at));
    at = end;
  }
}

// For lines that are already laid out. Each one behind the first gets the margin here; the first
// gets it from begin(), if a break was asked for with need().
void HtmlWriter::block(std::string_view lines) {
  begin();
  const std::string before = margin(flow(), false);
  for (bool first = true; !lines.empty(); first = false) {
    const std::string_view line = text::next(lines, '\n');
    if (!first) put("\n");
    // An empty line in a quote becomes ">", without a blank at its end.
    if (!first) put(line.empty() ? text::trim(before) : before);
    put(line);
  }
}

void HtmlWriter::lineBreak() {
  if (code_ > 0)
    codeText_ += '\n';
  else
    need(1);
}

void HtmlWriter::rule() {
  need(2);
  block("---");
  need(2);
}

void HtmlWriter::mark(std::string_view sign) {
  std::vector<Mark>& marks = flow().marks;
  // Nothing is marked within "`", where Markdown would show the signs as they are.
  if (code_ == 0 && marks.size() < deepest && std::ranges::find(marks, "`", &Mark::sign) == marks.end())
    marks.push_back({sign});
}

void HtmlWriter::endMark(std::string_view sign) {
  std::vector<Mark>& marks = flow().marks;
  const auto last = std::find_if(marks.rbegin(), marks.rend(), [&](const Mark& m) { return m.sign == sign; });
  if (code_ > 0 || last == marks.rend()) return;
  // Closes the marks opened behind it too, so that signs nest even if the elements overlap. Those
  // stay in the list and open again with the next word.
  if (last->at != none) closeMarks(last->at);
  marks.erase(std::next(last).base());
}

// Those that stand from there on; their text may go on behind.
void HtmlWriter::closeMarks(std::size_t from) {
  Flow& to = flow();
  // From the last to the first, so that "**`" is closed by "`**".
  for (std::size_t i = to.marks.size(); i-- > 0;) {
    Mark& mark = to.marks[i];
    if (mark.at == none || mark.at < from) continue;
    mark.at = none;
    put(mark.sign);
  }
}

void HtmlWriter::heading(int level) {
  need(2);
  flow().heading = level;
  // Makes endTable() write a table around it as blocks, since no row can hold a heading.
  flow().blocks = true;
}

void HtmlWriter::endHeading() {
  flow().heading = 0;
  need(2);
}

void HtmlWriter::link(std::string address) {
  // Links don't nest: a new one ends the one before.
  endLink();
  if (address.empty() || address.starts_with("javascript:") || code_ > 0) return;
  flow().link = Link{std::move(address)};
}

void HtmlWriter::endLink() {
  Flow& to = flow();
  const std::optional<Link> link = std::exchange(to.link, std::nullopt);
  if (!link || link->start == none) return;
  // Must come before the insertion, which moves everything behind the start by one and would make
  // those marks' positions wrong.
  closeMarks(link->start);
  to.text.insert(link->start, "[");
  to.text.append("](").append(link->address).append(")");
}

void HtmlWriter::code() {
  // Blocks may stand within each other; only the outermost starts afresh and only its end writes.
  if (code_++ > 0) return;
  codeText_.clear();
  codeLanguage_.clear();
  codeBegun_ = false;
}

void HtmlWriter::codeLanguage(std::string name) {
  if (code_ > 0 && !codeBegun_) codeLanguage_ = std::move(name);
}

void HtmlWriter::endCode() {
  if (code_ == 0 || --code_ > 0) return;
  std::string_view code = codeText_;
  // One line break right behind the start tag isn't part of the code, be it "\n" or "\r\n".
  if (code.starts_with('\r')) code.remove_prefix(1);
  if (code.starts_with('\n')) code.remove_prefix(1);
  while (!code.empty() && isBlank(code.back())) code.remove_suffix(1);
  if (code.empty()) return;
  // The fence is one longer than any run of backticks inside, and at least three: code with "```"
  // gets four.
  std::size_t run = 0, longest = 2;
  for (const char c : code) longest = std::max(longest, run = c == '`' ? run + 1 : 0);
  const std::string fence(longest + 1, '`');
  // Before need(), as a break within an open link would become a space.
  endLink();
  need(2);
  block(fence + codeLanguage_ + "\n" + std::string(code) + "\n" + fence);
  need(2);
  flow().blocks = true;
}

void HtmlWriter::quote() {
  need(2);
  // Breaks are due already, but the margin is read only when they are written, so the next word
  // gets this quote's sign.
  flow().quotes = std::min(flow().quotes + 1, static_cast<int>(deepest));
}

void HtmlWriter::endQuote() {
  flow().quotes = std::max(0, flow().quotes - 1);
  need(2);
}

void HtmlWriter::list(bool numbered, int first) {
  need(flow().lists.empty() ? 2 : 1);
  if (flow().lists.size() < deepest) flow().lists.push_back({.numbered = numbered, .next = first});
}

void HtmlWriter::item() {
  Flow& to = flow();
  endLink();
  // An item outside of a list gets a bulleted one.
  if (to.lists.empty()) to.lists.push_back({});
  need(1);
  List& list = to.lists.back();
  // Exactly one break between items: two left by a paragraph are cut down, and an empty item,
  // behind which need() does nothing, still ends its line.
  if (std::exchange(list.begun, true)) to.breaks = 1;
  begin(true);
  to.text += list.numbered ? std::to_string(list.next++) + ". " : "- ";
  to.atItem = to.text.size();
}

void HtmlWriter::endList() {
  Flow& to = flow();
  if (!to.lists.empty()) to.lists.pop_back();
  need(to.lists.empty() ? 2 : 1);
}

void HtmlWriter::table() {
  endLink();
  need(2);
  if (tables_.size() < deepest) tables_.emplace_back();
}

void HtmlWriter::row() {
  if (tables_.empty()) return need(1);
  endCell();
  tables_.back().rows.emplace_back();
  tables_.back().column = 0;
}

void HtmlWriter::cell(std::size_t columns, std::size_t rows) {
  if (tables_.empty()) return need(1);
  // End tags of cells may be left out, so the next cell ends the one before.
  endCell();
  Table& table = tables_.back();
  if (table.rows.empty()) table.rows.emplace_back();
  // Cells of the rows above may reach down.
  while (table.column < Table::mostColumns && table.takenTo[table.column] >= table.rows.size())
    ++table.column;
  table.cellOpen = true;
  table.cellColumns = columns;
  table.cellRows = rows;
  // A cell begins without the lists, marks and quotes around it.
  flows_.emplace_back();
}

void HtmlWriter::endCell() {
  if (tables_.empty() || !tables_.back().cellOpen) return;
  constexpr std::size_t longText = 400;
  endLink();
  closeMarks(0);
  Table& table = tables_.back();
  const Flow cell = std::move(flow());
  flows_.pop_back();
  table.cellOpen = false;
  table.blocks |= cell.blocks || (cell.text.size() > longText && cell.text.contains("\n\n"));
  table.rows.back().push_back({table.column, std::string(text::trim(cell.text))});
  // A cell in row 1 with a rowspan of 2 sets takenTo to 1 + 2 - 1 = 2. Row 2 then passes over its
  // column, and row 3 may use it again.
  const std::size_t end = table.column + table.cellColumns;
  for (; table.column < end; ++table.column) {
    if (table.column < Table::mostColumns)
      table.takenTo[table.column] = table.rows.size() + table.cellRows - 1;
  }
}

void HtmlWriter::endTable() {
  if (tables_.empty()) return;
  endCell();
  const Table table = std::move(tables_.back());
  tables_.pop_back();
  std::size_t width = 0, filled = 0;
  for (const auto& row : table.rows) {
    for (const Cell& cell : row) {
      if (!cell.text.empty()) width = std::max(width, cell.column + 1);
      // The text is about to be written into the flow beneath and would count twice. It also holds
      // characters that were never counted, hence the min().
      written_ -= std::min(written_, cell.text.size());
    }
    filled += row.empty() ? 0 : 1;
  }
  // Many pages are laid out in tables: only what reads like one becomes one.
  if (table.blocks || width < 2 || width > Table::mostColumns || filled < 2)
    writeCells(table);
  else
    writeRows(table, width);
  need(2);
}

void HtmlWriter::writeCells(const Table& table) {
  for (const auto& row : table.rows) {
    for (const auto& [column, text] : row) {
      if (text.empty() || (table.blocks && isLineNumbers(text))) continue;
      need(2);
      block(text);
      // Tells an outer cell that it now holds blocks, so that its table isn't written as rows
      // either.
      flow().blocks |= table.blocks;
    }
  }
}

void HtmlWriter::writeRows(const Table& table, std::size_t width) {
  std::string lines;
  for (const auto& row : table.rows) {
    if (row.empty() || lines.size() > most) continue;
    const bool first = lines.empty();
    lines += first ? "|" : "\n|";
    auto cell = row.begin();
    for (std::size_t i = 0; i < width; i++) {
      lines += ' ';
      // Cells stand in rising order of column. With cells at 0 and 2 and a width of 3 the row is
      // "| a |  | c |".
      const bool here = cell != row.end() && cell->column == i;
      for (const char c : here ? std::string_view((cell++)->text) : std::string_view()) {
        if (c == '|') lines += '\\';
        if (c != '\n')
          lines += c;
        else if (!lines.ends_with(' '))
          lines += ' ';
      }
      lines += " |";
    }
    // Markdown wants this line below the first row, which thereby becomes the heading of the
    // table.
    if (!first) continue;
    lines += "\n|";
    for (std::size_t i = 0; i < width; i++) lines += " --- |";
  }
  need(2);
  block(lines);
  flow().blocks = true;
}

std::string HtmlWriter::finish() {
  // However many code blocks are open, one endCode() now ends them. It comes first, as the code
  // may belong to an open cell; once the tables are closed, flow() is the page.
  code_ = std::min(code_, 1);
  endCode();
  while (!tables_.empty()) endTable();
  endLink();
  closeMarks(0);
  std::string page = std::move(flow().text);
  while (!page.empty() && isBlank(page.back())) page.pop_back();
  if (!page.empty()) page += '\n';
  return page;
}

}  // namespace tarv::web
