#include "tests/support/fuzz.h"

#include <cstdlib>
#include <random>

namespace tarv::test {

void fuzz(const std::vector<std::string>& seeds, const std::function<void(std::string_view)>& read) {
  constexpr std::string_view telling("\r\n:\"\\{}[],0-\xC3\xEF\0 ", 16);
  const char* wanted = std::getenv("TARV_FUZZ_ROUNDS");
  const long rounds = wanted ? std::atol(wanted) : 3000;
  std::mt19937 random(1);
  const auto below = [&](std::size_t limit) { return limit == 0 ? 0 : random() % limit; };

  for (const auto& seed : seeds) read(seed);
  for (long round = 0; round < rounds; ++round) {
    std::string text = seeds[below(seeds.size())];
    for (auto changes = 1 + below(4); changes > 0; --changes) {
      const auto at = below(text.size()), size = below(std::min<std::size_t>(text.size() - at, 40) + 1);
      const auto& other = seeds[below(seeds.size())];
      switch (below(6)) {
        case 0:
          text.erase(at, size);
          break;
        case 1:
          text.insert(at, text.substr(at, size));
          break;
        case 2:
          text.resize(at);
          break;
        case 3:
          text.insert(at, other.substr(below(other.size()), 200));
          break;
        case 4:
          text.insert(at, 1, telling[below(telling.size())]);
          break;
        case 5:
          if (!text.empty()) text[at] = static_cast<char>(random());
          break;
      }
    }
    read(text);
  }
}

}  // namespace tarv::test
