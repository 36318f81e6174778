// Recorded streams through their decoders: whole, and in pieces of every size.
#include <gtest/gtest.h>

#include "engine/providers/chat_completions.h"
#include "engine/providers/gateway.h"
#include "engine/providers/gemini.h"
#include "engine/providers/messages.h"
#include "engine/providers/responses.h"
#include "engine/providers/stream_testing.h"
#include "tests/support/fuzz.h"

namespace tarv::providers {
namespace {

using namespace testing;

// Puts a finished call into the history: the assistant's message that makes it and the tool's
// message that answers it, tied by the same id. The chat decoder compares the calls of a new
// answer with it.
void remember(ModelCallRequest& request, const std::string& id, const std::string& tool,
              const std::string& arguments) {
  ModelMessage asked{.role = Role::assistant};
  asked.calls.push_back({.id = id, .name = tool, .arguments = arguments});
  request.messages.push_back(asked);
  request.messages.push_back({.role = Role::tool, .callId = id, .toolName = tool});
}

// A finish_reason completes the answer: without [DONE] the reply still counts, but [DONE] without
// a finish_reason is IncompleteStream. The reason must also fit the content, so tool_calls with no
// call made is InconsistentFinishReason. An error object in a chunk ends the call as refused. Its
// kind comes from the code, where there is one: 400 gives invalid_request, rate_limit_exceeded
// gives rate_limited, and no code gives server_error. A repeated JSON member or a second choice is
// InvalidChunk.
TEST(ChatStream, BecomesAReply) {
  const std::string start = R"({"id":"g","model":"m-1","choices":[{"index":0,"delta":)";
  // An empty delta beside the reason ends an answer. Usage may come after it, in a chunk with no
  // choices: 10 prompt tokens of 20 in total leave 20 - 10 = 10 for the output, and the 10 - 5 = 5
  // that completion_tokens doesn't cover count as reasoning.
  const std::string stop = R"({"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]})";
  // A call with no id, or with one already taken by another call, gets tarv_call_1. In "calls in
  // pieces" the name grows from re to read before the call is announced, and the second call, with
  // the id a again, is held back until the first has all its arguments. A call with the id, tool
  // and arguments of one in the history keeps the id old, even with its members in another order.
  // The watcher has been told tarv_call_1 by then, so the reply gives that as provisionalId. The
  // replay lists the final ids.
  check(
      openaiChat::decodeStream,
      {
          {"text",
           start +
               R"({"role":"assistant","content":"Gr\u00fc\u00df "}}]})"
               "\n" +
               start +
               R"({"content":"Gott \ud83d\ude00 é"}}]})"
               "\n" +
               stop + "\n[DONE]\nnever read",
           " T:Grüß Gott 😀 é = \"Grüß Gott 😀 é\" stop"},
          {"an emoji cut in two",
           start +
               R"({"content":"a\ud83d"}}]})"
               "\n" +
               start +
               R"({"content":"\uDE00\ud83d"}}]})"
               "\n" +
               start + R"({"content":"\ude01b"},"finish_reason":"stop"}]})",
           " T:a😀😁b = \"a😀😁b\" stop"},
          {"JSON inside JSON",
           start +
               R"({"tool_calls":[{"index":0,"function":{"name":"x","arguments":"{\"a\":\"\\ud83d"}}]}}]})"
               "\n" +
               start +
               R"({"tool_calls":[{"index":0,"function":{"arguments":"\\ude00\"}"}}]},"finish_reason":"tool_calls"}]})",
           R"( call tarv_call_1 x A:{"a":"\ud83d\ude00"} = "" tarv_call_1:x{"a":"\ud83d\ude00"} tool_calls)"
           R"( replay:{"_tool_call_ids":["tarv_call_1"]})"},
          {"no [DONE]", start + R"({"content":"Hi"},"finish_reason":"stop"}]})", " T:Hi = \"Hi\" stop"},
          {"calls in pieces",
           start +
               R"({"tool_calls":[{"index":0,"id":"a","function":{"name":"re","arguments":""}}]}}]})"
               "\n" +
               start +
               R"({"tool_calls":[{"index":0,"function":{"name":"ad","arguments":"{\"p\""}},{"index":1,"id":"a","function":{"name":"x"}}]}}]})"
               "\n" +
               start +
               R"({"tool_calls":[{"index":0,"function":{"arguments":":1}"}}]},"finish_reason":"tool_calls"}]})"
               "\n[DONE]",
           R"( call a read A:{"p":1} call tarv_call_1 x = "" a:read{"p":1} tarv_call_1:x tool_calls)"
           R"( replay:{"_tool_call_ids":["a","tarv_call_1"]})"},
          {"reasoning comes back under its names",
           start +
               R"({"reasoning_content":"Hm"}}]})"
               "\n" +
               start +
               R"({"reasoning_content":"m","reasoning_details":[{"a" : 1},{}]}}]})"
               "\n" +
               start + R"({"content":"Ok","reasoning":null},"finish_reason":"stop"}]})",
           " R! R:Hmm T:Ok = \"Ok\" stop replay:{\"reasoning\":null,\"reasoning_content\":\"Hmm\","
           "\"reasoning_details\":[{\"a\":1},{}],\"_tool_call_ids\":[]}"},
          {"usage, reasoning hidden in the total",
           start +
               R"({"content":"x"},"finish_reason":"stop"}]})"
               "\n"
               R"({"choices":[],"usage":{"prompt_tokens":10,"completion_tokens":5,"total_tokens":20,"prompt_tokens_details":{"cached_tokens":4}}})",
           " T:x = \"x\" stop in10 out10 read4 thought5"},
          {"another model served",
           R"({"model":"other","choices":[{"index":0,"delta":{"content":"x"},"finish_reason":"length"}]})",
           " T:x = \"x\" length served:other"},
          {"cut", start + R"({"content":"x"}}]})", " T:x = IncompleteStream"},
          {"done too early",
           start + R"({"content":"x"}}]})"
                   "\n[DONE]",
           " T:x = IncompleteStream"},
          {"error inside", R"({"error":{"message":"no"},"choices":[]})",
           R"( = refused server_error {"error":{"message":"no"},"choices":[]})"},
          {"error with the status it would have had", R"({"error":{"code":400}})",
           R"( = refused invalid_request {"error":{"code":400}})"},
          {"error with a word", R"({"error":{"code":"rate_limit_exceeded"}})",
           R"( = refused rate_limited {"error":{"code":"rate_limit_exceeded"}})"},
          {"no JSON", "{oops", " = MalformedChatCompletionsChunk"},
          {"repeated member", R"({"choices":[],"choices":[]})", " = InvalidChunk"},
          {"two answers", R"({"choices":[{"index":0,"delta":{}},{"index":1,"delta":{}}]})",
           " = InvalidChunk"},
          {"a call announced and none made", start + R"({"content":"x"},"finish_reason":"tool_calls"}]})",
           " T:x = InconsistentFinishReason"},
          {"refusal", start + R"({"refusal":"I won't"},"finish_reason":"stop"}]})", " = Refused"},
          {"filtered", start + R"({"content":""},"finish_reason":"content_filter"}]})", " = ContentFiltered"},
          {"repeats a call of the history",
           start +
               R"({"tool_calls":[{"index":0,"id":"old","function":{"name":"x","arguments":"{\"b\": 2,\"a\":1}"}}]},"finish_reason":"tool_calls"}]})",
           R"( call tarv_call_1 x A:{"b": 2,"a":1} = "" old:x{"b": 2,"a":1}(tarv_call_1) tool_calls)"
           R"( replay:{"_tool_call_ids":["old"]})",
           [](auto& r) { remember(r, "old", "x", R"({"a":1,"b":2})"); }},
          {"an id of the history for another call",
           start +
               R"({"tool_calls":[{"index":0,"id":"old","function":{"name":"y","arguments":"{}"}}]},"finish_reason":"tool_calls"}]})",
           R"( call tarv_call_1 y A:{} = "" tarv_call_1:y{} tool_calls replay:{"_tool_call_ids":["tarv_call_1"]})",
           [](auto& r) { remember(r, "old", "x", "{}"); }},
          {"too long an answer", start + R"({"content":"four"}}]})", " = ContentTooLarge",
           [](auto& r) { r.answerLimit = 3; }},
      });
}

