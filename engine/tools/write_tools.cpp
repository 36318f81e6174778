// write_file and edit_file: their arguments. The change itself is made by way of mutation.h.
#include <fmt/format.h>

#include "engine/tools/arguments.h"
#include "engine/tools/mutation.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

// Turns the JSON arguments of write_file and edit_file into one kind of request object. Each parse
// function fills a FileMutationRequest, notes what is wrong with the arguments as it goes, and
// lets answer make the ParsedCall from both. The FileChange then offers check for the size limits
// and fileMutation for whoever carries out the change, since its own run only reports a failure.
constexpr std::size_t maxTextBytes = 4u << 20;
constexpr std::size_t maxPathBytes = 98302;
constexpr std::size_t maxReplacements = 64;

class FileChange : public ToolRequest {
 public:
  // parseEditFile sets request.edit and parseWriteFile leaves it alone; run goes by it to name the
  // right tool.
  FileMutationRequest request;

  // The limits are inclusive and count bytes: 4u << 20 is 4194304, so a text of that size passes
  // and one byte more is refused. Each text is measured alone, not their sum. Both tools go
  // through all the tests, as the fields that a tool doesn't fill stay empty.
  std::optional<std::string> check(ToolContext&) override {
    if (request.path.size() > maxPathBytes)
      return "file mutation preparation failed: path exceeds the preparation limit";
    auto tooLong = [](std::string_view tool, std::string_view field) {
      return fmt::format("{} failed: {} exceeds the 4 MiB preparation limit", tool, field);
    };
    if (request.content.size() > maxTextBytes) return tooLong("write_file", "content");
    for (const EditReplacement& replacement : request.replacements) {
      if (replacement.oldText.size() > maxTextBytes) return tooLong("edit_file", "old_string");
      if (replacement.newText.size() > maxTextBytes) return tooLong("edit_file", "new_string");
    }
    return std::nullopt;
  }

  Result<ToolOutput> run(ToolContext&) override {
    return ToolOutput::failure(fmt::format("{} execution requires canonical tool runtime authorization",
                                           request.edit ? "edit_file" : "write_file"));
  }

  bool writesFiles() const override { return true; }
  bool readOnly() const override { return false; }
  // The pointer leads into this object, so it must not be used once the FileChange is gone.
  const FileMutationRequest* fileMutation() const override { return &request; }
};

// Takes the object to read from, so that the top level of the arguments and an entry of edits are
// read alike.
EditReplacement readReplacement(tools::Arguments& arguments, const json::Value& object) {
  EditReplacement replacement;
  replacement.oldText = arguments.textOf(object, "old_string");
  replacement.newText = arguments.textOf(object, "new_string");
  replacement.all = arguments.flagOf(object, "replace_all");
  return replacement;
}

}  // namespace

ParsedCall tools::parseWriteFile(ToolContext&, std::string_view text) {
  Arguments arguments("write_file", text);
  auto change = std::make_unique<FileChange>();
  change->request.path = arguments.text("path");
  change->request.content = arguments.text("content");
  return arguments.answer(std::move(change));
}

ParsedCall tools::parseEditFile(ToolContext&, std::string_view text) {
  Arguments arguments("edit_file", text);
  auto change = std::make_unique<FileChange>();
  FileMutationRequest& request = change->request;
  request.edit = true;
  request.path = arguments.text("path");

  const json::Value* edits = arguments.find("edits");
  const json::Array* list = edits ? edits->array() : nullptr;
  const json::Value* single = arguments.find("old_string");
  // An old_string that is empty or no string counts as not given, so a blank one beside a filled
  // edits list is no conflict.
  const bool hasSingle = single && single->string() && !single->string()->empty();
  // An empty edits list gives way to a filled old_string:
  // {"edits":[],"old_string":"a","new_string":"b"} yields one replacement.
  if (!edits || (list && list->empty() && hasSingle)) {
    request.replacements.push_back(readReplacement(arguments, arguments.object()));
  } else if (hasSingle) {
    arguments.refuse(
        "takes either old_string and new_string, or edits, not both. Put every replacement in edits.");
  } else if (!list || list->empty()) {
    // An edits value that is no array also ends here, because list is null then.
    arguments.refuseField("edits", "must be a non-empty array");
  } else if (list->size() > maxReplacements) {
    arguments.refuseField("edits", fmt::format("supports at most {} replacements per call", maxReplacements));
  } else {
    for (const json::Value& entry : *list) {
      if (!entry.object()) arguments.refuse("each entry in \"edits\" must be an object");
      request.replacements.push_back(readReplacement(arguments, entry));
    }
  }
  return arguments.answer(std::move(change));
}

}  // namespace tarv
