#include "engine/commands/ask_options.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/settings/set_request.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_listing.h"
#include "engine/config/values/value_words.h"
#include "native/pipes.h"
#include "native/terminal.h"

namespace tarv::ask {
namespace {

constexpr std::size_t longestInput = 8u << 20;

using Refused = std::unexpected<Mistake>;

Refused refuse(std::string message) {
  return Refused(Mistake{.message = std::move(message)});
}

Refused refuseValue(const args::Arg& arg) {
  return refuse(fmt::format("invalid value for {}: {}", arg.flag->name(), text::sanitized(arg.text)));
}

std::optional<std::uint64_t> parseSeconds(std::string_view text) {
  const auto seconds =
      values::parseWholeNumber(text.substr(text.starts_with('+') ? 1 : 0), UINT64_MAX / 1000);
  return seconds ? std::optional(*seconds * 1000) : std::nullopt;
}

// The id of a session whose folder stands in the store.
std::optional<std::string> sessionOfFolder(std::string_view folder) {
  const auto home = env::homeDir();
  const auto store = home ? fs::realPath(sessions::SessionStore(*home).path()) : fail(Error::HomeNotSet);
  const auto path = fs::realPath(folder);
  if (!store || !path || paths::parent(*path) != *store) return {};
  const std::string id(paths::name(*path));
  return sessions::isSessionId(id) ? std::optional(id) : std::nullopt;
}

class Parser {
 public:
  std::expected<AskOptions, Mistake> run(const CommandCall& call) {
    args::ArgCursor cursor(call.command.flags, call.args);
    while (true) {
      const auto arg = cursor.next();
      if (!arg) return refuse(commands::describeFlagIssue(*cursor.issue(), call.command.name));
      if (!*arg) break;
      if ((*arg)->positional()) {
        if (std::exchange(hasPrompt_, true)) options_.prompt += ' ';
        options_.prompt += (*arg)->text;
      } else if (auto taken = take(**arg); !taken) {
        return Refused(std::move(taken.error()));
      }
    }
    if (auto read = readPrompt(); !read) return Refused(std::move(read.error()));
    if (options_.noSave && options_.resume) return refuse("--no-save cannot be used with --resume");
    return std::move(options_);
  }

 private:
  using Taken = std::expected<void, Mistake>;

  Taken take(const args::Arg& arg) {
    const auto applied = applyAgentRunFlag(options_.run, arg);
    if (!applied) {
      const std::string_view advice = runFlagAdvice(applied.error());
      return advice.empty() ? refuseValue(arg) : refuse(std::string(advice));
    }
    if (*applied) return {};
    if (arg.is("--image")) {
      options_.images.emplace_back(arg.text);
    } else if (arg.is("--system")) {
      options_.system = arg.text;
    } else if (arg.is("--json")) {
      options_.format = AskFormat::json;
    } else if (arg.is("--stream-events")) {
      options_.format = AskFormat::events;
    } else if (arg.is("--quiet")) {
      options_.quiet = true;
    } else if (arg.is("--prompt-permissions")) {
      options_.promptPermissions = true;
    } else if (arg.is("--no-save")) {
      options_.noSave = true;
    } else if (arg.is("--no-color")) {
      options_.noColor = true;
    } else if (arg.is("--timeout")) {
      options_.commandLimitMs = parseSeconds(arg.text);
      if (!options_.commandLimitMs) return refuseValue(arg);
      if (options_.commandLimitMs == 0) options_.commandLimitMs.reset();  // no limit, as in other programs
    } else if (arg.is("--resume")) {
      return takeResume(arg);
    } else if (arg.is("--config")) {
      return takeSetting(arg.text);
    }
    return {};
  }

