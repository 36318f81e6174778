/*
 * Answers the client's handshake. The parameters are checked, settings are resolved for the
 * current folder, and the server's tools, folder, store, startup notices and client capabilities
 * are filled from both. The reply then lists what the engine offers. The flag that marks the
 * server as initialized is set last, so a refused attempt leaves it unset.
 */
#include "engine/acp/serve/initialize.h"

#include "engine/acp/options/session_settings.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/version.h"

namespace tarv::acp {
namespace {

// Without clientCapabilities the defaults of ClientCapabilities stand; a missing member is no
// error here.
ClientCapabilities readCapabilities(const json::Value& params) {
  ClientCapabilities out;
  const json::Value* client = params.find("clientCapabilities");
  if (!client) return out;
  const json::Value* session = client->find("session");
  const json::Value* notices = session ? session->find("notices") : nullptr;
  // Only an object turns notices on; true or null doesn't.
  out.notices = notices && notices->object();
  out.appendsOutput = client->find("libtarv") != nullptr;  // the desktop
  out.configOptionUpdates = vendorFlag(*client, "configOptionUpdates");
  if (const json::Value* elicitation = client->find("elicitation")) {
    // A null member counts as absent, while an empty object is enough to announce support.
    const auto takes = [&](std::string_view kind) {
      const json::Value* value = elicitation->find(kind);
      return value && !value->isNull();
    };
    out.formElicitation = takes("form");
    out.urlElicitation = takes("url");
  }
  return out;
}

// Absent instructions give an empty text. Unlike the capabilities, a wrong type or more than 65536
// bytes refuses the whole request.
std::expected<std::string, RpcError> readInstructions(const json::Value& params) {
  constexpr std::size_t most = 65536;
  const json::Value* client = params.find("clientCapabilities");
  const json::Value* own = client ? client->find("libtarv") : nullptr;
  const json::Value* instructions = own ? own->find("instructions") : nullptr;
  if (!instructions) return {};
  if (!instructions->string() || instructions->string()->size() > most)
    return refuse(rpc::invalidParams, "Invalid initialize params");
  return *instructions->string();
}

std::string describeServer() {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("protocolVersion", 1).key("agentCapabilities").beginObject();
  out.member("loadSession", true);
  out.key("promptCapabilities").beginObject();
  out.member("image", true).member("audio", false).member("embeddedContext", true).endObject();
  out.key("mcpCapabilities").beginObject();
  out.member("http", true).member("sse", false).member("acp", false).endObject();
  out.key("sessionCapabilities").beginObject();
  // Each of these is announced by an empty object, as in "list":{}, not by true.
  for (const std::string_view name : {"list", "resume", "close", "systemPrompt"})
    out.key(name).beginObject().endObject();
  out.endObject();
  out.key("_meta").beginObject().key("tarv").beginObject();
  // The three closing calls end tarv, _meta and agentCapabilities, so agentInfo lands beside the
  // capabilities and not inside them.
  out.member("steering", true).member("historyPages", true).endObject().endObject().endObject();
  out.key("agentInfo").beginObject();
  out.member("name", "tarv").member("title", "tarv").member("version", engineVersion).endObject();
  out.key("authMethods").beginArray().endArray().endObject();
  return text;
}

std::vector<std::string> noticesOf(const LoadedSettings& settings) {
  std::vector<std::string> texts;
  for (const SettingsNotice& notice : settings.notices) texts.push_back(settings::noticeText(notice) + ".");
  return texts;
}

}  // namespace

RpcAnswer initialize(AcpServer& server, const json::Value& params) {
  if (server.initialized) return refuse(rpc::invalidRequest, "Already initialized");
  const json::Value* version = params.find("protocolVersion");
  const auto number = version ? version->unsignedInteger() : std::nullopt;
  // 65535 passes and 65536 is refused. The number is only checked for its range: the reply names
  // version 1 whatever the client sent.
  if (!number || *number > UINT16_MAX) return refuse(rpc::invalidParams, "Invalid initialize params");

  const json::Value* capabilities = params.find("clientCapabilities");
  const json::Value* own = capabilities ? capabilities->find("libtarv") : nullptr;
  auto tools = HostTools::read(own ? own->find("tools") : nullptr);
  if (!tools) return refuse(rpc::invalidParams, "Invalid initialize params");
  server.hostTools = std::move(*tools);

  server.folder = TRY(fs::realPath("."));
  const LoadedSettings settings = TRY(settingsFor(server, server.folder, {}));
  if (settings.missingCredential) return refuse(rpc::invalidRequest, *settings.missingCredential);
  // Without a user home the store stays unset, and newSession() then refuses with "Session store
  // not available".
  if (settings.userHome) server.store = std::make_shared<sessions::SessionStore>(*settings.userHome);
  server.startupNotices = noticesOf(settings);
  server.client = readCapabilities(params);
  server.client.instructions = TRY(readInstructions(params));
  // Comes after the last step that can fail, because from here on a second initialize is refused.
  server.initialized = true;
  return describeServer();
}

}  // namespace tarv::acp
