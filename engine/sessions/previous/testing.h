// For tests: writes a session of the previous format.
//
//   PreviousFolder old(home, "s1");  // the folder that holds ".tarv"
//   old.turn("hello", "Hi!").save();
#pragma once

#include <fmt/format.h>

#include <filesystem>
#include <fstream>

#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"

namespace tarv::sessions {

// Turns and metadata are gathered in memory until save() writes them, while result(), child() and
// file() put their files on the disk at once. Most methods return the folder itself, so that calls
// can be chained. The folder exists from the constructor on, even when save() isn't called.
class PreviousFolder {
 public:
  PreviousFolder(const std::string& home, std::string id)
      : id_(std::move(id)), path_(home + "/.tarv/sessions/" + id_) {
    std::filesystem::create_directories(path_);
    // Sets the rights outright, whatever the umask of the test run is: the owner may do
    // everything, others nothing.
    for (const std::string& folder : {home + "/.tarv", home + "/.tarv/sessions", path_})
      std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
    metadata_.set("schema_version", 4);
    metadata_.set("id", id_);
    for (const char* root : {"origin_workspace_root", "workspace_root"}) metadata_.set(root, "/srv/work");
    for (const char* time : {"created_at_ms", "updated_at_ms"}) metadata_.set(time, 1'700'000'000'000);
    for (auto [key, text] : {std::pair("conversation_language", "en"), std::pair("provider", "grok"),
                             std::pair("model", "grok-4"), std::pair("effort", "high")})
      metadata_.set(key, text);
    metadata_.set("fast_mode", false);
  }

  const std::string& path() const { return path_; }

  // A member of session.json.
  PreviousFolder& set(std::string_view key, json::Value value) {
    metadata_.set(key, std::move(value));
    return *this;
  }
  // The next line of events.jsonl.
  PreviousFolder& event(std::string_view kind, std::string_view payload) {
    // The payload goes in as it is and must be valid JSON. Numbers start at 1 and each event is a
    // millisecond after the one before, so the first has seq 1 and the time 1700000000001.
    ++seq_;
    log_ += fmt::format(R"({{"schema_version":3,"seq":{},"timestamp_ms":{},"event":{{"{}":{}}}}})", seq_,
                        1'700'000'000'000 + seq_, kind, payload) +
            '\n';
    return *this;
  }
  PreviousFolder& user(std::string_view text) {
    return event("user", R"({"text":)" + quoted(text) + R"(,"images":[]})");
  }
  PreviousFolder& assistant(std::string_view text) {
    return event("assistant", R"({"text":)" + quoted(text) + "}");
  }
  // The arguments are a JSON object inside a JSON string, hence quoted twice: the command ls gives
  // {"command":"ls"}, which is then quoted as a whole. The call id isn't escaped and must need no
  // escaping.
  PreviousFolder& call(std::string_view callId, std::string_view command) {
    return event("tool_call", fmt::format(R"({{"call_id":"{}","tool_name":"shell","arguments_json":{}}})",
                                          callId, quoted(R"({"command":)" + quoted(command) + "}")));
  }
  // The output is a file of its own.
  PreviousFolder& result(std::string_view callId, std::string_view output) {
    const std::string name = fmt::format("result-shell-{}.txt", callId);
    file("tool-results/" + name, output);
    return event(
        "tool_result",
        fmt::format(R"({{"call_id":"{0}","tool_name":"shell","status":"success","artifact_ref":"{1}",)"
                    R"("output_bytes":{2},"stored_bytes":{2},"completeness":"complete",)"
                    R"("provider_native":false,"created_at_ms":1700000000000,"permission_feedback":[]}})",
                    callId, name, output.size()));
  }
  PreviousFolder& endTurn() { return event("turn_completed", R"({"files":[],"turn_summary":null})"); }
  PreviousFolder& turn(std::string_view prompt, std::string_view answer) {
    return user(prompt).assistant(answer).endTurn();
  }
  // It takes no sequence number. The next event continues on the same line unless the text ends
  // with a line feed of its own.
  PreviousFolder& rawLine(std::string_view text) {  // as it is, without a line feed
    log_ += text;
    return *this;
  }

  // A subagent, whose folder is written by a PreviousFolder of its own.
  PreviousFolder& child(std::string_view id) {
    children_ +=
        fmt::format(R"({}{{"id":"{}","kind":"one_off","phase":"finished","persistent":null,"active":null,)"
                    R"("work_generation":1,"last_work_id":"work-1","last_request_fingerprint":"{}",)"
                    R"("last_outcome":"completed","last_failure":null}})",
                    children_.empty() ? "" : ",", id, digest::sha256Hex(id));
    return file("subagent/children.json",
                fmt::format(R"({{"schema_version":2,"parent_id":"{}","generation":1,"children":[{}]}})", id_,
                            children_));
  }

  // A file at once, its folders included.
  PreviousFolder& file(std::string_view name, std::string_view text) {
    const std::filesystem::path path = path_ + "/" + std::string(name);
    std::filesystem::create_directories(path.parent_path());
    // A file that exists already is emptied first, so a second call with the same name replaces
    // its text.
    std::ofstream(path, std::ios::binary) << text;
    return *this;
  }
  // Can be called again after more events, as both files are written whole from what was gathered.
  void save() { file("session.json", json::toText(metadata_)).file("events.jsonl", log_); }

 private:
  static std::string quoted(std::string_view text) { return json::toText(json::Value(text)); }

  // id_ has to be declared before path_: the constructor moves the id into id_ and then builds the
  // path from that.
  std::string id_, path_;
  json::Value metadata_{json::Object()};
  std::string log_, children_;
  std::uint64_t seq_ = 0;
};

}  // namespace tarv::sessions
