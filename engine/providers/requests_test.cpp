// What requests look like on the wire, byte for byte, and which are refused.
#include <gtest/gtest.h>

#include "engine/providers/chat_completions.h"
#include "engine/providers/configured_model.h"
#include "engine/providers/gateway.h"
#include "engine/providers/gateway_replay.h"
#include "engine/providers/gemini.h"
#include "engine/providers/messages.h"
#include "engine/providers/request_rules.h"
#include "engine/providers/responses.h"
#include "engine/providers/subscriptions.h"

namespace tarv::providers {
namespace {

// Both the request's model and the replay that answer() attaches use this reference, so the
// reasoning in these tests belongs to the model being asked. The digest is part of the identity:
// KeepReasoningFromOthers leaves it out and gets a different connection under the same kind and
// name.
ProviderRef here() {
  return {.kind = ProviderKind::custom, .name = "c", .digest = ConnectionDigest{1}};
}

// The smallest request that the encoders accept: one user message and no tools. The other tests
// build on it, so a change here shows in nearly every expected body.
ModelCallRequest asking(const std::string& text) {
  ModelCallRequest request;
  request.model = {here(), "m"};
  // Caching adds cache marks to the bodies, so it is off here and the tests about those marks
  // switch it on themselves.
  request.options.promptCaching = false;
  request.messages.push_back({.role = Role::user, .text = text});
  return request;
}

// Appends an assistant message. A replay is tied to the model that the request has at this moment,
// so a test that changes request.model afterwards makes the replay foreign to the request.
void answer(ModelCallRequest& request, std::vector<ToolCall> calls, const std::string& replay,
            const std::string& text = "") {
  ModelMessage message{.role = Role::assistant, .text = text, .calls = std::move(calls)};
  // An empty string means that there is no replay at all, which is not the same as a replay with
  // nothing in it.
  if (!replay.empty()) message.replay = ProviderReplay{request.model, replay};
  request.messages.push_back(message);
}

// Appends the result of one call, which is matched to its call by the id alone. The tool's name is
// "read" whatever the call was named.
void result(ModelCallRequest& request, const std::string& id, const std::string& text, bool failed,
            bool image) {
  ModelMessage message{.role = Role::tool,
                       .text = text,
                       .callId = id,
                       .toolName = "read",
                       .isError = failed,
                       .hasToolResult = image};
  if (image) message.resultImages.push_back({.base64 = std::string("aW1n"), .mediaType = "image/png"});
  request.messages.push_back(message);
}

// Gives the body, or the name of the error in its place, so that one comparison covers both
// outcomes and an unexpected refusal names itself in the failure message.
std::string bodyOf(const Result<std::string>& body) {
  return body ? *body : std::string(errorName(body.error()));
}

// With empty options, what was not asked for stays out of the body, with two exceptions: the
// Messages form still has a max_tokens, here 16384, and the gateway still gets an empty tool list
// with a choice of "auto".
TEST(Requests, AskPlainly) {
  const ModelCallRequest request = asking("hi");
  EXPECT_EQ(
      bodyOf(openaiChat::encodeRequest(request, {})),
      R"({"model":"m","stream":true,"stream_options":{"include_usage":true},"messages":[{"role":"user","content":"hi"}]})");
  EXPECT_EQ(
      bodyOf(openaiResponses::encodeRequest(request, {})),
      R"({"model":"m","stream":true,"store":false,"input":[{"role":"user","content":[{"type":"input_text","text":"hi"}]}]})");
  EXPECT_EQ(
      bodyOf(anthropicMessages::encodeRequest(request, {})),
      R"({"model":"m","max_tokens":16384,"stream":true,"messages":[{"role":"user","content":[{"type":"text","text":"hi"}]}]})");
  EXPECT_EQ(
      bodyOf(gateway::encodeRequest(request)),
      R"({"prompt":[{"role":"user","content":[{"type":"text","text":"hi"}]}],"tools":[],"toolChoice":{"type":"auto"}})");
}

// A whole conversation: instructions, calls with an id that others would refuse, a picture, a denial, and the
// settings that a connection has for the model.
ModelCallRequest conversation(const std::string& replay) {
  ModelCallRequest request = asking("Look");
  // The empty instruction in the middle tells two treatments apart. The forms that join
  // instructions skip it and give "A\n\nB" with a single gap, while the gateway keeps each as its
  // own message, the empty one included. The breakpoint on "A" shows only where prompt caching is
  // on.
  request.instructions = {{.role = Role::system, .cacheBreakpoint = true, .text = "A"},
                          {.role = Role::system},
                          {.role = Role::system, .text = "B"}};
  answer(request,
         {{.id = "a.1", .name = "read", .arguments = R"({"p":1})"},
          {.id = "b", .name = "read", .arguments = "{}"}},
         replay, "Yes");
  // The results come in the opposite order of the calls, so an encoder that paired them by
  // position would fail. The denial is given a picture as well, yet each expected body holds just
  // one picture, that of "a.1".
  result(request, "b", R"({"error":{"type":"tool_permission_denied","reason":"user_denied"}})", true, true);
  result(request, "a.1", "pic", false, true);
  request.tools = {{.name = "read", .description = "Reads"}};
  request.options.parallelToolCalls = true;
  request.options.maxOutputTokens = 99;
  return request;
}

TEST(Requests, CarryAWholeConversation) {
  // The values of fields are raw JSON, not strings: the text 1 ends up as "temperature":1 without
  // quotes, at the end of the body.
  const WireOptions options{.fields = {{"temperature", "1"}}, .sendToolChoice = true, .reasons = true};
  // Chat Completions gets the first nine hex digits of an id's SHA-256, here even for the harmless
  // "b", because these calls have no replay that lists their ids. AlternateForEveryTemplate shows
  // an id that is listed and goes out unchanged.
  const auto shortId = [](const char* of) { return digest::sha256Hex(of).substr(0, 9); };
  // The form that the gateway and Gemini get in place of "a.1": 5 + 40 + 2 = 47 characters without
  // the dot. The id "b" stays as it is. Call and result must both be rewritten in the same way, or
  // the result would no longer find its call.
  const std::string id = "tarv_" + digest::sha256Hex("a.1").substr(0, 40) + "_0";
  // The tool's text is itself JSON but travels as a string, so its quotes are escaped. The outer
  // quotes belong to this constant, so it is put into the expected bodies without further ones.
  const std::string denial =
      R"("{\"error\":{\"type\":\"tool_permission_denied\",\"reason\":\"user_denied\"}}")";
  // The tool declares no schema, and this one, an object without properties, is sent in its place.
  const std::string schema = R"({"type":"object","properties":{}})";
  // The picture does not go into the tool message. It follows in a user message of its own, behind
  // an inserted "Noted." from the assistant, so that no user message comes directly after a tool's
  // result. The arguments stay a string here, where the Messages form has them as an object.
  EXPECT_EQ(
      bodyOf(openaiChat::encodeRequest(conversation(""), options)),
      R"({"model":"m","stream":true,"stream_options":{"include_usage":true},"messages":[{"role":"system","content":"A\n\nB"},)"
      R"({"role":"user","content":"Look"},{"role":"assistant","content":"Yes","tool_calls":[{"id":")" +
          shortId("a.1") +
          R"(","type":"function","function":{"name":"read","arguments":"{\"p\":1}"}},)"
          R"({"id":")" +
          shortId("b") +
          R"(","type":"function","function":{"name":"read","arguments":"{}"}}]},)"
          R"({"role":"tool","content":)" +
          denial + R"(,"tool_call_id":")" + shortId("b") +
          R"("},{"role":"tool","content":"pic","tool_call_id":")" + shortId("a.1") +
          R"("},)"
          R"({"role":"assistant","content":"Noted."},{"role":"user","content":[{"type":"text","text":"The tool \"read\" returned 1 image(s)."},)"
          R"({"type":"image_url","image_url":{"url":"data:image/png;base64,aW1n"}}]}],)"
          R"("tools":[{"type":"function","function":{"name":"read","description":"Reads","parameters":)" +
          schema +
          R"(}}],)"
          R"("tool_choice":"auto","parallel_tool_calls":true,"max_tokens":99,"temperature":1})");
  // The replay sets the order of the items. Its reasoning item is copied as it is, while its
  // message item only lends the phase: the text "Yes" comes from the message itself. The calls,
  // which this replay does not mention, are written after its items. The ids stay unchanged, and
  // the picture sits inside the output of its call.
  EXPECT_EQ(
      bodyOf(openaiResponses::encodeRequest(
          conversation(R"([{"type":"reasoning","id":"r"},{"type":"message","phase":"commentary"}])"),
          options)),
      R"({"model":"m","stream":true,"store":false,"input":[{"role":"system","content":[{"type":"input_text","text":"A\n\nB"}]},)"
      R"({"role":"user","content":[{"type":"input_text","text":"Look"}]},{"type":"reasoning","id":"r"},)"
      R"({"type":"message","role":"assistant","status":"completed","content":[{"type":"output_text","text":"Yes","annotations":[]}],"phase":"commentary"},)"
      R"({"type":"function_call","call_id":"a.1","name":"read","arguments":"{\"p\":1}"},{"type":"function_call","call_id":"b","name":"read","arguments":"{}"},)"
      R"({"type":"function_call_output","call_id":"b","output":)" +
          denial +
          R"(},)"
          R"({"type":"function_call_output","call_id":"a.1","output":[{"type":"input_text","text":"pic"},{"type":"input_image","image_url":"data:image/png;base64,aW1n"}]}],)"
          R"("tools":[{"type":"function","name":"read","description":"Reads","parameters":)" +
          schema +
          R"(,"strict":false}],"tool_choice":"auto",)"
          R"("parallel_tool_calls":true,"include":["reasoning.encrypted_content"],"max_output_tokens":99,"temperature":1})");
  // Both results share one user message, and is_error appears only on the one that failed. The
  // replay names nothing but the thinking, so that comes first, followed by the text and the
  // calls.
  EXPECT_EQ(
      bodyOf(anthropicMessages::encodeRequest(
          conversation(R"([{"type":"thinking","thinking":"T","signature":"S"}])"), options)),
      R"({"model":"m","max_tokens":99,"stream":true,"system":"A\n\nB","messages":[{"role":"user","content":[{"type":"text","text":"Look"}]},)"
      R"({"role":"assistant","content":[{"type":"thinking","thinking":"T","signature":"S"},{"type":"text","text":"Yes"},)"
      R"({"type":"tool_use","id":"a.1","name":"read","input":{"p":1}},{"type":"tool_use","id":"b","name":"read","input":{}}]},)"
      R"({"role":"user","content":[{"type":"tool_result","tool_use_id":"b","content":)" +
          denial +
          R"(,"is_error":true},)"
          R"({"type":"tool_result","tool_use_id":"a.1","content":[{"type":"text","text":"pic"},)"
          R"({"type":"image","source":{"type":"base64","media_type":"image/png","data":"aW1n"}}]}]}],)"
          R"("tools":[{"name":"read","description":"Reads","input_schema":)" +
          schema + R"(}],"tool_choice":{"type":"auto"},"temperature":1})");

  // The same conversation with the settings that the gateway understands. The replay is empty
  // because it would be tied to the model "m", which the next line replaces.
  ModelCallRequest request = conversation("");
  request.model = {{}, "anthropic/claude-opus-5"};
  request.options.promptCaching = request.options.upstreamOnly = request.options.compactContext = true;
  // Together with upstreamOnly above, this list becomes "only":["bedrock"] in the gateway's own
  // provider options.
  request.options.upstreamProviders = {"bedrock"};
  request.options.effort = ReasoningEffort{"high"};
  // The denial becomes an output of the type "execution-denied" with the tool's text as its
  // reason, instead of an ordinary result. The picture leaves the tool message, as in Chat
  // Completions, but here the user message follows directly, without an inserted answer.
  EXPECT_EQ(
      bodyOf(gateway::encodeRequest(request)),
      R"({"prompt":[{"role":"system","content":"A","providerOptions":{"anthropic":{"cacheControl":{"type":"ephemeral"}}}},)"
      R"({"role":"system","content":""},{"role":"system","content":"B"},{"role":"user","content":[{"type":"text","text":"Look"}]},)"
      R"({"role":"assistant","content":[{"type":"text","text":"Yes"},{"type":"tool-call","toolCallId":")" +
          id +
          R"(","toolName":"read","input":{"p":1}},)"
          R"({"type":"tool-call","toolCallId":"b","toolName":"read","input":{}}]},{"role":"tool","content":[)"
          R"({"type":"tool-result","toolCallId":"b","toolName":"read","output":{"type":"execution-denied","reason":)" +
          denial +
          R"(}},)"
          R"({"type":"tool-result","toolCallId":")" +
          id +
          R"(","toolName":"read","output":{"type":"content","value":[{"type":"text","text":"pic"}]}}]},)"
          R"({"role":"user","content":[{"type":"text","text":"Attached image(s) from the tool result."},)"
          R"({"type":"file","mediaType":"image/png","data":{"type":"data","data":"aW1n"}}]}],)"
          R"("tools":[{"type":"function","name":"read","description":"Reads","inputSchema":)" +
          schema +
          R"(}],"toolChoice":{"type":"auto"},)"
          R"("maxOutputTokens":99,"reasoning":"high","providerOptions":{"gateway":{"caching":"auto","only":["bedrock"]},"anthropic":{"compaction":{"type":"summarize"}}}})");
}

