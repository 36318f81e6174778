/*
 * Reads the `providers` object of settings or of a mod into checked connections, and stops at the
 * first fault. parseObject walks the members, parseDefinition checks the name, and a
 * DefinitionReader made for that one definition fills in the rest. Nearly every step shares one
 * ConfigPath, which on failure is left at the faulty key for the caller's message. A null `mod`
 * means that the text comes from settings, which changes the rules for the name google and for
 * relative programs.
 */
#include "engine/config/connections/provider_definition.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "engine/base/provider_ref.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/connections/base_url.h"
#include "engine/config/connections/model_spec.h"

namespace tarv {
namespace {

using text::isOneOf;

// Reads one definition; the members follow the order in which its keys are checked.
class DefinitionReader {
 public:
  // Keeps references to the value and the path, so both must outlive the reader. `mod` may be
  // null.
  DefinitionReader(const json::Value& value, const ModSource* mod, ConfigPath& path)
      : value_(value), mod_(mod), path_(path) {}

  // Call it once for each reader, since it moves the result out at the end.
  Result<ConfiguredProvider> read(std::string_view id) {
    TRY(checkKeys(
        value_, {"protocol", "base_url", "auth", "tool_choice_mode", "fetch_models", "reviewer_model",
                 "title_model", "vision_model", "headers", "timeouts", "model_defaults", "model_metadata"}));
    out_.name = id;
    // The protocol comes first because model_defaults and model_metadata are checked against it
    // further down.
    TRY(required("protocol", [&](const json::Value& field) { return readProtocol(field); }));
    TRY(required("base_url", [&](const json::Value& field) { return readBaseUrl(field); }));
    TRY(required("auth", [&](const json::Value& field) { return readAuth(field); }));
    TRY(optional("tool_choice_mode", [&](const json::Value& field) { return readToolChoiceMode(field); }));
    TRY(optional("fetch_models", [&](const json::Value& field) -> Result<> {
      // Asks whether the field is a boolean at all; false is a valid value.
      if (!field.boolean()) return fail(Error::InvalidConnectionOption);
      out_.fetchModels = *field.boolean();
      return {};
    }));
    TRY(readModelId("reviewer_model", out_.reviewerModel));
    TRY(readModelId("title_model", out_.titleModel));
    TRY(readModelId("vision_model", out_.visionModel));
    TRY(optional("headers", [&](const json::Value& field) { return readHeaders(field); }));
    TRY(optional("timeouts", [&](const json::Value& field) { return readTimeouts(field); }));
    TRY(optional("model_defaults", [&](const json::Value& field) -> Result<> {
      out_.modelDefaults = TRY(connections::parseModelSpec(out_.protocol, {}, field, path_));
      return {};
    }));
    TRY(optional("model_metadata", [&](const json::Value& field) { return readModelMetadata(field); }));
    if (mod_) {
      out_.modName = mod_->name;
      out_.modFolder = mod_->folder;
    }
    return std::move(out_);
  }

 private:
  using Keys = std::initializer_list<std::string_view>;

  // Also proves that the value is an object, so that later lookups only have to deal with missing
  // keys.
  Result<> checkKeys(const json::Value& value, Keys known) {
    const json::Object* members = value.object();
    if (!members) return fail(Error::InvalidObject);
    for (const json::Member& member : *members) {
      if (isOneOf(member.key, known)) continue;
      // Left on the path on purpose, so that the message can name the unknown key.
      path_.push(member.key);
      return fail(Error::UnknownField);
    }
    return {};
  }

  // Does nothing when the key is missing, so the member of `out_` keeps its default.
  template <class Read>
  Result<> optional(std::string_view key, Read read) {
    const json::Value* field = value_.find(key);
    if (!field) return {};
    return path_.under(key, [&] { return read(*field); });
  }

  template <class Read>
  Result<> required(std::string_view key, Read read) {
    if (value_.find(key)) return optional(key, read);
    // There is no field to descend into, so the missing key is put on the path by hand.
    path_.push(key);
    return fail(Error::MissingField);
  }

