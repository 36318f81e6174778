/*
 * Reads a profile from its folder and checks it. loadFolder() fetches profile.json and prompt.md
 * through readFile(), which holds them to a size and, given a root, to that root, and hands the
 * text to parse(), where a Parser fills the Profile key by key. The first mistake ends the work
 * with a Problem worded for the reader. Keys that are unknown or not permitted are no mistake;
 * they are gathered in ignoredKeys. promptFor() later joins the profile's prompt to the standing
 * one.
 */
#include "engine/mods/profiles/profile.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/durable.h"
#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/values/value_words.h"

namespace tarv::profiles {
namespace {

constexpr std::size_t mostJsonBytes = 65536;
constexpr std::size_t mostPromptBytes = 262144;

using Refused = std::unexpected<Problem>;

template <class... Args>
Refused refuse(fmt::format_string<Args...> text, Args&&... args) {
  return Refused(Problem{.text = fmt::format(text, std::forward<Args>(args)...)});
}

// Empty when the value is no array or one entry is no string, is empty or is longer than 256
// bytes. An empty array is a valid list, and a different thing: it allows no name at all.
std::optional<std::vector<std::string>> nameList(const json::Value& value) {
  if (!value.array()) return {};
  std::vector<std::string> names;
  for (const json::Value& each : *value.array()) {
    const std::string* name = each.string();
    if (!name || name->empty() || name->size() > 256) return {};
    names.push_back(*name);
  }
  return names;
}

class Parser {
 public:
  Parser(Profile& profile, std::string_view json) : profile_(profile), json_(json) {}

  Loaded<void> run() {
    const std::string& name = profile_.name;
    const auto document = json::parse(json_);
    if (!document) return refuse("profile '{}': profile.json is not valid JSON", name);
    if (!document->object()) return refuse("profile '{}': profile.json must be a JSON object", name);
    for (const json::Member& member : *document->object()) {
      if (auto taken = take(member.key, member.value); !taken) return taken;
    }
    // Checked after the loop, since the keys may come in any order and the description may be
    // missing altogether.
    if (profile_.description.empty()) return refuse("profile '{}' needs a description", name);
    return {};
  }

 private:
  Loaded<void> take(std::string_view key, const json::Value& value) {
    const std::string& name = profile_.name;
    if (key == "tools" || key == "mcp_servers") {
      auto names = nameList(value);
      if (!names) return refuse("profile '{}': {} must be a list of names", name, key);
      (key == "tools" ? profile_.tools : profile_.mcpServers) = std::move(names);
      return {};
    }
    // A mod or project must not raise its own permissions, so its permission_mode is set aside
    // without a look at the value.
    const bool chosenByOthers = key == "permission_mode" && profile_.source != ProfileSource::home;
    constexpr std::string_view texts[] = {"description", "model", "effort", "permission_mode", "prompt"};
    // Comes before the check for a string, so an unknown key may have a value of any type:
    // "modle": 1 is noted, not refused.
    if (chosenByOthers || !text::isOneOf(key, texts)) {
      profile_.ignoredKeys.emplace_back(key);
      return {};
    }
    const std::string* text = value.string();
    if (!text || text->empty()) return refuse("profile '{}': {} must be a non-empty string", name, key);
    return takeText(key, *text);
  }

  Loaded<void> takeText(std::string_view key, const std::string& text) {
    const std::string& name = profile_.name;
    if (key == "description") {
      profile_.description = text;
    } else if (key == "model") {
      if (!durable::validateField(text)) {
        return refuse(
            "profile '{}': model must be 1 to 1024 bytes of valid text with no control character and no "
            "space at "
            "either end",
            name);
      }
      profile_.model = text;
    } else if (key == "effort") {
      profile_.effort = base::parseAutoOrName(text);
      if (!profile_.effort) return refuse("profile '{}': unknown effort '{}'", name, text);
    } else if (key == "permission_mode") {
      profile_.permissionMode = values::parseMode(text);
      if (!profile_.permissionMode) return refuse("profile '{}': unknown permission_mode '{}'", name, text);
    } else {
      // Only "prompt" is left here, as take() lets no other key through. A new key in its list of
      // texts needs a branch above, or it would be read as a prompt mode.
      if (text != "append" && text != "replace")
        return refuse("profile '{}': prompt must be 'append' or 'replace'", name);
      profile_.replacesPrompt = text == "replace";
    }
    return {};
  }

