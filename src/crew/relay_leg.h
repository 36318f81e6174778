// One finished turn of a teammate in a relay.
#pragma once

#include "engine/base/json/json.h"
#include "native/std.h"

namespace tarv::crew {

enum class PassKind : std::uint8_t { forward, fix, recheck };
enum class LegOutcome : std::uint8_t { passed, no_verdict, blocked, failed, stopped };

struct LegTool {
  std::string name, target;
  bool completed = false;
};

struct RelayLeg {
  std::size_t mate = 0;  // which of the relay's teammates
  PassKind pass = PassKind::forward;
  LegOutcome state = LegOutcome::passed;
  std::uint64_t ms = 0;
  std::string note, problem, result;
  std::vector<std::string> files;
  std::vector<LegTool> tools;
  std::uint64_t tokens_in = 0, tokens_out = 0;
};

// The `legs` of relay.json; what is no leg of one of so many teammates is left out.
std::vector<RelayLeg> read_relay_legs(const json::Value& legs, std::size_t teammates);

}  // namespace tarv::crew
