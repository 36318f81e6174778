/*
 * Puts one question to one or more configured models at once and returns their answers as JSON.
 * team_tool checks the prompt, lets choose_models pick from the configured providers, writes the
 * advisers' profile and then starts one engine command per model, each in a thread of its own. The
 * answers land in the Consulted entries, so the JSON keeps the order in which the models were
 * chosen, whoever finishes first. A call that is turned down before the commands start returns a
 * plain sentence instead of JSON.
 */
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "src/config/engine_command.h"
#include "src/config/files.h"
#include "src/config/providers.h"
#include "src/text/words.h"
#include "src/tools/handlers.h"
#include "src/ui/unicode.h"

namespace tarv::app_tools {
namespace {

constexpr std::size_t most_models = 12;
// Names both the profile's folder and the --profile argument; the two must agree.
constexpr const char* adviser = "tarv-adviser";

struct Consulted {
  std::string provider, model;
  Outcome<std::string> answer;

  std::string label() const { return provider + "/" + model; }
};

// Whether the call names the model: by its provider, its id or both.
bool is_wanted(const Consulted& one, const std::vector<std::string>& names) {
  // An empty list wants every model; otherwise "acme", "m1" and "ACME/m1" each match provider acme
  // with model m1.
  return names.empty() || std::ranges::any_of(names, [&](const std::string& name) {
           return text::equalsIgnoreCase(name, one.provider) || text::equalsIgnoreCase(name, one.model) ||
                  text::equalsIgnoreCase(name, one.label());
         });
}

std::vector<Consulted> choose_models(const std::vector<std::string>& names) {
  // No names ask for 1 model, 3 names for up to 3, and 20 names for up to 12.
  const std::size_t wanted = std::clamp<std::size_t>(names.size(), 1, most_models);
  std::vector<Consulted> chosen;
  for (const config::ProviderEntry& provider : config::load_providers().entries) {
    if (chosen.size() == wanted || !provider.ready || !provider.model) continue;
    Consulted one{provider.engine_provider.value_or(provider.name), *provider.model, {}};
    if (is_wanted(one, names)) chosen.push_back(std::move(one));
  }
  return chosen;
}

std::vector<std::string> read_names(const json::Value& input) {
  std::vector<std::string> names;
  const json::Value* models = input.find("models");
  if (!models || !models->array()) return names;
  for (const json::Value& item : *models->array()) {
    const std::string name(item.string() ? ui::trim_white_space(*item.string()) : std::string_view());
    // A repeated name would raise the number of models that choose_models looks for.
    if (!name.empty() && std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  return names;
}

// Who is only asked for an opinion gets no tools, whatever the user's agents may do. The folder has nothing
// else: the question holds all that they need.
Outcome<std::string> prepare_folder() {
  const std::string folder = config::home_path("internal/team");
  const std::string profile = folder + "/.tarv/agents/" + adviser;
  if (const auto made = fs::makePathRecursive(profile); !made) return told(made.error());
  const auto written = fs::writeFile(fs::here, profile + "/profile.json",
                                     R"({"description":"Gives an opinion","tools":[],"mcp_servers":[]})");
  if (!written) return told(written.error());
  return folder;
}

}  // namespace

std::string team_tool(const ToolCall& call) {
  constexpr std::size_t longest = 8000;
  const std::string_view prompt = json::textMember(call.input, "prompt");
  if (ui::trim_white_space(prompt).empty()) return "No consultation needed. Reply directly.";
  if (words::count_chars(prompt) > longest)
    return "Send a focused question under 8,000 characters with only the relevant evidence.";
  // Must not change size once the threads run: they hold references to its elements.
  std::vector<Consulted> models = choose_models(read_names(call.input));
  if (models.empty())
    return "No configured AI models are available for Agent Team. Add providers in Settings -> Providers.";

  const Outcome<std::string> folder = prepare_folder();
  if (!folder) return "The team can't be asked: " + folder.error();
  // Declared after models and folder so that, if starting a thread throws, those already started
  // are joined before what they refer to goes away.
  std::vector<std::jthread> runs;
  for (Consulted& one : models) {
    runs.emplace_back([&one, &folder, &prompt, &call] {
      // By convention "--" ends the options, so a prompt that begins with a dash is not taken for
      // one.
      one.answer = config::run_engine_command(
          *folder,
          {"ask", "--no-save", "--no-color", "--provider", one.provider, "--model", one.model, "--ask",
           "--profile", adviser, "--system",
           "Be concise, accurate, and direct. Focus on the highest-leverage insight.", "--",
           std::string(prompt)},
          call.cancel);
    });
  }
  // Destroying a jthread joins it, so the answers may be read from here on.
  runs.clear();  // waits for them

  std::string answer;
  json::JsonWriter json(answer);
  json.beginObject()
      .member("consulted", static_cast<std::uint64_t>(models.size()))
      .key("responses")
      .beginArray();
  for (const Consulted& one : models) {
    // A failed run and an answer of white space alone both become an empty text, which makes ok
    // false.
    const std::string text(one.answer ? ui::trim_white_space(*one.answer) : std::string_view());
    json.beginObject().member("model", one.label()).member("ok", !text.empty());
    if (text.empty()) {
      json.member("error", one.answer ? std::string("Provider returned no text") : one.answer.error());
    } else {
      json.member("answer", text);
    }
    json.endObject();
  }
  json.endArray().endObject();
  return answer;
}

}  // namespace tarv::app_tools
