// Where a one-shot run speaks: the answer and the events of --stream-events go to standard output, all else
// to standard error. Any thread may write; lines stay whole.
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/base/system/output.h"
#include "engine/commands/ask_options.h"
#include "engine/commands/ask_result.h"
#include "engine/terminal/markdown/answer_view.h"

namespace tarv {

class AskOutput {
 public:
  struct Setup {
    output::Sink& out;
    output::Sink& err;
    std::string_view command = "ask";
    AskFormat format = AskFormat::text;
    bool quiet = false;
    bool outIsTerminal = false;
    bool errIsTerminal = false;
    bool together = false;  // one reader sees both: what one of them leaves open, the other has to close
    bool colors = false;    // on a terminal
    bool rendersAnswers = false;   // else their Markdown is shown as it is
    std::function<void()> onLost;  // nobody reads any more: the run may end
  };
  explicit AskOutput(Setup setup) : setup_(std::move(setup)) {}

  bool tells(AskFormat format) const { return setup_.format == format; }
  // Whether people follow the run: they see the answer as it comes, and what the tools do.
  bool showsProgress() const { return setup_.format == AskFormat::text && !setup_.quiet; }

  // The `theme` setting.
  void useTheme(std::optional<std::string> theme) { theme_ = std::move(theme); }

  void answer(const AssistantOutput& output);
  void endAnswer();

  // On standard error, on a line of its own.
  void line(std::string_view text);
  void dimLine(std::string_view text);
  // The same behind "tarv ask: ".
  void tell(std::string_view text);
  // What the user must know of: whole lines.
  void report(std::string_view lines);
  // The same for people who follow the run.
  void progress(std::string_view text);
  // Why the run fails.
  void failure(std::string_view text);
  // The same for scripts too, which read of it in the result.
  void notice(std::string_view topic, std::string_view tone, std::string text);
  // Whoever writes to the terminal himself begins on a new line.
  void endLine();
  // The output of a running tool; may end within a line.
  void toolText(std::string_view text);

  // A model call is tried again or was given up: told when there is news.
  void recovery(ModelRecovery recovery);
  void clearRecovery();

  // A whole line of JSON.
  void event(std::string_view line);

  // What the result tells of all this.
  void fill(AskResult& result);
  // Why nobody reads any more; None while somebody does.
  Error lost() const;

 private:
  // Text of a model or a command on its way to a terminal: it must not steer it.
  struct ScreenText {
    std::string take(std::string_view piece);
    std::string cut;  // the beginning of a character
  };

  std::string signedText(std::string_view text) const;
  void writeOut(std::string_view text);
  void writeErr(std::string_view text);
  void closeLine();
  bool isNews(const ModelRecovery& recovery);
  void tellFailure(std::string_view text);
  void lose(Error error);
  void showAnswer(std::string_view text);
  void showOut(std::string_view text);
  void render(std::string_view text);
  void finishRendering();
  void writeHeld();
  void writeLine(std::string_view text);
  void keepNotice(std::string_view topic, std::string_view tone, std::string text);

  const Setup setup_;
  mutable std::mutex mutex_;
  Error lost_ = Error::None;

  std::string answer_;           // of the whole run
  std::size_t answerStart_ = 0;  // where the running answer begins in it
  bool separatorDue_ = false;    // before the next text
  std::size_t brokenLines_ = 0;  // shown after the answer so far, but no part of it

  // Into a file goes what the model has said to its end, and nothing of an answer that it begins anew.
  bool holdsAnswers() const { return !setup_.outIsTerminal && !setup_.together; }
  std::string held_;

  std::optional<std::string> theme_;
  std::optional<terminal::AnswerView> view_;  // once there is an answer to be rendered

  ScreenText answerText_, toolText_;
  bool answerOpen_ = false;  // standard output stands within a line
  bool errorOpen_ = false;   // likewise

  std::vector<AskNotice> notices_;
  std::uint64_t droppedNotices_ = 0;
  std::optional<ModelRecovery> lastRecovery_;
  std::optional<std::pair<ModelRecovery::Kind, std::uint64_t>> shownRecovery_;
};

}  // namespace tarv
