// tarv session: reads, repairs and removes what tarv ask has saved.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "engine/sessions/previous/testing.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// GoogleTest builds this fixture anew for each test, so each one begins with its own saved session
// of two turns: "first" answered with "One." and "second" answered with "Two.".
class Sessions : public testing::Test {
 protected:
  // The order matters: the model is set before anything runs, and the first ask must print JSON
  // because its session_id is what the second ask resumes. Both scripted answers are meant for
  // these two runs.
  Sessions() : model_({say("One."), say("Two.")}) {
    tarv_.useModel(model_);
    id_ = text(parsed(tarv_.run({"ask", "--json", "first"}).output), "session_id");
    tarv_.run({"ask", "--resume", id_, "second"});
  }

  // Members are destroyed in reverse order, so the model declared here outlives the tarv_ that was
  // pointed at it.
  ScriptedModel model_;
  Tarv tarv_;
  std::string id_;
};

TEST_F(Sessions, AreRead) {
  // The word last alone gives a summary: the id, and a history_len that counts turns, here 2, but
  // none of the text. Naming the id, as the next check does, prints the turns themselves.
  EXPECT_THAT(
      tarv_.run({"session", "last"}).output,
      AllOf(StartsWith("[session] " + id_ + "\n"), HasSubstr("history_len: 2\n"), Not(HasSubstr("One."))));
  EXPECT_THAT(tarv_.run({"session", id_}).output,
              AllOf(HasSubstr("[turn 1]\n[user]\nfirst\n"), HasSubstr("[assistant]\nTwo.\n")));
  // Of two turns, a tail of 1 keeps the second. Turns are numbered from 1, so first_turn is 2
  // while the history array has one entry.
  const json::Value tail = parsed(tarv_.run({"session", "last", "--tail", "1", "--json"}).output);
  EXPECT_EQ(tail.find("first_turn")->integer(), 2);
  EXPECT_EQ(tail.find("history")->array()->size(), 1u);

  // The word current finds its session through this variable. With TARV_AGENT set as well, it
  // means that agent within the session, and this session has none, so the same command then
  // fails.
  tarv_.environment["TARV_SESSION_ID"] = id_;
  EXPECT_THAT(tarv_.run({"session", "current"}).output, HasSubstr("One."));
  tarv_.environment["TARV_AGENT"] = "tester";
  EXPECT_EQ(tarv_.run({"session", "current"}).errors,
            "tarv session: session " + id_ + " has no agent named tester; it has no agents\n");
}

TEST_F(Sessions, MistakesAreExplained) {
  struct Case {
    std::vector<std::string> arguments;
    int status;
    std::string errors;
  };
  // A command line that is wrong in itself ends with status 2, one that is well formed but can't
  // be carried out with 1. The fixture has saved a session, yet last is not found after --id,
  // recover or remove: there it is taken as a literal id. The path /a/b/c/d/e names five agents,
  // one more than the limit of 4.
  const Case cases[] = {
      {{"session"}, 2, "usage: tarv session "},
      {{"session", id_, "--id", id_}, 2, "usage: tarv session "},
      {{"session", id_, "--tail", "0"}, 2, "--tail takes a whole number from 1 to 1000, not 0"},
      {{"session", "fork", "last", "--tail", "3"}, 2, "usage: tarv session "},
      {{"session", "nothing"}, 1, "tarv session: record not found\n"},
      {{"session", "--id", "last"}, 1, "tarv session: record not found\n"},
      {{"session", "current"}, 1, "TARV_SESSION_ID is not set"},
      {{"session", id_ + "/a/b/c/d/e"}, 1, "goes more than 4 agents deep"},
      {{"session", id_ + "/"}, 1, "has an empty agent name"},
      {{"session", id_ + "/Reviewer"}, 1, "Reviewer is not an agent name"},
      {{"session", "resume", "abc"}, 1, "`tarv ask --resume abc \"...\"`.\n"},
      {{"session", "recover", "last"}, 1, "tarv session: record not found\n"},
      {{"session", "remove", "last"}, 1, "tarv session: record not found\n"},
      {{"sessions", "--live", "--cursor", "v1:1:a", "--limit", "5"},
       2,
       "session, so it takes no --cursor\nusage: "},
      {{"sessions", "convert", "--all"}, 2, "usage: tarv sessions "},
  };
  for (const Case& one : cases) {
    const Ended ended = tarv_.run(one.arguments);
    EXPECT_EQ(ended.status, one.status) << one.errors;
    EXPECT_THAT(ended.errors, HasSubstr(one.errors));
    // A refusal without --json leaves the output empty, so a script that reads it never mistakes
    // an explanation for a result.
    EXPECT_EQ(ended.output, "");
  }
  // With --json the refusal is itself an object in the output, with a code to test for instead of
  // words.
  const json::Value refusal = parsed(tarv_.run({"session", id_ + "/x", "--json"}).output);
  EXPECT_EQ(text(refusal, "code"), "AgentNotFound");
}

