// tarv ask, as users and scripts run it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AnyOf;
using testing::HasSubstr;
using testing::StartsWith;

// Only the start of the message: the test that uses it matches it as a prefix, so whatever advice
// follows may change freely.
constexpr std::string_view noPermission =
    "tarv ask: this action needs your approval, and tarv ask can't ask you\n";

// Parses output that holds one JSON value per line. Each round takes the text up to a newline and
// then drops it together with that newline, so the last line must end in one too. "{}\n[]\n" gives
// two values, and empty output gives none.
std::vector<json::Value> lines(std::string_view output) {
  std::vector<json::Value> values;
  while (!output.empty()) {
    const std::size_t end = output.find('\n');
    values.push_back(parsed(std::string(output.substr(0, end))));
    output.remove_prefix(end + 1);
  }
  return values;
}

// The same run has to look the same to the user over each of the four wire formats. Model and
// profile are made anew in each round, so that request 0 is always the one just sent.
TEST(Ask, AnswersOnStandardOutput) {
  for (Wire wire : {Wire::responses, Wire::messages, Wire::chatCompletions, Wire::gateway}) {
    ScriptedModel model({say("Hello, Ada.")});
    Tarv tarv;
    tarv.useModel(model, wire);
    const Ended ended = tarv.run({"ask", "say hello", "to Ada"});
    EXPECT_EQ(ended.status, 0);
    EXPECT_EQ(ended.output, "Hello, Ada.\n");
    EXPECT_EQ(ended.errors, "");
    // The two arguments after the command reach the model as one prompt, joined by a single space.
    EXPECT_THAT(model.request(0).body, HasSubstr("say hello to Ada"));
  }
}