// Blocks must open in order from index 0, and a closed one takes no more deltas; a breach of
// either is InvalidEvent. Kinds of block, event and stop reason that the decoder doesn't know are
// passed over: the text "x" in a block of type new vanishes, and the reason pause becomes stop. A
// stream that ends after a finished block but without the closing events is IncompleteStream.
TEST(MessagesStream, BecomesAReply) {
  // Input tokens come in three parts that are added: 10 + 100 + 5 = 115, the last two also shown
  // as read and write. The dated model name passes for m-1, so no case expects it as served.
  const std::string start =
      R"({"type":"message_start","message":{"id":"msg_1","model":"m-1-20260101","usage":{"input_tokens":10,"cache_read_input_tokens":100,"cache_creation_input_tokens":5,"output_tokens":1}}})"
      "\n";
  // The reason has to match the blocks: tool_use without a call is InconsistentFinishReason.
  // max_tokens with a call is allowed and stays length, so the caller can tell that the answer was
  // cut short.
  const auto end = [](const std::string& reason) {
    return R"({"type":"message_delta","delta":{"stop_reason":")" + reason +
           R"("},"usage":{"output_tokens":7}})"
           "\n"
           R"({"type":"message_stop"})";
  };
  // The later output_tokens replaces the earlier one: 7, not 1 + 7.
  const std::string usage = " in115 out7 read100 write5";
  const std::string text =
      R"({"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}})"
      "\n"
      R"({"type":"ping"})"
      "\n"
      R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"Hé"}})"
      "\n"
      R"({"type":"content_block_stop","index":0})"
      "\n";
  // The empty input holds the place of arguments that may follow as input_json_delta. When none
  // do, the call has {}; when the input comes filled, as in "a call that comes whole", it is used
  // and no argument pieces are reported. No content_block_stop follows, so the end of the message
  // has to close the call.
  const std::string tool =
      R"({"type":"content_block_start","index":0,"content_block":{"type":"tool_use","id":"t","name":"read","input":{}}})"
      "\n";
  // Each thinking block, redacted ones too, is told as R! and put into the replay in order, with
  // its joined text and signature. In "structured answer" the tool bears the name of the
  // responseFormat, so its arguments become the reply's text and the reason stop; the watcher
  // hears of no call at all. With ToolChoice::none a call fails before it is announced.
  check(
      anthropicMessages::decodeStream,
      {
          {"text", start + text + end("end_turn") + "\nnever read", " T:Hé = \"Hé\" stop" + usage},
          {"a call that comes whole",
           start +
               R"({"type":"content_block_start","index":0,"content_block":{"type":"tool_use","id":"t","name":"read","input":{"p":1}}})"
               "\n" +
               end("tool_use"),
           " call t read = \"\" t:read{\"p\":1} tool_calls" + usage},
          {"thinking, then a call",
           start +
               R"({"type":"content_block_start","index":0,"content_block":{"type":"thinking","thinking":"","signature":""}})"
               "\n"
               R"({"type":"content_block_delta","index":0,"delta":{"type":"thinking_delta","thinking":"Let me"}})"
               "\n"
               R"({"type":"content_block_delta","index":0,"delta":{"type":"signature_delta","signature":"c2ln"}})"
               "\n"
               R"({"type":"content_block_stop","index":0})"
               "\n"
               R"({"type":"content_block_start","index":1,"content_block":{"type":"redacted_thinking","data":"xyz"}})"
               "\n"
               R"({"type":"content_block_start","index":2,"content_block":{"type":"tool_use","id":"t","name":"read","input":{}}})"
               "\n"
               R"({"type":"content_block_delta","index":2,"delta":{"type":"input_json_delta","partial_json":"{\"p\":"}})"
               "\n"
               R"({"type":"content_block_delta","index":2,"delta":{"type":"input_json_delta","partial_json":"1}"}})"
               "\n" +
               end("tool_use"),
           " R! R:Let me R! call t read A:{\"p\":1} = \"\" t:read{\"p\":1} tool_calls" + usage +
               " replay:[{\"type\":\"thinking\",\"thinking\":\"Let "
               "me\",\"signature\":\"c2ln\"},{\"type\":\"redacted_thinking\",\"data\":\"xyz\"}]"},
          {"call without arguments", start + tool + end("tool_use"),
           " call t read = \"\" t:read{} tool_calls" + usage},
          {"cut at the limit with a call", start + tool + end("max_tokens"),
           " call t read = \"\" t:read{} length" + usage},
          {"new kinds of block and event",
           start +
               R"({"type":"content_block_start","index":0,"content_block":{"type":"new"}})"
               "\n"
               R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"x"}})"
               "\n"
               R"({"type":"newer"})"
               "\n" +
               end("pause"),
           " = \"\" stop" + usage},
          {"structured answer",
           start + tool +
               R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":"{\"ok\":true}"}})"
               "\n" +
               end("tool_use"),
           " = \"{\"ok\":true}\" stop" + usage,
           [](auto& r) { r.options.responseFormat = ResponseFormat{.name = "read"}; }},
          {"refused in the stream", R"({"type":"error","error":{"type":"overloaded_error"}})",
           " = refused server_error {\"type\":\"error\",\"error\":{\"type\":\"overloaded_error\"}}"},
          {"cut", start + text, " T:Hé = IncompleteStream"},
          {"only pings", R"({"type":"ping"})", " = IncompleteStream"},
          {"blocks out of order",
           start + R"({"type":"content_block_start","index":1,"content_block":{"type":"text"}})",
           " = InvalidEvent"},
          {"delta of a closed block",
           start + text +
               R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"x"}})",
           " T:Hé = InvalidEvent"},
          {"tool_use without a call", start + text + end("tool_use"), " T:Hé = InconsistentFinishReason"},
          {"a call where none was asked for", start + tool, " = UnexpectedToolCall",
           [](auto& r) { r.options.toolChoice = ToolChoice::none; }},
          {"no JSON", "data", " = MalformedMessagesEvent"},
      });
}

