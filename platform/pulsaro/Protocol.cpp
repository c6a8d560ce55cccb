/*
 * Turns the session and render messages into compact JSON objects and hands them to the backend.
 * Both classes go through the free send(), which adds the kind and the session id, so that
 * messages of one session can be put together. A session object hands out a numbered
 * RenderProtocol for a render, and that number goes into its begin and end messages.
 */
#include "pulsaro/Protocol.h"

#include <QJsonArray>
#include <atomic>

#include "pulsaro/src/JsonText.h"

namespace Kestal::Telemetry {

namespace {

using Software = AppSessionBeginMessage::Software;
using Counts = FlatMap<String, SceneStatisticsMessage::Record>;

QJsonObject toJson(Software const& software) {
  QJsonObject object{{"name", toQt(software.name)}};
  // A missing version leaves the key out instead of sending an empty text.
  if (software.version) object["version"] = toQt(*software.version);
  return object;
}

QJsonObject toJson(Counts const& counts) {
  QJsonObject object;
  for (auto const& [type, record] : counts) object[toQt(type)] = qint64(record.count);
  return object;
}

QJsonObject toJson(RenderSettingsMessage const& settings) {
  QJsonObject object;
  // JSON keys are text, so setting 102 with the value 3 becomes "102": 3.
  for (auto const& [id, value] : settings.values) object[QString::number(id)] = value;
  return object;
}

// Takes the message by value because it adds two keys to it. Without a backend nothing is sent, so
// callers need no check of their own.
void send(SharedPtr<Backend> const& backend, StringView kind, String const& session, QJsonObject message) {
  if (!backend) return;
  message["kind"] = toQt(String(kind));
  message["session"] = toQt(session);
  backend->send(kind, toText(message, QJsonDocument::Compact));
}

}

struct RenderAppSessionProtocol::Session {
  SharedPtr<Backend> backend;
  String id = generateUuidAsString();
  // Counts the render protocols handed out; atomic, so that concurrent calls do not get the same
  // number.
  std::atomic<int> renders{0};
};

RenderAppSessionProtocol::RenderAppSessionProtocol(SharedPtr<Backend> backend) : mSession(makeSharedPtr<Session>()) {
  mSession->backend = std::move(backend);
}

void RenderAppSessionProtocol::sendSessionBeginMessage(AppSessionBeginMessage const& begin) {
  QJsonArray plugins;
  for (Software const& plugin : begin.plugins) plugins.append(toJson(plugin));
  QJsonObject message{{"osName", toQt(begin.osName)},
                      {"osVersion", toQt(begin.osVersion)},
                      {"cpuName", toQt(begin.cpuName)},
                      {"language", toQt(begin.language)},
                      {"logicalProcessors", begin.logicalProcessors},
                      {"physicalMemory", qint64(begin.physicalMemory)},
                      {"applicationName", toQt(begin.applicationName)},
                      {"libraryVersion", toQt(begin.libraryVersion.toString({}))},
                      {"plugins", plugins}};
  if (begin.host) message["host"] = toJson(*begin.host);
  send(mSession->backend, L"session-begin", mSession->id, message);
}

RenderProtocol RenderAppSessionProtocol::getRenderProtocol() {
  // Incremented before it is read, so the first render gets 1.
  return RenderProtocol(mSession->backend, mSession->id, ++mSession->renders);
}

RenderProtocol::RenderProtocol(SharedPtr<Backend> backend, String session, int render)
    : mBackend(std::move(backend)), mSession(std::move(session)), mRender(render) {}

void RenderProtocol::sendRenderBeginMessage(RenderSettingsMessage const& settings,
                                            SceneStatisticsMessage const& statistics, int threads, bool isTeamRender,
                                            int width, int height) {
  send(mBackend, L"render-begin", mSession,
       {{"render", mRender},
        {"settings", toJson(settings)},
        {"objects", toJson(statistics.objects)},
        {"materials", toJson(statistics.materials)},
        {"shaders", toJson(statistics.shaders)},
        {"threads", threads},
        {"isTeamRender", isTeamRender},
        {"width", width},
        {"height", height}});
}

// Each record becomes an array of its 30 values without names, so their order is the only key to
// them. With no records, frames is an empty array.
void RenderProtocol::sendRenderEndMessage(RenderEndState state, ArrayView<RenderFrameRecord const> records) {
  QJsonArray frames;
  for (RenderFrameRecord const& record : records) {
    QJsonArray values;
    for (int64_t const value : record.values) values.append(qint64(value));
    frames.append(values);
  }
  // The state travels as its number, Cancelled as 3, so the enum's values are part of the format.
  send(mBackend, L"render-end", mSession, {{"render", mRender}, {"state", int(state)}, {"frames", frames}});
}

}
