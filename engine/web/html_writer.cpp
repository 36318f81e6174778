#include "engine/web/html_writer.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::web {
namespace {

constexpr std::string_view fence = "```";

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

}  // namespace

std::string& HtmlWriter::out() {
  for (std::size_t i = tables_.size(); i-- > 0;) {
    if (tables_[i].cell) return *tables_[i].cell;
  }
  return page_;
}

void HtmlWriter::need(int breaks) {
  if (code_ > 0 || (atItem_ == out().size() && &out() == &page_)) return;
  breaks_ = std::max(breaks_, breaks);
  space_ = false;
}

std::string HtmlWriter::indent() const {
  std::string out;
  for (int i = 0; i < quotes_; i++) out += "> ";
  for (std::size_t i = 1; i < lists_.size(); i++) out += lists_[i - 1].numbered ? "   " : "  ";
  return out;
}

void HtmlWriter::begin(bool item) {
  std::string& to = out();
  // A cell is one line.
  if (&to != &page_) {
    if (breaks_ > 0 && !to.empty()) to += ' ';
    breaks_ = 0;
    return;
  }
  if (breaks_ == 0) return;
  while (!to.empty() && to.back() == ' ') to.pop_back();
  if (!to.empty()) {
    const std::size_t had = to.ends_with("\n\n") ? 2 : to.ends_with('\n') ? 1 : 0;
    for (std::size_t i = had; i < static_cast<std::size_t>(breaks_); i++) to += '\n';
  }
  breaks_ = 0;
  to += indent();
  // What goes on within a list's item stands below its text.
  if (!item && !lists_.empty() && lists_.back().items > 0) to += lists_.back().numbered ? "   " : "  ";
}

void HtmlWriter::add(std::string_view plain) {
  begin();
  out() += plain;
}

void HtmlWriter::text(std::string_view text) {
  if (code_ > 0) {
    out() += text;
    return;
  }
  std::size_t at = 0;
  while (at < text.size()) {
    if (isBlank(text[at])) {
      space_ = true;
      at++;
      continue;
    }
    std::size_t end = at;
    while (end < text.size() && !isBlank(text[end])) end++;
    const bool spaced = space_ && breaks_ == 0;
    space_ = false;
    begin();
    std::string& to = out();
    if (spaced && !to.empty() && !isBlank(to.back())) to += ' ';
    to += text.substr(at, end - at);
    at = end;
  }
}

void HtmlWriter::lineBreak() {
  if (code_ > 0) {
    out() += '\n';
  } else {
    need(1);
  }
}

void HtmlWriter::rule() {
  need(2);
  add("---");
  need(2);
}

void HtmlWriter::mark(std::string_view sign) {
  if (code_ > 0) return;
  const bool spaced = space_ && breaks_ == 0;
  // The blank before a closing mark belongs behind it; which one this is, the text so far tells.
  std::size_t count = 0;
  std::string& to = out();
  const std::size_t line = to.rfind('\n') == to.npos ? 0 : to.rfind('\n') + 1;
  for (std::size_t at = line; (at = to.find(sign, at)) != to.npos; at += sign.size()) count++;
  if (count % 2 == 1 && breaks_ == 0) {
    if (to.ends_with(sign)) {
      to.resize(to.size() - sign.size());  // nothing stood between
    } else {
      to += sign;
    }
    return;
  }
  begin();
  std::string& now = out();
  if (spaced && !now.empty() && !isBlank(now.back())) now += ' ';
  now += sign;
  space_ = false;
}

void HtmlWriter::heading(int level) {
  need(2);
  add(std::string(static_cast<std::size_t>(level), '#') + " ");
}

void HtmlWriter::link(std::string address) {
  endLink();
  if (address.empty() || address.starts_with("javascript:") || code_ > 0) return;
  if (space_ && breaks_ == 0 && !out().empty() && !isBlank(out().back())) out() += ' ';
  space_ = false;
  begin();
  link_ = Link{std::move(address), out().size()};
}

