// What the shell tool's JSON answers say beyond their text.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/tool.h"

namespace tarv::shellAnswers {

// How much was wrong with a request that was refused before anything ran; nothing for any other answer.
std::optional<std::size_t> countRequestProblems(std::string_view answer);

}  // namespace tarv::shellAnswers
