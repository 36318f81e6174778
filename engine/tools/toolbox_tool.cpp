// toolbox: the way to everything that is not among the tools of the model's request.
#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/arguments.h"
#include "engine/tools/rows.h"
#include "engine/tools/toolbox.h"
#include "engine/tools/toolbox_host.h"
#include "native/paths.h"

namespace tarv {
namespace {

// Compared with the size of the string, so it counts bytes and not characters.
constexpr std::size_t longestSearch = 4096;
constexpr std::size_t listedWithArguments = 10;  // tools of a server that is opened
// Bounds the limit that a model may pass. The message in readSearch spells out the 20 and has to
// change along with this; openServer sets its own limit and is not bound by it.
constexpr std::uint64_t mostMatches = 20;

// Some models fill in every field: null and "" stand for nothing.
const json::Value* given(const json::Value& arguments, std::string_view name) {
  // With {"open":"","run":"x"} only run counts as given. A string of spaces, 0 and false do count,
  // so callers that mind blanks have to check for them.
  const json::Value* value = arguments.find(name);
  const bool nothing = !value || value->isNull() || (value->string() && value->string()->empty());
  return nothing ? nullptr : value;
}

// One toolbox call after parsing. Reader fills in the fields that belong to the action and refuses
// those of the others, so each action can rely on its own fields being checked already.
class ToolboxRequest : public ToolRequest {
 public:
  enum class Action : std::uint8_t { open, run, search };
  Action action = Action::open;
  std::string target;    // to open or to run
  std::string kind;      // of what is opened; empty: whatever has the name
  std::string resource;  // of a skill
  std::optional<std::uint64_t> offset;
  std::string arguments;  // of the tool that is run
  McpToolbox::Search search;

  // run hands over to another tool whose effects are not known here, so it can't be called
  // read-only.
  bool readOnly() const override { return action != Action::run; }

  Result<ToolOutput> run(ToolContext& context) override {
    // The methods below use context.toolbox without testing it again, so this has to come first.
    // context.mcp and context.skills may be null and are tested where they are used.
    if (!context.toolbox) return ToolOutput::failure("The toolbox is empty.");
    switch (action) {
      case Action::run:
        return runTool(context);
      case Action::search:
        return find(context);
      case Action::open:
        break;
    }
    return open(context);
  }

 private:
  // Splits a text in two: the user's form goes into the context, the model's form into the output.
  // The result counts as failed unless the caller says otherwise.
  static ToolOutput answer(ToolContext& context, TwoFormText text, bool failed = true) {
    context.displayText = std::move(text.displayText);
    return {.text = std::move(text.text), .failed = failed};
  }

  Result<ToolOutput> runTool(ToolContext& context) const {
    const std::string_view name = text::trim(target);
    // MCP is the one place from which a tool really runs here. An empty result means it has no
    // such tool, and then the host is asked for a text that explains; that reply is marked as
    // failed.
    if (context.mcp) {
      if (auto output = TRY(context.mcp->run(name, arguments, context))) return std::move(*output);
    }
    auto text = context.toolbox->run(name, context);
    if (text) return answer(context, std::move(*text));
    if (text.error() == Error::Cancelled) return fail(Error::Cancelled);
    // The text is filled in twice: fmt::format puts in the error's name and turns {{}} into {},
    // which naming then replaces with the tool's name.
    return answer(context, TwoFormText::naming(
                               fmt::format("{{}} didn't run ({}). Open it with toolbox to check its name and "
                                           "arguments, then run it again.",
                                           errorName(text.error())),
                               name));
  }

