/*
 * Brings a stored conversation back to the client from the session's log. On load, either the
 * whole log is replayed as updates, or a pager sends the newest page, and the cursor handed back
 * with it lets the client ask for what came earlier. What there is to say of the history itself,
 * such as damage, is returned for the answer's `_meta`. Prompts that were accepted but not taken
 * in are told separately in one agent message, and are withdrawn after that.
 */
#include "engine/acp/updates/replay.h"

#include <fmt/format.h>

#include "engine/acp/updates/client_updates.h"
#include "engine/acp/updates/known_tools.h"
#include "engine/acp/updates/turn_replay.h"
#include "engine/acp/updates/turn_updates.h"
#include "engine/acp/updates/update_texts.h"
#include "engine/base/error_text.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/replay.h"

namespace tarv::acp {
namespace {

HistoryPager pagerOf(AcpServer& server, sessions::LogSource source) {
  return HistoryPager(std::move(source), toolSetup(server));
}

// The client knows by it that the conversation goes on live from here.
Result<> sendNewestEnd(AcpServer& server) {
  std::string params = updateParams(server.session->id(), R"({"sessionUpdate":"session_info_update"})");
  // Takes off the closing brace of the params, so that `_meta` becomes a member beside the others;
  // the last of the three braces added next puts it back.
  params.pop_back();
  params += R"(,"_meta":{"tarv":{"historyNewestEnd":true}}})";
  return writeRpcMessage(server.output, RpcNotification{"session/update", params});
}

Result<ReplayedHistory> sendNewestPage(AcpServer& server) {
  ReplayedHistory replayed{.paged = true};
  auto source = server.session->store->source();
  // SessionClosed stands for a conversation without a log so far: an empty page, not a failure.
  if (!source && source.error() != Error::SessionClosed) return fail(source.error());
  if (!source) {  // nothing was said yet
    TRY(sendNewestEnd(server));
    return replayed;
  }
  HistoryPager pager = pagerOf(server, std::move(*source));
  HistoryPage page = pager.newest();
  ClientUpdates client(server);
  for (const std::string& update : page.updates) TRY(client.send(update));
  TRY(sendNewestEnd(server));
  // These take time in long conversations; the user reads already.
  const std::vector<HistoryPage::OpenCall> open = page.openCalls;
  pager.nameOpenCalls(page);
  for (const HistoryPage::OpenCall& call : open) {
    const auto update = json::parse(page.updates[call.index]);
    if (std::ranges::find(page.openCalls, call.index, &HistoryPage::OpenCall::index) == page.openCalls.end())
      TRY(client.send(updates::toolCallTitle(call.call.id, json::textMember(*update, "title"))));
  }
  replayed.cursor = page.cursor;
  replayed.damaged = page.damaged;
  return replayed;
}

// An undamaged log gives the default result, for which write() adds nothing. Damage sets `paged`
// as well, so that `_meta` is written and can tell of it.
Result<ReplayedHistory> sendAll(AcpServer& server) {
  const auto source = server.session->store->source();
  if (!source)
    return source.error() == Error::SessionClosed ? Result<ReplayedHistory>() : fail(source.error());
  ClientUpdates client(server);
  ToolViewer viewer(toolSetup(server));
  TurnReplay replay(client, viewer);
  bool damaged = false;
  const sessions::ReplaySink sink{
      .turn = [&](const ConversationFrame& frame, std::uint64_t) { return replay.send(frame); },
      .damaged = &damaged};
  TRY(sessions::replayLog(*source, sessions::logStart, sink));
  return ReplayedHistory{.paged = damaged, .damaged = damaged};
}

}  // namespace

void ReplayedHistory::write(json::JsonWriter& out, bool streams) const {
  // A paged history without cursor or damage still gets its `_meta`, as {"tarv":{}}.
  if (!paged && !streams) return;
  out.key("_meta").beginObject().key("tarv").beginObject();
  if (streams) out.member("hooksVersion", 1);
  if (cursor) {
    out.key("historyCursor");
    cursor->write(out);
  }
  if (damaged) out.member("historyDamaged", true);
  out.endObject().endObject();
}

Result<ReplayedHistory> replayHistory(AcpServer& server, const json::Value& params) {
  const json::Value* pages = params.find("historyPages");
  // A member that is missing, or is anything but true, means the whole history.
  return pages && pages->boolean() == true ? sendNewestPage(server) : sendAll(server);
}

RpcAnswer answerHistoryPage(AcpServer& server, const json::Value& params) {
  const std::string* id = json::stringMember(params, "sessionId");
  const json::Value* member = params.find("cursor");
  const auto cursor = member ? HistoryCursor::read(*member) : std::nullopt;
  if (!id || !cursor) return refuse(rpc::invalidParams, "Invalid history request");
  if (!server.session || server.session->id() != *id)
    return refuse(rpc::invalidParams, "Session is not loaded");
  HistoryPager pager = pagerOf(server, TRY(server.session->store->source()));
  HistoryPage page = pager.before(*cursor);
  // The titles go in before the page is written, since it leaves as a single answer with no title
  // updates to follow.
  pager.nameOpenCalls(page);

  std::string answer;
  json::JsonWriter out(answer);
  out.beginObject().key("updates").beginArray();
  for (const std::string& update : page.updates) out.raw(updateParams(*id, update));
  out.endArray().key("cursor");
  if (page.cursor)
    page.cursor->write(out);
  else
    out.null();
  out.member("damaged", page.damaged).member("continues", page.continues).endObject();
  return answer;
}

// Sends first and withdraws afterwards: if the client can't be reached, the inputs stay open and a
// later call tells them again.
void tellUndelivered(AcpServer& server) {
  sessions::Session& session = *server.session->store;
  const auto waiting = session.openInputs();
  if (!waiting) {
    log::trace("acp", "event=undelivered_unreadable error={}", errorName(waiting.error()));
    return sendAgentText(
        server, NoticeLevel::warning,
        fmt::format("Couldn't restore prompts sent before tarv stopped: {}.", errorMessage(waiting.error())));
  }
  std::string texts;
  std::size_t count = 0;
  for (const auto& [id, text] : *waiting) {
    // An input without text is neither counted nor shown, but the last loop still withdraws it.
    if (text.empty()) continue;
    ++count;
    texts += "\n\n" + text;
  }
  ClientUpdates client(server);
  if (count > 0) {
    const std::string message = fmt::format("{} you sent before tarv stopped {} not delivered:{}",
                                            count == 1 ? "1 prompt" : fmt::format("{} prompts", count),
                                            count == 1 ? "was" : "were", texts);
    // What the user has not seen stays where it is.
    if (!client.send(updates::agentText(newMessageId(), message))) return;
  }
  // A withdrawal that fails is traced and does not keep the others from being withdrawn.
  for (const auto& [id, text] : *waiting) {
    if (const auto closed = session.withdrawInput(id); !closed)
      log::trace("acp", "event=input_not_withdrawn input={} error={}", id, errorName(closed.error()));
  }
}

}  // namespace tarv::acp
