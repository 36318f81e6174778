// For tests: a store in a home folder of its own, and a look at what lies in it.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/files.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

class StoreTest : public testing::Test {
 protected:
  StoreTest() {
    std::string name = testing::TempDir() + "tarv-sessions-XXXXXX";
    home_ = mkdtemp(name.data());
    store_ = std::make_shared<SessionStore>(home_);
  }
  ~StoreTest() override {
    store_.reset();
    std::filesystem::remove_all(home_);
  }

  std::string path(std::string_view name) const { return store_->path() + "/" + std::string(name); }
  std::string read(std::string_view name) const {
    return fs::readFile(fs::here, path(name)).value_or("(missing)");
  }
  void write(std::string_view name, std::string_view text) const {
    ASSERT_TRUE(fs::writeFile(fs::here, path(name), text));
  }
  std::vector<std::string> list(std::string_view name = "") const {
    std::vector<std::string> names;
    if (std::filesystem::exists(path(name)))
      for (const auto& entry : std::filesystem::directory_iterator(path(name)))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
  }

  std::string home_;
  std::shared_ptr<SessionStore> store_;
};

}  // namespace tarv::sessions
