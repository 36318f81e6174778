
/*
 * Turns the text of one config file into a flat list of entries, and reads git's booleans. Parser
 * goes through the text once with one position, `at_`, which its methods share: run() picks the
 * next step by the character there, header() sets the section, and each key copies that section
 * until the next header. The first mistake ends the parse with an error, and the entries found so
 * far are dropped.
 */
#include "engine/base/git/git_config.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {
    if (text_.starts_with("\xef\xbb\xbf")) at_ = 3;
  }

  Result<std::vector<GitConfigEntry>> run() {
    std::vector<GitConfigEntry> entries;
    while (at_ < text_.size()) {
      const char c = text_[at_];
      if (c == ' ' || c == '\t' || c == '\r' || c == '\n') {
        ++at_;
      } else if (c == '#' || c == ';') {
        at_ = std::min(text_.find('\n', at_), text_.size());
      } else if (c == '[') {
        ++at_;
        TRY(header());
      } else if (text::isLetter(c) && !section_.empty()) {
        GitConfigEntry entry{.section = section_, .subsection = subsection_};
        TRY(keyAndValue(entry));
        entries.push_back(std::move(entry));
      } else {
        // Among others, a key before the first header or one that starts with a digit.
        return fail(Error::InvalidConfig);
      }
    }
    return entries;
  }

 private:
  static constexpr char end = '\0';  // also stands for a line's end in a file that holds NUL bytes

  char peek() const { return at_ < text_.size() ? text_[at_] : end; }
  bool atLineEnd() const {
    return at_ >= text_.size() || text_[at_] == '\n' || text_.substr(at_).starts_with("\r\n");
  }
  std::string word(bool dots) {
    std::string name;
    while (text::isLetterOrDigit(peek()) || peek() == '-' || (dots && peek() == '.'))
      name += text::toLower(text_[at_++]);
    return name;
  }
  void skipBlanks() {
    while (peek() == ' ' || peek() == '\t') ++at_;
  }

  Result<> header() {
    section_ = word(true);
    subsection_.reset();
    // The form without quotes: "[a.B.c]" is section "a" with subsection "b.c", in lower case. A
    // quoted subsection keeps its case.
    const std::size_t dot = section_.find('.');
    if (dot == 0) return fail(Error::InvalidConfig);
    if (dot != section_.npos) {
      subsection_ = section_.substr(dot + 1);
      section_.resize(dot);
    }
    const std::size_t before = at_;
    skipBlanks();
    if (at_ != before) {
      if (peek() != '"') return fail(Error::InvalidConfig);
      std::string quoted;
      for (++at_; peek() != '"'; ++at_) {
        // A backslash only shields the next character: "\n" gives "n" here, not a line feed.
        if (peek() == '\\') ++at_;
        if (at_ >= text_.size() || peek() == '\n') return fail(Error::InvalidConfig);
        quoted += text_[at_];
      }
      ++at_;
      subsection_ = subsection_ ? *subsection_ + "." + quoted : quoted;
    }
    if (peek() != ']' || section_.empty()) return fail(Error::InvalidConfig);
    ++at_;
    return {};
  }

  Result<> keyAndValue(GitConfigEntry& entry) {
    entry.key = word(false);
    skipBlanks();
    // A key alone leaves the value unset, which parseConfigBool takes for true, unlike "key ="
    // with its empty text.
    if (atLineEnd()) return {};
    if (peek() != '=') return fail(Error::InvalidConfig);
    ++at_;
    std::string value;
    // From `b  c  # x` the loop collects "b  c  ", but only 4 characters are kept: "b  c".
    std::size_t kept = 0;  // blanks at the end, outside quotes, don't count
    bool quoted = false;
    skipBlanks();
    for (; !atLineEnd(); ++at_) {
      char c = text_[at_];
      if (c == '"') {
        quoted = !quoted;
        kept = value.size();
        continue;
      }
      if (!quoted && (c == '#' || c == ';')) {
        at_ = std::min(text_.find('\n', at_), text_.size());
        break;
      }
      if (c == '\\') {
        ++at_;
        if (at_ >= text_.size()) break;
        // The value goes on in the next line: the loop's step passes the line feed, so neither it
        // nor the backslash gets into the value.
        if (atLineEnd()) {
          if (text_[at_] == '\r') ++at_;
          continue;
        }
        // The two strings pair up by position: "t" is at 3 in the first, and at 3 in the second is
        // a tab.
        constexpr std::string_view written = "\\\"ntb", meant = "\\\"\n\t\b";
        const std::size_t escape = written.find(text_[at_]);
        if (escape == written.npos) return fail(Error::InvalidConfig);
        value += meant[escape];
        kept = value.size();
        continue;
      }
      value += c;
      if (quoted || (c != ' ' && c != '\t')) kept = value.size();
    }
    if (quoted) return fail(Error::InvalidConfig);
    value.resize(kept);
    entry.value = std::move(value);
    return {};
  }

  std::string_view text_;
  std::size_t at_ = 0;
  std::string section_;
  std::optional<std::string> subsection_;
};

}  // namespace

Result<std::vector<GitConfigEntry>> gitConfig::parse(std::string_view text) {
  return Parser(text).run();
}

std::optional<bool> git::parseConfigBool(const std::optional<std::string>& value) {
  if (!value) return true;
  if (value->empty()) return false;
  const std::string word = text::lowered(*value);
  if (word == "true" || word == "yes" || word == "on") return true;
  if (word == "false" || word == "no" || word == "off") return false;
  // Any number but 0 is true, so "2" and "+1" are. Text that is no number gives nothing, and the
  // caller decides.
  std::string_view digits = word;
  if (digits.starts_with('+')) digits.remove_prefix(1);
  const auto number = text::parseNumber<std::int64_t>(digits);
  return number ? std::optional(*number != 0) : std::nullopt;
}

}  // namespace tarv
