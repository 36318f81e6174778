// Answers as real servers send them, each in its dialect of the wire forms.
#include "engine/providers/chat_completions.h"
#include "engine/providers/messages.h"
#include "engine/providers/responses.h"
#include "engine/providers/stream_testing.h"

namespace tarv::providers {
namespace {

using namespace testing;

// Each row holds a name, the pieces of an answer split by line breaks, and what is expected. Left
// of " = " stand the events in order: T: for text, R! and R: for reasoning, "call" with id and
// name, A: for arguments. Right of it stands the finished reply: the text in quotes, the calls
// with their whole arguments, the finish reason, then counts and replay data if there are any.
// Arguments cut into neighbouring pieces show as one A:, so SGLang's {"p" and :1} read A:{"p":1}.
TEST(Dialects, OfChatCompletions) {
  const std::string stop = R"({"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]})";
  // Shared by the two rows whose calls are a and b with nothing extra to hand back. Google's first
  // row also has signatures, so it spells out its own.
  const std::string replay = R"( replay:{"_tool_call_ids":["a","b"]})";
  // An index alone can't tell calls apart: under the same index 0 another id opens a new call,
  // while the same id continues the old one. Calls without ids get made-up ones, counted from
  // tarv_call_1. A reply with calls ends in tool_calls even if the server said "stop" or "eos".
  // Later counts replace earlier ones, so 9 and 4 followed by 8 and 5 give in8 out5. Once a finish
  // reason has come, a later error no longer spoils the answer. Marks from <| on are cut off a
  // tool's name, but a merely unknown name stays as it is.
  check(
      openaiChat::decodeStream,
      {
          {"Google: parallel calls all numbered 0, each whole, a signature, \"stop\"",
           R"({"choices":[{"index":0,"delta":{"role":"assistant","tool_calls":[{"extra_content":{"google":{"thought_signature":"S"}},"index":0,"id":"a","type":"function","function":{"name":"read","arguments":"{\"p\":1}"}}]}}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"b","type":"function","function":{"name":"read","arguments":"{\"p\":2}"}}]},"finish_reason":"stop"}]})"
           "\n[DONE]",
           R"( call a read A:{"p":1} call b read A:{"p":2} = "" a:read{"p":1} b:read{"p":2} tool_calls)"
           R"( replay:{"_tool_call_ids":["a","b"],"_tool_call_extras":[{"google":{"thought_signature":"S"}},null]})"},
          {"the same without ids",
           R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"","function":{"name":"read","arguments":"{}"}}]}}]})"
           "\n"
           R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"","function":{"name":"list","arguments":"{}"}}]},"finish_reason":"stop"}]})",
           R"( call tarv_call_1 read A:{} call tarv_call_2 list A:{} = "" tarv_call_1:read{} tarv_call_2:list{} tool_calls)"
           R"( replay:{"_tool_call_ids":["tarv_call_1","tarv_call_2"]})"},
          {"Google: a signed text",
           R"({"choices":[{"delta":{"content":"Hi","extra_content":{"google":{"thought_signature":"S"}}},"finish_reason":"stop"}]})",
           R"( T:Hi = "Hi" stop replay:{"extra_content":{"google":{"thought_signature":"S"}},"_tool_call_ids":[]})"},
          {"Ollama: two calls in one piece, both numbered 0",
           R"({"id":"chatcmpl-1","choices":[{"index":0,"delta":{"role":"assistant","content":"","tool_calls":[{"id":"a","index":0,"type":"function","function":{"name":"read","arguments":"{}"}},{"id":"b","index":0,"type":"function","function":{"name":"read","arguments":"{}"}}]},"finish_reason":null}]})"
           "\n"
           R"({"id":"chatcmpl-1","choices":[{"index":0,"delta":{"role":"assistant","content":""},"finish_reason":"tool_calls"}]})",
           R"( call a read A:{} call b read A:{} = "" a:read{} b:read{} tool_calls)" + replay},
          {"SGLang: the name in every piece, an empty finish reason",
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read","arguments":""}}]},"finish_reason":""}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read","arguments":"{\"p\""}}]},"finish_reason":""}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read","arguments":":1}"}}]},"finish_reason":""}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{},"finish_reason":"tool_calls"}]})",
           R"( call a read A:{"p":1} = "" a:read{"p":1} tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"Azure: filter results first, no delta at the end",
           R"({"choices":[],"id":"","model":"","prompt_filter_results":[{}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"role":"","content":"Hi"},"content_filter_results":{}}],"id":"g"})"
           "\n"
           R"({"choices":[{"finish_reason":"stop","index":0,"content_filter_offsets":{}}]})",
           " T:Hi = \"Hi\" stop"},
          {"Azure: calls with an empty type",
           R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","type":"","function":{"name":"read","arguments":"{}"}}]}}]})"
           "\n"
           R"({"choices":[{"finish_reason":"tool_calls"}]})",
           R"( call a read A:{} = "" a:read{} tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"Mistral: content in parts, arguments as an object",
           R"({"choices":[{"index":0,"delta":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"Hm"}]}]}}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"content":[{"type":"text","text":"Hi"}],"tool_calls":[{"id":"a","function":{"name":"read","arguments":{"p":1}}}]},"finish_reason":"tool_calls"}]})",
           R"( R! R:Hm T:Hi call a read A:{"p":1} = "Hi" a:read{"p":1} tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"gpt-oss: marks in the names of tools, an unknown finish reason",
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read<|channel|>commentary","arguments":"{}"}}]},"finish_reason":"eos"}]})",
           R"( call a read A:{} = "" a:read{} tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"the same in every piece",
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read<|channel|>json","arguments":"{\"p\""}}]}}]})"
           "\n"
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read<|channel|>json","arguments":":1}"}}]},"finish_reason":"tool_calls"}]})",
           R"( call a read A:{"p":1} = "" a:read{"p":1} tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"a name that no tool has",
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"functions.read file"}}]},"finish_reason":"stop"}]})",
           R"( call a functions.read file = "" a:functions.read file tool_calls replay:{"_tool_call_ids":["a"]})"},
          {"another id with each chunk, counts that are corrected",
           R"({"id":"1","choices":[{"delta":{"content":"Hi"}}],"usage":{"prompt_tokens":9,"completion_tokens":4,"total_tokens":12}})"
           "\n"
           R"({"id":"2","choices":[{"delta":{},"finish_reason":"stop"}],"usage":{"prompt_tokens":8,"completion_tokens":5,"total_tokens":"13"}})",
           " T:Hi = \"Hi\" stop in8 out5"},
          {"no finish reason, but all is counted",
           R"({"choices":[{"delta":{"content":"Hi"}}]})"
           "\n"
           R"({"choices":[],"usage":{"prompt_tokens":9,"completion_tokens":4}})"
           "\n[DONE]",
           " T:Hi = \"Hi\" stop in9 out4"},
          {"an error after the end",
           R"({"choices":[{"delta":{"content":"Hi"},"finish_reason":"stop"}]})"
           "\n"
           R"({"error":{"message":"No usage","code":500}})",
           " T:Hi = \"Hi\" stop"},
          {"a server in trouble",
           R"({"choices":[{"delta":{"content":"H"},"finish_reason":"network_error"}]})",
           " T:H = \"H\" provider_error"},
          {"no stream at all",
           R"({"id":"g","choices":[{"index":0,"message":{"role":"assistant","content":"Hi","tool_calls":[{"id":"a","type":"function","function":{"name":"read","arguments":"{}"}},{"id":"b","type":"function","function":{"name":"read","arguments":"{}"}}]},"finish_reason":"tool_calls"}]})",
           R"( T:Hi call a read A:{} call b read A:{} = "Hi" a:read{} b:read{} tool_calls)" + replay},
          {"an error without \"error\"", R"({"object":"error","message":"Busy","code":503})",
           R"( = refused unavailable {"object":"error","message":"Busy","code":503})"},
      });
}