  Result<> readProtocol(const json::Value& field) {
    for (const Protocol protocol :
         {Protocol::openaiChatCompletions, Protocol::openaiResponses, Protocol::anthropicMessages}) {
      // Compares with protocolName, so the spelling accepted here and the one in the digest can't
      // drift apart. The match is exact, including case.
      if (field.string() && *field.string() == connections::protocolName(protocol)) {
        out_.protocol = protocol;
        return {};
      }
    }
    return fail(Error::InvalidProtocol);
  }

  Result<> readBaseUrl(const json::Value& field) {
    if (!field.string()) return fail(Error::InvalidBaseUrl);
    TRY(connections::checkBaseUrl(*field.string()));
    out_.baseUrl = *field.string();
    if (out_.baseUrl.ends_with('/')) out_.baseUrl.pop_back();
    return {};
  }

  // Each type allows only its own key: a surplus `env` or `command` is an error and isn't ignored,
  // so a definition can't leave open which one counts.
  Result<> readAuth(const json::Value& field) {
    TRY(checkKeys(field, {"type", "env", "command"}));
    const json::Value* type = field.find("type");
    const json::Value* env = field.find("env");
    const json::Value* command = field.find("command");
    const auto missing = [&](std::string_view key) {
      path_.push(key);
      return fail(Error::MissingField);
    };
    if (!type) return missing("type");
    if (!type->string()) return fail(Error::InvalidAuth);

    if (*type->string() == "none") {
      if (env || command) return fail(Error::InvalidAuth);
      out_.auth = ConnectionAuth::none;
      return {};
    }
    if (*type->string() == "bearer") {
      if (command) return fail(Error::InvalidAuth);
      if (!env) return missing("env");
      out_.auth = ConnectionAuth::bearer;
      // Under the path of "env", so that a bad name is reported there and not at the auth object.
      return path_.under("env", [&] { return readEnvironmentName(*env, out_.authEnv); });
    }
    if (*type->string() == "command") {
      if (env) return fail(Error::InvalidAuth);
      if (!command) return missing("command");
      out_.auth = ConnectionAuth::command;
      return path_.under("command", [&] { return readCommand(*command); });
    }
    return fail(Error::InvalidAuth);
  }

  // Used for the bearer key and for headers. `out` is written only when the name passes.
  Result<> readEnvironmentName(const json::Value& field, std::string& out) {
    const std::string* name = field.string();
    if (!name) return fail(Error::InvalidEnvironmentName);
    if (name->size() > 128) return fail(Error::LimitExceeded);
    // The test for an empty name must come first, as front() needs a character. "API_KEY_2"
    // passes, "2_KEY" does not.
    if (name->empty() || text::isDigit(name->front()) || !std::ranges::all_of(*name, text::isWordChar)) {
      return fail(Error::InvalidEnvironmentName);
    }
    out = *name;
    return {};
  }

  // Takes 1 to 16 strings of 1 to 1024 bytes, the program first.
  Result<> readCommand(const json::Value& field) {
    const json::Array* items = field.array();
    if (!items || items->empty()) return fail(Error::InvalidAuth);
    if (items->size() > 16) return fail(Error::LimitExceeded);
    for (const json::Value& item : *items) {
      const std::string* argument = item.string();
      if (!argument || argument->empty()) return fail(Error::InvalidAuth);
      if (argument->size() > 1024) return fail(Error::LimitExceeded);
      // Arguments reach a program as C strings, which end at the first NUL, so the rest would be
      // lost.
      if (argument->find('\0') != std::string::npos) return fail(Error::InvalidAuth);
      out_.authCommand.push_back(*argument);
    }
    // Only the first entry is a program; arguments are kept as written, even when they look like
    // paths.
    out_.authCommand[0] = TRY(resolveProgram(out_.authCommand[0]));
    return {};
  }

