/*
 * Reads and writes a yes/no choice in a telemetry.json, one for the user and one for the machine,
 * and decides which of them counts. A user's choice held in gUnsaved comes before the user's file,
 * and that before the machine's. Saving sets gUnsaved first and clears it after the file is
 * replaced, so a failed write still decides later reads.
 */
#include "pulsaro/Consent.h"

#include <QFile>
#include <atomic>

#include "kestal/FileUtils.h"
#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

constexpr int THIS_USER = 0;

// The user's last choice when it could not be saved: it holds as long as the process lives.
enum Unsaved { None, Refused, Agreed };
std::atomic<Unsaved> gUnsaved{None};

Io::Path getChoiceFile(int scope) {
  Io::Path const folder = scope == THIS_USER ? Io::StandardPaths::userSettings() : Io::StandardPaths::dataRoot();
  return folder / Io::Path("telemetry.json");
}

Optional<bool> readChoice(int scope) {
  if (Unsaved const unsaved = gUnsaved; scope == THIS_USER && unsaved != None) return unsaved == Agreed;
  QFile file(toQt(getChoiceFile(scope).genericStr()));
  if (!file.open(QIODevice::ReadOnly)) return {};
  QJsonValue const choice = QJsonDocument::fromJson(file.readAll()).object()["enabled"];
  // A missing key, broken JSON or a value that is not a boolean counts as no choice, which is not
  // the same as false: the user's then gives way to the machine's.
  return choice.isBool() ? Optional<bool>(choice.toBool()) : Optional<bool>();
}

}

bool getTelemetryEnabledAndUpdateUserLocalSetting() {
  if (Optional<bool> const own = readChoice(THIS_USER)) return *own;
  Optional<bool> const machine = readChoice(THIS_USER + 1);
  if (!machine) return false;
  try {
    setTelemetryEnabled(THIS_USER, *machine);
  } catch (Exception const&) {}  // it is asked for again
  return *machine;
}

void setTelemetryEnabled(int scope, bool enabled) {
  if (scope == THIS_USER) gUnsaved = enabled ? Agreed : Refused;
  QByteArray const text = QJsonDocument(QJsonObject{{"enabled", enabled}}).toJson();
  Io::Path const file = getChoiceFile(scope);
  Io::createDirs(file.getParent());
  Io::replaceFile(file, [&](Io::FileOutputStream& stream) { stream.write(text.data(), text.size()); });
  if (scope == THIS_USER) gUnsaved = None;
}

}