TEST(Dialects, OfTheMessagesApi) {
  // Opens all the streamed rows; the last row is one whole message and does without it. The line
  // break at its end lets blocks be appended directly.
  const std::string start = R"({"type":"message_start","message":{"id":"m"}})"
                            "\n";
  // The block's whole content lies in its start event, with no deltas and no stop event after it.
  // That is why calls in this test show no A: events, yet b still ends up with {"p":1}. The caller
  // numbers the blocks, counting from 0 in each row.
  const auto block = [](int index, const std::string& content) {
    return R"({"type":"content_block_start","index":)" + std::to_string(index) + R"(,"content_block":)" +
           content + "}\n";
  };
  // Has no line break at its end, since it is mostly the last piece; the row with an error after
  // it adds its own. No message_stop follows in any row, so this event alone must be enough to end
  // the reply.
  const auto stop = [](const std::string& reason) {
    return R"({"type":"message_delta","delta":{"stop_reason":")" + reason + "\"}}";
  };
  const std::string text = block(0, R"({"type":"text","text":"Hi"})");
  // Only the content of a block, not an event: it goes through block() in the streamed rows and
  // straight into the content list of the whole message.
  const std::string call = R"({"type":"tool_use","id":"a","name":"read","input":{}})";
  // Reasons map by meaning: pause_turn counts as stop, a full window as length, and end_turn
  // beside a call as tool_calls. Only the row with thinking yields replay data, which keeps the
  // order of the blocks: thinking whole with its signature, a call by its id, a text by its length
  // alone. That length counts bytes, not characters: "Hé" is 3, one for H and two for é in UTF-8.
  check(
      anthropicMessages::decodeStream,
      {
          {"a new stop reason, no message_stop", start + text + stop("pause_turn"), " T:Hi = \"Hi\" stop"},
          {"an error after the end",
           start + text + stop("end_turn") + "\n" + R"({"type":"error","error":{}})", " T:Hi = \"Hi\" stop"},
          {"the window is full", start + text + stop("model_context_window_exceeded"),
           " T:Hi = \"Hi\" length"},
          {"a call and end_turn", start + block(0, call) + stop("end_turn"),
           " call a read = \"\" a:read{} tool_calls"},
          {"thinking between the calls",
           start + block(0, R"({"type":"thinking","thinking":"One","signature":"1"})") +
               block(1, R"({"type":"text","text":"Hé"})") + block(2, call) +
               block(3, R"({"type":"thinking","thinking":"Two","signature":"2"})") +
               block(4, R"({"type":"tool_use","id":"b","name":"read","input":{"p":1}})") + stop("tool_use"),
           R"( R! R:One T:Hé call a read R! R:Two call b read = "Hé" a:read{} b:read{"p":1} tool_calls)"
           R"( replay:[{"type":"thinking","thinking":"One","signature":"1"},{"type":"text","length":3},)"
           R"({"type":"tool_use","id":"a"},{"type":"thinking","thinking":"Two","signature":"2"},)"
           R"({"type":"tool_use","id":"b"}])"},
          {"no stream at all",
           R"({"type":"message","id":"m","content":[{"type":"text","text":"Hi"},)" + call +
               R"(],"stop_reason":"tool_use","usage":{"input_tokens":3}})",
           " T:Hi call a read = \"Hi\" a:read{} tool_calls in3"},
      });
}