  // A bare name or an absolute path; in a mod also a path that stays inside the mod.
  Result<std::string> resolveProgram(const std::string& program) {
    if (program.starts_with('/')) return program;
    // A name without a slash is stored as it is, with no check that such a program exists.
    if (!program.contains('/')) {
      if (mod_ && (program == "." || program == "..")) return fail(Error::InvalidAuth);
      return program;
    }
    // A relative path with a slash has a fixed base only in a mod. In settings it is refused, and
    // so is a path that ends in a slash, which would name a folder.
    if (!mod_ || program.ends_with('/')) return fail(Error::InvalidAuth);
    const std::filesystem::path relative = program;
    // Looks at whole path components: "bin/../key" is refused, while "a..b/key" passes.
    if (std::ranges::find(relative, "..") != relative.end()) return fail(Error::InvalidAuth);
    // For a mod in /mods/x, "./bin/key" becomes "/mods/x/bin/key".
    return (mod_->folder / relative).lexically_normal().string();
  }

  Result<> readToolChoiceMode(const json::Value& field) {
    const std::string* mode = field.string();
    if (!mode || (*mode != "omit" && *mode != "send")) return fail(Error::InvalidToolChoiceMode);
    out_.sendToolChoice = *mode == "send";
    return {};
  }

  // For keys that hold a model id; a missing key leaves `out` unset.
  Result<> readModelId(std::string_view key, std::optional<std::string>& out) {
    return optional(key, [&](const json::Value& field) -> Result<> {
      if (!field.string()) return fail(Error::InvalidModelId);
      TRY(connections::validateModelId(*field.string()));
      out = *field.string();
      return {};
    });
  }

  Result<> readHeaders(const json::Value& field) {
    const json::Object* members = field.object();
    if (!members) return fail(Error::InvalidObject);
    if (members->size() > 16) return fail(Error::LimitExceeded);
    for (const json::Member& member : *members) {
      TRY(path_.under(member.key, [&] { return readHeader(member.key, member.value); }));
    }
    return {};
  }

  // The length is tested before the characters, so a name that is too long gives LimitExceeded and
  // not InvalidHeaderName.
  Result<> readHeader(const std::string& name, const json::Value& value) {
    const auto isName = [&](std::string_view other) { return text::equalsIgnoreCase(name, other); };
    if (name.size() > 64) return fail(Error::LimitExceeded);
    // The signs listed are those that HTTP allows in a header name beside letters and digits.
    if (!text::isName(name, 64, "!#$%&'*+-.^_`|~")) return fail(Error::InvalidHeaderName);
    if (connections::isReservedHeaderName(name)) return fail(Error::ReservedHeader);
    // JSON keys differ by case but header names do not, so "X-Team" and "x-team" would be the same
    // header sent twice.
    if (std::ranges::any_of(out_.headers, isName, &HeaderBinding::name)) return fail(Error::DuplicateField);

    if (const std::string* text = value.string()) {
      constexpr std::size_t longest = 1024;
      // Printable ASCII only. A line break in the value would end the header and begin another.
      const auto isPlain = [](char c) { return c >= ' ' && c <= '~'; };
      if (text->empty() || text->size() > longest || !std::ranges::all_of(*text, isPlain))
        return fail(Error::InvalidHeader);
      // A literal leaves `env` empty, and the object form below leaves `text` empty; that is how
      // the two are told apart.
      out_.headers.push_back({.name = name, .text = *text});
      return {};
    }
    if (!value.object()) return fail(Error::InvalidHeader);
    TRY(checkKeys(value, {"env"}));
    const json::Value* env = value.find("env");
    if (!env) {
      path_.push("env");
      return fail(Error::MissingField);
    }
    HeaderBinding header{.name = name};
    TRY(path_.under("env", [&] { return readEnvironmentName(*env, header.env); }));
    out_.headers.push_back(std::move(header));
    return {};
  }

  Result<> readTimeouts(const json::Value& field) {
    TRY(checkKeys(field, {"connect_ms", "first_response_ms", "stall_ms"}));
    const auto read = [&](std::string_view key, std::optional<std::uint32_t>& out) -> Result<> {
      const json::Value* value = field.find(key);
      if (!value) return {};
      return path_.under(key, [&]() -> Result<> {
        const auto number = value->unsignedInteger();
        // From 1 ms to 24 hours. Zero is refused, so it can't serve as a way to switch a timeout
        // off; leaving the key out keeps it unset.
        if (!number || *number < 1 || *number > 86400000) return fail(Error::InvalidTimeout);
        out = static_cast<std::uint32_t>(*number);
        return {};
      });
    };
    TRY(read("connect_ms", out_.timeouts.connectMs));
    TRY(read("first_response_ms", out_.timeouts.firstResponseMs));
    return read("stall_ms", out_.timeouts.stallMs);
  }

