/*
 * Keeps one conversation's catalog and answers from it: it loads skills named in a prompt, opens
 * one by target and ranks them for a search. refresh replaces the catalog, and the other methods
 * read it as it stands; open alone may take a fresh look, into a catalog of its own. Text for the
 * model and notices for the user are built separately, so a skill that fails to load is reported
 * to both.
 */
#include "engine/skills/session_skills.h"

#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/mcp/tools/ranking.h"
#include "engine/skills/content.h"
#include "engine/skills/lookup.h"
#include "engine/skills/requests.h"

namespace tarv::skills {

// Hands the current catalog to discovery along with the folders, and leaves catalog_ as it is.
// Only refresh stores a result.
SkillCatalog SessionSkills::look() const {
  SkillCatalog found = forModel(discover({setup_.workspace, setup_.linkFolders}, catalog_));
  traceDiagnostics(setup_.surface, found.diagnostics);
  return found;
}

void SessionSkills::refresh() {
  // Replaces the entries, so pointers and views taken from the old catalog must not be used
  // afterwards.
  catalog_ = look();
}

bool SessionSkills::holds(std::string_view name) const {
  return std::ranges::find(catalog_.entries, name, &SkillEntry::name) != catalog_.entries.end();
}

SessionSkills::Requested SessionSkills::loadRequested(std::string_view prompt,
                                                      const CancelToken& cancel) const {
  const std::vector<std::string_view> names = requestedNames(prompt, catalog_.entries);
  if (names.empty()) return {};
  Requested out{
      .text =
          "Explicitly invoked skill content for this query:\n"
          "Use every successfully loaded skill for this query. Report blocked or ambiguous requests.\n"
          "Follow each skill's complete instructions and required resources before substantive work.\n"
          "If a skill cannot be followed, state the blocker instead of silently substituting another "
          "workflow.\n"};
  std::string tree;
  std::size_t loaded = 0;
  for (const std::string_view& name : names) {
    std::vector<const SkillEntry*> found;
    for (const SkillEntry& skill : catalog_.entries) {
      // requestedNames merges names that differ in case, so the comparison here ignores case to
      // find them all: with "Deploy" and "deploy" listed, both turn up and the request is
      // ambiguous. At least one is found, as the name came from these entries.
      if (text::equalsIgnoreCase(skill.name, name)) found.push_back(&skill);
    }
    SkillContent content;
    std::string problem;
    if (found.size() > 1) {
      content.text = ambiguousText(found, name, 4096);
      problem = "ambiguous name";
    } else if (auto text = loadContent({.skill = *found[0],
                                        .linkFolders = setup_.linkFolders,
                                        .limits = setup_.limits,
                                        .cancel = cancel})) {
      content = std::move(*text);
      // A refusal arrives as content, not as an error. Its text still goes to the model, but the
      // skill counts as failed.
      if (content.refused) problem = content.text;
    } else {
      problem = errorName(text.error());
      content.text = fmt::format("Could not load {}: {}", xml::escaped(name), problem);
    }
    out.text += conversation::escapeTagOpeners(content.text) + '\n';
    // The address tells the last name from the others, so the loop variable must be a reference.
    tree += &name == &names.back() ? "\n└ " : "\n├ ";
    tree += problem.empty() ? fmt::format("Loaded skill {}", name)
                            : fmt::format("Could not load {}: {}", name, problem);
    loaded += problem.empty();
  }
  // With two of three loaded this reads "Requested skills · 2 loaded · 1 failed", followed by one
  // line for each name.
  out.notice = loaded == names.size()
                   ? fmt::format("{} requested skill{} loaded", loaded, loaded == 1 ? "" : "s")
                   : fmt::format("Requested skills · {} loaded · {} failed", loaded, names.size() - loaded);
  out.notice += tree;
  return out;
}

// An empty optional means that neither the kept catalog nor a fresh look led to a skill; a skill
// that was found but failed gives a failed output instead.
Result<std::optional<ToolOutput>> SessionSkills::open(const Opening& opening, ToolContext& context) {
  constexpr std::string_view warned = "<skill_discovery_warning details=\"context_notice\" />\n";
  const std::string_view notice = catalog_.diagnostics.empty() ? "" : warned;
  // The warning goes in front of the text, so its size comes off what the content may fill.
  const std::size_t budget = context.limits.resultBytes - std::min<std::size_t>(notice.size(), 512);
  // What is gone or new since the turn began takes a second look.
  SkillCatalog now;
  for (const SkillCatalog* catalog : {&catalog_, &now}) {
    // The folders are searched again only when the first round found nothing or a stale location.
    // The result stays local, so catalog_ keeps its state for the turn.
    if (catalog == &now) now = look();
    const auto found = findSkills(catalog->entries, opening.target);
    if (found.empty()) continue;
    if (found.size() > 1)
      return ToolOutput::failure(std::string(notice) + ambiguousText(found, opening.target, budget));
    auto content = loadContent({.skill = *found[0],
                                .linkFolders = setup_.linkFolders,
                                .limits = setup_.limits,
                                .resource = opening.resource,
                                .offset = opening.offset,
                                .resultBytes = budget,
                                .cancel = context.control.cancel});
    if (content) {
      if (!content->userNote.empty() && context.notice) context.notice(content->userNote);
      return ToolOutput{.text = std::string(notice) + content->text, .failed = content->refused};
    }
    if (content.error() == Error::Cancelled) return fail(Error::Cancelled);
    // A stale location from the kept catalog falls through to the second round. If it is stale
    // there too, the loop ends without an output.
    if (content.error() != Error::StaleSkillLocation) {
      context.displayText = fmt::format("{}.", errorName(content.error()));
      return ToolOutput::failure(fmt::format("skill failed: {}", errorName(content.error())));
    }
  }
  return std::nullopt;
}

SkillToolbox::Matches SessionSkills::search(std::string_view words, std::uint64_t limit,
                                            const ToolContext& context) const {
  std::vector<capability_rank::Candidate> candidates;
  // One candidate for each entry, in the same order: the places that come back from ranking are
  // used as indexes into the catalog. Skipping an entry here would shift them.
  for (const SkillEntry& skill : catalog_.entries)
    candidates.push_back({.name = skill.name, .texts = {utf8::prefix(skill.description, 2048)}});
  const auto page = capability_rank::rank({.query = words, .pageSize = limit}, candidates);
  if (!page) return {.list = "[]"};
  const auto longest =
      setup_.limits[static_cast<std::size_t>(ContextLimitKind::skillDescription)].effectiveBytes();
  const auto roots = rootsOf(catalog_.entries);
  Matches out{.total = page->total};
  json::JsonWriter list(out.list);
  list.beginArray();
  // Half of the answer is for the tools.
  for (const std::size_t place : page->places) {
    const SkillEntry& skill = catalog_.entries[place];
    const std::string_view description = utf8::prefix(skill.description, longest);
    // The 512 bytes leave room for the name, the location and the JSON around them. With a limit
    // of 8192, a description of 1000 bytes and a path of 100, the entry is added while the list
    // holds at most 2484. The first that doesn't fit ends the list, and count can stay below
    // total.
    if (out.list.size() + description.size() + skill.path.size() + 512 > context.limits.resultBytes / 2)
      break;
    list.beginObject().member("name", skill.name).member("description", description);
    list.member("location", locationOf(skill, roots)).endObject();
    ++out.count;
  }
  list.endArray();
  return out;
}

}  // namespace tarv::skills
