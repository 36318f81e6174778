// What `tarv mcp call` and the session that it reaches say to each other: one request, one line about the
// answer, then the answer's bytes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::mcp_call {

enum class Operation : std::uint8_t { call, list, search, help };

struct Request {
  std::string token;  // 64 hexadecimal digits: who may ask
  Operation operation = Operation::call;
  std::string subject;           // the tool, the server or the query
  std::string arguments = "{}";  // of a call: one JSON object
};

enum class Status : std::uint8_t { ok, toolError, failed, denied, refused };
enum class Reason : std::uint8_t { closed, unauthorized, unsupportedVersion, busy, malformed, tooLarge };

struct Reply {
  Status status = Status::failed;
  std::optional<Reason> reason = {};  // of a refusal
  bool tooLarge = false;              // the tool's data was
  std::string text;                   // the data, or what went wrong
};

inline constexpr std::size_t mostArgumentBytes = 1u << 20;
inline constexpr std::size_t mostDataBytes = 16u << 20;
inline constexpr std::size_t mostReplyBytes = mostDataBytes + 65'536;

std::string writeRequest(const Request& request);
// Errors: UnsupportedReply (of another version), MalformedReply.
Result<Request> readRequest(std::string_view text);

// The line; the text follows it.
std::string writeReplyHead(const Reply& reply);
struct ReplyHead {
  Reply reply;  // without its text
  std::size_t bytes = 0;
};
Result<ReplyHead> readReplyHead(std::string_view line);

}  // namespace tarv::mcp_call
