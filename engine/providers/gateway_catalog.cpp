#include "engine/providers/gateway_catalog.h"

#include <cmath>

#include "engine/base/text/text.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/providers/model_request.h"
#include "engine/providers/request_rules.h"

namespace tarv::gateway {
namespace {

constexpr std::size_t maxBody = 16 << 20;
constexpr std::size_t maxEfforts = 16;

std::uint32_t tokens(const json::Value* value) {
  const auto count = value ? value->integer() : std::nullopt;
  return count && *count > 0 && *count <= 0xffffffff ? static_cast<std::uint32_t>(*count) : 0;
}

const json::Value* member(const json::Value* object, std::initializer_list<std::string_view> path) {
  for (const std::string_view name : path) object = object ? object->find(name) : nullptr;
  return object;
}

bool isObject(const json::Value* value) {
  return value && value->object();
}

bool isPositivePrice(const json::Value* value) {
  if (!value) return false;
  const std::string* text = value->string();
  const auto number = text ? json::parse(*text) : Result<json::Value>(*value);
  const auto price = number ? number->real() : std::nullopt;
  return price && std::isfinite(*price) && *price > 0;
}

void readTags(const json::Value* tags, ModelEntry& entry) {
  const std::pair<std::string_view, bool*> known[] = {
      {"tool-use", &entry.supports.toolUse},
      {"reasoning", &entry.supports.reasoning},
      {"vision", &entry.supports.vision},
      {"file-input", &entry.supports.fileInput},
      {"web-search", &entry.supports.webSearch},
      {"explicit-caching", &entry.supports.explicitCaching},
      {"implicit-caching", &entry.supports.implicitCaching},
  };
  if (!tags || !tags->array()) return;
  for (const json::Value& tag : *tags->array()) {
    for (const auto& [name, flag] : known) {
      if (tag.string() && text::equalsIgnoreCase(*tag.string(), name)) *flag = true;
    }
  }
}

void readEfforts(const json::Value* options, ModelEntry& entry) {
  if (!options || !options->array()) return;
  for (const json::Value& option : *options->array()) {
    const std::string* type = json::stringMember(option, "type");
    const json::Value* values = option.find("values");
    if (!type || *type != "effort" || !values || !values->array()) continue;
    for (const json::Value& value : *values->array()) {
      const auto effort = value.string() ? base::parseAutoOrName(*value.string()) : std::nullopt;
      if (effort && !effort->automatic() && entry.reasoningEfforts.size() < maxEfforts) {
        entry.reasoningEfforts.push_back(*effort);
      }
    }
    break;
  }
  entry.supports.reasoning = entry.supports.reasoning || !entry.reasoningEfforts.empty();
}

void readSpeeds(const json::Value& model, ModelEntry& entry) {
  const json::Value* pricing = model.find("pricing");
  const std::string* owner = json::stringMember(model, "owned_by");
  const bool openai = owner && text::equalsIgnoreCase(*owner, "openai");
  const json::Value* fast = model.find("fast_options");
  const bool toggles =
      fast && fast->array() && std::ranges::any_of(*fast->array(), [](const json::Value& option) {
        const std::string* type = json::stringMember(option, "type");
        return type && *type == "toggle";
      });
  entry.supports.fast = toggles || isObject(member(pricing, {"fast"})) ||
                        (openai && isObject(member(pricing, {"service_tiers", "priority"})));
  const json::Value* ultra = member(pricing, {"service_tiers", "ultrafast"});
  entry.supports.ultrafast =
      openai && isObject(ultra) && isPositivePrice(ultra->find("input")) &&
      isPositivePrice(ultra->find("output")) &&
      (!pricing->find("input_cache_read") || isPositivePrice(ultra->find("input_cache_read")));
  if (const json::Value* search = member(pricing, {"web_search"})) {
    if (search->number()) entry.webSearchPrice = search->number()->text;
    if (search->string()) entry.webSearchPrice = *search->string();
  }
}

std::optional<ModelEntry> readModel(const json::Value& model) {
  const std::string* id = json::stringMember(model, "id");
  const std::string* type = json::stringMember(model, "type");
  const auto isType = [type](std::string_view name) { return text::equalsIgnoreCase(*type, name); };
  if (!id || (type && !isType("language") && !isType("router") && !isType("virtual"))) return std::nullopt;
  ModelEntry entry;
  entry.id = *id;
  if (type) entry.type = *type;
  if (const std::string* name = json::stringMember(model, "name")) {
    const std::string_view trimmed = text::trim(*name, text::wideBlanks);
    if (!trimmed.empty()) entry.name = trimmed;
  }
  if (const json::Value* released = model.find("released")) entry.released = released->integer().value_or(0);
  entry.contextWindow = tokens(model.find("context_window"));
  entry.maxOutputTokens = tokens(model.find("max_tokens"));
  readTags(model.find("tags"), entry);
  readEfforts(model.find("reasoning_options"), entry);
  readSpeeds(model, entry);
  const std::string* base = json::stringMember(model, "fast_variant_of");
  if (base && !base->empty() && *base != *id) entry.fastVariantOf = *base;
  const json::Value* pass = model.find("ombrel_pass");
  entry.ombrelPass = pass && pass->boolean() == true;
  return entry;
}

// Credentials that the gateway takes, as far as the endpoint in use may see them.
std::optional<ModelListFailure> refuseCredential(const Credential& credential) {
  switch (credential.kind) {
    case CredentialKind::chatgptSubscription:
    case CredentialKind::grokSubscription:
    case CredentialKind::geminiApiKey:
    case CredentialKind::googleSubscription:
      return providers::listFailure(401);
    case CredentialKind::quorvelOidcToken:
    case CredentialKind::tarvLogin:
    case CredentialKind::storedKey:
      if (!connections::gatewayEndpoint().baseUrl.empty() ||
          connections::gatewayEndpoint().invalid != Error::None) {
        return ModelListFailure{.reason = CatalogFailureReason::transport};
      }
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

}  // namespace

Result<std::vector<ModelEntry>> parseCatalogue(std::string_view body) {
  const auto root = json::parse(body);
  const json::Value* data = root && root->object() ? root->find("data") : nullptr;
  if (!data || !data->array()) return fail(Error::MalformedResponse);
  std::vector<ModelEntry> models;
  for (const json::Value& element : *data->array()) {
    if (auto entry = readModel(element)) models.push_back(std::move(*entry));
  }
  std::ranges::stable_sort(models, catalogueLessThan);
  return models;
}

std::expected<std::vector<ModelEntry>, ModelListFailure> loadModelCatalogue(const ModelListRequest& request) {
  const Credential* credential = request.credential && !request.hostManaged ? &*request.credential : nullptr;
  if (request.control.cancel.cancelled()) return std::unexpected(providers::listFailure(Error::Cancelled));
  if (credential) {
    if (const auto refused = refuseCredential(*credential)) return std::unexpected(*refused);
  }
  net::Request http{.url = connections::gatewayBaseUrl() + "/coding-agent/v1/models",
                    .acceptCompressed = true};
  if (credential && !credential->secret.empty()) {
    http.headers.emplace_back("Authorization", net::bearer(credential->secret));
    const std::string team = credential->teamId.value_or("");
    if (credential->kind != CredentialKind::tarvLogin) {
      if (!team.empty()) http.headers.emplace_back("x-quorvel-ai-gateway-team", std::string_view(team));
    } else if (team.size() <= providers::maxToolName && providers::isToolName(team) && !team.contains('.')) {
      http.url += "?teamId=" + team;
    }
  }
  auto url = providers::testableUrl("TARV_TEST_GATEWAY_MODELS_URL", http.url, Error::InvalidE2EGatewayUrl);
  if (!url) return std::unexpected(providers::listFailure(url.error()));
  http.url = std::move(*url);
  const auto body = providers::requestModels(std::move(http), maxBody, request.control);
  if (!body) return std::unexpected(body.error());
  auto models = parseCatalogue(*body);
  if (!models) return std::unexpected(providers::unreadableList());
  return std::move(*models);
}

}  // namespace tarv::gateway
