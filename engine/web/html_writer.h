// Puts a page's text together as Markdown while its elements come and go. Elements may overlap or stay open.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::web {

class HtmlWriter {
 public:
  void text(std::string_view text);  // runs of blanks count as one, but in code
  void paragraph() { need(2); }
  void lineBreak();
  void rule();
  void mark(std::string_view sign);  // "`" and "**", at the start and at the end
  void heading(int level);
  void endHeading() { need(2); }
  void link(std::string address);
  void endLink();
  void code();
  void endCode();
  void quote();
  void endQuote();
  void list(bool numbered);
  void item();
  void endList();
  void table();
  void row();
  void cell();
  void endCell();
  void endTable();
  std::string finish();

 private:
  struct List {
    bool numbered = false;
    int items = 0;
  };
  struct Table {
    std::vector<std::vector<std::string>> rows;
    std::optional<std::string> cell;  // being written
  };
  struct Link {
    std::string address;
    std::size_t start;  // of its text
  };

  std::string& out();  // the page, or the table cell that is open
  void need(int breaks);
  void begin(bool item = false);  // the breaks that are due, and what stands before each line
  std::string indent() const;
  void add(std::string_view plain);

  std::string page_;
  std::vector<Table> tables_;
  std::vector<List> lists_;
  std::optional<Link> link_;
  int quotes_ = 0;
  int code_ = 0;
  int breaks_ = 0;
  std::size_t atItem_ = 0;  // behind the sign of a list's item: what begins there stands on its line
  bool space_ = false;      // one is due before the next word
};

}  // namespace tarv::web
