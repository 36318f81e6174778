/*
 * Reads Markdown into a tree of blocks with md4c, which reports starts, ends and pieces of text
 * through callbacks. Reader answers them with a stack: push opens a block, pop hands it to the one
 * around it, and the document lies at the bottom. Words gather in line_ with the style in force
 * until something ends the line; then take_line marks notes, links addresses, and the spans become
 * a paragraph, heading or cell. parse runs prepare first and gives its notes and text to the
 * Reader.
 */
#include <md4c.h>

#include "src/views/markdown/document.h"
#include "src/views/markdown/links.h"
#include "src/views/markdown/math.h"
#include "src/views/markdown/prepare.h"
#include "src/views/markdown/words.h"

namespace tarv::markdown {

namespace {

using Kind = Block::Kind;

constexpr std::size_t deepest = 32;  // of quotes and lists in each other

std::string text_of(const MD_ATTRIBUTE& attribute) {
  std::string out;
  // The offsets end with one equal to the size, which stops the loop and closes the last part. An
  // absent attribute has no text and gives an empty string.
  for (std::size_t i = 0; attribute.text && attribute.substr_offsets[i] < attribute.size; i++) {
    const std::string_view part(attribute.text + attribute.substr_offsets[i],
                                attribute.substr_offsets[i + 1] - attribute.substr_offsets[i]);
    out += attribute.substr_types[i] == MD_TEXT_ENTITY ? decode_entity(part) : std::string(part);
  }
  return out;
}

class Reader {
 public:
  Reader(Notes notes, LineBreaks breaks) : notes_(std::move(notes)), breaks_(breaks) {}

  std::vector<Block> read(std::string_view text) {
    blocks_.emplace_back();
    MD_PARSER parser{};
    parser.flags =
        MD_FLAG_NOHTML | MD_FLAG_TABLES | MD_FLAG_STRIKETHROUGH | MD_FLAG_TASKLISTS | MD_FLAG_LATEXMATHSPANS;
    // md4c is a C library: these lambdas capture nothing and get the Reader back through the last
    // pointer. Returning 0 lets the parser go on.
    parser.enter_block = [](MD_BLOCKTYPE type, void* detail, void* self) {
      static_cast<Reader*>(self)->enter(type, detail);
      return 0;
    };
    parser.leave_block = [](MD_BLOCKTYPE type, void*, void* self) {
      static_cast<Reader*>(self)->leave(type);
      return 0;
    };
    parser.enter_span = [](MD_SPANTYPE type, void* detail, void* self) {
      static_cast<Reader*>(self)->enter_span(type, detail);
      return 0;
    };
    parser.leave_span = [](MD_SPANTYPE type, void*, void* self) {
      static_cast<Reader*>(self)->leave_span(type);
      return 0;
    };
    parser.text = [](MD_TEXTTYPE type, const char* text, MD_SIZE size, void* self) {
      static_cast<Reader*>(self)->add_text(type, {text, size});
      return 0;
    };
    md_parse(text.data(), static_cast<MD_SIZE>(text.size()), &parser, this);
    end_line(Kind::paragraph);
    return std::move(blocks_.front().children);
  }

 private:
  Block& open() { return blocks_.back(); }

  // Waiting words go to the surrounding block first, so they stay ahead of the new one. blocks_
  // may move its elements as it grows, so a reference from open() must not be used after a push.
  void push(Kind kind, std::string text = {}) {
    end_line(Kind::paragraph);
    blocks_.emplace_back();
    open().kind = kind;
    open().text = std::move(text);
  }
  void pop() {
    Block done = std::move(open());
    blocks_.pop_back();
    // Whoever draws goes down into each level: a thousand ">" would exhaust the stack.
    const bool is_container = done.kind == Kind::quote || done.kind == Kind::list || done.kind == Kind::item;
    // After the pop, the size counts the document and the blocks still open. The 32nd nested quote
    // leaves 32 and is kept; the 33rd leaves 33, and its children move up in its place.
    if (is_container && blocks_.size() > deepest) {
      std::ranges::move(done.children, std::back_inserter(open().children));
    } else {
      open().children.push_back(std::move(done));
    }
  }

  // The words since the last block become one.
  void end_line(Kind kind, int level = 0) {
    std::vector<Span> spans = take_line();
    if (spans.empty()) return;
    Block block;
    block.kind = kind;
    block.level = level;
    block.spans = std::move(spans);
    open().children.push_back(std::move(block));
  }
  std::vector<Span> take_line() {
    std::vector<Span> out;
    for (Span& span : std::exchange(line_, {})) {
      if (!span.code) break_lines(span.text);
      for (Span& part : with_raised(std::move(span), notes_)) append_linked(out, std::move(part));
    }
    return out;
  }

