/*
 * Answers one search of the model with JSON text and notices for the user. Search::run picks the
 * servers, loads their tools and returns early when the named server is unknown or failed, or when
 * a server that the request mentions needs a login or a variable. Otherwise collect gathers the
 * allowed tools, and list ranks them and shrinks the answer until it fits the budget. The steps
 * share failures_, found_ and kept_, so their order matters: failures are noted before the answer
 * is written, and are moved out only after the last write.
 */
#include "engine/mcp/tools/search.h"

#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/mcp/tools/call_tool.h"
#include "engine/mcp/tools/ranking.h"

namespace tarv::mcp_tools {
namespace {

// Bounds only what the ranking reads of a description; what the answer shows of it has a limit of
// its own in writeTool.
constexpr std::size_t longestRankedText = 2048;

const ContextLimitSetting& settingOf(const ContextLimitTable& limits, ContextLimitKind kind) {
  return limits[static_cast<std::size_t>(kind)];
}

// What the search answers where there is nothing to list.
std::string stateAnswer(std::string_view state, std::string_view error = {}) {
  // Has the members of an ordinary answer with nothing in them, so that a reader needs no second
  // format, and adds the state.
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().key("tools").beginArray().endArray();
  out.member("count", 0).member("total_matches", 0).member("more_available", false).key("next_cursor").null();
  out.member("state", state);
  if (!error.empty()) out.member("error", xml::escaped(error));
  out.endObject();
  return text;
}

std::string loginAnswer(std::string_view server, std::string_view member, std::string_view value,
                        bool interactive) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().key("tools").beginArray().endArray().member("count", 0).key("authentication_required");
  out.beginObject().member("server", xml::escaped(server)).member("interactive", interactive);
  out.member(member, xml::escaped(value));
  if (!interactive) out.member("message", "Set this environment variable before starting tarv.");
  out.endObject().endObject();
  return text;
}

// The bytes that continue a name; mentions uses them to tell a whole name from a part of a longer
// one.
bool isNameByte(char c) {
  return text::isLetterOrDigit(c) || c == '-' || c == '_';
}

// Tries each position, ignoring case. "hub" is not mentioned in "git-hub", as '-' belongs to a
// name, but "GitHub" is in "github: issues". An empty name is never mentioned.
bool mentions(std::string_view query, std::string_view name) {
  for (std::size_t at = 0; !name.empty() && at + name.size() <= query.size(); ++at) {
    const std::size_t end = at + name.size();
    if (text::equalsIgnoreCase(query.substr(at, name.size()), name) &&
        (at == 0 || !isNameByte(query[at - 1])) && (end == query.size() || !isNameByte(query[end])))
      return true;
  }
  return false;
}

// Both pointers are borrowed; the tool lives in a list that Search::kept_ holds.
struct Listed {
  mcp::Server* server = nullptr;
  const McpTool* tool = nullptr;
};

// Good for one run: the members fill up on the way, and the results are moved out at the end.
class Search {
 public:
  Search(McpManager& manager, const McpSearchRequest& request, const SearchScope& scope)
      : manager_(manager), request_(request), scope_(scope) {}

  Result<McpSearchResult> run(const CancelToken& cancel) {
    // An unknown server is an answer that the model can read and act on, not an error of the call.
    if (!request_.server.empty() && !manager_.find(request_.server))
      return McpSearchResult{stateAnswer("server_not_found"), {}};
    std::vector<mcp::Server*> servers;
    for (mcp::Server* server : manager_.servers()) {
      const bool wanted = request_.server.empty() || server->config().name == request_.server;
      if (wanted) servers.push_back(server);
    }
    // Servers that are held back are not loaded, but they stay in the first list, so that
    // missingAccess can still say what they need.
    std::vector<mcp::Server*> usable = servers;
    std::erase_if(usable,
                  [](const mcp::Server* server) { return mcp::heldBack(server->config()).has_value(); });
    constexpr std::chrono::seconds longest(10);
    // A search over all servers waits ten seconds at most, and one that isn't ready by then is
    // reported by noteFailure. A server that was asked for by name gets no such limit here.
    if (request_.server.empty())
      manager_.loadToolsWithin(longest, usable, cancel);
    else
      manager_.loadTools(usable, cancel);
    // Comes before any status is read, so that a cancelled load isn't reported as servers that
    // failed.
    TRY(checkCancelled(cancel));
    if (auto answer = missingAccess(servers)) return McpSearchResult{std::move(*answer), {}};
    for (mcp::Server* server : usable) noteFailure(*server);
    // The braces are evaluated from left to right, so the first failure is read before the list is
    // moved away.
    if (!request_.server.empty() && !failures_.empty())
      return McpSearchResult{stateAnswer("server_failed", failures_[0]), std::move(failures_)};
    collect(usable);
    return list();
  }

