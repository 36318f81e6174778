/*
 * Turns the pieces of a scripted answer into the event streams of five model APIs, with one writer
 * class for each. A writer holds the state of a single stream: begin comes first, then text,
 * reasoning and call in the order of the answer, then end, which closes what is still open and
 * gives the usage. Each method returns the text to send and keeps only what later events need,
 * such as the open block and the running index. makeWireWriter chooses the class; failure and
 * silence make answers that carry a status and body, or nothing at all.
 */
#include "tests/support/model_reply.h"

#include "engine/base/json/json.h"

namespace tarv::test {
namespace {

// Gives a JSON string with its quotes, so callers add none around it.
std::string quoted(std::string_view text) {
  std::string out;
  json::writeString(out, text);
  return out;
}

std::string textOf(std::string_view text) {
  return std::string(text);
}
// The two forms of textOf let join mix text and whole numbers in one call.
std::string textOf(int number) {
  return std::to_string(number);
}

template <class... T>
std::string join(const T&... parts) {
  // The fold has no value for an empty list, so join needs at least one part.
  return (textOf(parts) + ...);
}

// Arguments arrive in two pieces, cut where a character begins.
std::pair<std::string_view, std::string_view> halves(std::string_view text) {
  // A byte of the form 10xxxxxx continues a UTF-8 character, so the cut moves back to where that
  // character starts. In "aéb", four bytes, the middle is 2, inside the é; the cut goes to 1 and
  // gives "a" and "éb". Empty text gives two empty halves and is not indexed.
  std::size_t cut = text.size() / 2;
  while (cut > 0 && (text[cut] & 0xC0) == 0x80) --cut;
  return {text.substr(0, cut), text.substr(cut)};
}

// Used by the writers to choose the closing reason when the script names none.
bool hasCalls(const ModelAnswer& answer) {
  return std::any_of(answer.pieces.begin(), answer.pieces.end(),
                     [](const auto& piece) { return piece.kind == ModelAnswer::Kind::call; });
}

// The forms below stream blocks: text deltas of one kind go on in the open block, anything else closes it.
enum class Block { none, text, reasoning };

class ResponsesWriter : public WireWriter {
 public:
  ResponsesWriter(std::string model, int number) : model_(std::move(model)), id_(join("resp_", number)) {}

  std::string begin(const ModelAnswer&) override {
    return event("response.created",
                 join("\"response\":{\"id\":", quoted(id_), ",\"object\":\"response\",\"status\":",
                      "\"in_progress\",\"model\":", quoted(model_), ",\"output\":[]}"));
  }

  std::string text(std::string_view delta) override {
    // This has to be a statement of its own: open() sets the item id and index that place() reads
    // below, and clears text_ when the kind changes.
    std::string out = open(Block::text);
    // Kept because the events that close the block repeat its whole text.
    text_ += delta;
    return out + event("response.output_text.delta",
                       join(place(), ",\"content_index\":0,\"delta\":", quoted(delta)));
  }

  std::string reasoning(std::string_view delta) override {
    std::string out = open(Block::reasoning);
    text_ += delta;
    return out + event("response.reasoning_summary_text.delta",
                       join(place(), ",\"summary_index\":0,\"delta\":", quoted(delta)));
  }