  void enter(MD_BLOCKTYPE type, void* detail) {
    switch (type) {
      case MD_BLOCK_QUOTE:
        return push(Kind::quote);
      case MD_BLOCK_UL:
        // The text of a list is the marker for its items. An empty text means an ordered list,
        // whose level holds the next number.
        return push(Kind::list, "•");
      case MD_BLOCK_OL:
        push(Kind::list);
        open().level = static_cast<int>(static_cast<MD_BLOCK_OL_DETAIL*>(detail)->start);
        return;
      case MD_BLOCK_LI:
        return enter_item(*static_cast<MD_BLOCK_LI_DETAIL*>(detail));
      case MD_BLOCK_HR:
        push(Kind::rule);
        return pop();
      case MD_BLOCK_H:
        end_line(Kind::paragraph);
        // No block is opened for a heading; leave finds its level here and its words in line_.
        heading_ = static_cast<int>(static_cast<MD_BLOCK_H_DETAIL*>(detail)->level);
        return;
      case MD_BLOCK_CODE:
        push(Kind::code);
        open().language = text_of(static_cast<MD_BLOCK_CODE_DETAIL*>(detail)->lang);
        return;
      case MD_BLOCK_TABLE:
        return push(Kind::table);
      case MD_BLOCK_THEAD:
        in_head_ = true;
        return;
      case MD_BLOCK_TR:
        push(Kind::row);
        open().level = in_head_;
        return;
      case MD_BLOCK_TH:
      case MD_BLOCK_TD:
        return push(Kind::cell);
      default:
        return end_line(Kind::paragraph);
    }
  }
  void enter_item(const MD_BLOCK_LI_DETAIL& item) {
    end_line(Kind::paragraph);
    // A copy, as push may move the list. An ordered list that starts at 7 gives "7." and is left
    // at 8.
    std::string marker = open().text;
    if (marker.empty()) marker = std::to_string(open().level++) + ".";
    push(Kind::item, std::move(marker));
    if (item.is_task) add({.text = item.task_mark == ' ' ? "☐ " : "☑ "});
  }

  void leave(MD_BLOCKTYPE type) {
    switch (type) {
      case MD_BLOCK_H:
        return end_line(Kind::heading, std::exchange(heading_, 0));
      case MD_BLOCK_THEAD:
        in_head_ = false;
        return;
      case MD_BLOCK_TH:
      case MD_BLOCK_TD:
        // A cell holds its spans itself, without a paragraph. They are taken before pop, which
        // does not look at line_.
        open().spans = take_line();
        return pop();
      case MD_BLOCK_CODE:
        while (open().text.ends_with('\n')) open().text.pop_back();
        return pop();
      case MD_BLOCK_QUOTE:
        end_line(Kind::paragraph);
        // The line had to end first: the tag is sought in the quote's first child.
        find_callout(open());
        return pop();
      case MD_BLOCK_P:
        // Must come before end_line, which empties line_.
        find_footnote();
        return end_line(Kind::paragraph);
      case MD_BLOCK_UL:
      case MD_BLOCK_OL:
      case MD_BLOCK_LI:
      case MD_BLOCK_TABLE:
      case MD_BLOCK_TR:
        end_line(Kind::paragraph);
        return pop();
      default:
        return;
    }
  }

  // "> [!NOTE]" begins a callout.
  static void find_callout(Block& quote) {
    if (quote.children.empty() || quote.children.front().spans.empty()) return;
    std::string& text = quote.children.front().spans.front().text;
    for (const std::string_view kind : {"note", "tip", "important", "warning", "caution"}) {
      const std::string tag = "[!" + std::string(kind) + "]";
      const auto same = [](char a, char b) { return std::tolower(static_cast<unsigned char>(a)) == b; };
      if (text.size() < tag.size() ||
          !std::equal(tag.begin(), tag.end(), text.begin(), [&](char a, char b) { return same(b, a); }))
        continue;
      // With nothing behind the tag the search gives npos and the whole text goes. The empty span
      // is then removed, and so is a paragraph left without spans.
      text.erase(0, text.find_first_not_of(' ', tag.size()));
      if (text.empty()) quote.children.front().spans.erase(quote.children.front().spans.begin());
      if (quote.children.front().spans.empty()) quote.children.erase(quote.children.begin());
      quote.kind = Kind::callout;
      quote.text = kind;
      return;
    }
  }

