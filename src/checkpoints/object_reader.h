// Contents out of a store, one after another from a single git.
#pragma once

#include <set>
#include "engine/base/system/process.h"

#include "src/checkpoints/store.h"

namespace tarv::checkpoints {

class ObjectReader {
 public:
  static std::optional<ObjectReader> start(const Store& store);
  // Nothing when it is missing or damaged.
  std::optional<std::string> read(const std::string& id);

 private:
  explicit ObjectReader(process::Child git) : git_(std::move(git)) {}
  bool receive();

  process::Child git_;
  std::string received_;
  bool is_in_step_ = true;  // else the next answer may be an earlier object's
};

// Whether the store still has all of them.
Kept<bool> holds_objects(const Store& store, const std::set<std::string>& ids);

}  // namespace tarv::checkpoints
