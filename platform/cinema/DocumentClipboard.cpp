// The clipboard: copies of nodes, which may go into another document.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "cinema/Animation.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/AssetNames.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/NodeCore.h"

namespace {
// Compares addresses, so a clone of a listed node does not count as being among them.
Bool IsAmong(AtomArray const& nodes, C4DAtom const* node) {
  for (Int32 i = 0; i < nodes.GetCount(); ++i)
    if (nodes.At(i) == node) return true;
  return false;
}

// Materials that objects on the clipboard wear. Another document gets copies of them, their own goes on using them.
class WornMaterials {
 public:
  // Starts afresh with each copy. It looks through the tags of the objects and of what lies below
  // them. A material that is itself among the copied nodes is left out, since the clipboard holds
  // it as a node already, and one that several tags wear is kept once, because Find recognises it
  // from the second tag on.
  void Copy(BaseDocument& document, AtomArray const& nodes) {
    mSource.SetLink(&document);
    mMaterials.clear();
    for (Int32 i = 0; i < nodes.GetCount(); ++i)
      if (auto* const node = static_cast<BaseList2D*>(nodes.At(i)); node && node->IsInstanceOf(NodeType::Object))
        VisitTags(*node, [&](TextureTag& tag) {
          BaseMaterial* const material = tag.GetMaterial();
          if (material && !IsAmong(nodes, material) && !Find(tag)) Add(*material);
        });
  }

  // Before the event of the paste, which connects the materials with others.
  void Paste(BaseDocument& document, AtomArray const& pasted) {
    // In the document of origin nothing is inserted, so the pasted tags keep the links they were
    // cloned with.
    if (mSource.ForceGetLink() == &document) return;
    std::unordered_map<Material const*, BaseMaterial*> copies;
    // Backwards, because each insertion goes to the front: of A and B, B is inserted first and A
    // then lands before it, which keeps their order.
    for (auto material = mMaterials.rbegin(); material != mMaterials.rend(); ++material) {
      // A clone of the clipboard's own copy, which stays behind for the next paste.
      auto* const copy = static_cast<BaseMaterial*>(material->copy->GetClone(COPYFLAGS::None));
      if (!copy) continue;
      document.InsertMaterial(copy, nullptr, true);
      document.AddUndo(UNDOTYPE::NEWOBJ, copy);
      // The address of the entry serves as key. That holds because nothing is added to mMaterials
      // while this map lives.
      copies[&*material] = copy;
    }
    for (Int32 i = 0; i < pasted.GetCount(); ++i)
      if (auto* const node = static_cast<BaseList2D*>(pasted.At(i)); node->IsInstanceOf(NodeType::Object))
        VisitTags(*node, [&](TextureTag& tag) {
          // Find gives null for a tag whose material was not kept. Null is never a key of the map,
          // so such a tag keeps its link.
          if (auto const copy = copies.find(Find(tag)); copy != copies.end()) tag.SetMaterial(copy->second);
        });
  }

 private:
  // The link only serves to recognise the tags that wore the material; what gets pasted comes from
  // the copy.
  struct Material {
    BaseLink original;
    NodeCore::Owned copy;
  };

  template<class F> static void VisitTags(BaseList2D& object, F const& visit) {
    NodeCore::Walk(&object, [&](BaseList2D& node) {
      if (auto* const tag = dynamic_cast<TextureTag*>(&node)) visit(*tag);
      return true;
    });
  }
  void Add(BaseMaterial& material) {
    NodeCore::Owned copy(static_cast<BaseList2D*>(material.GetClone(COPYFLAGS::None)));
    // Without a copy there is no entry either, and tags with this material are later pasted with
    // their link unchanged.
    if (!copy) return;
    mMaterials.push_back({{}, std::move(copy)});
    mMaterials.back().original.SetLink(&material);
  }
  // Also when the document that it comes from is closed.
  Material const* Find(TextureTag& tag) const {
    // Links are compared with links here, so the material need not be resolved. The result points
    // into mMaterials and must be used before the next Add, which may move the entries.
    BaseLink const* const link = tag.GetDataInstance()->GetBaseLink(TextureTag::MaterialLink);
    auto const found =
        std::ranges::find_if(mMaterials, [&](Material const& each) { return link && each.original.SameTarget(*link); });
    return found == mMaterials.end() ? nullptr : &*found;
  }

  BaseLink mSource;
  std::vector<Material> mMaterials;
};

// One clipboard serves all documents. CopyNodes replaces its content, while PasteNodes clones from
// it and leaves it as it is, so the same copy can be pasted many times.
struct Clipboard {
  static Clipboard& Get() {
    static Clipboard* const clipboard = new Clipboard;  // never freed, as the list of open documents
    return *clipboard;
  }
  GeListHead& nodes = *GeListHead::Alloc();
  WornMaterials worn;
  Filename folder;  // of the document that they come from
};

// What lies below another one is copied with it.
AtomArray LeaveOutInner(AtomArray const& nodes) {
  // The whole chain of parents is checked against this set. If A and its grandchild C are chosen
  // but B between them is not, C is still left out, as it comes along with A.
  std::unordered_set<C4DAtom const*> all;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) all.insert(nodes.At(i));
  AtomArray outer;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    auto* const node = static_cast<GeListNode*>(nodes.At(i));
    GeListNode* above = node ? node->GetUp() : nullptr;
    while (above && !all.contains(above)) above = above->GetUp();
    if (node && !above) outer.Append(node);
  }
  return outer;
}

