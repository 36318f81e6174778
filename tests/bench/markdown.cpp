// What it costs to read an answer of 10 MB from the model's stream and render it for the terminal, against
// showing its Markdown as it is.
//   tools/build release bench_markdown && build/release/tests/bench/bench_markdown
#include "native/std.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <unistd.h>

#include <ctime>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/providers/responses.h"
#include "engine/terminal/markdown/answer_view.h"

using namespace tarv;

namespace {

constexpr std::string_view paragraph =
    "## What changed\n\nThe parser reads **one line** at a time now, see `parser.cpp` and [the "
    "guide](https://example.org/a); "
    "everything else in this long sentence is ordinary text, as most of an answer is, with a comma here and "
    "there.\n\n"
    "- an item of a list with *emphasis*\n- another one\n\n| Name | Value |\n|---|--:|\n| one | 1 |\n| two | "
    "2 |\n\n"
    "```cpp\nint main() {\n  return run({.wide = true});\n}\n```\n\n";

// As model servers send it, a few letters at a time.
std::string streamOf(std::string_view answer, std::size_t piece) {
  std::string stream;
  for (std::size_t at = 0; at < answer.size(); at += piece) {
    stream +=
        R"(data: {"type":"response.output_text.delta","item_id":"m1","output_index":0,"content_index":0,"delta":)";
    // Pieces are cut by bytes. That cannot split a character here, because the sample text is
    // plain ASCII.
    json::writeString(stream, answer.substr(at, piece));
    // The blank line ends the event; without it the next data line would belong to the same one.
    stream += "}\n\n";
  }
  return stream +
         R"(data: {"type":"response.completed","response":{"id":"r1","status":"completed","output":[]}})"
         "\n\n";
}

// Runs the whole path from stream to screen, with show turning a piece of text into what is
// written. Decoding and writing are in both measurements, so their difference is what the
// rendering costs.
double secondsOf(const std::string& stream, const std::function<std::string(std::string_view)>& show) {
  // Opened at the first call and kept for the later ones, so that opening is no part of the time.
  static const int screen = ::open("/dev/null", O_WRONLY);
  const std::clock_t begin = std::clock();  // other programs may run beside it
  ModelCallRequest request;
  request.onEvent = [&](const StreamEvent& event) {
    // Expects nothing but text: std::get throws on an event of another kind.
    const std::string shown = show(std::get<stream::TextPiece>(event).text);
    if (!shown.empty() && ::write(screen, shown.data(), shown.size()) < 0) std::exit(1);
  };
  net::TextSource source(stream, 65'536);
  if (!openaiResponses::decodeStream(source, request, {})) std::exit(1);
  return static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
}

}  // namespace

int main() {
  std::string answer;
  while (answer.size() < 10'000'000) answer += paragraph;
  // Five bytes make a little over two million events of the answer, 4096 about 2,400, so the first
  // round mostly shows the cost per event and the last the cost per byte.
  for (const std::size_t piece : {5, 64, 4096}) {
    const std::string stream = streamOf(answer, piece);
    const double plain = secondsOf(stream, [](std::string_view text) { return text::allocSanitized(text); });
    // Made anew for each size, so that a round does not go on from the state the last one left.
    terminal::AnswerView view(terminal::baseTheme(false), true);
    const double rendered = secondsOf(stream, [&](std::string_view text) { return view.write(text); });
    fmt::print("in pieces of {} bytes: as it is {:.2f} s, rendered {:.2f} s\n", piece, plain, rendered);
  }
}
