// The application's state: everything that the window shows, and what the user can do with it.
//
// The fields stand in groups, each in its own header of src/state. What touches one group only is done by the
// view that shows it; what crosses groups is a member here.
#pragma once

#include "src/app/sessions.h"
#include "src/app/turn_end.h"
#include "src/checkpoints/undo.h"
#include "src/project/preview.h"
#include "src/state/chat.h"
#include "src/state/composer.h"
#include "src/state/engines.h"
#include "src/state/palette.h"
#include "src/state/panel.h"
#include "src/state/project.h"
#include "src/state/turns.h"
#include "src/state/window.h"
#include "src/state/work.h"
#include "src/text/outcome.h"
#include "src/tools/desktop_tools.h"

namespace tarv::app {

class TarvApp {
 public:
  using Cx = ui::Context<TarvApp>;

  // What stands above this folder or outside the program.
  struct Outside {
    ui::Element (*draw)(TarvApp& app, ui::Window& window, Cx& cx);  // builds the window
    StartEngine start_engine;
    app_tools::ToolRunner* tools = nullptr;  // outlives the application's state
  };
  static ui::Entity<TarvApp> create(ui::App& app, Outside outside);
  ui::Element render(ui::Window& window, Cx& cx);
  void show_notice(std::string text, Cx& cx);  // in the one message line
  void close(Cx& cx);                          // saves what is not saved yet

  // Newer versions (updates.cpp)
  void check_for_updates(bool quiet, Cx& cx);
  void install_update(Cx& cx);
  void restart(Cx& cx);

  // Projects (app_projects.cpp)
  void pick_folder(Cx& cx);  // asks the user
  void new_project(Cx& cx);  // the same for a folder to make
  void open_folder(const std::string& folder, Cx& cx);
  void rename_project(Cx& cx);  // as sidebar.rename_input says
  void toggle_project_folded(const std::string& folder, Cx& cx);
  void archive_project(const std::string& folder, Cx& cx);  // its tasks
  std::vector<std::string> archivable_tasks(const ProjectGroup& project) const;
  void hide_project(const std::string& folder, Cx& cx);  // from the sidebar (project_edits.cpp)
  void refresh_threads(Cx& cx);                          // reads the sidebar's tasks again
  void refresh_project_context(Cx& cx);                  // makes sure that a new task can begin at once

  // Git of the open folder (app_git.cpp)
  void sync_project_state(Cx& cx);  // reads it again
  void switch_branch(const std::string& branch, Cx& cx);
  void create_branch(const std::string& name, Cx& cx);
  void commit_changes(Cx& cx);  // with the message of project.commit_input

  // Tasks (app_tasks.cpp, task_search.cpp)
  void new_task(Cx& cx);
  void open_thread(const ThreadEntry& thread, Cx& cx);
  void discard_empty_tasks(Cx& cx);                 // sessions that were made ahead, with settings of then
  void search_tasks(Cx& cx);                        // for what sidebar.search holds
  void delete_task(const std::string& id, Cx& cx);  // for good: ask before (task_edits.cpp)
  void fork_task(const std::string& id, Cx& cx);    // and opens the copy
  void toggle_archived(const std::string& id, Cx& cx);
  void toggle_pinned(const std::string& id, Cx& cx);

  // Where the window has been (app_history.cpp)
  void navigate(const Route& route, Cx& cx);
  void go_back(Cx& cx);
  void go_forward(Cx& cx);
  void record_history();  // the first step of everything that shows something else
  Route current_route() const;

  // Settings (app_settings.cpp)
  void open_settings(SettingsPage page, Cx& cx);
  // Changes what engines read, beside the main thread; afterwards those that don't work start anew.
  void update_keep_awake(Cx& cx);
  // `check` tells what is still wrong after the change.
  void change_settings(std::function<Outcome<>()> change, std::string message, Cx& cx,
                       std::function<Outcome<>()> check = {});
  void refresh_providers(Cx& cx);  // reads them again
  void choose_language(std::string_view code, Cx& cx);
  void tell_setting(const Outcome<>& outcome, const std::string& message, Cx& cx);  // on top of the page
  void sign_in(const config::ProviderEntry& provider, Cx& cx);
  void edit_key(const std::string& provider, Cx& cx);  // in the one key field, empty
  void save_key(Cx& cx);                               // as it is typed

  // Prompts (send_message.cpp, app_turns.cpp)
  void send_message(std::string_view text, Cx& cx);  // with the composer's tags and attachments
  void send_apart(Message message, Cx& cx);          // what is in the composer stays there
  void edit_again(const Message& message, Cx& cx);   // puts it back into the composer
  void stop_task(Cx& cx);
  // Answers the open task's request of that id, if it still waits; without an option it is cancelled.
  void answer_permission(const json::Value& request, const std::optional<std::string>& option, Cx& cx);

