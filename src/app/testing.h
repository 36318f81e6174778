// For tests of the application and its views: the whole state without a display, on engines that the test
// plays.
#pragma once

#include <gmock/gmock.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/ui/action_table.h"
#include "src/ui/test_app.h"

namespace tarv::app {

// Text that is not JSON fails the test but returns a null value, so that the test runs on to its
// end.
inline json::Value parse(const std::string& text) {
  auto value = json::parse(text);
  if (!value) ADD_FAILURE() << "no JSON: " << text;
  return value.value_or(json::Value());
}

// An engine's side of a conversation. It opens sessions by itself; prompts wait for the test.
class TestEngine {
 public:
  explicit TestEngine(std::string session) : session_(std::move(session)) {}

  // What the client writes goes straight to heard(), on the thread that writes. The callback holds
  // `this`, so the TestEngine must stay at its address for as long as the client may write. After
  // die() it returns false, which tells the client that the engine is gone.
  Engine connect(EngineEvents events) {
    auto client = std::make_shared<EngineClient>(
        [this](const std::string& line) {
          heard(parse(line));
          return !is_gone;
        },
        std::move(events));
    client_ = client;
    return client;
  }

  // The latest request or notification of that method; null when there was none.
  json::Value last(std::string_view method) const {
    // The index is compared before it is lowered, so it runs from the last message down to 0, and
    // an empty list ends the loop at once.
    for (std::size_t i = sent.size(); i-- > 0;) {
      if (json::textMember(sent[i], "method") == method) return sent[i];
    }
    return {};
  }
  // Goes through the client's own receive as text, so tests cover its parsing too. Once the client
  // is gone, the message is dropped.
  void write(const json::Value& message) const {
    if (const Engine client = client_.lock()) client->receive(json::toText(message));
  }
  // What `update` of a session/update holds.
  void tell(const std::string& update) const {
    write(json::Object{{"method", "session/update"},
                       {"params", json::Object{{"sessionId", session_}, {"update", parse(update)}}}});
  }
  void say(const std::string& text) const {
    json::Value content(json::Object{{"type", "text"}, {"text", text}});
    tell(json::toText(
        json::Object{{"sessionUpdate", "agent_message_chunk"}, {"content", std::move(content)}}));
  }
  // The test picks the id. The application's answer lands in `sent` under that id but without a
  // method, so last() does not find it.
  void ask(int id, const std::string& params) const {
    write(json::Object{{"id", id}, {"method", "session/request_permission"}, {"params", parse(params)}});
  }
  // Replies to the latest request of that method. With two prompts in `sent`, the second one gets
  // the answer.
  void answer(std::string_view method, json::Value result) const {
    write(json::Object{{"id", request(method)}, {"result", std::move(result)}});
  }
  void fail(std::string_view method, const std::string& message) const {
    write(json::Object{{"id", request(method)}, {"error", json::Object{{"message", message}}}});
  }
  // The default reason counts as finished in turn_end_of; "cancelled" or "max_tokens" would give
  // the other ends.
  void finish(const std::string& reason = "end_turn") const {
    answer("session/prompt", json::Object{{"stopReason", reason}});
  }
  // is_gone is set first, so that whatever the client writes while it handles the end already
  // fails.
  void die(const std::string& last_words = "") {
    is_gone = true;
    if (const Engine client = client_.lock()) client->ended(last_words);
  }
  // Waits for a message that holds the text.
  bool waits_for(std::string_view text) const {
    // Looks 600 times, 100 ms apart, so it gives up after about a minute. The lock is let go
    // before each sleep; otherwise heard() could not add the message that is waited for.
    for (int i = 0; i < 600; i++) {
      {
        const std::lock_guard lock(mutex_);
        if (std::ranges::any_of(sent,
                                [&](const json::Value& each) { return json::toText(each).contains(text); }))
          return true;
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    return false;
  }
  // True while someone still holds the client; this class keeps only a weak pointer to it.
  bool has_owner() const { return !client_.expired(); }
  bool is(const Engine& client) const { return client_.lock() == client; }

  // What the client wrote, in order: requests, notifications and answers alike.
  std::vector<json::Value> sent;
  // Sent with each new, resumed or loaded session. A test can change it before the session opens.
  json::Value options = parse(R"([{"id":"model","name":"Model","category":"model","currentValue":"a/one",
    "options":[{"value":"a/one","name":"One"},{"value":"a/two","name":"Two"}]}])");
  std::vector<std::string> history;  // updates that a loaded session begins with
  std::vector<std::string> welcome;  // updates that follow a new session
  // When not empty, "session/load" fails with this text, after the history has been sent.
  std::string load_error;
  bool is_gone = false;