  std::string call(std::string_view id, std::string_view tool, std::string_view arguments) override {
    // Closes the block before the call, which moves index_ on, so that the item id below gets the
    // call's own index.
    std::string out = open(Block::none);
    // The item id is not the call id: call c1 at index 2 becomes fc_c1_2, while call_id stays c1,
    // the name a tool result refers to.
    itemId_ = join("fc_", id_, "_", index_);
    const auto item = [&](std::string_view status, std::string_view given) {
      return join("{\"type\":\"function_call\",\"id\":", quoted(itemId_), ",\"call_id\":", quoted(id),
                  ",\"name\":", quoted(tool), ",\"arguments\":", quoted(given), ",\"status\":\"", status,
                  "\"}");
    };
    // The item is announced with empty arguments, which then arrive as two deltas, once more
    // whole, and a last time in the finished item.
    out += added(item("in_progress", ""));
    const auto [first, second] = halves(arguments);
    for (const auto piece : {first, second}) {
      out += event("response.function_call_arguments.delta", join(place(), ",\"delta\":", quoted(piece)));
    }
    out +=
        event("response.function_call_arguments.done", join(place(), ",\"arguments\":", quoted(arguments)));
    // done() moves index_ on, so it has to come after the last use of place() for this item.
    return out + done(item("completed", arguments));
  }

  std::string error(std::string_view code, std::string_view message) override {
    return event("response.failed", join("\"response\":{\"id\":", quoted(id_),
                                         ",\"status\":\"failed\",\"error\":{\"code\":", quoted(code),
                                         ",\"message\":", quoted(message), "}}"));
  }

  std::string end(const ModelAnswer& answer) override {
    // Must run before the event is built: closing the last block adds it to items_, and the event
    // lists every finished item.
    std::string out = open(Block::none);
    // An empty finish reason means the answer is complete. Otherwise the status is incomplete and
    // the reason goes along, with "length" renamed to "max_output_tokens" and others passed on
    // unchanged.
    const bool whole = answer.finishReason.empty();
    const std::string status = whole ? "completed" : "incomplete";
    const std::string reason = answer.finishReason == "length" ? "max_output_tokens" : answer.finishReason;
    const std::string details =
        whole ? "" : join(",\"incomplete_details\":{\"reason\":", quoted(reason), "}");
    // Cached and reasoning tokens are shares of the input and output counts and are not added
    // again: 900 in and 40 out make a total of 940, whatever the shares are.
    return out +
           event("response." + status,
                 join("\"response\":{\"id\":", quoted(id_),
                      ",\"object\":\"response\",\"status\":", quoted(status), ",\"model\":", quoted(model_),
                      details, ",\"output\":[", items_, "],\"usage\":{\"input_tokens\":", answer.inputTokens,
                      ",\"input_tokens_details\":{\"cached_tokens\":", answer.cachedTokens,
                      "},\"output_tokens\":", answer.outputTokens,
                      ",\"output_tokens_details\":{\"reasoning_tokens\":", answer.reasoningTokens,
                      "},\"total_tokens\":", answer.inputTokens + answer.outputTokens, "}}"));
  }

 private:
  // The type stands both on the event line and in the data. The sequence number starts at 0 and
  // rises by one with every event of this writer, whichever method makes it.
  std::string event(const std::string& type, const std::string& members) {
    return join("event: ", type, "\ndata: {\"type\":", quoted(type), ",\"sequence_number\":", sequence_++,
                ",", members, "}\n\n");
  }
  std::string place() const { return join("\"item_id\":", quoted(itemId_), ",\"output_index\":", index_); }
  std::string added(const std::string& item) {
    return event("response.output_item.added", join("\"output_index\":", index_, ",\"item\":", item));
  }
  std::string done(const std::string& item) {
    // Finished items are kept, parted by commas, for the output list in the closing event. The
    // index rises only after it has been written, so the added and done events of one item carry
    // the same one.
    items_ += items_.empty() ? item : "," + item;
    return event("response.output_item.done", join("\"output_index\":", index_++, ",\"item\":", item));
  }

  std::string message(std::string_view status, const std::string& content) const {
    return join("{\"type\":\"message\",\"id\":", quoted(itemId_), ",\"status\":\"", status,
                "\",\"role\":\"assistant\",\"content\":[", content, "]}");
  }
  std::string reasoningItem(const std::string& summary, std::string_view kept) const {
    return join("{\"type\":\"reasoning\",\"id\":", quoted(itemId_), ",\"summary\":[", summary, "]", kept,
                "}");
  }

