#include "src/ui/qt/appearance.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QEvent>
#include <QGuiApplication>
#include <QPalette>

namespace tarv::ui {

namespace {
// The portal through which GNOME, KDE and others tell applications of their settings.
constexpr const char *service = "org.freedesktop.portal.Desktop", *path = "/org/freedesktop/portal/desktop",
                     *settings = "org.freedesktop.portal.Settings", *space = "org.freedesktop.appearance",
                     *key = "color-scheme";
}  // namespace

Appearance::Appearance(std::function<void()> changed) {
  update();
  changed_ = std::move(changed);
  qGuiApp->installEventFilter(this);
  if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS")) return;
  QDBusConnection bus = QDBusConnection::sessionBus();
  qRegisterMetaType<QDBusVariant>();  // or else the next line does nothing
  bus.connect(service, path, settings, "SettingChanged", this,
              SLOT(setting_changed(QString, QString, QDBusVariant)));
  QDBusMessage call = QDBusMessage::createMethodCall(service, path, settings, "Read");
  call << space << key;
  // The portal may have to be started first: nobody waits for it.
  auto* answer = new QDBusPendingCallWatcher(bus.asyncCall(call), this);
  connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
    const QDBusPendingReply<QDBusVariant> reply = *answer;
    if (!reply.isError()) take(reply.value().variant());
    answer->deleteLater();
  });
}

bool Appearance::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::ApplicationPaletteChange && object == qGuiApp) update();
  return QObject::eventFilter(object, event);
}

void Appearance::setting_changed(const QString& in, const QString& name, const QDBusVariant& value) {
  if (in == space && name == key) take(value.variant());
}

void Appearance::take(const QVariant& setting) {
  // Read wraps its answer twice.
  const QVariant value =
      setting.canConvert<QDBusVariant>() ? setting.value<QDBusVariant>().variant() : setting;
  const uint wish = value.toUInt();  // 1: dark, 2: light, 0: whatever the application prefers
  wish_ = wish == 1 || wish == 2 ? std::optional(wish == 1) : std::nullopt;
  update();
}

void Appearance::update() {
  const bool dark = wish_.value_or(QGuiApplication::palette().color(QPalette::Window).lightness() < 128);
  if (std::exchange(dark_, dark) != dark && changed_) changed_();
}

}  // namespace tarv::ui
