// A project's files, for choosing one by its name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::project {

// Relative paths of files and of their folders, which end in "/"; without what git ignores. Reads the whole
// folder: not for the main thread.
std::vector<std::string> list_files(const std::string& folder);
// Also those in hidden folders, and as many as there may be.
std::vector<std::string> list_all_files(const std::string& folder);

// The best ten for what the user has typed: names that begin so, then paths that hold it; the shorter first.
std::vector<std::string> matching_files(const std::vector<std::string>& files, std::string_view query);

}  // namespace tarv::project
