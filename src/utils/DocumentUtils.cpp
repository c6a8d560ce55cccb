#include "utils/DocumentUtils.h"

#include <algorithm>
#include <utility>

#include "cinema/BaseTag.h"
#include "cinema/BitmapFilters.h"
#include "cinema/CustomData.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "foundation/Stack.h"
#include "foundation/UniqueNameGenerator.h"
#include "kestal/MainThread.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "utils/DocumentSettings.h"
#include "utils/NodeBranches.h"

namespace Kestal::Nubrix {

// --- undo ---

UndoHandle::UndoHandle(BaseDocument& document, Mode mode) : mDocument(&document), mMode(mode) {}
UndoHandle::UndoHandle(GeListNode& node, Mode mode)
    : mDocument(node.IsInstanceOf(NodeType::Document) ? static_cast<BaseDocument*>(&node) : node.GetDocument()),
      mMode(mode) {}
UndoHandle::UndoHandle(Initialization initialization, Mode mode)
    : mDocument(initialization == Initialization::ActiveDocument ? GetActiveDocument() : nullptr), mMode(mode) {}

UndoHandle::UndoHandle(UndoHandle&& other) noexcept
    : mDocument(std::exchange(other.mDocument, nullptr)), mStarted(other.mStarted), mMode(other.mMode) {}
UndoHandle& UndoHandle::operator=(UndoHandle&& other) noexcept {
  if (this == &other) return *this;
  reset();
  mDocument = std::exchange(other.mDocument, nullptr);
  mStarted = other.mStarted;
  mMode = other.mMode;
  return *this;
}
UndoHandle::~UndoHandle() { reset(); }

void UndoHandle::touch() {
  if (!mDocument || mStarted || mMode != Mode::OwnGroup) return;
  mStarted = mDocument->StartUndo();
  if (!mStarted) mDocument = nullptr;  // the edits go on without undo
}
void UndoHandle::addUndo(C4DUndoType type, void* node, bool flag) {
  touch();
  if (mDocument) mDocument->AddUndo(type, node, flag);
}
void UndoHandle::reset() {
  if (mDocument && mStarted && mMode == Mode::OwnGroup) mDocument->EndUndo();
  mStarted = false;
}

// --- documents ---

void removeLater(BaseList2D& node) {
  BaseLink link;
  link.SetLink(&node);
  auto const remove = [link] {
    BaseList2D* unused = link.ForceGetLink();
    if (!unused) return;
    StopAllThreads();
    unused->Remove();
    BaseList2D::Free(unused);
  };
  executeInMainThread(remove, MainThreadFlag::Deferred);
}

PolygonObject* allocDummyPolygon() { return PolygonObject::Alloc(1, 1); }

double getDocumentToMmUnitScale(BaseDocument* document) {
  using namespace DocumentSettings;
  BaseContainer const* settings = document ? document->GetSettingsInstance(General) : nullptr;
  auto* unit = settings ? static_cast<UnitScaleData*>(settings->FindCustomData(Unit, UnitType)) : nullptr;
  UnitScaleData* millimetre = unit ? UnitScaleData::Alloc() : nullptr;
  if (!millimetre) return 1;
  millimetre->SetUnitScale(1, DOCUMENT_UNIT::Millimetre);
  double const scale = CalculateTranslationScale(unit, millimetre);
  UnitScaleData::Free(millimetre);
  return scale > 0 ? scale : 1;
}

// The first free one of "Mat", "Mat.1", "Mat.2" …
bool ensureUniqueMaterialName(BaseMaterial& material, BaseDocument* document) {
  if (!document) document = material.GetDocument();
  if (!document) return false;
  UniqueNameGenerator<false> names(L"@.#", 1);
  for (BaseMaterial* other = document->GetFirstMaterial(); other; other = other->GetNext())
    if (other != &material) names.insert(Converter::convertString(other->GetName()));
  String const present = Converter::convertString(material.GetName()), unique = names.previewNextUnique(present);
  if (unique == present) return false;
  ::String name;
  Converter::ConvertString(unique, name);
  material.SetName(name);
  return true;
}

Filename replaceFilenameTokens(Filename const& name, BaseDocument& document) {
  RenderPathData data;
  data.document = &document;
  return FilenameConvertTokens(name, data);
}

// --- links ---

// Branches without links to materials or shaders.
static constexpr int IGNORED_BRANCHES[] = {5350, 5349, 431000051, 100004801, 110065, 110305};

bool isBranchTranslated(int branchId) {
  return std::find(std::begin(IGNORED_BRANCHES), std::end(IGNORED_BRANCHES), branchId) == std::end(IGNORED_BRANCHES);
}
ArrayView<int const> getNontranslatedBranches() { return IGNORED_BRANCHES; }

void replaceDocumentLinksWithUndo(UndoHandleRef undo, BaseDocument& document, BaseList2D& oldNode,
                                  BaseList2D& newNode) {
  if (&oldNode != &newNode) replaceLinksInNode(undo, document, oldNode, newNode);
}

void replaceLinksInNode(UndoHandleRef undo, BaseList2D& node, BaseList2D& oldNode, BaseList2D& newNode) {
  forEachBranchNode(node, [&](BaseList2D& member) { replaceLinksInNode(undo, member, oldNode, newNode); });
  if (BaseContainer* container = node.GetDataInstance())
    replaceLinksInContainer(undo, node, *container, oldNode, newNode);
}

namespace {

// The new node takes the old one's position and flags.
void replaceInList(InExcludeData& list, int index, BaseDocument* document, BaseList2D& newNode) {
  int const followers = list.GetCount() - 1 - index;
  list.InsertObject(&newNode, list.FlagsAt(index));
  list.RemoveAt(index);
  for (int i = 0; i < followers; ++i) {
    if (BaseList2D* follower = list.ObjectFromIndex(document, index)) list.InsertObject(follower, list.FlagsAt(index));
    list.RemoveAt(index);
  }
}

// Replaces what one node links to, with at most one undo step.
class LinkReplacer {
 public:
  LinkReplacer(UndoHandleRef undo, BaseList2D& owner, BaseList2D& oldNode, BaseList2D& newNode)
      : mUndo(undo), mOwner(owner), mOldNode(oldNode), mNewNode(newNode) {}

