/*
 * Connects the toolkit's Platform and PlatformWindow to Qt: windows, clipboard, file dialogs,
 * timers and the application object. QtSession::run attaches the App to the platform, runs Qt's
 * event loop and detaches the App again. In between, run_due() works off the executor's due tasks
 * and sets one timer for the next, while wake() asks for such a run through the event queue.
 * Callbacks from Qt check app_ first, since they may come while no App is attached. A QtSession
 * has to exist before the platform is made.
 */
#include <QApplication>
#include <QBuffer>
#include <QClipboard>
#include <QDateTime>
#include <QDesktopServices>
#include <QFileDialog>
#include <QIcon>
#include <QInputMethod>
#include <QMimeData>
#include <QScreen>
#include <QTimer>
#include <QUrl>

#include "src/ui/qt/accessible.h"
#include "src/ui/qt/appearance.h"
#include "src/ui/qt/view.h"

namespace tarv::ui {

namespace {

class QtWindow : public PlatformWindow {
 public:
  QtWindow(const WindowOptions& options, Window& window, TextSystem& text, const std::string& assets)
      : view_(std::make_unique<NativeView>(options, window, text, assets)) {
    const Point position = options.position.value_or(Point());
    QRect place(static_cast<int>(position.x), static_cast<int>(position.y),
                static_cast<int>(options.size.width), static_cast<int>(options.size.height));
    const QScreen* screen = QGuiApplication::primaryScreen();
    // Without a given position the window stands in the middle of the primary screen's free area.
    // boundedTo takes the smaller of each side: 1200 x 900 on a free area of 1024 x 768 becomes
    // 1024 x 768.
    if (!options.position && screen) {  // and no larger than the screen
      place.setSize(place.size().boundedTo(screen->availableSize()));
      place.moveCenter(screen->availableGeometry().center());
    }
    // Place and least size are set before show(), so the window doesn't jump after it appears.
    view_->setGeometry(place);
    view_->setMinimumSize(
        QSize(static_cast<int>(options.min_size.width), static_cast<int>(options.min_size.height)));
    view_->show();
  }
  void request_frame() override { view_->request_frame(); }
  void set_cursor(Cursor cursor) override { view_->show_cursor(cursor); }
  // Makes the input method ask again where the cursor is, what surrounds it and whether text is
  // taken at all.
  void input_changed() override { QGuiApplication::inputMethod()->update(Qt::ImQueryInput | Qt::ImEnabled); }
  void end_composition() override { QGuiApplication::inputMethod()->reset(); }
  float scale() const override { return static_cast<float>(view_->devicePixelRatio()); }
  Rect bounds() const override {
    const QRect r = view_->geometry();
    return {static_cast<float>(r.x()), static_cast<float>(r.y()), static_cast<float>(r.width()),
            static_cast<float>(r.height())};
  }
  void set_bounds(Rect r) override {
    // Fractions are cut off, not rounded: 10.9 becomes 10.
    view_->setGeometry(static_cast<int>(r.x), static_cast<int>(r.y), static_cast<int>(r.width),
                       static_cast<int>(r.height));
  }
  bool is_active() const override { return view_->isActive(); }
  bool is_maximized() const override { return view_->windowStates().testFlag(Qt::WindowMaximized); }
  bool is_full_screen() const override { return view_->windowStates().testFlag(Qt::WindowFullScreen); }
  void start_move() override { view_->startSystemMove(); }
  void minimize() override { view_->showMinimized(); }
  void zoom() override { is_maximized() ? view_->showNormal() : view_->showMaximized(); }
  // After the event in progress: a click on the close button is still being handled.
  void close() override {
    // The view is also the timer's context: if it is destroyed before the timer fires, Qt drops
    // the call, so the plain pointer is not used after that.
    QTimer::singleShot(0, view_.get(), [view = view_.get()] { view->close(); });
  }
  void set_topmost(bool on) override { view_->setFlag(Qt::WindowStaysOnTopHint, on); }
  // Qt can't blur what is behind a window: it shines through plainly.
  void set_background(Background background) override {
    view_->set_transparent(background != Background::opaque);
    view_->request_frame();
  }

 private:
  std::unique_ptr<NativeView> view_;
};

class QtPlatform : public Platform {
 public:
  // The text system is held by reference and has to outlive the platform and its windows.
  QtPlatform(std::string assets, TextSystem& text) : assets_(std::move(assets)), text_(text) {
    clock_.start();
    // Fires once; run_due() starts it anew for each next task.
    timer_.setSingleShot(true);
    timer_.setTimerType(Qt::PreciseTimer);
    QObject::connect(&timer_, &QTimer::timeout, &waker_, [this] { run_due(); });
  }
  // Called with the App before the event loop and with null after it. With null, run_due(), the
  // dialogs' answers and the appearance callback return without doing anything.
  void attach(App* app) {
    app_ = app;
    if (!app) return;
    // Works off what was queued before the loop started and sets the timer for the rest.
    run_due();
    // It takes some milliseconds that the first frame doesn't wait for.
    QTimer::singleShot(200, &waker_, [this] {
      QGuiApplication::setWindowIcon(QIcon(QString::fromStdString(assets_ + "/icon/tarv.svg")));
    });
  }

