/*
 * Reads mod.json and checks it strictly, so that the rest of the program gets either a whole
 * ModManifest or the reason why there is none. readManifest opens the folder, looks at the file,
 * reads it and hands the text to parseManifest, which applies the rules for the content. A failure
 * keeps two levels: the kind says which step failed, and for `invalid` the error names the broken
 * rule. manifestFailureText goes through the same two levels to find its sentence.
 */
#include "engine/mods/manifest.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/mods/layout.h"

namespace tarv::mods {
namespace {

constexpr std::size_t mostBytes = 65536;

// No control characters and none that changes the direction of what follows.
bool isPlainText(std::string_view text) {
  for (std::size_t at = 0; at < text.size();) {
    const utf8::Decoded next = utf8::decodeAt(text, at);
    const char32_t c = next.point;
    // Besides the control characters, among them tab and line break, this refuses the direction
    // marks, the line and paragraph separators, and the embeddings, overrides and isolates. Such
    // characters could make a description look different from what it holds.
    if (c < 0x20 || (c >= 0x7f && c <= 0x9f) || c == 0x61c || c == 0x200e || c == 0x200f ||
        (c >= 0x2028 && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069)) {
      return false;
    }
    at += next.length;
  }
  return utf8::isValid(text);
}

bool isVersion(std::string_view text) {
  return text::isName(text, 64, ".+-");
}

}  // namespace

Result<ModManifest> parseManifest(std::string_view text) {
  constexpr std::string_view known[] = {"name", "version", "description", "providers", "mcp"};
  // Checked again although readManifest limits what it reads, because parseManifest can be called
  // with a text from elsewhere. It comes before parsing, so the parser never sees a larger text.
  if (text.size() > mostBytes) return fail(Error::TooLarge);
  const auto value = json::parse(text);
  if (!value) return fail(Error::NotJson);
  if (!value->object()) return fail(Error::NotObject);
  // Comes before the known fields are read, so a misspelt "nmae" is reported as UnknownField and
  // not as MissingName.
  for (const json::Member& member : *value->object()) {
    if (!text::isOneOf(member.key, known)) return fail(Error::UnknownField);
  }
  // Gives null both for a missing field and for one that isn't a string, so a name of 5 ends in
  // MissingName.
  const auto string = [&](std::string_view key) {
    const json::Value* field = value->find(key);
    return field ? field->string() : nullptr;
  };
  // A missing field is fine and gives an empty value; one that isn't an object, or has 33 or more
  // members, gives the caller's error. The value is copied, since the parsed document ends with
  // parseManifest.
  const auto object = [&](std::string_view key, Error error) -> Result<std::optional<json::Value>> {
    const json::Value* field = value->find(key);
    if (!field) return std::nullopt;
    if (!field->object() || field->object()->size() > 32) return fail(error);
    return *field;
  };

  ModManifest manifest;
  if (!string("name")) return fail(Error::MissingName);
  manifest.name = *string("name");
  if (!isValidName(manifest.name)) return fail(Error::BadName);
  if (!string("version")) return fail(Error::MissingVersion);
  manifest.version = *string("version");
  if (!isVersion(manifest.version)) return fail(Error::BadVersion);
  // Asks whether the field is there at all, so a description of the wrong type is an error and
  // isn't quietly dropped. The size counts bytes: 256 letters of two bytes each just fit.
  if (value->find("description")) {
    if (!string("description") || string("description")->size() > 512 ||
        !isPlainText(*string("description"))) {
      return fail(Error::BadDescription);
    }
    manifest.description = *string("description");
  }
  manifest.providers = TRY(object("providers", Error::BadProviders));
  manifest.mcp = TRY(object("mcp", Error::BadMcp));
  return manifest;
}

std::expected<ModManifest, ModManifestFailure> readManifest(const fs::Folder& parent, std::string_view name,
                                                            std::optional<std::string_view> modName) {
  using Kind = ModManifestFailure::Kind;
  const auto failed = [](Kind kind, Error error = Error::None) {
    return std::unexpected(ModManifestFailure{kind, error});
  };
  const auto folder = fs::openDir(parent, name);
  if (!folder) {
    // Nothing there, something that isn't a folder, and links that run in a circle all mean the
    // same to the user: the link leads to no mod. Other errors say that a folder may exist but
    // can't be opened, and keep their code.
    const bool missing = folder.error() == Error::FileNotFound || folder.error() == Error::NotDir ||
                         folder.error() == Error::SymLinkLoop;
    return missing ? failed(Kind::folderMissing) : failed(Kind::folderUnopenable, folder.error());
  }
  const auto info = fs::statPath(*folder, "mod.json");
  if (!info) {
    return info.error() == Error::FileNotFound ? failed(Kind::manifestMissing)
                                               : failed(Kind::manifestInaccessible, info.error());
  }
  // The entry isn't followed, so a mod.json that is a link stops here, even when it leads to a
  // regular file.
  if (!info->isFile()) return failed(Kind::notRegularFile);
  // The file can be replaced after the look above, so the read refuses links itself and has its
  // own limit.
  const auto text = fs::readFile(*folder, "mod.json", {.limit = mostBytes, .followLinks = false});
  if (!text) {
    return failed(text.error() == Error::StreamTooLong ? Kind::tooLarge : Kind::manifestUnreadable,
                  text.error());
  }
  auto manifest = parseManifest(*text);
  if (!manifest) return failed(Kind::invalid, manifest.error());
  // Compared last, so a mismatch is reported just for a manifest that is valid otherwise. Without
  // a modName any valid name will do.
  if (modName && manifest->name != *modName) return failed(Kind::nameMismatch);
  return std::move(*manifest);
}

std::string_view manifestFailureText(const ModManifestFailure& failure) {
  using Kind = ModManifestFailure::Kind;
  switch (failure.kind) {
    case Kind::folderMissing:
      return "mod link is broken.";
    case Kind::folderUnopenable:
      return "could not open mod directory.";
    case Kind::manifestMissing:
      return "mod.json is missing.";
    case Kind::manifestInaccessible:
    case Kind::manifestUnreadable:
      return "could not read mod.json.";
    case Kind::notRegularFile:
      return "mod.json must be a regular file, not a link or special file.";
    case Kind::tooLarge:
      return "mod.json is larger than 64 KiB.";
    case Kind::nameMismatch:
      return "mod.json names a different mod.";
    // The kind alone says too little here, so the second switch picks the sentence by the broken
    // rule.
    case Kind::invalid:
      break;
  }
  switch (failure.error) {
    case Error::TooLarge:
      return "mod.json is larger than 64 KiB.";
    case Error::NotJson:
      return "mod.json is not valid JSON.";
    case Error::NotObject:
      return "mod.json must hold one JSON object.";
    case Error::BadName:
      return "The mod name uses lowercase letters, digits and hyphens only, does not start with a hyphen, "
             "and is at most 64 characters.";
    case Error::MissingVersion:
      return "mod.json needs a version.";
    case Error::BadVersion:
      return "The mod version uses letters, digits, dots, plus signs and hyphens only, and is at most 64 "
             "characters.";
    case Error::BadDescription:
      return "The mod description must be plain text of at most 512 bytes, with no control or bidirectional "
             "formatting characters.";
    case Error::BadProviders:
      return "The mod providers must be an object with at most 32 entries.";
    case Error::BadMcp:
      return "The mod mcp servers must be an object with at most 32 entries.";
    case Error::UnknownField:
      return "mod.json has a field tarv does not know.";
    case Error::MissingName:
      return "mod.json needs a name.";
    // Error has many values that parseManifest doesn't return; they get the general sentence.
    default:
      return "could not read mod.json.";
  }
}

}  // namespace tarv::mods
