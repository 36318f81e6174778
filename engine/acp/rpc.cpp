/*
 * Turns each kind of message into one line of JSON and sends it to the client. writeRpcMessage
 * builds the line in a string of its own, makes it fit the one-line framing and valid UTF-8, and
 * passes it to RpcOutput in a single write. The functions at the end read the flags and values
 * that a client puts under its vendor key.
 */
#include "engine/acp/rpc.h"

#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

void writeId(json::JsonWriter& out, const RpcId& id) {
  out.key("id");
  if (const auto* number = std::get_if<std::int64_t>(&id)) {
    out.value(*number);
  } else if (const auto* text = std::get_if<std::string>(&id)) {
    out.value(*text);
  } else {
    // JSON-RPC wants a null id in the answer to a message whose own id could not be read.
    out.null();
  }
}

void writeData(json::JsonWriter& out, const RpcErrorData& data) {
  out.key("data").beginObject();
  // The model and the capability are written only beside a code. A holderPid goes out with or
  // without one.
  if (!data.code.empty()) {
    out.member("code", data.code).member("model", data.model).member("capability", data.capability);
  }
  if (data.holderPid) {
    out.key("_meta").beginObject().key("tarv").beginObject();
    out.member("holderPid", *data.holderPid).endObject().endObject();
  }
  out.endObject();
}

struct MessageWriter {
  json::JsonWriter& out;

  void operator()(const RpcResult& message) const {
    writeId(out, message.id);
    // The result is JSON text already; written as a value it would reach the client as a quoted
    // string.
    out.key("result").raw(message.result);
  }
  void operator()(const RpcRefusal& message) const {
    const RpcError& error = message.error;
    writeId(out, message.id);
    out.key("error").beginObject().member("code", error.code).member("message", error.message);
    if (error.data) writeData(out, *error.data);
    out.endObject();
  }
  void operator()(const RpcNotification& message) const {
    out.member("method", message.method).key("params").raw(message.params);
  }
  void operator()(const RpcCall& message) const {
    writeId(out, message.id);
    out.member("method", message.method).key("params").raw(message.params);
  }
};

// One bad byte, such as from the name of an old folder, and clients take the stream for broken.
std::string repaired(std::string_view line) {
  std::string out;
  for (std::size_t i = 0; i < line.size();) {
    // Each code point is decoded and encoded anew, so the output holds only what append has
    // written, and no bad bytes are copied over.
    const auto [length, point] = utf8::decodeAt(line, i);
    utf8::append(out, point);
    i += length;
  }
  return out;
}

}  // namespace

Result<> RpcOutput::write(std::string_view line) {
  // The lock spans the whole line, so messages from two threads can't mix. Building the line
  // happens before, outside the lock.
  const std::lock_guard lock(mutex_);
  return sink_.write(line);
}

namespace acp {

Result<> writeRpcMessage(RpcOutput& output, const RpcMessage& message) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("jsonrpc", "2.0");
  std::visit(MessageWriter{out}, message);
  out.endObject();
  // Results may come with line breaks of their own.
  std::ranges::replace_if(
      line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  // Checked on the finished line, which covers raw results and parameters too. The closing line
  // break is added last, or the replacement above would turn it into a blank.
  if (!utf8::isValid(line)) line = repaired(line);
  line += '\n';
  return output.write(line);
}

const json::Value* vendorMeta(const json::Value& object, std::string_view name) {
  const json::Value* meta = object.find("_meta");
  const json::Value* ours = meta ? meta->find("tarv") : nullptr;
  return ours ? ours->find(name) : nullptr;
}

bool vendorFlag(const json::Value& object, std::string_view name) {
  const json::Value* value = vendorMeta(object, name);
  // Only a real JSON true counts: a missing value, a number or the string "true" gives false.
  return value && value->boolean() == true;
}

}  // namespace acp
}  // namespace tarv