  // Undoes a turn's changes to files, or redoes them (app_undo.cpp)
  void undo_turn(const std::string& task, std::uint64_t turn, checkpoints::UndoMode mode, Cx& cx);

  // Settings of the open task (app_options.cpp)
  const std::vector<ConfigOption>& options_in_force() const;
  // `then` is called once the engine has taken the value.
  void set_config_option(const std::string& id, const std::string& value, Cx& cx,
                         std::function<void(TarvApp& app, Cx& cx)> then = {});
  void refresh_models(Cx& cx);  // asks the providers' servers, once a minute at most

  std::string folio_set() const;  // whose documents show: the open task's; before it begins the folder's
  void refresh_folios(Cx& cx, bool show_latest = false);
  void folios_changed(const std::string& session, bool saved, Cx& cx);

  void open_link(const std::string& link, Cx& cx);  // as agents write them (links.cpp)

  // The panel (app_panel.cpp)
  void open_right_panel_tab(const PanelTab& tab, Cx& cx);
  void toggle_right_panel(Cx& cx);
  void open_file_in_panel(const std::string& path, Cx& cx);
  void open_preview_address(const std::string& text, Cx& cx);  // in the system's browser

  // The composer (app_drafts.cpp)
  void set_composer_text(std::string text, Cx& cx);
  void attach(const std::vector<std::string>& paths, Cx& cx);
  void pick_attachments(Cx& cx);  // asks the user
  static void clear_input(const ui::Entity<ui::TextInput>& input, Cx& cx);

  // Extras (extras.cpp)
  void export_task(Cx& cx);                                 // as Markdown; asks where to
  void retry_with_model(const std::string& model, Cx& cx);  // the last prompt
  void save_prompt(Cx& cx);                                 // what stands in the composer
  void insert_prompt(const std::string& prompt, Cx& cx);
  void step_find(bool backwards, Cx& cx);  // to another message that holds the text
  std::vector<std::size_t> found_messages() const;

  // Pictures and videos over the whole window (media.cpp)
  void open_media(std::vector<std::string> paths, std::size_t index, Cx& cx);
  void step_media(int by, Cx& cx);
  void toggle_video(Cx& cx);  // plays on, stands still, or begins again
  void close_media(Cx& cx);

  WorkState work;
  EngineLinks engines;
  TurnTables turns;
  ProjectState project;
  WindowState window;
  SidebarState sidebar;
  ComposerState composer;
  ChatState chat;
  PaletteState palette;
  FindState find;
  RightPanelState panel;
  SettingsState settings;

 private:
  TarvApp(Outside outside, ui::App& app) : outside_(std::move(outside)), events_(app) {}
  void create_inputs(Cx& cx);
  void time_notice(Cx& cx);
  void listen_to_inputs(Cx& cx);
  static void set_input(const ui::Entity<ui::TextInput>& input, const std::string& text, Cx& cx);
  void read_usage(Cx& cx);
  void restart_idle_engines(Cx& cx);
  void notes_changed(const std::string& by_task, Cx& cx);
  void restore(Cx& cx);
  void tell_of_crash(Cx& cx);
  void start_background_work(Cx& cx);

  void run_in_background(std::function<Outcome<>()> job, Cx& cx);  // a failure shows as the notice
  void follow(const preview::LinkTarget& found, Cx& cx);
  void projects_read(std::vector<ProjectGroup> projects, Cx& cx);
  void run_git(std::function<Outcome<std::string>()> action,
               void (TarvApp::*done)(const Outcome<std::string>& outcome, Cx& cx), Cx& cx);
  void branch_changed(const Outcome<std::string>& outcome, Cx& cx);
  void committed(const Outcome<std::string>& outcome, Cx& cx);

  void choose_for_next(const std::string& id, const std::string& value, Cx& cx);
  void session_ready(Session<NewSession> session, const std::shared_ptr<const std::string>& token, Cx& cx);
  void load_session(const ThreadEntry& thread, Cx& cx);
  bool register_loading(const ThreadEntry& thread, const Session<Engine>& engine, Cx& cx);
  void session_loaded(const std::string& id, const Engine& engine, const EngineClient::Reply& reply, Cx& cx);
  void read_earlier_prompts(TaskState& task, Cx& cx);
  void insert_task_record(const std::string& id, const std::string& folder, const std::string& title);
  void touch_recent_task(const std::string& id);  // unloads tasks that were idle for long

