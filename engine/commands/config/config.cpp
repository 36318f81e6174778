/*
 * Reads the arguments of `tarv config` once and hands the result to the code for its action. list
 * and get go to showSettings, set and unset to changeSetting, and schema is printed here.
 */
#include "engine/commands/config/config.h"

#include "engine/commands/config/change_setting.h"
#include "engine/commands/config/config_args.h"
#include "engine/commands/config/config_list.h"
#include "engine/config/settings/settings_schema.h"

namespace tarv {
namespace {

using config_cli::ConfigArgs;

// With --json, reportUsageError would reduce InvalidConfigArgs to "invalid arguments", so the
// parser's own message is sent instead. As plain text, the message comes first and the usage line
// follows. A problem without a message is a flag mistake, which reportUsageError words.
Result<int> reportProblem(const CommandCall& call, const config_cli::ArgsProblem& problem) {
  const bool ownWords = !problem.message.empty();
  if (ownWords && problem.code == Error::InvalidConfigArgs && commands::wantsJson(call)) {
    TRY(commands::reportFailure(call, problem.code, problem.message));
    return commands::usageError;
  }
  if (ownWords && !commands::wantsJson(call)) TRY(commands::tellFailure(call, problem.message));
  return commands::reportUsageError(call, problem.code);
}

}  // namespace

Result<int> runConfig(const CommandCall& call) {
  const auto args = config_cli::parseArgs(call);
  if (!args) return reportProblem(call, args.error());
  switch (args->action) {
    case ConfigArgs::Action::list:
    case ConfigArgs::Action::get:
      return config_cli::showSettings(call, *args);
    case ConfigArgs::Action::set:
      return commands::changeSetting(call, {args->key, args->value});
    case ConfigArgs::Action::unset:
      return commands::changeSetting(call, {args->key, std::nullopt});
    case ConfigArgs::Action::schema:
      break;
  }
  using enum settings::SchemaOf;
  TRY(output::writeLine(call.out,
                        json::toIndentedText(settings::schema(args->project ? projectFile : settingsFile))));
  return commands::succeeded;
}

}  // namespace tarv
