// Large values of a session, stored once each as files named by the SHA-256 of their content.
// Records refer to them by {"$blob":"<id>"}.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/files/files.h"

namespace tarv::sessions::blobs {

inline constexpr std::uint64_t maxBytes = 536'870'912;
// Longer data of a record becomes a blob.
inline constexpr std::size_t maxInlineBytes = 262'144;

// 64 lowercase hexadecimal digits.
bool isId(std::string_view id);

// In each of these `folder` is the session's "blobs". Failures of files have the store's names
// (store_error.h). The content is on the disk before it has its name; what is there already is not written
// again. With `unflushed`, the disk is not waited for: the new file is added there, to be flushed later.
Result<std::string> store(const fs::Folder& folder, std::string_view bytes,
                          std::vector<fs::File>* unflushed = nullptr);
Result<> flush(const fs::Folder& folder, std::vector<fs::File> files);
// The same for the first `size` bytes of a file, without holding them in memory.
Result<std::string> storeFile(const fs::Folder& folder, const fs::File& source, std::uint64_t size,
                              std::vector<fs::File>* unflushed = nullptr);
// All blobs of another session. What can't be read is left out.
Result<> copyAll(const fs::Folder& from, const fs::Folder& to);

// NotFound; Corrupt when the content is not what the name says.
Result<std::string> read(const fs::Folder& folder, std::string_view id);

std::string reference(std::string_view id);
// The data itself, or the blob's content when it is a reference to one of the record's blobs.
// InvalidSessionFormat when that blob is missing or damaged.
Result<std::string> resolve(const fs::Folder& folder, std::string data,
                            const std::vector<std::string>& blobs);

}  // namespace tarv::sessions::blobs