  // "[^1]: text" at the start of a paragraph.
  void find_footnote() {
    if (line_.empty() || !line_.front().text.starts_with("[^")) return;
    std::string& text = line_.front().text;
    const std::size_t end = text.find("]:");
    // In "[^1]: word" the "]:" stands at 3 and the label is "1". At 2 the label would be empty.
    if (end == std::string::npos || end < 3) return;
    const std::string label = text.substr(2, end - 2);
    text.erase(0, std::min(text.size(), text.find_first_not_of(' ', end + 2)));
    // Taken out before the push, which would otherwise end the line as a paragraph outside the
    // note.
    std::vector<Span> note = std::exchange(line_, {});
    push(Kind::footnote, label);
    line_ = std::move(note);
    end_line(Kind::paragraph);
    pop();
  }

  void enter_span(MD_SPANTYPE type, void* detail) {
    // Saved for every kind of span, as leave_span restores one each time.
    styles_.push_back(style_);
    switch (type) {
      case MD_SPAN_EM:
        style_.italic = true;
        return;
      case MD_SPAN_STRONG:
        style_.bold = true;
        return;
      case MD_SPAN_DEL:
        style_.strike = true;
        return;
      case MD_SPAN_CODE:
        style_.code = true;
        return;
      case MD_SPAN_A:
        style_.link = text_of(static_cast<MD_SPAN_A_DETAIL*>(detail)->href);
        return;
      case MD_SPAN_IMG:
        // An image can stand in the alternative text of another; only the outermost sets the
        // address and becomes a block.
        if (images_++ == 0) {
          image_ = text_of(static_cast<MD_SPAN_IMG_DETAIL*>(detail)->src);
          alt_.clear();
        }
        return;
      case MD_SPAN_LATEXMATH:
      case MD_SPAN_LATEXMATH_DISPLAY:
        formula_.clear();
        return;
      default:
        return;
    }
  }
  void leave_span(MD_SPANTYPE type) {
    style_ = std::move(styles_.back());
    styles_.pop_back();
    if (type == MD_SPAN_IMG && --images_ == 0) {
      // A table draws only the spans of a cell, so a picture in it is reduced to its words.
      if (open().kind == Kind::cell) return add({.text = alt_});
      Span alt;
      alt.text = alt_.empty() ? image_ : alt_;
      // Ends the paragraph: words before and after a picture become blocks of their own.
      push(Kind::image, image_);
      open().spans.push_back(std::move(alt));
      return pop();
    }
    if (type == MD_SPAN_LATEXMATH) add_formula();
    if (type == MD_SPAN_LATEXMATH_DISPLAY) {
      push(Kind::math, math_to_text(formula_));
      pop();
    }
  }
  void add_formula() {
    Span span = styled(math_to_text(formula_));
    span.italic = true;
    add(std::move(span));
  }

  void add_text(MD_TEXTTYPE type, std::string_view text) {
    std::string words(text);
    if (type == MD_TEXT_NULLCHAR) words = "\uFFFD";
    if (type == MD_TEXT_BR) words = "\n";
    if (type == MD_TEXT_SOFTBR) words = breaks_ == LineBreaks::kept ? "\n" : " ";
    if (type == MD_TEXT_ENTITY) words = decode_entity(text);
    if (type == MD_TEXT_LATEXMATH) {
      formula_ += words;
    } else if (open().kind == Kind::code) {
      // Code blocks bypass line_, so their text is neither styled nor searched for addresses.
      open().text += words;
    } else if (images_ > 0) {
      alt_ += words;
    } else {
      add(styled(std::move(words)));
    }
  }
  Span styled(std::string text) const {
    Span out = style_;
    out.text = std::move(text);
    return out;
  }
  // The parser splits a text at every sign that might have meant something.
  void add(Span span) {
    // Neighbours of equal look are joined again, so that addresses, "[^1]:" and "[!NOTE]" can be
    // found in one piece.
    if (!line_.empty() && line_.back().looks_like(span)) {
      line_.back().text += span.text;
    } else if (!span.text.empty()) {
      line_.push_back(std::move(span));
    }
  }

  const Notes notes_;
  const LineBreaks breaks_;
  std::vector<Block> blocks_;  // the open ones, the document first
  std::vector<Span> line_;
  std::vector<Span> styles_;
  Span style_;
  int heading_ = 0, images_ = 0;
  bool in_head_ = false;
  std::string image_, alt_, formula_;
};

}  // namespace

std::vector<Block> parse(std::string_view text, LineBreaks breaks) {
  Source source = prepare(text);
  // The notes are moved out, while the text is only viewed and lives in source until read returns.
  return Reader(std::move(source.notes), breaks).read(source.text);
}

}  // namespace tarv::markdown
