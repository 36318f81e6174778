/*
 * Puts an MCP server's question to the user and returns the outcome as JSON text. For a form, the
 * schema is read first, then FormDialog asks field by field, shows all values for review and goes
 * round again on an edit, keeping the answers it already has. For an address, the browser is
 * opened only after the user agrees. checkAnswer() holds an answer made elsewhere to the same
 * schema, without a screen.
 */
#include "engine/mcp/elicitation/dialog.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/mcp/elicitation/field_prompt.h"

namespace tarv::mcp_elicit {
namespace {

constexpr std::string_view accept = R"({"action":"accept"})";
constexpr std::string_view decline = R"({"action":"decline"})";
constexpr std::string_view cancelAll = R"({"action":"cancel"})";

class FormDialog {
 public:
  // The screen, form and token are kept as references and must outlive the dialog. The server's
  // words are sanitized once here, as FieldRequest wants them fit to be shown. There is one empty
  // answer for each field, so an index means the same in form_ and answers_.
  FormDialog(Screen& screen, const McpQuestion& question, const Form& form, const CancelToken& cancel)
      : screen_(screen),
        form_(form),
        cancel_(cancel),
        requester_("MCP server " + text::sanitized(question.server)),
        reason_(text::sanitized(question.message)),
        answers_(form.size()) {}

  Result<std::string> run() {
    // An attempt is one pass through the fields, plus the review if the pass got to the end.
    // Next::edit matches none of the returns below and so starts the next attempt.
    constexpr int mostAttempts = 8;
    for (int attempt = 0; attempt < mostAttempts; ++attempt) {
      const Next filled = TRY(fill());
      const Next next = filled == Next::review ? TRY(review()) : filled;
      if (next == Next::submit) return submission();
      if (next == Next::decline) return std::string(decline);
      if (next == Next::cancel) return std::string(cancelAll);
    }
    return fail(Error::RetryLimitExceeded);
  }

 private:
  // Only fill() returns review, and run() turns it into what the review decides. Edit means
  // another pass; the last three end the dialog.
  enum class Next : std::uint8_t { edit, review, submit, decline, cancel };
  // A field's answer: nothing before it was asked for, null when it was skipped.
  using Answer = std::optional<json::Value>;

  // The index of the chosen option; nothing for no answer, or one that isn't among them.
  Result<std::optional<std::size_t>> choose(const std::string& prompt, const std::vector<Option>& options) {
    const auto reply = TRY(screen_.ask(prompt, options, cancel_));
    if (!reply) return std::nullopt;
    return reply->option;
  }

  // Stops at the first misfit and leaves that field's answer as it was. After an edit, fields with
  // an answer offer to keep it, and those without one are asked directly.
  Result<Next> fill() {
    for (std::size_t i = 0; i < form_.size(); ++i) {
      const FormField& field = form_[i];
      if (answers_[i]) {
        const auto choice = TRY(choose(fmt::format("{}: current value for {} is {}. Keep it or edit it?",
                                                   requester_, text::sanitized(field.label()), shown(i)),
                                       {{"Keep current", ""}, {"Edit value", ""}, {"Cancel", ""}}));
        // Typed text and no reply look the same here, since choose() gives nothing for both.
        if (!choice) return askToEdit();
        if (*choice == 2) return Next::cancel;
        // The numbers follow the order of the options above; 1, the edit, goes on to ask the field
        // anew.
        if (*choice == 0) continue;
      }
      const FieldAnswer answer = TRY(askField(screen_, {requester_, reason_, field}, cancel_));
      switch (answer.kind) {
        case FieldAnswer::Kind::cancelled:
          return Next::cancel;
        case FieldAnswer::Kind::misfit:
          return askToEdit();
        case FieldAnswer::Kind::skipped:
          // Null, not nothing: the next pass then shows the field as skipped and lets the user
          // edit it, and submission() leaves it out.
          answers_[i] = json::Value();
          break;
        case FieldAnswer::Kind::value:
          answers_[i] = answer.value;
          break;
      }
    }
    return Next::review;
  }

  Result<Next> askToEdit() {
    const auto choice =
        TRY(choose(fmt::format("A response for \"{}\" did not satisfy the requested form constraints. "
                               "Edit the form or cancel?",
                               requester_),
                   {{"Edit", ""}, {"Cancel", ""}}));
    // An empty choice is not equal to 0, so no answer cancels as well.
    return choice == 0 ? Next::edit : Next::cancel;
  }

