// The rows of a text field. Only what stands near the caret or shows is laid out, also after an edit.
#pragma once

#include "src/ui/text_system.h"

namespace tarv::ui {

class TextRows {
 public:
  struct Row {
    std::size_t start, length;  // in the text; a line break belongs to no row
    Line line;                  // null: not laid out yet, and counted as one row
    float x = 0;                // a very long text in one line stands in pieces side by side
    std::size_t end() const { return start + length; }
  };

  // At `start`, `removed` bytes gave way to `inserted` new ones.
  void edited(std::size_t start, std::size_t removed, std::size_t inserted);
  // Lays out the rows around an offset: at most `width` wide or, without it, the text's first line in one
  // row.
  void lay_out(std::string_view text, std::optional<float> width, const Font& font, TextSystem& system,
               std::size_t around);

  bool is_current() const { return !stale_ && !rows_.empty(); }
  std::size_t size() const { return rows_.size(); }
  const Row& operator[](std::size_t index) const { return rows_[index]; }
  std::size_t at(std::size_t offset) const;  // the last row that starts there or before
  bool is_rtl(std::size_t row) const { return rows_[row].line && rows_[row].line->is_rtl; }
  float width(std::size_t row) const;  // of the whole text when it stands in one line
  // The caret's place from the left of its row, or of the one line.
  float x_for(std::size_t offset) const;
  std::size_t closest(std::size_t row, float x) const;

 private:
  struct Stale {
    std::size_t start, end;  // of what has changed, in the text as it is now
    std::size_t grown;       // how much longer the text became; wraps around when it shrank
  };
  bool begins_line(std::size_t row) const { return row == 0 || rows_[row - 1].end() < rows_[row].start; }
  void forget(const Stale& stale, std::string_view text);
  void shape(std::size_t row, std::size_t near, bool flows, std::string_view text, TextSystem& system);
  void replace(std::size_t first, std::size_t last, std::vector<Row> fresh);
  void place_pieces();
  float piece_width(const Row& row) const;

  std::vector<Row> rows_;
  std::optional<Stale> stale_;
  std::optional<float> width_;
  Font font_;
};

}  // namespace tarv::ui
