// A task as a Markdown file that the user can share. What tools answered is left out.
#pragma once

#include "src/state/task.h"

namespace tarv::app {

std::string task_markdown(std::string_view title, const std::string& project, const std::string& folder,
                          const std::vector<ChatItem>& items);
// "Fix the login!" as "Fix-the-login.md"
std::string export_file_name(std::string_view title);

}  // namespace tarv::app
