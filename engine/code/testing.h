// For tests: calls a tool in a workspace of its own.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/code/rows.h"
#include "engine/conversation/tool_context.h"

namespace tarv::code_tools {

class ToolTest : public testing::Test {
 protected:
  ToolTest() { context.workspaceRoot = folder.path(); }

  std::string run(decltype(ToolDef::parse) parse, std::string_view arguments) {
    auto request = parse(context, arguments);
    return request ? (*request)->run(context).value().text : request.error().text;
  }

  TestFolder folder;
  ToolContext context;
};

}  // namespace tarv::code_tools