TEST(Requests, OfSubscriptionsHaveTheirOwnEnvelope) {
  // There are no instructions yet, so both encoders put in a default sentence: Codex as a
  // developer message at the head of the input, Grok as the separate member "instructions".
  ModelCallRequest request = asking("hi");
  EXPECT_EQ(
      bodyOf(codex::encodeRequest(request)),
      R"({"model":"m","store":false,"stream":true,"input":[{"role":"developer","content":[{"type":"input_text","text":"You are a helpful assistant."}]},)"
      R"({"role":"user","content":[{"type":"input_text","text":"hi"}]}],"tool_choice":"auto","parallel_tool_calls":true,)"
      R"("include":["reasoning.encrypted_content"],"text":{"verbosity":"low"}})");
  EXPECT_EQ(bodyOf(grok::encodeRequest(request)),
            R"({"model":"m","store":false,"stream":true,"instructions":"You are a helpful assistant.",)"
            R"("input":[{"role":"user","content":[{"type":"input_text","text":"hi"}]}],)"
            R"("include":["reasoning.encrypted_content"],"text":{"verbosity":"low"}})");
  request.instructions = {{.role = Role::system, .text = "A"}};
  request.tools = {{.name = "read"}};
  // The two differ here: Codex is sent "low" for this effort, Grok gets "minimal" unchanged.
  request.options.effort = ReasoningEffort{"minimal"};
  // Both write this as the service tier "priority". The encoders for custom connections refuse the
  // same setting with UnsupportedProviderOption.
  request.options.fast = true;
  // Only the body for Grok carries the limit; the expected end of the one for Codex has no member
  // for it.
  request.options.maxOutputTokens = 99;
  request.options.responseFormat = ResponseFormat{"f", "", json::Object{}};
  // What both bodies have in common, in the order in which it is written. The end of the body is
  // compared as text, so swapping two members fails the test even though the JSON would mean the
  // same.
  const std::string tools =
      R"("tools":[{"type":"function","name":"read","parameters":{"type":"object","properties":{}},"strict":false}],)"
      R"("tool_choice":"auto","parallel_tool_calls":true,"include":["reasoning.encrypted_content"],)";
  const std::string format =
      R"("text":{"verbosity":"low","format":{"type":"json_schema","name":"f","description":"","schema":{},"strict":true}},)";
  EXPECT_TRUE(bodyOf(codex::encodeRequest(request))
                  .ends_with("]," + tools + R"("service_tier":"priority",)" + format +
                             R"("reasoning":{"effort":"low","summary":"auto"}})"));
  EXPECT_TRUE(bodyOf(grok::encodeRequest(request))
                  .ends_with("]," + tools + format +
                             R"("reasoning":{"effort":"minimal","summary":"auto"},"service_tier":"priority",)"
                             R"("max_output_tokens":99})"));
  // The space makes the model's name invalid. Each encoder reports that with an error of its own,
  // not with the InvalidModel of the custom connections.
  request.model.model = "a b";
  EXPECT_EQ(bodyOf(codex::encodeRequest(request)), "InvalidOpenAICodexModel");
  EXPECT_EQ(bodyOf(grok::encodeRequest(request)), "InvalidXaiGrokModel");
}