 private:
  // A server that the model means, but that the user has to open first.
  std::optional<std::string> missingAccess(const std::vector<mcp::Server*>& servers) const {
    // A named server is compared with its own name and so always counts as meant. Without one,
    // only servers whose names occur in the words can stop the search; the others that need a
    // login don't get in its way.
    const std::string_view text = request_.server.empty() ? request_.words : request_.server;
    for (const mcp::Server* server : servers) {
      const McpServerStatus status = server->status();
      if (!mentions(text, status.name)) continue;
      if (status.needsLogin) {
        return loginAnswer(status.name, "message",
                           loginNeeded(server->config(), status.problem, scope_.slashLogin), true);
      }
      if (status.state == McpServerState::missingVariable)
        return loginAnswer(status.name, "environment", status.variable, false);
    }
    return std::nullopt;
  }

  void noteFailure(const mcp::Server& server) {
    const McpServerStatus status = server.status();
    // A failed server is noted even if its tools are known from before, since collect leaves it
    // out as well.
    if (status.state != McpServerState::failed && server.knownTools()) return;
    const bool starts = status.state == McpServerState::connecting;
    failures_.push_back(fmt::format("MCP server '{}' is unavailable: {}", status.name,
                                    !status.problem.empty() ? status.problem
                                    : starts                ? "it is still starting"
                                                            : "the server is unavailable"));
  }

  void collect(const std::vector<mcp::Server*>& servers) {
    for (mcp::Server* server : servers) {
      // This shared pointer keeps the list alive if the server takes up a new one during the
      // search.
      auto tools = server->knownTools();
      if (!tools || server->status().state == McpServerState::failed) continue;
      for (const McpTool& tool : *tools) {
        // Forbidden tools go before the ranking, so they neither count in the total nor take up
        // room on a page. Without a rule function, all are allowed.
        if (!scope_.allowed || scope_.allowed(tool.modelName)) found_.push_back({server, &tool});
      }
      // Moving the pointer doesn't move the list, so the addresses just stored in found_ stay
      // valid.
      kept_.push_back(std::move(tools));
    }
  }

