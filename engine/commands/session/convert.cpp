// tarv sessions convert: brings the sessions of the previous format into the store.
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/commands/session/request.h"
#include "engine/sessions/older_store.h"

namespace tarv::session_cli {
namespace {

// LATER: none can be read yet, so that each is told as unreadable and stays as it is.
constexpr std::string_view reason = "this tarv can't read the previous format";

std::string asText(const std::vector<std::string>& left) {
  std::string text = fmt::format("converted 0, busy 0, unreadable {}\n", left.size());
  for (const std::string& id : left) text += fmt::format("{}: unreadable: {}\n", id, reason);
  return text;
}

std::string asJson(const std::vector<std::string>& left) {
  const std::string_view error = errorName(Error::InvalidSessionFormat);
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "sessions_convert").member("converted", 0).member("busy", 0);
  out.member("unreadable", std::uint64_t{left.size()});
  if (!left.empty()) out.member("error", error);
  out.key("skipped").beginArray();
  for (const std::string& id : left)
    out.beginObject().member("id", id).member("error", error).member("reason", reason).endObject();
  out.endArray().key("left_out").beginArray().endArray().key("kept").beginArray().endArray().endObject();
  return line += '\n';
}

}  // namespace

Result<int> runConvert(const CommandCall& call, bool json) {
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(call, json, Error::HomeNotSet);
  const auto left = sessions::olderSessions(sessions::SessionStore(*userHome));
  TRY(call.out.write(json ? asJson(left) : asText(left)));
  return left.empty() ? commands::succeeded : commands::failed;
}

}  // namespace tarv::session_cli
