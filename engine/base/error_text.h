// What users read about an error.
#pragma once

#include <string>

#include "engine/base/error.h"

namespace tarv {

// "connection refused", "the disk is full"; without words of its own, the error's name as words.
std::string errorMessage(Error error);
// An error's name as words: "FileNotFound" as "file not found".
std::string errorNameAsWords(std::string_view name);

// About a file: "the file was not found", "access was denied".
std::string fileErrorText(Error error);

}  // namespace tarv
