// characters FOLDER: draws every character's pack there.
#include <cstdio>
#include <cstdlib>

#include "assets/character/packs.h"

using namespace tarv;

int main(int argc, char** argv) {
  if (argc != 2) return std::fputs("usage: characters FOLDER\n", stderr), 2;
  // Must precede the session, since Qt picks its platform when the application is created.
  // Offscreen needs no display.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  const ui::QtSession session(argc, argv);
  const auto text = ui::make_qt_text();
  const auto packs = character::all_packs();
  std::atomic<std::size_t> next = 0;
  std::atomic<int> failed = 0;
  {
    // The threads join at the end of this block, so the result is read after all packs are done.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; i++) {
      threads.emplace_back([&] {
        // The atomic step gives each pack to one thread.
        for (std::size_t at = next++; at < packs.size(); at = next++) {
          if (character::write_pack(packs[at], *text, argv[1])) continue;
          std::fprintf(stderr, "%s can't be written\n", packs[at].name.c_str());
          failed = 1;
        }
      });
    }
  }
  return failed;
}
