#include "engine/skills/install.h"

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/copy_folder.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/trace.h"
#include "engine/skills/skill_files.h"
#include "native/paths.h"

namespace tarv::skills {
namespace {

constexpr int deepest = 32;
constexpr const char* originFile = ".tarv-skill-source";

// Links, pipes and git's own files stay behind.
Result<> copySkill(const fs::Folder& from, const std::string& to) {
  TRY(fs::makeDir(fs::here, to, 0755));
  return fs::copyFolder(
      from, TRY(fs::openDir(fs::here, to)),
      {.takes = [](const std::string& path) { return !paths::name(path).starts_with(".git"); },
       .skips = fs::isNoFile});
}

void removeQuietly(const std::string& folder) {
  if (const auto done = fs::deleteTree(fs::here, folder); !done)
    log::trace("skills", "install_leftover folder={} error={}", folder, errorName(done.error()));
}

class Installer {
 public:
  explicit Installer(const InstallRequest& request) : request_(request) {}

  Result<Installed> run() {
    TRY(fs::makePathRecursive(request_.skillsFolder));
    TRY(visit(TRY(fs::open(fs::here, request_.source, {.folder = true})), request_.name, 0));
    return std::move(out_);
  }

 private:
  // The folder itself, then those in it.
  Result<> visit(const fs::Folder& folder, const std::string& name, int depth) {
    TRY(checkCancelled(request_.cancel));
    const bool named = isSkillName(name) && (depth == 0 || !name.starts_with('.'));
    if (const auto file = openSkillMd(folder); file && named) {
      const auto front = readFrontmatter(*file);
      const DeclaredName declared = front ? declaredName(*front, name) : DeclaredName{};
      if (front && !declared.problem && wanted(declared.name, name)) TRY(take(folder, name, declared.name));
    }
    if (depth == deepest) return {};
    for (const fs::Entry& entry : TRY(fs::list(folder))) {
      if (entry.kind != fs::FileKind::folder || entry.name == ".git") continue;
      TRY(visit(TRY(fs::open(folder, entry.name, {.folder = true, .followLinks = false})), entry.name,
                depth + 1));
    }
    return {};
  }

  bool wanted(const std::string& declared, const std::string& folder) const {
    const auto names = [&](const std::string& only) { return only == declared || only == folder; };
    return request_.only.empty() || std::ranges::any_of(request_.only, names);
  }

  Result<> take(const fs::Folder& folder, const std::string& name, const std::string& declared) {
    if (!request_.onlyList) {
      const auto holds = [&](const std::vector<std::string>& names) {
        return std::ranges::find(names, name) != names.end();
      };
      if (holds(taken_)) {
        if (!holds(out_.twice)) out_.twice.push_back(name);
        return {};
      }
      if (!TRY(install(folder, name))) {
        if (!holds(out_.kept)) out_.kept.push_back(name);
        return {};
      }
    }
    taken_.push_back(name);
    out_.names.push_back(declared);
    return {};
  }

  // False when the skill of that name is not ours to replace.
  Result<bool> install(const fs::Folder& folder, const std::string& name) {
    const std::string work = paths::join({request_.skillsFolder, ".skill-install-" + digest::randomHex(16)});
    TRY(fs::makeDir(fs::here, work, 0700));
    auto done = swapIn(folder, name, work);
    if (done || done.error() != Error::SkillInstallRollbackFailed) removeQuietly(work);
    return done;
  }

  Result<bool> swapIn(const fs::Folder& folder, const std::string& name, const std::string& work) {
    const std::string staged = paths::join({work, "staged"}), before = paths::join({work, "backup"});
    const std::string target = paths::join({request_.skillsFolder, name});
    TRY(copySkill(folder, staged));
    TRY(fs::writeFile(fs::here, paths::join({staged, originFile}), request_.origin + '\n'));
    const fs::LockFile lock = TRY(lockName(name));
    const bool replaces = fs::statPath(fs::here, target).has_value();
    if (replaces) {
      const auto origin = fs::readFile(fs::here, paths::join({target, originFile}));
      if (!origin || *origin != request_.origin + '\n') return false;
      TRY(fs::renameEntry(fs::here, target, fs::here, before));
    }
    const auto done = fs::renameEntry(fs::here, staged, fs::here, target);
    if (done) return true;
    if (replaces && !fs::renameEntry(fs::here, before, fs::here, target)) {
      log::trace("skills", "install_rollback_failed target={} backup={}", target, before);
      return fail(Error::SkillInstallRollbackFailed);
    }
    return fail(done.error());
  }

  Result<fs::LockFile> lockName(const std::string& name) const {
    const auto parent = paths::parent(request_.skillsFolder);
    if (!parent) return fail(Error::InvalidSkillsDirectory);
    const fs::Folder home = TRY(fs::openDir(fs::here, *parent));
    const fs::Folder locks = TRY(durable::openPrivateDir(home, ".skill-install-locks"));
    auto lock = fs::acquireLockFile(locks, name, 2000);
    if (lock) return lock;
    return fail(lock.error() == Error::LockBusy          ? Error::SkillInstallLockBusy
                : lock.error() == Error::LockUnsupported ? Error::SkillInstallLockUnsupported
                                                         : lock.error());
  }

  const InstallRequest& request_;
  Installed out_;
  std::vector<std::string> taken_;  // folders
};

}  // namespace

Result<Installed> installFromFolder(const InstallRequest& request) {
  return Installer(request).run();
}

}  // namespace tarv::skills
