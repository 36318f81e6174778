// How fast command output is masked and made fit to show.
#include "engine/base/secrets/redact.h"
#include "engine/base/text/diff.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/regex.h"
#include "engine/base/text/text_width.h"
#include "tests/bench/measure.h"

using namespace tarv;

int main() {
  std::string log, changed;
  for (int i = 0; log.size() < 20'000'000; ++i) {
    std::string line = fmt::format(
        "[{}] g++ -Wall -pthread --std=gnu++23 -o build/{:x}.o src/view_{}.cpp: note: 'count' is 3; "
        "url=http://h/a?b=1\n",
        i, i * 2654435761u, i % 977);
    log += line;
    // One line in 50,000 differs, at 7, 50,007, 100,007 and so on, so the diff meets few changes
    // far apart.
    changed += i % 50'000 == 7 ? "another line\n" : line;
  }
  // Works on log itself, so the measurements below get the text as masking left it.
  measure("mask", log.size(), [&] { redact::redactInPlace(log); });
  measure("make safe", log.size(), [&] { (void)text::sanitized(log); });
  measure("columns", log.size(), [&] { (void)text::displayWidth(log); });
  measure("diff", log.size(), [&] { (void)text::countLineChanges(log, changed); });
  // The lines are made with .cpp names, so none of them matches and the search can't stop early at
  // a hit.
  auto program = regex::compile("view_[0-9]+\\.hpp");
  measure("search", log.size(), [&] { (void)program->matches(log); });
}
