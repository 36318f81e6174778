// A short title for a task, made of what the user wrote first.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::greet {

// Never empty. A message without a wish in it gives a generic one, in the user's language.
std::string title_from_message(std::string_view message);

// Whether a title says nothing of the task: "Quick chat", "New task", "help".
bool is_generic_title(std::string_view title);

// From the first message, or from the reply when that says more.
std::string task_title(std::string_view first_message, std::optional<std::string_view> reply);

}  // namespace tarv::greet
