/*
 * Builds the settings of a run by laying sources over one another: the project's .tarv.json, then
 * the user's settings.json, then this folder's entry in it, then some variables of the
 * environment. A mistake mostly becomes a notice, and what can still be read counts; only a choice
 * of provider that can't be used makes the load fail. Any doubt about the user's permission mode
 * or rules is gathered in one flag along the way, and at the end it sets the mode to ask. The
 * functions after the loader resolve a provider's name to its configured connection.
 */
#include "engine/config/settings/settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/config/connections/mod_providers.h"
#include "engine/config/settings/env.h"
#include "engine/config/settings/env_notices.h"
#include "engine/config/settings/settings_backup.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/settings/settings_listing.h"
#include "engine/config/settings/settings_mistake.h"
#include "engine/config/values/workspace_dirs.h"

namespace tarv {
namespace {

using Kind = SettingsNoticeKind;

Kind noticeForFile(Error error) {
  switch (error) {
    case Error::DurablePathUnsafe:
      return Kind::durablePathUnsafe;
    case Error::PrivateStatePermissionsUnsupported:
      return Kind::privateStatePermissionsUnsupported;
    case Error::StreamTooLong:
      return Kind::settingsTooLarge;
    default:
      return Kind::malformedSettings;
  }
}

// Errors about one key fold into one notice. The rest become malformedSettings, the one kind for
// which applyObject adds a description of the mistake.
Kind noticeForObject(Error error) {
  switch (error) {
    case Error::UnknownContextLimit:
    case Error::InvalidContextLimitValue:
    case Error::InvalidContextLimitsType:
      return Kind::invalidContextLimits;
    case Error::UnknownToolPlacementTool:
    case Error::InvalidToolPlacementValue:
    case Error::InvalidToolPlacementType:
      return Kind::invalidToolPlacement;
    case Error::RetiredSkillMatchFuzzy:
      return Kind::retiredSkillMatchFuzzy;
    case Error::InvalidModelValue:
      return Kind::invalidModelId;
    case Error::InvalidSkillSymlinkAuthorities:
      return Kind::invalidSkillSymlinkAuthorities;
    default:
      return Kind::malformedSettings;
  }
}

// Preferences that a workspace's entry held once and that now count for the user only.
bool holdsLegacyPreference(const json::Value& entry) {
  // Presence is enough here; the value is not looked at.
  for (const char* key : {"model", "effort", "fast_mode", "ultrafast_mode", "fast_mode_model_bound",
                          "slash_menu_categories", "collapse_tool_calls"}) {
    if (entry.find(key)) return true;
  }
  // These objects may still stand in an entry; only the named members are old. A prompt_history
  // without enabled does not count.
  const auto holds = [&](const char* key, std::initializer_list<const char*> members) {
    const json::Value* object = entry.find(key);
    return object && std::ranges::any_of(members, [&](const char* member) { return object->find(member); });
  };
  return holds("prompt_history", {"enabled"}) || holds("statusLine", {"context", "session"}) ||
         holds("status_line", {"context", "session"});
}

// Serves a single load: load() moves the result out at its end. The options are held by reference
// and must outlive the loader.
class Loader {
 public:
  explicit Loader(const settings::LoadOptions& options) : options_(options) {
    // From here on this is only ever lowered, never raised again.
    out_.homeSettingsUsable = options.userHome.has_value();
  }

  // The order of the steps is the order of precedence, as each overlay goes on top of the earlier
  // ones. The home file is read first but applied after the project's. Mod providers must be added
  // before chooseProvider, since the chosen one may be among them.
  Result<SettingsLoadResult> load() {
    if (options_.userHome) readHomeSettings();
    readProjectFile();
    applyGlobalDocument();
    applyWorkspaceEntry();
    noticeOlderPlacementWords();
    addModProviders();
    // A failure is held back until the end, so that the environment's notices are gathered as
    // well.
    const Result<> chosen = chooseProvider();
    applyEnvironment();
    // Comes last because any step before it may raise the doubt, and an overlay after it could
    // bring another mode back.
    askWhereInDoubt();
    // On failure the result is lost, so its notices are moved out first for a caller that gave a
    // place for them.
    if (!chosen && options_.notices) *options_.notices = std::move(out_.notices);
    TRY(chosen);
    return std::move(out_);
  }

 private:
  // The values index the tables in sourceOf and applySettings, so a change of order here must be
  // made there too.
  enum class Layer { global, workspace, project };