TEST(Dialects, OfTheResponsesApi) {
  // Carries no output of its own, so in the rows that end with it the text and the calls must come
  // from the events before.
  const std::string end = R"({"type":"response.completed","response":{"status":"completed"}})";
  // Copilot's row forces the decoder to match events by output_index, as the item ids 1 to 6 never
  // repeat. The closing events say "Hi" and {} again, yet each is expected once: a closing text
  // may only add what the deltas left out, as in the gpt-oss row, where {} comes with the last
  // event alone. For vLLM the status inside the response outweighs the event's type. Failures
  // before any output become refusals with a kind; where the code is null, the type decides it, so
  // too_many_requests gives rate_limited.
  check(
      openaiResponses::decodeStream,
      {
          {"Copilot: another item id with every event",
           R"({"type":"response.output_item.added","output_index":0,"item":{"type":"message","id":"1"}})"
           "\n"
           R"({"type":"response.output_text.delta","output_index":0,"content_index":0,"item_id":"2","delta":"Hi"})"
           "\n"
           R"({"type":"response.output_text.done","output_index":0,"content_index":0,"item_id":"3","text":"Hi"})"
           "\n"
           R"({"type":"response.output_item.added","output_index":1,"item":{"type":"function_call","id":"4","call_id":"a","name":"read","arguments":""}})"
           "\n"
           R"({"type":"response.function_call_arguments.delta","output_index":1,"item_id":"5","delta":"{}"})"
           "\n"
           R"({"type":"response.output_item.done","output_index":1,"item":{"type":"function_call","id":"6","call_id":"a","name":"read","arguments":"{}"}})"
           "\n" +
               end,
           R"( T:Hi call a read A:{} = "Hi" a:read{} tool_calls)"},
          {"gpt-oss: marks in the names of tools",
           R"({"type":"response.output_item.added","output_index":0,"item":{"type":"function_call","call_id":"a","name":"read<|channel|>json","arguments":""}})"
           "\n"
           R"({"type":"response.output_item.done","output_index":0,"item":{"type":"function_call","call_id":"a","name":"read<|channel|>json","arguments":"{}"}})"
           "\n" +
               end,
           R"( call a read A:{} = "" a:read{} tool_calls)"},
          {"vLLM: completed, yet incomplete",
           R"({"type":"response.output_text.delta","output_index":0,"content_index":0,"delta":"Hi"})"
           "\n"
           R"({"type":"response.completed","response":{"status":"incomplete","incomplete_details":{"reason":"max_output_tokens"}}})",
           " T:Hi = \"Hi\" length"},
          {"OpenAI: an overflow inside the stream",
           R"({"type":"error","error":{"type":"invalid_request_error","code":"context_length_exceeded","message":"Too long"}})",
           R"( = refused invalid_request {"error":{"type":"invalid_request_error","code":"context_length_exceeded","message":"Too long"}})"},
          {"a rate limit under a type",
           R"({"type":"response.failed","response":{"status":"failed","error":{"code":null,"type":"too_many_requests"}}})",
           R"( = refused rate_limited {"error":{"code":null,"type":"too_many_requests"}})"},
          {"no stream at all",
           R"({"object":"response","status":"completed","output":[{"type":"message","content":[{"type":"output_text","text":"Hi"}]},{"type":"function_call","call_id":"a","name":"read","arguments":"{}"}]})",
           R"( T:Hi call a read = "Hi" a:read{} tool_calls)"},
      });
}

