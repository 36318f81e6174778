/*
 * Makes a document from a call's input and puts it into the task's folder. The text is built
 * first, then the folder is found, and then the file is written in one of two ways: without an
 * output_path as a new file named after the title, with one at that path, after checks and the
 * user's consent. Errors travel up as outcomes, and the last function turns them into a line for
 * the model.
 */
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "src/text/outcome.h"
#include "src/tools/document_writer.h"
#include "src/tools/handlers.h"
#include "src/ui/unicode.h"

namespace tarv::app_tools {
namespace {

using ui::trim_white_space;

// Expects the kind in lower case. An unknown one such as "docx" gives "txt". This serves only the
// tool's own file names; an output_path keeps the ending it came with.
std::string_view ending_of(std::string_view kind) {
  if (kind == "markdown" || kind == "md") return "md";
  if (kind == "html" || kind == "slides" || kind == "presentation") return "html";
  if (kind == "json") return "json";
  if (kind == "csv" || kind == "spreadsheet") return "csv";
  if (kind == "svg" || kind == "chart") return "svg";
  return kind == "obj" || kind == "3d" ? "obj" : "txt";
}

// "Q3 <Review>!" becomes "q3--review" and the time in seconds; "!!!" leaves nothing and becomes
// "artifact". Slashes and dots turn into hyphens too, so a title can't lead into another folder.
std::string file_name(std::string_view title) {
  constexpr std::size_t most = 40;
  std::string name;
  for (const char c : title) name += text::isLetterOrDigit(c) ? text::toLower(c) : '-';
  const std::string_view trimmed = text::trim(name, "-").substr(0, most);
  return fmt::format("{}-{}", trimmed.empty() ? "artifact" : trimmed, clock::nowMs() / 1000);
}

// The task's folder, real and made when missing.
Outcome<std::string> document_root(const ToolCall& call) {
  const std::string root = trim_white_space(call.folder).empty()
                               ? resolveHomeFolder(env::homeDir().value_or(""), {"documents"})
                               : call.folder;
  (void)fs::makePathRecursive(root);
  // The result of making the folder is dropped above, because a folder that is still missing fails
  // here. The real path is needed, as write_named compares resolved paths with it.
  const auto real = fs::realPathOfFolder(root);
  if (!real) return told(real.error());
  return *real;
}

// A new file with a name of our own; of several made in one second none is lost.
Outcome<std::string> write_new(const std::string& root, const std::string& name, std::string_view ending,
                               std::string_view text) {
  // The first try has the bare name, the next ones end in "-2" to "-99". The file is created only
  // if the name is free, so calls on several threads can't overwrite each other's.
  for (int i = 1; i < 100; ++i) {
    const std::string path = i == 1 ? fmt::format("{}/{}.{}", root, name, ending)
                                    : fmt::format("{}/{}-{}.{}", root, name, i, ending);
    const auto written = fs::writeNewFile(path, text);
    if (written) return path;
    // Only a taken name is worth another try; other errors go back at once.
    if (written.error() != Error::PathAlreadyExists)
      return told(fmt::format("Could not write {}: {}", path, fileErrorText(written.error())));
  }
  return told("Could not find a free name");
}

// Git starts programs that its files name.
bool lies_in_git(std::string_view path) {
  // The added slash lets a path that ends in "/.git" match as well, while "/.gitignore" doesn't.
  // Lower case matters where the file system takes ".GIT" for the same folder.
  return text::lowered(std::string(path) + "/").contains("/.git/");
}

// Links count as what they lead to: nothing outside the folder is written. The user is asked, as the file may
// be one of the project's.
Outcome<std::string> write_named(const ToolCall& call, const std::string& root, std::string_view named,
                                 std::string_view text) {
  const auto path = fs::resolveToolPath(root, named, std::nullopt, true);
  if (path && !paths::containsPath(root, *path))
    return told(fmt::format("output_path must stay inside workspace '{}'", root));
  if (!path || lies_in_git(*path)) return told("Invalid output_path");
  // A call without an `ask` function counts as refused. The question comes after the checks, so it
  // shows the resolved path, and before any folder is made, so a refusal leaves nothing behind.
  if (!(call.ask && call.ask("Write a document", *path))) return told("The user did not allow this file.");
  if (const auto made = fs::makePathRecursive(*paths::parent(*path)); !made) return told(made.error());
  const auto written = fs::writeFile(fs::here, *path, text);
  if (!written) return told(fmt::format("Could not write {}: {}", *path, fileErrorText(written.error())));
  return *path;
}

Outcome<std::string> create(const ToolCall& call) {
  const std::string_view given = json::textMember(call.input, "format"),
                         named = trim_white_space(json::textMember(call.input, "output_path"));
  const std::string kind = given.empty() ? "markdown" : text::lowered(given);
  // Only a missing title becomes "Untitled"; a blank one stays empty.
  const std::string* given_title = json::stringMember(call.input, "title");
  const std::string title(given_title ? trim_white_space(*given_title) : "Untitled");
  const std::string text = document_text(kind, title, json::textMember(call.input, "content"), call.input);
  const std::string root = TRY(document_root(call));
  // TRY leaves with the error, so the answer below is built only for a file that was written.
  const std::string path = TRY(named.empty() ? write_new(root, file_name(title), ending_of(kind), text)
                                             : write_named(call, root, named, text));
  std::string answer;
  json::JsonWriter(answer)
      .beginObject()
      .member("status", "ok")
      .member("format", kind)
      .member("title", title)
      .member("path", path)
      .member("bytes", static_cast<std::uint64_t>(text.size()))
      .endObject();
  return answer;
}

}  // namespace

std::string document_tool(const ToolCall& call) {
  const auto created = create(call);
  return created ? *created : fmt::format("Document tool error: {}", created.error());
}

}  // namespace tarv::app_tools
