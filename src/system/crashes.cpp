/*
 * Finds the newest crash report by the numbers in the file names, compared as numbers:
 * "crash-10.txt" wins over "crash-9.txt". Without a readable folder or a fitting name there is no
 * result.
 */
#include "src/system/crashes.h"

#include <charconv>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/system/env.h"

namespace tarv::system {

std::optional<std::string> latest_crash_report() {
  const std::string path = resolveHomeFolder(env::homeDir().value_or(""), {"crashes"});
  const auto folder = fs::openDir(fs::here, path);
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return {};
  std::optional<std::string> latest;
  std::uint64_t highest = 0;
  for (const fs::Entry& entry : *entries) {
    constexpr std::string_view start = "crash-", end = ".txt";
    std::string_view name = entry.name;
    // "crash-.txt" has just the 10 characters of start and end, so no number, and is skipped.
    if (name.size() <= start.size() + end.size() || !name.starts_with(start) || !name.ends_with(end))
      continue;
    name = name.substr(start.size(), name.size() - start.size() - end.size());
    std::uint64_t number = 0;
    const auto [stop, error] = std::from_chars(name.data(), name.data() + name.size(), number);
    // The whole middle must be a number that fits 64 bits; "12a" stops too early.
    if (error != std::errc() || stop != name.data() + name.size() || (latest && number < highest)) continue;
    highest = number;
    latest = paths::join({path, entry.name});
  }
  return latest;
}

}  // namespace tarv::system