// The stream tells things more than once, in deltas, in done events and in finished items, so the
// decoder takes what is new and checks the rest. "Hel" and then "Hello" add "lo"; "Help" adds "p",
// but "Held" doesn't continue it and gives ResponsesTextConflict. Complete arguments are compared
// as JSON: { "p" : 1 } agrees with {"p":1}, whereas 2 in place of 1 gives
// ResponsesToolCallConflict.
TEST(ResponsesStream, BecomesAReply) {
  // The output index may skip but not go back: 2 after 0 is a new message, 1 after 2 a conflict.
  // Messages are joined by a blank line, so "One" and "Two" lie at offsets 0 and 5 of the text,
  // and the replay records these ranges.
  const auto delta = [](int output, const std::string& text) {
    return R"({"type":"response.output_text.delta","output_index":)" + std::to_string(output) +
           R"(,"content_index":0,"delta":")" + text + "\"}\n";
  };
  // With an answerLimit of 3 the reply keeps "Hel" while the watcher gets all of "Hello". The done
  // event must therefore be compared with the full text: against the kept part it would bring "lo"
  // a second time.
  const auto done = [](int output, const std::string& text) {
    return R"({"type":"response.output_text.done","output_index":)" + std::to_string(output) +
           R"(,"content_index":0,"text":")" + text + "\"}\n";
  };
  // [DONE] doesn't end an answer that has had no response.completed or response.incomplete: that
  // is ResponsesStreamIncomplete. An incomplete one that names max_output_tokens is still a reply,
  // with the reason length. M-1 passes for m-1, so capitals in the model's name don't matter.
  const std::string end =
      R"({"type":"response.completed","response":{"id":"r","model":"M-1","usage":{"input_tokens":3,"output_tokens":2,"output_tokens_details":{"reasoning_tokens":1}}}})";
  // The item has two ids: later events refer to it by fc, while the watcher and the reply get c.
  // Arguments for an index that was never announced are a ResponsesToolCallConflict, and so is a
  // finished item with another name.
  const std::string call =
      R"({"type":"response.output_item.added","output_index":0,"item":{"type":"function_call","id":"fc","call_id":"c","name":"read","arguments":""}})"
      "\n";
  const std::string usage = " in3 out2 thought1";
  // Reasoning is replayed with its encrypted_content and dropped without it. The message after
  // kept reasoning is listed as well, with its phase. Values that are no object, or have no type
  // or an unknown one, are passed over, but text that isn't JSON fails. Failures show the
  // provider's error with sk-secret masked; a bare error event is first wrapped in an error
  // member.
  check(
      openaiResponses::decodeStream,
      {
          {"text told twice", delta(0, "Hé") + delta(0, "llo") + done(0, "Héllo") + end + "\nnever read",
           " T:Héllo = \"Héllo\" stop" + usage},
          {"done brings the rest", delta(0, "Hel") + done(0, "Hello") + end,
           " T:Hello = \"Hello\" stop" + usage},
          {"done disagrees", delta(0, "Hel") + done(0, "Help") + done(0, "Held") + end,
           " T:Help = ResponsesTextConflict"},
          {"two messages", delta(0, "One") + delta(2, "Two") + end,
           " T:One\n\nTwo = \"One\n\nTwo\" stop" + usage +
               " replay:[{\"type\":\"message\",\"offset\":0,\"length\":3},{\"type\":\"message\",\"offset\":5,"
               "\"length\":3}]"},
          {"backwards", delta(2, "One") + delta(1, "Two"), " T:One = ResponsesTextConflict"},
          {"reasoning is kept whole",
           R"({"type":"response.output_item.added","output_index":0,"item":{"type":"reasoning","id":"rs"}})"
           "\n"
           R"({"type":"response.reasoning_summary_text.delta","output_index":0,"delta":"Hm"})"
           "\n"
           R"({"type":"response.output_item.done","output_index":0,"item":{"type":"reasoning","id":"rs", "encrypted_content":"x"}})"
           "\n"
           R"({"type":"response.output_item.added","output_index":1,"item":{"type":"message","id":"ms","phase":"final_answer"}})"
           "\n" +
               delta(1, "Ok") + end,
           " R! R:Hm T:Ok = \"Ok\" stop" + usage +
               " replay:[{\"type\":\"reasoning\",\"id\":\"rs\",\"encrypted_content\":\"x\"},"
               "{\"type\":\"message\",\"offset\":0,\"length\":2,\"phase\":\"final_answer\"}]"},
          {"reasoning that nobody could read again",
           R"({"type":"response.output_item.done","output_index":0,"item":{"type":"reasoning","id":"rs"}})"
           "\n" +
               delta(1, "Ok") + end,
           " T:Ok = \"Ok\" stop" + usage},
          {"a call under another name",
           call +
               R"({"type":"response.output_item.done","output_index":0,"item":{"type":"function_call","id":"fc","name":"write"}})",
           " call c read = ResponsesToolCallConflict"},
          {"a call",
           call +
               R"({"type":"response.function_call_arguments.delta","output_index":0,"item_id":"fc","delta":"{\"p\""})"
               "\n"
               R"({"type":"response.function_call_arguments.done","output_index":0,"item_id":"fc","arguments":"{\"p\":1}"})"
               "\n"
               R"({"type":"response.output_item.done","output_index":0,"item":{"type":"function_call","id":"fc","arguments":"{ \"p\" : 1 }"}})"
               "\n" +
               end,
           " call c read A:{\"p\":1} = \"\" c:read{\"p\":1} tool_calls" + usage},
          {"a call without arguments", call + end, " call c read = \"\" c:read{} tool_calls" + usage},
          {"arguments change",
           call +
               R"({"type":"response.function_call_arguments.done","output_index":0,"arguments":"{\"p\":1}"})"
               "\n"
               R"({"type":"response.function_call_arguments.done","output_index":0,"arguments":"{\"p\":2}"})",
           " call c read A:{\"p\":1} = ResponsesToolCallConflict"},
          {"a call never announced",
           R"({"type":"response.function_call_arguments.delta","output_index":0,"delta":"x"})"
           "\n"
           R"({"type":"response.function_call_arguments.done","output_index":0,"arguments":"{}"})",
           " = ResponsesToolCallConflict"},
          {"an index for two items", call + delta(0, "x"), " call c read = ResponsesOutputItemConflict"},
          {"limit of the answer", delta(0, "Hello") + done(0, "Hello") + end,
           " T:Hello = \"Hel\" stop" + usage, [](auto& r) { r.answerLimit = 3; }},
          {"cut by the token limit",
           delta(0, "x") +
               R"({"type":"response.incomplete","response":{"incomplete_details":{"reason":"max_output_tokens"}}})",
           " T:x = \"x\" length"},
          {"failure, secrets masked",
           R"({"type":"response.failed","response":{"error":{"code":"bad","message":"key sk-secret is off"}}})",
           " = refused server_error {\"error\":{\"code\":\"bad\",\"message\":\"key ********* is off\"}}"},
          {"rate limited", R"({"type":"error","code":"rate_limit_exceeded"})",
           " = refused rate_limited {\"error\":{\"type\":\"error\",\"code\":\"rate_limit_exceeded\"}}"},
          {"cut", delta(0, "x"), " T:x = ResponsesStreamIncomplete"},
          {"done too early", delta(0, "x") + "[DONE]", " T:x = ResponsesStreamIncomplete"},
          {"no JSON", "{", " = MalformedResponsesEvent"},
          {"ignored",
           "[]\n{\"a\":1}\n"
           R"({"type":"response.new"})"
           "\n" +
               end,
           " = \"\" stop" + usage},
      });
}

