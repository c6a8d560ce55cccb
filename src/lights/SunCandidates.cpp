/*
 * Gathers a document's sun objects and host lights in one walk over its object tree. The list is
 * kept with its document and the tree's change counter; a call that finds either different refills
 * the same list.
 */
#include "lights/SunCandidates.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginIds.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

Stack<BaseObject*> const& SunCandidates::get(BaseDocument& document) {
  uint32_t const treeChanges = document.GetHDirty(HDirty::ObjectTree);
  if (mDocument.ForceGetLink() == &document && mTreeChanges == treeChanges) return mObjects;
  mDocument.SetLink(&document);
  mTreeChanges = treeChanges;
  mObjects.clear();
  for (Detail::C4DNodeIterator<BaseObject> walk(document.GetFirstObject()); walk; ++walk) {
    Int32 const type = (*walk)->GetType();
    if (type == ObjectType::Sun || type == Olight) mObjects.push_back(*walk);
  }
  return mObjects;
}

}
