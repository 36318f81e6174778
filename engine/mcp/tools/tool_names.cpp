/*
 * Makes the names by which the model calls tools and remembers whose they are. assign builds
 * "mcp_server_tool" and keeps it if isPlain finds it unmistakable; otherwise it shortens the name
 * and adds digits from a hash of server and tool. setServers has to come before assign, since
 * isPlain compares against those servers. The mutex guards both the servers and the owners, while
 * mayBelongTo needs neither and judges by the text alone.
 */
#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/text/text.h"
#include "engine/mcp/tools/tool.h"

namespace tarv::mcp_tools {
namespace {

constexpr std::size_t longestName = 64;
constexpr std::size_t digits = 16;
// 64 - 16 - 1 = 47 bytes of the readable name are left, followed by '_' and the digits.
constexpr std::size_t keptPrefix = longestName - digits - 1;

bool isNameCharacter(char c) {
  return text::isLetterOrDigit(c) || c == '-' || c == '_';
}

std::string sanitized(std::string_view name) {
  std::string out(name);
  for (char& c : out) {
    if (!isNameCharacter(c)) c = '_';
  }
  return out;
}

std::string_view orElse(std::string_view name, std::string_view word) {
  return name.empty() ? word : name;
}

std::string plainName(std::string_view server, std::string_view tool) {
  return fmt::format("mcp_{}_{}", sanitized(orElse(server, "server")), sanitized(orElse(tool, "tool")));
}

// "mcp_…_" and 16 hexadecimal digits.
bool isHashed(std::string_view name) {
  // At least 21 bytes: "mcp_", the '_' before the digits, and the 16 digits.
  if (name.size() < 5 + digits || name.size() > longestName || !name.starts_with("mcp_")) return false;
  const std::string_view end = name.substr(name.size() - digits);
  return name[name.size() - digits - 1] == '_' && end.find_first_not_of("0123456789abcdef") == end.npos;
}

// Tools of both could come to the same name: "a" with "b_c", "a_b" with "c".
bool areAmbiguous(std::string_view a, std::string_view b) {
  const std::string one = sanitized(a), other = sanitized(b);
  const std::string& shorter = one.size() < other.size() ? one : other;
  const std::string& longer = one.size() < other.size() ? other : one;
  // Equal texts are ambiguous too, such as "my server" and "my_server" after sanitizing. "git" and
  // "github" are not, as no '_' follows "git".
  return longer.starts_with(shorter) && (longer.size() == shorter.size() || longer[shorter.size()] == '_');
}

}  // namespace

bool ToolNames::isPlain(std::string_view server, std::string_view tool, std::string_view name) const {
  // A plain name that looks hashed is refused and gets a hash itself, so the two kinds can't be
  // confused.
  if (server.empty() || tool.empty() || name.size() > longestName || isHashed(name)) return false;
  if (!std::ranges::all_of(server, isNameCharacter) || !std::ranges::all_of(tool, isNameCharacter))
    return false;
  return std::ranges::none_of(servers_, [&](const std::string& other) {
    return other != server && areAmbiguous(orElse(other, "server"), server);
  });
}

void ToolNames::setServers(std::vector<std::string> servers) {
  std::lock_guard lock(mutex_);
  servers_ = std::move(servers);
}

Result<std::string> ToolNames::assign(std::string_view server, std::string_view tool) {
  std::lock_guard lock(mutex_);
  std::string name = plainName(server, tool);
  if (!isPlain(server, tool, name)) {
    // The length in front marks where the server ends: "a" with "bc" gives "1:abc" and "ab" with
    // "c" gives "2:abc", which would otherwise hash alike.
    const std::string identity = fmt::format("{}:{}{}", server.size(), server, tool);
    name = fmt::format("{}_{}", std::string_view(name).substr(0, keptPrefix),
                       digest::sha256Hex(identity).substr(0, digits));
  }
  // An existing entry is left as it is: the same tool gets its name again, and another one that
  // comes to this name gets the error.
  const auto [entry, isNew] = owners_.try_emplace(name, Owner{std::string(server), std::string(tool)});
  if (!isNew && (entry->second.server != server || entry->second.tool != tool))
    return fail(Error::McpToolNameTaken);
  return name;
}

std::string ToolNames::serverOf(std::string_view modelName) const {
  std::lock_guard lock(mutex_);
  const auto owner = owners_.find(modelName);
  return owner == owners_.end() ? std::string() : owner->second.server;
}

bool mayBelongTo(std::string_view modelName, std::string_view server) {
  if (!modelName.starts_with("mcp_")) return false;
  const std::string start = "mcp_" + sanitized(orElse(server, "server")) + '_';
  // Something has to follow the last '_': "mcp_github_" alone names no tool.
  if (modelName.starts_with(start)) return modelName.size() > start.size();
  if (!isHashed(modelName)) return false;
  // With a long server name, the cut at 47 bytes can fall inside the server's part. What is left
  // before the digits must then be the beginning of this server's start.
  return start.starts_with(modelName.substr(0, modelName.size() - digits - 1));
}

}  // namespace tarv::mcp_tools
