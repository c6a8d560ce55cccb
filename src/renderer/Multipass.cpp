#include "renderer/Multipass.h"

#include "renderer/RenderSession.h"

namespace Kestal::Nubrix::Multipass {

PassInitializationData::PassInitializationData(RenderSession& session, InitializationType type)
    : core(session.core.get()) {
  if (type != InitializationType::Full) return;
  materialPool = &session.materialPool;
  sky = &session.sky;
  if (VideoPostStruct const* call = session.frameData.videoPostStruct) document = call->document;
}

}