 private:
  json::Value request(std::string_view method) const {
    const json::Value message = last(method);
    const json::Value* id = message.find("id");
    if (!id) ADD_FAILURE() << "nobody asked for " << method;
    return id ? *id : json::Value();
  }
  void heard(json::Value message) {
    {
      // Held only while the message is added. The answers below run the client's code on this same
      // thread, which may write again and come back here; with the lock still held that would
      // deadlock.
      const std::lock_guard lock(mutex_);
      sent.push_back(std::move(message));
    }
    const std::string method(json::textMember(sent.back(), "method"));
    if (method == "initialize") answer(method, json::Object{});
    if (method == "session/new") {
      // The reply goes first, as the client learns the session's id from it and the updates name
      // that id.
      answer(method, json::Object{{"sessionId", session_}, {"configOptions", options}});
      for (const std::string& update : welcome) tell(update);
    }
    if (method == "session/close") answer(method, json::Object{});
    if (method == "session/resume") {
      // Takes on the id it was asked for, so that later updates name the session the application
      // knows.
      session_ = json::textMember(*sent.back().find("params"), "sessionId");
      answer(method, json::Object{{"configOptions", options}});
    }
    if (method == "session/load") {
      session_ = json::textMember(*sent.back().find("params"), "sessionId");
      // The other way round than for a new session: the history arrives before the reply that ends
      // the loading.
      for (const std::string& update : history) tell(update);
      load_error.empty() ? answer(method, json::Object{{"configOptions", options}})
                         : fail(method, load_error);
    }
  }

  std::string session_;
  mutable std::mutex mutex_;  // tools answer on threads of their own
  std::weak_ptr<EngineClient> client_;
};

class DesktopTest : public testing::Test {
 protected:
  explicit DesktopTest(std::unique_ptr<ui::TextSystem> text = nullptr) : test(std::move(text)) {
    // Comes before the first preference is set, so that the test works in its own folder and not
    // in the user's home.
    home::setOverride(folder.path("home"));
    EXPECT_TRUE(fs::makePathRecursive(folder.path("home")));
    EXPECT_TRUE(fs::makePathRecursive(folder.path("work")));
    (void)fs::makePrivate(*fs::openDir(folder.folder(), "home"));
    EXPECT_TRUE(db::set_pref("last_cwd", folder.path("work")));
    EXPECT_TRUE(db::set_pref("onboarded", true));
    for (const char* name : {"notifications", "sound", "keep_awake"}) EXPECT_TRUE(db::set_pref(name, false));
    setenv("APPIMAGE", "/bin/true", 1);  // what would be asked for keys; else this test program
    setenv("APPDIR", "/", 1);
    ui::install_actions(test.app, "");
  }
  ~DesktopTest() override {
    // The order matters: the engines end, what waited for them runs out, then the state and the
    // window go, and the database closes after its users. The home folder is put back last.
    for (const auto& each : engines) each->die();  // whoever still waits for a reply lives until then
    test.run_until_idle();
    state = {};
    test.window = nullptr;
    db::close();
    home::setOverride("");
  }

  // Opens the window; another time, the application starts again.
  void start(ui::Element (*draw)(TarvApp&, ui::Window&, TarvApp::Cx&), StartEngine engine = {}) {
    if (!engine) engine = [this](EngineEvents events) { return connect(std::move(events)); };
    // A second start closes the first application but keeps the folder and the database, so a test
    // can see what outlasts a restart.
    if (state) update([](TarvApp& self, TarvApp::Cx& cx) { self.close(cx); });
    test.window = nullptr;
    state = TarvApp::create(test.app, {.draw = draw, .start_engine = std::move(engine), .tools = &tools});
    test.open(state, 1280, 820);
    test.draw();  // engines start after the first frame
  }
  // Draws after the change, so that the test looks at views that match the state.
  template <class F>
  void update(F f) {
    state.update(test.app, f);
    test.draw();
  }
  const TarvApp& app() const { return state.read(); }
  // Needs an open task: the pointer is not checked.
  const TaskState& task() const { return *app().work.active_thread(); }
  // The open task's.
  TestEngine& engine() {
    // Finds the engine by the client that the open task holds. One of `engines` must serve it, so
    // this does not fit a test that starts engines of its own.
    const auto serves = [&](const auto& each) { return each->is(task().engine); };
    return **std::ranges::find_if(engines, serves);
  }
  void send(const std::string& text) {
    update([&](TarvApp& self, TarvApp::Cx& cx) { self.send_message(text, cx); });
  }

  TestFolder folder;
  ui::TestApp test;
  app_tools::ToolRunner tools;
  ui::Entity<TarvApp> state;
  // Pointers, because the engines' callbacks hold their addresses, which must not move when the
  // list grows.
  std::vector<std::unique_ptr<TestEngine>> engines;
  // When not empty, starting an engine fails with this text.
  std::string start_error;
  std::vector<std::string> history, welcome;  // of the sessions that are loaded or made from now on

 private:
  std::expected<Engine, std::string> connect(EngineEvents events) {
    if (!start_error.empty()) return std::unexpected(start_error);
    // Sessions are named by the order in which engines start: the first is "s1", the next "s2".
    engines.push_back(std::make_unique<TestEngine>("s" + std::to_string(engines.size() + 1)));
    engines.back()->history = history;
    engines.back()->welcome = welcome;
    return engines.back()->connect(std::move(events));
  }
};

}  // namespace tarv::app