// This decoder hands back what it has where the others fail: a stream that is cut, or ends with
// [DONE] before a finish part, gives an unfinished reply. Error parts don't end the stream either;
// the finish part is still read, and the reply carries the code and message as failureDetail along
// with a streamFailure. Of several errors the graver one counts, whichever came first:
// invalid_prompt wins over overloaded in both orders. Events that are no JSON or repeat a member
// do fail the call.
TEST(GatewayStream, BecomesAReply) {
  const auto part = [](const std::string& type, const std::string& rest) {
    return "{\"type\":\"" + type + "\"" + rest + "}\n";
  };
  // Pieces with one id run together. In "limit of the answer" the limit is 5 bytes: abc and d make
  // 4, and é needs two more, so the reply stops at abcd instead of splitting the character. The
  // later f would fit but isn't added.
  const auto text = [&](const std::string& id, const std::string& delta) {
    return part("text-delta", ",\"id\":\"" + id + "\",\"delta\":\"" + delta + "\"");
  };
  // raw can matter even when unified says stop: gateway_stream_timeout sets a streamFailure,
  // kind0, on a reply that otherwise looks finished.
  const auto finish = [&](const std::string& unified, const std::string& raw = "x") {
    return part(
        "finish",
        ",\"finishReason\":{\"unified\":\"" + unified + "\",\"raw\":\"" + raw +
            "\"},\"usage\":{\"inputTokens\":{\"total\":9,\"cacheRead\":4},\"outputTokens\":{\"total\":2}}");
  };
  const std::string usage = " in9 out2 read4";
  // Text items with such metadata are set apart by a blank line and listed in the replay: "first"
  // is 5 long and two newlines follow, so "second" starts at 7.
  const std::string item = R"(,"providerMetadata":{"openai":{"itemId":"i"}})";
  // Faulty calls don't fail the answer; the reply says what was wrong. Input that isn't valid JSON
  // leaves the call unusable. A missing tool-input-end gives problem6, though the {} received
  // could be parsed, a result for a call of our own problem10, and a second result for one search
  // problem12. A tool-call without input takes its arguments from the pieces before it and reports
  // the call again, so the watcher sees it twice. With providerExecuted the call is told just
  // once, as ran, and the reason stays stop.
  check(
      gateway::decodeStream,
      {
          {"text", part("start", "") + text("a", "Hé") + text("a", "llo") + finish("stop"),
           " T:Héllo = \"Héllo\" stop" + usage},
          {"two items",
           part("text-start", R"(,"id":"a")" + item) + text("a", "first") +
               part("text-start", R"(,"id":"b")" + item) + text("b", "second") + finish("stop"),
           " T:first\n\nsecond = \"first\n\nsecond\" stop" + usage +
               " replay:[{\"type\":\"text\",\"offset\":0,\"length\":5},{\"type\":\"text\",\"offset\":7,"
               "\"length\":6}]"},
          {"reasoning and a call come back with their metadata",
           part("reasoning-start", R"(,"id":"r")") + part("reasoning-delta", R"(,"id":"r","delta":"Hm")") +
               part("reasoning-end", R"(,"id":"r","providerMetadata":{"anthropic":{"signature":"s"}})") +
               part("tool-input-start", R"(,"id":"c","toolName":"read")") +
               part("tool-input-delta", R"(,"id":"c","delta":"{\"p\":")") +
               part("tool-input-delta", R"(,"id":"c","delta":"\"ä\"}")") +
               part("tool-input-end", R"(,"id":"c")") +
               part("tool-call", R"(,"toolCallId":"c","toolName":"read")") + finish("tool-calls"),
           " R! R:Hm call c read A:{\"p\":\"ä\"} call c read = \"\" c:read{\"p\":\"ä\"} tool_calls" + usage +
               " replay:[{\"type\":\"reasoning\",\"text\":\"Hm\",\"providerOptions\":{\"anthropic\":{"
               "\"signature\":\"s\"}}}]"},
          {"arguments that are none",
           part("tool-call", R"(,"toolCallId":"c","toolName":"read","input":"{\"p\":")") +
               finish("tool-calls"),
           R"( call c read = "" c:read{"p": unusable tool_calls)" + usage},
          {"arguments that stop halfway",
           part("tool-input-start", R"(,"id":"c","toolName":"read")") +
               part("tool-input-delta", R"(,"id":"c","delta":"{}")") +
               part("tool-call", R"(,"toolCallId":"c","toolName":"read")") + finish("tool-calls"),
           " call c read A:{} call c read = \"\" c:read{} tool_calls" + usage + " problem6"},
          {"a search that the provider ran",
           part("tool-call",
                R"(,"toolCallId":"s","toolName":"exa_search","input":{},"providerExecuted":true)") +
               part("tool-result", R"(,"toolCallId":"s","result":[1])") + finish("stop"),
           " ran exa_search = \"\" s:exa_search{} stop" + usage},
          {"two results for one search",
           part("tool-call",
                R"(,"toolCallId":"s","toolName":"exa_search","input":{},"providerExecuted":true)") +
               part("tool-result", R"(,"toolCallId":"s","result":[1])") +
               part("tool-result", R"(,"toolCallId":"s","result":[2])") + finish("stop"),
           " ran exa_search = \"\" s:exa_search{} stop" + usage + " problem12"},
          {"a result for our own call",
           part("tool-call", R"(,"toolCallId":"c","toolName":"read","input":{})") +
               part("tool-result", R"(,"toolCallId":"c","result":1)") + finish("tool-calls"),
           " call c read = \"\" c:read{} tool_calls" + usage + " problem10"},
          {"rate limited",
           part("error", R"(,"error":{"code":"rate_limit_exceeded","message":"slow down, sk-secret"})") +
               finish("error"),
           " = \"\" provider_error" + usage + " failed:rate_limit_exceeded: slow down, ********* kind2"},
          {"the worst error counts",
           part("error", R"(,"code":"overloaded")") +
               part("error", R"(,"code":"invalid_prompt","message":"no")") + finish("error"),
           " = \"\" provider_error" + usage + " failed:invalid_prompt: no kind1"},
          {"even when it came first",
           part("error", R"(,"code":"invalid_prompt","message":"no")") +
               part("error", R"(,"code":"overloaded")") + finish("error"),
           " = \"\" provider_error" + usage + " failed:invalid_prompt: no kind1"},
          {"gateway timeout", text("a", "x") + finish("stop", "gateway_stream_timeout"),
           " T:x = \"x\" stop" + usage + " kind0"},
          {"cut", text("a", "x"), " T:x = \"x\" unfinished"},
          {"done too early", text("a", "x") + "[DONE]", " T:x = \"x\" unfinished"},
          {"limit of the answer", text("a", "abc") + text("a", "dé") + text("a", "f") + finish("stop"),
           " T:abcdéf = \"abcd\" stop" + usage, [](auto& r) { r.answerLimit = 5; }},
          {"no JSON", "{", " = MalformedGatewaySseEvent"},
          {"repeated member", R"({"type":"x","type":"y"})", " = InvalidGatewaySseEvent"},
      });
}

// Whatever comes, and however it is cut: the same outcome, and an end.
TEST(InteractionsStream, BecomesAReply) {
  // The id given here binds the stream: a completed event for j instead of i is
  // ConflictingIdentity. Without a completed event the stream is incomplete, even after [DONE].
  const std::string start = R"({"event_type":"interaction.created","interaction":{"id":"i"}})"
                            "\n";
  // body begins with the value of type and may go on with more members. A step can bring its text
  // or arguments along, so the decoder has to read its start for content, not just the deltas.
  const auto step = [](const std::string& body) {
    return R"({"event_type":"step.start","index":0,"step":{"type":)" + body + "}}\n";
  };
  // A delta has to fit the kind of its step, which must still be open: text inside a thought, or
  // arguments after step.stop, is InvalidEvent.
  const auto delta = [](const std::string& body) {
    return R"({"event_type":"step.delta","index":0,"delta":{"type":)" + body + "}}\n";
  };
  const std::string stop = R"({"event_type":"step.stop","index":0})"
                           "\n";
  // The status must agree with the steps: requires_action goes with a call, and completed after
  // one is InconsistentFinishReason. incomplete becomes length, and failed ends the call as
  // refused, with this event as the message.
  const auto end = [](const std::string& status, const std::string& id = "i") {
    return R"({"event_type":"interaction.completed","interaction":{"id":")" + id + R"(","status":")" +
           status +
           R"(","usage":{"total_input_tokens":9,"total_output_tokens":10,"total_thought_tokens":5}}})";
  };
  // Thought tokens are reported beside the output here, not within it, so they are added: 10 + 5 =
  // 15.
  const std::string usage = " in9 out15 thought5";
  const std::string call = step(R"("function_call","id":"c","name":"read")");
  // The summary and the signature of a thought arrive in deltas of their own and come back as one
  // item of the replay. A call without an id gets tarv_call_1.
  check(gemini::decodeStream,
        {
            {"text that comes with its step, then a new kind of event",
             start + step(R"("model_output","content":[{"type":"text","text":"Hé"}])") +
                 "{\"event_type\":\"new\"}\n" + stop + end("completed") + "\n[DONE]",
             " T:Hé = \"Hé\" stop" + usage},
            {"a thought",
             start + step(R"("thought")") +
                 delta(R"("thought_summary","content":{"type":"text","text":"Hm"})") +
                 delta(R"("thought_signature","signature":"s")") + stop + end("incomplete"),
             " R! R:Hm = \"\" length" + usage +
                 R"( replay:[{"type":"thought","signature":"s","summary":[{"type":"text","text":"Hm"}]}])"},
            {"a call in pieces",
             start + call + delta(R"("arguments_delta","arguments":"{\"p\":")") +
                 delta(R"("arguments_delta","arguments":"1}")") + stop + end("requires_action"),
             " call c read A:{\"p\":1} = \"\" c:read{\"p\":1} tool_calls" + usage},
            {"a call that comes whole",
             start + step(R"("function_call","name":"read","arguments":{"p":1})") + stop +
                 end("requires_action"),
             " call tarv_call_1 read = \"\" tarv_call_1:read{\"p\":1} tool_calls" + usage},
            {"a call in an answer that says it has none", start + call + stop + end("completed"),
             " call c read = InconsistentFinishReason"},
            {"a piece of another kind", start + step(R"("thought")") + delta(R"("text","text":"x")"),
             " R! = InvalidEvent"},
            {"a piece of a closed step", start + call + stop + delta(R"("arguments_delta","arguments":"x")"),
             " call c read = InvalidEvent"},
            {"another interaction", start + end("completed", "j"), " = ConflictingIdentity"},
            {"no end", start + "[DONE]", " = IncompleteStream"},
            {"an error", R"({"event_type":"error","error":{"code":"resource_exhausted"}})",
             R"( = refused rate_limited {"event_type":"error","error":{"code":"resource_exhausted"}})"},
            {"a failure", start + end("failed"), " = refused provider_error " + end("failed")},
        });
}