  // Milliseconds with their fraction: 2,500,000 ns give 2.5.
  double now() override { return static_cast<double>(clock_.nsecsElapsed()) / 1e6; }
  void wake() override {
    // Only the first call since the last run_due() posts an event; further ones find the flag set
    // and return. The flag is atomic and the call queued, so tasks run later on the thread of
    // waker_, not inside wake().
    if (woken_.exchange(true)) return;
    QMetaObject::invokeMethod(
        &waker_, [this] { run_due(); }, Qt::QueuedConnection);
  }
  std::unique_ptr<PlatformWindow> open_window(const WindowOptions& options, Window& window) override {
    return std::make_unique<QtWindow>(options, window, text_, assets_);
  }
  std::vector<Display> displays() override {
    std::vector<Display> out;
    for (const QScreen* screen : QGuiApplication::screens()) {  // Qt lists the primary one first
      const QRect r = screen->availableGeometry();
      out.push_back({{static_cast<float>(r.x()), static_cast<float>(r.y()), static_cast<float>(r.width()),
                      static_cast<float>(r.height())},
                     static_cast<float>(screen->devicePixelRatio())});
    }
    return out;
  }

  // Gives one kind of content, the first found: local files, then a picture in a known format,
  // then another picture, then text. An empty item means that there was none of these.
  ClipboardItem clipboard() override {
    ClipboardItem out;
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    if (!data) return out;
    for (const QUrl& url : data->urls()) {
      if (url.isLocalFile()) out.paths.push_back(url.toLocalFile().toStdString());
    }
    if (!out.paths.empty()) return out;
    // The order decides when several are offered: with PNG and JPEG both there, PNG is taken. The
    // bytes are passed on as they are, without decoding.
    static const char* const known[] = {"image/png",     "image/jpeg", "image/webp", "image/gif",
                                        "image/svg+xml", "image/bmp",  "image/tiff", "image/ico"};
    for (const char* mime : known) {
      if (!data->hasFormat(mime)) continue;
      out.images.push_back({mime, data->data(mime).toStdString()});
      return out;
    }
    // A picture in none of the formats above is decoded by Qt and written as PNG.
    if (data->hasImage()) {
      QByteArray bytes;
      QBuffer buffer(&bytes);
      qvariant_cast<QImage>(data->imageData()).save(&buffer, "PNG");
      out.images.push_back({"image/png", bytes.toStdString()});
    } else if (data->hasText()) {
      out.text = data->text().toStdString();
    }
    return out;
  }
  // Unlike reading, this offers text, pictures and files side by side, and the program that pastes
  // picks one.
  void set_clipboard(ClipboardItem item) override {
    auto data = std::make_unique<QMimeData>();
    if (item.text) data->setText(QString::fromStdString(*item.text));
    for (const ClipboardImage& image : item.images)
      data->setData(QString::fromStdString(image.mime), QByteArray::fromStdString(image.bytes));
    QList<QUrl> urls;
    for (const std::string& path : item.paths)
      urls.push_back(QUrl::fromLocalFile(QString::fromStdString(path)));
    if (!urls.empty()) data->setUrls(urls);
    // The clipboard takes ownership of the data, hence release().
    QGuiApplication::clipboard()->setMimeData(data.release());
  }

  // Returns at once; the answer comes through `done`, with an empty list when the user cancels.
  void ask_paths(const PathRequest& request, std::function<void(std::vector<std::string>)> done) override {
    // Not leaked: ask() has the dialog delete itself when it closes.
    auto* dialog = new QFileDialog;
    dialog->setWindowTitle(QString::fromStdString(request.prompt));
    dialog->setFileMode(request.folders ? QFileDialog::Directory
                        : request.many  ? QFileDialog::ExistingFiles
                                        : QFileDialog::ExistingFile);
    ask(dialog, [done = std::move(done)](const QStringList& files) {
      std::vector<std::string> paths;
      for (const QString& file : files) paths.push_back(file.toStdString());
      done(std::move(paths));
    });
  }
  void ask_new_path(const std::string& folder, const std::string& name,
                    std::function<void(std::optional<std::string>)> done) override {
    auto* dialog = new QFileDialog;
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    // The folder comes before the name, which is then looked up in it.
    dialog->setDirectory(QString::fromStdString(folder));
    dialog->selectFile(QString::fromStdString(name));
    ask(dialog, [done = std::move(done)](const QStringList& files) {
      // Cancelling gives no files and so nullopt.
      done(files.empty() ? std::nullopt : std::optional(files.front().toStdString()));
    });
  }

