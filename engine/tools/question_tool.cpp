// ask_user_question: stops the work for what only the user can decide. A subagent asks the agent that started
// it.
#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/conversation/tool_context.h"
#include "engine/tools/rows.h"
#include "engine/tools/subagent_service.h"

namespace tarv {

// So that TRY takes refusals, too.
namespace detail {
// Moves the value out without a check, so the result must hold one.
template <class T>
T take(std::expected<T, std::string>& result) {
  return std::move(*result);
}
}  // namespace detail

namespace {

constexpr std::size_t tabColumns = 4;

// Tabs as the spaces that they stand for.
std::string withSpaces(std::string_view line) {
  std::string out;
  for (bool first = true; first || !line.empty(); first = false) {
    const std::size_t tab = line.find('\t');
    out += text::allocSanitized(line.substr(0, tab), true);
    if (tab == line.npos) break;
    // Fills up to the next multiple of four columns: "a\tb" has width 1 before the tab and gets 4
    // - 1 % 4 = 3 spaces, while a tab at column 4 gets four. The width is that of the sanitized
    // text, as this is what gets shown.
    out.append(tabColumns - text::displayWidth(out) % tabColumns, ' ');
    line.remove_prefix(tab + 1);
  }
  return out;
}

// Returns at least one line, even for empty text, and a break at the end adds an empty one:
// "a\r\n" gives "a" and "". The views point into the caller's text.
std::vector<std::string_view> linesOf(std::string_view text) {
  std::vector<std::string_view> lines;
  while (true) {
    const std::size_t end = text.find_first_of("\r\n");
    lines.push_back(text.substr(0, end));
    if (end == text.npos) return lines;
    // "\r\n" is one break, and a lone "\r" or "\n" is one as well.
    text.remove_prefix(end + (text.substr(end).starts_with("\r\n") ? 2 : 1));
  }
}

std::string questionText(std::string_view text) {
  std::string out;
  for (std::string_view line : linesOf(text)) out += withSpaces(line) + "\n";
  // There is at least one line, so out ends with a newline to remove.
  out.pop_back();
  return out;
}

// Without its blank lines.
std::string descriptionText(std::string_view text) {
  std::string out;
  for (std::string_view line : linesOf(text)) {
    // On a blank line the search returns npos, and npos + 1 wraps to 0, so the line becomes empty
    // and is skipped. Indentation stays: "one  \n\n  two" becomes "one\n  two".
    line = line.substr(0, line.find_last_not_of(" \t") + 1);
    if (!line.empty()) out += (out.empty() ? "" : "\n") + withSpaces(line);
  }
  return out;
}

std::string labelText(std::string_view text) {
  // A valid label without control characters is kept byte for byte; only others are rewritten.
  const bool plain = text::isValidUtf8(text) && std::ranges::none_of(text, text::isControl);
  return plain ? std::string(text) : text::collapseToOneLine(text, text.size() * 8);
}

// Reads the questions. The first mistake counts; it names the question and the option.
class QuestionReader {
 public:
  // A reader serves for one text, because question_ is not set back between calls. While it is 0,
  // refusals name no place.
  std::expected<std::vector<AskQuestion>, std::string> read(std::string_view text) {
    const auto parsed = conversation::parseUniqueJson(text);
    if (!parsed || !parsed->object()) return refuse("invalid arguments; provide {questions}");
    const json::Value* member = parsed->find("questions");
    if (!member) return refuse("missing required array \"questions\"");
    const auto items = list(*member);
    if (!items) return refuse("\"questions\" must be an array");
    if (items->empty() || items->size() > 20) return refuse("provide 1 to 20 questions");
    std::vector<AskQuestion> questions;
    for (const json::Value& item : *items) {
      ++question_;
      // Otherwise a mistake in the next question would name the last option of the one before.
      option_ = 0;
      questions.push_back(TRY(readQuestion(item)));
    }
    return questions;
  }

