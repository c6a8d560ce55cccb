#pragma once

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix::Testing {
// arguments as short text
struct CoreCall {
  String core, operation, arguments;
  uint64_t threadHash = 0;
};
void startRecording();
Stack<CoreCall> takeCalls();  // every call of IRenderingCore, IScene, IGeometryGroup, IInstance, IFrameBuffer, in order
void recordOnly(bool);        // render returns after one grey pass: fast tests of the plug-in's logic
enum class Fault : int {
  CreateInstance,
  RenderOutOfMemory,
  ExportOutOfMemory,
  MtlSceneConfig,
  ReadRegion,
  Merge,
  CreateGroup
};
void failNext(Fault, int times = 1);
void setProgress(Optional<Progress>);  // this and the next: override until cleared
void setStatistic(int id, Optional<int64_t>);
SharedPtr<IRenderingCore> getLiveInstance(String const& name);
int getLiveInstanceCount();
}