  void open_url(const std::string& url) override {
    QDesktopServices::openUrl(QUrl(QString::fromStdString(url)));
  }
  bool is_dark() override { return appearance_.is_dark(); }
  void beep() override { QApplication::beep(); }
  void quit() override { QCoreApplication::quit(); }
  ImageReader& images() override { return *images_; }
  const std::string& assets() override { return assets_; }

 private:
  void run_due() {
    // Cleared before the tasks run, so that a wake() during them posts another run. Cleared
    // afterwards, that wake() would be lost.
    woken_ = false;
    if (!app_) return;
    app_->executor().run_due();
    if (const auto next = app_->executor().next_due()) {
      // Rounded up, since the timer takes whole milliseconds: 2.3 becomes 3. Cut to 2, it would
      // fire before the task is due.
      timer_.start(static_cast<int>(std::ceil(*next)));
    } else {
      timer_.stop();
    }
  }

  template <class F>
  void ask(QFileDialog* dialog, F done) {
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    // With waker_ as context the connection ends with the platform, so `this` isn't used after it.
    // The files are read here, while the dialog still exists.
    QObject::connect(dialog, &QDialog::finished, &waker_, [this, dialog, done = std::move(done)](int result) {
      if (!app_) return;
      // `done` runs inside an App::Update, as the appearance callback does.
      const App::Update scope(*app_);
      done(result == QDialog::Accepted ? dialog->selectedFiles() : QStringList());
    });
    // Doesn't block, unlike exec(): the event loop goes on and `finished` brings the result.
    dialog->open();
  }

  std::unique_ptr<ImageReader> images_ = make_qt_images();
  std::string assets_;
  TextSystem& text_;
  App* app_ = nullptr;
  // Declared after app_, which is therefore already null should the callback come during
  // construction.
  Appearance appearance_{[this] {
    if (!app_) return;
    const App::Update scope(*app_);
    app_->appearance_changed();
  }};
  std::atomic<bool> woken_ = false;
  QElapsedTimer clock_;
  QObject waker_;
  QTimer timer_;
};

}  // namespace

namespace {

// The handler that was there before ours. What isn't left out goes on to it, and ~QtSession puts
// it back.
QtMessageHandler print_message = nullptr;

// Qt complains of every font on the way to one that knows a script, and of broken pictures, which users see.
// Without a display it would abort.
void leave_out_notes(QtMsgType type, const QMessageLogContext& context, const QString& message) {
  // Stands before the other tests, so that a fatal message is not merely dropped. _Exit leaves at
  // once with status 1, without the abort that Qt would do next and without running destructors.
  if (type == QtFatalMsg && message.contains("platform plugin")) {
    std::fputs(
        "tarv: there is no display to open a window on. Commands such as `tarv ask` work without one.\n",
        stderr);
    std::_Exit(1);
  }
  // With several platforms to try, one may fail and the next work; these messages tell of such
  // tries.
  if (message.contains("could not connect to display") || message.contains("Failed to create wl_display") ||
      message.contains("Could not load the Qt platform plugin"))
    return;
  if (message.contains("OpenType support missing") ||
      std::string_view(context.category).starts_with("qt.gui.imageio"))
    return;
  print_message(type, context, message);
}

}  // namespace

// Defined here so that qt.h needs no Qt header.
struct QtSession::Parts {
  std::unique_ptr<QApplication> application;
};

// The order matters: QApplication picks and loads the platform plugin as it is constructed, so the
// attribute, the environment and the message handler have to be in place by then.
QtSession::QtSession(int& argc, char** argv) : parts_(new Parts) {
  QCoreApplication::setAttribute(Qt::AA_Use96Dpi);  // sizes are logical pixels
  // Where there is Wayland, X11 windows are blurry on a fine screen.
  if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
    qputenv("QT_QPA_PLATFORM", "wayland;xcb");
  print_message = qInstallMessageHandler(leave_out_notes);
  parts_->application = std::make_unique<QApplication>(argc, argv);
  install_accessibility();
}
// The body runs before parts_ is destroyed, so messages from the end of QApplication already go to
// the earlier handler.
QtSession::~QtSession() {
  qInstallMessageHandler(print_message);
}

// Takes only an App whose platform came from make_qt_platform(); for another the cast throws
// std::bad_cast.
int QtSession::run(App& app) {
  auto& platform = dynamic_cast<QtPlatform&>(app.platform());
  platform.attach(&app);
  const int status = QApplication::exec();
  // Detached, so that a timer, dialog or wake-up that still fires can't reach an App that may be
  // gone.
  platform.attach(nullptr);
  return status;
}

std::unique_ptr<Platform> make_qt_platform(std::string assets, TextSystem& text) {
  return std::make_unique<QtPlatform>(std::move(assets), text);
}

}  // namespace tarv::ui
