/*
 * Converts between the program's String and Qt's text types through UTF-8, and writes a JSON
 * object as a String in the chosen format.
 */
#pragma once

#include <QJsonDocument>
#include <QJsonObject>

#include "foundation/String.h"

namespace Kestal::Telemetry {

inline QString toQt(String const& text) { return QString::fromStdString(text.toUtf8()); }

inline String fromQt(QByteArray const& utf8) { return String::fromUtf8({utf8.data(), size_t(utf8.size())}); }

inline String toText(QJsonObject const& object, QJsonDocument::JsonFormat format) {
  return fromQt(QJsonDocument(object).toJson(format));
}

}
