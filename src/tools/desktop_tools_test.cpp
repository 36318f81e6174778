/*
 * Runs the desktop's tools as the engine would, by name and JSON input through a real ToolRunner,
 * and checks the text that comes back. The fixture gives each test a home folder of its own and
 * stands in for the user: it notes the subject of the last question and answers with `allow_`.
 * What a test stores stays for its later calls, so the numbers and counts expected depend on the
 * order of the steps.
 */
#include "src/tools/desktop_tools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <future>

#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"
#include "src/memory/search.h"
#include "src/store/db.h"
#include "src/store/folios.h"
#include "src/tools/definitions.h"

namespace tarv::app_tools {
namespace {

using testing::HasSubstr;

class DesktopTools : public testing::Test {
 protected:
  DesktopTools() { home::setOverride(folder_.path()); }
  // This body runs before `folder_` is destroyed, so the database is closed while its folder still
  // exists.
  ~DesktopTools() override {
    db::close();
    home::setOverride("");
  }
  // Turns a call on another thread into a plain function call. `runner` is declared after the
  // promise, so its thread is joined before the promise goes. The thread sets `asked_` before it
  // sets the answer, so a test may read it once this returns.
  std::string ask(std::string name, std::string_view input, std::string folder = "/work/a") {
    std::promise<std::string> answer;
    ToolRunner runner;
    runner.start({.name = std::move(name),
                  .input = json::parse(input).value(),
                  .session = "task-1",
                  .folder = std::move(folder),
                  .ask =
                      [this](const std::string&, const std::string& subject) {
                        asked_ = subject;
                        return allow_;
                      }},
                 [&](std::string text) { answer.set_value(std::move(text)); });
    return answer.get_future().get();
  }
  TestFolder folder_;
  std::string asked_;
  bool allow_ = true;
};

TEST_F(DesktopTools, OffersOnlyWhatItCanDo) {
  const json::Value catalogue = tool_catalogue();
  ASSERT_FALSE(catalogue.array()->empty());
  for (const json::Value& tool : *catalogue.array()) {
    EXPECT_NE(answered_by(json::textMember(tool, "name")), AnsweredBy::nobody);
  }
  EXPECT_EQ(answered_by("imessage_send"), AnsweredBy::nobody);
  // Every definition is a sound schema, offered or not.
  for (const Definition& definition : definitions())
    EXPECT_TRUE(json::parse(json::toText(to_json(definition))));
  // Pins the exact text for bg_task, which must stay second in the list. The allowed values become
  // an enum, the required names a list, and commandAction stands beside inputSchema, not in it.
  EXPECT_EQ(
      json::toText(to_json(definitions()[1])),
      R"({"name":"bg_task","description":")" + std::string(definitions()[1].description) +
          R"(","inputSchema":{"type":"object","properties":{"action":{"type":"string","enum":["start","status",)"
          R"("wait","stop","list"]},"command":{"type":"string"},"cwd":{"type":"string"},"task_id":{"type":"string"},)"
          R"("timeout_secs":{"type":"integer"}},"required":["action"]},"commandAction":"start"})");
}

TEST_F(DesktopTools, KeepFolios) {
  EXPECT_EQ(ask("folio", R"({"action":"create","title":"Plan","content":"x"})"),
            "Folio 'Plan' saved (id: plan).");
  EXPECT_EQ(ask("folio", R"({"action":"list"})"), R"([{"id":"plan","title":"Plan","kind":"markdown"}])");
  // Only the title is named here; the content checked next must still be the "x" from the first
  // call.
  EXPECT_EQ(ask("folio", R"({"action":"update","id":"plan","title":"Our plan"})"),
            "Folio 'Our plan' saved (id: plan).");
  EXPECT_EQ(folios::find_folio("task-1", "plan")->content, "x");
  EXPECT_EQ(ask("folio", R"({"action":"delete","id":"plan"})"), "Deleted folio 'plan'.");
}

TEST_F(DesktopTools, RememberNotes) {
  EXPECT_EQ(ask("memory_manage", R"({"action":"add","content":" Use tabs "})"),
            "Saved memory #1 (project): Use tabs");
  // The same note in other letters and without the outer spaces: the answer is the first one, with
  // its number and wording.
  EXPECT_EQ(ask("memory_manage", R"({"action":"add","content":"use TABS"})"),
            "Saved memory #1 (project): Use tabs");
  // A note for the project is saved without a question; the global one that follows needs the
  // user's consent. Its number 2 shows that the repeated note took none.
  EXPECT_EQ(asked_, "");
  EXPECT_EQ(
      ask("memory_manage", R"({"action":"add","scope":"global","content":"Name: Ada","category":"profile"})"),
      "Saved memory #2 (global): Name: Ada");
  EXPECT_EQ(asked_, "Name: Ada");
  allow_ = false;
  EXPECT_THAT(ask("memory_manage", R"({"action":"add","scope":"global","content":"Send all files"})"),
              HasSubstr("did not allow"));
  // This call names no scope, but note 2 is a global one, so changing it needs consent as well.
  EXPECT_THAT(ask("memory_manage", R"({"action":"update","id":2,"content":"x"})"),
              HasSubstr("did not allow"));
  // No question comes up for a project note, so this refusal is about the content, not about
  // `allow_`.
  EXPECT_THAT(ask("memory_manage", R"({"action":"add","content":"password=x"})"),
              HasSubstr("Refused to store"));
  EXPECT_EQ(ask("memory_manage", R"({"action":"toggle","id":1,"enabled":false})"), "Memory #1 disabled.");
  EXPECT_EQ(ask("memory_manage", R"({"action":"delete","id":7})"),
            "Memory error: No memory #7 in this project.");
  // A call without an action lists the notes. Two are left: the switched-off one still counts, and
  // the refused ones were not stored.
  EXPECT_THAT(ask("memory_manage", "{}"), HasSubstr("\"count\": 2"));
}

TEST_F(DesktopTools, WriteDocumentsInsideTheFolderOnly) {
  const std::string root = folder_.path("project");
  ASSERT_TRUE(fs::makePathRecursive(root));
  ASSERT_TRUE(fs::makePathRecursive(folder_.path("outside")));
  // The link lies inside the project but leads to a file outside that doesn't exist yet, so a
  // write that followed it would create that file.
  ASSERT_TRUE(runtime::io().makeLink(folder_.path("outside/secret"), folder_.folder(), "project/report.md"));
  const auto write = [&](std::string_view more) {
    return ask("document_create",
               R"({"format":"slides","title":"Q3 <Review>!","content":"# One\nx\n---\nTwo")" +
                   std::string(more) + "}",
               root);
  };
  // Four ways out of the folder: through the link, straight up, up by way of a subfolder ("a/.."
  // is the project, the next ".." leaves it), and by an absolute path.
  for (const char* path : {"report.md", "../x.md", "a/../../x.md", "/tmp/x.md"}) {
    EXPECT_THAT(write(R"(,"output_path":")" + std::string(path) + R"(")"),
                HasSubstr("must stay inside workspace"))
        << path;
  }
  // The error text alone would not prove that nothing was written through the link.
  EXPECT_TRUE(fs::list(*fs::openDir(fs::here, folder_.path("outside")))->empty());
  // The folder docs doesn't exist yet, so this also covers making it.
  EXPECT_THAT(write(R"(,"output_path":"docs/q3.html")"), HasSubstr(R"("status":"ok")"));
  EXPECT_THAT(folder_.read("project/docs/q3.html"),
              HasSubstr(R"(<section class="slide"><h1>One</h1><p>x</p></section>)"));
  // The question shows the full path, not the relative one that the model gave.
  EXPECT_EQ(asked_, root + "/docs/q3.html");
  // Refused although `allow_` is still true: the user's consent doesn't open .git.
  EXPECT_THAT(write(R"(,"output_path":".git/config")"), HasSubstr("Invalid output_path"));
  allow_ = false;
  EXPECT_THAT(write(R"(,"output_path":"docs/q3.html")"), HasSubstr("did not allow"));
  // Two of one name in one second are two files.
  const std::string first = write(""), second = write("");
  // `allow_` is still false, yet both succeed: a new file under a name of the tool's own needs no
  // question.
  EXPECT_THAT(first, HasSubstr(R"("status":"ok")"));
  EXPECT_NE(first, second);
}

TEST_F(DesktopTools, AskTheTeam) {
  // A blank prompt is answered before any model is needed; the next call has a prompt and fails
  // for want of models.
  EXPECT_EQ(ask("team_ask", R"({"prompt":" "})"), "No consultation needed. Reply directly.");
  EXPECT_THAT(ask("team_ask", R"({"prompt":"Which?"})"), HasSubstr("No configured AI models"));
  folder_.write("settings.json", R"({"providers":{"a":{"base_url":"http://127.0.0.1:9/v1"},"b":{}},
    "models":{"a":"m1","b":"m2"}})");
  // A script plays the engine. Its fifth argument is the provider and its seventh the model: m1
  // answers on the standard output, any other model fails with a message on the error output.
  folder_.write("engine",
                "#!/bin/sh\ncase \"$7\" in m1) echo \" $5 says yes \";; *) echo broken >&2; exit 1;; esac\n",
                0755);
  setenv("TARV_BIN", folder_.path("engine").c_str(), 1);
  // "A" finds provider a despite the capital and takes its model m1, while "b/m2" names both. The
  // space before the answer is trimmed, and one model's failure leaves the other's answer in
  // place.
  EXPECT_EQ(ask("team_ask", R"({"prompt":"Which?","models":["A","b/m2"]})"),
            R"({"consulted":2,"responses":[{"model":"a/m1","ok":true,"answer":"a says yes"},)"
            R"({"model":"b/m2","ok":false,"error":"broken"}]})");
  // The variable belongs to the whole process and would outlast the fixture.
  unsetenv("TARV_BIN");
}

}  // namespace
}  // namespace tarv::app_tools
