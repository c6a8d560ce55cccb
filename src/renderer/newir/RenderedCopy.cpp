#include "renderer/newir/RenderedCopy.h"

#include "cinema/NodeTypes.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

BaseObject* RenderedCopy::findObject(C4DNodeUuid const& id) const {
  auto const found = objects.find(id);
  return found == objects.end() ? nullptr : static_cast<BaseObject*>(found->second.GetLink(document, NodeType::Object));
}

void convertSingleMultiInstance(BaseObject& copy, BaseObject const& source) {
  if (!copy.IsInstanceOf(Oinstance)) return;
  auto const& instance = static_cast<InstanceObject const&>(copy);
  if (!instance.IsMultiInstance() || instance.GetInstanceCount() != 1) return;
  constexpr Int32 MODE = 1002, PLAIN_INSTANCE = 0, RENDER_INSTANCE = 1;
  Matrix const matrix = instance.GetInstanceMatrix(0);
  ::Vector const colour = instance.GetInstanceColor(0);
  bool const isGenerated = isSceneNodesGeneratedObject(const_cast<BaseObject&>(source));
  copy.SetParameter(DescID(MODE), GeData(isGenerated ? PLAIN_INSTANCE : RENDER_INSTANCE));
  copy.SetMg(matrix);
  ObjectColorProperties properties;
  copy.GetColorProperties(&properties);
  properties.colour = colour;
  copy.SetColorProperties(&properties);
}

}