  // Closes the open block unless it is of this kind, and opens one of this kind.
  std::string open(Block kind) {
    if (block_ == kind) return {};
    std::string out;
    // The closing events go from the inside out: text, then part, then item. They still need the
    // old itemId_, index_ and text_, so all of this comes before the new block is set up.
    if (block_ == Block::text) {
      const std::string part =
          join("{\"type\":\"output_text\",\"text\":", quoted(text_), ",\"annotations\":[]}");
      out +=
          event("response.output_text.done", join(place(), ",\"content_index\":0,\"text\":", quoted(text_)));
      out += event("response.content_part.done", join(place(), ",\"content_index\":0,\"part\":", part));
      out += done(message("completed", part));
    } else if (block_ == Block::reasoning) {
      const std::string part = join("{\"type\":\"summary_text\",\"text\":", quoted(text_), "}");
      out += event("response.reasoning_summary_part.done",
                   join(place(), ",\"summary_index\":0,\"part\":", part));
      // Only the finished reasoning item has encrypted_content; the one announced at the start has
      // none. The value is made from the item id, so each item gets its own.
      out += done(reasoningItem(part, ",\"encrypted_content\":\"sealed-" + itemId_ + "\""));
    }
    block_ = kind;
    text_.clear();
    // With none, the old block is closed and nothing opened; a call then sets its own item id.
    if (kind == Block::none) return out;
    // The index makes the id unique within the reply: the first text block of resp_1 is
    // msg_resp_1_0.
    itemId_ = join(kind == Block::text ? "msg_" : "rs_", id_, "_", index_);
    // A reasoning item is announced without a part, while a text item below also gets an empty
    // part that the deltas fill.
    if (kind == Block::reasoning) return out + added(reasoningItem("", ""));
    out += added(message("in_progress", ""));
    return out +
           event("response.content_part.added",
                 join(place(), ",\"content_index\":0,\"part\":{\"type\":\"output_text\",\"text\":\"\"}"));
  }

  std::string model_, id_, itemId_, text_, items_;
  int sequence_ = 0, index_ = 0;
  Block block_ = Block::none;
};

class MessagesWriter : public WireWriter {
 public:
  MessagesWriter(std::string model, int number) : model_(std::move(model)), id_(join("msg_", number)) {}

  std::string begin(const ModelAnswer& answer) override {
    // Here input_tokens leaves out what came from the cache: 900 input tokens with 600 cached are
    // written as 300 and 600. The output count is a placeholder of 1, and the message_delta in
    // end() brings the real one.
    return event(
        "message_start",
        join("\"message\":{\"id\":", quoted(id_), ",\"type\":\"message\",\"role\":\"assistant\",\"model\":",
             quoted(model_), ",\"content\":[],\"stop_reason\":null,\"usage\":{\"input_tokens\":",
             answer.inputTokens - answer.cachedTokens, ",\"cache_read_input_tokens\":", answer.cachedTokens,
             ",\"cache_creation_input_tokens\":0,\"output_tokens\":1}}"));
  }
  std::string text(std::string_view delta) override {
    std::string out = open(Block::text, "{\"type\":\"text\",\"text\":\"\"}");
    return out += blockDelta("text_delta", "text", delta);
  }
  std::string reasoning(std::string_view delta) override {
    std::string out = open(Block::reasoning, "{\"type\":\"thinking\",\"thinking\":\"\",\"signature\":\"\"}");
    return out += blockDelta("thinking_delta", "thinking", delta);
  }
  std::string call(std::string_view id, std::string_view tool, std::string_view arguments) override {
    // A call always gets a block of its own, even right after another call. It is started and
    // stopped within this method, so block_ stays none and a later close() does not stop it twice.
    std::string out = close();
    out += start(
        join("{\"type\":\"tool_use\",\"id\":", quoted(id), ",\"name\":", quoted(tool), ",\"input\":{}}"));
    const auto [first, second] = halves(arguments);
    out += blockDelta("input_json_delta", "partial_json", first);
    out += blockDelta("input_json_delta", "partial_json", second);
    return out += stop();
  }
  std::string error(std::string_view code, std::string_view message) override {
    return event("error", join("\"error\":{\"type\":", quoted(code), ",\"message\":", quoted(message), "}"));
  }
  std::string end(const ModelAnswer& answer) override {
    // The script's reason goes before the calls: "length" with a call still gives max_tokens. A
    // reason other than these two is not passed on, and the calls then decide.
    const std::string reason = answer.finishReason == "length"           ? "max_tokens"
                               : answer.finishReason == "content_filter" ? "refusal"
                               : hasCalls(answer)                        ? "tool_use"
                                                                         : "end_turn";
    // message_stop is written out by hand, since event() puts a comma after the type and needs at
    // least one member to follow it.
    return close() +
           event("message_delta",
                 join("\"delta\":{\"stop_reason\":", quoted(reason), ",\"stop_sequence\":null},",
                      "\"usage\":{\"output_tokens\":", answer.outputTokens, "}")) +
           "event: message_stop\ndata: {\"type\":\"message_stop\"}\n\n";
  }