void HtmlWriter::endLink() {
  if (!link_) return;
  const Link link = *std::exchange(link_, std::nullopt);
  std::string& to = out();
  if (link.start > to.size()) return;  // its text went into another place
  const std::string label(text::trim(std::string_view(to).substr(link.start)));
  if (label.empty()) return;
  to.resize(link.start);
  // A heading or a paragraph within a link would break it.
  std::string line;
  for (const char c : label) line += c == '\n' ? ' ' : c;
  to += "[" + line + "](" + link.address + ")";
}

void HtmlWriter::code() {
  if (code_++ > 0) return;
  breaks_ = std::max(breaks_, 2);
  begin();
  out() += std::string(fence) + "\n";
}

void HtmlWriter::endCode() {
  if (code_ == 0 || --code_ > 0) return;
  std::string& to = out();
  while (!to.empty() && isBlank(to.back())) to.pop_back();
  to += "\n" + std::string(fence);
  need(2);
}

void HtmlWriter::quote() {
  need(2);
  quotes_++;
}

void HtmlWriter::endQuote() {
  quotes_ = std::max(0, quotes_ - 1);
  need(2);
}

void HtmlWriter::list(bool numbered) {
  need(lists_.empty() ? 2 : 1);
  lists_.push_back({.numbered = numbered});
}

void HtmlWriter::item() {
  if (lists_.empty()) lists_.push_back({});
  need(1);
  List& list = lists_.back();
  if (list.items > 0) breaks_ = 1;
  list.items++;
  begin(true);
  out() += list.numbered ? std::to_string(list.items) + ". " : "- ";
  atItem_ = out().size();
}

void HtmlWriter::endList() {
  if (!lists_.empty()) lists_.pop_back();
  need(lists_.empty() ? 2 : 1);
}

void HtmlWriter::table() {
  if (tables_.empty()) need(2);
  tables_.emplace_back();
}

void HtmlWriter::row() {
  if (tables_.empty()) return need(1);
  endCell();
  tables_.back().rows.emplace_back();
}

void HtmlWriter::cell() {
  if (tables_.empty()) return need(1);
  endCell();
  if (tables_.back().rows.empty()) tables_.back().rows.emplace_back();
  tables_.back().cell = "";
  breaks_ = 0;
  space_ = false;
}

void HtmlWriter::endCell() {
  if (tables_.empty() || !tables_.back().cell) return;
  endLink();
  tables_.back().rows.back().push_back(*std::exchange(tables_.back().cell, std::nullopt));
  breaks_ = 0;
}

void HtmlWriter::endTable() {
  if (tables_.empty()) return;
  endCell();
  const Table table = std::move(tables_.back());
  tables_.pop_back();
  std::size_t width = 0, filled = 0;
  for (const auto& row : table.rows) {
    width = std::max(width, row.size());
    filled += row.empty() ? 0 : 1;
  }
  // Many pages are laid out in tables: only what reads like one becomes one.
  if (width < 2 || filled < 2 || &out() != &page_) {
    for (const auto& row : table.rows) {
      for (const std::string& cell : row) {
        need(&out() == &page_ ? 2 : 1);
        if (!text::trim(cell).empty()) add(text::trim(cell));
      }
    }
    return need(2);
  }
  need(2);
  bool first = true;
  for (const auto& row : table.rows) {
    if (row.empty()) continue;
    std::string line = "|", rule = "|";
    for (std::size_t i = 0; i < width; i++) {
      std::string cell(i < row.size() ? text::trim(row[i]) : std::string_view());
      for (std::size_t at = 0; (at = cell.find('|', at)) != cell.npos; at += 2) cell.insert(at, "\\");
      line += " " + cell + " |";
      rule += " --- |";
    }
    add(line);
    need(1);
    if (std::exchange(first, false)) {
      add(rule);
      need(1);
    }
  }
  need(2);
}

std::string HtmlWriter::finish() {
  while (!tables_.empty()) endTable();
  endLink();
  if (code_ > 0) {
    code_ = 1;
    endCode();
  }
  while (!page_.empty() && isBlank(page_.back())) page_.pop_back();
  if (!page_.empty()) page_ += '\n';
  return std::move(page_);
}

}  // namespace tarv::web
