/*
 * Delivers JSON messages to a given address in the background. send() only queues a low-priority
 * SendTask with its own copies of address and text; the task later appends to a local file or
 * posts over HTTP, by the scheme of the URL. Other schemes send nothing.
 */
#include <QCoreApplication>
#include <QEventLoop>
#include <QFile>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QUrl>
#include <cstdlib>

#include "kestal/Scheduler.h"
#include "pulsaro/Backend.h"
#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

constexpr int TIME_LIMIT_MS = 10000;

void appendToFile(QString const& path, QByteArray const& line) {
  QFile file(path);
  if (file.open(QIODevice::WriteOnly | QIODevice::Append)) file.write(line + '\n');
}

void post(QUrl const& url, QByteArray const& message) {
  if (!QCoreApplication::instance()) return;  // Qt's network sleeps outside its application
  QNetworkRequest request(url);
  request.setHeader(QNetworkRequest::ContentTypeHeader, "application/json");
  request.setTransferTimeout(TIME_LIMIT_MS);
  QNetworkAccessManager network;
  QEventLoop loop;
  // The manager is the reply's parent and would delete it; declared later, the reply goes first
  // and is deleted once.
  std::unique_ptr<QNetworkReply> const reply(network.post(request, message));
  QObject::connect(reply.get(), &QNetworkReply::finished, &loop, &QEventLoop::quit);
  // A reply that has already finished sends no further signal, so waiting for it would never end.
  // The transfer timeout ends a stalled one.
  if (!reply->isFinished()) loop.exec();
}

class SendTask : public Task {
 public:
  SendTask(String const& url, String const& json)
      : mUrl(toQt(url)), mMessage(QByteArray::fromStdString(json.toUtf8())) {}

  SharedPtr<Task> process() override {
    if (mUrl.isLocalFile())
      appendToFile(mUrl.toLocalFile(), mMessage);
    else if (mUrl.scheme() == "http" || mUrl.scheme() == "https")
      post(mUrl, mMessage);
    return {};
  }

 private:
  QUrl const mUrl;
  QByteArray const mMessage;
};

}

NetworkBackend::NetworkBackend(String const& url, Scheduler* scheduler) : mUrl(url), mScheduler(scheduler) {}

void NetworkBackend::send(StringView, String const& json) {
  if (mUrl.empty() || !mScheduler) return;
  mScheduler->submit(makeSharedPtr<SendTask>(mUrl, json), TaskPriority::Low, TaskNesting::Independent);
}

String NetworkBackend::getDefaultUrl() {
  // Without the variable the address is empty, and send() then drops its messages.
  char const* const url = std::getenv("NUBRIX_TELEMETRY_URL");
  return url ? String::fromUtf8(url) : String();
}

}