TEST(Requests, ToGoogleCarryAWholeConversation) {
  ModelCallRequest request = asking("hi");
  EXPECT_EQ(
      bodyOf(gemini::encodeRequest(request)),
      R"({"model":"m","store":false,"stream":true,"input":[{"type":"user_input","content":[{"type":"text","text":"hi"}]}],)"
      R"("generation_config":{"thinking_summaries":"auto"}})");
  // The replay is empty, so there is no signed thought to give back. The expected body has one
  // thought with a fixed signature in front of the first call, and none in front of the second.
  request = conversation("");
  request.model.model = "gemini-4-carbon";
  request.options.effort = ReasoningEffort{"high"};
  const std::string id = "tarv_" + digest::sha256Hex("a.1").substr(0, 40) + "_0";
  EXPECT_EQ(
      bodyOf(gemini::encodeRequest(request)),
      R"({"model":"gemini-4-carbon","store":false,"stream":true,"system_instruction":"A\n\nB","input":[)"
      R"({"type":"user_input","content":[{"type":"text","text":"Look"}]},)"
      R"({"type":"model_output","content":[{"type":"text","text":"Yes"}]},)"
      R"({"type":"thought","signature":"skip_thought_signature_validator"},)"
      R"({"type":"function_call","id":")" +
          id +
          R"(","name":"read","arguments":{"p":1}},{"type":"function_call","id":"b","name":"read","arguments":{}},)"
          R"({"type":"function_result","call_id":"b","name":"read","result":{"content":"{\"error\":{\"type\":\"tool_permission_denied\",\"reason\":\"user_denied\"}}"},"is_error":true},)"
          R"({"type":"function_result","call_id":")" +
          id +
          R"(","name":"read","result":{"content":"pic"},"is_error":false},)"
          R"({"type":"user_input","content":[{"type":"text","text":"Images that the tool \"read\" returned:"},)"
          R"({"type":"image","mime_type":"image/png","data":"aW1n"}]}],)"
          R"("tools":[{"type":"function","name":"read","description":"Reads","parameters":{"type":"object","properties":{}}}],)"
          R"("generation_config":{"thinking_level":"high","thinking_summaries":"auto","tool_choice":"auto"}})");
  // A level that cannot be expressed is refused, not lowered to "high" behind the caller's back.
  request.options.effort = ReasoningEffort{"xhigh"};
  EXPECT_EQ(bodyOf(gemini::encodeRequest(request)), "UnsupportedGoogleThinkingLevel");
}

