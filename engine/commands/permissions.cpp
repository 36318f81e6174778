/*
 * Loads the settings for a command, writes their notices to the error stream, and puts the
 * permission mode and rules out as text or JSON.
 */
#include "engine/commands/permissions.h"

#include "engine/agent/run_settings.h"
#include "engine/permissions/report.h"

namespace tarv {

Result<int> runPermissions(const CommandCall& call) {
  const auto json = commands::parseJsonFlagOnly(call.args);
  if (!json) return commands::reportUsageError(call, json.error());
  RunRequest request;
  // The report uses neither, so it also works before a model or a credential is set up.
  request.needsModel = request.needsCredential = false;
  const LoadedSettings settings = TRY(run::loadCommandSettings(request));
  // Notices stay off the output, where they would break the JSON.
  for (const SettingsNotice& notice : settings.notices)
    TRY(output::writeLine(call.err, "tarv permissions: " + settings::noticeText(notice)));
  const permissions::PermissionsReport report{
      .workspace = settings.workspace, .mode = settings.permissionMode, .rules = settings.permissionRules};
  TRY(call.out.write(*json ? permissions::reportAsJson(report) + "\n" : permissions::formatReport(report)));
  return commands::succeeded;
}

}  // namespace tarv