 private:
  static std::string event(const std::string& type, const std::string& members) {
    return join("event: ", type, "\ndata: {\"type\":", quoted(type), ",", members, "}\n\n");
  }
  std::string start(const std::string& block) {
    return event("content_block_start", join("\"index\":", index_, ",\"content_block\":", block));
  }
  // The member that holds the text differs with the type: text, thinking, signature or
  // partial_json.
  std::string blockDelta(std::string_view type, std::string_view member, std::string_view delta) const {
    return event("content_block_delta", join("\"index\":", index_, ",\"delta\":{\"type\":", quoted(type), ",",
                                             quoted(member), ":", quoted(delta), "}"));
  }
  // The index moves on only here, so start, deltas and stop of one block share it.
  std::string stop() { return event("content_block_stop", join("\"index\":", index_++)); }
  std::string close() {
    if (block_ == Block::none) return {};
    // The kind has to be remembered before block_ is reset. A thinking block gets its signature as
    // a last delta, before the stop and under the same index, such as signed-msg_3-0.
    const bool signs = block_ == Block::reasoning;
    block_ = Block::none;
    std::string out =
        signs ? blockDelta("signature_delta", "signature", join("signed-", id_, "-", index_)) : "";
    return out += stop();
  }
  std::string open(Block kind, const std::string& block) {
    // More text of the same kind goes on in the open block, and the block passed in is then not
    // used.
    if (block_ == kind) return {};
    std::string out = close();
    block_ = kind;
    return out + start(block);
  }

  std::string model_, id_;
  int index_ = 0;
  Block block_ = Block::none;
};

// This form has no blocks to open or close: each piece becomes a chunk of its own, and the only
// running state is the number of calls.
class ChatWriter : public WireWriter {
 public:
  ChatWriter(std::string model, int number) : model_(std::move(model)), id_(join("chatcmpl-", number)) {}

