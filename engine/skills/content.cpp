/*
 * Turns one file of a skill into the text the model gets, or into a refusal that says which limit
 * stood in the way. Loading first opens the skill's folder and checks that its SKILL.md still
 * declares the name in the catalog entry, and that check comes before another file is read. The
 * file is then read up to the file limit and handed to the writer, which picks between the whole
 * text, a piece from an offset, and a refusal. Limits count in bytes, but cuts fall between lines
 * or at least between characters.
 */
#include "engine/skills/content.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/skills/skill_files.h"

namespace tarv::skills {
namespace {

using Limit = ContextLimitKind;

// Slashes at the end don't count, so "SKILL.md/" is the skill's own file too. A resource of
// slashes alone ends up empty here and is not.
bool isSkillMd(std::string_view resource) {
  if (resource.empty()) return true;
  while (resource.ends_with('/')) resource.remove_suffix(1);
  return resource == "SKILL.md";
}

// A file below the skill's folder; no link on the way is followed.
Result<fs::File> openResource(const fs::Folder& folder, std::string_view path) {
  if (paths::isAbsolute(path)) return fail(Error::InvalidSkillResourcePath);
  fs::Folder below;
  // Goes down one name at a time from the folder just opened. The next folder is opened before
  // `below` gives up the old one, so `at` stays valid during the call.
  for (const fs::Folder* at = &folder;;) {
    std::string_view name = text::next(path, '/');
    // Passes over doubled slashes: "a//b" is read as "a/b".
    if (name.empty() && !path.empty()) continue;
    if (!paths::isEntryName(name)) return fail(Error::InvalidSkillResourcePath);
    // Nothing but slashes is left, so this name is the file: "docs/x.md/" opens x.md.
    if (path.find_first_not_of('/') == path.npos) return fs::open(*at, name, {.followLinks = false});
    below = TRY(fs::open(*at, name, {.access = native::Access::pass, .folder = true, .followLinks = false}));
    at = &below;
  }
}

struct FileText {
  std::string text;        // as far as it may be read, cut between two lines
  std::uint64_t size = 0;  // of the whole file
};

// Looks at the file before and after reading, so that the text and the size belong to the same
// state of it.
Result<FileText> readText(const fs::File& file, std::uint64_t limit) {
  const fs::FileInfo before = TRY(fs::statFile(file));
  if (!before.isFile()) return fail(Error::InvalidSkillResource);
  // A UTF-8 character has at most four bytes, so three bytes more hold the end of one that begins
  // just before the limit.
  FileText out{.text = std::string(std::min(before.size, limit + 3), '\0'), .size = before.size};
  const std::size_t read = TRY(fs::readAllAt(file, out.text, 0));
  const fs::FileInfo after = TRY(fs::statFile(file));
  if (read < out.text.size() || after.size != before.size || after.modifiedNs != before.modifiedNs)
    return fail(Error::SkillResourceChanged);
  if (before.size > limit) {
    // With a limit of 100 and the lines "0", "1", "2" and so on, the last line end within it is
    // byte 97, so 98 bytes stay. A first line longer than the limit is cut between two characters.
    // The test of `end` keeps a limit of 0 from searching the whole text, as `end - 1` wraps
    // around.
    std::size_t end = utf8::prefixLenAtBoundary(out.text, limit);
    if (const std::size_t line = out.text.rfind('\n', end - 1); end > 0 && line != out.text.npos)
      end = line + 1;
    out.text.resize(end);
  }
  // Comes after the cut, or half a character at the end of the bytes read would make a text look
  // binary.
  if (!text::isValidUtf8(out.text)) return fail(Error::BinarySkillResource);
  return out;
}

// Keeps references and a view, so the request, the resource and the file must outlive it.
class Writer {
 public:
  Writer(const ContentRequest& request, std::string_view resource, const FileText& file)
      : request_(request), resource_(resource), file_(file) {}