  Taken takeSetting(std::string_view text) {
    const std::size_t equals = text.find('=');
    if (equals == text.npos || equals == 0)
      return refuse("--config needs key=value, such as --config fast_mode=on");
    const std::string key = settings::matchKnownKey(text.substr(0, equals));
    const std::string_view value = text.substr(equals + 1);
    if (const auto unknown = settings::checkKeyPath(key)) return refuse(settings::unknownText(*unknown, {}));
    if (key == "sandbox_team" || key == "sandbox_project")
      return refuse("the sandbox destination is saved with tarv config set, never for one run");
    if (key.starts_with("shortcuts.") && key.size() > 10)
      return refuse("shortcuts are saved with tarv config set, never for one run");
    if (key == "experimental.mods")
      return refuse("this setting is saved with tarv config set, never for one run");
    auto parsed = settings::parseSetValue(key, value);
    if (!parsed) return refuse(settings::describeRefusal(parsed.error(), key, value, "--config"));
    if (const auto tool = settings::parseToolPlacementKey(key)) {
      options_.toolPlacements.push_back({*tool, *toolPlacement::parseWord(value)});
    } else {
      apply(key, std::move(*parsed));
    }
    return {};
  }

  // As one settings object would set it.
  void apply(std::string_view key, json::Value value) {
    const std::size_t dot = key.find('.');
    json::Value object{json::Object{}};
    if (dot == key.npos) {
      object.set(key, std::move(value));
    } else {
      object.set(key.substr(0, dot), json::Object{{std::string(key.substr(dot + 1)), std::move(value)}});
    }
    if (auto parsed = settings::parseObject(object, SettingsSource::user))
      options_.settings.overlay(std::move(parsed->settings));
  }

  Taken takeResume(const args::Arg& arg) {
    using Kind = sessions::ResumeTarget::Kind;
    const std::string_view text = text::trim(arg.text);
    if (text.empty()) return refuseValue(arg);
    if (text == "last") {
      options_.resume = {Kind::latest};
    } else if (!text.starts_with('/')) {
      options_.resume = {Kind::id, std::string(text)};
    } else if (auto id = sessionOfFolder(text)) {
      options_.resume = {Kind::id, std::move(*id)};
    } else {
      return refuse(fmt::format("{} is not a session folder in this profile", text::sanitized(text)));
    }
    return {};
  }

  Taken readPrompt() {
    const Refused missing(Mistake{Error::MissingPrompt, "missing prompt"});
    // An unset variable of a script gives an empty argument.
    if (hasPrompt_ && options_.images.empty() && text::trim(options_.prompt).empty()) return missing;
    if (!hasPrompt_) {
      if (native::isTerminal(native::StandardStream::input)) return missing;
      if (auto read = readInput(); !read) return read;
      const std::string_view text = text::trim(options_.prompt);
      if (text.empty()) return missing;
      options_.prompt = std::string(text);
    }
    if (!text::isValidUtf8(options_.prompt)) {
      options_.prompt = text::withReplacedBytes(options_.prompt);
      options_.promptMended = true;
    }
    return {};
  }

  Taken readInput() {
    native::Handle input(0);
    std::array<char, 8192> buffer;
    auto got = native::readSome(input, buffer);
    for (; got && *got > 0; got = native::readSome(input, buffer)) {
      options_.prompt.append(buffer.data(), *got);
      if (options_.prompt.size() > longestInput) break;
    }
    input.release();  // the process's own
    if (options_.prompt.size() > longestInput) {
      return Refused(Mistake{Error::PromptResourceLimitExceeded,
                             "prompt exceeds the local input safety limit", commands::failed});
    }
    if (got) return {};
    return Refused(
        Mistake{Error::PromptInputReadFailed, "failed to read prompt from stdin", commands::failed});
  }

  AskOptions options_;
  bool hasPrompt_ = false;
};

}  // namespace

std::expected<AskOptions, Mistake> parseOptions(const CommandCall& call) {
  return Parser().run(call);
}

AskFormat requestedFormat(const CommandCall& call) {
  AskFormat format = AskFormat::text;
  args::ArgCursor cursor(call.command.flags, call.args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) continue;
    if (!*arg) return format;
    if ((*arg)->is("--json")) format = AskFormat::json;
    if ((*arg)->is("--stream-events")) format = AskFormat::events;
  }
}

}  // namespace tarv::ask