  static NoticeScope scopeOf(Layer layer) {
    return layer == Layer::project ? NoticeScope::project : NoticeScope::user;
  }
  static SettingsSource sourceOf(Layer layer) {
    constexpr SettingsSource sources[] = {SettingsSource::user, SettingsSource::workspace,
                                          SettingsSource::project};
    return sources[static_cast<int>(layer)];
  }

  // Fill in the returned notice before adding another, which may move the list and leave the
  // reference dangling.
  SettingsNotice& notice(Kind kind, NoticeScope scope = NoticeScope::user) {
    return out_.notices.emplace_back(SettingsNotice{.kind = kind, .scope = scope});
  }

  void readHomeSettings() {
    const auto home = HomeDir::open(*options_.userHome, HomeDir::Access::repair);
    if (!home) {
      refuseHome(home.error());
      // refuseHome has just added its notice, so back() is that one, and this text replaces any
      // that it set about ownership.
      if (home.error() == Error::DurablePathUnsafe) {
        out_.notices.back().message = fmt::format("{} must be a folder, not a link", home::homeWord());
      }
      return;
    }
    const auto file = settings::readHomeFile(*home);
    if (!file) {
      refuseHome(file.error());
      // A backup is offered where the content is at fault, here and below, and not where the file
      // could not be reached.
      if (file.error() == Error::StreamTooLong) offerBackup(*home);
    } else if (file->text) {
      // Without a text there is nothing to report, and document_ stays empty for the later steps.
      auto document = json::parse(*file->text);
      if (document && document->object()) {
        document_ = std::move(*document);
      } else {
        notice(Kind::malformedSettings).message =
            settings::describeSyntaxMistake(*file->text) + "; until that is mended, tarv asks before it acts";
        // The unreadable text may have held a mode or rules, and nobody can tell which.
        permissionsInDoubt_ = true;
        offerBackup(*home);
      }
    }
    // The folder may have been repaired even though its file could not be read, so this is asked
    // after either outcome.
    if (home->repaired || (file && file->repaired)) notice(Kind::privateStatePermissionsTightened);
  }

  // A mode or rule that can't be read was meant to hold something back.
  void askWhereInDoubt() {
    // Overwrites any mode already read: a fullAccess from the user's file gives way to ask once a
    // rule is in doubt.
    if (permissionsInDoubt_) out_.settings.permissionMode = PermissionMode::ask;
  }

  void refuseHome(Error error) {
    permissionsInDoubt_ = true;
    SettingsNotice& refused = notice(noticeForFile(error));
    const std::string folder = resolveHomeFolder(*options_.userHome);
    if (const auto info = fs::statTarget(fs::here, folder); info && !info->ours)
      refused.message = fmt::format(
          "{0} belongs to another user, as after `sudo tarv`; `sudo chown -R \"$USER\" {0}` "
          "gives it back",
          text::sanitized(folder));
    // A file that is only too large leaves homeSettingsUsable as it was.
    if (error != Error::StreamTooLong) out_.homeSettingsUsable = false;
  }

  void offerBackup(const HomeDir& home) {
    // The search can fail or can succeed without a find, hence the two checks; neither case is
    // worth a notice.
    const auto backup = settings_backup::findNewest(home);
    if (backup && *backup) notice(Kind::manualBackupAvailable).path = **backup;
  }

  void readProjectFile() {
    const std::string path = paths::join({options_.workspace, ".tarv.json"});
    const auto text = fs::ifExists(fs::readFile(fs::here, path, {.limit = settings::mostFileBytes}));
    if (!text) {
      // A folder of that name is as little use as a file that is too large.
      notice(text.error() == Error::IsDir ? Kind::settingsTooLarge : noticeForFile(text.error()),
             NoticeScope::project);
      return;
    }
    // A missing file arrives here as a success without text, and a project needs no such file.
    if (!*text) return;
    const auto document = json::parse(settings::withoutMark(**text));
    if (!document || !document->object()) {
      notice(Kind::malformedSettings, NoticeScope::project).message = settings::describeSyntaxMistake(**text);
      return;
    }
    // This only tells the user. The keys stay in the document, and applyObject passes the project
    // as their source to the parser.
    for (const json::Member& member : *document->object()) {
      const SettingsKey* key = settings::findKey(member.key);
      if (key && key->status == SettingsKeyStatus::user) {
        notice(Kind::ignoredProjectUserOnlySetting, NoticeScope::project).subject = member.key;
      }
    }
    applyObject(*document, Layer::project);
  }

