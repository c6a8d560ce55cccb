/*
 * Browses the node's own data container once and hands over the target of each link entry
 * (isListed false) and each object of an include/exclude list (true). Dead links are skipped; a
 * node linked twice is visited twice.
 */
#pragma once

#include "cinema/BaseList2D.h"
#include "cinema/CustomData.h"

namespace Kestal::Nubrix {

// All that the parameters of a node link to, wherever it lies: `visit(node, isListed)`.
template<class Visit> void forEachLinkedNode(BaseList2D& node, Visit const& visit) {
  BrowseContainer entries(node.GetDataInstance());
  Int32 id = 0;
  GeData* value = nullptr;
  while (entries.GetNext(&id, &value)) {
    if (BaseLink const* const link = value->GetBaseLink()) {
      if (BaseList2D* const linked = link->ForceGetLink()) visit(*linked, false);
    } else if (auto const* const list = static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID))) {
      for (Int32 i = 0; i < list->GetCount(); ++i)
        if (BaseList2D* const listed = list->ObjectFromIndex(nullptr, i)) visit(*listed, true);
    }
  }
}

}
