// An MCP server for tests, on its standard streams: scripted-mcp-server [MANNER...]
//   modern    speaks the newest protocol only
//   strict    ends when it is greeted with anything but initialize
//   mute      never answers
//   deaf      answers, but does not end with its input
//   wordy     floods its error output, and prints lines that are no messages
//   many      lists 2,000 tools, 100 on a page
// Its tools each show one thing that servers do.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <set>
#include <thread>

#include "engine/base/json/json.h"

using namespace tarv;

namespace {

// Filled from the command line before the first message is read.
std::set<std::string, std::less<>> manners;
bool grown = false;

bool is(const char* manner) {
  return manners.contains(manner);
}

// One message is one line. The flush is needed because the client waits for this line while the
// server goes back to reading.
void put(const std::string& line) {
  std::cout << line << '\n' << std::flush;
}

// The result is put in as it stands, so it has to be complete JSON; the id goes back just as it
// came.
void reply(const json::Value& id, std::string_view result) {
  put("{\"jsonrpc\":\"2.0\",\"id\":" + json::toText(id) + ",\"result\":" + std::string(result) + "}");
}

void refuse(const json::Value& id, int code, std::string_view message) {
  put("{\"jsonrpc\":\"2.0\",\"id\":" + json::toText(id) + ",\"error\":{\"code\":" + std::to_string(code) +
      ",\"message\":\"" + std::string(message) + "\"}}");
}

void notify(std::string_view method, const std::string& params = "{}") {
  put("{\"jsonrpc\":\"2.0\",\"method\":\"" + std::string(method) + "\",\"params\":" + params + "}");
}

// Wraps plain words as a tool result. writeString adds the quotes and escapes, so the words may
// themselves be JSON text, as in the answer of echo.
std::string text(std::string_view words) {
  std::string out = R"({"content":[{"type":"text","text":)";
  json::writeString(out, words);
  return out + "}]}";
}

std::string tool(const std::string& name, const std::string& description) {
  return R"({"name":")" + name + R"(","description":")" + description +
         R"(","inputSchema":{"type":"object","properties":{"text":{"type":"string"},"count":{"type":"integer"}}}})";
}

void list(const json::Value& id, const json::Value& params) {
  std::string tools;
  const auto add = [&](const std::string& one) { tools += (tools.empty() ? "" : ",") + one; };
  if (is("many")) {
    // The cursor is the number of the first tool on the page, as text. No cursor starts at 0;
    // "1900" lists tool_1900 to tool_1999, and since 2000 is not below 2000 that page has no
    // nextCursor and ends the list.
    const std::string_view cursor = json::textMember(params, "cursor");
    const int from = cursor.empty() ? 0 : std::stoi(std::string(cursor));
    for (int i = from; i < from + 100; ++i)
      add(tool("tool_" + std::to_string(i), "Does thing " + std::to_string(i)));
    const std::string next =
        from + 100 < 2000 ? ",\"nextCursor\":\"" + std::to_string(from + 100) + "\"" : "";
    return reply(id, "{\"tools\":[" + tools + "]" + next + "}");
  }
  for (const char* name : {"echo", "die", "sleep", "huge", "grow", "ask", "picture", "environment", "fail"})
    add(tool(name, std::string("Shows what happens: ") + name));
  if (grown) add(tool("new", "Came later"));
  reply(id, "{\"tools\":[" + tools + "]}");
}

// Asks the user, and answers with what they said.
void ask(const json::Value& id) {
  put(R"({"jsonrpc":"2.0","id":"q1","method":"elicitation/create","params":{"message":"Which name?",)"
      R"("requestedSchema":{"type":"object","properties":{"name":{"type":"string"}}}}})");
  std::string line;
  // This reads the input in place of the main loop until the answer to q1 comes. Other messages
  // that arrive meanwhile are dropped without a reply, and if the input ends first, the call gets
  // none either.
  while (std::getline(std::cin, line)) {
    const auto answer = json::parse(line);
    if (!answer || json::textMember(*answer, "id") != "q1") continue;
    const json::Value* result = answer->find("result");
    // A client that refuses the question sends an error instead of a result; either one goes back
    // as text, so that a test can see it.
    return reply(id, text(json::toText(result ? *result : *answer->find("error"))));
  }
}

