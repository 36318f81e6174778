/*
 * Feeds failureText a table of errors with raw arguments, from good ones to broken JSON, and
 * compares the whole text.
 */
#include "engine/tools/failure_text.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(FailureText, NamesWhatTheCallNamed) {
  struct Case {
    Error error;
    std::string_view tool, arguments, text;
  };
  // Several rows have arguments without a usable name: a number as path, no member at all, or an
  // unclosed bracket. They must give the short wording. The cwd of a shell call is found although
  // it stands inside "request", and markup in a path comes out escaped.
  const Case cases[] = {
      {Error::SyntaxError, "read_file", "{", "The tool arguments are not valid for this call."},
      {Error::FileNotFound, "read_file", R"({"path":"a"})", "Path not found: a"},
      {Error::FileNotFound, "read_file", R"({"path":7})", "Path not found"},
      {Error::NotDir, "shell", R"({"request":{"cwd":"x"}})", "Path is not a directory: x"},
      {Error::NameTooLong, "read_file", R"({"path":"<a>"})",
       "Cannot resolve path \"&lt;a&gt;\": NameTooLong"},
      {Error::InvalidPath, "shell", "{}", "Cannot resolve tool target path: InvalidPath"},
      {Error::UnsupportedShell, "shell", R"({"shell":{"kind":"executable","path":"/bin/x"}})",
       "Unsupported shell \"/bin/x\"; supported shells: bash, zsh, powershell"},
      {Error::UnsupportedShell, "shell", "[", "Unsupported shell; supported shells: bash, zsh, powershell"},
      {Error::Timeout, "read_file", "{}", ""},
  };
  for (const Case& c : cases) {
    const auto text =
        tools::failureText(c.error, {.name = std::string(c.tool), .arguments = std::string(c.arguments)});
    // An empty text in the table stands for no answer, as with Timeout, which failureText leaves
    // to others.
    EXPECT_EQ(text ? text->text : "", c.text) << c.arguments;
  }
}

}  // namespace
}  // namespace tarv
