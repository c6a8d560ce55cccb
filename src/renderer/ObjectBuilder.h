#pragma once

#include "renderer/ObjectPool.h"

// The two parallel passes of a geometry build: first every object's geometry, then the instances with their materials.
struct ObjectBuildData {
  ObjectPool::TemporaryObjectProperties* properties = nullptr;
  int count = 0;
  VideoPostStruct* videoPost = nullptr;
  Kestal::Nubrix::MaterialPool* materialPool = nullptr;
  Kestal::Nubrix::AnimationPool* animationPool = nullptr;
  BaseDocument** documents = nullptr;     // one per worker, for host commands
  std::atomic<int>* nextIndex = nullptr;  // the next handle to take; negative: stop
  std::atomic<bool>* outOfMemory = nullptr;
  std::atomic<RayObject*>* unreachable = nullptr;  // one of the objects that no ray can enter
  bool instances = false;                          // the pass

  void stop() const { *nextIndex = -(1 << 30); }
  void stopOutOfMemory() const {
    *outOfMemory = true;
    stop();
  }
};

// The object's instance in the group, with its properties and materials; one thread at a time for each group.
Kestal::Nubrix::IInstance& addObjectInstance(ObjectBuildData const&, Kestal::Nubrix::IGeometryGroup&,
                                             Kestal::Nubrix::ManualRayObject const&, ObjectPool::Assignments const&);
// What the renderer's own tag says of the object's visibility, before it gets materials.
void applyCompositingTag(Kestal::Nubrix::ManualRayObject const&);

// Submits one builder task per worker.
class ObjectBuilderTaskCreator : public Kestal::Task {
 public:
  explicit ObjectBuilderTaskCreator(ObjectBuildData const& data) : mData(data) {}
  Kestal::SharedPtr<Task> process() override;

 private:
  ObjectBuildData mData;
};

// Takes one handle per run and goes on with itself until all are taken.
class ObjectBuilderTask : public Kestal::Task {
 public:
  explicit ObjectBuilderTask(ObjectBuildData const& data) : mData(data) {}
  Kestal::SharedPtr<Task> process() override;

 private:
  void buildObjectInstance(ObjectPool::TemporaryObjectProperties&);
  ObjectBuildData mData;
};