// Reasoning goes back to the model that gave it, and to no other.
TEST(Requests, KeepReasoningFromOthers) {
  // Three origins of the same reasoning: this very model, another model on the same connection,
  // and the same model name on a connection that differs only in its digest. Only the first may
  // see it again, so comparing names alone would not be enough.
  for (const auto& [from, shown] : {std::pair{ModelRef{here(), "m"}, true},
                                    {ModelRef{here(), "other"}, false},
                                    {ModelRef{{.kind = ProviderKind::custom, .name = "c"}, "m"}, false}}) {
    ModelCallRequest request = asking("Q");
    answer(request, {}, R"([{"type":"thinking","thinking":"SEALED","signature":"S"}])", "A");
    // Messages are changed by copying one, editing the copy and putting it back with replace().
    // Here answer() has tied the replay to the asked model, and the copy gives it the origin under
    // test.
    ModelMessage last = request.messages.back();
    last.replay = ProviderReplay{from, last.replay->parts};
    request.messages.replace(request.messages.size() - 1, last);
    EXPECT_EQ(bodyOf(anthropicMessages::encodeRequest(request, {})).contains("SEALED"), shown);
    // The fallback text stands in for reasoning that is held back. It must appear exactly when the
    // sealed reasoning does not, or the model would read its thoughts twice.
    last.fallbackText = "PLAIN";
    request.messages.replace(request.messages.size() - 1, last);
    EXPECT_EQ(bodyOf(anthropicMessages::encodeRequest(request, {})).contains("PLAIN"), !shown);
  }
}