// Each scripted answer serves one request: three tool calls and the closing words make four
// requests. The result of a call travels in the request after it, so request 1 holds what was read
// and request 3 holds what the command printed.
TEST(Ask, ReadsEditsRunsAndAnswers) {
  ScriptedModel model({
      say("I look.").call("read_file", R"({"path":"greet.sh"})"),
      call("edit_file", R"({"path":"greet.sh","old_string":"Helo","new_string":"Hello"})"),
      call("shell", R"({"action":"run","command":"sh greet.sh"})"),
      say("It is mended."),
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("greet.sh", "echo Helo\n");
  const Ended ended = tarv.run({"ask", "--full-access", "mend greet.sh"});
  EXPECT_EQ(ended.status, 0);
  // Standard output has the model's words alone, with a blank line between what it said before the
  // tools and after them. A script can then pipe the answer without filtering out progress.
  EXPECT_EQ(ended.output, "I look.\n\nIt is mended.\n");
  // Progress goes to standard error, and the last line, "Hello", is the output of the command
  // itself. It also proves that the edit was made before the command ran.
  EXPECT_EQ(ended.errors,
            "Full access enabled: tarv permission checks disabled\n"
            "Reading greet.sh\nEditing greet.sh +1 / -1\nRunning sh greet.sh\nHello\n");
  EXPECT_EQ(tarv.workspace.read("greet.sh"), "echo Hello\n");
  // This must stop the test when it fails, because the lines below index into the requests.
  ASSERT_EQ(model.requests().size(), 4u);
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("echo Helo"));
  EXPECT_THAT(model.request(3).toolResult(), HasSubstr("Hello"));
}

// A command that fails is no failure of the run: the model hears of exit code 3, answers, and the
// process still exits with 0. The failure is found in the entry for the call, under status and
// error.
TEST(Ask, ScriptsReadOneObject) {
  ScriptedModel model(
      {call("shell", R"({"action":"run","command":"echo a; exit 3"})"), say("It failed.").usage(100, 7, 60)});
  Tarv tarv;
  tarv.useModel(model);
  const Ended ended = tarv.run({"ask", "--full-access", "--json", "try it"});
  EXPECT_EQ(ended.status, 0);
  const json::Value result = parsed(ended.output);
  EXPECT_EQ(text(result, "final_output"), "It failed.");
  EXPECT_EQ(text(result, "resolved_provider"), "scripted");
  // The counts are summed over both requests. The second answer brings 100 and 7, so the first
  // accounts for the other 10 and 5, giving 110 and 12.
  EXPECT_EQ(json::toText(*result.find("usage")),
            R"({"input_tokens":110,"output_tokens":12,"cache_read_tokens":60})");
  const json::Value& shell = result.find("tool_calls")->array()->at(0);
  EXPECT_EQ(text(shell, "status"), "error");
  EXPECT_EQ(text(shell, "action"), "run");
  // The arguments come back as the model sent them, with the same keys in the same order.
  EXPECT_EQ(json::toText(*shell.find("arguments")), R"({"action":"run","command":"echo a; exit 3"})");
  EXPECT_EQ(json::toText(*shell.find("error")), R"({"category":"command_failed","code":"nonzero_exit"})");
}

// The flag for events is given twice, with --json between, and still yields one object per line
// and nothing on standard error.
TEST(Ask, ScriptsFollowTheRunLineByLine) {
  ScriptedModel model(
      {call("read_file", R"({"path":"a.txt"})").call("read_file", R"({"path":"none"})"), say("Read.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("a.txt", "A");
  const Ended ended = tarv.run({"ask", "--stream-events", "--json", "--stream-events", "read it"});
  EXPECT_EQ(ended.errors, "");
  // Flattens the events into one string of types, with the target after a start and the status
  // after an end. One comparison then checks both their order and that there are no others.
  std::string order;
  for (const json::Value& line : lines(ended.output)) {
    order += text(line, "type") + " ";
    if (text(line, "type") == "tool_start") order += text(line, "target") + " ";
    if (text(line, "type") == "tool_end") order += text(line, "status") + " ";
  }
  // They run together, and either may end first.
  const std::string started = "turn_start tool_start a.txt tool_start none ";
  EXPECT_THAT(order, AnyOf(started + "tool_end completed tool_end failed result ",
                           started + "tool_end failed tool_end completed result "));
}

TEST(Ask, AnActionThatNeedsAPersonEndsTheRun) {
  // Runs the prompt with the given flags, checks that the write was stopped, and then resumes the
  // same session with full access. It returns the first run's result, so that the callers can
  // check how each output form reports it.
  const auto run = [](std::vector<std::string> flags) {
    ScriptedModel model(
        {say("I write.").call("write_file", R"({"path":"a.txt","content":"x"})"), say("Done.")});
    Tarv tarv;
    tarv.useModel(model);
    flags.insert(flags.begin(), "ask");
    flags.push_back("write it");
    const Ended ended = tarv.run(flags);
    EXPECT_EQ(ended.status, 1);
    // The helper reads a file that doesn't exist as "(none)", so this shows that nothing was
    // written.
    EXPECT_EQ(tarv.workspace.read("a.txt"), "(none)");
    // The run ends without telling the model, which leaves the second scripted answer, "Done.",
    // for the resumed run below.
    EXPECT_EQ(model.requests().size(), 1u);
    EXPECT_EQ(tarv.run({"ask", "--resume", "last", "--full-access", "go on"}).output, "Done.\n");
    // Request 1 belongs to the resumed run. The stopped call has been kept in the session with a
    // result that says why it didn't happen, so the model can take it up from there.
    EXPECT_THAT(model.request(1).toolResult(), HasSubstr("needs the user's approval"));
    return ended;
  };
  EXPECT_THAT(run({"--ask"}).errors, StartsWith(noPermission));
  const json::Value result = parsed(run({"--ask", "--json"}).output);
  EXPECT_EQ(text(result, "error"), "NonInteractivePermissionRequired");
  // What the model had said before the stop isn't lost: it is given as output, beside the error
  // and the mark that it is partial.
  EXPECT_EQ(text(result, "output"), "I write.");
  EXPECT_TRUE(result.find("partial"));
}

// The finish reason "length" means that the model ran out of room, so it is asked to go on. The
// pieces are joined with nothing between them: "One, t" and "wo." give "One, two.", with one
// newline at the end.
TEST(Ask, ACutAnswerGoesOnWhereItStopped) {
  ScriptedModel model({say("One, t").finish("length"), say("wo.")});
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_EQ(tarv.run({"ask", "count to two for me"}).output, "One, two.\n");
}

TEST(Ask, WorkThatIsNotDoneIsNoSuccess) {
  ScriptedModel model({});
  // Every request gets another tool call, so the model never finishes by itself and only the limit
  // of two steps ends the run.
  model.otherwise(call("read_file", R"({"path":"a.txt"})"));
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("a.txt", "a");
  tarv.set("max_agent_steps", 2);
  const Ended ended = tarv.run({"ask", "hm"});
  EXPECT_EQ(ended.status, 1);
  EXPECT_THAT(ended.errors, HasSubstr("Agent step limit reached"));
  const Ended json = tarv.run({"ask", "--json", "hm"});
  EXPECT_EQ(json.status, 1);
  EXPECT_EQ(text(parsed(json.output), "error"), "Incomplete");
}

// No model is set up here, so each run stops for want of a sign-in or a model. The advice differs
// by provider, and with --json the same failure has a code that scripts can compare.
TEST(Ask, WithoutASignInItSaysWhatToDo) {
  Tarv tarv;
  const Ended ended = tarv.run({"ask", "hello"});
  EXPECT_EQ(ended.status, 1);
  EXPECT_THAT(ended.errors, StartsWith("tarv ask: tarv needs access to Quorvel AI Gateway. Run tarv login"));
  EXPECT_THAT(tarv.run({"ask", "--provider", "codex", "hello"}).errors,
              StartsWith("tarv ask: no Codex model is selected; run `tarv provider codex` to choose one"));
  EXPECT_THAT(tarv.run({"ask", "--provider", "google", "hello"}).errors,
              StartsWith("tarv ask: Gemini API key is unavailable. Set GEMINI_API_KEY"));
  EXPECT_EQ(text(parsed(tarv.run({"ask", "--json", "hello"}).output), "error"), "StartupCredentialMissing");

  // /bin/false exits with a failure, so the command that should supply the credential supplies
  // none. That is reported as a refresh that failed, apart from a credential that was never
  // configured.
  const json::Object signIn{{"type", "command"}, {"command", json::Array{"/bin/false"}}};
  tarv.set("providers", json::Object{{"mine", json::Object{{"protocol", "openai-responses"},
                                                           {"base_url", "http://127.0.0.1:9"},
                                                           {"auth", signIn}}}});
  EXPECT_THAT(
      tarv.run({"ask", "--json", "--provider", "mine", "--model", "m", "hello"}).output,
      HasSubstr(R"("auth_failure":{"source":"configured provider","reason":"credential_refresh_failed"})"));
}

TEST(Ask, AFolderThatIsGoneIsNamed) {
  const Tarv tarv;
  EXPECT_EQ(tarv.run({"--add-dir", "/none", "ask", "hi"}).errors,
            "tarv ask: --add-dir /none: path not found\n");
  // The folder has to vanish after the process has entered it, so one shell does it all: it enters
  // the workspace ($0), removes it and starts the program ($2) there. HOME is set to the test's
  // home ($1), and standard error is joined to the output that is compared.
  EXPECT_EQ(shell({"cd \"$0\" && rmdir \"$0\" && HOME=$1 \"$2\" ask hi 2>&1", tarv.workspace.path(),
                   tarv.home.path(), Tarv::program()}),
            "tarv ask: the folder that you are in no longer exists; change to another one\n");
}

TEST(Ask, AProviderThatStaysAwayEndsTheRun) {
  Tarv tarv;
  {
    // The model lives only in this block. Its address stays in the settings after it is gone, so
    // the run below calls a port where nobody answers.
    const ScriptedModel gone({});
    tarv.useModel(gone);
  }
  // Keeps the retrying to 1500 ms, so that the test sees the run give up without a long wait.
  tarv.environment["TARV_TEST_RECOVERY_RETRY_BUDGET_MS"] = "1500";
  const Ended ended = tarv.run({"ask", "hello"});
  EXPECT_EQ(ended.status, 1);
  EXPECT_THAT(ended.errors, StartsWith("[notice] scripted is not answering at http://127.0.0.1:"));
  // The notice comes first, while there is still hope, and the error follows on a line of its own,
  // hence the newline before it.
  EXPECT_THAT(ended.errors, HasSubstr("\ntarv ask: scripted is not answering at"));
}

// Interrupts two kinds of waiting: in the first round the model is silent, in the second a command
// sleeps for 60 seconds. The third answer is for the run that resumes the session after both.
TEST(Ask, CtrlCEndsItAtOnceAndTheSessionGoesOn) {
  ScriptedModel model({silence(), call("shell", R"({"action":"run","command":"sleep 60"})"), say("Again.")});
  Tarv tarv;
  tarv.useModel(model);
  for (std::size_t calls = 1; calls <= 2; ++calls) {
    // The first round starts a session and the second resumes it, so both interruptions land in
    // the same conversation.
    const process::Child run =
        tarv.start({"ask", "--full-access", calls == 1 ? "--quiet" : "--resume=last", "first"});
    // Waits for this round's request to arrive, since a signal sent earlier would only test the
    // start of the program.
    ASSERT_TRUE(within(10'000, [&] { return model.requests().size() == calls; }));
    // In the second round the answer must still be received and its command started before the
    // signal comes.
    clock::sleepMs(200);
    shell({"kill -INT $0", std::to_string(run.pid())});
    // Two seconds is far less than the command's 60, so the run can't pass by waiting for it to
    // end.
    const auto end = run.waitFor(2000);
    ASSERT_TRUE(end);
    // By the shell's convention this is 128 plus 2, the number of SIGINT.
    EXPECT_EQ(end->code(), 130);
  }
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "second"}).output, "Again.\n");
  // The prompt of the interrupted runs was saved, so the model still sees it in the third request.
  EXPECT_THAT(model.request(2).body, HasSubstr("first"));
}

TEST(Ask, AReaderThatHasGoneEndsTheRun) {
  ScriptedModel model({say("One.").call("read_file", R"({"path":"a"})").pause(std::chrono::milliseconds(300)),
                       say("Two."), say("Three.")});
  Tarv tarv;
  tarv.useModel(model);
  process::Child run = tarv.start({"ask", "--ask", "hi"});
  // Closes the reading end of the pipe, as head does when it has enough. The next write to it then
  // fails.
  run.output().close();
  // This is 128 plus 13, the number of SIGPIPE, which is how a shell reports a program that lost
  // its reader.
  EXPECT_EQ(run.wait().code(), 141);
  EXPECT_EQ(model.requests().size(), 1u) << "nobody pays for what nobody reads";
}

TEST(Ask, ProvidersThatFailAreToldOfAndTriedAgain) {
  // What the provider answers, in order, and what the run must show for it. Faults that may pass
  // (429, 500, a lost connection, silence) get a notice and a second try that succeeds. Those that
  // would only repeat themselves end the run with status 1 after one answer, even an error that
  // came with HTTP 200.
  struct Case {
    std::vector<ModelAnswer> answers;
    int status;
    std::string output, errors;
  };
  const Case cases[] = {
      {{failure(429, "{}").header("Retry-After", "0"), say("Late.")},
       0,
       "Late.\n",
       "[notice] Rate limited · retrying"},
      {{failure(500, "{}"), say("Late.")}, 0, "Late.\n", "[notice] Gateway error · retrying"},
      {{failure(401, R"({"error":{"message":"bad key"}})")},
       1,
       "",
       "tarv ask: API access denied · HTTP 401 · bad key. tarv sends it no key: set the connection's auth in "
       "~/.tarv/settings.json.\n"},
      {{failure(404, R"({"error":{"message":"No such model."}})")},
       1,
       "",
       "tarv ask: API request failed · HTTP 404 · No such model.\n"
       "└ Check the model's name and the address of the connection.\n"},
      {{failure(200, R"({"error":"no such endpoint"})")},
       1,
       "",
       "tarv ask: API request failed · HTTP 200 · no such endpoint\n"
       "└ Check the model's name and the address of the connection.\n"},
      {{failure(413, R"({"error":{"message":"too much"}})")},
       1,
       "",
       "tarv ask: API request failed · HTTP 413 · too much\n"},
      {{say("Half").cut(), say("Whole.")}, 0, "Whole.\n", "[notice] Connection lost · retrying"},
      {{silence(), say("Late.")}, 0, "Late.\n", "[notice] "},
  };
  for (const Case& c : cases) {
    ScriptedModel model({});
    for (const ModelAnswer& answer : c.answers) model.add(answer);
    Tarv tarv;
    // One second without a first response counts as silence. Without this limit the last case
    // would wait for the usual one.
    tarv.useModel(model, Wire::responses, {{"timeouts", json::Object{{"first_response_ms", 1000}}}});
    const Ended ended = tarv.run({"ask", "hello there, what is new?"});
    EXPECT_EQ(ended.status, c.status);
    EXPECT_THAT(ended.output, HasSubstr(c.output));
    EXPECT_THAT(ended.errors, HasSubstr(c.errors));
  }
}

TEST(Ask, ThePromptComesFromStandardInput) {
  ScriptedModel model({say("Yes.")});
  Tarv tarv;
  tarv.useModel(model);
  // With no prompt among the arguments, standard input is read, and the white space around it is
  // dropped. The quotes in the next check prove that: they stand directly against the words.
  EXPECT_EQ(tarv.run({"ask"}, " \n explain this \n").output, "Yes.\n");
  EXPECT_THAT(model.request(0).body, HasSubstr("\"explain this\""));
}

TEST(Ask, ImagesGoWithThePrompt) {
  // Nobody has said whether this model takes images: it is asked.
  ScriptedModel model({say("A dot."), say("Wide.")});
  Tarv tarv;
  tarv.useModel(model, Wire::responses, {{"model_defaults", json::Object{{"context_window", 200000}}}});
  // The length is given because the bytes contain zeros: made from the literal alone, the string
  // would end at the first of them.
  tarv.workspace.write("dot.gif", std::string("GIF89a\1\0\1\0\0\0\0;", 14));
  // Spaces and quotes around the path are taken off, as they may come along when a path is pasted.
  EXPECT_EQ(tarv.run({"ask", "--image", " 'dot.gif' ", "what is it?"}).output, "A dot.\n");
  // "R0lGODlh" is base64 for the six bytes "GIF89a", so the picture was sent in its own format.
  EXPECT_THAT(model.request(0).body, HasSubstr("data:image/gif;base64,R0lGODlh"));

  // 9000 pixels wide: the model gets a smaller copy.
  const std::string dot("\xff\xff\xff\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 22);
  // GIF stores the width with its low byte first: 0x28 0x23 is 0x2328, which is 9000. The height
  // is 1.
  tarv.workspace.write("wide.gif", std::string("GIF89a\x28\x23\1\0\x80\0\0", 13) + dot);
  EXPECT_EQ(tarv.run({"ask", "--image", "wide.gif", "what is it?"}).output, "Wide.\n");
  // "/9j/" is base64 for the bytes FF D8 FF, with which a JPEG begins, so the smaller copy was
  // encoded anew.
  EXPECT_THAT(model.request(1).body, HasSubstr("data:image/jpeg;base64,/9j/"));

  const Ended missing = tarv.run({"ask", "--stream-events", "--image", "none.png", "what is it?"});
  EXPECT_EQ(missing.status, 1);
  EXPECT_EQ(missing.errors, "tarv ask: failed to attach image \"none.png\": image file not found\n");
  EXPECT_EQ(text(parsed(missing.output), "error"), "FileNotFound: none.png");
  // The byte FF can't occur in UTF-8, so the name is shown with the replacement character and the
  // output stays valid JSON.
  EXPECT_EQ(text(parsed(tarv.run({"ask", "--json", "--image", "\xff.png", "what?"}).output), "error"),
            "FileNotFound: \ufffd.png");
  // The name ends in .png but the content is plain text, so the ending alone isn't enough to be
  // accepted.
  tarv.workspace.write("text.png", "text");
  EXPECT_THAT(tarv.run({"ask", "--image", "text.png", "what?"}).errors, HasSubstr("unsupported image type"));
}

// Three requests with two models: the main model asks for a look at image 1, the vision model gets
// the image and describes it, and the main model answers from the description.
TEST(Ask, AModelWithoutEyesHasImagesDescribed) {
  const std::string seen =
      R"({"images":[{"image_id":1,"status":"ok","summary":"A red dot","visible_text":[],"details":[]}]})";
  ScriptedModel model(
      {call("vision", R"({"image_ids":[1],"focus":"everything"})"), say(seen), say("It is red.")});
  Tarv tarv;
  tarv.useModel(model, Wire::responses,
                {{"model_defaults", json::Object{{"supports_vision", false}}}, {"vision_model", "eyes"}});
  tarv.workspace.write("dot.gif", std::string("GIF89a\1\0\1\0\0\0\0;", 14));
  EXPECT_EQ(tarv.run({"ask", "--image", "dot.gif", "what is it?"}).output, "It is red.\n");
  // The body is JSON, so a line break in the prompt appears in it as a backslash and an n, which
  // is what this looks for.
  EXPECT_THAT(model.request(0).body, HasSubstr("<available_images>\\n[Image #1]\\n</available_images>"));
  EXPECT_THAT(model.request(0).body, Not(HasSubstr("data:image/gif")));
  EXPECT_THAT(model.request(1).body, HasSubstr("data:image/gif;base64,R0lGODlh"));
  EXPECT_EQ(text(parsed(model.request(1).body), "model"), "eyes");
  EXPECT_THAT(model.request(2).body, HasSubstr("A red dot"));
}

// The search is a request of its own, between the two of the conversation. The gateway runs the
// search itself, so call and result arrive in one stream, followed by the words of the model that
// searched.
TEST(Ask, SearchesTheWebThroughTheGateway) {
  // A server-sent event ends with a blank line, hence the two newlines.
  const auto event = [](std::string_view part) { return "data: " + std::string(part) + "\n\n"; };
  ModelAnswer found;
  found
      .raw(event(
          R"({"type":"tool-call","toolCallId":"s1","toolName":"exa_search","input":"{}","providerExecuted":true})"))
      .raw(event(
          R"({"type":"tool-result","toolCallId":"s1","toolName":"exa_search","result":{"results":[{"title":"News","url":"https://news.example","highlights":["It is out."]}]}})"))
      .say("It came out.");
  ScriptedModel model({call("web_search", R"({"query":"is it out"})"), found, say("Yes.")});
  Tarv tarv;
  tarv.useModel(model, Wire::gateway);
  EXPECT_EQ(tarv.run({"ask", "is it out?"}).output, "Yes.\n");
  EXPECT_THAT(model.request(1).body, HasSubstr(R"("id":"gateway.exa_search")"));
  // The hit is passed on as a Markdown link with its highlight quoted beneath.
  EXPECT_THAT(model.request(2).body, HasSubstr("[News](https://news.example)\\n  > It is out."));
  EXPECT_THAT(model.request(2).body, HasSubstr("It came out."));
}

TEST(Ask, ALaterRunShowsTheModelWhatToolsHaveShownIt) {
  ScriptedModel model({call("read_file", R"({"path":"dot.gif"})"), say("A dot."), say("Still a dot.")});
  Tarv tarv;
  tarv.useModel(model, Wire::responses, {{"model_defaults", json::Object{{"supports_vision", true}}}});
  tarv.workspace.write("dot.gif", std::string("GIF89a\1\0\1\0\0\0\0;", 14));
  EXPECT_EQ(tarv.run({"ask", "what is in dot.gif?"}).output, "A dot.\n");
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "are you sure?"}).output, "Still a dot.\n");
  // Request 1 follows the tool call in the first run and request 2 is from the resumed one. Both
  // need the image bytes, so these must outlive the process that read the file.
  for (const std::size_t request : {1u, 2u})
    EXPECT_THAT(model.request(request).body, HasSubstr("data:image/gif;base64,R0lGODlh"));
}

TEST(Ask, MistakesAreToldInTheFormThatWasAskedFor) {
  // Arguments that follow the command, what standard input holds, and the first line of the error
  // without its prefix. Status 2 stands for a wrong call and comes with the usage text; the prompt
  // that is one byte over 8 MiB was called rightly, so it ends with 1 and no usage.
  struct Case {
    std::vector<std::string> arguments;
    std::string input;
    int status;
    std::string message;
  };
  const Case cases[] = {
      {{}, " \n", 2, "missing prompt"},
      {{""}, "", 2, "missing prompt"},
      {{"--jsn", "x"}, "", 2, "unknown flag --jsn (did you mean --json?)"},
      {{"--add-dir", "x"},
       "",
       2,
       "unknown flag --add-dir; it goes before the command: tarv --add-dir <path> ask"},
      {{"--resume-id", "x"}, "", 2, "--resume-id was removed; use --resume <id>"},
      {{"--effort", "?", "x"}, "", 2, "invalid value for --effort: ?"},
      {{"--timeout", "-5", "x"}, "", 2, "invalid value for --timeout: -5"},
      {{"--permission-mode", "no", "x"}, "", 2, "--permission-mode accepts ask, auto, or full-access"},
      {{"--resume", "/tmp", "x"}, "", 2, "/tmp is not a session folder in this profile"},
      {{"--config", "fast_mode", "x"}, "", 2, "--config needs key=value, such as --config fast_mode=on"},
      {{"--config", "fast_mode=yes", "x"}, "", 2, "invalid value for fast_mode: yes (use true or false)"},
      {{"--config", "fastmode=on", "x"}, "", 2, "unknown setting fastmode (did you mean fast_mode?)"},
      {{"--config", "model=m", "x"}, "", 2, "can't change model with --config; use /model in a session"},
      {{"--no-save", "--resume", "last", "x"}, "", 2, "--no-save cannot be used with --resume"},
      {{}, std::string((8u << 20) + 1, 'x'), 1, "prompt exceeds the local input safety limit"},
  };
  // No model is set up, so these messages also show that the mistakes are found before a missing
  // sign-in is.
  const Tarv tarv;
  for (const Case& c : cases) {
    std::vector<std::string> arguments{"ask"};
    arguments.insert(arguments.end(), c.arguments.begin(), c.arguments.end());
    const Ended ended = tarv.run(arguments, c.input);
    EXPECT_EQ(ended.status, c.status);
    EXPECT_EQ(ended.errors.substr(0, ended.errors.find('\n')), "tarv ask: " + c.message);
    EXPECT_EQ(ended.errors.find("usage: tarv ask") != std::string::npos, c.status == 2);
  }
  // The form holds even though --json comes after the mistake: the error is in the object, the
  // unknown values are null or empty, and standard error stays empty.
  const Ended ended = tarv.run({"ask", "--nonsense", "--json"});
  EXPECT_EQ(ended.errors, "");
  EXPECT_EQ(
      ended.output,
      R"({"output":"","final_output":"","exit_code":2,"model":"","resolved_provider":null,"session_id":"",)"
      R"("steps":0,"tool_calls":[],"usage":{"input_tokens":null,"output_tokens":null},)"
      R"("error":"InvalidAskArgs","notices":[]})"
      "\n");
}

}  // namespace
}  // namespace tarv::test::e2e
