/*
 * Fills the messages with facts about the computer and with chosen render settings. gatherData()
 * asks Qt, /proc and sysconf; the settings constructor asks the provider for a fixed list of ids.
 */
#include "pulsaro/Messages.h"

#include <unistd.h>

#include <QFile>
#include <QLocale>
#include <QSysInfo>
#include <QThread>

#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

// Settings that say how people render; nothing in them names a scene, a file or a person.
constexpr int REPORTED_SETTINGS[] = {102, 103, 118, 136, 144, 181, 183};

String readCpuName() {
  QFile file("/proc/cpuinfo");
  if (!file.open(QIODevice::ReadOnly)) return {};
  // Files under /proc report size 0, so the end shows only in an empty read; a blank line still
  // holds its line break.
  for (QByteArray line = file.readLine(); !line.isEmpty(); line = file.readLine())
    if (line.startsWith("model name")) return fromQt(line.mid(line.indexOf(':') + 1).trimmed());
  return {};
}

}

SystemMessage SystemMessage::gatherData() {
  SystemMessage message;
  message.osName = fromQt(QSysInfo::productType().toUtf8());
  message.osVersion = fromQt(QSysInfo::productVersion().toUtf8());
  message.cpuName = readCpuName();
  message.language = fromQt(QLocale::system().name().toUtf8());
  message.logicalProcessors = QThread::idealThreadCount();
  // Widened first, so the product is computed in 64 bits.
  message.physicalMemory = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
  return message;
}

RenderSettingsMessage::RenderSettingsMessage(IRenderSettingsProvider const& settings) {
  for (int const id : REPORTED_SETTINGS)
    if (Optional<int> const value = settings.getIntParam(id)) values[id] = *value;
}

}