// Templates of many models refuse two messages of one role in a row, or a user behind a tool's result.
TEST(Requests, AlternateForEveryTemplate) {
  // Neighbours of one role are joined with an empty line between them: "One" and "Two" become one
  // user message, "Half" and "Whole" one assistant message that keeps the replay and the call of
  // the second.
  ModelCallRequest request = asking("One");
  request.messages.push_back({.role = Role::user, .text = "Two"});
  answer(request, {}, "", "Half");
  // The id has a dot and a colon but goes out unchanged, because the replay lists it as one that
  // the provider gave. The name is cleaned nevertheless: the dot and the space become underscores
  // and everything from "<|" on is dropped, which leaves functions_read_file. The extras go by
  // position, the first to the first call.
  answer(request, {{.id = "functions.read:0", .name = "functions.read file<|x", .arguments = "{}"}},
         R"({"reasoning":"R","_tool_call_ids":["functions.read:0"],"_tool_call_extras":[{"google":1}]})",
         "Whole");
  request.messages.push_back({.role = Role::tool, .text = "R", .callId = "functions.read:0"});
  request.messages.push_back({.role = Role::user, .text = "Three"});
  const std::string known =
      R"({"role":"user","content":"One\n\nTwo"},{"role":"assistant","content":"Half\n\nWhole","reasoning":"R")";
  const std::string rest =
      R"(,"tool_calls":[{"id":"functions.read:0","type":"function","function":{"name":"functions_read_file",)"
      R"("arguments":"{}"},"extra_content":{"google":1}}]},{"role":"tool","content":"R",)"
      R"("tool_call_id":"functions.read:0"},{"role":"assistant","content":"Noted.")";
  const std::string last = R"(},{"role":"user","content":"Three"}]})";
  EXPECT_TRUE(bodyOf(openaiChat::encodeRequest(request, {})).ends_with(known + rest + last))
      << bodyOf(openaiChat::encodeRequest(request, {}));
  // As some models want it while they think.
  request.options.reasoningInEveryAnswer = true;
  // The empty member goes into both answers, the one that already has its "reasoning" and the
  // inserted "Noted." as well. That is why it stands twice in the expected body.
  const std::string empty = R"(,"reasoning_content":"")";
  EXPECT_TRUE(bodyOf(openaiChat::encodeRequest(request, {})).ends_with(known + empty + rest + empty + last));
}

TEST(Requests, GiveThinkingBackWhereItStood) {
  ModelCallRequest request = asking("Q");
  // The replay tells where each block stood: text, first call, thinking, second call. Lengths of
  // text count bytes, not characters: "Hé" has two characters but three bytes in UTF-8, so a
  // length of 2 would cut the é in half.
  answer(
      request,
      {{.id = "a", .name = "read", .arguments = "{}"}, {.id = "b", .name = "read", .arguments = "{}"}},
      R"([{"type":"text","length":3},{"type":"tool_use","id":"a"},{"type":"thinking","thinking":"T","signature":"S"},{"type":"tool_use","id":"b"}])",
      "Hé");
  // Each call needs a result, or the request would be refused with InvalidToolHistory before the
  // order could be looked at.
  result(request, "a", "", false, false);
  result(request, "b", "", false, false);
  const std::string body = bodyOf(anthropicMessages::encodeRequest(request, {}));
  EXPECT_TRUE(body.contains(
      R"([{"type":"text","text":"Hé"},{"type":"tool_use","id":"a","name":"read","input":{}},)"
      R"({"type":"thinking","thinking":"T","signature":"S"},{"type":"tool_use","id":"b","name":"read","input":{}}])"))
      << body;
}

