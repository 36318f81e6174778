/*
 * Reads and checks what a client sends when it opens a session, one reader for each part. The
 * first bad part refuses the whole request with a message that names it; an absent part leaves its
 * default. The folder starts as the server's own and is replaced only by one that resolves.
 * Instructions are read for new sessions only, so for a stored one they are neither used nor
 * checked.
 */
#include "engine/acp/serve/session_params.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/mcp/config/requested.h"

namespace tarv::acp {
namespace {

using Refusal = std::expected<void, RpcError>;

std::unexpected<RpcError> refuseParams(std::string message) {
  return refuse(rpc::invalidParams, std::move(message));
}

// `hooks` at the top level wins over the one in the vendor's meta. An empty object already turns
// on `names`; only `captureContent: true` gives `texts`, and without `hooks` streaming stays off.
std::expected<EventStreaming, RpcError> readStreaming(const json::Value& params) {
  const json::Value* hooks = params.find("hooks");
  if (!hooks) hooks = vendorMeta(params, "hooks");
  if (!hooks) return EventStreaming::off;
  const json::Value* capture = hooks->find("captureContent");
  if (!hooks->object() || (capture && !capture->boolean())) return refuseParams("Invalid hooks");
  return capture && *capture->boolean() ? EventStreaming::texts : EventStreaming::names;
}

// The limit counts the separators too: two blocks of 32767 bytes make 32767 + 2 + 32767 = 65536
// and just fit, one byte more is refused. Blank blocks are fine as long as some block has text.
std::expected<std::string, RpcError> joinBlocks(const json::Array& blocks) {
  constexpr std::size_t most = 65536;
  std::string joined;
  if (blocks.empty()) return refuseParams("systemPrompt must contain at least one content block");
  for (const json::Value& block : blocks) {
    const std::string* text = json::stringMember(block, "text");
    if (json::textMember(block, "type") != "text" || !text)
      return refuseParams("systemPrompt supports text content blocks only");
    // Compares addresses to tell the first block, which gets no separator before it.
    if (&block != blocks.data()) joined += "\n\n";
    if (joined.size() + text->size() > most) return refuseParams("systemPrompt exceeds the 64 KiB limit");
    joined += *text;
  }
  if (text::isBlank(joined)) return refuseParams("systemPrompt text cannot be empty");
  if (!text::isValidUtf8(joined))
    return refuseParams("systemPrompt text must be valid UTF-8 without NUL bytes");
  return joined;
}

// Either an array of blocks, or an object with a mode and the blocks.
std::expected<std::string, RpcError> readInstructions(const json::Value& params) {
  const json::Value* prompt = params.find("systemPrompt");
  const json::Value* vendors = vendorMeta(params, "systemPrompt");
  if (prompt && vendors) return refuseParams("Send systemPrompt or _meta.tarv.systemPrompt, not both");
  if (!prompt) prompt = vendors;
  const json::Value* mode = params.find("systemPromptMode");
  if (mode && !prompt) return refuseParams("systemPromptMode requires systemPrompt");
  // An explicit null counts as no instructions.
  if (!prompt || prompt->isNull()) return {};
  // The object form brings its own mode, which takes the place of the one beside it.
  if (prompt->object()) {
    mode = prompt->find("mode");
    prompt = prompt->find("content");
  }
  // No mode at all is accepted like "append".
  if (mode && (!mode->string() || *mode->string() != "append"))
    return refuseParams("systemPromptMode supports only \"append\"");
  if (!prompt || !prompt->array()) return refuseParams("systemPrompt must be an array of content blocks");
  return joinBlocks(*prompt->array());
}

// Without a `cwd`, `folderChosen` stays false and the server's folder stays in place.
Refusal readFolder(const json::Value& params, bool forNew, SessionParams& out) {
  const json::Value* cwd = params.find("cwd");
  if (!cwd || cwd->isNull()) return {};
  if (!cwd->string()) return refuseParams("cwd must be a string");
  if (!cwd->string()->starts_with('/')) return refuseParams("cwd must be an absolute path");
  auto folder = fs::realPathOfFolder(*cwd->string());
  if (folder) {
    out.folderChosen = true;
    out.folder = std::move(*folder);
    return {};
  }
  // Only a folder that is gone is forgiven, and only for a stored session: its path goes to
  // `missingFolder` while `folder` keeps the server's. One that can't be opened for another reason
  // is refused either way.
  const bool gone = folder.error() == Error::FileNotFound || folder.error() == Error::NotDir;
  if (forNew || !gone) return refuseParams("cwd must name an existing directory");
  out.missingFolder = *cwd->string();
  out.folderChosen = true;  // there is no other
  return {};
}

// A null is refused here, unlike a null `cwd`, which counts as absent.
Refusal readServers(const json::Value& params, SessionParams& out) {
  const json::Value* servers = params.find("mcpServers");
  if (!servers) return {};
  if (!servers->array()) return refuseParams("mcpServers must be an array");
  out.mcp = mcp_config::readRequested(*servers->array());
  return {};
}

}  // namespace

std::expected<SessionParams, RpcError> readSessionParams(const AcpServer& server, const json::Value& params,
                                                         bool forNew) {
  SessionParams out{.folder = server.folder};
  out.streams = TRY(readStreaming(params));
  if (params.isNull()) return refuseParams("Missing params");
  if (!params.object()) return refuseParams("Invalid params");
  if (forNew) out.instructions = TRY(readInstructions(params));
  TRY(readFolder(params, forNew, out));
  TRY(readServers(params, out));
  return out;
}

}  // namespace tarv::acp