  // Drafts: what is written before a task has begun belongs to its folder.
  void composer_changed(Cx& cx);
  void show_draft(const std::string& owner, Cx& cx);  // the one that stood in the composer is kept
  void fill_composer(Cx& cx);
  void load_draft_parts();  // files and tags, from one window to the next
  void save_draft_parts() const;
  Message& draft(const std::string& owner);
  void keep_draft(const std::string& owner, Message message, Cx& cx);
  void save_drafts(Cx& cx);
  void give_back(const std::string& owner, const Message& message, Cx& cx);  // before what is written there
  void give_back_queue(TaskState& task, Cx& cx);
  std::map<std::string, std::string> take_unsaved_drafts();
  static Outcome<> write_drafts(const std::map<std::string, std::string>& drafts);

  // A prompt's road: checked, composed, begun, run, finished.
  bool can_send(Cx& cx);
  void take_message(Cx& cx);
  void send(Message message, Cx& cx);
  void prompt_composed(const std::string& id, const std::string& owner, const Message& message,
                       Outcome<QueuedPrompt> prompt, Cx& cx);
  void begin_turn(TaskState& task, QueuedPrompt prompt, Cx& cx);
  void run_prompt(const std::string& id, json::Array blocks, Cx& cx);
  // Who is to answer the next prompt: `engine`, unless it is out of date.
  static ui::Task<Session<Engine>> current_engine(ui::App& app, ui::WeakEntity<TarvApp> weak, Engine engine,
                                                  std::string id);
  // What goes out; nothing when the user has stopped it.
  std::optional<json::Array> dispatch_prompt(const std::string& id, const Engine& engine,
                                             const json::Array& blocks);
  void finish_turn(const std::string& id, const Engine& engine, const json::Array& blocks,
                   const EngineClient::Reply& reply, Cx& cx);
  void end_turn(TaskState& task, Cx& cx);
  void fail_turn(TaskState& task, std::string error, Cx& cx);
  void let_go_if_hung(const std::string& id, const std::optional<double>& turn, Cx& cx);
  bool switch_route(TaskState& task, const std::string& error, const json::Array& blocks, Cx& cx);
  void route_switched(const std::string& id, const std::string& from, const json::Array& blocks,
                      const EngineClient::Reply& reply, Cx& cx);

  // What turns do to files
  ui::Channel<bool> capture_files(const TaskState& task, Cx& cx);
  void look_at_files(const std::string& id, const ui::Channel<bool>& done, Cx& cx);
  void record_turn(TaskState& task, Cx& cx);
  void turn_recorded(const std::string& id, const Engine& engine, std::size_t prompt,
                     checkpoints::TurnCheckpoint turn, Cx& cx);
  void turn_undone(const std::string& id, std::uint64_t turn,
                   std::expected<checkpoints::Undone, checkpoints::UndoState> outcome, Cx& cx);
  void load_checkpoints(const std::string& id, Cx& cx);
  void agent_was_told(const TaskState& task, Cx& cx);  // of undone files
  void forget_checkpoints(const std::string& id, Cx& cx);
  void warm_checkpoints(const std::string& folder, Cx& cx);

  struct OptionChange {
    std::string id, value, before;
    std::function<void(TarvApp& app, Cx& cx)> then;
  };
  void option_answered(TaskState& task, const OptionChange& change, const EngineClient::Reply& reply, Cx& cx);
  void remember_choice(std::string key, std::string value, bool is_model, Cx& cx);
  bool run_settings_command(std::string_view message, Cx& cx);  // "/model gpt-5"

  // What engines say
  EngineEvents event_sink() const;
  void handle_engine_message(EngineEvent event, Cx& cx);
  void handle_waiting_messages(Cx& cx);
  void hear(TaskState& task, json::Value params, Cx& cx);
  void update_session(TaskState& task, const json::Value& params, Cx& cx);
  void ask_permission(TaskState& task, EngineEvent event, Cx& cx);
  void add_permission(TaskState& task, PermissionRequest request, Cx& cx);
  void drop_permissions(TaskState& task, Cx& cx);
  void withdraw_permission(TaskState& task, const json::Value& request, Cx& cx);
  void call_tool(TaskState& task, const EngineEvent& event, Cx& cx);
  void engine_exited(const EngineEvent& event, Cx& cx);
  void set_title(TaskState& task, std::string title, Cx& cx);
  void follow_chat();
  void play_video(Cx& cx);
  bool next_picture(Cx& cx);  // true after the last one

  static bool window_is_active(Cx& cx);
  void tell_turn_end(const TaskState& task, TurnEnd end, Cx& cx);
  void tell_outside(const std::string& title, const std::string& text, Cx& cx);

  Outside outside_;
  ui::Channel<EngineEvent> events_;
  bool has_drawn_ = false;
  std::set<std::string> unsaved_drafts_;  // their owners
  ui::Task<> draft_saver_, task_search_, composing_;
};

}  // namespace tarv::app
