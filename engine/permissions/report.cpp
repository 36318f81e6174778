/*
 * Prints the permission settings as text for people or as JSON for programs. Both forms list the
 * mode, the rules and the session's grants, and share actionWord() and displayTarget(). Only the
 * text form carries warnings: warning() looks at one rule at a time and returns the first problem
 * it finds, from a name that fits no tool to MCP names in a form that no longer matches. Those
 * checks go by the shape of the name alone and ask no server.
 */
#include "engine/permissions/report.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_texts.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/rules.h"
#include "engine/tools/tool_paths.h"
#include "native/paths.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t longestName = 64;

std::string_view actionWord(RuleAction action) {
  return action == RuleAction::allow ? "allow" : action == RuleAction::ask ? "ask" : "deny";
}

// Of a name that tarv makes up for an MCP tool: "_" and a hash of 16 characters at its end.
bool isGeneratedToolName(std::string_view name) {
  constexpr std::size_t suffix = 17;
  // 21 is "mcp_" with its 4 characters and the suffix with its 17, so the two can't overlap.
  return name.starts_with("mcp_") && name.size() >= 21 && name.size() <= longestName &&
         name[name.size() - suffix] == '_' &&
         std::ranges::all_of(name.substr(name.size() - suffix + 1), text::isHexDigit);
}

// As an older tarv named a tool whose name was too long or taken: cut at the limit, or with a number.
bool isOlderToolName(std::string_view name) {
  // Generated names are left out first: they too can be 64 characters long, and a hash made only
  // of digits, as in "mcp_a_" and 16 digits, would pass for a number below.
  if (name.contains('*') || name.size() > longestName || !name.starts_with("mcp_") ||
      isGeneratedToolName(name))
    return false;
  // Exactly at the limit, the name may have been cut there.
  if (name.size() == longestName) return true;
  const std::size_t mark = name.rfind('_');
  const std::string_view number = name.substr(mark + 1);
  // Index 3 is the "_" of "mcp_", so a mark at 5 or later leaves at least one character between
  // the two. In "mcp_docs_search_2" the mark is at 15 and the number is 2. Numbers count from 2
  // and have no leading zero, so "_1" and "_02" are taken as part of a tool's own name.
  return mark >= 5 && !number.empty() && std::ranges::all_of(number, text::isDigit) && number[0] != '0' &&
         number != "1";
}

std::string_view olderNameAdvice(RuleAction action) {
  switch (action) {
    case RuleAction::allow:
      return "this rule allows no tool now, and tarv asks before it runs that tool. To allow it without "
             "asking, add the rule again with mcp_, its server, _, and the tool's own name, in full.";
    case RuleAction::ask:
      return "tarv still asks before it runs each tool an older tarv could have given that name. To ask only "
             "for the tool you mean, add the rule again with mcp_, its server, _, and the tool's own name, "
             "in full.";
    case RuleAction::deny:
      break;
  }
  return "this rule still denies each tool an older tarv could have given that name. To deny only the tool "
         "you mean, add the rule again with mcp_, its server, _, and the tool's own name, in full.";
}

// What is wrong with a rule; empty: nothing.
std::string warning(const PermissionRule& rule) {
  // For display only; the checks below read the name as it was configured.
  const std::string name = text::sanitized(rule.permission);
  if (std::string unknown = unknownToolWarning(rule); !unknown.empty()) return unknown;
  if (isOlderToolName(rule.permission))
    return fmt::format(
        "the rule {} {} names an MCP tool the way an older tarv did. If tarv cut that name short or ended it "
        "with a number, {}",
        actionWord(rule.action), name, olderNameAdvice(rule.action));
  // What follows is about calls that lose their permission and are asked about again, which
  // concerns only allow rules.
  if (rule.action != RuleAction::allow || !rule.permission.starts_with("mcp_")) return {};
  const std::size_t wildcard = rule.permission.find_first_of("*?");
  // Names of exactly 64 characters have been dealt with above, so this begins at 65.
  if (wildcard == std::string::npos && rule.permission.size() > longestName)
    return fmt::format(
        "the rule allow {} names an MCP tool by its permission name, not by the name toolbox search shows "
        "for it, so tarv now asks before it runs that tool. To allow it without asking, add the rule again "
        "with the name toolbox search shows.",
        name);
  // 64 characters less the 17 of "_" and the hash.
  constexpr std::size_t keptPrefix = 47;
  // The wildcard's index is the number of characters before it. With 47 they can all be in the
  // part that a shortened name keeps; with 48 the last one would have to match the "_" before the
  // hash or what replaced it.
  if (wildcard == std::string::npos || wildcard <= keptPrefix) return {};
  return fmt::format(
      "the rule allow {0} has more than {1} characters before its first *. When an MCP tool's full name is "
      "too long, or has a character a name can't have, the name toolbox search shows for it keeps only its "
      "first {1} characters and ends in a hash, so this rule can't match that name, and tarv now asks before "
      "it runs such a tool. To allow one without asking, add a rule with the name toolbox search shows for "
      "it.",
      name, keptPrefix);
}

