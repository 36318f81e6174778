// The application's state: entities that tell their watchers of changes, globals, and when it all takes
// effect.
#pragma once

#include <any>
#include <typeindex>

#include "src/ui/executor.h"

namespace tarv::ui {

class App;
class ImageStore;
class Platform;
class TextSystem;
class Window;
class KeyMap;
struct Action;
template <class T>
class Context;
template <class T>
class WeakEntity;

struct Listener {
  virtual ~Listener() = default;
};
// Whoever listens keeps this: without it nothing is heard any more.
struct [[nodiscard]] Subscription : std::shared_ptr<const Listener> {
  using shared_ptr::shared_ptr;
};

template <class... Args>
struct ListenerOf : Listener {
  explicit ListenerOf(std::function<void(Args...)> f) : call(std::move(f)) {}
  std::function<void(Args...)> call;
};

// Listeners of one kind. Those that were dropped meanwhile are left out.
template <class... Args>
class Listeners {
 public:
  Subscription add(std::function<void(Args...)> call) {
    auto listener = std::make_shared<ListenerOf<Args...>>(std::move(call));
    std::erase_if(list_, [](const auto& old) { return old.expired(); });
    list_.push_back(listener);
    return listener;
  }
  void call(Args... args) const {
    const auto now = list_;
    for (const auto& weak : now) {
      if (const auto listener = weak.lock()) listener->call(args...);
    }
  }

 private:
  std::vector<std::weak_ptr<ListenerOf<Args...>>> list_;
};

// What every entity has, whatever its type.
struct EntityCell {
  virtual ~EntityCell() = default;
  bool busy = false;  // being updated
  bool notifying = false;
  std::uint64_t version = 1;  // grows with each notification
  Listeners<App&> observers;
  std::unordered_map<std::type_index, Listeners<const std::any&, App&>> subscribers;
};

template <class T>
struct CellOf : EntityCell {
  std::optional<T> value;
};

[[noreturn]] void fail_nested_update(const char* type);

template <class T>
class Entity {
 public:
  Entity() = default;
  explicit Entity(std::shared_ptr<CellOf<T>> cell) : cell_(std::move(cell)) {}
  explicit operator bool() const { return cell_ != nullptr; }
  bool operator==(const Entity&) const = default;
  const T& read() const { return *cell_->value; }
  // Calls f(value, context). An update of an entity within its own update is a fault and ends the program.
  template <class F>
  auto update(App& app, F&& f) const;
  const std::shared_ptr<CellOf<T>>& cell() const { return cell_; }

 private:
  std::shared_ptr<CellOf<T>> cell_;
};

template <class T>
class WeakEntity {
 public:
  WeakEntity() = default;
  WeakEntity(const Entity<T>& entity) : cell_(entity.cell()) {}  // NOLINT: any handle can be held weakly
  explicit WeakEntity(std::weak_ptr<CellOf<T>> cell) : cell_(std::move(cell)) {}
  std::optional<Entity<T>> lock() const {
    auto cell = cell_.lock();
    if (!cell || !cell->value) return std::nullopt;
    return Entity<T>(std::move(cell));
  }
  // As Entity::update; does nothing and gives false when the entity is gone.
  template <class F>
  bool update(App& app, F&& f) const {
    const auto entity = lock();
    if (entity) entity->update(app, std::forward<F>(f));
    return entity.has_value();
  }

 private:
  std::weak_ptr<CellOf<T>> cell_;
};

class App {
 public:
  App(Platform& platform, TextSystem& text);
  ~App();
  App(const App&) = delete;

  // An entity made by make(context), which knows its own handle already.
  template <class T, class Make>
  [[nodiscard]] Entity<T> create(Make&& make);

  template <class T>
  void notify(const Entity<T>& entity) {
    notify_cell(entity.cell());
  }
  template <class T>
  Subscription observe(const Entity<T>& entity, std::function<void(App&)> f) {
    return entity.cell()->observers.add(std::move(f));
  }
  template <class Event, class T>
  Subscription subscribe(const Entity<T>& entity, std::function<void(const Event&, App&)> f) {
    return entity.cell()->subscribers[typeid(Event)].add(
        [f = std::move(f)](const std::any& event, App& app) { f(std::any_cast<const Event&>(event), app); });
  }
  // Runs after the update in progress.
  void defer(std::function<void(App&)> f);

  // Every view renders again.
  template <class G>
  void set_global(G value) {
    Update update(*this);
    globals_[typeid(G)] = std::move(value);
    globals_changed();
    defer([](App& app) { app.global_observers_[typeid(G)].call(app); });
  }
  template <class G>
  const G& global() const {
    return std::any_cast<const G&>(globals_.at(typeid(G)));
  }
  template <class G>
  bool has_global() const {
    return globals_.contains(typeid(G));
  }
  template <class G>
  Subscription observe_global(std::function<void(App&)> f) {
    return global_observers_[typeid(G)].add(std::move(f));
  }
  std::uint64_t globals_version() const { return globals_version_; }

  Subscription on_quit(std::function<void(App&)> f) { return quitting_.add(std::move(f)); }
  Subscription on_window_closed(std::function<void(App&)> f) { return window_closed_.add(std::move(f)); }
  // The system went from light to dark or back: platform().is_dark().
  Subscription on_appearance_changed(std::function<void(App&)> f) { return appearance_.add(std::move(f)); }
  void appearance_changed() { appearance_.call(*this); }
  void quit();
  bool has_quit() const { return has_quit_; }

