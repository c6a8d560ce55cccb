/*
 * Groups edits into undo steps, frees nodes on the main thread, and answers questions about a
 * document's units, material names, file name tokens and branches. An UndoHandle in OwnGroup mode
 * opens its group at the first touch and closes it when reset, assigned to or destroyed; in
 * another mode it neither opens nor closes one. Without a document, addUndo records nothing and
 * the edits go on.
 */
#include "utils/DocumentUtils.h"

#include <algorithm>
#include <utility>

#include "cinema/BaseTag.h"
#include "cinema/BitmapFilters.h"
#include "cinema/CustomData.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "foundation/Stack.h"
#include "foundation/UniqueNameGenerator.h"
#include "kestal/MainThread.h"
#include "utils/Converter.h"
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

// The source loses its document, so its destructor does not end the group a second time.
UndoHandle::UndoHandle(UndoHandle&& other) noexcept
    : mDocument(std::exchange(other.mDocument, nullptr)), mStarted(other.mStarted), mMode(other.mMode) {}
UndoHandle& UndoHandle::operator=(UndoHandle&& other) noexcept {
  if (this == &other) return *this;
  // Ends this handle's own group before the other's state replaces it.
  reset();
  mDocument = std::exchange(other.mDocument, nullptr);
  mStarted = other.mStarted;
  mMode = other.mMode;
  return *this;
}
UndoHandle::~UndoHandle() { reset(); }

void UndoHandle::touch() {
  // Opening at the first edit means that a handle which records nothing leaves no empty step.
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
  // mDocument stays, so a later addUndo opens another group.
  mStarted = false;
}

// --- documents ---

void removeLater(BaseList2D& node) {
  BaseLink link;
  link.SetLink(&node);
  // Keeps a link, not the pointer: if the node is freed before the main thread gets here, the link
  // yields null and nothing happens.
  auto const remove = [link] {
    BaseList2D* unused = link.ForceGetLink();
    if (!unused) return;
    // Threads may still be reading the node, so they stop before it is unlinked and freed.
    StopAllThreads();
    unused->Remove();
    BaseList2D::Free(unused);
  };
  executeInMainThread(remove, MainThreadFlag::Deferred);
}

PolygonObject* allocDummyPolygon() { return PolygonObject::Alloc(1, 1); }

// Factor from document units to millimetres, 10 for a document in plain centimetres. With no
// document, no unit data or no positive result it is 1.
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
  // The material's own name is left out, so a name that is already unique stays. If others are
  // called Mat and Mat.1, Mat becomes Mat.2.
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

// An id that is missing from the table counts as translated, so an unfamiliar kind of branch is
// not left out.
bool isBranchTranslated(int branchId) {
  return std::find(std::begin(IGNORED_BRANCHES), std::end(IGNORED_BRANCHES), branchId) == std::end(IGNORED_BRANCHES);
}
ArrayView<int const> getNontranslatedBranches() { return IGNORED_BRANCHES; }

}
