#pragma once

#include "renderer/ObjectPool.h"

// Builds many objects at once, on all workers of the core.
class ObjectBuilder : public Kestal::Noncopyable {
 public:
  // Of one item; the host document is empty and the worker's own.
  using Step = Kestal::Function<void(int item, BaseDocument* scratch)>;

  ObjectBuilder(Kestal::Scheduler&, int threads, Kestal::Function<bool()> const& isStopped);
  ~ObjectBuilder();
  bool run(int count, Step const&);  // false: stopped on the way; throws out of memory

 private:
  class WorkerTask;
  class StartingTask;
  void stop() { mNextItem = -(1 << 30); }
  bool runNext();  // false: all are taken

  Kestal::Scheduler& mScheduler;
  Kestal::Function<bool()> mIsStopped;
  Kestal::Stack<BaseDocument*> mDocuments;

  // Of the running call
  Step const* mStep = nullptr;
  int mCount = 0;
  std::atomic<int> mNextItem{0};
  std::atomic<bool> mIsOutOfMemory{false};
};

// What an instance of the core gets its properties and materials from.
struct InstanceSources {
  VideoPostStruct* videoPost;
  Kestal::Nubrix::MaterialPool* materials;
  Kestal::Nubrix::AnimationPool* animations;
};
// Puts the object into the group, which holds the geometry of `source`, with the materials of that one if it wears the
// same. Any worker. Null source: the geometry is its own.
void addObjectInstance(InstanceSources const&, Kestal::Nubrix::IGeometryGroup&, Kestal::Nubrix::ManualRayObject const&,
                       RayObject const* source, ObjectPool::Assignments const& ofSource);
