// For tests of what reads the home folder: one of its own, a workspace, and variables set until the end.
#pragma once

#include <cstdlib>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "engine/config/settings/settings.h"

namespace tarv {

// Holds a test folder that serves as the user's home, with ".tarv" and "work" made in it up front,
// and passes reads and writes on to it. Copying is ruled out because each copy would unset the
// same variables when it ends.
class TestHome {
 public:
  TestHome() {
    (void)fs::makeDir(test_.folder(), ".tarv", 0700);
    (void)fs::makeDir(test_.folder(), "work");
  }
  // Removes each variable instead of putting back a value from before the test. This body runs
  // before test_ is destroyed, so the variables are gone first.
  ~TestHome() {
    for (const std::string& name : variables_) unsetenv(name.c_str());
  }
  TestHome(const TestHome&) = delete;
  TestHome& operator=(const TestHome&) = delete;

  std::string path(std::string_view name = "") const { return test_.path(name); }
  std::string workspace() const { return path("work"); }
  void write(std::string_view name, std::string_view text, std::uint32_t mode = 0600) {
    test_.write(name, text, mode);
  }
  void writeSettings(std::string_view text) { write(".tarv/settings.json", text); }
  std::string read(std::string_view name) const { return test_.read(name); }
  std::string readSettings() const { return read(".tarv/settings.json"); }
  HomeDir open() const { return HomeDir::open(path(), HomeDir::Access::own).value(); }
  void set(const std::string& variable, const std::string& value) {
    // The 1 lets setenv replace a value that is already there.
    setenv(variable.c_str(), value.c_str(), 1);
    variables_.push_back(variable);
  }

  // The Result is returned unopened, so a test can check a failure too.
  Result<SettingsLoadResult> load() const {
    const std::string home = path();
    const std::string folder = workspace();
    return settings::parseSettings({.userHome = home, .workspace = folder});
  }

 private:
  TestFolder test_;
  std::vector<std::string> variables_;
};

}  // namespace tarv
