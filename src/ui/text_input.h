// An editable text: a line, or several. Views create one as an entity, draw it and subscribe to its events.
#pragma once

#include "src/ui/task.h"
#include "src/ui/text_rows.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace text_input {
inline constexpr Action Backspace{"text_input::Backspace"}, Delete{"text_input::Delete"},
    DeleteWordLeft{"text_input::DeleteWordLeft"}, DeleteWordRight{"text_input::DeleteWordRight"},
    DeleteToStart{"text_input::DeleteToStart"}, Left{"text_input::Left"}, Right{"text_input::Right"},
    Up{"text_input::Up"}, Down{"text_input::Down"}, WordLeft{"text_input::WordLeft"},
    WordRight{"text_input::WordRight"}, Home{"text_input::Home"}, End{"text_input::End"},
    TextStart{"text_input::TextStart"}, TextEnd{"text_input::TextEnd"}, SelectLeft{"text_input::SelectLeft"},
    SelectRight{"text_input::SelectRight"}, SelectUp{"text_input::SelectUp"},
    SelectDown{"text_input::SelectDown"}, SelectWordLeft{"text_input::SelectWordLeft"},
    SelectWordRight{"text_input::SelectWordRight"}, SelectHome{"text_input::SelectHome"},
    SelectEnd{"text_input::SelectEnd"}, SelectTextStart{"text_input::SelectTextStart"},
    SelectTextEnd{"text_input::SelectTextEnd"}, SelectAll{"text_input::SelectAll"},
    InsertBreak{"text_input::InsertBreak"}, Submit{"text_input::Submit"}, Copy{"text_input::Copy"},
    Cut{"text_input::Cut"}, Paste{"text_input::Paste"}, Undo{"text_input::Undo"}, Redo{"text_input::Redo"},
    ShowCharacterPalette{"text_input::ShowCharacterPalette"};
}  // namespace text_input

struct TextInputEvent {
  enum Kind : std::uint8_t { changed, submit, image_pasted };
  Kind kind = changed;
  std::string text;  // submitted, without white space around it; or the pasted image's path
};

class TextInput {
 public:
  struct Options {
    bool multiline = false;
    bool masked = false;  // shows asterisks; can't be copied
    bool translate_placeholder = true;
    bool enter_breaks_lines = false;  // else it submits
    std::size_t most_rows = 7;        // of several lines; more scroll
  };
  using Cx = Context<TextInput>;
  static Entity<TextInput> create(App& app, std::string placeholder, Options options);
  static Entity<TextInput> create(App& app, std::string placeholder) {
    return create(app, std::move(placeholder), Options());
  }

  const std::string& content() const { return content_; }
  const std::string& placeholder() const { return placeholder_; }
  const FocusHandle& focus_handle() const { return focus_; }
  Range selection() const { return selection_; }  // bytes
  std::size_t cursor() const { return reversed_ ? selection_.start : selection_.end; }
  std::optional<Range> marked() const { return marked_; }
  void set_text(std::string text, const Cx& cx);
  // Replaces `target`, or the composition, or the selection.
  void replace(std::optional<Range> target, std::string_view text, const Cx& cx);
  // An offset beyond the text or within a character counts as the nearest place before.
  void move_to(std::size_t offset, const Cx& cx);
  void select_to(std::size_t offset, const Cx& cx);

  // Also for presses on the field around the input: the nearest letter counts.
  void press(const MouseEvent& event, Window& window, const Cx& cx);

  Element render(Window& window, Cx& cx);

 private:
  friend class TextInputContent;
  friend class InputBridge;
  struct Edit {
    std::size_t start;
    std::string removed, inserted;
    Range selection;  // before
    std::uint64_t group;
  };
  enum class Edge : std::uint8_t { character, word, row, text };

  explicit TextInput(std::string placeholder, Options options);
  std::string display_text() const;
  std::size_t caret_at(std::size_t offset) const;
  std::size_t boundary(std::size_t offset, int direction, Boundary kind, App& app) const;
  std::size_t target(Edge edge, int direction, App& app) const;
  void move(Edge edge, int direction, bool selecting, const Cx& cx);
  void move_rows(int rows, bool selecting, const Cx& cx);
  void erase(Edge edge, int direction, const Cx& cx);
  void edit(Range target, std::string_view text);
  void remember(Range target, std::string_view text);
  void splice(std::size_t start, std::size_t removed, std::string_view text);
  void undo(bool again, const Cx& cx);
  void copy(bool cut, const Cx& cx);
  void paste(const Cx& cx);
  void save_image(const ClipboardImage& image, const Cx& cx);
  static void hear_actions(Element& box, const Cx& cx);
  void wheel(WheelEvent& event, Window& window);
  void drag(Point to, const Cx& cx);
  bool follow_drag(const Cx& cx);
  void changed(const Cx& cx) const;

  // Shown text: rows, and where the pointer meets them.
  void lay_out_rows(float width, const Font& font, TextSystem& system);
  float indent(std::size_t row) const;
  std::size_t index_for_point(Point point, int beyond = 0) const;
  std::optional<Rect> bounds_for(Range range) const;

  std::string content_, placeholder_;
  Options options_;
  Range selection_;
  bool reversed_ = false;
  std::optional<Range> marked_;
  FocusHandle focus_ = FocusHandle::create();
  bool selecting_ = false;  // with the pointer, which is here:
  Point dragged_to_;
  Task<> drag_;
  std::optional<float> column_;  // the x that moving up and down keeps to

  std::vector<Edit> undo_, redo_;
  std::uint64_t group_ = 0;
  bool joins_ = false;  // the next letter belongs to the latest edit

  TextRows rows_;                                 // of the displayed text
  std::size_t first_row_ = 0, first_offset_ = 0;  // of what shows
  Rect bounds_;
  float scroll_x_ = 0;
  std::size_t shown_cursor_ = 0;  // the caret that the rows were scrolled to
};

}  // namespace tarv::ui
