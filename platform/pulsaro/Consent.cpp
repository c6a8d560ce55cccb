#include "pulsaro/Consent.h"

#include <QFile>
#include <QSaveFile>

#include "kestal/FileUtils.h"
#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

constexpr int THIS_USER = 0;

QString getChoiceFile(int scope) {
  Io::Path const folder = scope == THIS_USER ? Io::StandardPaths::userSettings() : Io::StandardPaths::dataRoot();
  return toQt((folder / Io::Path("telemetry.json")).genericStr());
}

Optional<bool> readChoice(int scope) {
  QFile file(getChoiceFile(scope));
  if (!file.open(QIODevice::ReadOnly)) return {};
  QJsonValue const choice = QJsonDocument::fromJson(file.readAll()).object()["enabled"];
  return choice.isBool() ? Optional<bool>(choice.toBool()) : Optional<bool>();
}

}

bool getTelemetryEnabledAndUpdateUserLocalSetting() {
  if (Optional<bool> const own = readChoice(THIS_USER)) return *own;
  Optional<bool> const machine = readChoice(THIS_USER + 1);
  if (!machine) return false;
  setTelemetryEnabled(THIS_USER, *machine);
  return *machine;
}

void setTelemetryEnabled(int scope, bool enabled) {
  QSaveFile file(getChoiceFile(scope));
  if (!file.open(QIODevice::WriteOnly)) return;
  file.write(QJsonDocument(QJsonObject{{"enabled", enabled}}).toJson());
  file.commit();
}

}