  Result<Next> review() {
    std::string text = fmt::format(
        "Review the completed form requested by {}.\nReason: {}\nCurrent values:\n", requester_, reason_);
    for (std::size_t i = 0; i < form_.size(); ++i)
      text += fmt::format("- {}: {}\n", text::sanitized(form_[i].label()), shown(i));
    text += "Choose Submit, Edit, Decline, or Cancel.";
    const auto reply =
        TRY(screen_.ask(text, {{"Submit", ""}, {"Edit", ""}, {"Decline", ""}, {"Cancel", ""}}, cancel_));
    if (!reply) return Next::cancel;
    // In the order of the options above; both have to change together.
    constexpr Next choices[] = {Next::submit, Next::edit, Next::decline, Next::cancel};
    // Typed text picks no option and leads to another pass, not to a submission.
    return reply->option ? choices[*reply->option] : Next::edit;
  }

  // The field must have an answer. fill() tests that first, and review() runs only after a pass
  // that left none empty.
  std::string shown(std::size_t i) const {
    return answers_[i]->isNull() ? "(skipped)" : displayValue(form_[i], *answers_[i]);
  }

  // Run only after a review, when each field has an answer or a null. Numbers go out as they were
  // typed: 2.50 stays 2.50.
  std::string submission() const {
    std::string text;
    json::JsonWriter out(text);
    out.beginObject().member("action", "accept").key("content").beginObject();
    for (std::size_t i = 0; i < form_.size(); ++i) {
      if (!answers_[i]->isNull()) out.member(form_[i].name, *answers_[i]);
    }
    out.endObject().endObject();
    return text;
  }

  Screen& screen_;
  const Form& form_;
  const CancelToken& cancel_;
  const std::string requester_;
  const std::string reason_;
  std::vector<Answer> answers_;
};

// Of a host that may look like another one.
std::string_view hostWarning(std::string_view host) {
  // Looks at the host label by label, so login.XN--abc.example is caught at its second label,
  // whatever the case of the letters.
  for (std::string_view rest = host; !rest.empty();) {
    if (text::startsWithIgnoreCase(text::next(rest, '.'), "xn--"))
      return "\nWarning: This host uses Punycode and may disguise its destination.";
  }
  const bool ascii = std::ranges::all_of(host, [](char c) { return c >= 0; });
  return ascii ? "" : "\nWarning: This host contains non-ASCII characters and may be visually ambiguous.";
}

}  // namespace

Result<std::string> askForm(Screen& screen, const McpQuestion& question, const CancelToken& cancel) {
  const json::Value* schema = question.params.find("requestedSchema");
  if (!schema) return fail(Error::InvalidSchema);
  // The whole schema is read before the first prompt, so a form that is refused never bothers the
  // user. The form lives here until run() is done.
  const Form form = TRY(readForm(*schema));
  return FormDialog(screen, question, form, cancel).run();
}

Result<std::string> askAddress(Screen& screen, const McpQuestion& question, const CancelToken& cancel) {
  const std::string host = text::sanitized(question.host);
  const auto consent = TRY(screen.ask(
      fmt::format(
          "MCP server {} requests an external browser action. Target host: {}\nComplete URL: {}{}\nOpen it? "
          "tarv will not fetch this URL or see browser contents.",
          text::sanitized(question.server), host, text::sanitized(question.url), hostWarning(question.host)),
      {{"Open URL", ""}, {"Decline", ""}}, cancel));
  if (!consent) return std::string(cancelAll);
  // Typed text has no option and counts as a decline; only the first option opens the address.
  if (consent->option != 0) return std::string(decline);
  // Goes round until the browser opens or the user picks a way out. Typed text retries, like the
  // second option. Continuing by hand leaves the loop and still counts as accepted. The browser
  // gets the address as the server sent it, not the sanitized text.
  while (!screen.openBrowser(question.url)) {
    const auto next =
        TRY(screen.ask(fmt::format("tarv could not open the browser for {}. The URL was not fetched. "
                                   "Continue manually, retry the browser, or cancel?",
                                   host),
                       {{"Continue manually", ""}, {"Retry browser", ""}, {"Cancel", ""}}, cancel));
    if (!next || next->option == 2) return std::string(cancelAll);
    if (next->option == 0) break;
  }
  return std::string(accept);
}

Result<> checkAnswer(const McpQuestion& question, const json::Value& answer) {
  const std::string_view action = json::textMember(answer, "action");
  const json::Value* content = answer.find("content");
  if (action == "decline" || action == "cancel") return {};
  // Content belongs to an accepted form and must be missing for an accepted address. The
  // comparison is true for the two wrong pairs: an address with content and a form without.
  if (action != "accept" || question.isAddress == (content != nullptr)) return fail(Error::InvalidResponse);
  if (question.isAddress) return {};
  const json::Value* schema = question.params.find("requestedSchema");
  if (!schema) return fail(Error::InvalidSchema);
  return checkContent(TRY(readForm(*schema)), *content);
}

}  // namespace tarv::mcp_elicit