  // Merges three sources into one JSON object: a page from MCP, the session's skills, and the
  // built-in tools on the menu. Cancellation is passed on as an error, while other search errors
  // become text that the model can act on.
  Result<ToolOutput> find(ToolContext& context) const {
    // Without MCP an empty page of the same shape is used, so the code below needs no second path.
    // Its state comes out as mcp_state.
    auto page = context.mcp ? context.mcp->search(search, context)
                            : Result<std::string>(R"({"tools":[],"count":0,"state":"unavailable"})");
    if (!page && page.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!page) {
      return ToolOutput::failure(fmt::format(
          "The combined search failed ({}). Try it again, or open a skill or MCP server by name with "
          "toolbox.",
          errorName(page.error())));
    }
    const auto found = json::parse(*page);
    // tools points into found, so found has to live until the object is written.
    const json::Value* tools = found ? found->find("tools") : nullptr;
    if (!tools || !tools->array()) return fail(Error::InvalidSearchPage);
    const json::Value* total = found->find("total_matches");
    const std::uint64_t matches = total ? total->unsignedInteger().value_or(0) : 0;
    SkillToolbox::Matches skills{.list = "[]"};
    // Naming a server narrows the search to it: skills and built-in tools are then left out.
    if (context.skills && search.server.empty())
      skills = context.skills->search(search.words, search.limit, context);
    std::vector<const ToolDef*> builtIn;
    if (search.server.empty()) builtIn = context.toolbox->search(search.words);
    // The host returns the best first, so cutting the tail keeps the top ones. With a limit of 5
    // and eight hits, the first five stay.
    if (builtIn.size() > search.limit) builtIn.resize(search.limit);
    std::string text;
    json::JsonWriter out(text);
    // skills.list goes in unparsed, so it has to be valid JSON already; the initial "[]" keeps the
    // output well formed when no skills were searched.
    out.beginObject().key("skills").raw(skills.list).member("mcp_tools", *tools);
    out.key("counts")
        .beginObject()
        .member("skills", skills.count)
        .member("mcp_tools", std::uint64_t{tools->array()->size()});
    if (!builtIn.empty()) out.member("tools", std::uint64_t{builtIn.size()});
    out.endObject()
        .key("total_matches")
        .beginObject()
        .member("skills", skills.total)
        .member("mcp_tools", matches);
    if (!builtIn.empty()) out.member("tools", std::uint64_t{builtIn.size()});
    out.endObject();
    bool told = false;
    // Notes about the MCP page are copied under names of their own, since state on the outer
    // object is kept for the combined result. told remembers that at least one note was there.
    for (const auto& [name, as] : {std::pair{"authentication_required", "authentication_required"},
                                   {"state", "mcp_state"},
                                   {"error", "mcp_error"},
                                   {"context_limit", "mcp_context_limit"},
                                   {"unavailable", "mcp_unavailable"}}) {
      const json::Value* value = found->find(name);
      if (value) out.member(as, *value);
      told |= value != nullptr;
    }
    // no_match is claimed only when all three sources found nothing and the MCP page gave no note.
    // With a page whose state is "unavailable", told is true and no_match stays out.
    if (matches == 0 && skills.total == 0 && builtIn.empty() && !told) out.member("state", "no_match");
    // A cursor is handed out only for the search of one server, because readSearch refuses a
    // cursor that comes without a server.
    const std::string* cursor = json::stringMember(*found, "next_cursor");
    if (cursor && !search.server.empty()) out.member("next_cursor", *cursor);
    if (!builtIn.empty()) writeTools(out.key("tools"), builtIn);
    out.endObject();
    return ToolOutput::success(std::move(text));
  }

  static void writeTools(json::JsonWriter& out, std::span<const ToolDef* const> tools) {
    out.beginArray();
    // The arguments' schema goes along with each tool, so the model can run a result without
    // opening it first.
    for (const ToolDef* tool : tools) {
      out.beginObject().member("name", tool->name()).member("description", tool->text->description);
      toolSchema::writeJsonSchema(out.key("arguments"), tool->text->parameters);
      out.endObject();
    }
    out.endArray();
  }

  // Finds what the target names. A kind goes straight to its source. Without one, a skill's place
  // comes first, then a skill's name unless something else shares it, then a tool, then an MCP
  // server, and at last a skill once more.
  Result<ToolOutput> open(ToolContext& context) const {
    const bool isPlace = target.starts_with("skill:") || paths::isAbsolute(target);
    if (kind == "skill" || (kind.empty() && isPlace)) return openSkill(context);
    // A name held by a skill and also by a server or a tool is not decided here: the model is
    // asked to repeat the call with a kind.
    if (kind.empty() && context.skills && context.skills->holds(target)) {
      const std::string name = xml::escaped(target);
      if (isServer(context)) {
        return ToolOutput::failure(
            name +
            " is in the toolbox menu as a skill and as an MCP server. Open it again with kind \"skill\" "
            "or kind \"mcp_server\".");
      }
      if (const auto tool = context.toolbox->open(target, context); tool && *tool) {
        return ToolOutput::failure(
            name +
            " is in the toolbox menu as a skill and as a tool. Open it again with kind "
            "\"skill\" or kind \"tool\".");
      }
      return openSkill(context);
    }
    if (kind != "mcp_server") {
      auto opened = context.toolbox->open(target, context);
      // Errors other than cancellation don't end the call; the target may still be a server or a
      // skill.
      if (!opened && opened.error() == Error::Cancelled) return fail(Error::Cancelled);
      if (opened && *opened) {
        TwoFormText text = std::move((*opened)->text);
        // mcp is set for ready answers and for the message about changed servers, which are passed
        // on as they are. A definition, even of an MCP tool, comes without it and gets the line on
        // how to run it.
        if ((*opened)->mcp) return answer(context, std::move(text), false);
        text.text +=
            fmt::format("\nRun it with toolbox run: \"{}\" and arguments matching this schema.", target);
        return answer(context, std::move(text), false);
      }
    }
    if (kind != "tool" && context.mcp) {
      if (auto output = TRY(openServer(context))) return std::move(*output);
    }
    if (kind.empty()) return openSkill(context);  // it may have come since the turn began
    // Only tool and mcp_server get this far: a skill was handled at the top and an empty kind just
    // above.
    const std::string_view label = kind == "mcp_server" ? "MCP server" : std::string_view(kind);
    return answer(context, TwoFormText::naming(
                               fmt::format("No {} named {{}} is in the toolbox menu. Use toolbox search to "
                                           "find it.",
                                           label),
                               target));
  }

