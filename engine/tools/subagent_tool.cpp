// The subagent tool: what the model asks of its subagents, read and checked. A SubagentService carries it
// out.
#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/conversation/tool_context.h"
#include "engine/tools/rows.h"
#include "engine/tools/subagent_service.h"

namespace tarv {

// So that TRY takes these, too.
namespace detail {
// With T void there is no value to move out, so if constexpr drops the return. checkNames, which
// yields only success or a refusal, depends on this.
template <class T>
T take(std::expected<T, agentsTool::Answer>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

namespace {

using Refusal = agentsTool::Answer;

// The order is that of SubagentAction: readAction casts an index into this table to the enum, and
// the other uses index it with the enum. A new action needs the same place in both.
constexpr std::string_view actionNames[] = {"message", "wait", "status", "stop", "close", "approve", "deny"};
// Lets checkNames tell a field of the schema that was left empty from one that doesn't belong.
// "agents" isn't listed, so outside close it is refused even when empty.
constexpr std::string_view messageFields[] = {"agent", "instructions", "message", "report",
                                              "model", "effort",       "profile"};

// The refusal owns its text but keeps only a view of the code, so pass a literal or something else
// that outlives the refusal.
Refusal refuse(std::string_view code, std::string text) {
  return {.text = std::move(text), .errorCode = code};
}

// Words the errors of tools::buildRequest for the model: what was wrong and what to send instead.
// Everything without a case is worded as a mistake in effort, so a new error of buildRequest needs
// a case here. The limits in the texts are written out by hand and have to change along with the
// checks.
Refusal refusalOf(Error error) {
  switch (error) {
    case Error::InvalidAgent:
      return refuse("invalid_agent",
                    "agent must be a name of 1 to 64 characters: lowercase letters, digits, \"_\" or \"-\", "
                    "starting with a letter or digit.");
    // Four errors share the code invalid_agent, so only the text tells the model which rule it
    // broke.
    case Error::InvalidParentTarget:
      return refuse("invalid_agent",
                    "stop, close, approve, and deny take the name of a subagent you started. \"parent\" is "
                    "the agent that started you and works only with message.");
    case Error::EmptyAgentList:
      return refuse("invalid_agent", "close with agents needs at least one subagent name.");
    case Error::TooManyAgents:
      return refuse("invalid_agent",
                    "close takes at most 256 subagent names at once. Split the list and try again.");
    case Error::InvalidMessage:
      return refuse("invalid_message",
                    "message must be 1 to 65536 bytes of valid text with no NUL character. Send it again "
                    "within that limit.");
    case Error::InvalidInstructions:
      return refuse("invalid_instructions",
                    "instructions must be 1 to 65536 bytes of valid text with no NUL character. Leave the "
                    "field out if you have none.");
    case Error::InvalidReport:
      return refuse("invalid_report",
                    "report must be \"final\", \"every_turn\", or \"never\". Leave the field out to keep the "
                    "rule it has, which is final until you change it.");
    case Error::InvalidModel:
      return refuse("invalid_model",
                    "model must be 1 to 1024 bytes of valid text with no control character and no space at "
                    "either end. Leave the field out to use the default.");
    case Error::InvalidProfile:
      return refuse("invalid_profile",
                    "profile must be 1 to 64 characters: lowercase letters, digits, \"-\" or \"_\". Leave "
                    "the field out to start in the main profile.");
    case Error::InvalidParentMessage:
      return refuse("invalid_parent_message",
                    "A message to \"parent\" takes only message. Send it without instructions, report, "
                    "model, effort or profile.");
    default:
      return refuse("invalid_effort",
                    "effort must be one word of up to 64 letters, digits, \"-\", \"_\" or \".\", such as "
                    "low, medium or high. Leave the field out to use the default.");
  }
}

// The fields of one call. The first mistake counts.
class Fields {
 public:
  explicit Fields(const json::Value& object) : object_(object) {}

  // Each TRY returns the first refusal, so the order decides what the model hears. {"action":
  // "stop", "model": "x"} is answered with unknown_field for model, and the missing agent isn't
  // mentioned, because names are checked before values.
  std::expected<SubagentRequest, Refusal> read() {
    SubagentRequest request{.action = TRY(readAction())};
    TRY(checkNames(request.action));
    const bool message = request.action == SubagentAction::message;
    const std::string_view word = actionNames[static_cast<std::size_t>(request.action)];
    // The presence of agents decides, not its content: an empty list goes this way too and isn't
    // answered as a missing agent.
    if (request.action == SubagentAction::close && object_.find("agents")) {
      request.agents = TRY(readAgents());
      return request;
    }
    const bool agentOptional =
        request.action == SubagentAction::wait || request.action == SubagentAction::status;
    // Only an absent agent is missing. An empty one passes this check for every action and becomes
    // the empty name, which is also what wait and status get when the field is left out.
    const auto agent = TRY(text("agent"));
    if (!agent && !agentOptional) {
      return std::unexpected(refuse(
          "missing_field", message
                               ? "message needs agent and message."
                               : fmt::format("{} needs agent{}.", word,
                                             request.action == SubagentAction::close ? " or agents" : "")));
    }
    request.agent = agent.value_or("");
    if (message) {
      request.instructions = present(TRY(text("instructions")));
      // Not passed through present, unlike the optional fields: an empty message was sent, so it
      // goes on to buildRequest instead of being reported as missing.
      const auto task = TRY(text("message"));
      if (!task) return std::unexpected(refuse("missing_field", "message needs agent and message."));
      request.message = *task;
      request.report = present(TRY(text("report")));
      request.model = present(TRY(text("model")));
      request.effort = present(TRY(text("effort")));
      request.profile = present(TRY(text("profile")));
    } else if (request.action == SubagentAction::deny) {
      // For deny the message is optional and travels as the note.
      request.note = present(TRY(text("message")));
    }
    return request;
  }

 private:
  template <class T>
  using Read = std::expected<T, Refusal>;

  // An empty string means the same as a field left out, since models fill in fields they don't
  // need.
  static std::optional<std::string> present(std::optional<std::string> text) {
    return text && text->empty() ? std::nullopt : std::move(text);
  }

  Read<SubagentAction> readAction() const {
    if (!object_.find("action")) {
      return std::unexpected(refuse(
          "missing_field",
          "action is required: \"message\" with agent and message, \"wait\", \"status\", or \"stop\" or "
          "\"close\" or \"approve\" or \"deny\" with agent."));
    }
    // The field is known to be there, and TRY has already returned if it isn't a string, so the
    // optional holds a value.
    const std::string word = *TRY(text("action"));
    const auto* found = std::ranges::find(actionNames, word);
    if (found != std::end(actionNames)) return static_cast<SubagentAction>(found - actionNames);
    return std::unexpected(refuse("invalid_enum",
                                  "action must be \"message\", \"wait\", \"status\", \"stop\", \"close\", "
                                  "\"approve\", or \"deny\"."));
  }

  // Models send every field of the schema, those that they don't need empty.
  Read<void> checkNames(SubagentAction action) const {
    // Agent is let through for every action, also for close with agents; readAgents refuses that
    // pair with a clearer answer.
    const auto takes = [action](std::string_view name) {
      if (name == "action" || name == "agent") return true;
      if (action == SubagentAction::message) return name != "agents";
      return (action == SubagentAction::close && name == "agents") ||
             (action == SubagentAction::deny && name == "message");
    };
    // A field that the action doesn't take is forgiven if it belongs to message and holds "" or
    // false. So wait with "model": "" passes, while "model": "x" is refused with the list of what
    // each action takes.
    for (const json::Member& field : *object_.object()) {
      if (takes(field.key)) continue;
      const std::string* said = field.value.string();
      const bool empty = (said && said->empty()) || field.value.boolean() == false;
      const bool known = std::ranges::find(messageFields, field.key) != std::end(messageFields);
      if (known && empty) continue;
      return std::unexpected(refuse(
          "unknown_field",
          fmt::format("{} does not apply to {}. message takes agent, message, instructions, report, model, "
                      "effort, and profile; wait and status take an optional agent; stop and approve take "
                      "agent; close takes agent or agents; deny takes agent and an optional message.",
                      field.key, actionNames[static_cast<std::size_t>(action)])));
    }
    return {};
  }

  // Three results: nothing when the field is absent, a copy when it is a string, and a refusal for
  // any other type.
  Read<std::optional<std::string>> text(std::string_view name) const {
    const json::Value* value = object_.find(name);
    if (!value) return std::nullopt;
    if (const std::string* text = value->string()) return *text;
    return std::unexpected(refuse("invalid_field_type", fmt::format("{} must be a string.", name)));
  }

  Read<std::vector<std::string>> readAgents() const {
    if (object_.find("agent")) {
      return std::unexpected(refuse("conflicting_fields", "close takes either agent or agents, not both."));
    }
    // A value that is no list and a list with a wrong entry end in the same refusal: the loop
    // clears the pointer at the first entry that isn't a string, so ["a", 3] is answered just like
    // "a".
    const json::Array* list = object_.find("agents")->array();
    std::vector<std::string> names;
    for (std::size_t at = 0; list && at < list->size(); ++at) {
      const std::string* name = (*list)[at].string();
      if (!name) {
        list = nullptr;
        break;
      }
      names.push_back(*name);
    }
    if (!list) return std::unexpected(refuse("invalid_field_type", "agents must be a list of strings."));
    return names;
  }

  const json::Value& object_;
};

// Goes from text to a checked request in three steps: parse the JSON, let Fields read names and
// types, then let buildRequest judge the values. Each step ends in a refusal the model can act on.
std::expected<SubagentRequest, Refusal> readRequest(std::string_view text) {
  const auto parsed = json::parse(text);
  if (!parsed) {
    return std::unexpected(refuse("invalid_json",
                                  "The arguments are not valid JSON. Send one JSON object with \"action\" "
                                  "and the fields that action takes."));
  }
  if (!parsed->object())
    return std::unexpected(refuse("invalid_field_type", "subagent arguments must be a JSON object."));
  // Fields may come wrapped in a "request" object. The wrapper is accepted only when it stands
  // alone, as otherwise it would be unclear which fields count.
  const json::Value* fields = &*parsed;
  if (const json::Value* inner = parsed->find("request")) {
    for (const json::Member& other : *parsed->object()) {
      if (other.key == "request") continue;
      return std::unexpected(refuse(
          "unknown_field", other.key + " cannot sit beside request. Put every field at the top level without "
                                       "request."));
    }
    if (!inner->object()) {
      return std::unexpected(refuse("invalid_field_type",
                                    "request must be an object. Put the fields at the top level instead."));
    }
    fields = inner;
  }
  // Fields looks into parsed without copying it, so reading has to finish while parsed is alive.
  // Both ways here have made sure that the value is an object, which checkNames relies on.
  SubagentRequest request = TRY(Fields(*fields).read());
  auto checked = tools::buildRequest(std::move(request));
  if (!checked) return std::unexpected(refusalOf(checked.error()));
  return std::move(*checked);
}

// One call that has passed every check. The request is const, so run carries out exactly what was
// read.
class SubagentCall final : public ToolRequest {
 public:
  explicit SubagentCall(SubagentRequest request) : request_(std::move(request)) {}

  // Wait and status only look; the other actions count as changes.
  bool readOnly() const override {
    return request_.action == SubagentAction::wait || request_.action == SubagentAction::status;
  }

  Result<ToolOutput> run(ToolContext& context) override {
    // The lack of a service is a refusal, not an Error, so the model gets an answer and can go on
    // by itself.
    if (!context.subagents) {
      return agentsTool::refusal("host_unavailable",
                                 "Subagents are not available in this session. Do the work yourself.");
    }
    // Names and settings only: the message and the instructions stay out of the trace.
    log::trace("subagent", "event=call action={} agent={} model={} effort={}",
               actionNames[static_cast<std::size_t>(request_.action)],
               request_.agent.empty() ? "none" : request_.agent, request_.model.value_or("none"),
               request_.effort.value_or("none"));
    return context.subagents->run(request_, context);
  }

 private:
  const SubagentRequest request_;
};

}  // namespace

// A refused call never becomes a ToolRequest. Its answer is written at once and returned as the
// error, in the same JSON form that a service's answers take.
ParsedCall tools::parseSubagent(ToolContext&, std::string_view arguments) {
  auto request = readRequest(arguments);
  if (request) return std::make_unique<SubagentCall>(std::move(*request));
  log::trace("subagent", "event=call_refused code={}", request.error().errorCode);
  return std::unexpected(agentsTool::write(request.error()));
}

// Writes one JSON object. The members ok, result and error_code are there in each answer, delivery
// and subagents only when there is something to say.
ToolOutput agentsTool::write(const Answer& answer) {
  // Indexed by Answer::Delivery. The empty first entry stands for none and keeps the others in
  // place; it is never written.
  constexpr std::string_view deliveries[] = {"", "queued", "applied", "not_applied"};
  // The error code alone decides: without one, the answer counts as a success, whatever its text
  // says.
  const bool ok = answer.errorCode.empty();
  ToolOutput output{.failed = !ok};
  json::JsonWriter out(output.text);
  out.beginObject().member("ok", ok).textOrNull("result", answer.text);
  out.textOrNull("error_code", answer.errorCode);
  if (answer.delivery != Answer::Delivery::none)
    out.member("delivery", deliveries[static_cast<std::size_t>(answer.delivery)]);
  if (!answer.subagents.empty()) {
    out.key("subagents").beginArray();
    for (const std::string& name : answer.subagents) out.value(name);
    out.endArray();
  }
  out.endObject();
  return output;
}

}  // namespace tarv