  std::string begin(const ModelAnswer&) override { return delta("\"role\":\"assistant\",\"content\":\"\""); }
  std::string text(std::string_view piece) override { return delta("\"content\":" + quoted(piece)); }
  std::string reasoning(std::string_view piece) override {
    return delta("\"reasoning_content\":" + quoted(piece));
  }
  std::string call(std::string_view id, std::string_view tool, std::string_view arguments) override {
    const auto [first, second] = halves(arguments);
    // Both chunks of a call need the same index, so it is taken once. The second chunk carries
    // neither id nor name; only the index ties its half of the arguments to the first.
    const int index = calls_++;
    return delta(join("\"tool_calls\":[{\"index\":", index, ",\"id\":", quoted(id),
                      ",\"type\":\"function\",\"function\":{\"name\":", quoted(tool),
                      ",\"arguments\":", quoted(first), "}}]")) +
           delta(join("\"tool_calls\":[{\"index\":", index, ",\"function\":{\"arguments\":", quoted(second),
                      "}}]"));
  }
  // An error is a bare object, without the id, model and choices of a chunk.
  std::string error(std::string_view code, std::string_view message) override {
    return join("data: {\"error\":{\"code\":", quoted(code), ",\"message\":", quoted(message), "}}\n\n");
  }
  std::string end(const ModelAnswer& answer) override {
    // A reason in the script is passed on unchanged; the calls count only when there is none.
    const std::string reason = !answer.finishReason.empty() ? answer.finishReason
                               : hasCalls(answer)           ? "tool_calls"
                                                            : "stop";
    // The finish reason comes with an empty delta, and the usage follows in a chunk whose list of
    // choices is empty. The [DONE] line ends the stream.
    return chunk("{\"index\":0,\"delta\":{},\"finish_reason\":" + quoted(reason) + "}", "") +
           chunk("", join(",\"usage\":{\"prompt_tokens\":", answer.inputTokens, ",\"completion_tokens\":",
                          answer.outputTokens, ",\"total_tokens\":", answer.inputTokens + answer.outputTokens,
                          ",\"prompt_tokens_details\":{\"cached_tokens\":", answer.cachedTokens,
                          "},\"completion_tokens_details\":{\"reasoning_tokens\":", answer.reasoningTokens,
                          "}}")) +
           "data: [DONE]\n\n";
  }

 private:
  // An empty choice gives an empty list. Further members have to begin with their own comma.
  std::string chunk(const std::string& choice, const std::string& more) const {
    return join("data: {\"id\":", quoted(id_),
                ",\"object\":\"chat.completion.chunk\",\"created\":1,\"model\":", quoted(model_),
                ",\"choices\":[", choice, "]", more, "}\n\n");
  }
  std::string delta(const std::string& members) const {
    return chunk("{\"index\":0,\"delta\":{" + members + "},\"finish_reason\":null}", "");
  }

  std::string model_, id_;
  int calls_ = 0;
};

class GatewayWriter : public WireWriter {
 public:
  GatewayWriter(std::string model, int number) : model_(std::move(model)), number_(number) {
    id_ = std::to_string(number);
    // Pads the number with zeros to 26 digits: 7 becomes gen_, 25 zeros and a 7. An int is shorter
    // than 26 characters, so the subtraction cannot go below zero.
    id_ = "gen_" + std::string(26 - id_.size(), '0') + id_;
  }