  Executor& executor() { return executor_; }
  Platform& platform() { return platform_; }
  TextSystem& text() { return text_; }
  KeyMap& keys() { return *keys_; }
  ImageStore& images() { return *images_; }
  double now() const { return executor_.now(); }

  // For an action that no element took; the latest handler counts.
  void on_action(Action action, std::function<void(Window&)> f);
  bool run_action(Action action, Window& window);

  // Stops every animation of the toolkit.
  bool reduced_motion = false;

  // While one exists, effects wait; they run when the outermost one ends.
  class Update {
   public:
    explicit Update(App& app) : app_(app) { app_.depth_++; }
    ~Update() { app_.end_update(); }
    Update(const Update&) = delete;

   private:
    App& app_;
  };

  void notify_cell(const std::shared_ptr<EntityCell>& cell);
  void add_window(Window& window) { windows_.push_back(&window); }
  void remove_window(Window& window);
  // Destroys it once no event is being handled.
  void close_window(std::unique_ptr<Window> window);
  const std::vector<Window*>& windows() const { return windows_; }

 private:
  void end_update();
  void globals_changed();

  Platform& platform_;
  TextSystem& text_;
  Executor executor_;
  std::unique_ptr<KeyMap> keys_;
  int depth_ = 0;
  std::vector<std::function<void(App&)>> effects_;
  std::unordered_map<std::type_index, std::any> globals_;
  std::unordered_map<std::type_index, Listeners<App&>> global_observers_;
  std::uint64_t globals_version_ = 1;
  Listeners<App&> appearance_, quitting_, window_closed_;
  std::unordered_map<std::string_view, std::function<void(Window&)>> actions_;  // by name
  bool has_quit_ = false;
  std::vector<Window*> windows_;
  std::vector<std::unique_ptr<Window>> closed_;
  std::unique_ptr<ImageStore> images_;
};

// What an entity's own code gets: the application and the entity's handle.
template <class T>
class Context {
 public:
  Context(App& app, WeakEntity<T> self) : app_(app), self_(std::move(self)) {}
  operator App&() const { return app_; }  // NOLINT: a context serves wherever the application does
  App& app() const { return app_; }
  const WeakEntity<T>& weak() const { return self_; }
  Entity<T> entity() const { return *self_.lock(); }
  void notify() const { app_.notify(entity()); }
  template <class Event>
  void emit(Event event) const {
    app_.defer([self = self_, event = std::any(std::move(event))](App& app) {
      const auto entity = self.lock();
      if (!entity) return;
      const auto found = entity->cell()->subscribers.find(typeid(Event));
      if (found != entity->cell()->subscribers.end()) found->second.call(event, app);
    });
  }
  // An event handler that calls f(value, context), or f(value, event, window, context), while the entity
  // lives. A member serves as well: cx.listener(&View::toggle); one that takes nothing is followed by a
  // notify().
  template <class F>
  auto listener(F f) const {
    return [self = self_, f = std::move(f)](auto&& event, Window& window) {
      self.update(app_of(window), [&](T& value, Context<T>& cx) {
        if constexpr (std::is_invocable_v<const F&, T&, Context<T>&>) {
          std::invoke(f, value, cx);
        } else if constexpr (std::is_invocable_v<const F&, T&>) {
          std::invoke(f, value);
          cx.notify();
        } else {
          std::invoke(f, value, event, window, cx);
        }
      });
    };
  }
  // f(value, event, context) for each event that another entity emits.
  template <class Event, class Other, class F>
  Subscription subscribe(const Entity<Other>& other, F f) const {
    return app_.subscribe<Event>(other, [self = self_, f = std::move(f)](const Event& event, App& app) {
      self.update(app, [&](T& value, Context<T>& cx) { f(value, event, cx); });
    });
  }
  // f(value, context) after each change of another entity.
  template <class Other, class F>
  Subscription observe(const Entity<Other>& other, F f) const {
    return app_.observe(other, [self = self_, f = std::move(f)](App& app) { self.update(app, f); });
  }

 private:
  static App& app_of(Window& window);
  App& app_;
  WeakEntity<T> self_;
};

App& app_of_window(Window& window);
template <class T>
App& Context<T>::app_of(Window& window) {
  return app_of_window(window);
}

template <class T>
template <class F>
auto Entity<T>::update(App& app, F&& f) const {
  if (cell_->busy) fail_nested_update(typeid(T).name());
  const auto keep = cell_;
  const App::Update scope(app);
  struct Busy {
    explicit Busy(EntityCell& c) : cell(c) { cell.busy = true; }
    ~Busy() { cell.busy = false; }
    EntityCell& cell;
  } const busy(*keep);
  Context<T> context(app, *this);
  return f(*keep->value, context);
}

template <class T, class Make>
Entity<T> App::create(Make&& make) {
  auto cell = std::make_shared<CellOf<T>>();
  const Update scope(*this);
  Context<T> context(*this, WeakEntity<T>(std::weak_ptr(cell)));
  cell->value.emplace(make(context));
  return Entity<T>(std::move(cell));
}

}  // namespace tarv::ui
