/*
 * Puts values in place of ${NAME} references in a server's fields, with a function as the source
 * of the values. Expander keeps the first problem and counts the bytes written, and expandAll
 * leads it through the fields. variablesIn takes the same path on a copy with a function that only
 * records names, so checking and expanding agree on what is well formed. noteAsWritten has to run
 * before expandVariables, which overwrites the text it keeps.
 */
#include "engine/mcp/config/variables.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/mcp/config/entry_rules.h"
#include "engine/mcp/launch.h"

namespace tarv::mcp_config {
namespace {

// Serves one server, since `problem` is never cleared. The budget is a reference, so what is used
// up here is gone for the next server too.
class Expander {
 public:
  Expander(const Variables& variables, std::size_t& budget) : variables_(variables), budget_(budget) {}

  // False after a problem.
  bool expand(std::string& text, std::string_view field) {
    if (problem) return false;
    // Text without a reference costs no budget. Otherwise all that is written counts: "a ${X}"
    // with X as "bcd" takes 2 + 3 = 5 bytes.
    if (text.find("${") == text.npos) return true;
    std::string out;
    // Only the original text is searched, so a "${B}" inside a variable's value is copied as it is
    // and not expanded in turn.
    std::string_view rest = text;
    while (!problem && !rest.empty()) {
      const auto reference = rest.find("${");
      if (reference == rest.npos) {
        append(out, rest);
        break;
      }
      // In "$${X}" the "${" is found at 1 with a "$" before it. That "$" is left out, "${" is
      // written, and "X}" follows as plain text, which gives "${X}".
      const bool escaped = reference > 0 && rest[reference - 1] == '$';
      append(out, rest.substr(0, reference - escaped));
      rest.remove_prefix(reference + 2);
      if (escaped) {
        append(out, "${");
        continue;
      }
      // The first "}" ends the reference, so a default can't contain one: with A as "1",
      // "${A:-{b}}" gives "1}".
      const auto end = rest.find('}');
      if (end == rest.npos) {
        problem = {.text = "a ${...} in it isn't valid"};
        break;
      }
      appendValue(out, rest.substr(0, end), field);
      rest.remove_prefix(end + 1);
    }
    text = std::move(out);
    return !problem;
  }

  std::optional<ExpansionProblem> problem;

 private:
  void append(std::string& out, std::string_view bytes) {
    // Compared before the subtraction, which would otherwise wrap around, as the budget is
    // unsigned.
    if (bytes.size() > budget_) {
      problem = {.text = "its variables hold more than 1 MiB"};
    } else {
      budget_ -= bytes.size();
      out += bytes;
    }
  }

  void appendValue(std::string& out, std::string_view reference, std::string_view field) {
    // "PORT:-80" splits into the name "PORT" and the default "80". The default counts only when
    // the lookup returns nothing; a value that is present but empty is used, unlike with ":-" in a
    // shell.
    const auto separator = reference.find(":-");
    const std::string_view name = reference.substr(0, separator);
    if (!isVariableName(name)) {
      problem = {.text = "a ${...} in it isn't valid"};
    } else if (const auto value = variables_(name)) {
      append(out, *value);
    } else if (separator != reference.npos) {
      append(out, reference.substr(separator + 2));
    } else {
      const std::string shown = text::truncateWithEllipsis(name, 128);
      problem = {true,
                 fmt::format("field {} requires environment variable '{}'; set it or use ${{{}:-default}}",
                             field, shown, shown)};
    }
  }

  const Variables& variables_;
  std::size_t& budget_;
};

// The results of the single calls can be ignored, because after a problem expand returns at once
// and the first problem remains. Names of variables and headers are not expanded, only their
// values.
std::optional<ExpansionProblem> expandAll(McpServerConfig& server, const Variables& variables,
                                          std::size_t& budget) {
  Expander expander(variables, budget);
  expander.expand(server.command, "command");
  for (std::string& argument : server.args) expander.expand(argument, "argument");
  for (auto& variable : server.env) expander.expand(variable.second, "environment");
  expander.expand(server.url, "url");
  for (auto& header : server.headers) expander.expand(header.second, "http_header");
  return expander.problem;
}

}  // namespace

std::optional<std::vector<std::string>> variablesIn(const McpServerConfig& server) {
  std::vector<std::string> names;
  // Every name is answered as if it were set, so a missing variable can't end the walk early.
  const Variables note = [&names](std::string_view name) {
    if (std::ranges::find(names, name) == names.end()) names.emplace_back(name);
    return std::optional<std::string_view>("");
  };
  std::size_t budget = mostExpandedBytes;
  McpServerConfig copy = server;
  return expandAll(copy, note, budget) ? std::nullopt : std::optional(std::move(names));
}

void noteAsWritten(McpServerConfig& server) {
  server.written = server.transport == McpTransport::stdio ? mcp::commandLine(server) : server.url;
  for (const auto& [name, value] : server.env) server.sets.push_back(name);
  // Assigns the list, so the additions below must come after it. They name their variables
  // directly, without ${...}, which is why variablesIn doesn't find them.
  server.reads = variablesIn(server).value_or(std::vector<std::string>());
  for (const auto& [name, variable] : server.headerEnv) server.reads.push_back(variable);
  if (server.bearerTokenEnv) server.reads.push_back(*server.bearerTokenEnv);
  if (server.oauth && server.oauth->clientSecretEnv) server.reads.push_back(*server.oauth->clientSecretEnv);
}

std::optional<ExpansionProblem> expandVariables(McpServerConfig& server, const Variables& variables,
                                                std::size_t& budget) {
  // Must be asked before expandAll, which removes the references. An address without any is not
  // checked again below.
  const bool addressRefers = server.url.find("${") != server.url.npos;
  if (auto problem = expandAll(server, variables, budget)) return problem;
  // What a variable holds may fit no better than what a person writes.
  std::string_view reason = headersProblem(server.headers);
  if (addressRefers && reason.empty()) reason = urlProblem(server.url);
  if (!reason.empty()) return ExpansionProblem{.text = std::string(reason)};
  return {};
}

}  // namespace tarv::mcp_config
