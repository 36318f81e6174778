// Whether the desktop is dark: what its settings say, or else Qt's palette.
#pragma once

#include <QDBusVariant>
#include <QObject>

#include "native/std.h"

namespace tarv::ui {

class Appearance : public QObject {
  Q_OBJECT
 public:
  explicit Appearance(std::function<void()> changed);
  bool is_dark() const { return dark_; }
  bool eventFilter(QObject* object, QEvent* event) override;

 private Q_SLOTS:
  void setting_changed(const QString& space, const QString& key, const QDBusVariant& value);

 private:
  void take(const QVariant& setting);
  void update();

  std::function<void()> changed_;
  std::optional<bool> wish_;  // as the user set it
  bool dark_ = false;
};

}  // namespace tarv::ui