// Or every step of a long run pays for the whole conversation.
TEST(Requests, TellTheMessagesApiWhatToCache) {
  ModelCallRequest request = asking("Q");
  request.options.promptCaching = true;
  // This instruction has no breakpoint of its own, and the system text is marked all the same. To
  // hold the mark, "system" becomes a list of blocks where it otherwise is a plain string.
  request.instructions = {{.role = Role::system, .text = "A"}};
  ModelMessage question = request.messages[0];
  question.cacheBreakpoint = true;
  request.messages.replace(0, question);
  // Ends with the brace that closes the marked block, so a match proves that the mark is the last
  // member of the very block whose text stands before it.
  const std::string mark = R"(,"cache_control":{"type":"ephemeral"}})";
  const std::string body = bodyOf(anthropicMessages::encodeRequest(request, {}));
  EXPECT_TRUE(body.contains(R"("system":[{"type":"text","text":"A")" + mark)) << body;
  EXPECT_TRUE(body.contains(R"({"type":"text","text":"Q")" + mark)) << body;
}

// A session that went through the gateway may hold searches that its provider ran.
TEST(Requests, TakeWhatAProviderRanItself) {
  ModelCallRequest request = asking("Q");
  // An ordinary call with a list for arguments is refused with InvalidToolArguments. One that the
  // provider ran is let through, and its input becomes an empty object, so an old session can
  // still go on over another connection.
  answer(request, {{.id = "a", .name = "read", .arguments = "[1]", .providerExecuted = true}}, "");
  result(request, "a", "Found", false, false);
  EXPECT_TRUE(bodyOf(anthropicMessages::encodeRequest(request, {})).contains(R"("input":{}})"));
  EXPECT_TRUE(bodyOf(openaiChat::encodeRequest(request, {})).contains("Found"));
}

TEST(Requests, SpareTheMessagesApiTextsOfBlanks) {
  ModelCallRequest request = asking("Q");
  // A text of nothing but line breaks is left out, and only the call remains of this answer.
  answer(request, {{.id = "a", .name = "read", .arguments = "{}"}}, "", "\n\n");
  result(request, "a", "", false, false);
  // With its blank text gone this answer has no content left, so the whole message disappears and
  // the body ends with the tool's result. The empty result above is kept, since its call must be
  // answered.
  answer(request, {}, "", " ");
  const std::string body = bodyOf(anthropicMessages::encodeRequest(request, {}));
  EXPECT_TRUE(body.ends_with(
      R"({"role":"assistant","content":[{"type":"tool_use","id":"a","name":"read","input":{}}]},)"
      R"({"role":"user","content":[{"type":"tool_result","tool_use_id":"a","content":""}]}]})"))
      << body;
}

TEST(Requests, OfferEachToolOnceAndOnlyThoseThatMayBeCalled) {
  ModelCallRequest request = asking("hi");
  // Of the two tools named "read" one is offered, and "search" is left out because the provider
  // runs it itself.
  request.tools = {
      {.name = "read"}, {.name = "read"}, {.name = "search", .runByProvider = true}, {.name = "vision"}};
  const auto offered = [&](bool evenIfNoneMayBeCalled = false) {
    // The selection is used without a check, as each combination tried here must succeed. Asking
    // for the vision tool alone when there is none is an error, which AreRefusedBeforeTheyAreSent
    // covers.
    const auto selection = selectTools(request, evenIfNoneMayBeCalled);
    std::string names;
    for (const ToolDeclaration* tool : *selection) names += tool->name + " ";
    return names;
  };
  EXPECT_EQ(offered(), "read vision ");
  request.options.visionTool = VisionTool::only;
  EXPECT_EQ(offered(), "vision ");
  request.options.visionTool = VisionTool::asRequested;
  request.options.toolChoice = ToolChoice::none;
  EXPECT_EQ(offered(), "");
  EXPECT_EQ(offered(true), "read vision ");  // the gateway takes them beside "none"
}