  std::string begin(const ModelAnswer&) override {
    return part("start", "") + part("response-metadata", join(",\"modelId\":", quoted(model_), metadata()));
  }
  std::string text(std::string_view delta) override {
    std::string out = open(Block::text);
    return out += piece("text-delta", delta);
  }
  std::string reasoning(std::string_view delta) override {
    std::string out = open(Block::reasoning);
    return out += piece("reasoning-delta", delta);
  }
  std::string call(std::string_view id, std::string_view tool, std::string_view arguments) override {
    // Ends an open text or reasoning block first. The call then uses its own id for its parts, not
    // blockId(), and leaves index_ alone.
    std::string out = open(Block::none);
    const std::string named = join(",\"id\":", quoted(id));
    out += part("tool-input-start", join(named, ",\"toolName\":", quoted(tool)));
    const auto [first, second] = halves(arguments);
    for (const auto half : {first, second})
      out += part("tool-input-delta", join(named, ",\"delta\":", quoted(half)));
    out += part("tool-input-end", named);
    // After the two halves the whole arguments come once more, as a string that holds JSON, not as
    // an object.
    return out + part("tool-call", join(",\"toolCallId\":", quoted(id), ",\"toolName\":", quoted(tool),
                                        ",\"input\":", quoted(arguments)));
  }
  // The error is followed by a finish part, but by neither usage nor [DONE].
  std::string error(std::string_view code, std::string_view message) override {
    return part("error", join(",\"code\":", quoted(code), ",\"message\":", quoted(message))) +
           part("finish", ",\"finishReason\":{\"unified\":\"error\",\"raw\":\"error\"}");
  }
  std::string end(const ModelAnswer& answer) override {
    // Only "content_filter" is respelt with a hyphen; another reason from the script passes
    // unchanged. The same word is then written as both unified and raw.
    const std::string reason = answer.finishReason == "content_filter" ? "content-filter"
                               : !answer.finishReason.empty()          ? answer.finishReason
                               : hasCalls(answer)                      ? "tool-calls"
                                                                       : "stop";
    return open(Block::none) +
           part("finish", join(",\"finishReason\":{\"unified\":", quoted(reason), ",\"raw\":", quoted(reason),
                               "},\"usage\":{\"inputTokens\":{\"total\":", answer.inputTokens,
                               ",\"cacheRead\":", answer.cachedTokens,
                               "},\"outputTokens\":{\"total\":", answer.outputTokens,
                               ",\"reasoning\":", answer.reasoningTokens, "}}", metadata())) +
           "data: [DONE]\n\n";
  }

 private:
  // Members begin with their own comma, so a part without any, such as start, passes an empty
  // string.
  static std::string part(std::string_view type, const std::string& members) {
    return join("data: {\"type\":", quoted(type), members, "}\n\n");
  }
  std::string metadata() const {
    return join(",\"providerMetadata\":{\"gateway\":{\"generationId\":", quoted(id_), "}}");
  }
  std::string blockId() const { return join(",\"id\":\"", number_, "-", index_, "\""); }
  std::string piece(std::string_view type, std::string_view delta) const {
    return part(type, join(blockId(), ",\"delta\":", quoted(delta)));
  }
  std::string open(Block kind) {
    if (block_ == kind) return {};
    std::string out;
    // The end part must name the block that is ending, so it is made before index_ changes below.
    if (block_ == Block::text) out = part("text-end", blockId());
    if (block_ == Block::reasoning) {
      out = part("reasoning-end",
                 join(blockId(), ",\"providerMetadata\":{\"anthropic\":{\"signature\":\"signed-", number_,
                      "-", index_, "\"}}"));
    }
    block_ = kind;
    if (kind == Block::none) return out;
    // Raised before its first use, so the blocks of reply 3 are 3-1, 3-2 and so on.
    ++index_;
    return out + part(kind == Block::text ? "text-start" : "reasoning-start", blockId());
  }

  std::string model_, id_;
  int number_, index_ = 0;
  Block block_ = Block::none;
};

class InteractionsWriter : public WireWriter {
 public:
  // Takes no model name, since none of its events carries one.
  explicit InteractionsWriter(int number) : id_(join("interaction-", number)) {}