TEST_F(Sessions, ADamagedOneIsReadAndRecovered) {
  const std::string path = tarv_.home.path() + "/.tarv/sessions/v2/" + id_ + "/log.jsonl";
  // An fstream opens for reading and writing, keeps the contents and starts at position 0, so the
  // six characters replace the first six bytes and all later records stay. An ofstream would have
  // emptied the log. Closing it writes the bytes out before tarv reads them.
  std::fstream log(path);
  log << "??????";  // its first record
  log.close();
  // Damage to one record doesn't hide the others: both answers are still printed, and the warning
  // goes to the errors, apart from the text.
  const Ended shown = tarv_.run({"session", id_});
  EXPECT_THAT(shown.output, AllOf(HasSubstr("One."), HasSubstr("Two.")));
  EXPECT_THAT(shown.errors, HasSubstr("are damaged"));

  // Recovering reports the id of its result in recovered_id. Reading that one shows the same two
  // answers, now with no warning.
  const json::Value recovered = parsed(tarv_.run({"session", "recover", id_, "--json"}).output);
  EXPECT_EQ(text(recovered, "status"), "recovered");
  const Ended copy = tarv_.run({"session", text(recovered, "recovered_id")});
  EXPECT_THAT(copy.output, AllOf(HasSubstr("One."), HasSubstr("Two.")));
  EXPECT_EQ(copy.errors, "");
}

TEST_F(Sessions, UnreadableOnesAreNamed) {
  const std::string folder = tarv_.home.path() + "/.tarv/sessions/v2/broken";
  // This creates the last folder only, so it relies on the fixture's runs having made sessions/v2
  // already.
  std::filesystem::create_directory(folder);
  // The temporary stream is closed at the end of the statement, so the file is complete before the
  // next run. Its only line is no record, which leaves nothing to show.
  std::ofstream(folder + "/log.jsonl") << "x\n";
  EXPECT_THAT(
      tarv_.run({"sessions"}).output,
      EndsWith("Skipped 1 unreadable saved session; run tarv session recover <session id>: broken\n"));
  EXPECT_EQ(parsed(tarv_.run({"sessions", "--json"}).output).find("skipped_invalid")->integer(), 1);
}

TEST_F(Sessions, OnesOfThePreviousFormatAreConverted) {
  // The fixture's session is in the current format already, so there is nothing to convert and it
  // isn't counted.
  EXPECT_EQ(tarv_.run({"sessions", "convert"}).output, "converted 0, busy 0, unreadable 0\n");
  // Sessions of the previous format lie directly in sessions, not in sessions/v2, and keep their
  // state in session.json. An empty object there is valid JSON but no usable session.
  const std::string folder = tarv_.home.path() + "/.tarv/sessions/older";
  std::filesystem::create_directory(folder);
  std::ofstream(folder + "/session.json") << "{}";
  const Ended ended = tarv_.run({"sessions", "convert", "--json"});
  EXPECT_EQ(ended.status, 1);
  EXPECT_EQ(parsed(ended.output).find("unreadable")->integer(), 1);
  EXPECT_THAT(tarv_.run({"session", "older"}).errors,
              StartsWith("tarv session: session older can't be read: "));
  // Resuming has to convert the session first. Where that fails the ask ends before any prompt is
  // sent, and the message names the file at fault and the command to try.
  const Ended refused = tarv_.run({"ask", "--resume", "older", "Go on."});
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.errors, AllOf(StartsWith("tarv ask: the session can't be converted: session.json "),
                                    EndsWith("; run `tarv session recover older`\n")));

  sessions::PreviousFolder(tarv_.home.path(), "s1")
      .set("workspace_root", tarv_.workspace.path())
      .turn("Why?", "So.")
      .save();
  // A session of the previous format is listed and shown before it is converted. The same ending
  // is expected before and after the conversion, so that converting loses nothing of it.
  EXPECT_THAT(tarv_.run({"sessions"}).output, HasSubstr("Why?"));
  EXPECT_THAT(tarv_.run({"session", "s1"}).output, EndsWith("[assistant]\nSo.\n"));
  // The folder older is still there, which is why one is counted as unreadable beside the one
  // converted.
  EXPECT_THAT(tarv_.run({"sessions", "convert"}).output, StartsWith("converted 1, busy 0, unreadable 1\n"));
  EXPECT_THAT(tarv_.run({"session", "s1"}).output, EndsWith("[assistant]\nSo.\n"));
}

// The fixture saved a single session, so once it is removed the list is empty and last has nothing
// to stand for.
TEST_F(Sessions, OneIsRemoved) {
  EXPECT_EQ(tarv_.run({"session", "remove", id_}).output, "[session remove] removed " + id_ + "\n");
  EXPECT_EQ(tarv_.run({"sessions"}).output, "No saved sessions in this workspace.\n");
  EXPECT_EQ(tarv_.run({"session", "last"}).errors, "tarv session: no saved sessions for this workspace\n");
}

}  // namespace
}  // namespace tarv::test::e2e
