#include "engine/skills/install_tool.h"

#include <fmt/format.h>

#include "engine/base/digest/random_hex.h"
#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/clone.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_context.h"
#include "engine/mods/source.h"
#include "engine/skills/discovery.h"
#include "engine/skills/install.h"
#include "engine/tools/arguments.h"
#include "native/folders.h"

namespace tarv::skills {
namespace {

constexpr std::int64_t cloneLimitMs = 300'000;  // repositories of skills may hold much else

class TemporaryFolder {
 public:
  static Result<TemporaryFolder> make() {
    TemporaryFolder folder;
    std::string path = native::tempFolder() + "/tarv-skill-install-" + digest::randomHex(16);
    TRY(fs::makeDir(fs::here, path, 0700));
    folder.path_ = std::move(path);
    return folder;
  }
  TemporaryFolder(TemporaryFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  ~TemporaryFolder() {
    if (!path_.empty()) (void)fs::deleteTree(fs::here, path_);
  }

  const std::string& path() const { return path_; }

 private:
  TemporaryFolder() = default;
  std::string path_;
};

// A repository without files of its own, as servers keep them.
bool isBareRepository(const std::string& folder) {
  return fs::exists(fs::here, folder + "/HEAD") && fs::exists(fs::here, folder + "/objects") &&
         fs::exists(fs::here, folder + "/refs");
}

std::string repositoryName(std::string_view address) {
  while (address.ends_with('/')) address.remove_suffix(1);
  if (address.ends_with(".git")) address.remove_suffix(4);
  return std::string(address.substr(address.find_last_of("/:") + 1));
}

class InstallRequestCall : public ToolRequest {
 public:
  std::string source, skill;

  bool readOnly() const override { return false; }

  Result<ToolOutput> run(ToolContext& context) override {
    const auto wanted = readSource(source, skill);
    if (!wanted) return ToolOutput::failure(wanted.error());
    InstallRequest request{.skillsFolder = globalSkillsFolder(),
                           .only = wanted->skills,
                           .onlyList = wanted->onlyList,
                           .cancel = context.control.cancel};
    if (request.skillsFolder.empty())
      return ToolOutput::success("Skill installation is unavailable in this runtime.");
    std::string why;
    const auto installed = install(*wanted, std::move(request), context, why);
    if (installed) return ToolOutput::success(answer(*installed, *wanted));
    if (installed.error() == Error::Cancelled) return fail(Error::Cancelled);
    context.displayText = why.empty() ? fmt::format("{}.", errorName(installed.error())) : why;
    return ToolOutput::failure(fmt::format("install_skill failed: {}{}{}", errorName(installed.error()),
                                           why.empty() ? "" : ": ", xml::escaped(why)));
  }

 private:
  static Result<Installed> install(const InstallSource& wanted, InstallRequest request,
                                   const ToolContext& context, std::string& why) {
    // A folder of the workspace goes before a repository of the same name.
    const auto folder = fs::resolveToolPath(context.workspaceRoot, wanted.place, env::homeDir(), false);
    std::string address = cloneAddress(wanted.place);
    if (folder && fs::realPathOfFolder(*folder)) {
      request.origin = *folder;
      if (!isBareRepository(*folder)) {
        request.source = *folder;
        request.name = paths::name(*folder);
        return installFromFolder(request);
      }
      address = "file://" + *folder;
    }
    if (address.empty()) {
      why = "there is no folder " + wanted.place;
      return fail(Error::FileNotFound);
    }
    const TemporaryFolder clone = TRY(TemporaryFolder::make());
    const auto commit =
        git::clone(clone.path(), {.address = address, .limitMs = cloneLimitMs}, request.cancel);
    if (!commit && commit.error().kind == git::CloneFailure::Kind::cancelled) return fail(Error::Cancelled);
    if (!commit) {
      why = git::describe(commit.error(), wanted.place);
      return fail(Error::SkillInstallFailed);
    }
    request.source = clone.path();
    request.name = repositoryName(address);
    request.origin = mods::SourceRecord{.source = address}.shownSource();  // a password is not to be kept
    return installFromFolder(request);
  }

  static std::string answer(const Installed& installed, const InstallSource& wanted) {
    std::string text;
    if (installed.names.empty() && installed.kept.empty())
      return fmt::format("No matching skills were installed into tarv from {}.", xml::escaped(wanted.place));
    if (wanted.onlyList)
      text = fmt::format("{} holds these skills; none was installed.\n", xml::escaped(wanted.place));
    else
      text = fmt::format("Installed {} skill(s) into tarv.\n", installed.names.size());
    for (const std::string& name : installed.names) text += "- " + xml::escaped(name) + '\n';
    for (const std::string& name : installed.twice)
      text += fmt::format("{} is there twice; the first was installed.\n", xml::escaped(name));
    for (const std::string& name : installed.kept) {
      text += fmt::format(
          "Not installed: {0}. Another skill has that folder name and didn't come from the same place. To "
          "replace it, the user has to remove the folder {0} from tarv's skills first.\n",
          xml::escaped(name));
    }
    return text;
  }
};

}  // namespace

ParsedCall parseInstall(ToolContext&, std::string_view text) {
  tools::Arguments arguments("install_skill", text);
  auto request = std::make_unique<InstallRequestCall>();
  request->source = arguments.text("source");
  request->skill = arguments.optionalText("skill").value_or("");
  return arguments.answer(std::move(request));
}

}  // namespace tarv::skills
