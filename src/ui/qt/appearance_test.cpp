/*
 * Drives an Appearance through the application's palette and through its private slot, and counts
 * the callbacks.
 */
#include "src/ui/qt/appearance.h"

#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QPalette>

namespace tarv::ui {
namespace {

TEST(QtAppearance, TellsOfEachChangeAndTheUsersWishCountsMost) {
  const QPalette before = QGuiApplication::palette();
  const auto paint = [](QColor color) {
    QPalette palette;
    palette.setColor(QPalette::Window, color);
    QGuiApplication::setPalette(palette);
    QCoreApplication::processEvents();
  };
  paint(Qt::white);
  int changes = 0;
  Appearance appearance([&] { changes++; });
  const auto wish = [&](const char* space, uint value) {
    QMetaObject::invokeMethod(&appearance, "setting_changed", Q_ARG(QString, space),
                              Q_ARG(QString, "color-scheme"),
                              Q_ARG(QDBusVariant, QDBusVariant(QVariant(value))));
  };
  EXPECT_FALSE(appearance.is_dark());
  paint(Qt::black);
  EXPECT_TRUE(appearance.is_dark());
  wish("org.freedesktop.appearance", 2);
  EXPECT_FALSE(appearance.is_dark());
  // Another namespace is ignored, and while the wish is for light the palette alters nothing. The
  // count stays at 2: one for the first black palette, one for the wish.
  wish("org.gnome.other", 1);
  paint(Qt::white);
  paint(Qt::black);
  EXPECT_EQ(changes, 2);
  // 0 withdraws the wish, so the black palette decides again: the third change.
  wish("org.freedesktop.appearance", 0);
  EXPECT_TRUE(appearance.is_dark());
  EXPECT_EQ(changes, 3);
  QGuiApplication::setPalette(before);
}

}  // namespace
}  // namespace tarv::ui
