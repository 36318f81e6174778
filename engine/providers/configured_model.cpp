#include "engine/providers/configured_model.h"

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxModelId = 1024;
constexpr std::size_t maxHeaderValue = 16384;  // of a key, too

bool isHeaderValue(std::string_view value) {
  return value.size() <= maxHeaderValue && text::isOneLine(value);
}

std::vector<ReasoningEffort> efforts(const ModelSpec& spec) {
  std::vector<ReasoningEffort> list;
  for (const EffortRequest& effort : spec.reasoningEfforts) {
    if (const auto parsed = base::parseAutoOrName(effort.effort)) list.push_back(*parsed);
  }
  return list;
}

}  // namespace

std::optional<ModelSpec> lookupModelSpec(const ConfiguredProvider& provider, std::string_view model) {
  if (model.size() > maxModelId) return std::nullopt;
  const auto entry = std::ranges::find(provider.modelMetadata, model, &ModelSpec::id);
  const bool described = entry != provider.modelMetadata.end();
  if (!provider.modelDefaults) return described ? std::optional(*entry) : std::nullopt;

  ModelSpec spec = *provider.modelDefaults;
  spec.id = model;
  if (!described) return spec;
  const auto prefer = [](auto& value, const auto& own) {
    if (own) value = own;
  };
  prefer(spec.request, entry->request);
  prefer(spec.contextWindow, entry->contextWindow);
  prefer(spec.maxOutputTokens, entry->maxOutputTokens);
  prefer(spec.supportsToolUse, entry->supportsToolUse);
  prefer(spec.supportsVision, entry->supportsVision);
  prefer(spec.outputLimitField, entry->outputLimitField);
  if (!entry->reasoningEfforts.empty()) spec.reasoningEfforts = entry->reasoningEfforts;
  return spec;
}

ModelEntry modelEntry(const ModelSpec& spec) {
  ModelEntry entry;
  entry.id = spec.id;
  entry.type = "language";
  entry.reasoningEfforts = efforts(spec);
  entry.contextWindow = spec.contextWindow.value_or(0);
  entry.maxOutputTokens = spec.maxOutputTokens.value_or(0);
  entry.supports.toolUse = spec.supportsToolUse.value_or(true);
  entry.supports.reasoning = !spec.reasoningEfforts.empty();
  entry.supports.vision = entry.supports.fileInput = spec.supportsVision.value_or(false);
  return entry;
}

ModelCapabilities modelCapabilities(const ConfiguredProvider& provider, std::string_view model) {
  // What nobody has described is tried: a server that takes no images or tools says so.
  const ModelCapabilities unknown{.supports = {.toolUse = true}, .images = ImageSupport::native};
  const auto spec = lookupModelSpec(provider, model);
  if (!spec) return unknown;
  ModelCapabilities known = connections::capabilitiesFor({modelEntry(*spec)}, spec->id, unknown);
  if (!spec->supportsVision) known.images = ImageSupport::native;
  return known;
}

WireOptions wireOptions(const ConfiguredProvider& provider, const ModelCallRequest& request, bool thinks) {
  WireOptions options{.sendToolChoice = provider.sendToolChoice};
  const auto spec = lookupModelSpec(provider, request.model.model);
  if (!spec) return options;
  options.reasons = thinks && !spec->reasoningEfforts.empty();
  options.contextWindow = spec->contextWindow;
  options.outputLimit = spec->outputLimitField.value_or(OutputLimitField::maxTokens);
  const std::vector<RequestField> base = spec->request.value_or(std::vector<RequestField>());
  std::vector<RequestField> chosen;
  if (request.options.effort) {
    const auto effort =
        std::ranges::find(spec->reasoningEfforts, request.options.effort->text(), &EffortRequest::effort);
    options.effortFound = effort != spec->reasoningEfforts.end();
    if (options.effortFound && thinks) chosen = effort->fields;
  }
  for (const RequestField& field : base) {
    if (std::ranges::find(chosen, field.key, &RequestField::key) == chosen.end())
      options.fields.push_back(field);
  }
  options.fields.insert(options.fields.end(), chosen.begin(), chosen.end());
  return options;
}

bool isUsableKey(std::string_view key) {
  return key.size() <= maxHeaderValue && std::ranges::all_of(key, [](char c) { return c > ' ' && c <= '~'; });
}

bool isAnthropicKey(const ConfiguredProvider& provider, std::string_view key) {
  return provider.protocol == Protocol::anthropicMessages && provider.auth == ConnectionAuth::bearer &&
         key.starts_with("sk-ant-api");
}

Result<std::vector<net::Header>> buildRequestHeaders(const ConfiguredProvider& provider,
                                                     const std::vector<net::Header>& extra) {
  std::vector<net::Header> headers;
  for (const HeaderBinding& binding : provider.headers) {
    const auto value =
        binding.text.empty() ? env::get(binding.env) : std::optional(std::string_view(binding.text));
    if (!value || value->empty()) return fail(Error::MissingConfiguredProviderHeader);
    if (!isHeaderValue(*value)) return fail(Error::InvalidConfiguredProviderHeader);
    headers.emplace_back(binding.name, *value);
  }
  const auto present = [&headers](std::string_view name) {
    return std::ranges::any_of(headers,
                               [name](auto& header) { return text::equalsIgnoreCase(header.name, name); });
  };
  for (const net::Header& header : extra) {
    if (present(header.name)) {
      log::trace("gateway", "event=configured_header_kept provider={} header={}", provider.name, header.name);
    } else {
      headers.push_back(header);
    }
  }
  if (provider.protocol == Protocol::anthropicMessages && !present("anthropic-version")) {
    headers.emplace_back("anthropic-version", std::string_view("2023-06-01"));
  }
  return headers;
}

}  // namespace tarv::providers
