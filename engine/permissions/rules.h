// The configured permission rules: an ordered list in which the last rule that fits a call decides.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/values/permission_types.h"

namespace tarv::permissions {

// What rules see of a call.
struct RuleSubject {
  std::vector<std::string>
      names;         // under which a rule may mean the tool; the first is its kind: "bash", "edit"
  std::string text;  // the command, the path in the workspace, "domain:example.com" …
  bool command = false;
  // Ask and deny rules also fit the tool under these names, and these texts: the simple commands of a command
  // line, the folders above a file.
  std::vector<std::string> refusedAs = {};
  std::vector<std::string> parts = {};
  std::string workspace = {};  // of a path, which patterns may spell in several ways; else empty

  std::string_view kind() const { return names.front(); }
};

// The last rule that fits; nothing: none does. Allow rules with wildcards fit only plain commands, and those
// for hosts fit one host each.
std::optional<RuleAction> evaluateRules(std::span<const PermissionRule> rules, const RuleSubject& subject);

// Whether no call of the tool could be allowed or asked about, so that it need not be offered.
bool isToolDeniedOutright(std::span<const PermissionRule> rules, std::vector<std::string> names);

// The name of a tool in a rule as subjects spell it: "Write" is "edit".
std::string toolWord(std::string_view name);

// "*" is any run of bytes, "?" one byte; "src/**" also fits "src".
bool patternMatches(std::string_view pattern, std::string_view subject);

// One command without operators, expansions, assignments or double quotes.
bool isPlainShellCommand(std::string_view text, bool allowWildcards);

// A host name or "[…]" around an IPv6 address.
bool isValidRuleHost(std::string_view host);
// The same for a subject "domain:…" in the one form that rules and grants compare.
bool isExactDomain(std::string_view subject);

}  // namespace tarv::permissions
