/*
 * Explains a call that can't run as written and, where it can, puts the corrected call beside the
 * explanation. The text is parsed, taken out of a request wrapper, given its action, rid of
 * refused fields and copied field by field into a second object, which is then read and judged
 * like any request. Problems pile up on the way where going on makes sense. One flag records
 * whether something the model said was lost, and the corrected call is offered only if the
 * analysis got to its end with that flag untouched.
 */
#include "engine/shell/shell_retry.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/shell/shell_fields.h"

namespace tarv::shell {

namespace {

// Longer arguments get advice only, never a corrected call.
constexpr std::size_t maxArguments = 16384;
constexpr std::size_t maxMembers = 32;
constexpr std::size_t maxWrappedDepth = 64;
constexpr std::size_t maxNameBytes = 64;

// "5_000" or "+20" as models write numbers in quotes.
std::optional<json::Value> numberIn(std::string_view text) {
  std::string digits;
  for (std::size_t i = 0; i < text.size(); ++i) {
    bool sign = i == 0 && (text[i] == '-' || text[i] == '+');
    // A single underscore inside the number is skipped, as in 5_000; at either end or doubled, as
    // in 5__0, it makes the text no number.
    bool separator = text[i] == '_' && i > 0 && i + 1 < text.size() && text[i - 1] != '_' && !digits.empty();
    if (separator || (sign && text[i] == '+')) continue;
    if (!sign && !text::isDigit(text[i])) return std::nullopt;
    digits += text[i];
  }
  if (digits.empty() || digits == "-") return std::nullopt;
  std::size_t start = digits.front() == '-' ? 1 : 0;
  // JSON allows no leading zeros, but one digit has to stay: 007 becomes 7, 000 becomes 0 and -05
  // becomes -5.
  std::size_t zeros = std::min(digits.find_first_not_of('0', start), digits.size() - 1) - start;
  digits.erase(start, zeros);
  return json::Value(json::Number{std::move(digits)});
}

// Serves a single call: the problems and the flag are never reset.
class Analysis {
 public:
  std::string answer(std::string_view text, bool interactive) {
    bool complete = analyse(text, interactive);
    // A call in which no step found a problem still needs one to tell.
    if (complete && problems_.empty()) add("Submit one Shell action.");
    return write(complete && lossless_);
  }

 private:
  using Value = json::Value;

  void add(std::string_view problem) { problems_.emplace_back(problem); }
  void addLossy(std::string_view problem) {
    add(problem);
    lossless_ = false;
  }

  // False when there is no point in going on.
  bool analyse(std::string_view text, bool interactive) {
    if (text.size() > maxArguments) {
      // Parsed only to choose the advice: a command over its own limit is pointed to write_file,
      // anything else is told of the size.
      const auto object = json::parseObject(text);
      add(object && json::textMember(*object, "command").size() > maxCommandBytes
              ? "command has more than 65536 bytes, the most that it may have. Write long texts to a file with "
                "write_file, in several calls if need be, and run a short command on it."
              : "Arguments are too large to suggest a repair; submit the intended action with only its "
                "required fields.");
      return false;
    }
    auto parsed = json::parse(text);
    if (!parsed) {
      add("Shell arguments must be a JSON object.");
      return false;
    }
    arguments_ = std::move(*parsed);
    if (!bounded(arguments_)) {
      add("Shell arguments must be one bounded object.");
      return false;
    }
    if (arguments_.find("request") && !unwrap()) return false;
    dropNulls(arguments_);
    auto action = findAction();
    if (!action) return false;
    dropBlanks(arguments_, *action);
    checkFieldSet(*action);
    // Going through the known fields gives the corrected call their order and leaves unknown
    // members out.
    for (const Field& field : fields) {
      if (const Value* value = arguments_.find(field.name))
        corrected_.set(field.name, correct(field, *value));
    }
    ShellRequest request;
    if (!readFields(corrected_, request)) return false;
    checkRequest(request, interactive);
    return true;
  }

  static bool bounded(const Value& value) { return value.object() && value.object()->size() <= maxMembers; }

  bool unwrap() {
    add("Put the action fields at the top level; shell takes no request wrapper.");
    // A copy, because the other members of arguments_ are moved into it before it takes the place
    // of arguments_.
    Value inner = *arguments_.find("request");
    if (const std::string* written = inner.string()) {
      auto parsed = json::parse(*written, maxWrappedDepth);
      if (!parsed) return false;
      inner = std::move(*parsed);
    }
    if (!bounded(inner)) return false;
    // Members beside the wrapper move inside. On a clash the inner one stays and the corrected
    // call is withheld: with command ls outside and rm inside, it is open which was meant.
    for (json::Member& member : *arguments_.object()) {
      if (member.key == "request") continue;
      if (inner.find(member.key)) {
        lossless_ = false;
      } else {
        inner.set(member.key, std::move(member.value));
      }
    }
    arguments_ = std::move(inner);
    return true;
  }

