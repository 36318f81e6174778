// How fast session records are read as JSON, and written back.
#include "engine/base/json/json.h"
#include "tests/bench/measure.h"

using namespace tarv;

namespace {

// 20 MB of records as a session holds them: some long texts with line ends, many short members.
std::string records() {
  std::string paragraph;
  for (int i = 0; i < 12; ++i) paragraph += "  if (state.ready()) { return \"done\"; }  // next line, é\n";
  std::string text;
  json::JsonWriter writer(text);
  writer.beginArray();
  for (int i = 0; text.size() < 20'000'000; ++i) {
    // The product is unsigned and wraps around. As the factor is odd, different values of i still
    // give different ids.
    writer.beginObject()
        .member("id", fmt::format("item-{:08x}", i * 2654435761u))
        .member("sequence", i)
        .member("created_at", 1'760'000'000'000 + i)
        .member("role", i % 2 ? "assistant" : "tool");
    writer.key("usage")
        .beginObject()
        .member("input", i * 7)
        .member("output", 95)
        .member("cost", 0.00125)
        .endObject();
    writer.key("content").beginArray().beginObject().member("type", "text");
    // Three of four texts are cut to 60 bytes: the first line, 58 bytes with its two-byte é, and
    // two spaces of the next. A cut at 56 would split the é.
    writer.member("text", i % 4 ? std::string_view(paragraph).substr(0, 60) : std::string_view(paragraph));
    writer.endObject().endArray().member("final", true).key("parent").null().endObject();
  }
  writer.endArray();
  return text;
}

}  // namespace

int main() {
  std::string text = records();
  json::Value value;
  measure("read", text.size(), [&] { value = *json::parse(text); });
  measure("write", text.size(), [&] { (void)json::toText(value); });
  // The position found is that of the first record's closing brace. Used as a length from index 1,
  // it ends the copy exactly on that brace and leaves out the array's bracket.
  std::string record = text.substr(1, text.find("},{\"id\""));
  measure("read small", record.size() * 10'000, [&] {
    for (int i = 0; i < 10'000; ++i) (void)*json::parse(record);
  });
  // Fails the program if the text changed on its way through the parser and the writer.
  return json::toText(value) == text ? 0 : 1;
}
