/*
 * Formats a finished ModelsReport, as lines for a terminal or as one line of JSON, without
 * fetching or printing anything. Both forms go through the models first and the configured
 * connections after them, and share the rule for a model's source. The notice about hidden or
 * configured models is for people; JSON carries just the private_models_hidden flag. Text from
 * outside is sanitized in the terminal form.
 */
#include "engine/commands/models_report.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/config/connections/provider_names.h"

namespace tarv::models {
namespace {

using text::sanitized;

// What a model of this provider is marked with; the gateway's are not.
std::string sourceOf(const ProviderRef& provider) {
  // An empty answer means no mark: reportText then leaves out the " · " and writeModel the
  // "source" member.
  switch (provider.kind) {
    case ProviderKind::gateway:
      return {};
    case ProviderKind::custom:
      return provider.name;
    default:
      return std::string(connections::accountLabel(provider.kind));
  }
}

// Unlike sourceOf it has a word for the gateway too, since the sentence about an empty list must
// name something.
std::string_view emptyListSource(ProviderKind kind) {
  return kind == ProviderKind::gateway  ? "gateway"
         : kind == ProviderKind::custom ? "configured provider"
                                        : connections::accountLabel(kind);
}

std::string noticeOf(const ModelsReport& report) {
  // Custom providers are settled first, so the lines below are about the public catalog. There a
  // known reason for an unused sign-in replaces the advice to sign in.
  if (report.provider.kind == ProviderKind::custom)
    return "Models from settings and, with fetch_models, the server; explicit model IDs need no catalog.";
  if (!report.privateModelsHidden) return {};
  if (!report.whyHidden.empty()) return "Using the public model catalog. " + report.whyHidden;
  return "Using the public model catalog; sign in with Quorvel or use an AI Gateway API key for team-private "
         "models.";
}

// Ends each line itself. A connection "local" from settings with models a and b gives "[models]
// local (settings): 2 declared", then " - a" and " - b".
std::string connectionText(const ConfiguredProvider& connection) {
  std::string out = fmt::format(
      "[models] {} {}: ", sanitized(connection.name),
      connection.modName ? fmt::format("(mod {})", sanitized(*connection.modName)) : "(settings)");
  if (connection.modelMetadata.empty()) return out + "no models declared\n";
  out += fmt::format("{} declared\n", connection.modelMetadata.size());
  for (const ModelSpec& spec : connection.modelMetadata) out += fmt::format(" - {}\n", sanitized(spec.id));
  return out;
}

// Only OpenAI's models behind the gateway have the fastest tier.
bool isUltrafast(const ModelsReport& report, const ModelEntry& model) {
  // The flag alone is not enough: a model that supports the tier still gives false when reached
  // through another provider, or when its gateway id lacks the "openai/" prefix.
  return model.supports.ultrafast && report.provider.kind == ProviderKind::gateway &&
         model.id.starts_with("openai/");
}

void writeModel(json::JsonWriter& out, const ModelsReport& report, const ModelEntry& model) {
  // A model's efforts beyond the first 16 are left out, and nothing in the output says so.
  constexpr std::size_t mostEfforts = 16;
  out.beginObject().member("id", model.id);
  if (const std::string source = sourceOf(report.provider); !source.empty()) out.member("source", source);
  out.member("name", model.name).key("efforts").beginArray();
  for (std::size_t i = 0; i < std::min(model.reasoningEfforts.size(), mostEfforts); ++i)
    out.value(model.reasoningEfforts[i].text());
  out.endArray().member("fast", model.supports.fast).member("ultrafast", isUltrafast(report, model));
  out.endObject();
}

void writeConnection(json::JsonWriter& out, const ConfiguredProvider& connection) {
  // The source here is where the connection was declared, not a provider's label as in writeModel.
  out.beginObject().member("name", connection.name).member("source", connection.modName ? "mod" : "settings");
  out.memberOrNull("mod", connection.modName).key("ids").beginArray();
  for (const ModelSpec& spec : connection.modelMetadata) out.value(spec.id);
  out.endArray().endObject();
}

}  // namespace

std::string reportText(const ModelsReport& report) {
  std::string out;
  // Until the notice is added, out has no line break at its end: models and notice each put one in
  // front, and a single one closes the block. The connections that follow bring their own.
  if (report.models.empty()) {
    out = fmt::format("[models] no models returned by {}", emptyListSource(report.provider.kind));
  } else {
    out = fmt::format("[models] {} available", report.models.size());
    const std::string source = sourceOf(report.provider);
    for (const ModelEntry& model : report.models) {
      out += "\n - " + sanitized(model.id);
      if (!source.empty()) out += " · " + sanitized(source);
    }
  }
  if (const std::string notice = noticeOf(report); !notice.empty())
    out += fmt::format("\n[models] {}", notice);
  out += '\n';
  for (const ConfiguredProvider& connection : report.connections) out += connectionText(connection);
  if (!report.connections.empty()) out += "[models] use one with tarv provider <name> or /provider\n";
  return out;
}

std::string reportJson(const ModelsReport& report) {
  std::string line;
  // The writer appends to line, so line must outlive it and be read only after the outermost
  // object has ended.
  json::JsonWriter out(line);
  out.beginObject().member("kind", "models");
  out.member("count", std::uint64_t{report.models.size()});
  // The list is never shortened here, so shown_count equals count and more_count is 0.
  out.member("shown_count", std::uint64_t{report.models.size()}).member("more_count", 0);
  out.member("private_models_hidden", report.privateModelsHidden).key("ids").beginArray();
  for (const ModelEntry& model : report.models) out.value(model.id);
  out.endArray();
  // An empty gateway list has no "models" member at all, while another provider's empty list gives
  // an empty array. "ids" is there in both cases.
  if (!report.models.empty() || report.provider.kind != ProviderKind::gateway) {
    out.key("models").beginArray();
    for (const ModelEntry& model : report.models) writeModel(out, report, model);
    out.endArray();
  }
  // Left out when there are none, so a reader must not expect the member.
  if (!report.connections.empty()) {
    out.key("connections").beginArray();
    for (const ConfiguredProvider& connection : report.connections) writeConnection(out, connection);
    out.endArray();
  }
  out.endObject();
  // The line break comes after the object and makes the output one complete line.
  return line += '\n';
}

}  // namespace tarv::models
