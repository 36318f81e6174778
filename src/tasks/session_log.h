// What was said in a session, straight from its log: shown before the engine has loaded it, and searched.
#pragma once

#include <set>

#include "engine/base/cancel.h"
#include "native/std.h"

namespace tarv::threads {

struct LoggedMessage {
  bool from_user = false;
  std::string text;
};

// The last 80 messages at most, the oldest first. Empty for a session without a readable log.
std::vector<LoggedMessage> load_transcript_tail(const std::string& id);

// The sessions in which a message of the user or the agent holds the text, in any letter case.
std::set<std::string> search_session_logs(std::string_view query, const CancelToken& cancel = {});

// What the user wrote first, for a title.
std::vector<std::string> first_user_texts(const std::string& id);

}  // namespace tarv::threads
