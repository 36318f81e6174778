// What the first exchange of a process costs, cold and after warmUp, and how fast events are read.
//   bench_net; bench_net warm; bench_net https://server/
#include <fmt/core.h>

#include <chrono>

#include "engine/net/http.h"
#include "engine/net/sse.h"
#include "tests/support/scripted_model.h"

using namespace tarv;
using Clock = std::chrono::steady_clock;

namespace {

double millisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Reads the same 100 MB of events whatever the piece size, so the rates show what it costs when
// events arrive cut up. Pieces of 100 bytes are shorter than one event.
void readEvents(std::size_t pieceSize) {
  std::string stream;
  while (stream.size() < 100'000'000) {
    stream +=
        "event: response.output_text.delta\ndata: "
        "{\"type\":\"response.output_text.delta\",\"sequence_number\":3,"
        "\"item_id\":\"msg_1\",\"output_index\":0,\"content_index\":0,\"delta\":\"Hello\"}\n\n";
  }
  const auto start = Clock::now();
  net::TextSource source(stream, pieceSize);
  net::SseReader reader(source);
  // The star opens the result of next(); the loop ends when there is no event inside.
  while (*reader.next()) {
  }
  fmt::print("events in pieces of {:>6}: {:>6.0f} MB/s\n", pieceSize,
             stream.size() / 1000 / millisecondsSince(start));
}

}  // namespace

int main(int argc, char** argv) {
  const std::string argument = argc > 1 ? argv[1] : "";
  test::ScriptedModel model({});
  net::Request request;
  // An address is used as given. Anything else, the word warm included, goes to the scripted
  // model, so warming up is measured against that alone.
  request.url = argument.starts_with("http") ? argument : model.url() + "/models";
  if (argument == "warm") {
    net::warmUp(request.url);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // what a command does meanwhile
  }
  // All three run in one process with the same request, so the second and third can profit from
  // what the first has set up.
  for (const auto* name : {"first exchange", "second", "third"}) {
    const auto start = Clock::now();
    const bool answered = net::requestCancellable(request, 1 << 20).has_value();
    fmt::print("{:<26}{:>7.2f} ms{}\n", name, millisecondsSince(start), answered ? "" : ", failed");
  }
  for (const std::size_t size : {16384, 1400, 100}) readEvents(size);
}