 private:
  // With question_ 1 and option_ 3 the place reads "question 1, option 3: ". A counter at 0 is
  // left out.
  std::unexpected<std::string> refuse(std::string_view detail) const {
    std::string place;
    if (question_) place = fmt::format("question {}", question_);
    if (option_) place += fmt::format(", option {}", option_);
    if (question_) place += ": ";
    return std::unexpected(fmt::format("(ask_user_question: {}{})", place, detail));
  }

  // Some models send a list as JSON within a string.
  static std::optional<json::Array> list(const json::Value& value) {
    // The list is copied out, since one parsed from a string lives only within this function. A
    // string is unpacked once; if it holds anything but an array, there is no list.
    if (const json::Array* items = value.array()) return *items;
    const std::string* text = value.string();
    const auto parsed = text ? json::parse(*text) : fail(Error::InvalidArguments);
    if (!parsed || !parsed->array()) return std::nullopt;
    return *parsed->array();
  }

  std::expected<AskQuestion, std::string> readQuestion(const json::Value& item) {
    if (!item.object()) return refuse("must be an object with a \"question\" and \"options\"");
    const json::Value* question = item.find("question");
    if (!question) return refuse("requires a \"question\" string");
    if (!question->string()) return refuse("\"question\" must be a string");
    const std::string_view text = text::trim(*question->string());
    if (text.empty()) return refuse("question text must not be empty");
    const json::Value* member = item.find("options");
    if (!member) return refuse("requires an \"options\" array");
    const auto options = list(*member);
    if (!options) return refuse("\"options\" must be an array");
    // Counts the options as sent, so an "Other" that is dropped below still counts.
    if (options->size() < 2 || options->size() > 6) return refuse("provide 2 to 6 options");

    AskQuestion read{.text = questionText(text), .options = {}};
    bool other = false;  // the user can always write an answer
    for (const json::Value& option : *options) {
      // Goes up before the option is read, so that a refusal from readOption names the right one.
      ++option_;
      AskOption next = TRY(readOption(option));
      const auto same = [&](const AskOption& known) { return text::equalsIgnoreCase(known.label, next.label); };
      const bool isOther = text::equalsIgnoreCase(next.label, "other");
      // "Other" never enters read.options, so a second one is found through the flag. With "Yes",
      // "No" and "yes", the third is refused, because case is ignored.
      if ((isOther && other) || std::ranges::any_of(read.options, same))
        return refuse("label repeats an earlier option; labels must be unique within a question");
      other = other || isOther;
      if (!isOther) read.options.push_back(std::move(next));
    }
    return read;
  }

  std::expected<AskOption, std::string> readOption(const json::Value& option) {
    if (!option.object()) return refuse("must be an object with a \"label\"");
    const json::Value* label = option.find("label");
    if (!label) return refuse("requires a \"label\" string");
    if (!label->string()) return refuse("\"label\" must be a string");
    const std::string_view text = text::trim(*label->string());
    if (text.empty()) return refuse("label must not be empty");
    AskOption read{.label = labelText(text), .description = {}};
    const std::string* description = json::stringMember(option, "description");
    // A blank description stays unset, so messageToParent writes the label without a colon.
    if (description && !text::trim(*description).empty())
      read.description = descriptionText(text::trim(*description));
    return read;
  }

