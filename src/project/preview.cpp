/*
 * Turns addresses and links as people and agents write them into something that can be opened.
 * normalize_address() completes an address by its beginning. resolve_link() first looks for a file
 * of the project, then sorts out what is neither file nor site, and passes the rest through
 * normalize_address(). A file URL that leads to a program is marked to be revealed, not opened.
 */
#include "src/project/preview.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "native/paths.h"
#include "src/text/display.h"
#include "src/ui/unicode.h"

namespace tarv::preview {
namespace {

bool is_file(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  return info && info->isFile();
}

bool starts_program(std::string_view path) {
  constexpr std::string_view endings =
      "js sh exe com bat cmd ps1 vbs vbe jse wsf wsh msi msp scr hta lnk reg cpl jar app pkg dmg psm1 "
      "command "
      "desktop appimage py pl rb run bin";
  const std::string_view name = paths::name(path);
  const std::size_t dot = name.rfind('.');
  // A dot at the start makes a hidden file, not an ending: ".run" has none. Lowering the ending
  // lets "setup.SH" match "sh".
  if (dot != 0 && dot != name.npos && text::holdsWord(endings, text::lowered(name.substr(dot + 1))))
    return true;
  const auto info = fs::statTarget(fs::here, path);
  // The mask covers the execute bits of owner, group and others; one is enough. This finds
  // programs without a telling name.
  return info && info->isFile() && (info->mode & 0111) != 0;
}

bool has_scheme(std::string_view link) {
  const std::size_t colon = link.find(':');
  // One letter before the colon is no scheme, so that "C:" passes for a drive. A dot isn't
  // accepted either, which keeps "main.rs:x" a file name.
  return colon != link.npos && colon > 1 && text::isLetter(link[0]) &&
         std::ranges::all_of(link.substr(0, colon),
                             [](char c) { return text::isLetterOrDigit(c) || c == '+' || c == '-'; });
}

// "src/main.rs:12" and "src/main.rs#L12" without the line.
std::string without_line(std::string_view link) {
  link = link.substr(0, link.find("#L"));
  // The first colon counts, so "src/main.rs:12:5" loses line and column together. Without a digit
  // behind it the colon stays.
  const std::size_t colon = link.find(':');
  const bool line = colon != link.npos && colon + 1 < link.size() && text::isDigit(link[colon + 1]);
  return std::string(line ? link.substr(0, colon) : link);
}

}  // namespace

std::string normalize_address(std::string_view text) {
  const std::string t(ui::trim_white_space(text));
  const auto starts = [&](std::string_view what) { return t.starts_with(what); };
  // The empty text must leave here: the code below reads the first character and cuts it off.
  if (t.empty() || starts("http://") || starts("https://") || starts("file://")) return t;
  if (starts("/")) return words::file_url(t);
  const std::string_view port = std::string_view(t).substr(1);
  if (t[0] == ':' && !port.empty() && std::ranges::all_of(port, text::isDigit)) return "http://localhost" + t;
  if (starts("localhost") || starts("127.0.0.1") || starts("[::1]")) return "http://" + t;
  if (starts("0.0.0.0")) return "http://localhost" + t.substr(7);
  return "https://" + t;
}

std::string find_index_html(const std::string& folder) {
  for (const char* page : {"index.html", "dist/index.html", "public/index.html", "out/index.html"}) {
    const std::string path = paths::join({folder, page});
    // The first page found wins. An empty folder would make the paths relative to the working
    // directory.
    if (!folder.empty() && is_file(path)) return words::file_url(path);
  }
  return {};
}

LinkTarget resolve_link(std::string_view link, const std::string& folder) {
  using Kind = LinkTarget::Kind;
  constexpr std::string_view project_file = "tarv-file:";
  link = ui::trim_white_space(link);
  const bool is_ours = link.starts_with(project_file);
  if (is_ours) link.remove_prefix(project_file.size());
  if (link.empty() || link.starts_with('#')) return {};  // a place in the same text
  const auto starts = [&](std::string_view what) { return link.starts_with(what); };
  // A link marked as the project's own is looked up as a file whatever follows the mark, and can't
  // end as an address.
  if (is_ours || (!starts("http://") && !starts("https://") && !starts("file://"))) {
    // As agents write them: [main.rs](src/main.rs:12).
    for (const std::string& named :
         {std::string(link), without_line(link), without_line(url::percentDecode(link))}) {
      // The link as written comes first, so a file that is really named "notes:1" is found before
      // "notes". "a%20b.txt" needs the third try, which finds "a b.txt".
      const std::string path = paths::resolve({folder, named});
      // Without an open folder there is nothing to resolve a relative path against, so just
      // absolute ones count.
      if ((!folder.empty() || starts("/")) && is_file(path)) return {Kind::file, path};
    }
    if (!is_ours && starts("mailto:")) return {Kind::address, std::string(link)};
    // "README.md" and "main.rs" could be sites, too: nobody means those.
    const bool is_site = starts("www.") || starts("localhost") || starts(":");
    if (is_ours || (!is_site && !has_scheme(link))) return {Kind::missing_file, std::string(link)};
    // Other schemes lead nowhere, such as "javascript:".
    if (!is_site) return {};
  }
  const std::string address = normalize_address(link);
  const std::string path = words::file_url_to_path(address);
  if (path.empty() && address.starts_with("file:")) return {};  // of another machine
  // The path is free of "#usage" or "?x" by now, so such an addition can't hide the ending of a
  // program.
  if (!path.empty() && starts_program(path)) return {Kind::reveal, path};
  return {Kind::address, address};
}

}  // namespace tarv::preview