  bool isServer(const ToolContext& context) const {
    // The names have to match exactly, in case too. Without MCP the list is empty, and nothing is
    // a server.
    const auto servers = context.mcp ? context.mcp->servers() : std::vector<std::string>();
    return std::ranges::find(servers, target) != servers.end();
  }

  Result<ToolOutput> openSkill(ToolContext& context) const {
    if (context.skills) {
      if (auto output = TRY(context.skills->open({target, resource, offset}, context)))
        return std::move(*output);
    }
    return answer(context, toolbox::notInMenuMessage(target));
  }

  // A few tools are shown with their arguments, many by name.
  Result<std::optional<ToolOutput>> openServer(ToolContext& context) const {
    // Nothing here means that the target is no server, so open goes on looking; a server that
    // can't be read gives a failure instead.
    if (!isServer(context)) return std::nullopt;
    const auto page =
        context.mcp->search({.words = {}, .server = target, .limit = 100, .cursor = {}}, context);
    if (!page && page.error() == Error::Cancelled) return fail(Error::Cancelled);
    const auto found = page ? json::parse(*page) : fail(page.error());
    const json::Value* tools = found ? found->find("tools") : nullptr;
    // A state or a request to sign in means that the list can't be used, even when the page has a
    // tools array. The page's own error text is preferred to the general one.
    if (!tools || !tools->array() || found->find("state") || found->find("authentication_required")) {
      const std::string why = found ? std::string(json::textMember(*found, "error")) : std::string();
      return ToolOutput::failure(
          why.empty()
              ? fmt::format(
                    "tarv couldn't look up {}. Its MCP server may be starting, stopped, or signed out. "
                    "Find it with toolbox search, or ask the user to check it with tarv mcp.",
                    xml::escaped(target))
              : why);
    }
    const std::string name = xml::escaped(target);
    // Ten tools are shown as the page gives them, eleven as one line each. A context_limit note
    // also forces the short form, however few tools there are.
    if (tools->array()->size() <= listedWithArguments && !found->find("context_limit")) {
      return ToolOutput::success(fmt::format(
          "Tools of MCP server {}, each with its arguments:\n{}\nRun one with toolbox run: its name and "
          "arguments matching its schema.",
          name, *page));
    }
    std::string list;
    for (const json::Value& tool : *tools->array()) {
      list += fmt::format("{}: {}\n", json::textMember(tool, "name"),
                          toolSearch::firstSentence(json::textMember(tool, "description")).text);
    }
    const json::Value* total = found->find("total_matches");
    const std::uint64_t all = total ? total->unsignedInteger().value_or(0) : 0;
    // With a total of 130 and 100 on the page this adds "... and 30 more". Comparing first keeps
    // the unsigned subtraction from wrapping when the total is missing and counts as 0.
    if (all > tools->array()->size())
      list += fmt::format("... and {} more, which only a search finds.\n", all - tools->array()->size());
    return ToolOutput::success(
        fmt::format("Tools of MCP server {0}, one per line with what it does:\n{1}Search this server for the "
                    "tools you need, with "
                    "toolbox search and server \"{0}\", which gives their arguments. Then run one with "
                    "toolbox run. Or open one "
                    "tool by its name.",
                    name, list));
  }
};

// A call of an MCP tool that the model's request offered by its name.
class McpToolRequest : public ToolRequest {
 public:
  McpToolRequest(std::string name, std::string arguments)
      : name_(std::move(name)), arguments_(std::move(arguments)) {}

