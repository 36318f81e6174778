/*
 * Runs one command word and turns its result into an exit status. tarvDesktopCommand settles the
 * home folder first, because the commands read and write there, and then chooses by the first
 * word. Answers go through say and failures through complain; both return the status, so a command
 * can end with either. The memory command becomes the input of the same memory_manage function
 * that serves as a tool, and the login command ends in the functions that store keys and
 * connections.
 */
#include "src/commands/commands.h"

#include <fmt/format.h>

#include "engine/auth/sign_in/open_browser.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/output.h"
#include "src/accounts/copilot.h"
#include "src/accounts/kimi.h"
#include "src/accounts/openrouter.h"
#include "src/config/files.h"
#include "src/config/keys.h"
#include "src/config/providers.h"
#include "src/tools/handlers.h"

namespace tarv {

namespace {

// Answers 1 when the text can't be written, so that a caller with a broken pipe doesn't take it
// for success.
int say(const std::string& text) {
  return output::standardOutput().write(text + "\n") ? 0 : 1;
}
int complain(const std::string& text) {
  (void)output::standardError().write(text + "\n");
  // The status is a failure already, whether or not the message could be written.
  return 1;
}

using Words = std::vector<std::string>;

// Gives an empty text when `first` is past the end.
std::string join(const Words& words, std::size_t first) {
  std::string out;
  for (std::size_t i = first; i < words.size(); i++) out += (i > first ? " " : "") + words[i];
  return out;
}

// The two flags may stand anywhere after the action, and the last one wins. `memory add use pnpm
// --project` gives the scope "project" and the note "use pnpm".
json::Value note_to_add(const Words& words) {
  std::string scope = "global";
  Words rest;
  for (std::size_t i = 2; i < words.size(); i++) {
    if (words[i] == "--global" || words[i] == "--project") {
      // Drops the two dashes: "--global" becomes "global".
      scope = words[i].substr(2);
    } else {
      rest.push_back(words[i]);
    }
  }
  return json::Object{{"action", "add"}, {"scope", scope}, {"content", join(rest, 0)}};
}

int memory_command(const Words& words) {
  // `tarv memory` alone lists the notes.
  const std::string action = words.size() > 1 ? words[1] : "list";
  const std::string third = words.size() > 2 ? words[2] : "";
  json::Value input;
  if (action == "list" || action == "ls") {
    input = json::Object{{"action", "list"}, {"scope", third.empty() ? "all" : third}};
  } else if (action == "search") {
    input = json::Object{{"action", "search"}, {"query", join(words, 2)}};
  } else if (action == "add") {
    input = note_to_add(words);
  } else if (action == "delete" || action == "rm") {
    // The id arrives as text; what can't be read as an integer becomes 0.
    input =
        json::Object{{"action", "delete"}, {"id", json::Value(json::Number{third}).integer().value_or(0)}};
  } else {
    return say("Usage: tarv memory <list|search <query>|add [--project|--global] <note>|rm <id>>");
  }
  // The user wrote the note: nobody needs to be asked.
  const auto allow = [](const std::string&, const std::string&) { return true; };
  const auto done = app_tools::memory_manage({.name = "memory_manage",
                                              .input = std::move(input),
                                              .folder = fs::realPath(".").value_or(""),
                                              .ask = allow});
  return done ? say(*done) : complain(done.error());
}

int login_openrouter() {
  // The address is printed as well as opened, so the user can still sign in when no browser
  // appears. The answer is whether it could be printed.
  const auto browse = [](const std::string& url) {
    signIn::openBrowser(url);
    return say(fmt::format("Open this URL to sign in with OpenRouter:\n{}", url)) == 0;
  };
  const auto key = openrouter::sign_in_loopback(browse, {});
  if (!key) return complain(key.error());
  const json::Value settings = config::read_settings();
  const json::Value* connections = settings.find("providers");
  // A connection that is there already keeps its definition; the preset is added only when there
  // is none.
  const bool known = connections && connections->find("openrouter");
  auto saved = known ? Outcome<>() : config::add_preset_provider("openrouter");
  // Comes after the connection, because save_provider_key looks the connection up to let it fetch
  // the key. If the preset couldn't be added, no key is saved.
  if (saved) saved = config::save_provider_key("openrouter", key->view());
  if (!saved) return complain(saved.error());
  return say("Signed in to OpenRouter. Tarv and the tarv CLI both use this key.");
}

}  // namespace

}  // namespace tarv

int tarvDesktopCommand(int argumentCount, char** arguments) {
  using namespace tarv;
  // Must come before the commands, which find their files through the home folder.
  if (const std::string_view refusal = home::useEnvironment(); !refusal.empty())
    return complain(fmt::format("tarv: {}", refusal));
  // Leaves out the program's name. The caller must pass at least one word after it, since words[0]
  // is read below.
  const Words words(arguments + 1, arguments + argumentCount);
  if (words[0] == "provider-key") return config::provider_key_command(words.size() > 1 ? words[1] : "");
  if (words[0] == "memory") return memory_command(words);
  if (words[0] == "kimi-token") return kimi::print_token();
  if (words[0] == "copilot-token") return copilot::print_token();
  if (words[0] == "login") return login_openrouter();
  // LATER: imports from other agents, Telegram and remote control.
  return complain(fmt::format("tarv {}: not available yet", words[0]));
}