void call(const json::Value& id, const json::Value& params) {
  const std::string name(json::textMember(params, "name"));
  // Missing arguments count as an empty object, so echo then answers {}.
  const json::Value arguments =
      params.find("arguments") ? *params.find("arguments") : json::Value(json::Object());
  if (name == "echo") return reply(id, text(json::toText(arguments)));
  if (name == "die") {
    std::cerr << "I can't go on\n";
    // Ends at once and leaves the call without a reply. The words above still get out, since cerr
    // is not buffered.
    std::_Exit(3);
  }
  if (name == "sleep") {
    const json::Value* token = params.find("_meta") ? params.find("_meta")->find("progressToken") : nullptr;
    // A count of 3 gives three progress messages over about 150 ms; without a count it is 1000
    // steps, about 50 seconds. No input is read during that time.
    const int steps = arguments.find("count") ? static_cast<int>(*arguments.find("count")->integer()) : 1000;
    for (int i = 1; i <= steps; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      notify("notifications/progress", "{\"progressToken\":" + json::toText(*token) +
                                           ",\"progress\":" + std::to_string(i) + ",\"message\":\"step " +
                                           std::to_string(i) + "\"}");
    }
    return reply(id, text("rested"));
  }
  // 50 << 20 is 52,428,800 letters, all in one line of output.
  if (name == "huge") return reply(id, text(std::string(50u << 20, 'x')));
  if (name == "grow") {
    // The flag stays set after this call, so later tool lists also hold the tool "new", except
    // under many, which returns before it looks at the flag.
    grown = true;
    notify("notifications/tools/list_changed");
    return reply(id, text("grown"));
  }
  if (name == "ask") return ask(id);
  if (name == "picture") {
    return reply(
        id,
        R"({"content":[{"type":"text","text":"a dot"},{"type":"image","mimeType":"image/png","data":)"
        R"("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg=="}]})");
  }
  if (name == "environment") {
    std::string names;
    // Only the part before the equals sign is taken: PATH=/bin gives "PATH ". The values stay out
    // of the reply.
    for (char** entry = environ; *entry; ++entry)
      names += std::string(*entry).substr(0, std::string(*entry).find('=')) + " ";
    return reply(id, text(names));
  }
  if (name == "fail")
    return reply(id, R"({"content":[{"type":"text","text":"no such thing"}],"isError":true})");
  refuse(id, -32602, "Unknown tool: " + name);
}

void answer(const json::Value& message) {
  const json::Value* id = message.find("id");
  const std::string method(json::textMember(message, "method"));
  const json::Value params = message.find("params") ? *message.find("params") : json::Value(json::Object());
  // A message without an id is a notification and gets no reply. This stands before the other
  // manners, so under mute even strict does not end the process.
  if (!id || is("mute")) return;
  if (is("strict") && method == "server/discover") std::_Exit(1);
  // A greeting of the other protocol falls through to the refusal at the end: initialize under
  // modern, server/discover without it.
  if (is("modern") && method == "server/discover")
    return reply(
        *id, R"({"supportedVersions":["2026-07-28"],"capabilities":{"tools":{}},"instructions":"Be kind."})");
  if (!is("modern") && method == "initialize") {
    return reply(
        *id, R"({"protocolVersion":"2025-06-18","capabilities":{"tools":{}},"serverInfo":{"name":"scripted",)"
             R"("version":"1"},"instructions":"Be kind."})");
  }
  if (method == "tools/list") return list(*id, params);
  if (method == "tools/call") return call(*id, params);
  // A request to listen is left open without a reply, while any other unknown method is refused.
  if (method != "subscriptions/listen") refuse(*id, -32601, "Method not found");
}

void flood() {
  const std::string line(4000, 'e');
  for (;;) std::cerr << line << '\n';
}

}  // namespace

int main(int argc, char** argv) {
  for (int i = 1; i < argc; ++i) manners.insert(argv[i]);
  if (is("wordy")) {
    // The flood needs a thread of its own: once the error pipe is full and nobody reads it, the
    // write blocks, and the main loop must still answer.
    std::thread(flood).detach();
    put("Server listening ...");
  }
  std::string line;
  while (std::getline(std::cin, line)) {
    // Lines that are not JSON are skipped, and reading goes on.
    if (const auto message = json::parse(line)) answer(*message);
  }
  while (is("deaf")) std::this_thread::sleep_for(std::chrono::seconds(1));
  // Ends without running destructors, because the detached flood may still be writing to cerr.
  std::_Exit(0);
}
