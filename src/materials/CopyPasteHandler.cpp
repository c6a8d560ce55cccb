/*
 * Carries the materials that copied materials use through the host's copy and paste. On a copy it
 * notes the links among all of them and clones those that the host's clipboard lacks. Each
 * material the host then inserts still bears its source's address, which pairs the two. The paste
 * event comes last: it inserts fresh clones of the rest and points all new materials at each
 * other, so insertions have to be reported before it.
 */
#include "materials/CopyPasteHandler.h"

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginRegister.h"
#include "utils/DocumentUtils.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

// Every material in a document holds its own address. A copy holds that of its source until it is inserted.
constexpr Int32 Self = 1053030;

CopyPasteHandler::Clipboard::~Clipboard() {
  for (auto& [source, copy] : others) BaseList2D::Free(copy);
}

void CopyPasteHandler::Clipboard::addMaterialsOf(BaseObject& object) {
  constexpr int CHILDREN = 1;
  for (Detail::C4DNodeIterator<BaseObject> each(&object, CHILDREN); each; ++each)
    for (BaseTag* tag = (*each)->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->IsInstanceOf(NodeType::TextureTag))
        if (BaseMaterial* const material = static_cast<TextureTag*>(tag)->GetMaterial()) materials.insert(material);
}

CopyPasteHandler& CopyPasteHandler::getInstance() {
  static CopyPasteHandler handler;
  return handler;
}

void CopyPasteHandler::documentChanged(DocumentInfoData const& event) {
  // The clipboard has no lock, so events from other threads are dropped.
  if (!GeIsMainThread() || !event.doc) return;
  switch (event.type) {
    case DocumentEvent::Loaded:
      // Loaded materials lie at new addresses. Without a fresh mark each would look like a copy of
      // something else.
      for (BaseMaterial* material = event.doc->GetFirstMaterial(); material; material = material->GetNext())
        material->GetDataInstance()->SetPointer(Self, material);
      return;
    case DocumentEvent::MaterialInserted:
      if (event.node) materialInserted(*static_cast<BaseMaterial*>(event.node));
      return;
    case DocumentEvent::Copied:
      if (event.clip) copied(*event.doc, *event.clip->nodes);
      return;
    case DocumentEvent::Pasted:
      if (event.clip) pasted(*event.doc);
      return;
  }
}

void CopyPasteHandler::materialInserted(BaseMaterial& material) {
  BaseContainer& parameters = *material.GetDataInstance();
  auto* const source = static_cast<BaseMaterial*>(parameters.GetPointer(Self));
  // A material that comes back with its own address, as after an undo, is no copy. The source may
  // be gone, so its address is compared and looked up but not followed.
  if (source == &material) return;
  parameters.SetPointer(Self, &material);
  if (mClipboard && mClipboard->materials.contains(source)) mClipboard->pasted[source].SetLink(&material);
}

void CopyPasteHandler::copied(BaseDocument& document, AtomArray const& nodes) {
  // From the second copy on there is a clipboard, so the finalizer is registered once. It frees
  // the clones while the host is still there to do it.
  if (!mClipboard)
    getPluginRegister().registerFinalizer([this] { mClipboard.reset(); }, PluginFinalizerPhase::ActivityEnd);
  mClipboard = makeAutoPtr<Clipboard>();
  ++mCopyCount;
  mClipboard->document.SetLink(&document);
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    C4DAtom* const node = nodes.At(i);
    if (node->IsInstanceOf(NodeType::Material)) {
      mClipboard->materials.insert(static_cast<BaseMaterial*>(node));
      mClipboard->holdsMaterials = true;
    } else if (node->IsInstanceOf(NodeType::Object)) {
      mClipboard->addMaterialsOf(*static_cast<BaseObject*>(node));
    }
  }

  SubmaterialClosure closure(false);
  for (BaseMaterial* const material : mClipboard->materials) closure.addClosure(material);
  // Cloned now and not at the paste, since the originals may be changed or deleted by then.
  for (auto const& [material, parents] : closure.links())
    if (!mClipboard->materials.contains(material)) mClipboard->others[material] = material->GetClone(COPYFLAGS::None);
  mClipboard->links = closure.links();
}

void CopyPasteHandler::pasted(BaseDocument& document) {
  // Objects that stay in their document go on using its materials.
  if (!mClipboard || (mClipboard->document.ForceGetLink() == &document && !mClipboard->holdsMaterials)) return;
  // Other threads may be reading the document whose materials change below.
  StopAllThreads();
  UndoHandle undo(document, UndoHandle::Mode::CallerGroup);
  Copies copies;
  for (auto const& [source, link] : mClipboard->pasted)
    copies[source] = static_cast<BaseMaterial*>(link.GetLink(&document));
  // The next paste of the same clipboard must start with pairs of its own.
  mClipboard->pasted.clear();
  for (auto const& [source, parents] : mClipboard->links) {
    auto const other = mClipboard->others.find(source);
    // A clone of the clone, so that the clipboard can be pasted again. Sources that the host
    // pasted itself are not among the others and are passed over.
    BaseMaterial* const copy =
        other != mClipboard->others.end() && other->second ? other->second->GetClone(COPYFLAGS::None) : nullptr;
    if (!copy) continue;
    document.InsertMaterial(copy, nullptr, true);
    undo.addUndo(UNDOTYPE::NEWOBJ, copy);
    copies[source] = copy;
  }
  // Needs the complete map: if A uses B, the copy of A can be linked to the copy of B only once
  // both are in it.
  mClipboard->links.restoreLinksOnMappedMaterials(copies, &undo);
}

}
