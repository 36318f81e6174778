/*
 * Compares the repaired arguments letter by letter, with an empty text for "nothing repaired".
 */
#include "engine/mcp/argument_repair.h"

#include <gtest/gtest.h>

namespace tarv::mcp_tools {
namespace {

TEST(ArgumentRepair, TextsBecomeWhatTheSchemaAsksFor) {
  const json::Value schema =
      *json::parse(R"({"properties":{"n":{"type":"number"},"i":{"type":"integer"},"b":{"type":"boolean"},)"
                   R"("l":{"type":"array"},"o":{"type":"object"},"s":{"type":"string"}}})");
  // Numbers keep their spelling: 1.5e3 doesn't become 1500. In the third case each member fails
  // for its own reason: a fraction, no JSON, the wrong type, a leading space, a name the schema
  // lacks.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"n":"1.5e3","i":"5.0","b":"true"})", R"({"n":1.5e3,"i":5.0,"b":true})"},
      {R"({ "l":"[1]", "o":"{}", "s":"7" })", R"({"l":[1],"o":{},"s":"7"})"},
      {R"({"i":"5.5","b":"yes","l":"{}","n":" 5","x":"5"})", ""},
      {R"({"i":5})", ""},
      {R"([1])", ""},
  };
  for (const auto& [written, repaired] : cases)
    EXPECT_EQ(repairStringArguments(schema, written).value_or(""), repaired) << written;
}

}  // namespace
}  // namespace tarv::mcp_tools
