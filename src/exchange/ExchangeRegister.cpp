/*
 * Hands ray-object creation, and the start and end of a frame-sequence render, to every interface
 * in the map, whose unordered keys give no order to rely on.
 */
#include "exchange/ExchangeRegister.h"

#include "cinema/Render.h"

void ExchangeRegister::createRayObjects(Kestal::Stack<Kestal::Nubrix::ManualRayObject>& objects,
                                        VideoPostStruct const& call) {
  for (auto const& [type, exchange] : MAP) exchange->createRayObjects(objects, call);
}

void ExchangeRegister::rendererExecute(VideoPostStruct& call) {
  if (call.phase != RenderPhase::FrameSequence) return;
  for (auto const& [type, exchange] : MAP) call.open ? exchange->renderingStart(call) : exchange->renderingEnd(call);
}
