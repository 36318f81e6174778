// Puts a page's text together as Markdown while its elements come and go. Elements may overlap or stay open.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::web {

class HtmlWriter {
 public:
  static constexpr std::size_t most = 10 << 20;  // bytes; what would come behind is left out

  void text(std::string_view text);       // runs of blanks count as one, but in code
  void raise() { flow().raised = true; }  // what comes next stands above the line
  void paragraph() { need(2); }
  void lineBreak();
  void rule();
  void mark(std::string_view sign);  // "`" and "**"
  void endMark(std::string_view sign);
  void heading(int level);
  void endHeading();
  void link(std::string address);
  void endLink();
  void code();
  void codeLanguage(std::string name);
  void endCode();
  void quote();
  void endQuote();
  void list(bool numbered, int first);
  void item();
  void endList();
  void table();
  void row();
  void cell(std::size_t columns, std::size_t rows);  // that it spans
  void endCell();
  void endTable();
  std::string finish();

 private:
  static constexpr std::size_t none = std::string::npos;

  struct List {
    bool numbered = false;
    int next = 1;
    bool begun = false;
  };
  struct Mark {
    std::string_view sign;
    std::size_t at = none;  // where it stands; none until there is text for it
  };
  struct Link {
    std::string address;
    std::size_t start = none;  // of its text
  };
  // The page, or a cell of a table: what is written, and what is due before the next word.
  struct Flow {
    std::string text;
    std::vector<List> lists;
    std::vector<Mark> marks;
    std::optional<Link> link;
    int quotes = 0;
    int breaks = 0;
    int heading = 0;
    std::size_t atItem = none;  // behind the sign of a list's item: what begins there stands on its line
    bool space = false;
    bool raised = false;
    bool blocks = false;  // holds what a cell of a Markdown table can't
  };
  struct Cell {
    std::size_t column = 0;
    std::string text;
  };
  struct Table {
    static constexpr std::size_t mostColumns = 100;  // wider ones are no tables to read
    std::vector<std::vector<Cell>> rows;
    std::array<std::size_t, mostColumns> takenTo{};  // by column: the last row that a cell reaches into
    std::size_t column = 0;                          // where the next cell may stand
    bool cellOpen = false;
    std::size_t cellColumns = 1, cellRows = 1;
    bool blocks = false;
  };

  Flow& flow() { return flows_.back(); }
  void need(int breaks);
  void put(std::string_view piece);
  void begin(bool item = false);  // the breaks that are due, and what stands before each line
  void word(std::string_view word);
  void block(std::string_view lines);
  void closeMarks(std::size_t from);
  void writeCells(const Table& table);
  void writeRows(const Table& table, std::size_t width);
  static std::string margin(const Flow& flow, bool item);

  std::vector<Flow> flows_ = std::vector<Flow>(1);  // the page, then the cells that are open
  std::vector<Table> tables_;
  std::size_t written_ = 0;  // bytes that flows and open tables hold
  int code_ = 0;
  std::string codeText_;
  std::string codeLanguage_;
  bool codeBegun_ = false;  // has more than blanks
};

}  // namespace tarv::web
