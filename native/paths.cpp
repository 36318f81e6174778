#include "native/paths.h"

#include <vector>

namespace tarv::paths {

namespace {

std::string_view withoutSlashesAtEnd(std::string_view path) {
  while (path.size() > 1 && path.back() == '/') path.remove_suffix(1);
  return path;
}

// Calls `use` with each name of the path, empty ones left out.
template <class Use>
void eachName(std::string_view path, Use use) {
  while (!path.empty()) {
    auto end = std::min(path.find('/'), path.size());
    if (end > 0) use(path.substr(0, end));
    path.remove_prefix(std::min(end + 1, path.size()));
  }
}

}  // namespace

bool isAbsolute(std::string_view path) {
  return path.starts_with('/');
}

std::string join(std::initializer_list<std::string_view> pieces) {
  std::string joined;
  for (auto piece : pieces) {
    if (piece.empty()) continue;
    if (!joined.empty()) {
      if (joined.back() != '/') joined += '/';
      if (piece.front() == '/') piece.remove_prefix(1);
    }
    joined += piece;
  }
  return joined;
}

std::string resolve(std::initializer_list<std::string_view> pieces) {
  bool absolute = false;
  std::vector<std::string_view> names;
  for (auto piece : pieces) {
    if (isAbsolute(piece)) {
      absolute = true;
      names.clear();
    }
    eachName(piece, [&](std::string_view name) {
      if (name == ".") return;
      if (name != "..") {
        names.push_back(name);
      } else if (!names.empty() && names.back() != "..") {
        names.pop_back();
      } else if (!absolute) {
        names.push_back(name);
      }
    });
  }
  std::string resolved;
  for (auto name : names) {
    if (absolute || !resolved.empty()) resolved += '/';
    resolved += name;
  }
  if (resolved.empty()) return absolute ? "/" : ".";
  return resolved;
}

std::optional<std::string_view> parent(std::string_view path) {
  path = withoutSlashesAtEnd(path);
  auto slash = path.rfind('/');
  if (slash == path.npos || path.size() == 1) return std::nullopt;
  return withoutSlashesAtEnd(path.substr(0, std::max<std::size_t>(slash, 1)));
}

std::string_view name(std::string_view path) {
  path = withoutSlashesAtEnd(path);
  if (path == "/") return {};
  return path.substr(path.rfind('/') + 1);
}

bool containsPath(std::string_view parent, std::string_view child) {
  if (!child.starts_with(parent)) return false;
  if (child.size() == parent.size()) return true;
  if (parent.empty()) return false;
  return parent.back() == '/' || child[parent.size()] == '/';
}

std::string relative(std::string_view from, std::string_view to) {
  std::vector<std::string_view> start, end;
  std::string fromResolved = resolve({from}), toResolved = resolve({to});
  eachName(fromResolved, [&](std::string_view name) { start.push_back(name); });
  eachName(toResolved, [&](std::string_view name) { end.push_back(name); });
  std::size_t common = 0;
  while (common < start.size() && common < end.size() && start[common] == end[common]) ++common;
  std::string way;
  auto add = [&](std::string_view name) {
    if (!way.empty()) way += '/';
    way += name;
  };
  for (std::size_t i = common; i < start.size(); ++i) add("..");
  for (std::size_t i = common; i < end.size(); ++i) add(end[i]);
  return way;
}

bool isEntryName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && !name.contains('/') && !name.contains('\0');
}

}  // namespace tarv::paths
