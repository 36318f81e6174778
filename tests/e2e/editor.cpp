/*
 * Plays the client of tarv acp over pipes, with one JSON-RPC message on each line. Requests are
 * written at once and their answers fetched later by id; reading goes through next(), which also
 * collects session updates and answers permission requests on the way. So tarv's questions stay
 * unanswered while nobody reads. A session has to be opened before parameters that name it are
 * built.
 */
#include "tests/e2e/editor.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "native/file.h"
#include "native/pipes.h"

namespace tarv::test::e2e {
namespace {

process::Child start(const Tarv& tarv, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {Tarv::program(), "acp"});
  // A copy, so that the extra variable doesn't reach other runs of the same tarv.
  env::Map environment = tarv.environment;
  environment["TARV_LOCAL_TITLES"] = "1";  // the script has no answer for who wants a title
  return process::startChild({.arguments = std::move(arguments),
                              .folder = tarv.workspace.path(),
                              .environment = std::move(environment),
                              .input = process::Stream::pipe,
                              .errorOutput = process::Stream::inherit})
      .value();
}

// Quotes and escapes, so that paths and prompts may hold quotes or line breaks.
std::string jsonText(std::string_view text) {
  std::string json;
  json::writeString(json, text);
  return json;
}

}  // namespace

// The child starts here, so settings and environment must be in place before. The Tarv is kept by
// reference and has to outlive the editor.
Editor::Editor(const Tarv& tarv, std::vector<std::string> arguments)
    : tarv_(tarv), child_(start(tarv, std::move(arguments))) {}

Editor::~Editor() {
  // end() closes the input, so a closed input means that the child has been waited for already.
  if (child_.input()) (void)end();
}

void Editor::send(std::string_view line) {
  std::string bytes(line);
  bytes += '\n';
  // A pipe may take just part of the bytes; the loop sends the rest.
  for (std::string_view rest = bytes; !rest.empty();) {
    const auto wrote = native::write(child_.input(), rest);
    if (!wrote) return;  // tarv has gone; whoever waits for an answer finds out
    rest.remove_prefix(*wrote);
  }
}

// The parameters are inserted as they are and must be valid JSON. Ids count up from 1.
std::int64_t Editor::request(std::string_view method, std::string_view params) {
  send(fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{}}})", ++lastId_, method, params));
  return lastId_;
}

void Editor::notify(std::string_view method, std::string_view params) {
  send(fmt::format(R"({{"jsonrpc":"2.0","method":"{}","params":{}}})", method, params));
}

// False means a timeout, which also fails the test, or the end of the output. A failed read counts
// as the end.
bool Editor::readMore() {
  std::array<char, 65536> buffer;
  if (!native::waitReadable(child_.output(), tarv_.timeoutMs)) {
    ADD_FAILURE() << "tarv acp says nothing";
    return false;
  }
  const auto got = native::readSome(child_.output(), buffer);
  buffer_.append(buffer.data(), got.value_or(0));
  return got.value_or(0) > 0;
}

json::Value Editor::next() {
  std::size_t end = 0;
  // One read may bring half a line or several. What follows the first line break stays in the
  // buffer for the next call.
  while ((end = buffer_.find('\n')) == buffer_.npos) {
    if (!readMore()) return {};
  }
  const json::Value message = parsed(buffer_.substr(0, end));
  buffer_.erase(0, end + 1);
  const json::Value* params = message.find("params");
  const std::string method = text(message, "method");
  if (method == "session/update") updates.push_back(*params->find("update"));
  if (method == "session/request_permission") {
    const std::string option = permit(*params);
    // With an empty option the request stays open, and the test can answer it itself later.
    if (!option.empty()) {
      send(fmt::format(
          R"({{"jsonrpc":"2.0","id":{},"result":{{"outcome":{{"outcome":"selected","optionId":"{}"}}}}}})",
          *message.find("id")->integer(), option));
    }
  }
  return message;
}

json::Value Editor::answer(std::int64_t id) {
  for (;;) {
    json::Value message = next();
    if (message.isNull()) return message;
    const json::Value* answered = message.find("id");
    // Requests from tarv have ids too, which may equal ours. Those carry a method, an answer
    // doesn't.
    if (!message.find("method") && answered && answered->integer() == id) return message;
  }
}

const std::string& Editor::open() {
  // Capabilities, servers and wishes are read here, so setting them later has no effect. Wishes
  // follow the server list directly and must bring their own leading comma.
  ask("initialize", fmt::format(R"({{"protocolVersion":1,"clientCapabilities":{}}})", capabilities));
  const json::Value opened = ask(
      "session/new",
      fmt::format(R"({{"cwd":{},"mcpServers":{}{}}})", jsonText(tarv_.workspace.path()), mcpServers, wishes));
  const json::Value* result = opened.find("result");
  EXPECT_NE(result, nullptr) << json::toText(opened);
  if (result) session = text(*result, "sessionId");
  return session;
}

std::string Editor::prompt(std::string_view words) const {
  return fmt::format(R"({{"sessionId":"{}","prompt":[{{"type":"text","text":{}}}]}})", session,
                     jsonText(words));
}

std::string Editor::withSession() const {
  return fmt::format(R"({{"sessionId":"{}"}})", session);
}

std::string Editor::kinds() const {
  std::string all;
  for (const json::Value& update : updates) all += (all.empty() ? "" : " ") + text(update, "sessionUpdate");
  return all;
}

// Joins the chunks of all turns so far, since the updates are not cleared between prompts.
std::string Editor::said() const {
  std::string all;
  for (const json::Value& update : updates) {
    if (text(update, "sessionUpdate") == "agent_message_chunk") all += text(*update.find("content"), "text");
  }
  return all;
}

int Editor::end() {
  // The closed input tells tarv to finish. Its output is read to the end first, because a full
  // pipe could keep it from exiting.
  child_.input().close();
  while (readMore()) {
  }
  return child_.wait().code();
}

}  // namespace tarv::test::e2e
