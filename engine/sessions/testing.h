// For tests: a store in a home folder of its own, a look at what lies in it, and sessions in it.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <regex>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/sessions/session.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

// Every test gets a new folder with a store in it, and both go with the fixture, so no files pass
// from one test to the next.
class StoreTest : public testing::Test {
 protected:
  StoreTest() {
    // mkdtemp() writes the folder's real name over the six X, so it needs a string of its own that
    // can be changed.
    std::string name = testing::TempDir() + "tarv-sessions-XXXXXX";
    home_ = mkdtemp(name.data());
    store_ = std::make_shared<SessionStore>(home_);
  }
  ~StoreTest() override {
    store_.reset();
    std::filesystem::remove_all(home_);
  }

  std::string path(std::string_view name) const { return store_->path() + "/" + std::string(name); }
  // A file that can't be read gives "(missing)", so a comparison fails with a readable text.
  std::string read(std::string_view name) const {
    return fs::readFile(fs::here, path(name)).value_or("(missing)");
  }
  // ASSERT_TRUE has to stand in a function that returns void, and a failure leaves only this
  // function: the test is marked as failed but runs on.
  void write(std::string_view name, std::string_view text) const {
    ASSERT_TRUE(fs::writeFile(fs::here, path(name), text));
  }
  // Sorted, since a directory iterator promises no order. Without a name it lists the store's own
  // folder, and a folder that isn't there gives an empty list.
  std::vector<std::string> list(std::string_view name = "") const {
    std::vector<std::string> names;
    if (std::filesystem::exists(path(name)))
      for (const auto& entry : std::filesystem::directory_iterator(path(name)))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
  }

  std::string home_;
  std::shared_ptr<SessionStore> store_;
};

inline ToolCall call(std::string id, std::string name = "shell") {
  return {.id = std::move(id), .name = std::move(name), .arguments = R"({"command":"make"})"};
}

inline ToolResult result(const ToolCall& call, std::string output) {
  ToolResult result{
      .callId = call.id, .toolName = call.name, .output = std::move(output), .createdAtMs = 1718000000000};
  // Measured on the result's own text, as the parameter has been moved from by now.
  result.outputBytes = result.storedBytes = result.output.size();
  return result;
}

// What a result reads like after it was saved with the session.
inline ToolResult saved(ToolResult result) {
  // The name comes from the text alone, so equal outputs get equal handles.
  result.outputHandle = "result-" + digest::sha256Hex(result.output) + ".txt";
  result.preview = result.output.substr(0, 4096);
  return result;
}

class SessionTest : public StoreTest {
 protected:
  std::unique_ptr<Session> create() {
    SessionSettings settings{.binding = SessionBinding{.model = {{}, "model-a"}}};
    auto session = Session::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask}, settings);
    EXPECT_TRUE(session);
    return std::move(*session);
  }
  // Loads the history through a second session object. If a step fails, the test is marked with
  // the error's name and the history is empty.
  std::vector<ConversationFrame> reopened(const std::string& id) {
    auto session = Session::open(store_, id, {.host = SessionHost::ask});
    EXPECT_TRUE(session) << errorName(session ? Error::None : session.error());
    auto loaded = session ? (*session)->load() : fail(session.error());
    EXPECT_TRUE(loaded) << errorName(loaded ? Error::None : loaded.error());
    return loaded ? loaded->history : std::vector<ConversationFrame>();
  }
  // The engine dies; the session is opened again.
  std::vector<ConversationFrame> crash(std::unique_ptr<Session>& session) {
    // The log is copied before close() and put back afterwards, so nothing that closing does to it
    // remains. The copy stays in the store's folder, where list() will show it.
    std::string log = session->id() + "/log.jsonl";
    write("copy.jsonl", read(log));
    EXPECT_TRUE(session->close());
    write(log, read("copy.jsonl"));
    session = std::move(*Session::open(store_, session->id(), {}));
    return session->load()->history;
  }
  // One word for each log line that has a kind: the type, key or reason if it follows directly,
  // else the kind itself. `"kind":"item","turn":3,"type":"user"` gives "user", and
  // `"kind":"closed"` gives "closed".
  std::vector<std::string> kinds(const std::string& id) {
    std::vector<std::string> kinds;
    std::istringstream text(read(id + "/log.jsonl"));
    std::regex kind(R"re("kind":"(\w+)"(?:,"turn":\d+)?(?:,"(?:type|key|reason)":"(\w+)")?)re");
    std::smatch found;
    for (std::string line; std::getline(text, line);)
      if (std::regex_search(line, found, kind)) kinds.push_back(found[2].matched ? found[2] : found[1]);
    return kinds;
  }
};

}  // namespace tarv::sessions
