// What a slash command of the table answers.
#pragma once

#include "engine/acp/options/slash_table.h"
#include "engine/acp/prompt.h"

namespace tarv::acp {

Result<std::string> slashOutput(PromptContext& context, const SlashCall& call);

// Whether this tarv has what the command needs.
bool isAvailable(const AcpServer& server, const SlashCommand& command);

// The words of a command line; quotes keep blanks together. Nothing when one is not closed.
std::optional<std::vector<std::string>> splitWords(std::string_view text);

// The choices of one picker, read from the array of `configOptions`.
std::string describeOption(const json::Value& options, std::string_view id, bool withArguments);

}  // namespace tarv::acp
