/*
 * Converts between a session's values and the JSON text that is kept for them. Bindings and
 * permissions go both ways, while token usage is only read here and recovery state only written.
 * Fixed name tables tie enum numbers to stored words, so their order has to follow the enums.
 * Permission rules are checked as a whole by one function, before writing and again after reading.
 */
#include "engine/sessions/stored_values.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "engine/base/digest/base64.h"
#include "engine/base/files/durable.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/recovery_notice.h"

namespace tarv::sessions {
namespace {

using json::JsonWriter;
using json::Value;

// The position is the number of the ProviderKind, in both directions: kind 2 is written as the
// third name and read back as kind 2. Reordering would make stored names mean other kinds. custom
// has no entry, so it must not be used as an index.
constexpr std::string_view builtInNames[] = {"gateway", "codex", "grok", "google"};
constexpr std::string_view noModel = "(no model selected)";
constexpr std::string_view permissionKinds[] = {"command", "file_mutation", "structured_tool"};
// Holds for writing and reading, so a text that was written isn't refused for its size when read.
constexpr std::size_t maxPermissionBytes = 1'048'576;

Result<std::string> requireString(const Value& object, std::string_view name) {
  const Value* value = object.find(name);
  if (!value || !value->string()) return fail(Error::InvalidSessionFormat);
  return *value->string();
}

Result<bool> requireBool(const Value& object, std::string_view name) {
  const Value* value = object.find(name);
  if (!value || !value->boolean()) return fail(Error::InvalidSessionFormat);
  return *value->boolean();
}

// A newer tarv may have stored others, too.
bool hasAll(const Value& object, std::initializer_list<std::string_view> names) {
  // Asks for presence alone; the types are checked where the members are read.
  return std::ranges::all_of(names, [&](auto name) { return object.find(name); });
}

bool permissionsValid(const PermissionState& state) {
  // A next generation of 0 is refused even without rules, since no generation could lie below it.
  if (state.rules.size() > 1024 || state.nextGeneration == 0) return false;
  std::set<std::uint64_t> ids;
  // The views point into state.rules, which doesn't change during the check. The decision is not
  // part of the key, so one action of a kind can't be both allowed and denied.
  std::set<std::pair<StoredPermission::Kind, std::string_view>> actions;
  return std::ranges::all_of(state.rules, [&](const StoredPermission& rule) {
    auto fits = [](std::string_view text) { return !text.empty() && text.size() <= 4096; };
    // With nextGeneration 5, a rule with id 3 and generation 4 passes; generation 5 fails, and so
    // does id 5 with generation 4.
    return rule.id > 0 && rule.id <= rule.generation && rule.generation < state.nextGeneration &&
           fits(rule.canonical) && fits(rule.display) && rule.digest == digest::sha256(rule.canonical) &&
           ids.insert(rule.id).second && actions.emplace(rule.kind, rule.canonical).second;
  });
}

// Bytes that are no text are kept as base64.
void writeBytes(JsonWriter& writer, std::string_view bytes) {
  if (utf8::isValid(bytes))
    writer.value(bytes);
  else
    writer.beginObject().member("encoding", "base64").member("data", base64::encode(bytes)).endObject();
}

// Undoes writeBytes: a string is taken as it is, an object must name base64 as its encoding. A
// missing member or another encoding gives nothing, which parsePermissions treats as an error.
std::optional<std::string> readBytes(const Value* value) {
  if (!value) return std::nullopt;
  if (value->string()) return *value->string();
  const Value* encoding = value->find("encoding");
  const Value* data = value->find("data");
  if (!encoding || !encoding->string() || *encoding->string() != "base64" || !data || !data->string())
    return std::nullopt;
  return base64::decode(*data->string());
}

}  // namespace

std::optional<digest::Bytes32> digestFromHex(std::string_view text) {
  digest::Bytes32 bytes;
  // A byte takes two digits, so 32 bytes need 64 characters; other lengths are refused before the
  // text is indexed.
  if (text.size() != 2 * bytes.size()) return std::nullopt;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    int high = text::hexValue(text[2 * i]);
    int low = text::hexValue(text[2 * i + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    // The digits a and 3 give 10 << 4 | 3 = 163, that is 0xa3.
    bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
  }
  return bytes;
}

Result<Value> providerToJson(const ProviderRef& provider) {
  if (provider.kind != ProviderKind::custom)
    return Value(builtInNames[static_cast<std::size_t>(provider.kind)]);
  // A custom provider can't be written without its digest, because providerFromJson demands a
  // binding.
  if (!provider.digest) return fail(Error::WriteFailed);
  return Value(json::Object{{"name", provider.name},
                            {"binding", fmt::format("{:02x}", fmt::join(*provider.digest, ""))}});
}

Result<ProviderRef> providerFromJson(const Value& value) {
  // A string means a built-in provider, an object a custom one.
  if (const std::string* name = value.string()) {
    const auto* found = std::ranges::find(builtInNames, *name);
    if (found == std::end(builtInNames)) return fail(Error::InvalidDurableField);
    return ProviderRef{.kind = static_cast<ProviderKind>(found - builtInNames)};
  }
  const Value* name = value.find("name");
  const Value* binding = value.find("binding");
  if (!name || !name->string() || !binding || !binding->string() || !base::checkCustomName(*name->string()))
    return fail(Error::InvalidDurableField);
  auto digest = digestFromHex(*binding->string());
  if (!digest) return fail(Error::InvalidDurableField);
  return ProviderRef{ProviderKind::custom, *name->string(), *digest};
}

Result<std::string> writeBinding(const SessionBinding& binding,
                                 const std::optional<std::string>& instructions) {
  std::string out;
  JsonWriter writer(out);
  writer.beginObject().member("provider", TRY(providerToJson(binding.model.provider)));
  writer.member("model", binding.model.model).member("effort", binding.effort.text());
  writer.member("fast_mode", binding.fast);
  // Left out when false; parseBinding then keeps the default of the field.
  if (binding.ultrafast) writer.member("ultrafast_mode", true);
  writer.member("instructions", instructions).endObject();
  return out;
}

Result<StoredBinding> parseBinding(std::string_view text) {
  Value value = TRY(json::parse(text));
  if (!value.object()) return fail(Error::InvalidSessionFormat);
  StoredBinding stored;
  // Anything but a string, null included, leaves the instructions empty.
  if (const Value* instructions = value.find("instructions"))
    if (instructions->string()) stored.instructions = *instructions->string();
  value.remove("instructions");

  SessionBinding& binding = stored.binding;
  std::string_view modelMember = "model";
  // Three forms are read: connection_id with model_id, provider with model, or model without a
  // provider. The first and last set no provider, so the binding keeps its default. One of the two
  // id members is enough to choose the first form, which then demands both.
  if (value.find("connection_id") || value.find("model_id")) {
    modelMember = "model_id";
    if (!hasAll(value, {"connection_id", modelMember, "effort", "fast_mode"}))
      return fail(Error::InvalidSessionFormat);
    if (TRY(requireString(value, "connection_id")) != "quorvel") return fail(Error::InvalidDurableField);
  } else if (const Value* provider = value.find("provider")) {
    if (!hasAll(value, {"provider", modelMember, "effort", "fast_mode"}))
      return fail(Error::InvalidSessionFormat);
    binding.model.provider = TRY(providerFromJson(*provider));
  } else if (!hasAll(value, {modelMember, "effort", "fast_mode"})) {
    return fail(Error::InvalidSessionFormat);
  }

  binding.model.model = TRY(requireString(value, modelMember));
  ProviderKind kind = binding.model.provider.kind;
  // Has to come before validateField, so that the field check sees the replacement. For gateway
  // and google an empty name stays empty.
  if (binding.model.model.empty() && kind != ProviderKind::gateway && kind != ProviderKind::google)
    binding.model.model = noModel;
  if (!durable::validateField(binding.model.model)) return fail(Error::InvalidDurableField);
  auto effort = base::parseAutoOrName(TRY(requireString(value, "effort")));
  if (!effort) return fail(Error::InvalidDurableField);
  binding.effort = std::move(*effort);
  binding.fast = TRY(requireBool(value, "fast_mode"));
  if (value.find("ultrafast_mode")) binding.ultrafast = TRY(requireBool(value, "ultrafast_mode"));
  return stored;
}

Result<std::string> writePermissions(const PermissionState& state) {
  // The same check runs after reading, so a state that would be refused then is not written.
  if (!permissionsValid(state)) return fail(Error::InvalidPermissionState);
  std::string out;
  JsonWriter writer(out);
  writer.beginObject().member("schema_version", 2).member("next_generation", state.nextGeneration);
  writer.key("rules").beginArray();
  // The digest is not stored, as parsePermissions computes it again from the canonical bytes.
  for (const StoredPermission& rule : state.rules) {
    writer.beginObject().member("id", rule.id);
    writer.member("kind", permissionKinds[static_cast<std::size_t>(rule.kind)]);
    writeBytes(writer.key("canonical"), rule.canonical);
    writeBytes(writer.key("display_identity"), rule.display);
    writer.member("decision", rule.deny ? "deny" : "allow").member("generation", rule.generation).endObject();
  }
  writer.endArray().endObject();
  // Measured on the finished text, since escapes and base64 make it longer than the bytes: 3 bytes
  // become 4 characters in base64.
  if (out.size() > maxPermissionBytes) return fail(Error::PermissionStateTooLarge);
  return out;
}

Result<PermissionState> parsePermissions(std::string_view text) {
  if (text.empty() || text.size() > maxPermissionBytes) return fail(Error::PermissionStateTooLarge);
  auto value = json::parse(text);
  const Value* rules = value ? value->find("rules") : nullptr;
  const Value* next = value ? value->find("next_generation") : nullptr;
  if (!rules || !rules->array() || !next || !next->unsignedInteger())
    return fail(Error::InvalidPermissionState);
  PermissionState state{.nextGeneration = *next->unsignedInteger()};
  for (const Value& stored : *rules->array()) {
    const Value* id = stored.find("id");
    const Value* generation = stored.find("generation");
    const Value* kind = stored.find("kind");
    const Value* decision = stored.find("decision");
    auto canonical = readBytes(stored.find("canonical"));
    auto display = readBytes(stored.find("display_identity"));
    if (!id || !id->unsignedInteger() || !generation || !generation->unsignedInteger() || !kind ||
        !kind->string() || !decision || !decision->string() || !canonical || !display)
      return fail(Error::InvalidPermissionState);
    const auto* name = std::ranges::find(permissionKinds, *kind->string());
    bool deny = *decision->string() == "deny";
    // An unknown kind or decision fails the whole state, so no other word is read as allow.
    if (name == std::end(permissionKinds) || (!deny && *decision->string() != "allow"))
      return fail(Error::InvalidPermissionState);
    state.rules.push_back({.id = *id->unsignedInteger(),
                           .generation = *generation->unsignedInteger(),
                           .kind = static_cast<StoredPermission::Kind>(name - permissionKinds),
                           .canonical = *canonical,
                           .digest = digest::sha256(*canonical),
                           .display = std::move(*display),
                           .deny = deny});
  }
  // Catches what no single rule shows, such as a repeated id or a generation that is not below
  // next_generation.
  if (!permissionsValid(state)) return fail(Error::InvalidPermissionState);
  return state;
}

namespace {

// Ties a stored name to the field it fills, so a new count needs one more entry and no change to
// parseUsage.
struct UsageMember {
  std::string_view name;
  std::optional<std::uint64_t> TokenUsage::*count;
};
constexpr UsageMember usageMembers[] = {{"input_tokens", &TokenUsage::input},
                                        {"output_tokens", &TokenUsage::output},
                                        {"cache_read_tokens", &TokenUsage::cacheRead},
                                        {"cache_write_tokens", &TokenUsage::cacheWrite},
                                        {"reasoning_tokens", &TokenUsage::reasoning}};

}  // namespace

std::optional<TokenUsage> parseUsage(std::string_view text) {
  auto value = json::parseObject(text);
  if (!value) return std::nullopt;
  TokenUsage usage;
  // A missing count stays empty, which differs from 0: from {"input_tokens":12} input becomes 12
  // and the other four have no value.
  for (const UsageMember& member : usageMembers)
    if (const Value* count = value->find(member.name)) usage.*member.count = count->unsignedInteger();
  return usage;
}

std::string writeRecoveryState(const ModelRecovery& recovery) {
  // Indexed by the number of recovery.kind; a number past the end is cut to 4, so 7 would be
  // written as failed.
  constexpr std::string_view states[] = {"waiting", "retrying", "need_user", "recovered", "failed"};
  std::string out;
  JsonWriter writer(out);
  writer.beginObject().member("state",
                              states[std::min<std::size_t>(static_cast<std::size_t>(recovery.kind), 4)]);
  writer.member("attempt", recovery.attempts);
  // cause, need and message are left out when there is nothing to say, so a reader must expect
  // them to be missing.
  if (recovery.cause) writer.member("cause", failureClassName(*recovery.cause));
  if (recovery.need) writer.member("need", needUserName(*recovery.need));
  if (const std::string text = conversation::recoveryNotice(recovery); !text.empty())
    writer.member("message", text);
  writer.endObject();
  return out;
}

}  // namespace tarv::sessions