  std::optional<ShellAction> findAction() {
    if (const Value* given = arguments_.find("action")) {
      auto action = readAction(given);
      if (!action) add("action must be run, interact, or stop; put the shell command in command.");
      return action;
    }
    add("action is required.");
    // Only a run fits a command without session_id, chars and force, so adding the action is no
    // guess.
    bool plainCommand = json::stringMember(arguments_, "command") && !arguments_.find("session_id") &&
                        !arguments_.find("chars") && !arguments_.find("force");
    if (!plainCommand) return std::nullopt;
    arguments_.set("action", "run");
    return ShellAction::run;
  }

  void checkFieldSet(ShellAction action) {
    std::string_view word = actionWords[static_cast<int>(action)];
    for (const std::string& name : refusedFields(arguments_, action)) {
      add(fmt::format("{} is not accepted for {}.", utf8::prefix(name, maxNameBytes), word));
      // Has to come before remove(), which takes the value away. Dropping a null extra loses
      // nothing, but dropping cwd src from a stop does.
      lossless_ &= arguments_.find(name)->isNull();
      arguments_.remove(name);
    }
    if (!arguments_.find(requiredField(action)))
      addLossy(fmt::format("{} is required for {}.", requiredField(action), word));
    if (arguments_.find("profile") && arguments_.find("shell")) addLossy("Choose either profile or shell.");
  }

  // The value as the corrected call holds it.
  Value correct(const Field& field, const Value& value) {
    auto expect = [&](bool good, std::string_view what) {
      if (!good) addLossy(fmt::format("{} must be {}.", field.name, what));
    };
    switch (field.type) {
      case FieldType::action:
        break;  // was read before
      case FieldType::text:
        expect(value.string(), "a string");
        break;
      case FieldType::boolean:
        expect(value.boolean().has_value(), "a boolean");
        break;
      case FieldType::profile:
        expect(readProfile(value).has_value(), "an advertised value");
        break;
      case FieldType::shell:
        expect(readShell(value).has_value(), "an object matching its schema");
        break;
      case FieldType::yield:
        return correctNumber(field, value, UINT32_MAX);
      case FieldType::timeout:
        return correctNumber(field, value, UINT64_MAX);
    }
    // A wrong value passes through unchanged; expect() has already ruled out that the call is
    // offered.
    return value;
  }

  // A number in quotes is a problem but not a loss: "2_000" is reported and corrected to 2000.
  // What numberIn() can't read, or readNumber() doesn't take, like -5, is a loss. Strings get the
  // problem up front and other values only on failure, so it isn't told twice.
  Value correctNumber(const Field& field, const Value& value, std::uint64_t maximum) {
    std::string problem = fmt::format("{} must be an integer.", field.name);
    Value number = value;
    if (const std::string* written = value.string()) {
      add(problem);
      if (auto read = numberIn(*written)) number = std::move(*read);
    }
    if (!number.string() && readNumber(number, maximum)) return number;
    if (!value.string()) add(problem);
    lossless_ = false;
    return number;
  }

  void checkRequest(const ShellRequest& request, bool interactive) {
    // A run without command was already told that command is required; problemOf() would add a
    // second complaint about its length.
    bool named = request.action != ShellAction::run || corrected_.find("command");
    std::string problem(named ? problemOf(request) : "");
    if (!problem.empty()) {
      // checkFieldSet() may have told of profile and shell in the same words.
      if (std::ranges::find(problems_, problem) == problems_.end()) add(problem);
      lossless_ = false;
    }
    if (!interactive && (corrected_.find("tty") || corrected_.find("shell") || corrected_.find("chars")))
      addLossy("Interactive Shell fields require a saved session.");
  }

  std::string write(bool offer) const {
    std::string text;
    json::JsonWriter out(text);
    out.beginObject().key("error").beginObject();
    out.member("code", "invalid_shell_request").member("executed", false).key("problems").beginArray();
    for (const std::string& problem : problems_) out.value(problem);
    out.endArray();
    if (offer)
      out.member("instruction", "Call shell once using retry_with exactly.").member("retry_with", corrected_);
    out.endObject().endObject();
    return text;
  }

  std::vector<std::string> problems_;
  bool lossless_ = true;  // the corrected call says all that the model said
  Value arguments_;
  Value corrected_ = json::Object();
};

}  // namespace

std::string retryAnswer(std::string_view arguments, bool interactive) {
  return Analysis().answer(arguments, interactive);
}

}  // namespace tarv::shell
