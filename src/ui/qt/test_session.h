// Qt without a display, for all tests of a program.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>

#include "src/ui/qt/qt.h"

namespace tarv::ui {

class QtEnvironment : public testing::Environment {
 public:
  void SetUp() override {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    session_ = std::make_unique<QtSession>(argc_, argv_);
  }
  void TearDown() override { session_.reset(); }

 private:
  int argc_ = 1;
  char name_[5] = "test";
  char* argv_[2] = {name_, nullptr};
  std::unique_ptr<QtSession> session_;
};

inline testing::Environment* const qt_environment = testing::AddGlobalTestEnvironment(new QtEnvironment);

}  // namespace tarv::ui