  SkillContent write() const {
    if (request_.offset) return piece(*request_.offset);
    const bool whole = file_.text.size() == file_.size;
    const ContextLimitSetting& chunk = setting(Limit::skillChunk);
    // A chunk limit left at its default doesn't hold back a whole text; one that was set does.
    const bool fitsPiece =
        chunk.source == ContextLimitSource::byDefault || file_.text.size() <= chunk.effectiveBytes();
    if (whole && fitsPiece) {
      std::string text = fmt::format(
          "<skill_content name=\"{}\" location=\"{}\" resource=\"{}\" "
          "complete=\"true\">\n{}\n</skill_content>",
          xml::escaped(request_.skill.name), xml::escaped(request_.skill.path), xml::escaped(resource_),
          file_.text);
      // Measured with the tags and escapes, since the caller's room is for the whole answer.
      if (!request_.resultBytes || text.size() <= *request_.resultBytes)
        return {.text = std::move(text), .complete = true};
    }
    // Who can ask for the rest gets the beginning.
    if (request_.resultBytes) return piece(0);
    // Without `resultBytes` and an offset there is no partial answer, even though the beginning
    // has been read.
    return blocked(whole ? blockedChunk(0) : blockedRemainder());
  }

 private:
  const ContextLimitSetting& setting(Limit kind) const {
    return request_.limits[static_cast<std::size_t>(kind)];
  }

  static SkillContent blocked(std::string tag) {
    // The members are set in order: `text` copies the tag before `userNote` takes it.
    return {.text = tag, .refused = true, .userNote = std::move(tag)};
  }

  // What a limit has done, for the model.
  std::string tag(Limit kind, std::string_view action, std::string_view about, std::uint64_t observed,
                  std::string_view more) const {
    const std::string_view name = contextLimits::name(kind);
    // `about` and `more` go in as they are, so callers start them with a space and escape the
    // values.
    return fmt::format(
        "<context_limit name=\"{}\" action=\"{}\"{} observed_bytes=\"{}\" effective_bytes=\"{}\" "
        "source=\"{}\"{} override=\"--context-limit {}=BYTES|off\" />",
        name, action, about, observed, setting(kind).effectiveBytes(),
        contextLimits::sourceWord(setting(kind).source), more, name);
  }
  std::string blockedRemainder() const {
    return tag(Limit::skillFile, "blocked_remainder", "", file_.size,
               fmt::format(" resource=\"{}\"", xml::escaped(resource_)));
  }
  std::string blockedChunk(std::uint64_t offset) const {
    return tag(Limit::skillChunk, "blocked",
               fmt::format(" skill=\"{}\" resource=\"{}\"", xml::escaped(request_.skill.name),
                           xml::escaped(resource_)),
               file_.text.size() - offset, fmt::format(" offset=\"{}\"", offset));
  }

  // The same for the user.
  std::string userNote(std::string_view lead, std::string_view what, std::uint64_t observed,
                       Limit kind) const {
    return fmt::format(
        "{}\"{}/{}\" {}: it is {} bytes, over {}{}", lead, request_.skill.name, resource_, what, observed,
        contextLimits::limitNote(kind, setting(kind).effectiveBytes(), "bytes", setting(kind).source),
        contextLimits::changeHint(kind));
  }

