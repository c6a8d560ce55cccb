/*
 * Passes telemetry messages on to several backends, or keeps the newest ones in memory as readable
 * text that can be copied out or written to a file. A lock guards the kept messages, since any
 * thread may send.
 */
#include "pulsaro/Backend.h"

#include <QSaveFile>

#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

class CombinedBackend : public Backend {
 public:
  explicit CombinedBackend(Stack<SharedPtr<Backend>> backends) : mBackends(std::move(backends)) {}
  void send(StringView kind, String const& json) override {
    // Empty entries are allowed and skipped.
    for (auto const& backend : mBackends)
      if (backend) backend->send(kind, json);
  }

 private:
  Stack<SharedPtr<Backend>> mBackends;
};

}

SharedPtr<Backend> Backend::combine(Stack<SharedPtr<Backend>> backends) {
  return makeSharedPtr<CombinedBackend>(std::move(backends));
}

PreviewBackend::PreviewBackend(int capacity) : mCapacity(capacity) {}

void PreviewBackend::send(StringView kind, String const& json) {
  QJsonObject const message = QJsonDocument::fromJson(QByteArray::fromStdString(json.toUtf8())).object();
  String const text = toText(message, QJsonDocument::Indented);
  std::lock_guard guard(mLock);
  mMessages.push_back(text);
  // With a capacity of 20, the 21st message pushes out the first.
  if (mMessages.size() > mCapacity) mMessages.erase(0);
}

Stack<String> PreviewBackend::getMessages() const {
  std::lock_guard guard(mLock);
  return mMessages;
}

bool PreviewBackend::writeToFile(Io::Path const& path) const {
  QSaveFile file(toQt(path.genericStr()));
  if (!file.open(QIODevice::WriteOnly)) return false;
  // Works on a copy, so senders do not wait for the disk.
  for (String const& message : getMessages()) file.write(QByteArray::fromStdString(message.toUtf8()));
  return file.commit();
}

}
