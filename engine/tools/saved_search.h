// Finds what compactions have taken out of the conversation: the model asks in words, and gets the turns and
// tool calls that fit best.
#pragma once

#include "engine/tools/result_handles.h"

namespace tarv::savedSearch {

struct SavedRecord {
  resultHandles::Record id;
  std::string text;  // its first line is a title
};

// What the model reads. Error: EmptySearch when there is no word in the terms.
Result<std::string> search(const std::vector<SavedRecord>& records, const std::vector<std::string>& terms);

}  // namespace tarv::savedSearch