// Some proxies drop the end of the last event.
TEST(Dialects, TheLastEventNeedsNoEnd) {
  const std::string answer = R"(data: {"choices":[{"delta":{"content":"Hi"},"finish_reason":"stop"}]})";
  // An event in a stream ends with a blank line, which all three lack. The first two still hold
  // the whole JSON, with no line break or just one; the third has lost its closing brace.
  for (const std::string& stream : {answer, answer + "\n", answer.substr(0, answer.size() - 1)}) {
    net::TextSource source(stream, 7);
    const bool whole = stream.size() >= answer.size();
    // The cut stream must fail although "Hi" can already be read in it: half an event never passes
    // for an answer. Nobody listens to events here, so the description starts at " = ".
    EXPECT_EQ(describe(openaiChat::decodeStream(source, {}, {})),
              whole ? " = \"Hi\" stop" : " = IncompleteStream");
  }
}

// Long answers come token by token.
TEST(Dialects, NoAnswerIsTooLongForItsEvents) {
  std::string stream;
  // Each event takes 47 bytes to bring one byte of text, so the stream grows to about 5.6 MB for
  // 120000 bytes. A limit on the bytes of the stream, rather than on the text, would turn away
  // answers of quite normal length.
  for (int i = 0; i < 120000; ++i) stream += "data: {\"choices\":[{\"delta\":{\"content\":\"a\"}}]}\n\n";
  // Brings a finish reason without a delta, so it ends the answer and leaves the expected size at
  // exactly 120000.
  stream += "data: {\"choices\":[{\"finish_reason\":\"stop\"}]}\n\n";
  net::TextSource source(stream, 65536);
  const auto outcome = openaiChat::decodeStream(source, {}, {});
  // Must stop the test on an error, since the next line dereferences the outcome.
  ASSERT_TRUE(outcome) << errorName(outcome.error());
  // Compares sizes rather than texts, so that a failure doesn't print the whole answer. std::get
  // throws if the provider's refusal came instead of a reply.
  EXPECT_EQ(std::get<ModelReply>(*outcome).text.size(), 120000u);
}

}  // namespace
}  // namespace tarv::providers
