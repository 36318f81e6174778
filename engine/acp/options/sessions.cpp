/*
 * Answers the client's request for a page of stored sessions, and gives the loaded session a new
 * title. A list request becomes a query with an optional folder and cursor, which is run against
 * the store and written out as JSON. Bad parameters are refused, while a store that is absent or
 * can't be read gives an empty list.
 */
#include "engine/acp/options/sessions.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/sessions/list.h"

namespace tarv::acp {
namespace {

constexpr std::string_view noSessions = R"({"sessions":[]})";

std::expected<sessions::ListQuery, RpcError> readQuery(const json::Value& params) {
  const auto invalid = [] { return refuse(rpc::invalidParams, "Invalid params"); };
  sessions::ListQuery query;
  // Absent parameters mean no filter, and so does a null `cwd` or `cursor`; a value of the wrong
  // type is refused.
  if (params.isNull()) return query;
  if (!params.object()) return invalid();
  const auto isGiven = [](const json::Value* value) { return value && !value->isNull(); };

  if (const json::Value* folder = params.find("cwd"); isGiven(folder)) {
    if (!folder->string() || !folder->string()->starts_with('/')) return invalid();
    // Sessions know their folder by its real path; one that is gone is known by the path it had.
    std::string path = *folder->string();
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    // By now "/work/app//" is "/work/app", while "/" has kept its only character.
    query.workspace = fs::realPath(path).value_or(path);
  }
  if (const json::Value* cursor = params.find("cursor"); isGiven(cursor)) {
    // A cursor that is no string gets the same error as one that can't be parsed, so one test
    // refuses both.
    const auto after = cursor->string() ? sessions::parseListCursor(*cursor->string())
                                        : Result<sessions::ListCursor>(fail(Error::InvalidListCursor));
    if (!after) return invalid();
    query.after = *after;
  }
  return query;
}

void writeSession(json::JsonWriter& out, const sessions::ListedSession& session) {
  out.beginObject().member("sessionId", session.id).member("cwd", session.workspace);
  out.member("title", session.title);
  out.member("updatedAt", time::formatUtc(static_cast<std::int64_t>(session.updatedMs))).endObject();
}

}  // namespace

RpcAnswer listSessions(AcpServer& server, const json::Value& params) {
  const sessions::ListQuery query = TRY(readQuery(params));
  if (!server.store) return std::string(noSessions);
  const auto page = sessions::listSessions(*server.store, query);
  if (!page) {
    log::trace("acp", "sessions not listed: {}", errorName(page.error()));
    return std::string(noSessions);
  }
  std::string answer;
  json::JsonWriter out(answer);
  out.beginObject().key("sessions").beginArray();
  for (const sessions::ListedSession& session : page->sessions) {
    // Sessions without an absolute folder are left out, so a page may hold fewer entries than the
    // store gave, even none, and still carry `nextCursor`.
    if (session.workspace.starts_with('/')) writeSession(out, session);
  }
  out.endArray();
  if (page->next) out.member("nextCursor", sessions::writeListCursor(*page->next));
  out.endObject();
  return answer;
}

RpcAnswer renameSession(AcpServer& server, const json::Value& params) {
  const std::string* id = json::stringMember(params, "sessionId");
  const std::string_view title = text::trim(json::textMember(params, "title"));
  if (!id || title.empty()) return refuse(rpc::invalidParams, "Invalid rename request");
  // The id must be that of the loaded session; another stored session can't be renamed this way.
  if (!server.session || server.session->id() != *id)
    return refuse(rpc::invalidParams, "Session is not loaded");
  if (!server.session->store->setTitle(title))
    return refuse(rpc::invalidParams, "The session cannot be renamed");
  return "{}";
}

}  // namespace tarv::acp
