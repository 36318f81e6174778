// Which prompt of a conversation began which turn. The engine forgets some prompts, so that they can't be
// counted.
#pragma once

#include "src/checkpoints/checkpoints.h"

namespace tarv::checkpoints {

// How a turn's record names its prompt: the first 80 characters without white space.
std::string prompt_mark(std::string_view prompt);

// The turns' numbers by the number of their prompt; a turn whose prompt is not certain has none.
std::map<std::size_t, std::uint64_t> find_prompts(const Turns& turns,
                                                  const std::vector<std::string>& prompts);

}  // namespace tarv::checkpoints
