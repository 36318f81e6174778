/*
 * Calls the functions of a context by hand and checks what reaches the output and the prompt,
 * first in an ordinary run and then in a quiet one, which still answers questions.
 */
#include "engine/tools/local_run.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(LocalRun, ToolsWriteAndAskThroughIt) {
  std::string shown;
  LocalRun run({.workspaceRoot = "/w"}, {.write = [&](std::string_view text) { shown += text; }});
  const ToolContext context = run.contextFor({.id = "1", .name = "shell"}, {});
  EXPECT_EQ(context.workspaceRoot, "/w");
  EXPECT_EQ(context.callId, "1");
  context.output(OutputStream::standardOutput, "a");
  EXPECT_TRUE(run.endsMidLine());
  // This puts a line feed before "Searching" only; when "Done" comes, the mark has been used up.
  run.breakLine();
  context.progress("Searching");
  context.progress("Done");
  EXPECT_EQ(shown, "a\nSearching\nDone\n");
  EXPECT_EQ(context.approve({}).error(), Error::PermissionPromptUnavailable);

  LocalRun quiet({}, {.quiet = true, .prompt = [](const ApprovalRequest&) {
                        return ApprovalDecision{.answer = ApprovalAnswer::once};
                      }});
  const ToolContext silent = quiet.contextFor({}, {});
  EXPECT_FALSE(silent.output);
  EXPECT_EQ(silent.approve({})->answer, ApprovalAnswer::once);
}

}  // namespace
}  // namespace tarv
