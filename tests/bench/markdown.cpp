// What it costs to render an answer of 10 MB for the terminal, against showing its Markdown as it is.
//   tools/build release bench_markdown && build/release/tests/bench/bench_markdown
#include "native/std.h"

#include <fmt/core.h>

#include "engine/base/text/display_text.h"
#include "engine/terminal/markdown/answer_view.h"

using namespace tarv;

namespace {

constexpr std::string_view paragraph =
    "## What changed\n\nThe parser reads **one line** at a time now, see `parser.cpp` and [the guide](https://example.org/a); "
    "everything else in this long sentence is ordinary text, as most of an answer is, with a comma here and there.\n\n"
    "- an item of a list with *emphasis*\n- another one\n\n| Name | Value |\n|---|--:|\n| one | 1 |\n| two | 2 |\n\n"
    "```cpp\nint main() {\n  return run({.wide = true});\n}\n```\n\n";

double secondsOf(const auto& run) {
  const auto begin = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

}  // namespace

int main() {
  std::string answer;
  while (answer.size() < 10'000'000) answer += paragraph;
  for (const std::size_t piece : {8, 64, 4096}) {
    std::size_t written = 0;
    const auto feed = [&](const auto& show) {
      return secondsOf([&] {
        for (std::size_t at = 0; at < answer.size(); at += piece)
          written += show(std::string_view(answer).substr(at, piece)).size();
      });
    };
    const double plain = feed([](std::string_view text) { return text::allocSanitized(text); });
    terminal::AnswerView view(terminal::baseTheme(false), true);
    const double rendered = feed([&](std::string_view text) { return view.write(text, {80, 24}); });
    fmt::print("pieces of {} bytes: as it is {:.3f} s, rendered {:.3f} s ({} bytes)\n", piece, plain, rendered, written);
  }
}