  Profile& profile_;
  const std::string_view json_;
};

// The limit must be the one that the file was read with, as it goes into the text: 262144 bytes
// are told as 256 KiB.
std::string failureReason(Error error, std::size_t limit, ProfileSource source) {
  switch (error) {
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return "tarv isn't allowed to read it";
    case Error::IsDir:
      return "it is a folder, not a file";
    case Error::StreamTooLong:
      return fmt::format("it is larger than the {} KiB a profile file may hold", limit / 1024);
    case Error::NotRegularFile:
      return "it isn't a regular file";
    case Error::OutsideRepository:
      return source == ProfileSource::mod
                 ? "it links outside the mod, and a mod's profile may read only its own files"
                 : "it links outside the repository, and a repository's profile may read only its own files";
    default:
      return fmt::format("the file couldn't be read ({})", errorName(error));
  }
}

// By its real path, and without following a link that has taken its place meanwhile.
Result<std::string> readFile(const std::string& path, std::size_t limit,
                             const std::optional<std::string>& root) {
  // Resolves the links first, so that the check below compares where the file really lies. A
  // missing file ends here with an error that loadFolder() takes for absence.
  const std::string real = TRY(fs::realPath(path));
  // The root is resolved too; otherwise a root reached through a link would seem not to contain
  // its own files.
  if (root && !paths::containsPath(TRY(fs::realPath(*root)), real)) return fail(Error::OutsideRepository);
  if (root) {
    // No link on the way either: somebody may have exchanged a folder since.
    const fs::Folder folder = TRY(fs::checkPathComponents(*paths::parent(real)));
    auto text = fs::readFile(folder, paths::name(real), {.limit = limit, .followLinks = false});
    // The error gets the name that failureReason() has words for.
    return !text && text.error() == Error::DurablePathUnsafe ? fail(Error::NotRegularFile) : std::move(text);
  }
  // Without a root, as for the user's own profiles, links may lead anywhere.
  auto text = fs::readFile(fs::here, real, {.limit = limit});
  return !text && text.error() == Error::DurablePathUnsafe ? fail(Error::NotRegularFile) : std::move(text);
}

}  // namespace

Loaded<Profile> parse(std::string_view name, ProfileSource source, std::string_view json,
                      std::string_view prompt) {
  if (!values::isProfileName(name))
    return refuse("profile name '{}' must use lowercase letters, digits, '-', or '_'", name);
  // The source must be set before the Parser runs, because it decides whether permission_mode is
  // heeded.
  Profile profile{.name = std::string(name), .source = source, .prompt = std::string(text::trim(prompt))};
  if (auto parsed = Parser(profile, json).run(); !parsed) return Refused(std::move(parsed.error()));
  return profile;
}

Loaded<std::optional<Profile>> loadFolder(const std::string& folder, std::string_view name,
                                          ProfileSource source, const std::optional<std::string>& root) {
  // Gives the text, an empty optional when the file is missing, or a Problem that names the path
  // and the reason.
  const auto read = [&](std::string_view file, std::size_t limit) -> Loaded<std::optional<std::string>> {
    const std::string path = paths::join({folder, name, file});
    auto text = fs::ifExists(readFile(path, limit, root));
    if (text) return std::move(*text);
    return refuse("profile '{}': cannot read {}: {}", name, path, failureReason(text.error(), limit, source));
  };
  auto json = read("profile.json", mostJsonBytes);
  if (!json) return Refused(std::move(json.error()));
  // Without profile.json there is no profile, even if a prompt.md lies in the folder.
  if (!*json) return std::nullopt;
  auto prompt = read("prompt.md", mostPromptBytes);
  if (!prompt) return Refused(std::move(prompt.error()));
  // Providers would refuse every request of the agent.
  if (*prompt && !text::isValidUtf8(**prompt))
    return refuse("profile '{}': {} is not UTF-8 text", name, paths::join({folder, name, "prompt.md"}));
  // A missing prompt.md is the same as an empty one, so the profile keeps the standing prompt.
  auto profile = parse(name, source, **json, prompt->value_or(""));
  if (!profile) return Refused(std::move(profile.error()));
  return std::move(*profile);
}

std::string promptFor(const Profile& profile, std::string_view base) {
  // Comes first, so "replace" without a prompt doesn't leave the agent with no instructions.
  if (profile.prompt.empty()) return std::string(base);
  return profile.replacesPrompt ? profile.prompt : fmt::format("{}\n\n{}", base, profile.prompt);
}

}  // namespace tarv::profiles
