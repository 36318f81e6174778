// What clients send, from bytes to prompts.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/acp/serve/line_reader.h"
#include "engine/acp/serve/message.h"
#include "engine/acp/serve/parse_prompt.h"
#include "engine/base/files/test_folder.h"

namespace tarv::acp {
namespace {

// The long line has over 1 MiB against a limit of 1000, so it spans several reads and most of it
// is dropped on the way. Its id must still be found in the kept beginning, and "two" must arrive
// undamaged.
TEST(LineReader, AMessageThatIsTooLongCostsNoOther) {
  TestFolder folder;
  folder.write("input", "one\n\n{\"id\":7," + std::string(1 << 20, 'x') + "\ntwo\n");
  const auto file = native::open(native::Handle(), folder.path() + "/input", {});
  ASSERT_TRUE(file);
  LineReader lines(*file, {}, 1000);
  EXPECT_EQ(lines.next()->text, "one");
  const auto cut = lines.next();
  EXPECT_TRUE(cut->tooLong);
  EXPECT_EQ(idInBeginning(cut->text), RpcId(7));
  EXPECT_EQ(lines.next()->text, "two");
  EXPECT_FALSE(lines.next());
}

// The null cases matter as much as the others: a nested id, an id that is a value and not a key, a
// fraction, and a number that may be cut off must not be taken for the message's id.
TEST(Message, IdsAreFoundInTheBeginning) {
  const std::pair<const char*, RpcId> cases[] = {
      {R"({"jsonrpc":"2.0","id":12,"method":"session/prompt","params":{"text":"...)", 12},
      {R"({ "id" : "a\"b" , "params":{)", "a\"b"},
      {R"({"params":{"id":3},"id":4,)", 4},
      {R"({"params":{"id":3,"text":"...)", {}},
      {R"({"text":"id","id":5.5,)", {}},
      {R"({"id":1)", {}}};
  for (const auto& [line, id] : cases) EXPECT_EQ(idInBeginning(line), id) << line;
}

// Numbers images from 4 and turns a failure into the error's name, so one table can hold both
// texts and errors.
std::string textOf(std::string_view blocks) {
  const auto params = json::parse(fmt::format(R"({{"prompt":[{}]}})", blocks));
  const auto prompt = parsePrompt(*params, 4);
  return prompt ? prompt->text : std::string(errorName(prompt.error()));
}

// Two equal images still get numbers of their own, 4 and 5. The data "iVBOR" fails because its
// five characters aren't a multiple of four. Unknown blocks, a bare 7 and a text block without
// text add nothing.
TEST(ParsePrompt, TakesWhatEditorsSend) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"type":"text","text":""},{"type":"text","text":"a"},{"type":"text","text":"b"})", "a\nb"},
      {R"({"type":"resource_link","name":"main.c","uri":"file:///no/where/main.c#L5"})",
       "main.c (/no/where/main.c)"},
      {R"({"type":"resource_link","name":"docs","uri":"https://example.com/docs"})",
       "docs (https://example.com/docs)"},
      {R"({"type":"resource","resource":{"uri":"file:///no/a%20b.txt","text":"x"}})",
       "File: file:///no/a%20b.txt\nx"},
      {R"({"type":"image","mimeType":"image/png","data":"iVBORw=="},{"type":"image","mimeType":"image/png","data":"iVBORw=="})",
       "[Image #4]\n[Image #5]"},
      {R"({"type":"image","mimeType":"image/png","data":"iVBOR"})", "InvalidPromptImage"},
      {R"({"type":"image","mimeType":"image/png","data":"iVBORw==","_meta":{"tarv":{"attachment":1}}})",
       "UnsupportedPromptImage"},
      {R"({"type":"audio"},7,{"type":"text"})", ""}};
  for (const auto& [blocks, text] : cases) EXPECT_EQ(textOf(blocks), text) << blocks;
}

// The name "a.." is an ordinary folder once decoded, so it passes, while a ".." that stands alone
// between slashes is refused.
TEST(ParsePrompt, NoAddressLeadsOutOfItsFolderByTricks) {
  EXPECT_EQ(fileUriToPath("file:///no/a%2e%2e/b"), "/no/a../b");
  for (const char* uri : {"file://server/a", "file:///no/../a", "file:///a%00b", "urn:a", "/a"})
    EXPECT_FALSE(fileUriToPath(uri)) << uri;
}

}  // namespace
}  // namespace tarv::acp