TEST(Requests, AreRefusedBeforeTheyAreSent) {
  using Change = std::function<void(ModelCallRequest&)>;
  // Adds a call together with its result, so that the history is whole and only the id or the
  // arguments can be the reason for the refusal.
  const auto call = [](std::string id, std::string name, std::string arguments) {
    // Captures by copy, because the strings are parameters of the outer lambda and would be gone
    // when the change is applied.
    return [=](ModelCallRequest& r) {
      answer(r, {{.id = id, .name = name, .arguments = arguments}}, "");
      result(r, id, "", false, false);
    };
  };
  // Each change breaks one thing in a request that is otherwise fine, and both encoders must name
  // the same error. The two long arguments go beyond different limits: one is 65 levels deep,
  // counting the object around the 64 lists, the other is flat but has over 1,048,576 bytes.
  const std::pair<Change, Error> cases[] = {
      {[](auto& r) { r.instructions.push_back({.role = Role::user}); }, Error::InvalidProviderPrompt},
      {[](auto& r) { r.messages.push_back({.role = Role::system}); }, Error::InvalidProviderPrompt},
      {[](auto& r) { r.model.model = "a\nb"; }, Error::InvalidModel},
      {[](auto& r) { r.options.fast = true; }, Error::UnsupportedProviderOption},
      {[](auto& r) { r.options.effort = ReasoningEffort{"max"}; }, Error::UnsupportedProviderOption},
      {[](auto& r) { r.options.maxOutputTokens = 0; }, Error::InvalidOutputLimit},
      {[](auto& r) { r.options.responseFormat = ResponseFormat{.schema = json::Array()}; },
       Error::UnsupportedResponseFormat},
      {[](auto& r) { r.options.toolChoice = ToolChoice::required; }, Error::RequiredToolMissing},
      {[](auto& r) { r.options.visionTool = VisionTool::only; }, Error::InvalidToolSelection},
      {[](auto& r) { r.tools = {{.name = "a b"}}; }, Error::InvalidToolName},
      {[](auto& r) { r.tools = {{.name = "a", .schema = std::make_shared<const json::Value>(3)}}; },
       Error::InvalidToolSchema},
      {[](auto& r) {
         // 200 lists inside one another. They sit in a member of a proper object, so the schema
         // passes as an object and is refused for its depth, unlike the schema 3 above.
         json::Value deep;
         for (int i = 0; i < 200; ++i) deep = json::Array{std::move(deep)};
         const json::Object schema{{"enum", std::move(deep)}};
         r.tools = {{.name = "a", .schema = std::make_shared<const json::Value>(schema)}};
       },
       Error::JsonTooDeep},
      {[](auto& r) { answer(r, {{.id = "a", .name = "x", .arguments = "{}"}}, ""); },
       Error::InvalidToolHistory},
      {[](auto& r) { result(r, "a", "", false, false); }, Error::InvalidToolHistory},
      {call("", "read", "{}"), Error::InvalidToolCallId},
      {call("a", "read", "[]"), Error::InvalidToolArguments},
      {call("a", "read", "{"), Error::InvalidToolArguments},
      {call("a", "read", "{\"a\":" + std::string(64, '[') + std::string(64, ']') + "}"), Error::JsonTooDeep},
      {call("a", "read", "{\"a\":\"" + std::string(1 << 20, 'x') + "\"}"), Error::ArgumentsTooLarge},
      {[](auto& r) { answer(r, {}, "{}", "x"); }, Error::InvalidProviderState},
  };
  int number = 0;
  for (const auto& [change, error] : cases) {
    // A fresh request for each case, or the first broken one would spoil all that follow.
    ModelCallRequest request = asking("hi");
    change(request);
    // Numbers the cases from 1 in the order of the table, so a failure that shows 12 means the
    // deeply nested schema.
    SCOPED_TRACE(++number);
    EXPECT_EQ(bodyOf(anthropicMessages::encodeRequest(request, {})), errorName(error));
    EXPECT_EQ(bodyOf(openaiChat::encodeRequest(request, {})), errorName(error));
  }
}

// After some calls, the text or the reasoning of an answer were taken out.
TEST(Requests, KeepOfAReplayWhatStillFits) {
  const ModelRef own{here(), "m"}, gateways{{}, "m"};
  const std::string thinking = R"([{"type":"thinking","thinking":"T","signature":"S"}])";
  const std::string chat = R"({"reasoning":"R","_tool_call_ids":["a"]})";
  const std::string reasoning = R"({"type":"reasoning","text":"R"})",
                    text = R"({"type":"message","phase":"commentary"})";
  const std::string part = R"({"type":"text","offset":0,"length":1})",
                    toolCall = R"({"type":"tool-call","toolCallId":"a"})";
  // Each row names a filter, the model and replay it gets, what was kept of the answer, and the
  // replay that must be left. An empty string stands for no replay at all.
  const struct {
    ReplayFilter filter;
    const ModelRef& source;
    std::string replay;
    bool keepsCall, keepsText, keepsReasoning;
    std::string left;
  } cases[] = {
      {openaiChat::filterReplay, own, chat, true, false, true, chat},
      {openaiChat::filterReplay, own, chat, false, true, true, ""},
      {openaiChat::filterReplay, own, chat, true, true, false, R"({"_tool_call_ids":["a"]})"},
      {anthropicMessages::filterReplay, own, thinking, false, false, true, thinking},
      {anthropicMessages::filterReplay, own, thinking, true, true, false, ""},
      {openaiResponses::filterReplay, own, "[" + reasoning + "," + text + "]", true, false, true,
       "[" + reasoning + "]"},
      {openaiResponses::filterReplay, own, "[" + reasoning + "," + text + "]", true, true, false,
       "[" + text + "]"},
      {gateway::filterReplay, gateways, "[" + part + "," + reasoning + "," + toolCall + "]", false, true,
       true, "[" + part + "," + reasoning + "]"},
      {gateway::filterReplay, gateways, "[" + part + "," + reasoning + "," + toolCall + "]", true, false,
       false, "[" + toolCall + "]"},
  };
  for (const auto& c : cases) {
    std::vector<ToolCall> calls;
    // The id must be the one in the replays, since the filters get the calls that remain and not
    // merely whether there are some.
    if (c.keepsCall) calls.push_back({.id = "a", .name = "read", .arguments = "{}"});
    const auto left = c.filter({c.source, c.replay}, calls, c.keepsText, c.keepsReasoning);
    ASSERT_TRUE(left) << errorName(left.error());
    EXPECT_EQ(left->value_or(""), c.left) << c.replay;
  }
}

