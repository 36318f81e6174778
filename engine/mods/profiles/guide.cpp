/*
 * Writes two short texts about profiles: a list for the agent that may start subagents, and notes
 * for the user on keys that have no effect. Both work only on profiles that are already loaded and
 * read no files.
 */
#include "engine/mods/profiles/guide.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/utf8.h"

namespace tarv::profiles {
namespace {

std::string_view sourceText(ProfileSource source) {
  return source == ProfileSource::project ? " (from this repository)" : "";
}

std::string shortened(std::string_view description) {
  constexpr std::size_t most = 160;
  std::string text(utf8::prefix(description, most));
  std::ranges::replace_if(
      text, [](char c) { return (c >= 0 && c < 33) || c == 127; }, ' ');
  // Both sizes are bytes: 160 stay as they are, 161 are cut and get the dots.
  return description.size() > most ? text + "..." : text;
}

}  // namespace

std::string guide(const std::vector<Profile>& profiles) {
  if (std::ranges::all_of(profiles, [](const Profile& one) { return one.source == ProfileSource::builtin; }))
    return {};
  std::string text =
      "Agent profiles for the subagent tool's profile, a child's tools, permission mode, model, and prompt. "
      "Name one "
      "only when the task needs it; without one the child starts in the main profile and gets from you "
      "anything it "
      "leaves unset:";
  for (const Profile& one : profiles) {
    if (one.name == "main") continue;
    const std::string from =
        one.mod.empty() ? std::string(sourceText(one.source)) : fmt::format(" (from mod {})", one.mod);
    text += fmt::format("\n- {}{}: {}", one.name, from, shortened(one.description));
  }
  return text;
}

std::vector<std::string> notesOn(const Profile& profile) {
  std::vector<std::string> notes;
  for (const std::string& key : profile.ignoredKeys) {
    // The key comes straight from the file, so it is sanitized before it is shown.
    notes.push_back(fmt::format("profile '{}': tarv ignores its \"{}\"{}", profile.name, text::sanitized(key),
                                key == "permission_mode" ? ", which only your own profiles may set" : ""));
  }
  return notes;
}

}  // namespace tarv::profiles
