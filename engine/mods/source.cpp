#include "engine/mods/source.h"

#include <algorithm>

#include "engine/base/files/files.h"
#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/mods/layout.h"
#include "native/paths.h"

namespace tarv::mods {
namespace {

constexpr std::size_t mostSourceBytes = 1024;
constexpr std::string_view badCharacters = "source path or URL has characters tarv does not allow.";

bool isControl(char c) {
  return static_cast<unsigned char>(c) < 0x20 || c == 0x7f;
}

bool isRef(std::string_view text) {
  return text::isName(text, 200, "+-./_") && text[0] != '-' && text[0] != '/' && !text.contains("..");
}

// Where the path of a repository begins; npos when the text is no address of one.
struct Address {
  bool isGit = false;
  std::size_t path = std::string_view::npos;
};
Address findAddress(std::string_view text) {
  for (const std::string_view scheme : {"https://", "ssh://", "file://"}) {
    if (text.starts_with(scheme)) return {true, text.find('/', scheme.size())};
  }
  const std::size_t colon = text.find(':');
  if (text.starts_with("git@") && colon != text.npos) return {true, colon};
  return {};
}

}  // namespace

std::expected<ModSource, std::string_view> parseSource(std::string_view text) {
  if (text.empty()) return std::unexpected("source path or URL cannot be empty.");
  if (text.size() > mostSourceBytes) return std::unexpected("source path or URL is too long.");
  if (std::ranges::any_of(text, isControl)) return std::unexpected(badCharacters);
  const Address address = findAddress(text);
  if (!address.isGit) return ModSource{.text = std::string(text)};
  if (text.contains(' ')) return std::unexpected(badCharacters);
  if (address.path == text.npos) return ModSource{.text = std::string(text), .isGit = true};
  const std::size_t last = std::max(text.rfind('/') == text.npos ? 0 : text.rfind('/'), address.path);
  const std::size_t at = text.find('@', last);
  if (at == text.npos) return ModSource{.text = std::string(text), .isGit = true};
  const std::string_view ref = text.substr(at + 1);
  if (!isRef(ref)) return std::unexpected("git ref is invalid.");
  return ModSource{.text = std::string(text.substr(0, at)), .isGit = true, .ref = std::string(ref)};
}

bool isCommit(std::string_view text) {
  return text.size() == 40 &&
         std::ranges::all_of(text, [](char c) { return text::isDigit(c) || (c >= 'a' && c <= 'f'); });
}

bool SourceRecord::pinned() const {
  return ref && isCommit(*ref);
}

std::string SourceRecord::shownSource() const {
  const std::size_t start = source.find("://");
  if (start == source.npos) return source;
  const std::size_t host = start + 3;
  const std::size_t at = std::string_view(source).substr(0, source.find('/', host)).rfind('@');
  return at == source.npos || at < host ? source : source.substr(0, host) + source.substr(at + 1);
}

std::string writeSourceRecord(const SourceRecord& record) {
  std::string text;
  json::JsonWriter(text)
      .beginObject()
      .member("source", record.source)
      .memberOrNull("ref", record.ref)
      .memberOrNull("commit", record.commit)
      .member("pinned", record.pinned())
      .endObject();
  return text;
}

Result<SourceRecord> parseSourceRecord(std::string_view text) {
  const auto value = json::parseObject(text);
  if (!value || value->object()->size() != 4) return fail(Error::BadRecord);
  const std::string* source = json::stringMember(*value, "source");
  const json::Value* pinned = value->find("pinned");
  if (!source || source->empty() || source->size() > mostSourceBytes ||
      std::ranges::any_of(*source, isControl) || !pinned || !pinned->boolean()) {
    return fail(Error::BadRecord);
  }
  SourceRecord record{.source = *source};
  const auto take = [&](std::string_view key, bool (*fits)(std::string_view),
                        std::optional<std::string>& out) {
    const json::Value* member = value->find(key);
    if (!member || (!member->isNull() && (!member->string() || !fits(*member->string())))) return false;
    if (member->string()) out = *member->string();
    return true;
  };
  if (!take("ref", isRef, record.ref) || !take("commit", isCommit, record.commit))
    return fail(Error::BadRecord);
  return record;
}

Result<std::optional<SourceRecord>> readSourceRecord(const std::string& modsPath, std::string_view name) {
  constexpr std::size_t mostRecordBytes = 16384;
  if (!isValidName(name)) return std::nullopt;
  for (const std::string& link : {std::string(name), disabledLinkName(name)}) {
    const std::string path = paths::join({modsPath, link, sourceRecordName});
    auto text = fs::readFile(fs::here, path, {.limit = mostRecordBytes, .followLinks = false});
    if (text) return TRY(parseSourceRecord(*text));
    if (text.error() == Error::StreamTooLong) return fail(Error::RecordTooLarge);
    const bool missing = text.error() == Error::FileNotFound || text.error() == Error::NotDir ||
                         text.error() == Error::SymLinkLoop;
    if (!missing) return fail(text.error());
  }
  return std::nullopt;
}

}  // namespace tarv::mods