  std::string begin(const ModelAnswer&) override {
    return event("interaction.created", join("\"interaction\":{\"id\":", quoted(id_), "}"));
  }
  std::string text(std::string_view piece) override {
    std::string out = open(Block::text, "{\"type\":\"model_output\"}");
    return out += delta(join("\"type\":\"text\",\"text\":", quoted(piece)));
  }
  std::string reasoning(std::string_view piece) override {
    std::string out = open(Block::reasoning, "{\"type\":\"thought\"}");
    return out += delta(join(
               "\"type\":\"thought_summary\",\"content\":{\"type\":\"text\",\"text\":", quoted(piece), "}"));
  }
  std::string call(std::string_view id, std::string_view tool, std::string_view arguments) override {
    // As the call starts and stops its own step, the open step has to be closed first, and block_
    // stays none afterwards.
    std::string out = close();
    out += start(join("{\"type\":\"function_call\",\"id\":", quoted(id), ",\"name\":", quoted(tool), "}"));
    const auto [first, second] = halves(arguments);
    for (const auto piece : {first, second})
      out += delta(join("\"type\":\"arguments_delta\",\"arguments\":", quoted(piece)));
    return out += stop();
  }
  std::string error(std::string_view code, std::string_view message) override {
    return event("error", join("\"error\":{\"code\":", quoted(code), ",\"message\":", quoted(message), "}"));
  }
  std::string end(const ModelAnswer& answer) override {
    // Any reason from the script gives incomplete, even when the answer has calls; its wording is
    // not passed on.
    const std::string_view status = !answer.finishReason.empty() ? "incomplete"
                                    : hasCalls(answer)           ? "requires_action"
                                                                 : "completed";
    // Thought tokens are counted apart from the output here, so they are taken off: 40 output
    // tokens with 10 of reasoning are written as 30 and 10.
    return close() +
           event("interaction.completed",
                 join("\"interaction\":{\"id\":", quoted(id_), ",\"status\":", quoted(status),
                      ",\"usage\":{\"total_input_tokens\":", answer.inputTokens,
                      ",\"total_output_tokens\":", answer.outputTokens - answer.reasoningTokens,
                      ",\"total_cached_tokens\":", answer.cachedTokens,
                      ",\"total_thought_tokens\":", answer.reasoningTokens, "}}")) +
           "data: [DONE]\n\n";
  }

 private:
  // There is no event line in this form; the type stands only in the data, as event_type.
  static std::string event(std::string_view type, const std::string& members) {
    return join("data: {\"event_type\":", quoted(type), ",", members, "}\n\n");
  }
  std::string start(const std::string& step) const {
    return event("step.start", join("\"index\":", index_, ",\"step\":", step));
  }
  std::string delta(const std::string& members) const {
    return event("step.delta", join("\"index\":", index_, ",\"delta\":{", members, "}"));
  }
  std::string stop() { return event("step.stop", join("\"index\":", index_++)); }
  std::string close() {
    if (block_ == Block::none) return {};
    std::string out;
    // exchange resets the block and gives back its old kind in one step. A thought gets its
    // signature as a last delta, before stop() moves the index on.
    if (std::exchange(block_, Block::none) == Block::reasoning) {
      out = delta(join("\"type\":\"thought_signature\",\"signature\":", quoted(join("signed-", index_))));
    }
    return out += stop();
  }
  std::string open(Block kind, const std::string& step) {
    if (block_ == kind) return {};
    std::string out = close();
    block_ = kind;
    return out + start(step);
  }

  std::string id_;
  int index_ = 0;
  Block block_ = Block::none;
};

}  // namespace

// Only status and body are set, and the other fields keep their defaults.
ModelAnswer failure(int status, std::string body) {
  ModelAnswer answer;
  answer.status = status;
  answer.body = std::move(body);
  return answer;
}

// Sets only the flag; what it brings about is up to the code that sends the answer.
ModelAnswer silence() {
  ModelAnswer answer;
  answer.neverAnswers = true;
  return answer;
}

// Each reply needs a new writer, because block, index and collected text carry over from call to
// call. The number goes into the ids, so replies with different numbers can be told apart.
std::unique_ptr<WireWriter> makeWireWriter(Wire wire, std::string model, int number) {
  switch (wire) {
    case Wire::responses:
      return std::make_unique<ResponsesWriter>(std::move(model), number);
    case Wire::messages:
      return std::make_unique<MessagesWriter>(std::move(model), number);
    case Wire::chatCompletions:
      return std::make_unique<ChatWriter>(std::move(model), number);
    case Wire::gateway:
      return std::make_unique<GatewayWriter>(std::move(model), number);
    case Wire::interactions:
      return std::make_unique<InteractionsWriter>(number);
  }
  // Reached only when the value is none of the five above.
  return nullptr;
}

}  // namespace tarv::test
