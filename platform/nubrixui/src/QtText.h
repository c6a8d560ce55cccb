#pragma once

#include <QColor>
#include <QString>
#include <algorithm>
#include <cmath>

#include "foundation/String.h"
#include "kestal/Color.h"

// Texts and colours to and from Qt.
namespace Kestal::Nubrix {

inline QString toQt(String const& text) { return QString::fromStdString(text.toUtf8()); }
inline String toKestal(QString const& text) { return String::fromUtf8(text.toStdString()); }

// Linear colours; those of Qt are encoded for the screen.
inline QColor toQt(Rgb const& color) {
  auto const encode = [](float value) { return float(std::pow(std::clamp(value, 0.f, 1.f), 1 / 2.2)); };
  return QColor::fromRgbF(encode(color.r), encode(color.g), encode(color.b));
}
inline Rgb toRgb(QColor const& color) {
  auto const decode = [](double value) { return float(std::pow(value, 2.2)); };
  return {decode(color.redF()), decode(color.greenF()), decode(color.blueF())};
}

}
