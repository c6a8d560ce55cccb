/*
 * Makes a material of another type and carries over the listed parameters pair by pair. Plain
 * values are copied as they are, while a linked shader is copied with its inputs and inserted into
 * the new material before the link to it is set.
 */
#include "conversion/MaterialConverter.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/ShaderCopy.h"

namespace Kestal::Nubrix {

BaseMaterial* convertMaterialSubset(BaseMaterial& source, int newType, ArrayView<std::pair<int, int> const> ids) {
  AutoAlloc<BaseMaterial> result(newType);
  if (!result) return nullptr;
  BaseContainer const& from = *source.GetDataInstance();
  BaseContainer& to = *result->GetDataInstance();
  for (auto const& [sourceId, targetId] : ids) {
    // The new material keeps its default here.
    if (from.GetType(sourceId) == DataType::None) continue;
    BaseList2D* target = from.GetLink(sourceId, source.GetDocument());
    if (target && target->IsInstanceOf(NodeType::Shader)) {
      BaseShader* const copy = Conversion::copyWithInputs(*static_cast<BaseShader*>(target));
      if (copy) result->InsertShader(copy);
      to.SetLink(targetId, copy);
    } else {
      to.SetData(targetId, from.GetData(sourceId));
    }
  }
  return result.Release();
}

}
