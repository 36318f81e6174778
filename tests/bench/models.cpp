// How fast answers are decoded, and how long the request for the hundredth step of a run takes to write.
//   tools/build release bench_models && build/release/tests/bench/bench_models
#include <fmt/core.h>

#include <chrono>

#include "engine/conversation/tool_texts.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/gateway.h"
#include "engine/providers/messages.h"
#include "engine/providers/request_size.h"
#include "engine/providers/responses.h"
#include "tests/support/model_reply.h"

using namespace tarv;
using Clock = std::chrono::steady_clock;

namespace {

// Other work on the machine can add to a round but not shorten it, so the fastest of 20 is the
// steadiest figure.
template <class Work>
double bestMilliseconds(Work work) {
  double best = 1e9;
  for (int i = 0; i < 20; ++i) {
    const auto start = Clock::now();
    work();
    best = std::min(best, std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  }
  return best;
}

// Sends the same words through one provider's format and decodes them. The rate counts the bytes
// of the stream with their framing, not the words alone, so rates of different formats do not
// compare as words a second.
void decodeAnswers(std::string_view name, test::Wire wire, providers::StreamDecoder decode) {
  const auto writer = test::makeWireWriter(wire, "m", 1);
  const test::ModelAnswer answer = test::say("");
  std::string stream = writer->begin(answer);
  while (stream.size() < 8'000'000) stream += writer->text(" hello");
  stream += writer->end(answer);
  ModelCallRequest request;
  // A callback that does nothing keeps the time to the decoding itself.
  request.onEvent = [](const StreamEvent&) {};
  bool decoded = true;
  const double time = bestMilliseconds([&] {
    // The source is made within the measured work because each round has to read the stream from
    // its start.
    net::TextSource source(stream, 16384);
    // After a failure the later rounds skip the decoding, so a rate marked as failed says nothing
    // about speed.
    decoded = decoded && decode(source, request, {}).has_value();
  });
  // Bytes divided by 1000 and by milliseconds give megabytes a second: 8,000,000 bytes in 20 ms
  // are 400 MB/s.
  fmt::print("{:<18}{:>6.0f} MB/s{}\n", name, static_cast<double>(stream.size()) / 1000 / time,
             decoded ? "" : ", failed");
}

// Builds a long conversation: 20,000 bytes of instructions, one user message, then 100 calls with
// a result of at least 4,000 bytes each. The results hold tabs, quotes and line ends, so the
// encoder has escaping to do.
ModelCallRequest hundredthStep() {
  ModelCallRequest request;
  request.model.model = "m";
  request.instructions.push_back({.role = Role::system, .text = std::string(20000, 's')});
  request.messages.push_back({.role = Role::user, .text = "Fix the test"});
  for (int i = 0; i < 100; ++i) {
    const std::string id = "call_" + std::to_string(i);
    ModelMessage asked{.role = Role::assistant, .text = "Let me look."};
    asked.calls.push_back({.id = id, .name = "read_file", .arguments = R"({"path":"src/main.cpp"})"});
    ModelMessage answer{.role = Role::tool, .callId = id, .toolName = "read_file"};
    while (answer.text.size() < 4000) answer.text += "  12\tint main() { return \"x\"; }\n";
    // The call goes before its result, and both carry the same id, which ties them together.
    request.messages.push_back(asked);
    request.messages.push_back(answer);
  }
  for (const ToolText* tool : {&toolTexts::webFetch, &toolTexts::subagent, &toolTexts::askUserQuestion}) {
    request.tools.push_back({std::string(tool->name), std::string(tool->description), tool->parameters});
  }
  return request;
}

}  // namespace

int main() {
  decodeAnswers("chat completions", test::Wire::chatCompletions, openaiChat::decodeStream);
  decodeAnswers("responses", test::Wire::responses, openaiResponses::decodeStream);
  decodeAnswers("messages", test::Wire::messages, anthropicMessages::decodeStream);
  decodeAnswers("gateway", test::Wire::gateway, gateway::decodeStream);

  const ModelCallRequest request = hundredthStep();
  std::string body;
  const double encoding =
      bestMilliseconds([&] { body = openaiResponses::encodeRequest(request, {}).value(); });
  // Works on the body that the last encoding round left behind, so it has to come after the
  // encoding.
  const double measuring = bestMilliseconds([&] { (void)requestSize::measure(body, request); });
  fmt::print("request of {} kB: written in {:.2f} ms, measured in {:.2f} ms\n", body.size() / 1000, encoding,
             measuring);
}
