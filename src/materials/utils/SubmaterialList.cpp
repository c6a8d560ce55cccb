#include "materials/utils/SubmaterialList.h"

#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

void SubmaterialList::add(BaseMaterial* parent, int parameterId) {
  BaseContainer const* const container = parent ? parent->GetDataInstance() : nullptr;
  if (!container) return;
  BaseList2D* const linked = container->GetLink(parameterId, parent->GetDocument(), NodeType::Material);
  mEntries.push_back({parent, static_cast<BaseMaterial*>(linked), parameterId});
}

}
