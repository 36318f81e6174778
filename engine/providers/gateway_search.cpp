/*
 * Turns a web search into one auxiliary model call through the gateway and reads the found pages
 * out of the reply. search picks a backend from the environment, has encodeSearch build a body
 * that forces a call of that backend's tool, and hands it over ready-made. It then goes through
 * the calls that the provider ran itself and gathers their results under distinct addresses. The
 * backend table links the steps, because the tool name sent out is also the one looked for in the
 * reply. Once a reply is there, trouble goes into `problems` and whatever was found is kept.
 */
#include "engine/providers/gateway_search.h"

#include <fmt/format.h>

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/providers/build_call.h"
#include "engine/providers/failure.h"

namespace tarv::gateway {
namespace {

// mostResults is asked of the engine and also limits what is read from each call's result.
// mostExcerptBytes is shared by all excerpts of one result.
constexpr std::size_t mostResults = 10, mostExcerptBytes = 2000;
constexpr std::uint32_t mostTokens = 4096;

// `name` is what the setting holds, `tool` goes over the wire and comes back in calls, `engine` is
// for display.
struct Backend {
  std::string_view name, tool, engine;
};
// The first row is the default, so the order matters. A new row also needs its own branch in
// toolArguments, whose last branch takes whatever the others don't name.
constexpr Backend backends[] = {{"ai_gateway_exa_search", "exa_search", "Exa"},
                                {"ai_gateway_perplexity_search", "perplexity_search", "Perplexity"},
                                {"ai_gateway_parallel_search", "parallel_search", "Parallel"}};

const Backend* findBackend(std::string_view name) {
  const auto* found = std::ranges::find(backends, name, &Backend::name);
  return found == std::end(backends) ? nullptr : found;
}

// `mark` goes before each domain: with "-", example.com becomes -example.com.
json::Array list(const std::vector<std::string>& domains, std::string_view mark = "") {
  json::Array values;
  for (const std::string& domain : domains) values.emplace_back(std::string(mark) + domain);
  return values;
}

// Each engine has its own words for the same.
json::Value toolArguments(std::string_view tool, const WebSearchQuery& query) {
  // Only one list is sent, and the allowed one wins if both are filled. With both empty no filter
  // is set at all.
  const bool allowed = !query.allowedDomains.empty(), filtered = allowed || !query.blockedDomains.empty();
  const std::vector<std::string>& domains = allowed ? query.allowedDomains : query.blockedDomains;
  const std::string_view verb = allowed ? "includeDomains" : "excludeDomains";
  json::Value arguments = json::Object{};
  if (tool == "exa_search") {
    arguments.set("numResults", std::uint64_t{mostResults});
    if (filtered) arguments.set(verb, list(domains));
    arguments.set("contents", json::Object{{"highlights", true}});
  } else if (tool == "perplexity_search") {
    arguments.set("maxResults", std::uint64_t{mostResults});
    arguments.set("maxTokens", mostTokens);
    // This engine has a single list for both purposes, so a leading minus tells a blocked domain
    // from an allowed one.
    if (filtered) arguments.set("searchDomainFilter", list(domains, allowed ? "" : "-"));
  } else {
    arguments.set("mode", "one-shot");
    arguments.set("maxResults", std::uint64_t{mostResults});
    if (filtered) arguments.set("sourcePolicy", json::Object{{std::string(verb), list(domains)}});
    // This total is for the whole answer; readExcerpts still cuts each result down to 2000 bytes.
    arguments.set("excerpts", json::Object{{"maxCharsTotal", 100'000}});
  }
  return arguments;
}

// The list of results, under whichever name.
const json::Array* findResults(const json::Value& answer) {
  // Looks through wrappers depth first: {"data": {"results": [...]}} goes into data, then into
  // results. The first name that leads to an array wins, even if that array is empty.
  if (answer.array()) return answer.array();
  for (const char* name : {"results", "sources", "data", "response"}) {
    const json::Value* member = answer.find(name);
    if (const json::Array* found = member ? findResults(*member) : nullptr) return found;
  }
  return nullptr;
}

bool isWebAddress(std::string_view url) {
  const std::size_t start = url.starts_with("https://") ? 8 : url.starts_with("http://") ? 7 : 0;
  const std::string_view host = url.substr(start, url.find_first_of("/?#", start) - start);
  const auto isPlain = [](char c) { return c > ' ' && c != '\x7f'; };
  return start > 0 && !host.empty() && !host.contains('@') && std::ranges::all_of(url, isPlain);
}

// The order of the names is their priority. The view points into `entry`, so it must be copied
// before the entry goes away.
std::string_view firstText(const json::Value& entry, std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names) {
    if (const std::string* text = json::stringMember(entry, name)) return *text;
  }
  return {};
}

// All excerpts draw on the same room: after a highlight of 1500 bytes, an excerpt of 800 is cut to
// at most 500.
std::vector<std::string> readExcerpts(const json::Value& entry) {
  std::vector<std::string> excerpts;
  std::size_t room = mostExcerptBytes;
  const auto add = [&](std::string_view text) {
    // Trimmed first, so that blanks at the edges don't use up room. The subtraction relies on the
    // prefix being no longer than `room`.
    text = utf8::prefix(text::trim(text), room);
    room -= text.size();
    if (!text.empty()) excerpts.emplace_back(text);
  };
  for (const char* name : {"highlights", "excerpts"}) {
    const json::Value* texts = entry.find(name);
    if (!texts || !texts->array()) continue;
    for (const json::Value& text : *texts->array()) {
      if (text.string()) add(*text.string());
    }
  }
  // A single text only stands in when the lists gave nothing.
  if (excerpts.empty()) add(firstText(entry, {"snippet", "excerpt", "summary", "text"}));
  return excerpts;
}

}  // namespace

// An unset and an empty variable both mean the default, but an unknown name is an error and
// doesn't fall back on it.
Result<std::string> searchBackend() {
  const std::string_view name = env::get("TARV_WEB_SEARCH_BACKEND").value_or("");
  if (name.empty()) return std::string(backends[0].name);
  return findBackend(name) ? Result<std::string>(std::string(name)) : fail(Error::InvalidWebSearchBackend);
}

Result<std::string> encodeSearch(std::string_view backend, const WebSearchQuery& query,
                                 const std::vector<std::string>& upstreamProviders) {
  constexpr std::string_view instruction =
      "Research the user's query with the web_search tool and preserve sources for citation.";
  const Backend* found = findBackend(backend);
  if (!found) return fail(Error::InvalidWebSearchBackend);
  const json::Value question = json::Array{json::Object{{"type", "text"}, {"text", query.text}}};
  // For Exa the tool's id is gateway.exa_search while its name stays exa_search; search compares
  // calls with the bare name. The required tool choice keeps the model from answering without a
  // search.
  json::Value body =
      json::Object{{"prompt", json::Array{json::Object{{"role", "system"}, {"content", instruction}},
                                          json::Object{{"role", "user"}, {"content", question}}}},
                   {"tools", json::Array{json::Object{{"type", "provider"},
                                                      {"id", fmt::format("gateway.{}", found->tool)},
                                                      {"name", found->tool},
                                                      {"args", toolArguments(found->tool, query)}}}},
                   {"toolChoice", json::Object{{"type", "required"}}},
                   {"maxOutputTokens", mostTokens}};
  // An empty list means no restriction, so the option is left out instead of naming no provider.
  if (!upstreamProviders.empty())
    body.set("providerOptions", json::Object{{"gateway", json::Object{{"only", list(upstreamProviders)}}}});
  return json::toText(body);
}

// `most` counts accepted results: entries without a usable address are skipped and take no place.
// Equal addresses are left in; search drops them.
std::vector<WebSearchResult> readSearchResults(const json::Value& answer, std::size_t most) {
  std::vector<WebSearchResult> results;
  const json::Array* entries = findResults(answer);
  if (!entries) return results;
  for (const json::Value& entry : *entries) {
    if (results.size() == most) break;
    const std::string_view url = firstText(entry, {"url", "link"}),
                           title = firstText(entry, {"title", "name"});
    if (isWebAddress(url))
      results.push_back({std::string(title.empty() ? url : title), std::string(url), readExcerpts(entry)});
  }
  return results;
}

std::expected<WebSearchAnswer, WebSearchFailure> search(ProviderBackend& gateway, const WebSearchQuery& query,
                                                        ModelCallRequest request) {
  const auto failed = [](Error error, std::string reason = {}) {
    return std::unexpected(WebSearchFailure{error, std::move(reason)});
  };
  const auto backend = searchBackend();
  if (!backend) return failed(backend.error());
  // Encoded before `request` is changed and moved away, since the upstream providers are read from
  // its options.
  auto body = encodeSearch(*backend, query, request.options.upstreamProviders);
  if (!body) return failed(body.error());
  request.purpose = CallPurpose::auxiliary;
  request.messages.push_back({.role = Role::user, .text = query.text});
  request.readyBody = std::move(*body);
  CallFailureNote note;
  ModelCallOutcome outcome = providers::buildCallOutcome(gateway, std::move(request), note);
  if (!outcome) return failed(outcome.error(), std::move(note.endpoint));
  // A refusal by the provider arrives as a value, not as an error, and must be sorted out before
  // the reply is taken from the variant.
  if (const auto* refusal = std::get_if<ProviderFailure>(&*outcome)) {
    return failed(Error::GatewayRequestFailed,
                  fmt::format("HTTP status {}: {}", providers::statusCode(*refusal),
                              utf8::prefix(refusal->message, 600)));
  }

  ModelReply& reply = std::get<ModelReply>(*outcome);
  // Never null here: searchBackend gives out only names that are in the table.
  const Backend& used = *findBackend(*backend);
  WebSearchAnswer answer{
      .engine = std::string(used.engine), .text = std::move(reply.text), .usage = reply.usage};
  bool searched = false;
  for (const ToolCall& call : reply.calls) {  // it may have searched more than once
    if (!call.providerExecuted || call.name != used.tool || !call.providerResult) continue;
    // Set before parsing, so an unreadable result is reported as such and not also as a missing
    // search.
    searched = true;
    const auto result = json::parse(*call.providerResult);
    if (!result) {
      answer.problems.push_back(
          fmt::format("provider search result decode failed: {}", errorName(result.error())));
      continue;
    }
    // The limit holds for each call, so two calls can give 20 results together. Addresses are
    // compared exactly, and the first result for an address stays.
    for (WebSearchResult& one : readSearchResults(*result, mostResults)) {
      if (std::ranges::find(answer.results, one.url, &WebSearchResult::url) == answer.results.end())
        answer.results.push_back(std::move(one));
    }
  }
  if (!searched) answer.problems.emplace_back("private worker returned no provider search call");
  // An absent finish equals neither reason, so at most one of the two problems about the ending is
  // added.
  const bool unsuccessful =
      reply.finish == FinishReason::contentFilter || reply.finish == FinishReason::providerError;
  if (unsuccessful)
    answer.problems.emplace_back("private web search worker reported an unsuccessful completion");
  if (!reply.finish) answer.problems.emplace_back("private web search worker stopped before completion");
  return answer;
}

}  // namespace tarv::gateway