  Result<McpSearchResult> list() {
    std::vector<capability_rank::Candidate> candidates;
    for (const Listed& one : found_) {
      // One candidate for each entry of found_, in the same order: write uses the places that the
      // ranking returns as indexes into found_.
      candidates.push_back({.name = one.tool->name,
                            .secondName = one.tool->modelName,
                            .group = one.server->config().name,
                            .keys = {one.tool->title},
                            .texts = {utf8::prefix(one.tool->description, longestRankedText)}});
    }
    capability_rank::Request ranked{
        .query = request_.words, .pageSize = request_.limit, .cursor = request_.cursor};
    if (!request_.server.empty()) ranked.scope = request_.server;
    capability_rank::Page page = TRY(capability_rank::rank(ranked, candidates));

    // First the arguments go, from the last tool on, then whole tools.
    const ContextLimitSetting& setting = settingOf(scope_.limits, ContextLimitKind::mcpSearchResult);
    // The smaller of two limits holds: the user's setting and the room that the caller has for
    // this answer.
    const std::size_t budget = std::min<std::uint64_t>(setting.effectiveBytes(), scope_.resultBytes);
    // The size is known only once the text is written, so each step writes it anew. With five
    // tools, the arguments of the fifth go first, then those of the fourth; only when none has
    // arguments left does the fifth tool go.
    std::size_t withArguments = page.places.size(), kept = page.places.size();
    std::string text = write(page, kept, withArguments);
    const std::size_t whole = text.size();
    while (text.size() > budget && withArguments > 0) text = write(page, kept, --withArguments);
    while (text.size() > budget && kept > 0) text = write(page, --kept, 0);
    if (kept > 0 && kept < page.places.size()) {  // the next page begins with those that were left out
      // The cursor of the full page would skip the tools that were dropped. If 3 of 5 are kept,
      // ranking again from the same cursor with a page of 3 gives a cursor that starts at the
      // fourth.
      ranked.pageSize = kept;
      page.nextCursor = TRY(capability_rank::rank(ranked, candidates)).nextCursor;
      text = write(page, kept, 0);
    }
    McpSearchResult result{std::move(text), std::move(failures_)};
    if (kept < page.places.size()) {
      // This tells the user; the model learns of it from "context_limit" in the JSON. The size
      // named is that of the answer before anything was cut.
      result.notices.push_back(fmt::format(
          "MCP search left out {} tools: the results are {} bytes, over {}{}", page.places.size() - kept,
          whole, contextLimits::limitNote(ContextLimitKind::mcpSearchResult, budget, "bytes", setting.source),
          contextLimits::changeHint(ContextLimitKind::mcpSearchResult)));
    }
    return result;
  }

  // Writes the first kept tools, with arguments for the first withArguments of them. Both are
  // passed in, so list can try sizes without changing the page.
  std::string write(const capability_rank::Page& page, std::size_t kept, std::size_t withArguments) const {
    std::string text;
    json::JsonWriter out(text);
    out.beginObject().key("tools").beginArray();
    for (std::size_t i = 0; i < kept; ++i) writeTool(out, found_[page.places[i]], i < withArguments);
    out.endArray().member("count", std::uint64_t{kept}).member("total_matches", std::uint64_t{page.total});
    out.member("more_available", !page.nextCursor.empty()).textOrNull("next_cursor", page.nextCursor);
    if (kept < page.places.size()) {
      out.key("context_limit")
          .beginObject()
          .member("name", contextLimits::name(ContextLimitKind::mcpSearchResult))
          .member("action", "omitted")
          .member("omitted_count", std::uint64_t{page.places.size() - kept})
          .endObject();
    }
    if (!failures_.empty()) {
      out.key("unavailable").beginArray();
      for (const std::string& failure : failures_) out.value(xml::escaped(failure));
      out.endArray();
    }
    out.endObject();
    return text;
  }

  void writeTool(json::JsonWriter& out, const Listed& one, bool withArguments) const {
    const std::uint64_t limit = settingOf(scope_.limits, ContextLimitKind::mcpDescription).effectiveBytes();
    // The limit counts the bytes before escaping, so the escaped text can be longer than it.
    const std::string_view description = utf8::prefix(one.tool->description, limit);
    out.beginObject()
        .member("name", one.tool->modelName)
        .member("server", xml::escaped(one.server->config().name))
        .member("description", xml::escaped(description));
    // Tells the model that the text goes on, as a cut description may otherwise look complete.
    if (description.size() < one.tool->description.size()) out.member("description_cut", true);
    // The schema is JSON text already, so it goes in raw; as a string member it would arrive
    // quoted and escaped.
    if (withArguments)
      out.key("arguments").raw(one.tool->inputSchema);
    else
      out.member("open_for_arguments", true);
    out.endObject();
  }

  // These three are references, so what they refer to has to outlive the run; search creates the
  // object and uses it up in one statement.
  McpManager& manager_;
  const McpSearchRequest& request_;
  const SearchScope& scope_;
  std::vector<std::string> failures_;
  std::vector<std::shared_ptr<const McpToolList>> kept_;  // so that the tools stay
  std::vector<Listed> found_;
};

}  // namespace

Result<McpSearchResult> search(McpManager& manager, const McpSearchRequest& request, const SearchScope& scope,
                               const CancelToken& cancel) {
  return Search(manager, request, scope).run(cancel);
}

}  // namespace tarv::mcp_tools
