/*
 * Looks tools up by name for the toolbox: run returns text about why the named tool did not
 * execute here, open returns a definition, and search ranks built-in tools by the words of a
 * query. run and open ask in the same order, first the name toolbox itself, then the session's own
 * tools, then MCP, so a session tool hides an MCP tool of the same name. Both ask changedSince
 * only after find came back empty, and only for names that start with mcp_. For session tools,
 * open and search share one gate: built in and on the menu.
 */
#include "engine/tools/toolbox_host.h"

#include "engine/base/text/text.h"
#include "engine/tools/toolbox.h"

namespace tarv {
namespace {

bool isMcpName(std::string_view name) {
  return name.starts_with("mcp_");
}

bool holds(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

// Runs of letters and digits, each once.
std::vector<std::string> wordsOf(std::string_view query) {
  std::vector<std::string> words;
  for (std::size_t at = 0; at < query.size();) {
    std::size_t end = at;
    while (end < query.size() && text::isLetterOrDigit(query[end])) ++end;
    std::string word = text::lowered(query.substr(at, end - at));
    if (!word.empty() && !holds(words, word)) words.push_back(std::move(word));
    // A character outside a word leaves end equal to at, so the step of at least one keeps the
    // loop moving. "a TREE" gives "a", skips the space, then gives "tree".
    at = std::max(end, at + 1);
  }
  return words;
}

toolSearch::Ranked rank(const ToolText& tool, std::span<const std::string> words) {
  // match starts true and one word without a hit clears it. An empty word list therefore leaves
  // match true with no hits, and search drops such a tool because its hit count is 0.
  toolSearch::Ranked ranked{.match = true};
  for (const std::string& word : words) {
    const bool inName = text::containsIgnoreCase(tool.name, word);
    const bool described = text::containsIgnoreCase(tool.description, word);
    ranked.nameHits += inName;
    ranked.descriptionHits += described;
    ranked.match &= inName || described;
  }
  return ranked;
}

}  // namespace

Result<TwoFormText> ToolboxHost::run(std::string_view name, const ToolContext& context) const {
  if (name == "toolbox") return TwoFormText{"toolbox can't run toolbox.", {}};
  if (const ToolDef* tool = ToolDef::find(contents_.tools, name)) {
    if (tool->kind == ToolKind::hostTool) return toolbox::hostToolMessage(name);
    return TwoFormText::naming("{} didn't run: toolbox runs a tool only as part of the agent's turn.", name);
  }
  // Host tools listed under an mcp_ name pass by here, so the MCP lookup answers for them.
  if (!isMcpName(name) && holds(contents_.hostTools, name)) return toolbox::hostToolMessage(name);
  if (contents_.mcp) {
    if (auto found = TRY(contents_.mcp->find(name, context))) {
      if (!found->answer.empty()) return TwoFormText{std::move(found->answer), {}};
      return TwoFormText::naming("{} is available now; run it again with toolbox.", name);
    }
    if (isMcpName(name) && contents_.mcp->changedSince(name)) return toolbox::staleServersMessage(name);
  }
  return toolbox::notFoundMessage(name);
}

Result<std::optional<ToolboxHost::Opened>> ToolboxHost::open(std::string_view name,
                                                             const ToolContext& context) const {
  if (name == "toolbox") return std::nullopt;
  if (const ToolDef* tool = ToolDef::find(contents_.tools, name)) {
    if (!tool->builtIn || !holds(contents_.menu, name)) return std::nullopt;
    Opened opened;
    json::JsonWriter out(opened.text.text);
    toolSchema::writeFunctionSchema(out, *tool->text);
    return opened;
  }
  if (!contents_.mcp) return std::nullopt;
  if (auto found = TRY(contents_.mcp->find(name, context))) {
    if (!found->answer.empty()) return Opened{{std::move(found->answer), {}}, true};
    // The permission rules are asked only about a definition; a ready answer has already been
    // returned.
    if (!contents_.mcp->mayOpen(name)) return std::nullopt;
    return Opened{{std::move(found->definition), {}}};
  }
  if (isMcpName(name) && contents_.mcp->changedSince(name))
    return Opened{toolbox::staleServersMessage(name), true};
  return std::nullopt;
}

std::vector<const ToolDef*> ToolboxHost::search(std::string_view query) const {
  const std::vector<std::string> words = wordsOf(query);
  std::vector<std::pair<toolSearch::Ranked, const ToolDef*>> found;
  for (const ToolDef& tool : contents_.tools) {
    if (!tool.builtIn || !holds(contents_.menu, tool.name())) continue;
    const auto ranked = rank(*tool.text, words);
    if (ranked.nameHits + ranked.descriptionHits > 0) found.emplace_back(ranked, &tool);
  }
  // Tools that rank equal keep the order of the session's list, because the sort is stable.
  std::ranges::stable_sort(found, toolSearch::resultOrder, [](const auto& one) { return one.first; });
  std::vector<const ToolDef*> tools;
  for (const auto& one : found) tools.push_back(one.second);
  return tools;
}

}  // namespace tarv