  SkillContent piece(std::uint64_t offset) const {
    const std::string_view text = file_.text;
    // Offsets count in the text that was read. Its very end is allowed and gives an empty piece if
    // the file ends there too.
    if (offset > text.size() || (offset < text.size() && utf8::isContinuation(text[offset])))
      return {.text = "skill offset must be at a valid UTF-8 boundary within the selected resource",
              .refused = true};
    // An empty piece here would look like the end of the file.
    if (offset == text.size() && text.size() < file_.size) return blocked(blockedRemainder());

    std::string opening = fmt::format("<skill_content name=\"{}\" resource=\"{}\"",
                                      xml::escaped(request_.skill.name), xml::escaped(resource_));
    const std::string_view rest = text.substr(offset);
    const std::uint64_t chunk = setting(Limit::skillChunk).effectiveBytes();
    const std::size_t aroundIt = opening.size() + 400;
    const std::size_t room = request_.resultBytes.value_or(SIZE_MAX);
    // Keeps room for the tags, but at most half of it. With 9000 bytes and an opening of 43, 443
    // are set aside and 8557 left for text; with 600 bytes, 300 are left.
    const std::uint64_t most = std::min<std::uint64_t>(chunk, room - std::min(room / 2, aroundIt));
    std::size_t length = utf8::prefixLenAtBoundary(rest, most);
    if (length < rest.size()) {
      const std::size_t line = rest.substr(0, length).rfind('\n');
      if (line != rest.npos) length = line + 1;
    }
    // Not even one character fits. A piece without text would send the reader back to the same
    // offset again and again.
    if (length == 0 && !rest.empty()) return blocked(blockedChunk(offset));

    const std::uint64_t next = offset + length;
    SkillContent out{.text = std::move(opening)};
    out.text += fmt::format(" offset=\"{}\" next_offset=\"{}\">\n{}", offset, next, rest.substr(0, length));
    // When the chunk limit made the cut, the user is told. When the room for the answer did, the
    // reader just goes on from `next`.
    if (next < text.size() && most == chunk) {
      out.text += '\n' + tag(Limit::skillChunk, "truncated", "", rest.size(),
                             fmt::format(" next_offset=\"{}\"", next));
      out.userNote = userNote("Skill file ", "was cut", rest.size(), Limit::skillChunk) +
                     fmt::format("; the model can read the rest from byte {}", next);
    } else if (next < text.size()) {
      out.text += fmt::format("\n<truncated observed_bytes=\"{}\" next_offset=\"{}\" />", rest.size(), next);
    } else if (text.size() < file_.size) {
      // The piece reaches the end of what the file limit let in, but the file goes on.
      out.text += '\n' + blockedRemainder();
      out.userNote = userNote("The rest of skill file ", "was not loaded", file_.size, Limit::skillFile);
    }
    out.text += "\n</skill_content>";
    return out;
  }

  const ContentRequest& request_;
  const std::string_view resource_;
  const FileText& file_;
};

}  // namespace

Result<SkillContent> loadContent(const ContentRequest& request) {
  TRY(checkCancelled(request.cancel));
  const SkillEntry& skill = request.skill;
  const auto folder = skill.authority.empty()
                          ? fs::open(fs::here, skill.path, {.folder = true, .followLinks = false})
                          : openWithinAuthority(skill.path, skill.authority, request.linkFolders);
  const auto skillMd = folder ? openSkillMd(*folder) : fail(folder.error());
  // A folder that can't be opened and a missing SKILL.md count the same: the catalog entry no
  // longer fits.
  if (!skillMd) return fail(Error::StaleSkillLocation);
  const std::uint64_t limit = request.limits[static_cast<std::size_t>(Limit::skillFile)].effectiveBytes();
  const std::string_view resource = text::trim(request.resource);

  const bool own = isSkillMd(resource);
  FileText file;
  // The name is checked in the same bytes that are shown, so SKILL.md isn't read a second time.
  if (own) file = TRY(readText(skillMd->file, limit));
  const SkillFrontmatter front = own ? parseFrontmatter(file.text) : TRY(readFrontmatter(*skillMd));
  const DeclaredName declared = declaredName(front, paths::name(skill.path));
  // Another skill may have moved into the folder since the catalog was made.
  if (declared.problem || declared.name != skill.name) return fail(Error::StaleSkillLocation);
  if (!own) file = TRY(readText(TRY(openResource(*folder, resource)), limit));
  return Writer(request, own ? "SKILL.md" : request.resource, file).write();
}

}  // namespace tarv::skills
