/*
 * Checks the schema writer against the real argument tables of the built-in tools, so a change of
 * wording or member order in those tables can break these tests as well as a change of the writer.
 * Small schemas are compared whole; of large ones only a telling fragment is searched for. Further
 * tests cover which shell arguments are offered, where a long description is cut, and the lookup
 * of a tool by name.
 */
#include "engine/conversation/tool_schema.h"

#include <gtest/gtest.h>

#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_texts.h"

namespace tarv {
namespace {

// The writer appends to text as it goes, so text is declared first and is complete once the
// outermost object is closed.
std::string schemaOf(const ObjectSchema* schema) {
  std::string text;
  json::JsonWriter writer(text);
  toolSchema::writeJsonSchema(writer, schema);
  return text;
}

TEST(ToolSchema, writesEveryFormOfMember) {
  EXPECT_EQ(schemaOf(nullptr), R"({"type":"object","properties":{}})");
  EXPECT_EQ(
      schemaOf(toolTexts::globFiles.parameters),
      R"({"type":"object","properties":{"pattern":{"type":"string","description":"Such as **/*.py or docs/*.md."},)"
      R"("path":{"type":"string","description":"Directory to search. Defaults to the workspace."},)"
      R"("mode":{"type":"string","enum":["matches","count"]}},"required":["pattern"]})");
  EXPECT_EQ(schemaOf(toolTexts::webSearch.parameters),
            R"({"type":"object","properties":{"query":{"type":"string","minLength":2},)"
            R"("allowed_domains":{"type":"array","items":{"type":"string"}},)"
            R"("blocked_domains":{"type":"array","items":{"type":"string"}}},)"
            R"("additionalProperties":false,"required":["query"]})");
  // An array of objects with bounds, and two bounds on the object itself.
  EXPECT_NE(schemaOf(toolTexts::editFile.parameters)
                .find(R"("minItems":1,"maxItems":64,"items":{"type":"object","properties":{"old_string")"),
            std::string::npos);
  EXPECT_NE(
      schemaOf(toolTexts::vision.parameters)
          .find(R"("additionalProperties":false,"minProperties":2,"maxProperties":2,"required":["focus"])"),
      std::string::npos);
  // A nested object carries its description at its end; an object without known members has only its type.
  EXPECT_NE(schemaOf(toolTexts::shell(true, false).parameters)
                .find(R"("required":["kind","path"],"description":"For run with tty=true)"),
            std::string::npos);
  EXPECT_NE(schemaOf(toolTexts::toolbox.parameters)
                .find(R"("arguments":{"type":"object","description":"The tool's arguments, for run."})"),
            std::string::npos);
}

TEST(ToolSchema, offersShellAsTheRunAllows) {
  auto offers = [](bool terminal, bool remote, std::string_view member) {
    // The quotes and the brace after the colon match a key under properties, not the same word
    // inside a description or in the required list.
    auto quoted = '"' + std::string(member) + "\":{";
    return schemaOf(toolTexts::shell(terminal, remote).parameters).find(quoted) != std::string::npos;
  };
  EXPECT_TRUE(offers(true, false, "tty"));
  EXPECT_FALSE(offers(false, true, "tty"));
  EXPECT_TRUE(offers(false, true, "runner"));
  EXPECT_FALSE(offers(true, false, "runner"));
}

TEST(ToolSchema, cutsLongDescriptionsOnACharacter) {
  EXPECT_EQ(toolSchema::clippedText(std::string(1024, 'a')).size(), 1024u);
  std::string umlauts;
  while (umlauts.size() <= 1024) umlauts += "\xc3\xa4";
  // The text is 1026 bytes of two-byte letters. The 1009 bytes left beside the mark are an odd
  // number, so a cut by bytes alone would split a letter and fail isValid.
  std::string clipped = toolSchema::clippedText(umlauts);
  EXPECT_LE(clipped.size(), 1024u);
  EXPECT_TRUE(utf8::isValid(clipped));
  EXPECT_TRUE(clipped.ends_with("\xc3\xa4... [truncated]"));
}

TEST(ToolTexts, holdsEveryToolOnce) {
  std::string text;
  json::JsonWriter writer(text);
  toolSchema::writeFunctionSchema(writer, *toolTexts::find("folder_tree"));
  auto parsed = json::parse(text);
  ASSERT_TRUE(parsed) << text;
  EXPECT_EQ(*parsed->find("name")->string(), "folder_tree");
  // An unknown name gives null, not the nearest match; the tool that runs commands is listed as
  // shell.
  EXPECT_EQ(toolTexts::find("bash"), nullptr);
}

}  // namespace
}  // namespace tarv
