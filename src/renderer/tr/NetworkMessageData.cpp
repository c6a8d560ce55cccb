#include "renderer/tr/NetworkMessageData.h"

#include "utils/IoUtils.h"

namespace Kestal::Nubrix::TeamRender {

namespace {
constexpr int VERSION = 3, METADATA = 1000;  // keys of the top container
}

NetworkMessageData::NetworkMessageData(RenderJob& job, int protocolVersion)
    : mJob(&job), mProtocolVersion(protocolVersion) {
  mMessage.SetInt32(VERSION, protocolVersion);
}

BaseContainer* NetworkMessageData::metadata() {
  if (!mMessage.FindContainer(METADATA)) mMessage.SetContainer(METADATA, {});
  return mMessage.FindContainer(METADATA);
}
BaseContainer const* NetworkMessageData::metadata() const { return mMessage.FindContainer(METADATA); }

// Not written yet: nothing is sent.
SharedPtr<C4DMemoryOutputStream> NetworkMessageData::writeBinaryData(int64_t) { return {}; }
Expected<BaseContainer> NetworkMessageData::sendToServer(NetworkTransferInfo&, BaseThread*, int) {
  return String("Unknown Error");
}

}