  std::size_t question_ = 0, option_ = 0;  // from 1
};

std::string messageToParent(const std::vector<AskQuestion>& questions) {
  std::string text = questions.size() == 1
                         ? "I have a question for you. tarv sends it to you instead of the user.\n"
                         : "I have questions for you. tarv sends them to you instead of the user.\n";
  for (std::size_t i = 0; i < questions.size(); ++i) {
    text += fmt::format("\n{}. {}\n", i + 1, questions[i].text);
    for (const AskOption& option : questions[i].options) {
      text += "   - " + option.label;
      if (option.description) text += ": " + *option.description;
      text += '\n';
    }
  }
  return text +
         "\nAnswer with the subagent tool: action \"message\" to me, with the answer. If only the user can "
         "answer, ask the user with ask_user_question and tell them who asks and why, then send me their "
         "answer.";
}

// Sends the question and returns without waiting for an answer. If it can't be sent, the output
// still counts as a success, and its text tells the subagent how to go on.
Result<ToolOutput> askParent(const std::vector<AskQuestion>& questions, ToolContext& context) {
  const auto notSent = [](std::string_view why) {
    return ToolOutput::success(
        fmt::format("tarv could not send your question to your parent: {} Decide from your task, or end your "
                    "turn with the question as your report.",
                    why));
  };
  if (!context.subagents) return notSent("this run has no way to reach it.");
  const auto request = tools::buildRequest({.agent = "parent", .message = messageToParent(questions)});
  if (!request) return notSent("the question is too long to send; ask a shorter one.");
  // An error from the service itself goes up to the caller through TRY; an output marked as failed
  // becomes advice to the subagent.
  const ToolOutput sent = TRY(context.subagents->run(*request, context));
  if (sent.failed) return notSent(sent.text);
  return ToolOutput::success(
      "tarv sent your question to your parent, not to the user. Its answer arrives as a message from your "
      "parent, which starts your next turn once this one ends. End this turn now with a short status, unless "
      "other work in your task does not need the answer.");
}

Result<ToolOutput> askUser(const std::vector<AskQuestion>& questions, ToolContext& context) {
  const auto failed = [](Error error) {
    return ToolOutput::failure(fmt::format("ask_user_question failed: {}", errorName(error)));
  };
  const auto answers = context.ask(questions);
  // Cancelled stays an error for the caller to handle, while other errors become a failure text
  // for the model.
  if (!answers && answers.error() == Error::Cancelled) return fail(Error::Cancelled);
  if (!answers) return failed(answers.error());
  // An empty optional means that the user declined to answer, which is a normal outcome and not a
  // failure.
  if (!*answers) return ToolOutput::success("(user cancelled the question)");
  // The loop below takes answers by the index of the question, so both lists must have the same
  // length.
  if ((*answers)->size() != questions.size()) return failed(Error::AnswerCountMismatch);
  std::string text;
  json::JsonWriter out(text);
  out.beginArray();
  // Pairs each question, in its cleaned text, with the answer at the same index. The writer
  // escapes quotes, so an answer "later" typed with its quotes arrives as "\"later\"".
  for (std::size_t i = 0; i < questions.size(); ++i)
    out.beginObject().member("question", questions[i].text).member("answer", (**answers)[i]).endObject();
  out.endArray();
  return ToolOutput::success(std::move(text));
}

class QuestionCall final : public ToolRequest {
 public:
  // Keeps a copy of the arguments, as they are read again in check and run, after the
  // constructor's view may be gone.
  explicit QuestionCall(std::string_view arguments) : arguments_(arguments) {}

  std::optional<std::string> check(ToolContext&) override {
    const auto parsed = json::parse(arguments_);
    // Arguments that don't parse pass here; run reports them through the reader.
    if (!parsed || !parsed->find("permission_request_id")) return std::nullopt;
    return "(ask_user_question: permission_request_id is no longer supported; use the safety review advice to "
           "choose a different action)";
  }

  Result<ToolOutput> run(ToolContext& context) override {
    // Beyond this point a call that isn't from a subagent has context.ask set, which askUser calls
    // without a check.
    if (!context.subagent && !context.ask) {
      return ToolOutput::success(
          "(ask_user_question is only available in the interactive shell; ask the user freeform instead)");
    }
    auto questions = QuestionReader().read(arguments_);
    // Mistakes in the arguments go back as a successful output, so the model can read the text and
    // correct its call.
    if (!questions) return ToolOutput::success(std::move(questions.error()));
    // A subagent asks its parent even if context.ask is set.
    return context.subagent ? askParent(*questions, context) : askUser(*questions, context);
  }

 private:
  const std::string arguments_;
};

}  // namespace

// Doesn't look at the arguments yet, so bad ones show up only in check or run.
ParsedCall tools::parseQuestion(ToolContext&, std::string_view arguments) {
  return std::make_unique<QuestionCall>(arguments);
}

}  // namespace tarv
