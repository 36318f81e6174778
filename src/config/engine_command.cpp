/*
 * Builds the command and environment of an engine process, and can run one to its end.
 * engine_command starts from a copy of this process's environment and lays the user's choices over
 * it, from the preferences, the settings, keys.json and desktop.json. Order matters there: plain
 * assignments replace what was inherited, while `emplace` gives way to it. run_engine_command adds
 * its words to that command and reduces the result to a text or a reason. use_own_proxy applies
 * the same proxy rules to this process.
 */
#include "src/config/engine_command.h"

#include "engine/base/text/utf8.h"
#include "engine/net/proxy.h"
#include "native/folders.h"
#include "src/config/keys.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::config {
namespace {

// A null `input_limit` leaves the variable as it was inherited.
struct RunBudget {
  const char* steps = "0";  // without limit
  const char* input_limit = nullptr;
};

// Any other value, or none, means no limit on the steps and no input limit from here.
RunBudget run_budget() {
  const std::string chosen = db::preferences().text("run_budget").value_or("");
  if (chosen == "quick") return {"6", "32000"};
  if (chosen == "focused") return {"16", "128000"};
  return {};
}

// Joins two files by the provider's name: the settings say which variable its `auth` reads,
// keys.json has the value. A provider that lacks either is passed over.
void add_keys(env::Map& variables) {
  const json::Value settings = read_settings();
  const json::Value* providers = settings.find("providers");
  if (!providers || !providers->object()) return;
  const Keys keys = read_keys();
  for (const json::Member& provider : *providers->object()) {
    const json::Value* auth = provider.value.find("auth");
    const std::string* variable = auth ? json::stringMember(*auth, "env") : nullptr;
    const auto key = keys.find(provider.key);
    // Replaces an inherited variable, so the key saved in the desktop wins.
    if (variable && key != keys.end()) variables[*variable] = key->second.view();
  }
}

void add_proxy(env::Map& variables) {
  const auto desktop = read_json_file(home_path("desktop.json"));
  const json::Value* proxy = desktop ? desktop->find("proxy") : nullptr;
  // Without a proxy in desktop.json, inherited proxy variables stay in force.
  if (!proxy) return;
  const std::string url(json::textMember(*proxy, "url"));
  const std::string exceptions(json::textMember(*proxy, "noProxy"));
  if (!url.empty()) {
    // Programs differ in which spelling they read, so both are set.
    for (const char* name : {"http_proxy", "https_proxy", "HTTP_PROXY", "HTTPS_PROXY"}) variables[name] = url;
  }
  if (!exceptions.empty()) variables["no_proxy"] = variables["NO_PROXY"] = exceptions;
}

}  // namespace

void use_own_proxy() {
  // Static because the lookup below captures nothing and hands out views into this map.
  static env::Map variables;
  variables = env::all();
  add_proxy(variables);
  net::useProxies(net::readProxySettings([](std::string_view name) -> std::optional<std::string_view> {
    const auto found = variables.find(std::string(name));
    if (found == variables.end()) return {};
    return found->second;
  }));
}

std::string engine_binary_path() {
  const auto chosen = env::get("TARV_BIN");
  return chosen ? std::string(*chosen) : native::ownExecutable();
}

process::StartOptions engine_command() {
  env::Map variables = env::all();
  const RunBudget budget = run_budget();
  // Doesn't replace a variable that is there: with TARV_MAX_AGENT_STEPS=20 inherited, "quick"
  // still leaves 20, not 6.
  if (budget.input_limit) variables.emplace("TARV_TURN_INPUT_LIMIT", budget.input_limit);
  variables.emplace("TARV_MAX_AGENT_STEPS", budget.steps);
  variables["TARV_LANG"] = i18n::current_language();
  // Started from a menu, the desktop's PATH often lacks the user's own programs.
  if (const auto home = env::homeDir()) {
    variables["HOME"] = *home;
    std::string& path = variables["PATH"];
    // The user's own folder comes first. The colon is left out for an empty PATH, since an empty
    // entry would mean the current folder.
    path = *home + "/.local/bin" + (path.empty() ? "" : ":") + path;
  }
  add_keys(variables);
  add_proxy(variables);
  // `otherwise` holds when the user has made no choice.
  const auto flag = [](std::string_view key, bool otherwise) {
    return db::preferences().flag(key, otherwise) ? "1" : "0";
  };
  variables["TARV_TRIVIAL_FAST_PATH"] = flag("trivial_fast_path", true);
  variables["TARV_PROMPT_CACHING"] = flag("prompt_caching", true);
  variables["TARV_CACHE_WARMING"] = flag("cache_warming", false);
  variables["TARV_AUTO_COMPACT_PERCENT"] = std::to_string(auto_compact_percent());
  // The engine ends when this process does.
  variables["TARV_PARENT_PID"] = std::to_string(native::ownPid());
  return {.arguments = {engine_binary_path()}, .environment = std::move(variables)};
}

Outcome<std::string> run_engine_command(const std::string& folder, std::vector<std::string> arguments,
                                        const CancelToken& cancel) {
  process::RunOptions options;
  // Fills only the part that both kinds of options share; the arguments then go behind the
  // program's path.
  static_cast<process::StartOptions&>(options) = engine_command();
  std::ranges::move(arguments, std::back_inserter(options.arguments));
  options.folder = folder;
  // 64 << 20 is 67,108,864, or 64 MiB for each stream.
  options.outputLimit = options.errorLimit = 64 << 20;
  options.cancel = cancel;
  const auto done = process::run(options);
  // An error here concerns the run itself; a program that ran and failed is handled below, with
  // its own words if it left any.
  if (!done) return told(errorMessage(done.error()));
  if (done->succeeded()) return text::toValidUtf8(done->output);
  const std::string problem = text::toValidUtf8(ui::trim_white_space(done->errorOutput));
  return told(problem.empty() ? "Could not complete that" : problem);
}

int auto_compact_percent() {
  const json::Value settings = read_settings();
  const json::Value* percent = settings.find("auto_compact_percent");
  const auto value = percent ? percent->unsignedInteger() : std::nullopt;
  // 5 becomes 10 and 95 becomes 80; a missing, negative or fractional value gives 65. Clamping
  // before the cast keeps huge numbers from wrapping.
  return value ? static_cast<int>(std::clamp<std::uint64_t>(*value, 10, 80)) : 65;
}

}  // namespace tarv::config
