#pragma once

#include "cinema/Forward.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {
struct DisplacementMaterialData;
}

// Conversion of foreign materials and lights.
namespace Conversion {

class Document;
class Task;
struct Keeper;

// Converts one material or light for a render and leaves the document alone: it lives for one call, and does what its
// node needs. True: it wrote all that the node needs.
class ImplicitTask {
 public:
  ImplicitTask(Kestal::Nubrix::MaterialPool* pool, BaseThread* thread) : mPool(pool), mThread(thread) {}
  virtual ~ImplicitTask() = default;
  virtual bool convert(Kestal::Nubrix::IScene&) { return false; }          // a light of the frame
  virtual bool convert(Kestal::Nubrix::IGeometryGroup&) { return false; }  // a light's geometry
  virtual bool convert(Keeper&) { return false; }                          // a material
  bool convert(Kestal::Nubrix::RawMaterialData&, Kestal::Nubrix::DisplacementMaterialData&);

 protected:
  Kestal::Nubrix::MaterialPool* const mPool;
  BaseThread* const mThread;  // null: none
};

// Decides by a node's type what converts it. Nodes with "ignore." in their names stay as they are.
class Factory {
 public:
  enum Source : int { None = 0, Tarv = 1, Host = 2 };
  static Source convertType(BaseMaterial const&);  // None: nothing converts it
  static Source convertType(BaseObject const&);
  // Empty: none.
  static Kestal::SharedPtr<Task> createTask(Document&, BaseMaterial&);
  static Kestal::SharedPtr<Task> createTask(Document&, BaseObject&);
  static Kestal::SharedPtr<ImplicitTask> createImplicitTask(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
  static Kestal::SharedPtr<ImplicitTask> createImplicitTask(Kestal::Nubrix::ManualRayLight const&,
                                                            Kestal::Nubrix::MaterialPool*,
                                                            Kestal::Nubrix::RenderFrameData&);
};

bool allowNewImplicit(BaseDocument*);  // whether the renderer's settings let renders convert

}