  void replaceEntries(BaseContainer& container) {
    BrowseContainer entries(&container);
    Int32 id = 0;
    GeData* value = nullptr;
    while (entries.GetNext(&id, &value)) {
      switch (value->GetType()) {
        case DataType::Container:
          if (replaceLinksInContainer(mUndo, mOwner, *value->FindContainer(), mOldNode, mNewNode)) markChanged();
          break;
        case DataType::Link:
          if (value->GetBaseLink()->ForceGetLink() != &mOldNode) break;
          recordStep();
          value->GetBaseLink()->SetLink(&mNewNode);
          break;
        case InExcludeData::ID: {
          auto& list = *static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID));
          int const index = list.IndexOf(&mOldNode, mOwner.GetDocument());
          if (index < 0) break;
          recordStep();
          replaceInList(list, index, mOwner.GetDocument(), mNewNode);
          break;
        }
      }
    }
  }

  // Links that a shader keeps outside its container.
  void replacePorts() {
    using namespace NodeSystem;
    if (!mOwner.IsInstanceOf(NodeType::Shader) || !mOldNode.IsInstanceOf(NodeType::Shader)) return;
    AutoPtr<INodePortsHandler> handler = INodePortsHandler::getHandlerFor(mOwner, {});
    if (!handler || !handler->getFlags().has(PortsHandlerFlag::LinksOutsideContainer)) return;
    BaseContainer ports;
    handler->getPorts(ports);
    Stack<BaseContainer*> groups{&ports};
    while (!groups.empty()) {
      BaseContainer& group = *groups.back();
      groups.pop_back();
      for (int i = 0; group.IdAt(i) != -1; ++i) {
        int const id = group.IdAt(i);
        if (BaseContainer* inner = group.DataAt(i)->FindContainer()) {
          groups.push_back(inner);
        } else if (id >= 2 && handler->getLinkPropertyValue(id) == &mOldNode) {
          recordStep();
          handler->setPropertyValue(id, GeData(&mNewNode));
        }
      }
    }
  }

  bool hasChanged() const { return mChanged; }

 private:
  void recordStep() {
    if (mUndo) mUndo->addUndo(UNDOTYPE::CHANGE_SMALL, &mOwner);
    markChanged();
  }
  void markChanged() {
    mChanged = true;
    mUndo = nullptr;
  }

  UndoHandleRef mUndo;
  BaseList2D &mOwner, &mOldNode, &mNewNode;
  bool mChanged = false;
};

void announceChange(BaseList2D& node) {
  node.SetDirty(Dirty::Data);
  node.Message(NodeMessage::Changed);
}

}

bool replaceLinksInContainer(UndoHandleRef undo, BaseList2D& owner, BaseContainer& container, BaseList2D& oldNode,
                             BaseList2D& newNode) {
  LinkReplacer replacer(undo, owner, oldNode, newNode);
  replacer.replaceEntries(container);
  replacer.replacePorts();
  if (!replacer.hasChanged()) return false;
  announceChange(owner);
  if (owner.IsInstanceOf(NodeType::Tag))
    if (BaseObject* object = static_cast<BaseTag&>(owner).GetObject()) announceChange(*object);
  return true;
}

}