std::string displayTarget(const SessionGrant& grant, std::string_view workspace) {
  const bool path = grant.kind != "bash" && grant.kind != "run_command" && paths::isAbsolute(grant.pattern);
  return path ? toolPaths::displayPath(workspace, grant.pattern) : grant.pattern;
}

}  // namespace

std::string unknownToolWarning(const PermissionRule& rule) {
  const std::string word = toolWord(rule.permission);
  constexpr std::string_view kinds[] = {"read", "edit",        "glob",     "grep",
                                        "bash", "run_command", "terminal", "skill"};
  // A wildcard may match some tool, and the names of MCP tools aren't known here, so neither is
  // reported. The kinds are listed because a rule may name one instead of a tool.
  if (word.find_first_of("*?") != word.npos || word.starts_with("mcp_") || word.starts_with("monitor:") ||
      text::isOneOf(word, kinds) || toolTexts::find(word))
    return {};
  return fmt::format(
      "the rule {} {} names no tool of tarv's. It holds only for a tool of that name that a client brings.",
      actionWord(rule.action), text::sanitized(rule.permission));
}

std::string formatReport(const PermissionsReport& report) {
  const bool full = report.mode == PermissionMode::fullAccess;
  std::string text =
      fmt::format("[permissions] mode={}\n", full ? "full access" : values::modeName(report.mode));
  text +=
      report.rules.empty() ? "[permissions] configured rules: (none)\n" : "[permissions] configured rules:\n";
  // Sanitized, so that a control character in a rule can't break the layout of one rule to a line.
  for (const PermissionRule& rule : report.rules)
    text += fmt::format(" - {} {} -> {}\n", actionWord(rule.action), text::sanitized(rule.permission),
                        text::sanitized(rule.pattern));
  // A loop of its own, so that the warnings follow the whole list.
  for (const PermissionRule& rule : report.rules) {
    const std::string problem = warning(rule);
    if (!problem.empty()) text += fmt::format("[permissions] warning: {}\n", problem);
  }
  text +=
      report.grants.empty() ? "[permissions] session grants: (none)\n" : "[permissions] session grants:\n";
  for (const SessionGrant& grant : report.grants)
    text += fmt::format(" - {} -> {}\n", text::sanitized(grant.kind),
                        text::sanitized(displayTarget(grant, report.workspace)));
  return text;
}

std::string reportAsJson(const PermissionsReport& report) {
  std::string text;
  // Writes into `text`, which is complete only after the last endObject().
  json::JsonWriter writer(text);
  writer.beginObject().member("kind", "permissions").member("mode", values::modeName(report.mode));
  writer.member("grant_count", static_cast<std::uint64_t>(report.grants.size()));
  writer.member("grant_scope", "session").member("runtime_grants_available", report.runtimeGrants);
  writer.member("rules_scope", "persistent_config").key("rules").beginArray();
  // Rules and grants go out unsanitized, so that a program gets the exact patterns; only
  // display_target is shortened for reading.
  for (const PermissionRule& rule : report.rules)
    writer.beginObject()
        .member("permission", rule.permission)
        .member("pattern", rule.pattern)
        .member("action", actionWord(rule.action))
        .endObject();
  writer.endArray().key("grants").beginArray();
  for (const SessionGrant& grant : report.grants)
    writer.beginObject()
        .member("tool_name", grant.kind)
        .member("target_path", grant.pattern)
        .member("display_target", displayTarget(grant, report.workspace))
        .endObject();
  writer.endArray().endObject();
  return text;
}

}  // namespace tarv::permissions
