// Which notes matter: for a question, and for every new task.
#pragma once

#include <set>

#include "src/memory/notes.h"

namespace tarv::memory {

// The words that count, in lower case. Of scripts without blanks, each two neighbouring characters.
std::set<std::string> query_terms(std::string_view text);

// Enabled notes of the project and global ones, the best first, about 4000 bytes in all. `notes` as
// list_memories gives them; without a query the project's and the user's preferences come first.
std::vector<MemoryNote> search_memories(const std::vector<MemoryNote>& notes, std::string_view folder,
                                        std::string_view query, std::size_t limit);

// What the engine's instructions say about memory in a folder; empty when the user has switched it off.
std::string memory_context(std::string_view folder);

}  // namespace tarv::memory
