/*
 * Takes a folio out of the app in two ways: as a web page kept in a cache under the home folder,
 * and as an export in the project or, without one, in the home folder. The page is built as a
 * string, with the folio's text escaped before markup is put around it. Both writers open their
 * folder first, write by way of that handle, and return the path of the file or the error that
 * stopped them.
 */
#include "src/views/panel/folio_page.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/store/folio_content.h"
#include "src/ui/unicode.h"
#include "src/views/markdown/document.h"

namespace tarv::views {
namespace {

// Has to stay at the very start of the page, because a policy in a meta element governs only what
// comes after it. It lets inline scripts and styles and data: or blob: sources work, while
// connections, forms, frame addresses and a changed base are refused.
constexpr std::string_view head =
    "<!doctype html>\n<meta charset=\"utf-8\">\n"
    "<meta http-equiv=\"Content-Security-Policy\" content=\"default-src data: blob: 'unsafe-inline'; "
    "connect-src 'none'; form-action 'none'; frame-src 'none'; base-uri 'none'\">\n";
constexpr std::string_view style =
    "<style>body{margin:24px;font-family:system-ui,sans-serif;line-height:1.5;background:#111216;color:#"
    "f4f4f5}"
    "section{max-width:960px;margin:0 auto 24px;padding:32px;border-radius:14px;background:#1b1c22}"
    "pre{white-space:pre-wrap}td,th{padding:4px 12px;text-align:left}</style>\n";

// Quotes are escaped too, so the result can stand inside a quoted attribute, as srcdoc needs, and
// not only between tags.
std::string escaped(std::string_view text) {
  std::string out;
  for (const char c : text) {
    switch (c) {
      case '&':
        out += "&amp;";
        break;
      case '<':
        out += "&lt;";
        break;
      case '>':
        out += "&gt;";
        break;
      case '"':
        out += "&quot;";
        break;
      default:
        out += c;
    }
  }
  return out;
}

// Puts the content in as it is, so callers have to pass text through escaped first or hand over
// finished markup.
std::string element(std::string_view tag, const std::string& content) {
  return "<" + std::string(tag) + ">" + content + "</" + std::string(tag) + ">";
}

std::string html_of(const std::vector<markdown::Span>& spans) {
  std::string out;
  for (const markdown::Span& span : spans) {
    // Escaping comes before the styles are wrapped around the text; the other way round, these
    // tags would be escaped as well. A span that is both code and bold gets the code element
    // inside the bold one.
    std::string text = escaped(span.text);
    if (span.code) text = element("code", text);
    if (span.bold) text = element("b", text);
    if (span.italic) text = element("i", text);
    if (span.strike) text = element("s", text);
    out += text;
  }
  return out;
}

// Declared ahead because a block and its list of children call each other.
std::string html_of(const std::vector<markdown::Block>& blocks);

std::string html_of(const markdown::Block& block) {
  using Kind = markdown::Block::Kind;
  // A block's own text comes before its children, so the words of a list item stand above the list
  // nested in it. Code, math and images don't use this and take the block's raw text.
  const std::string inner = html_of(block.spans) + html_of(block.children);
  switch (block.kind) {
    case Kind::heading:
      // HTML has headings from 1 to 6 only, so a level of 0 becomes h1 and a level of 9 becomes
      // h6.
      return element("h" + std::to_string(std::clamp(block.level, 1, 6)), inner);
    case Kind::code:
    case Kind::math:
      return element("pre", escaped(block.text));
    case Kind::rule:
      return "<hr>";
    case Kind::quote:
    case Kind::callout:
      return element("blockquote", inner);
    case Kind::list:
      return element("ul", inner);
    case Kind::item:
      return element("li", inner);
    case Kind::table:
      return element("table", inner);
    case Kind::row:
      return element("tr", inner);
    case Kind::cell:
      return element("td", inner);
    case Kind::image:
      return element("p", escaped(block.text));
    case Kind::paragraph:
    case Kind::footnote:
      return element("p", inner);
  }
  // Reached only by a kind that has no case above. Leaving out a default lets compilers warn when
  // a new kind isn't handled.
  return inner;
}

std::string html_of(const std::vector<markdown::Block>& blocks) {
  std::string out;
  for (const markdown::Block& block : blocks) out += html_of(block);
  return out;
}

}  // namespace

// HTML runs in a frame, presentations become one section for each slide, and other kinds are shown
// as their escaped source, not drawn.
std::string folio_page(const Folio& folio) {
  std::string page(head);
  page += element("title", escaped(folio.title)) + "\n";
  if (folio.kind == "html") {
    // In a frame without rights of its own: scripts run, but can't leave it, open windows or load addresses.
    page += "<style>html,body,iframe{margin:0;width:100%;height:100%;border:0;display:block}</style>\n";
    // The browser undoes the escaping when it reads the attribute, so the frame gets the content
    // as it was written.
    return page + "<iframe sandbox=\"allow-scripts\" srcdoc=\"" + escaped(folio.content) + "\"></iframe>\n";
  }
  page += style;
  if (folio.kind == "presentation" || folio.kind == "pptx") {
    for (const std::string& slide : folios::split_slides(folio.content))
      page += element("section", html_of(markdown::parse(slide))) + "\n";
    return page;
  }
  return page + element("pre", escaped(folio.content)) + "\n";
}

// Gives the path if the content is nothing but the name of an existing regular file, else an empty
// string. "out/plot.png" can pass; text of two lines, or a last part without a dot such as
// "out/plot", is turned down before the disk is asked.
std::string file_named_by(const Folio& folio, const std::string& folder) {
  const std::string_view name = ui::trim_white_space(folio.content);
  if (name.empty() || name.contains('\n') || !paths::name(name).contains('.')) return {};
  const std::string path = paths::resolve({folder, name});
  const auto info = fs::statTarget(fs::here, path);
  return info && info->isFile() ? path : std::string();
}

namespace {

// A folio of these kinds may stand for a file of the project. Of none else: the agent chooses the name, and
// an export would hand it the content.
std::string exported_file(const Folio& folio, const std::string& folder) {
  if (!text::isOneOf(folio.kind, {"media", "document", "docx", "pdf", "xlsx", "spreadsheet", "pptx"}))
    return {};
  const std::string named = file_named_by(folio, folder);
  const auto real = fs::realPath(named), top = fs::realPath(folder);
  // Real paths are compared, so a link or ".." that leads out of the folder doesn't pass. The
  // added slash keeps /work/app2/a.pdf from counting as part of /work/app.
  return real && top && real->starts_with(*top + "/") ? *real : std::string();
}

}  // namespace

Outcome<std::string> write_folio_page(const Folio& folio) {
  const std::string home = env::homeDir().value_or("");
  const auto opened = HomeDir::open(home, HomeDir::Access::own);
  if (!opened) return told(opened.error());
  auto folder = durable::openPrivateDir(opened->folder, "cache");
  // Goes down one folder at a time from the opened home, and only if the step before worked. The
  // first error is the one reported.
  if (folder) folder = durable::openPrivateDir(*folder, "folio-preview");
  if (!folder) return told(folder.error());
  // Named by the folio's id, so opening the same folio again replaces its page and doesn't add
  // another.
  const std::string name = folio.id + ".html";
  const auto written = durable::writeFileAtomic(*folder, name, folio_page(folio));
  if (!written) return told(written.error());
  return resolveHomeFolder(home, {"cache", "folio-preview", name});
}

Outcome<std::string> export_folio(const Folio& folio, const std::string& folder) {
  const bool in_project = !ui::trim_white_space(folder).empty();
  const std::string top = in_project ? folder : resolveHomeFolder(env::homeDir().value_or(""), {});
  const char* name = in_project ? ".tarv-folios" : "exports";
  const auto parent = fs::openDir(fs::here, top);
  if (!parent) return told(parent.error());
  const auto made = fs::makeDir(*parent, name);
  // A folder left by an earlier export is fine. The same error also comes when a file or a link
  // has that name, which the open below then refuses.
  if (!made && made.error() != Error::PathAlreadyExists) return told(made.error());
  // A link in its place leads elsewhere, where nothing of ours may be written.
  const auto target = fs::open(*parent, name, {.folder = true, .followLinks = false});
  if (!target) return told(target.error());
  // By default the folio's own text is exported under the extension of its kind. Both are replaced
  // together when the content names a file of the project, so that the file's bytes and its
  // extension belong together.
  std::string extension(folios::export_extension(folio.kind)), content = folio.content;
  if (const std::string named = exported_file(folio, folder); !named.empty()) {
    // Read before anything is written, so a file that can't be read ends the export without
    // leaving an incomplete one.
    auto bytes = fs::readFile(fs::here, named);
    if (!bytes) return told(bytes.error());
    // Takes what follows the last dot: "report.v2.pdf" gives "pdf". The rest of the name is
    // dropped, as the export is called by the folio's id.
    extension = named.substr(named.rfind('.') + 1);
    content = std::move(*bytes);
  }
  const std::string file = folio.id + "." + extension;
  const auto written = durable::writeFileAtomic(*target, file, content);
  if (!written) return told(written.error());
  return paths::join({top, name, file});
}

}  // namespace tarv::views