  // What the server's tool does is not known here, so each such call counts as one that may change
  // something.
  bool readOnly() const override { return false; }
  Result<ToolOutput> run(ToolContext& context) override {
    // An empty result means that the tool can't be found any more, although the request had
    // offered it; the model is then sent to search.
    if (context.mcp) {
      if (auto output = TRY(context.mcp->run(name_, arguments_, context))) return std::move(*output);
    }
    TwoFormText text =
        TwoFormText::naming("{} is no longer available. Use toolbox search to find current tools.", name_);
    context.displayText = std::move(text.displayText);
    return ToolOutput::failure(std::move(text.text));
  }

 private:
  const std::string name_;
  const std::string arguments_;
};

// Reads what belongs to the action, and names the first mistake.
class Reader {
 public:
  explicit Reader(const json::Value& arguments) : arguments_(arguments) {}

  // Returns an empty string when the call is fine, otherwise the mistake. The request may be half
  // filled by then, so the caller has to drop it.
  std::string read(ToolboxRequest& request) {
    using Action = ToolboxRequest::Action;
    const json::Value* open = given(arguments_, "open");
    const json::Value* run = given(arguments_, "run");
    const json::Value* search = given(arguments_, "search");
    // given takes an empty search for nothing, so it is picked up again here, but only when no
    // other action is there. {"search":"","server":"git"} lists git, while
    // {"open":"x","search":""} still opens x.
    if (!open && !run && !search && arguments_.find("search") && arguments_.find("search")->string())
      search = arguments_.find("search");  // the whole list of a server
    if (!open && !run && !search) return "toolbox needs one of open, run, or search";
    if ((open != nullptr) + (run != nullptr) + (search != nullptr) > 1)
      return "toolbox takes exactly one of open, run, or search";
    const std::string* name = (open ? open : run ? run : search)->string();
    if (!name) return "toolbox open, run, and search take a string";
    // A blank search passes, since it can stand for a server's whole list; readSearch refuses it
    // when no server is named.
    if (!search && text::isBlank(*name)) return "toolbox open and run must not be empty";
    request.action = open ? Action::open : run ? Action::run : Action::search;
    if (open) {
      request.target = *name;
      return readKind(request);
    }
    if (run) {
      request.target = *name;
      return readArguments(request);
    }
    // Spaces alone become empty, so that the check for missing words in readSearch catches them
    // too.
    request.search.words = text::isBlank(*name) ? "" : *name;
    return readSearch(request.search);
  }

 private:
  std::string misplaced(std::initializer_list<std::string_view> names, std::string_view action) const {
    // Goes through given, so fields of another action that are filled with null or "" do no harm.
    // The first one with a real value is named.
    for (std::string_view name : names) {
      if (given(arguments_, name))
        return fmt::format("toolbox {} {} with {}", name, name == "arguments" ? "go" : "goes", action);
    }
    return {};
  }

  std::string readKind(ToolboxRequest& request) const {
    if (auto mistake = misplaced({"server", "limit", "cursor"}, "search"); !mistake.empty()) return mistake;
    if (auto mistake = misplaced({"arguments"}, "run"); !mistake.empty()) return mistake;
    const json::Value* kind = given(arguments_, "kind");
    if (kind && (!kind->string() || !text::isOneOf(*kind->string(), {"skill", "mcp_server", "tool"})))
      return "toolbox kind must be skill, mcp_server, or tool";
    if (kind) request.kind = *kind->string();
    const json::Value* resource = given(arguments_, "resource");
    if (resource && !resource->string()) return "toolbox resource must be a file name inside the skill";
    if (resource) request.resource = *resource->string();
    if (const json::Value* offset = given(arguments_, "offset")) {
      // unsignedInteger gives nothing for a value that doesn't fit, so an empty offset right after
      // this means a mistake and not a missing field.
      request.offset = offset->unsignedInteger();
      if (!request.offset) return "toolbox offset must be a non-negative integer";
    }
    return {};
  }

  std::string readArguments(ToolboxRequest& request) const {
    if (auto mistake = misplaced({"resource", "offset", "kind"}, "open"); !mistake.empty()) return mistake;
    if (auto mistake = misplaced({"server", "limit", "cursor"}, "search"); !mistake.empty()) return mistake;
    // What was judged is what runs: nothing else may read the call its own way.
    const auto call = toolbox::parseCall("toolbox", json::toText(arguments_));
    if (!call) return "toolbox arguments must be an object";
    request.arguments = call->arguments;
    return {};
  }

