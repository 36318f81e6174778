/*
 * Puts a prompt on the screen, reads one typed line and turns it into a chosen option or free
 * text. Both public ask methods hold asking_ for their whole run and end up in the private ask:
 * the agent's questions go there one by one, while MCP questions go through the mcp_elicit
 * dialogs, which get this object as their screen. The private ask takes no lock, since std::mutex
 * isn't recursive and its callers hold it already.
 */
#include "engine/commands/terminal_questions.h"

#include <fmt/format.h>

#include <thread>

#include "engine/auth/sign_in/open_browser.h"
#include "engine/base/system/system_error.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/mcp/elicitation/dialog.h"
#include "native/terminal.h"

namespace tarv {
namespace {

constexpr std::int64_t longestWait = 600'000;  // milliseconds for each answer

// Cancelled when that time is over, or with the token above it.
class Limit {
 public:
  Limit(std::int64_t milliseconds, const CancelToken& above) : source_(above) {
    // passed_ is set before the cancel, so a reader woken by that cancel already sees why it was
    // woken. When waitFor reports that the token ended first, passed_ stays false.
    timer_ = std::jthread([this, milliseconds] {
      if (source_.token().waitFor(milliseconds)) return;
      passed_ = true;
      source_.cancel();
    });
  }
  // Wakes the timer thread; otherwise the join in timer_'s destructor would sit out the rest of
  // the ten minutes after a quick answer.
  ~Limit() { source_.cancel(); }

  CancelToken token() const { return source_.token(); }
  bool passed() const { return passed_; }

 private:
  CancelSource source_;
  std::atomic<bool> passed_ = false;
  std::jthread timer_;  // last: it uses the rest
};

// Further lines of a description stand below its option.
std::string indented(std::string text) {
  // Five spaces match the width of "  1. ". The search goes on from the inserted spaces, so no
  // line break is found twice.
  for (std::size_t at = 0; (at = text.find('\n', at)) != text.npos;) text.insert(++at, "     ");
  return text;
}

std::string questionText(const std::string& prompt, const std::vector<mcp_elicit::Option>& options) {
  std::string text = "\n" + prompt + "\n";
  for (std::size_t i = 0; i < options.size(); ++i) {
    text += fmt::format("  {}. {}", i + 1, options[i].label);
    if (!options[i].description.empty()) text += " — " + indented(options[i].description);
    text += '\n';
  }
  return text + (options.empty() ? "Enter a value: " : "Choose a number or enter a value: ");
}

}  // namespace

bool TerminalQuestions::takesForms() const {
  return native::isTerminal(native::StandardStream::input);
}

Result<std::string> TerminalQuestions::ask(const McpQuestion& question, const CancelToken& cancel) {
  const std::lock_guard lock(asking_);
  return question.isAddress ? mcp_elicit::askAddress(*this, question, cancel)
                            : mcp_elicit::askForm(*this, question, cancel);
}

Result<AskAnswers> TerminalQuestions::ask(const std::vector<AskQuestion>& questions,
                                          const CancelToken& cancel) {
  const std::lock_guard lock(asking_);
  std::vector<std::string> answers;
  for (const AskQuestion& question : questions) {
    std::vector<mcp_elicit::Option> options;
    for (const AskOption& option : question.options)
      options.push_back(
          {text::sanitized(option.label), text::allocSanitized(text::trim(option.description.value_or("")))});
    const auto reply = TRY(ask(text::allocSanitized(question.text), options, cancel));
    // One question without an answer gives up the whole list, and the answers already taken are
    // dropped.
    if (!reply || (!reply->option && reply->text.empty())) return std::nullopt;
    // The label comes from the question itself, not from the sanitized copy on the screen. The
    // index fits both because options was filled in the same order.
    answers.push_back(reply->option ? question.options[*reply->option].label : reply->text);
  }
  return answers;
}

Result<std::optional<mcp_elicit::Reply>> TerminalQuestions::ask(
    const std::string& prompt, const std::vector<mcp_elicit::Option>& options, const CancelToken& cancel) {
  TRY(checkCancelled(cancel));
  native::dropTypedKeys();  // what was typed before can't be an answer
  TRY(screen_.write(questionText(prompt, options)));
  const Limit limit(longestWait, cancel);
  const auto line = native::readLine(false, limit.token());
  // Both the timer and the caller's token end the read with ECANCELED; only passed() tells them
  // apart.
  if (!line && line.error() == native::SystemError(ECANCELED)) {
    TRY(screen_.write("\n"));
    return fail(limit.passed() ? Error::McpInputTimedOut : Error::Cancelled);
  }
  if (!line) return fail(Error::TerminalHungUp);
  if (!*line) return std::nullopt;
  const std::string typed(text::trim(**line));
  const auto number = text::parseNumber<std::size_t>(typed);
  // Numbers go before labels: with three options "2" gives index 1, even if another option is
  // labelled "2". "7" is out of range and goes on to the labels, then to free text.
  if (number && *number >= 1 && *number <= options.size())
    return mcp_elicit::Reply{.option = *number - 1, .text = {}};
  const auto option = std::ranges::find(options, typed, &mcp_elicit::Option::label);
  if (option != options.end())
    return mcp_elicit::Reply{.option = static_cast<std::size_t>(option - options.begin()), .text = {}};
  return mcp_elicit::Reply{.option = {}, .text = typed};
}

// It was shown before, so that the user can go there by hand when it does not open.
bool TerminalQuestions::openBrowser(const std::string& url) {
  return signIn::openBrowser(url);
}

}  // namespace tarv
