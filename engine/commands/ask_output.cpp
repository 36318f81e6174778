/*
 * Turns what a run says into text on two sinks, and keeps the answer and notices that fill() hands
 * over. Answer text passes from answer() through showAnswer() and then render() or showOut() to
 * writeOut(); other lines pass through writeLine() and closeLine() to writeErr(). answerOpen_ and
 * errorOpen_ tell which stream stands within a line, so that the other can end it when one reader
 * sees both. Public methods take mutex_ before they write, and the private ones that write expect
 * it to be held; it is not recursive, so a method that holds it must not call one that locks.
 */
#include "engine/commands/ask_output.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/recovery_notice.h"
#include "engine/sessions/stored_values.h"
#include "engine/terminal/themes/terminal_mode.h"
#include "engine/terminal/themes/theme_choice.h"

namespace tarv {
namespace {

constexpr std::size_t mostNotices = 100, longestNotice = 2000;

// Carriage returns are passed over but not counted: "One\r\n\n" gives 2. A text of nothing but
// line breaks is counted from its start.
std::size_t lineFeedsAtEnd(std::string_view text) {
  const std::size_t last = text.find_last_not_of("\r\n");
  return static_cast<std::size_t>(std::ranges::count(text.substr(last == text.npos ? 0 : last + 1), '\n'));
}
std::size_t lineFeedsAtStart(std::string_view text) {
  return static_cast<std::size_t>(std::ranges::count(text.substr(0, text.find_first_not_of("\r\n")), '\n'));
}

// Nobody presses keys during a one-shot run.
void dropKeys(std::string& message) {
  // "Blocked · press Esc and rephrase" becomes "Blocked · rephrase"; "Waiting · press Esc" becomes
  // "Waiting".
  constexpr std::string_view advice = " · press Esc and ", key = " · press Esc";
  if (const std::size_t at = message.find(advice); at != message.npos) {
    message.replace(at, advice.size(), " · ");
  } else if (message.ends_with(key)) {
    message.resize(message.size() - key.size());
  }
}

}  // namespace

// A character may be split between two pieces. Its first bytes wait in `cut` for the next call:
// "\xc3" gives nothing yet, and "\xa4" after it gives "ä".
std::string AskOutput::ScreenText::take(std::string_view piece) {
  cut += piece;
  const std::size_t whole = utf8::wholeLength(cut);
  std::string text = cut.substr(0, whole);
  cut.erase(0, whole);
  // Progress bars begin their line anew.
  for (std::size_t at = text.find('\r'); at != text.npos; at = text.find('\r', at + 1)) {
    // "10%\r20%\r\n" becomes two lines; the "\r" of a "\r\n" is left alone, or that line would end
    // twice.
    if (!std::string_view(text).substr(at + 1).starts_with('\n')) text[at] = '\n';
  }
  return text::allocSanitized(text);
}

void AskOutput::answer(const AssistantOutput& output) {
  using Kind = AssistantOutput::Kind;
  const std::lock_guard lock(mutex_);
  switch (output.kind) {
    case Kind::started:
      // A new answer proves that the one before is complete and can no longer be begun anew, so
      // its held text may go out.
      writeHeld();
      if (!output.continues) finishRendering();
      separatorDue_ = !output.continues && !text::trim(answer_).empty();
      // Set before any separator is added, so that a restart cuts off the separator together with
      // the half answer.
      answerStart_ = answer_.size();
      return;
    case Kind::source:
    case Kind::savedReply:
      return showAnswer(output.text);
    case Kind::answerBreak:
      finishRendering();
      if (!answerOpen_) return;
      // This line end is shown but not recorded in answer_; brokenLines_ remembers it, so that the
      // next separator on the screen is shorter by one. A rendered answer was already closed by
      // finishRendering() and returns above.
      showOut("\n");
      ++brokenLines_;
      return writeHeld();
    case Kind::restarted:
      finishRendering();
      // The open line exists only in held_, which is dropped next, so there is nothing to end.
      // What a terminal has already shown cannot be taken back; its line is ended instead.
      if (holdsAnswers()) answerOpen_ = false;
      held_.clear();
      if (answerOpen_) showOut("\n");
      if (showsProgress()) writeLine(text::trim(output.text));
      answer_.resize(answerStart_);
      return;
    case Kind::operational:
      if (output.text == "\n") return;  // lines come with an end of their own
      if (showsProgress()) writeLine(signedText(output.text));
      // Reached when nobody follows the run. keepNotice() stores it for the JSON formats and
      // ignores it for quiet text.
      return keepNotice("system", "neutral", std::string(output.text));
    case Kind::turnFailure:
      if (output.text == "\n") return;
      return tellFailure(output.text);
    case Kind::rendered:
      return;
  }
}

// Each answer of a run stands in a paragraph of its own.
void AskOutput::showAnswer(std::string_view text) {
  if (text.empty()) return;
  // Text of line breaks alone leaves the separator due; those breaks join answer_ and are counted
  // once real text arrives.
  if (separatorDue_ && text.find_first_not_of("\r\n") != text.npos) {
    separatorDue_ = false;
    // Two line feeds make a paragraph. "One" before "Two" lacks 2, "One\n" before "Two" lacks 1,
    // and "One\n" before "\nTwo" lacks none.
    const std::size_t given = lineFeedsAtEnd(answer_) + lineFeedsAtStart(text);
    const std::size_t missing = given < 2 ? 2 - given : 0;
    answer_.append(missing, '\n');
    // The screen needs less than answer_ when a notice has already ended the answer's line: with 2
    // missing and brokenLines_ at 1, one line feed is shown while answer_ got both.
    if (!setup_.rendersAnswers)
      showOut(std::string_view("\n\n").substr(0, missing - std::min(missing, brokenLines_)));
  }
  brokenLines_ = 0;
  answer_ += text;
  if (setup_.rendersAnswers) return render(text);
  showOut(setup_.outIsTerminal ? answerText_.take(text) : std::string(text));
}

void AskOutput::showOut(std::string_view text) {
  if (!showsProgress() || text.empty()) return;
  // While both streams have one reader, at most one of them is open: an unfinished tool line is
  // ended here before the answer goes on.
  if (errorOpen_ && setup_.together) writeErr("\n");
  holdsAnswers() ? void(held_ += text) : writeOut(text);
  // Tracked for held text too, so that endAnswer() knows whether the last line needs an end.
  answerOpen_ = !text.ends_with('\n');
}

void AskOutput::render(std::string_view text) {
  if (!showsProgress()) return;
  // Made with the first text to render, so useTheme() has to come before that. The same view then
  // serves the later answers.
  if (!view_)
    view_.emplace(setup_.colors ? terminal::activeTheme(theme_) : terminal::colorlessTheme(),
                  setup_.colors && terminal::showsHyperlinks());
  if (errorOpen_ && setup_.together) writeErr("\n");
  writeOut(view_->write(text));
  // Open whatever the text ends with, until finishRendering() or closeLine() settles the view.
  answerOpen_ = true;
}

void AskOutput::finishRendering() {
  if (!view_) return;
  writeOut(view_->finish());
  answerOpen_ = false;
}

void AskOutput::writeHeld() {
  if (!held_.empty()) writeOut(std::exchange(held_, {}));
}

void AskOutput::endAnswer() {
  const std::lock_guard lock(mutex_);
  finishRendering();
  // Before writeHeld(), since for a file this line feed goes into held_ as well.
  if (answerOpen_) showOut("\n");
  writeHeld();
  if (errorOpen_) writeErr("\n");
}

void AskOutput::line(std::string_view text) {
  const std::lock_guard lock(mutex_);
  writeLine(text);
}

void AskOutput::tell(std::string_view text) {
  line(signedText(text));
}

std::string AskOutput::signedText(std::string_view text) const {
  return fmt::format("tarv {}: {}", setup_.command, text);
}

void AskOutput::dimLine(std::string_view text) {
  // Falls back before taking the lock, because line() takes it itself.
  if (!setup_.colors || !setup_.errIsTerminal) return line(text);
  const std::lock_guard lock(mutex_);
  closeLine();
  writeErr(fmt::format("\x1b[2m{}\x1b[0m\n", text));
}

void AskOutput::report(std::string_view lines) {
  const std::lock_guard lock(mutex_);
  const std::string text(text::trim(lines, "\n"));
  // Under --json the text is only kept for the result; with events it is both shown and kept, and
  // as plain text only shown, even when quiet.
  if (!tells(AskFormat::json)) writeLine(text);
  keepNotice("system", "warning", text);
}

void AskOutput::progress(std::string_view text) {
  if (showsProgress()) line(text);
}

void AskOutput::failure(std::string_view text) {
  const std::lock_guard lock(mutex_);
  tellFailure(text);
}

void AskOutput::tellFailure(std::string_view text) {
  if (!tells(AskFormat::json)) writeLine(signedText(text));
  keepNotice("system", "warning", std::string(text));
}

void AskOutput::notice(std::string_view topic, std::string_view tone, std::string text) {
  const std::lock_guard lock(mutex_);
  // Shown in every format and also when quiet, unlike report(), which stays off standard error
  // under --json.
  writeLine("[notice] " + text);
  keepNotice(topic, tone, std::move(text));
}

void AskOutput::endLine() {
  const std::lock_guard lock(mutex_);
  closeLine();
}

void AskOutput::toolText(std::string_view text) {
  const std::lock_guard lock(mutex_);
  if (!showsProgress() || text.empty()) return;
  // An open error line may be this tool's own last piece, which goes on: "ha" and "lf" give
  // "half". Otherwise an open answer line is ended first.
  if (!errorOpen_) closeLine();
  writeErr(setup_.errIsTerminal ? toolText_.take(text) : std::string(text));
}

void AskOutput::recovery(ModelRecovery recovery) {
  dropKeys(recovery.message);
  const std::lock_guard lock(mutex_);
  // Compared before lastRecovery_ is replaced. The message does not count, so a countdown that
  // changes only its text gives no second event.
  const bool told =
      lastRecovery_ && lastRecovery_->kind == recovery.kind && lastRecovery_->attempts == recovery.attempts;
  lastRecovery_ = recovery;
  if (tells(AskFormat::events) && !told) {
    const std::string state = sessions::writeRecoveryState(recovery);
    // Drops the opening brace of the state, so that its members follow "type" in one object.
    writeOut(fmt::format("{{\"type\":\"model_recovery\",{}\n", state.substr(1)));
  }
  if (!isNews(recovery)) return;
  std::string text = conversation::recoveryNotice(recovery);
  writeLine("[notice] " + text);
  keepNotice("system", "neutral", std::move(text));
}

bool AskOutput::isNews(const ModelRecovery& recovery) {
  using Kind = ModelRecovery::Kind;
  const std::pair key(recovery.kind, recovery.attempts);
  switch (recovery.kind) {
    case Kind::waiting:
    case Kind::retrying:
    case Kind::needUser:  // a countdown is told once
      // The pair is stored even when quiet. Retrying at attempt 2 and again at attempt 2 is told
      // once; waiting at attempt 2 after it is news, as the kind differs.
      return std::exchange(shownRecovery_, key) != key && !setup_.quiet;
    case Kind::recovered:
    case Kind::failed:
      return false;
    case Kind::providerUnavailable:
      return true;
    case Kind::responseInterrupted:
    case Kind::toolStateReview:
    case Kind::contentBlocked:
      return showsProgress();
  }
  return false;
}

void AskOutput::clearRecovery() {
  // Forgetting both makes the same kind and attempt count news again, and leaves the result
  // without a recovery.
  const std::lock_guard lock(mutex_);
  lastRecovery_.reset();
  shownRecovery_.reset();
}

void AskOutput::event(std::string_view line) {
  const std::lock_guard lock(mutex_);
  writeOut(line);
}

void AskOutput::fill(AskResult& result) {
  const std::lock_guard lock(mutex_);
  result.output = answer_;
  result.recovery = lastRecovery_;
  // Moved out, so a second call would find no notices, while the answer is copied.
  result.notices = std::move(notices_);
  result.noticesDropped = droppedNotices_;
}

Error AskOutput::lost() const {
  const std::lock_guard lock(mutex_);
  return lost_;
}

void AskOutput::keepNotice(std::string_view topic, std::string_view tone, std::string text) {
  if (tells(AskFormat::text)) return;
  // With 100 notices kept, the next one is only counted and traced; the earliest ones stay.
  if (notices_.size() == mostNotices) {
    ++droppedNotices_;
    log::trace("ask", "dropped {} notice from tarv ask --json: the {}-notice limit is full", topic,
               mostNotices);
  } else {
    // topic and tone are stored as views, so callers must pass text that outlives the result, such
    // as literals.
    notices_.push_back({topic, tone, std::string(utf8::prefix(text, longestNotice))});
  }
}

void AskOutput::writeLine(std::string_view text) {
  closeLine();
  writeErr((setup_.errIsTerminal ? text::allocSanitized(text) : std::string(text)) + '\n');
}

void AskOutput::closeLine() {
  // A separate reader of standard output does not see this line, so its open answer is left as it
  // is.
  const bool answer = answerOpen_ && setup_.together;
  if (!errorOpen_ && !answer) return;
  if (answer) {
    answerOpen_ = false;
    // The view knows how its text stands on the screen and makes the room itself, so no line feed
    // is added or counted.
    if (view_) return writeOut(view_->makeRoom());
    ++brokenLines_;
  }
  writeErr("\n");
}

void AskOutput::writeOut(std::string_view text) {
  if (text.empty()) return;
  if (const auto written = setup_.out.write(text); !written) lose(written.error());
}

void AskOutput::writeErr(std::string_view text) {
  if (text.empty()) return;
  errorOpen_ = !text.ends_with('\n');
  const auto written = setup_.err.write(text);
  // Other errors of standard error are passed over and the run goes on; on standard output any
  // error counts as lost.
  if (!written && written.error() == Error::OutputReaderGone) lose(written.error());
}

void AskOutput::lose(Error error) {
  // Only the first error is kept, and onLost runs at most once. It runs with mutex_ held, so it
  // must not call back into a method that locks.
  if (lost_ != Error::None) return;
  lost_ = error;
  if (setup_.onLost) setup_.onLost();
}

}  // namespace tarv