TEST(Streams, SurviveDamage) {
  // One stream for each decoder, in the order of the list below. Every damaged stream goes to all
  // five, so each also gets events of forms it doesn't know.
  const std::vector<std::string> seeds = {
      "data: "
      "{\"id\":\"g\",\"choices\":[{\"index\":0,\"delta\":{\"content\":\"a\\u00e9\",\"reasoning\":\"r\","
      "\"tool_calls\":[{\"index\":0,\"id\":\"c\","
      "\"function\":{\"name\":\"n\",\"arguments\":\"{}\"}}]},\"finish_reason\":\"tool_calls\"}],\"usage\":{"
      "\"prompt_tokens\":1}}\n\ndata: [DONE]\n\n",
      "data: {\"type\":\"message_start\",\"message\":{\"id\":\"m\",\"usage\":{}}}\n\ndata: "
      "{\"type\":\"content_block_start\",\"index\":0,"
      "\"content_block\":{\"type\":\"tool_use\",\"id\":\"t\",\"name\":\"n\",\"input\":{}}}\n\ndata: "
      "{\"type\":\"content_block_delta\",\"index\":0,"
      "\"delta\":{\"type\":\"input_json_delta\",\"partial_json\":\"{}\"}}\n\ndata: "
      "{\"type\":\"message_delta\",\"delta\":{\"stop_reason\":\"tool_use\"}}\n\n"
      "data: {\"type\":\"message_stop\"}\n\n",
      "data: "
      "{\"type\":\"response.output_text.delta\",\"output_index\":0,\"content_index\":0,\"delta\":\"x\"}\n\n"
      "data: "
      "{\"type\":\"response.output_item.done\",\"output_index\":1,\"item\":{\"type\":\"reasoning\","
      "\"encrypted_content\":\"e\"}}\n\n"
      "data: "
      "{\"type\":\"response.completed\",\"response\":{\"output\":[{\"type\":\"message\",\"content\":[{"
      "\"type\":\"output_text\",\"text\":\"xy\"}]}]}}\n\n",
      "data: "
      "{\"type\":\"text-delta\",\"id\":\"a\",\"delta\":\"x\",\"providerMetadata\":{\"p\":{\"itemId\":\"i\"}}}"
      "\n\ndata: {\"type\":\"tool-call\","
      "\"toolCallId\":\"c\",\"toolName\":\"n\",\"input\":\"{}\"}\n\ndata: "
      "{\"type\":\"finish\",\"finishReason\":{\"unified\":\"stop\"}}\n\n",
      "data: {\"event_type\":\"interaction.created\",\"interaction\":{\"id\":\"i\"}}\n\ndata: "
      "{\"event_type\":\"step.start\",\"index\":0,\"step\":{\"type\":\"thought\",\"summary\":[{\"type\":"
      "\"text\",\"text\":\"x\"}]}}\n\ndata: {\"event_type\":\"interaction.completed\",\"interaction\":{"
      "\"status\":\"completed\",\"usage\":{\"total_input_tokens\":1}}}\n\n"};
  test::fuzz(seeds, [](std::string_view stream) {
    for (const StreamDecoder decode :
         {openaiChat::decodeStream, anthropicMessages::decodeStream, openaiResponses::decodeStream,
          gateway::decodeStream, gemini::decodeStream}) {
      std::string whole;
      // The first size hands over everything at once; the + 1 keeps it above zero for an empty
      // stream. Pieces of 3 cut inside field names and escapes.
      for (const std::size_t size : {stream.size() + 1, std::size_t{3}}) {
        Watcher watcher;
        ModelCallRequest request;
        request.onEvent = std::ref(watcher);
        net::TextSource source(stream, size);
        const std::string seen = watcher.text() + describe(decode(source, request, {}));
        // describe() never gives an empty text, so whole is empty only in the first round, whose
        // result the second must match.
        if (whole.empty()) whole = seen;
        ASSERT_EQ(seen, whole) << stream;
      }
    }
  });
}

