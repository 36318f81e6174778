#include "engine/acp/updates/turn_updates.h"

namespace tarv {
namespace {

void sendText(AcpServer& server, std::string_view text) {
  std::string params;
  json::JsonWriter out(params);
  out.beginObject().member("sessionId", server.session->id()).key("update").beginObject();
  out.member("sessionUpdate", "agent_message_chunk").key("content").beginObject();
  out.member("type", "text").member("text", text).endObject().endObject().endObject();
  (void)acp::writeRpcMessage(server.output, RpcNotification{"session/update", params});
}

}  // namespace

void TurnUpdates::assistantOutput(const AssistantOutput& output) {
  if (output.kind != AssistantOutput::Kind::rendered && !output.text.empty())
    sendText(prompt_.server, output.text);
}

void acp::sendAgentText(AcpServer& server, NoticeLevel, std::string_view text) {
  sendText(server, text);
}

}  // namespace tarv