  std::string readSearch(McpToolbox::Search& search) const {
    if (auto mistake = misplaced({"resource", "offset", "kind"}, "open"); !mistake.empty()) return mistake;
    if (auto mistake = misplaced({"arguments"}, "run"); !mistake.empty()) return mistake;
    const json::Value* server = given(arguments_, "server");
    const json::Value* limit = given(arguments_, "limit");
    const json::Value* cursor = given(arguments_, "cursor");
    if (server && !server->string()) return "toolbox server must be an MCP server's name";
    if (server) search.server = *server->string();
    if (limit) {
      const auto count = limit->unsignedInteger();
      // 0 and 21 are refused, 1 and 20 pass. Without a limit the default of 5 in Search stays.
      if (!count || *count == 0 || *count > mostMatches)
        return "toolbox limit must be a whole number from 1 to 20";
      search.limit = *count;
    }
    if (cursor && !cursor->string()) return "toolbox cursor must be an earlier search's next_cursor";
    if (cursor && !server)
      return "toolbox cursor goes with a search of one server: pass the same server again";
    if (cursor) search.cursor = *cursor->string();
    if (search.words.size() > longestSearch) return "toolbox search is too long";
    // Comes after server has been read, because empty words are fine with a server and a mistake
    // without one.
    if (search.words.empty() && !server) {
      return "toolbox search needs what you are looking for. To list one MCP server's tools, give its name "
             "as server "
             "and leave search empty.";
    }
    return {};
  }

  // Only a reference, so the parsed arguments have to outlive the reader. What the request needs
  // is copied into it as strings and numbers.
  const json::Value& arguments_;
};

}  // namespace

// Arguments are checked before a request exists, so a mistake reaches the model as a failed output
// and the server is never called.
ParsedCall tools::parseMcpTool(ToolContext& context, std::string_view arguments) {
  if (auto mistake = conversation::argumentError(context.toolName, arguments))
    return std::unexpected(ToolOutput::failure(std::move(*mistake)));
  return std::make_unique<McpToolRequest>(context.toolName, std::string(arguments));
}

ParsedCall tools::parseToolbox(ToolContext&, std::string_view text) {
  const auto arguments = json::parse(text);
  if (!arguments) return std::unexpected(ToolOutput::failure("toolbox arguments must be valid JSON"));
  if (!arguments->object())
    return std::unexpected(ToolOutput::failure("toolbox arguments must be an object"));
  auto request = std::make_unique<ToolboxRequest>();
  // The reader lives for this one statement, and the request keeps nothing that points into
  // arguments. On a mistake the request is dropped and its text becomes the failure.
  if (std::string mistake = Reader(*arguments).read(*request); !mistake.empty())
    return std::unexpected(ToolOutput::failure(std::move(mistake)));
  return request;
}

// Works on arguments that may not have been checked: a value of the wrong type reads as empty, so
// a faulty call still gets a label. run is looked at before open, and search is what remains.
std::optional<ActivityLabels> tools::describeToolbox(const json::Value& arguments) {
  const auto textOf = [&](std::string_view name) {
    const json::Value* value = given(arguments, name);
    return value && value->string() ? *value->string() : std::string();
  };
  // "mcp_git_list" shows as "Git to list". A name that gives no title, such as read_file, is shown
  // as it was written.
  if (const std::string run = textOf("run"); !run.empty())
    return ActivityLabels{"Using", "Used", mcpTitles::titleFromToolName(text::trim(run)).value_or(run)};
  if (const std::string open = textOf("open"); !open.empty()) {
    const std::string resource = textOf("resource");
    const json::Value* offset = given(arguments, "offset");
    // An offset above 0 or a file other than SKILL.md means reading on in a skill. Offset 0 with
    // SKILL.md is still a plain opening.
    const bool further = (offset && offset->unsignedInteger().value_or(0) > 0) ||
                         (!resource.empty() && resource != "SKILL.md");
    if (further) return ActivityLabels{"Reading skill resource", "Read skill resource", "SKILL.md"};
    return ActivityLabels{"Opening", "Opened", open};
  }
  const std::string server = textOf("server");
  // Mirrors the empty search in Reader: with server "git" and no words the label reads "git's
  // tools".
  if (textOf("search").empty() && !server.empty())
    return ActivityLabels{"Listing", "Listed", server + "'s tools"};
  return ActivityLabels{"Searching", "Searched", "skills and tools"};
}

}  // namespace tarv