// On false the node was not inserted and still belongs to the caller. That happens for kinds not
// named here and for a tag when no object is active to carry it.
Bool InsertPasted(BaseDocument& document, BaseList2D& node) {
  switch (node.GetKind()) {
    case NodeType::Object:
      document.InsertObject(static_cast<BaseObject*>(&node), nullptr, nullptr, true);
      return true;
    case NodeType::Material:
      document.InsertMaterial(static_cast<BaseMaterial*>(&node), nullptr, true);
      return true;
    case NodeType::Tag:
      if (BaseObject* object = document.GetActiveObject()) {
        object->InsertTag(static_cast<BaseTag*>(&node));
        return true;
      }
  }
  return false;
}

// In place of the originals, so that the next edit concerns the copies alone.
void SelectPasted(BaseDocument& document, AtomArray const& pasted) {
  // Objects and materials are counted apart, so pasting both kinds replaces both selections.
  // Pasted tags leave the selection as it was.
  Int32 objects = 0, materials = 0;  // the first replaces what was selected, the others join it
  for (Int32 i = 0; i < pasted.GetCount(); ++i) {
    auto* const node = static_cast<BaseList2D*>(pasted.At(i));
    if (node->GetKind() == NodeType::Object) document.SetSelection(static_cast<BaseObject*>(node), objects++ > 0);
    if (node->GetKind() == NodeType::Material)
      document.SetActiveMaterial(static_cast<BaseMaterial*>(node), materials++ > 0);
  }
}
}

// Clones the nodes into the clipboard's list. A null document leaves the former content alone, but
// an empty choice of nodes empties the clipboard, and a paste then returns false.
void CopyNodes(BaseDocument* document, AtomArray const& nodes) {
  if (!document) return;
  Clipboard& clipboard = Clipboard::Get();
  clipboard.nodes.FlushAll();
  clipboard.folder = document->GetDocumentPath();
  AtomArray originals = LeaveOutInner(nodes);
  // Shared by all clones, so that links from one copied node to another can be turned towards the
  // copies.
  AliasTrans links;
  for (Int32 i = 0; i < originals.GetCount(); ++i) {
    auto* const node = static_cast<BaseList2D*>(originals.At(i));
    BaseList2D* const copy = node->GetClone(COPYFLAGS::None, &links);
    if (!copy) continue;
    // It keeps its place in the world without the groups around it.
    if (auto* const object = dynamic_cast<BaseObject*>(copy))
      KeepPlace(*object, static_cast<BaseObject*>(node)->GetUp());
    clipboard.nodes.InsertLast(copy);
  }
  // Has to wait until the loop is through, since a node may link to one that is cloned after it.
  links.Translate(true);
  // Takes the originals, not the copies, because IsAmong compares the materials in use with them
  // by address.
  clipboard.worn.Copy(*document, originals);
  SendDocumentEvent(*document, DocumentEvent::Copied, nullptr, &originals);
}

Bool PasteNodes(BaseDocument* document) {
  Clipboard& clipboard = Clipboard::Get();
  if (!document || !clipboard.nodes.GetFirst()) return false;
  AliasTrans links;
  std::vector<BaseList2D*> copies;
  // From last to first, as each insertion without a predecessor goes to the front. The pasted
  // nodes end up in the order in which they were copied.
  for (GeListNode* node = clipboard.nodes.GetLast(); node; node = node->GetPred())
    if (auto* copy = static_cast<BaseList2D*>(node->GetClone(COPYFLAGS::None, &links))) copies.push_back(copy);
  links.Translate(true);

  // Everything from here to EndUndo, including what receivers of the event record, becomes a
  // single undo step.
  document->StartUndo();
  // Noted before the first insertion: whatever stands before it afterwards is new.
  BaseMaterial* const formerMaterial = document->GetFirstMaterial();
  AtomArray pasted;
  for (BaseList2D* copy : copies) {
    if (!InsertPasted(*document, *copy)) {
      // A refused copy is in no list that would free it.
      BaseList2D::Free(copy);
      continue;
    }
    document->AddUndo(UNDOTYPE::NEWOBJ, copy);
    pasted.Append(copy);
  }
  clipboard.worn.Paste(*document, pasted);
  SelectPasted(*document, pasted);
  SendDocumentEvent(*document, DocumentEvent::Pasted, nullptr, &pasted);

  // Their files stay where they are. New materials stand before all others, also those that the event has brought.
  std::vector<BaseList2D*> fresh;
  // In a document that had no materials formerMaterial is null, and the loop rightly takes them
  // all. Pasted materials are found here too, which is why the next loop passes over them.
  for (BaseMaterial* each = document->GetFirstMaterial(); each && each != formerMaterial; each = each->GetNext())
    fresh.push_back(each);
  for (Int32 i = 0; i < pasted.GetCount(); ++i)
    if (!pasted.At(i)->IsInstanceOf(NodeType::Material)) fresh.push_back(static_cast<BaseList2D*>(pasted.At(i)));
  AssetNames::Adopt(*document, fresh, clipboard.folder);
  document->EndUndo();
  EventAdd();
  // False if no copy found a place, for example a lone tag without an active object.
  return pasted.GetCount() > 0;
}