// The gateway's providers would refuse them one by one, each in its own words.
TEST(Requests, TheGatewayIsSparedABrokenHistory) {
  const std::vector<ToolCall> calls{{.id = "a", .name = "read", .arguments = "{}"},
                                    {.id = "b", .name = "read", .arguments = "{}"}};
  // In turn: no result, one missing, one given twice, one for an unknown call, one too many, and
  // both in the other order. Only the last is whole, as order does not matter but each call needs
  // exactly one result.
  const std::vector<std::string> results[] = {{}, {"a"}, {"a", "a"}, {"a", "c"}, {"a", "b", "b"}, {"b", "a"}};
  for (const auto& ids : results) {
    ModelCallRequest request = asking("hi");
    answer(request, calls, "");
    for (const std::string& id : ids) result(request, id, "", false, false);
    const bool whole = ids == std::vector<std::string>{"b", "a"};
    EXPECT_EQ(gateway::encodeRequest(request).has_value(), whole) << ids.size();
  }
}

TEST(ConfiguredModel, HeadersAreSentOnceAndOnlyWhole) {
  ConfiguredProvider provider;
  provider.headers = {{"X-Team", "TEST_TEAM"}};
  // The configured header holds the name of an environment variable, not the value itself. The
  // variable is set before the headers are built, so each call sees its own value.
  const auto sent = [&](const char* team) {
    setenv("TEST_TEAM", team, 1);
    // The helper's "x-team" differs from the configured "X-Team" only in case. Header names ignore
    // case, so it counts as the same header and the configured one wins, while "X-More" is added.
    const std::vector<net::Header> ofTheHelper{{"x-team", std::string_view("b")},
                                               {"X-More", std::string_view("c")}};
    const auto headers = buildRequestHeaders(provider, ofTheHelper);
    if (!headers) return std::string(errorName(headers.error()));
    std::string text;
    for (const net::Header& header : *headers)
      text += header.name + ":" + std::string(header.value.view()) + " ";
    return text;
  };
  EXPECT_EQ(sent("a"), "X-Team:a X-More:c ");
  EXPECT_EQ(sent(""), "MissingConfiguredProviderHeader");
  // A line break in a value would start another header on the wire. The whole set is refused, not
  // just cut off at the break.
  EXPECT_EQ(sent("a\r\nX-Admin: 1"), "InvalidConfiguredProviderHeader");
}

TEST(ConfiguredModel, JoinsItsDescriptionWithTheDefaults) {
  ConfiguredProvider provider;
  // The model's own description is laid over these defaults member by member. The limit of 8192
  // survives because the model names none, whereas its explicit false for tool use replaces the
  // true here.
  provider.modelDefaults =
      ModelSpec{.request = {{{"a", "1"}, {"b", "2"}}}, .maxOutputTokens = 8192, .supportsToolUse = true};
  provider.modelMetadata = {{.id = "m",
                             .reasoningEfforts = {{"low", {{"b", "3"}}}},
                             .contextWindow = 200000,
                             .supportsToolUse = false}};
  const auto spec = lookupModelSpec(provider, "m");
  EXPECT_EQ(spec->maxOutputTokens, 8192u);
  EXPECT_EQ(spec->contextWindow, 200000u);
  EXPECT_EQ(spec->supportsToolUse, false);
  // Names of models are compared with their case. "M" finds no description but still gets the
  // defaults, which have no context window.
  EXPECT_EQ(lookupModelSpec(provider, "M")->contextWindow, std::nullopt);

  ModelCallRequest request = asking("hi");
  // The chosen effort brings request fields of its own, laid over the defaults: a stays 1, and b
  // goes from 2 to 3. They follow directly after the messages, so the limit of 8192 from the
  // description is not sent by itself.
  request.options.effort = ReasoningEffort{"low"};
  EXPECT_TRUE(bodyOf(openaiChat::encodeRequest(request, wireOptions(provider, request)))
                  .ends_with(R"(],"a":1,"b":3})"));
}

}  // namespace
}  // namespace tarv::providers