  Result<> readModelMetadata(const json::Value& field) {
    const json::Object* members = field.object();
    if (!members) return fail(Error::InvalidObject);
    if (members->size() > 256) return fail(Error::LimitExceeded);
    for (const json::Member& member : *members) {
      TRY(path_.under(member.key, [&]() -> Result<> {
        // This also refuses an empty key, which matters because an empty id in a ModelSpec means
        // all models.
        TRY(connections::validateModelId(member.key));
        out_.modelMetadata.push_back(
            TRY(connections::parseModelSpec(out_.protocol, member.key, member.value, path_)));
        return {};
      }));
    }
    return {};
  }

  const json::Value& value_;
  const ModSource* mod_;
  // Shared with the caller, which reads it after a failure.
  ConfigPath& path_;
  ConfiguredProvider out_;
};

// A connection's name: a letter, then letters, digits, "_" and "-", at most 64; not gateway, codex or grok.
// Errors: LimitExceeded, InvalidProviderId, ReservedProviderId.
Result<> validateProviderId(std::string_view id) {
  TRY(base::checkCustomName(id));
  // Case is ignored, so "Codex" is refused too. The name google is missing here because settings
  // and mods treat it differently.
  for (const std::string_view own : {"gateway", "codex", "grok"}) {
    if (text::equalsIgnoreCase(id, own)) return fail(Error::ReservedProviderId);
  }
  return {};
}

}  // namespace

// Keeps custom headers away from those that belong to the request itself, whatever their case.
bool connections::isReservedHeaderName(std::string_view name) {
  constexpr std::string_view reserved[] = {"host",           "authorization", "content-type",
                                           "content-length", "accept",        "accept-encoding",
                                           "user-agent",     "connection",    "transfer-encoding"};
  return std::ranges::any_of(reserved, [name](auto other) { return text::equalsIgnoreCase(name, other); });
}

Result<ConfiguredProvider> connections::parseDefinition(std::string_view id, const json::Value& value,
                                                        const ModSource* mod, ConfigPath& path) {
  TRY(validateProviderId(id));
  // For a mod this is an error, and parseObject then fails for all of that mod's connections.
  if (mod && text::equalsIgnoreCase(id, "google")) return fail(Error::ReservedProviderId);
  return DefinitionReader(value, mod, path).read(id);
}

Result<ConfiguredProviderSet> connections::parseObject(const json::Value& value, const ModSource* mod,
                                                       ConfigPath& path) {
  const json::Object* members = value.object();
  if (!members) return fail(Error::InvalidObject);
  // Counts every member, including those named google that are skipped below.
  if (members->size() > mostConfiguredProviders) return fail(Error::LimitExceeded);
  ConfiguredProviderSet set;
  for (const json::Member& member : *members) {
    // In settings such a connection costs only a warning, so the others still load. Its definition
    // isn't read, so faults in it aren't reported.
    if (!mod && text::equalsIgnoreCase(member.key, "google")) {
      set.warnings.push_back(fmt::format(
          "providers.{}: google is now tarv's own provider; rename this connection to keep using it",
          member.key));
      continue;
    }
    set.providers.push_back(
        TRY(path.under(member.key, [&] { return parseDefinition(member.key, member.value, mod, path); })));
  }
  return set;
}

Result<> connections::validateModelId(std::string_view id) {
  if (id.size() > 1024) return fail(Error::LimitExceeded);
  // The test for an empty id stands before front() and back(), which need a character. Spaces
  // inside an id are fine: "my model" passes, "model " does not.
  if (id.empty() || !text::isOneLine(id) || id.front() == ' ' || id.back() == ' ' || !utf8::isValid(id)) {
    return fail(Error::InvalidModelId);
  }
  return {};
}

}  // namespace tarv
