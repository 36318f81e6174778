/*
 * Prints the installed mods, as one JSON object or as a table. listMods reads the entries, rowsOf
 * pairs each with its source record, and asJson or asText turns the rows into one string that goes
 * out in a single write. Rows refer to the entries without owning them, so the entry list has to
 * outlive them. A broken mod stays in the listing with its problem as text and doesn't make the
 * command fail.
 */
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/commands/command.h"
#include "engine/commands/mods/context.h"
#include "engine/mods/layout.h"
#include "engine/mods/source.h"
#include "engine/terminal/table.h"
#include "native/paths.h"

namespace tarv::mod_cli {
namespace {

struct Row {
  const mods::ModEntry& entry;
  std::optional<mods::SourceRecord> source;

  // A problem outranks the switch: an enabled mod that is broken shows as "broken", and the JSON
  // member "on" still tells that it is enabled.
  std::string_view status() const { return entry.problem ? "broken" : entry.enabled ? "on" : "off"; }
  std::string error() const { return entry.problem ? std::string(problemText(*entry.problem)) : ""; }
  std::string path(const std::string& modsPath) const {
    return paths::join({modsPath, entry.enabled ? entry.name : mods::disabledLinkName(entry.name)});
  }
};

std::vector<Row> rowsOf(const Context& context, const mods::EntryList& list) {
  std::vector<Row> rows;
  for (const mods::ModEntry& entry : list.entries) {
    // A failed read counts as no record, so a bad record costs the row its source and not the
    // whole listing.
    auto source = mods::readSourceRecord(context.modsPath, entry.name);
    rows.push_back({entry, source ? std::move(*source) : std::nullopt});
  }
  return rows;
}

std::string asJson(const Context& context, const std::vector<Row>& rows, bool truncated) {
  std::string text;
  json::JsonWriter out(text);
  // "count" is the number of rows written here, so when "over_limit" is true more mods than that
  // are installed.
  out.beginObject()
      .member("kind", "mod_list")
      .member("count", rows.size())
      .member("over_limit", truncated)
      .key("mods")
      .beginArray();
  for (const Row& row : rows) {
    const auto& manifest = row.entry.manifest;
    const auto& source = row.source;
    out.beginObject()
        .member("name", row.entry.name)
        .textOrNull("version", manifest ? manifest->version : "")
        .member("status", row.status())
        .member("on", row.entry.enabled)
        .textOrNull("source", source ? source->shownSource() : "")
        .textOrNull("ref", source ? source->ref.value_or("") : "")
        .textOrNull("commit", source ? source->commit.value_or("") : "")
        .member("pinned", source && source->pinned())
        .member("path", row.path(context.modsPath))
        .textOrNull("error", row.error())
        .endObject();
  }
  out.endArray().endObject();
  return text + "\n";
}

std::string asText(const std::vector<Row>& rows, bool truncated) {
  std::vector<terminal::Row> cells;
  for (const Row& row : rows) {
    const auto& manifest = row.entry.manifest;
    cells.push_back({shown(row.entry.name, 128), manifest ? manifest->version : "-",
                     std::string(row.status()), row.source ? shown(row.source->shownSource(), 240) : "-"});
  }
  // The finished table is taken apart again, line by line, so that an error can stand right under
  // its row. This relies on one heading line followed by one line for each row, in the order of
  // `rows`.
  const std::string table = terminal::table({{"NAME"}, {"VERSION"}, {"STATUS"}, {"SOURCE"}}, cells);
  std::string_view lines = table;
  std::string text = fmt::format("{}\n", text::next(lines, '\n'));
  for (const Row& row : rows) {
    text += fmt::format("{}\n", text::next(lines, '\n'));
    if (row.entry.problem) text += fmt::format("  error: {}\n", row.error());
  }
  if (truncated)
    text += fmt::format("More than {} mods are installed; extra mods were skipped.\n", mods::mostMods);
  return text;
}

}  // namespace

Result<int> listMods(const Context& context, const Request& request) {
  const mods::EntryList list = TRY(mods::listEntries(context.modsPath));
  const std::vector<Row> rows = rowsOf(context, list);
  // JSON comes first, so an empty folder still gives an object with count 0 and not the sentence
  // below.
  if (request.json) {
    TRY(context.out.write(asJson(context, rows, list.truncated)));
  } else if (rows.empty()) {
    TRY(output::writeLine(context.out, "No mods installed. Add one with: tarv mod add <folder|url>"));
  } else {
    TRY(context.out.write(asText(rows, list.truncated)));
  }
  return commands::succeeded;
}

}  // namespace tarv::mod_cli
