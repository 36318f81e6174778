/*
 * Gets one field of a form from the user and reports a value, a skip, a misfit or a cancel. A
 * field with a default, or one that may be left out, first asks how to fill it, and that may
 * settle it already. Otherwise a single prompt asks for the value, or one prompt for each choice
 * where several may be taken. What the user enters goes through checkValue() before it is
 * returned, and displayValue() turns values back into readable text.
 */
#include "engine/mcp/elicitation/field_prompt.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_elicit {
namespace {

using Kind = FormField::Kind;
using enum FieldAnswer::Kind;

// Keeps references to all it is given, the request included, so it must not outlive the call that
// makes it.
class FieldPrompt {
 public:
  FieldPrompt(Screen& screen, const FieldRequest& request, const CancelToken& cancel)
      : screen_(screen), request_(request), field_(request.field), cancel_(cancel) {}

  Result<FieldAnswer> run() {
    // A required field without a default leaves nothing to choose, so its value is asked for at
    // once.
    if (field_.usual || !field_.required) {
      const auto settled = TRY(chooseMethod());
      if (settled) return *settled;
    }
    FieldAnswer answer = TRY(field_.kind == Kind::manyChoices ? askChoices() : askValue());
    // Only values are checked, since a skip or a cancel carries null. Limits such as the least
    // number of items come to bear here, after the last prompt. A default taken in chooseMethod()
    // doesn't pass here; readField() has checked it with the schema.
    if (answer.kind == value && !checkValue(field_, answer.value)) return FieldAnswer{misfit};
    return answer;
  }

 private:
  std::string label() const { return text::sanitized(field_.label()); }
  std::string_view requirement() const { return field_.required ? " (required)" : " (optional)"; }

  // How the field is to be filled; nothing when the user wants to give a value.
  Result<std::optional<FieldAnswer>> chooseMethod() {
    const std::string_view method = field_.kind == Kind::manyChoices ? "Choose values"
                                    : field_.kind == Kind::oneChoice ? "Select value"
                                                                     : "Enter value";
    std::vector<Option> options{{std::string(method), ""}};
    if (field_.usual) options.push_back({"Use default", displayValue(field_, *field_.usual)});
    if (!field_.required) options.push_back({"Skip", ""});
    const auto reply =
        TRY(screen_.ask(fmt::format("{}: choose how to fill {}{}.\nReason: {}", request_.requester, label(),
                                    requirement(), request_.reason),
                        options, cancel_));
    if (!reply) return FieldAnswer{cancelled};
    if (!reply->option) return FieldAnswer{misfit};
    // Compared by label, as positions shift: Skip is at 1 without a default and at 2 with one.
    const std::string& chosen = options[*reply->option].label;
    if (chosen == "Skip") return FieldAnswer{skipped};
    if (chosen == "Use default") return FieldAnswer{value, *field_.usual};
    // Tells run() to go on and ask for the value.
    return std::nullopt;
  }

  Result<FieldAnswer> askValue() {
    const std::string description =
        field_.description.empty() ? "" : " — " + text::sanitized(field_.description);
    const std::string prompt = fmt::format("{} requests {}{}{}\nReason: {}", request_.requester, label(),
                                           requirement(), description, request_.reason);
    std::vector<Option> options;
    // Options are True and False, or the field's choices in their order, so the index of the reply
    // leads back to the value. A field with neither leaves the list empty and takes typed text.
    if (field_.kind == Kind::boolean) options = {{"True", ""}, {"False", ""}};
    for (const FormChoice& choice : field_.choices)
      options.push_back({labelOf(choice), text::sanitized(choice.description)});
    const auto reply = TRY(screen_.ask(prompt, options, cancel_));
    if (!reply) return FieldAnswer{cancelled};
    if (!options.empty()) {
      if (!reply->option) return FieldAnswer{misfit};
      const std::size_t index = *reply->option;
      // The choice's value is returned, not its label: picking Large gives l.
      return FieldAnswer{value, field_.kind == Kind::boolean ? json::Value(index == 0)
                                                             : json::Value(field_.choices[index].value)};
    }
    // Text is kept as typed, blanks included. A number is trimmed and has to be a JSON number:
    // true parses too, but is a misfit.
    if (field_.kind == Kind::text) return FieldAnswer{value, reply->text};
    const auto number = json::parse(text::trim(reply->text));
    return number && number->number() ? FieldAnswer{value, *number} : FieldAnswer{misfit};
  }

  Result<FieldAnswer> askChoices() {
    json::Array chosen;
    for (const FormChoice& choice : field_.choices) {
      const auto reply =
          TRY(screen_.ask(fmt::format("{}: include {} in {}?\nReason: {}", request_.requester,
                                      labelOf(choice), label(), request_.reason),
                          {{"Include", text::sanitized(choice.description)}, {"Exclude", ""}}, cancel_));
      // Leaving at any choice drops those included before it.
      if (!reply) return FieldAnswer{cancelled};
      if (!reply->option) return FieldAnswer{misfit};
      if (*reply->option == 0) chosen.push_back(choice.value);
    }
    // Excluding everything gives an empty list, which is a value and not a skip.
    return FieldAnswer{value, std::move(chosen)};
  }

  // With its value where two choices have one title.
  std::string labelOf(const FormChoice& choice) const {
    // If s and l were both titled Size, they would be shown as Size (s) and Size (l). Values can
    // tell them apart because addChoice() refuses duplicates.
    const bool clear = std::ranges::count(field_.choices, choice.title, &FormChoice::title) == 1;
    return text::sanitized(clear ? choice.title : fmt::format("{} ({})", choice.title, choice.value));
  }

  Screen& screen_;
  const FieldRequest& request_;
  const FormField& field_;
  const CancelToken& cancel_;
};

std::string titleOf(const FormField& field, const json::Value& value) {
  const std::string* written = value.string();
  if (!written) return text::sanitized(json::toText(value));
  // Typed text matches no choice and is shown as it is.
  const auto choice = std::ranges::find(field.choices, *written, &FormChoice::value);
  return text::sanitized(choice == field.choices.end() ? *written : choice->title);
}

}  // namespace

Result<FieldAnswer> askField(Screen& screen, const FieldRequest& request, const CancelToken& cancel) {
  return FieldPrompt(screen, request, cancel).run();
}

std::string displayValue(const FormField& field, const json::Value& value) {
  if (!value.array()) return titleOf(field, value);
  std::string text;
  for (const json::Value& item : *value.array())
    text.append(text.empty() ? "" : ", ").append(titleOf(field, item));
  // An empty list reads differently from a skipped field, which the dialog marks itself.
  return text.empty() ? "(none)" : text;
}

}  // namespace tarv::mcp_elicit