  void applyGlobalDocument() {
    if (!document_) return;
    // The setting belongs in a workspace's entry, where applyWorkspaceEntry reads it; at the top
    // level it is only reported.
    if (document_->find("additional_directories")) {
      notice(Kind::invalidAdditionalDirectories).subject = "additional_directories";
    }
    const json::Value* workspaces = document_->find("workspaces");
    // Looks at the entries of all folders, not just this one's, but gives a single notice.
    if (workspaces && workspaces->object() &&
        std::ranges::any_of(*workspaces->object(), holdsLegacyPreference, &json::Member::value)) {
      notice(Kind::legacyWorkspacePreferences);
    }
    applyObject(*document_, Layer::global);
  }

  void applyWorkspaceEntry() {
    const json::Value* workspaces = document_ ? document_->find("workspaces") : nullptr;
    if (!workspaces) return;
    // Points into document_, which must not be replaced or changed from here on.
    entry_ = settings::findWorkspaceEntry(*workspaces, options_.workspace, options_.userHome);
    if (!workspaces->object() || (entry_ && !entry_->object())) {
      // Cleared so that noticeOlderPlacementWords does not look into an entry that was refused.
      entry_ = nullptr;
      SettingsNotice& refused = notice(Kind::malformedSettings);
      // The global keys of the same file have been applied by now and stay in force.
      refused.partly = true;
      refused.message = "check workspaces, which holds an object for each folder";
      return;
    }
    if (!entry_) return;
    if (const json::Value* directories = entry_->find("additional_directories")) {
      // A faulty list is dropped and told, while the rest of the entry still applies.
      if (auto texts = parseDirectories(*directories)) {
        out_.additionalDirectories = std::move(*texts);
      } else {
        notice(Kind::invalidAdditionalDirectories).subject = "additional_directories";
      }
    }
    applyObject(*entry_, Layer::workspace);
  }

  // All or nothing: too many items, one that is no text, a repeated one or one that
  // isDirectoryText refuses drops the whole list, so ["/a", "/a"] gives nothing. An empty array is
  // valid and gives an empty list.
  std::optional<std::vector<std::string>> parseDirectories(const json::Value& value) {
    const json::Array* items = value.array();
    if (!items || items->size() > workspaceDirs::mostDirectories) return {};
    std::vector<std::string> texts;
    for (const json::Value& item : *items) {
      if (!item.string() || std::ranges::find(texts, *item.string()) != texts.end()) return {};
      texts.push_back(*item.string());
    }
    const bool absolute = std::ranges::all_of(texts, workspaceDirs::isDirectoryText);
    return absolute ? std::optional(std::move(texts)) : std::nullopt;
  }

  void applyObject(const json::Value& object, Layer layer) {
    const NoticeScope scope = scopeOf(layer);
    noticeUnknownKeys(object, layer);
    // The strict reading comes first. If it refuses the object, the user is told why, and
    // keepWhatCounts goes over the same object for the parts that can still be used.
    auto parsed = settings::parseObject(object, sourceOf(layer), options_.mayRun);
    if (parsed) {
      if (!parsed->shortcutsProblem.empty())
        notice(Kind::invalidShortcuts, scope).subject = parsed->shortcutsProblem;
      applySettings(std::move(parsed->settings), layer);
      return;
    }
    log::trace("config", "settings object refused err={}", errorName(parsed.error()));
    SettingsNotice& refused = notice(noticeForObject(parsed.error()), scope);
    refused.partly = true;
    if (refused.kind == Kind::malformedSettings) {
      refused.message = settings::describeMistake(object, sourceOf(layer), parsed.error());
    }
    if (parsed.error() == Error::InvalidModelValue) out_.homeSettingsUsable = false;
    auto kept = settings::keepWhatCounts(object, sourceOf(layer));
    // resolveProvider answers with this error later. A layer without one does not erase what an
    // earlier layer left.
    if (kept.connectionsError != Error::None) out_.connectionsError = kept.connectionsError;
    // A project's file can't raise the doubt, so a mistake in a repository does not change the
    // user's mode; a doubt that was raised earlier stays.
    permissionsInDoubt_ |= kept.permissionsInDoubt && layer != Layer::project;
    applySettings(std::move(kept.settings), layer);
  }

  void noticeUnknownKeys(const json::Value& object, Layer layer) {
    const bool project = layer == Layer::project;
    for (const UnknownSetting& unknown : settings::findUnknown(object, true)) {
      // The text serves the check below as well, which searches it for a phrase. Rewording
      // unknownText would silence that check without any error.
      const std::string text = settings::unknownText(unknown, project ? ".tarv.json" : settings::fileLabel());
      notice(Kind::unknownSetting, scopeOf(layer)).message = text;
      // "permissions": rules that somebody relies on.
      if (!project && text.find("did you mean permission") != text.npos) permissionsInDoubt_ = true;
    }
  }

