/*
 * Writes the pickers of a session as JSON and remembers the text last given to the client.
 * `configOptions` builds the whole array from the session's binding, its permission mode and
 * `server.pickers`; the answer that opens a session and the later notification both embed that
 * text raw. Both first refresh the model lists and then drop a speed that the model lacks, so the
 * array shows the session after that correction. `pickers.told` links them: the opening answer
 * sets it, and an update goes out when the new text differs from it.
 */
#include "engine/acp/options/options.h"

#include <fmt/format.h>

#include "engine/acp/options/model_groups.h"
#include "engine/acp/options/modes.h"
#include "engine/acp/options/speed.h"
#include "engine/acp/updates/turn_updates.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/models.h"

namespace tarv::acp {
namespace {

using json::JsonWriter;

// The fixed texts of one picker. An empty description leaves the member out of the JSON
// altogether.
struct Select {
  std::string_view id, name, description, category;
};

void writeOption(JsonWriter& out, std::string_view value, std::string_view name) {
  out.beginObject().member("value", value).member("name", name).endObject();
}

// Up to its options, which the caller writes and closes with endSelect.
void beginSelect(JsonWriter& out, const Select& select, std::string_view current) {
  out.beginObject().member("id", select.id).member("name", select.name);
  if (!select.description.empty()) out.member("description", select.description);
  out.member("category", select.category).member("type", "select").member("currentValue", current);
  out.key("options").beginArray();
}

void endSelect(JsonWriter& out) {
  out.endArray().endObject();
}

// The built-in providers come first in a fixed order, then the user's own connections. A built-in
// one is fully named by its kind, whereas a connection's name serves as both value and label.
void writeProviders(JsonWriter& out, const Pickers& pickers, const ProviderRef& current) {
  beginSelect(out, {"provider", "Provider", "", "model_config"}, base::providerName(current));
  for (const ProviderKind kind :
       {ProviderKind::gateway, ProviderKind::google, ProviderKind::codex, ProviderKind::grok}) {
    const ProviderRef provider{.kind = kind};
    writeOption(out, base::providerName(provider), groupName(provider));
  }
  for (const std::string& connection : pickers.connections) writeOption(out, connection, connection);
  endSelect(out);
}

void writeEffort(JsonWriter& out, const ReasoningEffort& effort) {
  writeOption(out, effort.text(), effort.automatic() ? "default" : effort.text());
}

// A value joins provider and model, as in "gateway/openai/quick" for the model "openai/quick", so
// the same model id under two providers gives two values.
void writeModels(JsonWriter& out, const Pickers& pickers, const ModelRef& current) {
  const auto valueOf = [](const ProviderRef& provider, std::string_view model) {
    return fmt::format("{}/{}", base::providerName(provider), model);
  };
  beginSelect(out, {"model", "Model", "", "model"}, valueOf(current.provider, current.model));
  // This picker nests one level deeper than the others: its options are groups, and each group has
  // an `options` array of its own.
  for (const ModelGroup& group : pickers.groups) {
    out.beginObject().member("group", base::providerName(group.provider)).member("name", group.name);
    out.key("options").beginArray();
    for (const OfferedModel& model : group.models) {
      out.beginObject().member("value", valueOf(group.provider, model.id)).member("name", model.id);
      // A model without efforts gets no `_meta` at all. The three ends below close the array,
      // `tarv` and `_meta`; the model's own object is closed after the condition, in both cases.
      if (!model.efforts.empty()) {
        out.key("_meta").beginObject().key("tarv").beginObject().key("efforts").beginArray();
        for (const ReasoningEffort& effort : model.efforts) writeEffort(out, effort);
        out.endArray().endObject().endObject();
      }
      out.endObject();
    }
    out.endArray().endObject();
  }
  endSelect(out);
}

void writeModes(JsonWriter& out, PermissionMode current) {
  beginSelect(out, {"mode", "Session Mode", "Controls how the agent requests permission", "mode"},
              modeOf(current).id);
  for (const SessionMode& mode : sessionModes()) {
    out.beginObject().member("value", mode.id).member("name", mode.name);
    out.member("description", mode.description).key("_meta").beginObject().key("tarv").beginObject();
    // Full access is called "yolo" in `_meta`, while the value to select stays the id of the mode.
    const bool full = mode.permission == PermissionMode::fullAccess;
    out.member("permissionMode", full ? "yolo" : values::modeName(mode.permission));
    out.endObject().endObject().endObject();
  }
  endSelect(out);
}

// The current value is what `pickSupportedEffort` makes of the asked effort and the model's list,
// not simply the effort in the binding.
void writeEfforts(JsonWriter& out, const ModelCapabilities& model, const ReasoningEffort& asked) {
  beginSelect(
      out,
      {"effort", "Reasoning Effort", "Controls how much the model thinks before responding", "thought_level"},
      connections::pickSupportedEffort(model.efforts, asked).text());
  // "auto" is written by hand so that it comes first even if the model doesn't list it; the loop
  // skips an automatic entry, which would otherwise appear twice.
  writeOption(out, "auto", "default");
  for (const ReasoningEffort& effort : model.efforts) {
    if (!effort.automatic()) writeEffort(out, effort);
  }
  endSelect(out);
}

// A switch is a select with two values. They are the strings "true" and "false", not JSON
// booleans.
void writeSwitch(JsonWriter& out, const Select& select, bool on) {
  beginSelect(out, select, on ? "true" : "false");
  writeOption(out, "false", "off");
  writeOption(out, "true", "on");
  endSelect(out);
}

}  // namespace

// Needs a session. The array has three to six pickers: provider, model and mode are fixed, while
// effort and the two speeds depend on `pickers.model`, which therefore has to describe the model
// of the binding.
std::string configOptions(const AcpServer& server) {
  const AcpSession& session = *server.session;
  const Pickers& pickers = server.pickers;
  const SessionBinding binding = session.binding();
  std::string text;
  JsonWriter out(text);
  out.beginArray();
  writeProviders(out, pickers, binding.model.provider);
  writeModels(out, pickers, binding.model);
  writeModes(out, session.permissionMode);
  if (!pickers.model.efforts.empty()) writeEfforts(out, pickers.model, binding.effort);
  if (offersSpeed(Speed::fast, binding.model, pickers.model))
    writeSwitch(out, {"fast", "Fast Mode", "Uses the model's fast lane", "model_config"}, binding.fast);
  if (offersSpeed(Speed::ultrafast, binding.model, pickers.model)) {
    writeSwitch(out,
                {"ultrafast", "Ultrafast Mode", "Uses the model's ultrafast Gateway lane", "model_config"},
                binding.ultrafast);
  }
  out.endArray();
  return text;
}

// Writes two members, so the caller must have an object open. It also changes the server: the
// lists, the binding's speeds, the pending notices and `pickers.told`.
void writeSessionOptions(JsonWriter& out, AcpServer& server) {
  refreshModels(server, std::chrono::seconds(server.client.configOptionUpdates ? 0 : 2));
  // Has to precede `configOptions`, since it can change the binding. The notice is queued because
  // the answer that opens the session is still being written.
  if (auto notice = leaveUnsupportedSpeed(server))
    server.session->pendingNotices.push_back(std::move(*notice));
  Pickers& pickers = server.pickers;
  pickers.told = configOptions(server);
  out.key("configOptions").raw(pickers.told);
  out.key("modes").beginObject().member("currentModeId", modeOf(server.session->permissionMode).id);
  out.key("availableModes").beginArray();
  for (const SessionMode& mode : sessionModes()) {
    out.beginObject().member("id", mode.id).member("name", mode.name);
    out.member("description", mode.description).endObject();
  }
  out.endArray().endObject();
}

void deliverConfigUpdate(AcpServer& server) {
  // Ends the loop of a caller that goes on as long as `awaited` holds, once there is no session to
  // tell.
  if (!server.session) server.pickers.awaited = false;
  if (!hasModelNews(server)) return;
  refreshModels(server, std::chrono::milliseconds(0));
  if (const auto notice = leaveUnsupportedSpeed(server)) sendAgentText(server, NoticeLevel::warning, *notice);
  std::string options = configOptions(server);
  // News that leaves the text as the client knows it sends nothing.
  if (options == server.pickers.told) return;
  std::string params;
  JsonWriter out(params);
  out.beginObject().member("sessionId", server.session->id()).key("update").beginObject();
  out.member("sessionUpdate", "config_option_update").key("configOptions").raw(options);
  out.endObject().endObject();
  const auto sent = writeRpcMessage(server.output, RpcNotification{"session/update", params});
  if (!sent) log::trace("acp", "config_option_update not sent: {}", errorName(sent.error()));
  // Counts as told even if the write failed, so the next call doesn't repeat the same array.
  server.pickers.told = std::move(options);
}

}  // namespace tarv::acp
