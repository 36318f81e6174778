/*
 * Builds, frames and reads the messages of a link. A body goes out behind its length in four
 * bytes, highest first, and comes back through the checks of version and kind. Senders share a
 * lock so that their frames don't mix; the one reader needs none.
 */
#include "engine/mcp/owner/wire.h"

#include <array>

#include "native/net.h"

namespace tarv::mcp_owner {
namespace {

constexpr int version = 2;
constexpr std::size_t deepest = json::maxDepth + 8;  // what a server sent, in a message of ours
constexpr int longestSend = 20'000;  // milliseconds: whoever reads nothing for so long never will

}  // namespace

json::Value message(std::string_view kind, json::Object members) {
  json::Object all{{"v", version}, {"t", kind}};
  std::ranges::move(members, std::back_inserter(all));
  return all;
}

Result<json::Value> parseMessage(std::string_view body) {
  auto message = json::parseObject(body, deepest);
  const json::Value* written = message ? message->find("v") : nullptr;
  if (!written || !written->integer()) return fail(Error::Malformed);
  if (written->integer() != version) return fail(Error::UnsupportedVersion);
  if (json::textMember(*message, "t").empty()) return fail(Error::Malformed);
  return std::move(*message);
}

bool Link::send(const json::Value& message) {
  const std::string body = json::toText(message);
  if (body.size() > longestBody) return false;
  std::string frame;
  // A body of 300 bytes gets the length bytes 0, 0, 1 and 44; longestBody fits well within four.
  for (int shift = 24; shift >= 0; shift -= 8) frame += static_cast<char>(body.size() >> shift);
  frame += body;
  const std::lock_guard lock(sending_);
  if (native::sendAll(socket_, frame, longestSend)) return true;
  close();  // a part of the message may be out
  return false;
}

Result<std::string> Link::readExactly(std::size_t size) {
  std::string text(size, '\0');
  std::span<char> rest(text);
  while (!rest.empty()) {
    // A read may bring only a part, so this goes on until the span is full; 0 bytes mean that the
    // other side has ended.
    const auto got = native::receive(socket_, rest);
    if (!got || *got == 0) return fail(Error::Closed);
    rest = rest.subspan(*got);
  }
  return text;
}

Result<json::Value> Link::receive() {
  std::size_t size = 0;
  // Without the cast a byte from 128 up could count as negative and spoil the size.
  for (const char byte : TRY(readExactly(4))) size = size << 8 | static_cast<unsigned char>(byte);
  // Checked before a buffer of that size is made.
  if (size > longestBody) return fail(Error::Malformed);
  return parseMessage(TRY(readExactly(size)));
}

void Link::close() {
  // The handle itself stays until the Link goes, so a thread still in receive holds a valid one.
  native::shutDown(socket_);
}

std::optional<std::uint32_t> number(const json::Value& message, std::string_view name) {
  const json::Value* value = message.find(name);
  const auto number = value ? value->unsignedInteger() : std::nullopt;
  if (!number || *number > UINT32_MAX) return {};
  return static_cast<std::uint32_t>(*number);
}

bool isTrue(const json::Value& message, std::string_view name) {
  const json::Value* value = message.find(name);
  return value && value->boolean().value_or(false);
}

}  // namespace tarv::mcp_owner