  void applySettings(Settings settings, Layer layer) {
    constexpr ContextLimitSource limitSources[] = {ContextLimitSource::global, ContextLimitSource::workspace,
                                                   ContextLimitSource::byDefault};
    constexpr ProvenanceLayer provenance[] = {ProvenanceLayer::userGlobal, ProvenanceLayer::userWorkspace,
                                              ProvenanceLayer::project};
    for (auto& limit : settings.contextLimits) {
      // A limit from the project layer is marked byDefault.
      if (limit) limit->source = limitSources[static_cast<int>(layer)];
    }
    // Must come before the overlay at the end, which moves the models and the provider away.
    out_.provenance.recordObject(settings, provenance[static_cast<int>(layer)]);
    // Rules are also kept apart by layer, so that their origin is still known after the overlay. A
    // project's rules are not kept in either field.
    if (settings.permission && layer == Layer::global) out_.globalRules = *settings.permission;
    if (settings.permission && layer == Layer::workspace) out_.workspaceRules = *settings.permission;
    if (settings.providers) {
      for (const std::string& warning : settings.providers->warnings) {
        notice(Kind::reservedProviderId, scopeOf(layer)).subject = warning;
      }
    }
    // A project's false goes into a field of its own and is taken out of the object, or the
    // overlay would carry it into context.chosen as well.
    if (layer == Layer::project && settings.context.chosen == false) {
      out_.settings.projectContext = false;
      settings.context.chosen.reset();
    }
    out_.settings.overlay(std::move(settings));
  }

  void noticeOlderPlacementWords() {
    // When the user's file is ignored as a whole, advice about single words in it would be beside
    // the point.
    for (const SettingsNotice& notice : out_.notices) {
      if (notice.scope == NoticeScope::user && settings::ignoresWholeFile(notice.kind)) return;
    }
    std::string list;
    const auto collect = [&](const json::Value* object, std::string_view where) {
      const json::Value* placement = object ? object->find("tool_placement") : nullptr;
      if (!placement || !placement->object()) return;
      for (const json::Member& member : *placement->object()) {
        const auto word =
            member.value.string() ? toolPlacement::parseWord(*member.value.string()) : std::nullopt;
        if (!word || !word->older) continue;
        // The older word is derived from the placement and not copied from the file, so "Direct"
        // is shown as direct. Several tools are joined by "; ".
        list += fmt::format("{}{}{} is {}, now called {}", list.empty() ? "" : "; ", member.key, where,
                            word->placement == ToolPlacement::always ? "direct" : "toolbox",
                            toolPlacement::word(word->placement));
      }
    };
    collect(document_ ? &*document_ : nullptr, "");
    collect(entry_, " in this folder's entry");
    if (list.empty()) return;
    SettingsNotice& older = notice(Kind::olderToolPlacementWords);
    older.subject = list;
    older.message =
        fmt::format("In {}, tool_placement uses older words: {}. They work the same, and keep working",
                    settings::fileLabel(), text::sanitized(list));
  }

  void addModProviders() {
    // Only the top level of the user's settings.json can turn mods on; the project's file and the
    // workspace entry are not asked.
    const json::Value* experimental = document_ ? document_->find("experimental") : nullptr;
    const json::Value* mods = experimental ? experimental->find("mods") : nullptr;
    if (!mods || mods->boolean() != true) return;
    std::vector<std::string> problems;
    // userHome can be taken without a check, because document_ is filled only when there is a
    // home. The empty set lets mods bring providers where none were configured.
    out_.settings.providers =
        connections::addModProviders(out_.settings.providers.value_or(ConfiguredProviderSet()),
                                     resolveHomeFolder(*options_.userHome, {"mods"}), problems);
    for (std::string& problem : problems) notice(Kind::modProviderProblem).message = std::move(problem);
  }

  Result<> chooseProvider() {
    std::optional<ProviderRef>& chosen = out_.settings.provider;
    // The file's own choice is noted before the environment may replace it. A failure is passed
    // over here and counts only if the choice still stands at the end.
    if (chosen) {
      if (const auto resolved = out_.resolveProvider(*chosen)) out_.fileProvider = *resolved;
    }
    if (options_.ignoreProviderSelection) {
      // Returns before TARV_PROVIDER is read, so a bad value there can't fail a load that ignores
      // the selection.
      chosen.reset();
      return {};
    }
    if (const auto name = settings::envText("TARV_PROVIDER")) {
      const auto named = base::parseProviderName(*name);
      if (!named) return fail(Error::InvalidProviderValue);
      chosen = *named;
      out_.provenance.recordProvider(ProvenanceLayer::environment);
    }
    // Here a custom provider gets the digest of its connection; one that is unknown, removed or
    // changed fails the load.
    if (chosen) chosen = TRY(out_.resolveProvider(*chosen));
    return {};
  }

