/*
 * Turns the JSON description of a model into a ModelSpec, and refuses the whole description at the
 * first fault. parseModelSpec rejects unknown keys first and then reads the known ones in a fixed
 * order, whatever their order in the file. Extra request members, both the general ones and those
 * of each effort, go through parseRequestFields, which needs the protocol to tell which names the
 * encoders already use. The shared path records where a fault lies, so that the caller can name
 * the place.
 */
#include "engine/config/connections/model_spec.h"

#include <limits>
#include <span>

#include "engine/base/provider_ref.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"

namespace tarv::connections {
namespace {

// The fields of a request that the encoders write themselves.
std::span<const std::string_view> reservedFields(Protocol protocol) {
  // Keep each list in step with what the encoder of that protocol writes. A name left out here
  // could be set by a user and then appear twice in a request body.
  static constexpr std::string_view chat[] = {"model",
                                              "messages",
                                              "stream",
                                              "stream_options",
                                              "tools",
                                              "tool_choice",
                                              "parallel_tool_calls",
                                              "max_tokens",
                                              "max_completion_tokens",
                                              "response_format"};
  static constexpr std::string_view responses[] = {"model",
                                                   "input",
                                                   "instructions",
                                                   "stream",
                                                   "store",
                                                   "tools",
                                                   "tool_choice",
                                                   "parallel_tool_calls",
                                                   "max_output_tokens",
                                                   "include",
                                                   "text"};
  static constexpr std::string_view messages[] = {"model", "messages",    "system",    "stream",
                                                  "tools", "tool_choice", "max_tokens"};
  switch (protocol) {
    case Protocol::openaiChatCompletions:
      return chat;
    case Protocol::openaiResponses:
      return responses;
    case Protocol::anthropicMessages:
      return messages;
  }
  // Reached only by a value outside the enumerators; it reserves nothing.
  return {};
}

// Limits are 32 members, 128 bytes for a key, and 16384 bytes for keys and values together. The
// order of the members is kept.
Result<std::vector<RequestField>> parseRequestFields(const json::Value& value, Protocol protocol,
                                                     ConfigPath& path) {
  constexpr std::size_t mostFields = 32;
  constexpr std::size_t mostBytes = 16384;
  constexpr std::size_t mostLevels = 16;
  const json::Object* members = value.object();
  if (!members) return fail(Error::InvalidRequestFields);
  if (members->size() > mostFields) return fail(Error::LimitExceeded);

  std::vector<RequestField> fields;
  std::size_t bytes = 0;
  for (const json::Member& member : *members) {
    TRY(path.under(member.key, [&]() -> Result<> {
      if (member.key.empty()) return fail(Error::InvalidRequestFields);
      if (member.key.size() > 128) return fail(Error::LimitExceeded);
      // The list depends on the protocol: "input" is refused for openai-responses but passes for
      // openai-chat-completions.
      if (text::isOneOf(member.key, reservedFields(protocol))) return fail(Error::ReservedRequestField);
      // Checked before toText, so that a value nested too deeply is never turned into text.
      if (json::valueNestsDeeperThan(member.value, mostLevels)) return fail(Error::InvalidRequestFields);
      fields.push_back({member.key, json::toText(member.value)});
      // Counts the key and the compact text of its value: a key of 4 bytes with the value true
      // adds 8. The sum is tested after each member, so a total of exactly 16384 still passes.
      bytes += member.key.size() + fields.back().valueJson.size();
      if (bytes > mostBytes) return fail(Error::LimitExceeded);
      return {};
    }));
  }
  return fields;
}

// Each key is an effort and each value an object of request fields with limits of its own, so the
// byte limit holds for one effort and not for all together.
Result<std::vector<EffortRequest>> parseEfforts(const json::Value& value, Protocol protocol,
                                                ConfigPath& path) {
  const json::Object* members = value.object();
  if (!members) return fail(Error::InvalidObject);
  if (members->size() > 16) return fail(Error::LimitExceeded);
  std::vector<EffortRequest> efforts;
  for (const json::Member& member : *members) {
    TRY(path.under(member.key, [&]() -> Result<> {
      if (member.key.size() > 64) return fail(Error::LimitExceeded);
      const auto effort = base::parseAutoOrName(member.key);
      // Automatic is refused like a name that doesn't parse, since fields can only be tied to a
      // definite effort.
      if (!effort || effort->automatic()) return fail(Error::InvalidEffortLevel);
      // Hands on the same path, so that a bad field is reported inside its effort.
      auto fields = TRY(parseRequestFields(member.value, protocol, path));
      efforts.push_back({member.key, std::move(fields)});
      return {};
    }));
  }
  return efforts;
}

}  // namespace

Result<ModelSpec> parseModelSpec(Protocol protocol, std::string_view id, const json::Value& value,
                                 ConfigPath& path) {
  constexpr std::string_view known[] = {"context_window", "max_output_tokens", "output_limit_field",
                                        "request",        "reasoning_efforts", "supports_tool_use",
                                        "supports_vision"};
  const json::Object* members = value.object();
  if (!members) return fail(Error::InvalidObject);
  for (const json::Member& member : *members) {
    if (text::isOneOf(member.key, known)) continue;
    // The key stays on the path when this fails, because the caller reads the path to say which
    // key was unknown.
    path.push(member.key);
    return fail(Error::UnknownField);
  }

  // Every optional member starts unset, and a key that is missing from the JSON leaves it so. That
  // keeps "not said" apart from an explicit false.
  ModelSpec spec{.id = std::string(id)};
  // Reads one key when it is there.
  const auto read = [&](std::string_view key, auto take) -> Result<> {
    const json::Value* field = value.find(key);
    if (!field) return {};
    return path.under(key, [&] { return take(*field); });
  };
  // Makes a reader that stores a token count in `out`. It holds a reference, so `out` must live as
  // long as the reader; here that is a member of `spec`.
  const auto tokens = [](std::optional<std::uint32_t>& out) {
    return [&out](const json::Value& field) -> Result<> {
      const auto number = field.unsignedInteger();
      // The range is tested before the cast, which would otherwise turn 4294967296 into 0.
      if (!number || *number == 0 || *number > std::numeric_limits<std::uint32_t>::max()) {
        return fail(Error::InvalidModelMetadata);
      }
      out = static_cast<std::uint32_t>(*number);
      return {};
    };
  };
  const auto flag = [](std::optional<bool>& out) {
    return [&out](const json::Value& field) -> Result<> {
      out = field.boolean();
      // Tests whether a boolean was there and not its value, so false is accepted.
      if (!out) return fail(Error::InvalidModelMetadata);
      return {};
    };
  };

  // Must be read before max_output_tokens, whose check compares with it.
  TRY(read("context_window", tokens(spec.contextWindow)));
  TRY(read("max_output_tokens", [&](const json::Value& field) -> Result<> {
    TRY(tokens(spec.maxOutputTokens)(field));
    // Equal limits pass: with a window of 8192, an output limit of 8192 is accepted and 8193 is
    // not. Without a window there is nothing to compare.
    if (spec.contextWindow && *spec.maxOutputTokens > *spec.contextWindow)
      return fail(Error::InvalidModelMetadata);
    return {};
  }));
  TRY(read("output_limit_field", [&](const json::Value& field) -> Result<> {
    const std::string* name = field.string();
    // Only openai-chat-completions has a choice between two fields, so under another protocol even
    // a valid name is an error.
    if (!name || protocol != Protocol::openaiChatCompletions) return fail(Error::InvalidModelMetadata);
    if (*name == "max_tokens") {
      spec.outputLimitField = OutputLimitField::maxTokens;
    } else if (*name == "max_completion_tokens") {
      spec.outputLimitField = OutputLimitField::maxCompletionTokens;
    } else {
      return fail(Error::InvalidModelMetadata);
    }
    return {};
  }));
  TRY(read("request", [&](const json::Value& field) -> Result<> {
    // An empty object gives a list that is present but empty, unlike a missing key.
    spec.request = TRY(parseRequestFields(field, protocol, path));
    return {};
  }));
  TRY(read("reasoning_efforts", [&](const json::Value& field) -> Result<> {
    spec.reasoningEfforts = TRY(parseEfforts(field, protocol, path));
    return {};
  }));
  TRY(read("supports_tool_use", flag(spec.supportsToolUse)));
  TRY(read("supports_vision", flag(spec.supportsVision)));
  return spec;
}

}  // namespace tarv::connections