// Events of every size up to the limit pass, larger ones end the call with the error for it.
TEST(Streams, RefuseOversizedEvents) {
  const std::pair<StreamDecoder, Error> decoders[] = {
      {openaiChat::decodeStream, Error::EventTooLarge},
      {anthropicMessages::decodeStream, Error::EventTooLarge},
      {openaiResponses::decodeStream, Error::ResponsesEventTooLarge}};
  // Far smaller than the streams below, so here it is the nesting of 100000 arrays that has to end
  // in an error, without running out of stack. Which error it is stays open.
  const std::string deep = "data: " + std::string(100000, '[') + "\n\n";
  // The quotes put the data two bytes over 32 MiB.
  const std::string large = "data: \"" + std::string(32 << 20, 'x') + "\"\n\n";
  // Has no line end, so no event is ever finished: the limit must apply to bytes still being
  // collected, not just to complete events.
  const std::string endless(34 << 20, ':');
  for (const auto& [decode, tooLarge] : decoders) {
    for (const std::string* stream : {&large, &endless}) {
      net::TextSource source(*stream, 1 << 20);
      EXPECT_EQ(describe(decode(source, {}, {})), " = " + std::string(errorName(tooLarge)));
    }
    net::TextSource source(deep, 4096);
    EXPECT_FALSE(decode(source, {}, {}));
  }
}

}  // namespace
}  // namespace tarv::providers
