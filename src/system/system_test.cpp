/*
 * Tests skills, updates, video and the calls to the desktop with real files and real processes.
 * The fixture points the home folder and the PATH into a temporary folder, where shell scripts
 * take the place of the programs that would be called. Some of these scripts write down their
 * arguments for the test to compare; the one for video puts out bytes of a known length. Updates
 * come from a small server in the test itself, which hands out both the manifest and the program.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "engine/base/digest/digest.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "native/folders.h"
#include "src/system/desktop.h"
#include "src/system/skills.h"
#include "src/system/updates.h"
#include "src/system/video.h"
#include "tests/support/loopback_server.h"

namespace tarv {
namespace {

using testing::HasSubstr;

// Programs of these names note how they were called.
class System : public testing::Test {
 protected:
  // The folder goes in front of the old PATH: the scripts are found first, while `sh`, `mv` and
  // `head` can still be found behind them.
  System() {
    home::setOverride(folder_.path("home"));
    EXPECT_TRUE(fs::makeDir(folder_.folder(), "bin"));
    path_ = std::string(env::get("PATH").value_or(""));
    setenv("PATH", (folder_.path("bin") + ":" + path_).c_str(), 1);
  }
  ~System() override {
    setenv("PATH", path_.c_str(), 1);
    home::setOverride("");
  }
  // The script writes to `part` and then renames it to `called`, so that the waiting test can't
  // read half a line. Each argument gets its own brackets, which shows where one ends and the next
  // begins.
  void fake(const std::string& name) {
    folder_.write("bin/" + name,
                  "#!/bin/sh\nprintf '[%s]' \"$@\" > " + folder_.path("part") + "\nmv " +
                      folder_.path("part") + " " + folder_.path("called") + "\n",
                  0755);
  }
  std::string called() {
    // The programs run on after the call that started them, so this waits up to 500 times 20 ms,
    // ten seconds. The note is deleted afterwards, or the next call would read it again.
    for (int i = 0; i < 500 && !fs::exists(folder_.folder(), "called"); ++i) clock::sleepMs(20);
    std::string arguments = folder_.read("called");
    (void)fs::deleteFile(folder_.folder(), "called");
    return arguments;
  }
  TestFolder folder_;
  std::string path_;
};

TEST_F(System, HandsWorkToTheDesktop) {
  fake("notify-send");
  fake("paplay");
  fake("dbus-send");
  EXPECT_TRUE(system::reveal_file("/srv/a,$(touch x).txt"));
  // A comma separates the elements of an array for `dbus-send`, so one in the file's name has to
  // arrive as %2C.
  EXPECT_THAT(called(), HasSubstr("[array:string:file:///srv/a%2C%24%28touch%20x%29.txt]"));
  system::show_notification("It's <b>done</b>", "R&D\n" + std::string(200, 'x'));
  // The angle brackets are dropped, "&" becomes "and" and the line break goes. The body is cut to
  // 120 characters: five of "RandD" and 115 times x.
  EXPECT_EQ(called(), "[--app-name=Tarv][--][It's bdone/b][RandD" + std::string(115, 'x') + "]");
  system::play_completion_sound();
  EXPECT_EQ(called(), "[" + folder_.path("home/cache/done.wav") + "]");
  EXPECT_EQ(folder_.read("home/cache/done.wav").size(), 31796u);
}

TEST_F(System, ImportsSkillsWholeOrNotAtAll) {
  ASSERT_TRUE(fs::makePathRecursive(folder_.path("review/docs")));
  EXPECT_EQ(problem_of(user_skills::import_skill_folder(folder_.path("review"))),
            "That folder has no SKILL.md");
  folder_.write("review/SKILL.md", "---\nname: \"Review\"\ndescription: Looks at code\n---\n");
  folder_.write("review/docs/run.sh", "x", 0755);
  EXPECT_EQ(user_skills::import_skill_folder(folder_.path("review/")).value_or(""), "review");
  EXPECT_THAT(problem_of(user_skills::import_skill_folder(folder_.path("review"))),
              HasSubstr("already installed"));
  const std::string path = folder_.path("home/skills/review");
  // The name shown comes from the front matter, without its quotes, while the path keeps the
  // folder's name.
  EXPECT_EQ(user_skills::list_skills(), std::vector{(InstalledSkill{"Review", "Looks at code", path})});
  EXPECT_EQ(fs::statPath(fs::here, path + "/docs/run.sh")->mode & 0100, 0100u);

  // In a project, its own come first.
  ASSERT_TRUE(fs::makePathRecursive(folder_.path("work/.tarv/skills/deploy")));
  folder_.write("work/.tarv/skills/deploy/SKILL.md", "---\nname: deploy\n---\n");
  std::vector<std::string> names;
  for (const InstalledSkill& skill : user_skills::skills_in(folder_.path("work")))
    names.push_back(skill.name);
  // Discovery may also find skills from other places, so only these two are asked for, and then
  // which one is first.
  EXPECT_THAT(names, testing::IsSupersetOf({"deploy", "Review"}));
  EXPECT_EQ(names.front(), "deploy");

  ASSERT_TRUE(move_to_trash(path));
  EXPECT_TRUE(user_skills::list_skills().empty());
}

TEST_F(System, KeepsTheSkillsThatComeWithItUpToDate) {
  // Writes both skills into the assets with the given version and installs them, as a start of a
  // new release would.
  const auto ship = [&](const std::string& version) {
    for (const std::string name : {"one", "two"}) {
      ASSERT_TRUE(fs::makePathRecursive(folder_.path("share/skills/" + name)));
      folder_.write("share/skills/" + name + "/SKILL.md",
                    "---\nname: " + name + "\nversion: " + version + "\n---\n");
    }
    user_skills::install_builtin(folder_.path("share"));
  };
  // `two` exists without a marker before the first install, so it has to outlast all three.
  ASSERT_TRUE(fs::makePathRecursive(folder_.path("home/skills/two")));
  folder_.write("home/skills/two/SKILL.md", "the user's own");
  ship("1.0");
  EXPECT_EQ(folder_.read("home/skills/one/.tarv-managed-version"), "1.0\n");
  folder_.write("home/skills/one/SKILL.md", "changed by the user");
  ship("1.0");
  EXPECT_EQ(folder_.read("home/skills/one/SKILL.md"), "changed by the user");
  ship("1.1");
  EXPECT_THAT(folder_.read("home/skills/one/SKILL.md"), HasSubstr("version: 1.1"));
  EXPECT_EQ(folder_.read("home/skills/two/SKILL.md"), "the user's own");
}

TEST(Updates, CompareVersions) {
  using updates::is_newer;
  // Compares {0, 2} with {0, 1, 37}: the second number decides, not the count of numbers.
  EXPECT_TRUE(is_newer("v0.2", "0.1.37"));
  EXPECT_TRUE(is_newer("0.1.38", "0.1.37"));
  // Reading stops at "beta", which leaves {0, 1, 37} on both sides, and equal is not newer.
  EXPECT_FALSE(is_newer("0.1.37-beta", "0.1.37"));
  EXPECT_FALSE(is_newer("1.2", "1.2.0"));
  EXPECT_FALSE(is_newer("", "0.1.37"));
}

TEST_F(System, UpdatesTheProgramWhileItRuns) {
  std::string digest = digest::sha256Hex("new program");
  test::LoopbackServer server([&](test::Connection& client) {
    const std::string request = client.readUntil("\r\n\r\n");
    const std::string manifest = R"({"version":"9.0","files":{"linux-x86_64":{"url":")" + server.url() +
                                 R"(/tarv-9","sha256":")" + digest + R"("}}})";
    // Only the request for the manifest has this beginning; any other one gets the program's
    // bytes.
    const std::string body = request.starts_with("GET /latest.json?t=") ? manifest : "new program";
    client.send("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
                "\r\n\r\n" + body);
  });
  folder_.write("Tarv.AppImage", "old program", 0755);
  // The slash at the end is there to be trimmed: the server knows the manifest only by a path with
  // a single slash in front.
  setenv("TARV_SITE", (server.url() + "/").c_str(), 1);
  setenv("APPIMAGE", folder_.path("Tarv.AppImage").c_str(), 1);
  // With APPDIR at the root, the file named by APPIMAGE counts as the installed program. Further
  // down APPDIR names the test's folder, and the answer is the test's own executable.
  setenv("APPDIR", "/", 1);
  const auto found = updates::check_for_update();
  ASSERT_TRUE(found && *found) << problem_of(found);
  EXPECT_EQ(problem_of(updates::install_update(**found)), "");
  EXPECT_EQ(folder_.read("Tarv.AppImage"), "new program");
  // The old file had 0755. The new one brings the mode 0700 that the download gave it, so only the
  // owner's execute bit is set.
  EXPECT_EQ(fs::statPath(folder_.folder(), "Tarv.AppImage")->mode & 0111, 0100u);

  folder_.write("Tarv.AppImage", "old program", 0755);
  updates::UpdateInfo other = **found;
  // Changes one digit to a different one, so the checksum keeps its form and only the comparison
  // can fail.
  other.sha256[0] = other.sha256[0] == '0' ? '1' : '0';
  EXPECT_THAT(problem_of(updates::install_update(other)), HasSubstr("did not match its checksum"));
  EXPECT_EQ(folder_.read("Tarv.AppImage"), "old program");
  {
    // Holds the same lock that an install takes, until the end of this block.
    const auto other_window = fs::acquireLockFile(*fs::openDir(folder_.folder(), "home"), "updates.lock", 0);
    EXPECT_EQ(problem_of(updates::install_update(**found)), "An update is being installed already");
  }
  unsetenv("TARV_SITE");
  setenv("APPDIR", folder_.path().c_str(), 1);
  EXPECT_EQ(native::installedProgram(), native::ownExecutable()) << "the image of whoever started this";
  unsetenv("APPIMAGE");
  unsetenv("APPDIR");
}

// `ffmpeg()` searches the PATH once per process, so the script has to be in place before the first
// use of a video. One picture has 960 × 540 × 4 = 2,073,600 bytes, and the script puts out twice
// that when its last argument is "-".
TEST_F(System, PlaysAVideoAndKeepsAPictureOfIt) {
  // Two pictures; or one file.
  folder_.write("bin/ffmpeg",
                "#!/bin/sh\nfor last; do :; done\n"
                "if [ \"$last\" = - ]; then head -c 4147200 /dev/zero; else echo x > \"$last\"; fi\n",
                0755);
  folder_.write("a.mp4", "x");
  const video::Stream stream(folder_.path("a.mp4"));
  int pictures = 0;
  // Bounds the wait: 3000 rounds of 10 ms are about half a minute at most.
  for (int i = 0; i < 3000; i++) {
    const video::Stream::Next next = stream.next();
    if (next.ended) break;
    next.picture ? (void)pictures++ : std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(pictures, 2);

  ui::Executor executor([] { return 0.0; });
  executor.use_one_thread();
  bool made = false;
  const auto poster = [&] { return video::poster(folder_.path("a.mp4"), executor, [&] { made = true; }); };
  // The first call only hands the work over. The path is known once the executor has run both the
  // making and the message back.
  EXPECT_FALSE(poster());
  while (executor.run_due()) {
  }
  EXPECT_TRUE(made);
  EXPECT_TRUE(fs::exists(fs::here, poster().value_or("")));
}

}  // namespace
}  // namespace tarv
