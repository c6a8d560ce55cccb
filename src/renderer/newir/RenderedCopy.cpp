#include "renderer/newir/RenderedCopy.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "utils/InstanceWrapper.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

BaseObject* RenderedCopy::findObject(C4DNodeUuid const& id) const {
  auto const found = objects.find(id);
  return found == objects.end() ? nullptr : static_cast<BaseObject*>(found->second.ForceGetLink());
}

void RenderedCopy::removeObject(C4DNodeUuid const& id) {
  BaseObject* const object = findObject(id);
  objects.erase(id);
  if (object) takeOut(*object, standIns[id]);
}

void RenderedCopy::takeOut(BaseObject& object, NodePtr<BaseList2D>& standIn) {
  standIn.reset(BaseList2D::Alloc(NodeType::Layer));
  object.TransferGoals(standIn.get());
  object.Remove();
  removed.emplace_back(&object);
}

// Numbers start at 1 in each row of siblings, so three siblings get 1, 2 and 3, and the children
// of the second start at 1 again. A deform cache is taken in place of the plain cache.
static void numberSiblings(BaseObject* first) {
  Int32 number = 0;
  for (BaseObject* object = first; object; object = object->GetNext()) {
    object->SetUniqueIP(++number);
    numberSiblings(object->GetDeformCache() ? object->GetDeformCache() : object->GetCache());
    numberSiblings(object->GetDown());
  }
}

void numberGenerated(BaseDocument& copy) {
  constexpr Int32 UNNUMBERED[] = {Osymmetry, Oarray, Osubdivision, 1010865 /* connect */, 1019396 /* fracture */};
  for (Detail::C4DNodeIterator<BaseObject> object(copy.GetFirstObject()); object; ++object)
    if (std::ranges::find(UNNUMBERED, (*object)->GetType()) != std::end(UNNUMBERED))
      numberSiblings((*object)->GetCache());
}

bool isSingleMultiInstance(BaseObject const& object) {
  if (!object.IsInstanceOf(Oinstance)) return false;
  auto const& instance = static_cast<InstanceObject const&>(object);
  return instance.IsMultiInstance() && instance.GetInstanceCount() == 1;
}

bool convertSingleMultiInstance(BaseObject& copy, BaseObject const& source) {
  if (!isSingleMultiInstance(copy)) return false;
  auto const& instance = static_cast<InstanceObject const&>(copy);
  using namespace InstanceParameter;
  // Matrix and colour belong to the instance at index 0, so they are read while the object is
  // still a multi-instance.
  Matrix const matrix = instance.GetInstanceMatrix(0);
  ::Vector const colour = instance.GetInstanceColor(0);
  bool const isGenerated = isSceneNodesGeneratedObject(const_cast<BaseObject&>(source));
  copy.SetParameter(DescID(Mode), GeData(isGenerated ? Plain : RenderInstance));
  copy.SetMg(matrix);
  ObjectColorProperties properties;
  copy.GetColorProperties(&properties);
  properties.colour = colour;
  copy.SetColorProperties(&properties);
  return true;
}

}
