// Damaged input for whatever reads bytes from outside. A test runs a few thousand cases; look for longer with
//   TARV_FUZZ_ROUNDS=10000000 build/check/tarv_engine_net_test --gtest_filter='*Damaged*'
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::test {

// Calls `read` with each seed, and then with copies that are cut, doubled, joined and overwritten. The same
// cases in every run; `read` checks what must hold for any input.
void fuzz(const std::vector<std::string>& seeds, const std::function<void(std::string_view)>& read);

}  // namespace tarv::test