  // The value of an override; a notice instead when it is invalid.
  template <class T>
  void takeOverride(Result<std::optional<T>> reading, std::optional<T>& out) {
    // A mistake leaves the field as the files set it and gives a notice, an unset variable leaves
    // it silently, and a value replaces it.
    if (!reading) {
      // The table leads from the error back to its variable and notice, so each error that these
      // readers return needs a row there.
      const auto row =
          std::ranges::find(settings::envOverrides(), reading.error(), &settings::EnvOverride::error);
      log::trace("config", "{} ignored: invalid value", row->variable);
      // Of all overrides only the permission mode raises the doubt, as it may have been meant to
      // restrict.
      permissionsInDoubt_ |= row->notice == Kind::invalidPermissionModeOverride;
      notice(row->notice);
    } else if (*reading) {
      out = std::move(*reading);
    }
  }

  void applyEnvironment() {
    // Runs after chooseProvider, since the model is recorded under the provider then in force.
    // Only its origin is noted here, not the model.
    if (settings::envText("TARV_MODEL")) {
      out_.provenance.recordModel(base::providerName(out_.provider()), ProvenanceLayer::environment);
    }
    takeOverride(settings::envProviderOrder(), out_.settings.providerOrder);
    takeOverride(settings::envProviderStrict(), out_.settings.providerStrict.chosen);
    takeOverride(settings::envReviewModel(), out_.settings.reviewModel);
    takeOverride(settings::envUltrafast(), out_.ultrafastOverride);
    // The run options apply these; here a mistake in them is only told.
    std::optional<PermissionMode> mode;
    std::optional<std::uint64_t> steps;
    std::optional<std::uint8_t> percent;
    takeOverride(settings::envPermissionMode(), mode);
    takeOverride(settings::envMaxAgentSteps(), steps);
    takeOverride(settings::envAutoCompactPercent(), percent);
    settings::addConnectionNotices(out_.notices);
  }

  const settings::LoadOptions& options_;
  SettingsLoadResult out_;
  std::optional<json::Value> document_;  // settings.json
  const json::Value* entry_ = nullptr;   // the workspace's own in it
  bool permissionsInDoubt_ = false;      // a mode or a rule could not be read
};

}  // namespace

const ConfiguredProvider* SettingsLoadResult::connectionOf(const ProviderRef& provider) const {
  // Null means a provider of another kind as well as an unknown name. A pointer that is returned
  // leads into settings.providers and lasts only as long as that does.
  if (provider.kind != ProviderKind::custom || !settings.providers) return nullptr;
  return connections::findConfiguredProvider(settings.providers->providers, provider.name);
}

Result<ProviderRef> SettingsLoadResult::resolveProvider(const ProviderRef& provider) const {
  const auto resolved = settings::resolveSelection(
      provider, settings.providers ? settings.providers->providers : std::vector<ConfiguredProvider>());
  // Another provider in the place of a connection with a mistake in it would get what was not meant for it.
  if (!resolved && connectionsError != Error::None) return fail(connectionsError);
  return resolved;
}

Result<SettingsLoadResult> settings::parseSettings(const LoadOptions& options) {
  return Loader(options).load();
}

// A digest ties a custom provider to the connection it was chosen with: the name gone gives
// ConfiguredProviderRemoved, the name with other contents ConfiguredProviderChanged. Without a
// digest the name alone decides, and a missing one is UnknownConfiguredProvider. Other kinds pass
// unchanged.
Result<ProviderRef> settings::resolveSelection(const ProviderRef& provider,
                                               const std::vector<ConfiguredProvider>& connections) {
  if (provider.kind != ProviderKind::custom) return provider;
  const ConfiguredProvider* connection = connections::findConfiguredProvider(connections, provider.name);
  if (!connection)
    return fail(provider.digest ? Error::ConfiguredProviderRemoved : Error::UnknownConfiguredProvider);
  if (provider.digest && !connections::isConnectionOf(*connection, *provider.digest))
    return fail(Error::ConfiguredProviderChanged);
  ProviderRef resolved = provider;
  // Set even when the request came by name only, so that a later check of the result can notice a
  // changed connection.
  resolved.digest = connections::configuredProviderDigest(*connection);
  return resolved;
}

}  // namespace tarv
