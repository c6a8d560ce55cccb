// Materials of the library on their way into the document.
#include "cinema/AtomArray.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "dialogs/MaterialLibraryDialog.h"
#include "materials/shaders/OutputParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/PluginIds.h"
#include "utils/C4DUniqueId.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using MaterialLibrary::Library;

namespace {

constexpr Int32 LIBRARY_ID = 1057272;  // entry of a material: which one of the library it was
constexpr Int32 DRAG_ID = 1056698;     // the same while it is dragged: the host may drop a copy
constexpr Int32 MIXED_TEXTURES[] = {15077, 15087};
constexpr Int32 SELECT_NEW = 0, SELECT_TOO = 1;

// Lets a smart pointer own a material that is in no document. Once a document takes the material,
// the pointer has to release it.
struct FreeMaterial {
  void operator()(BaseMaterial* material) const { BaseMaterial::Free(material); }
};
using OwnedMaterial = std::unique_ptr<BaseMaterial, FreeMaterial>;

::String toHost(String const& text) {
  ::String result;
  Converter::ConvertString(text, result);
  return result;
}

// Calls with every material below a layered one, which itself is left out.
template<class F> void visitSubmaterials(BaseMaterial& root, F const& visit) {
  SubmaterialClosure closure(true);
  closure.addClosure(&root);
  for (SubmaterialList::Entry const& entry : closure.links().materials())
    if (entry.material != &root) visit(*entry.material);
}
void freeSubmaterials(BaseMaterial& root) {
  // Collected first and freed afterwards, because the visit walks links between the very materials
  // that are to be freed.
  Stack<BaseMaterial*> unused;
  visitSubmaterials(root, [&](BaseMaterial& material) { unused.push_back(&material); });
  for (BaseMaterial* material : unused) {
    material->Remove();
    BaseMaterial::Free(material);
  }
}

// Inserts first, since the name is made unique within the document and the undo step for a new
// node is recorded once it is in place.
void insertMaterial(BaseMaterial& material, BaseDocument& document, UndoHandle& undo) {
  document.InsertMaterial(&material);
  ensureUniqueMaterialName(material, &document);
  undo.addUndo(UNDOTYPE::NEWOBJ, &material);
}

// In place of a mix that has nothing to mix stands the texture in it.
void unwrapMixedTexture(BaseMaterial& material, BaseDocument* document, Int32 parameter) {
  BaseContainer& parameters = *material.GetDataInstance();
  auto* mix = dynamic_cast<BaseShader*>(parameters.GetLink(parameter, document));
  // Null when the link is empty, when it leads to another type of shader, or when the mix has no
  // child. The material is then left unchanged.
  BaseShader* const texture = mix && mix->GetType() == ShaderType::ColorMix ? mix->GetDown() : nullptr;
  if (!texture) return;
  // The texture is taken out from under the mix before the mix is freed, since freeing a node
  // frees its children too. The link is moved to it in between, so that it never points to a freed
  // shader.
  texture->Remove();
  texture->InsertAfter(mix);
  parameters.SetLink(parameter, texture);
  mix->Remove();
  BaseShader::Free(mix);
}

// Walks all objects of the document, children included, and every tag of each, so an object with
// two texture tags is visited twice.
template<class F> void visitTextureTags(BaseDocument& document, F const& visit) {
  for (Detail::C4DNodeIterator<BaseObject> object(document.GetFirstObject()); object; ++object)
    for (BaseTag* tag = (*object)->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->GetType() == NodeType::TextureTag) visit(**object, static_cast<TextureTag&>(*tag));
}

bool isFromLibrary(BaseMaterial* material, ::String const& id) {
  // A texture tag may have no material, so null is allowed and gives false.
  return material && material->GetDataInstance()->GetString(LIBRARY_ID) == id;
}

void addToScene(Library& library, int index) {
  BaseDocument* const document = GetActiveDocument();
  BaseMaterial* const material = importLibraryMaterial(library, index);
  // Also covers a missing document, because the import gives null then. The document can be used
  // from here on.
  if (!material) return;
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  insertSubmaterials(*material, material, document, undo);
  insertMaterial(*material, *document, undo);
  EventAdd();
}

void selectInScene(Library& library, int index) {
  BaseDocument* const document = GetActiveDocument();
  if (!document) return;
  ::String const id = toHost(library.getMaterialId(index));
  // The first match replaces the selection and the later ones are added to it, as the exchange
  // changes the mode after its first use. Without a match the old selection stays.
  Int32 mode = SELECT_NEW;
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
    if (isFromLibrary(material, id)) document->SetActiveMaterial(material, std::exchange(mode, SELECT_TOO));
  EventAdd();
}

void selectObjects(Library& library, int index) {
  BaseDocument* const document = GetActiveDocument();
  if (!document) return;
  ::String const id = toHost(library.getMaterialId(index));
  Int32 mode = SELECT_NEW;
  visitTextureTags(*document, [&](BaseObject& object, TextureTag& tag) {
    if (isFromLibrary(tag.GetMaterial(), id)) document->SetSelection(&object, std::exchange(mode, SELECT_TOO));
  });
  EventAdd();
}

}

BaseMaterial* importLibraryMaterial(Library const& library, int index) {
  BaseDocument* const document = GetActiveDocument();
  if (!document) return nullptr;
  EntityHolder<IMaterialHandle> entity;
  try {
    // Fetching the material may throw. The problem is reported here and turned into null, so
    // callers have just one case of failure to check.
    entity = library.getMaterialEntity(index);
  } catch (Exception const& problem) {
    reportError(String::fromUtf8(problem.what()));
    return nullptr;
  }

  String const name = library.getMaterialName(index);
  // Decided by the name, with case: "Skin 01" counts, "skin 01" does not. Such materials ignore
  // the UV transform and skip the adjustments at the end.
  bool const isSkin = bool(StringView(name).find(L"Skin"));
  int const flags =
      isSkin ? ImportSettings::SkipTrivial | ImportSettings::IgnoreUvTransform : ImportSettings::SkipTrivial;
  BaseMaterial* const material = MaterialImporter::importMaterial(entity, document, {1, flags});
  if (!material) return nullptr;
  material->SetName(toHost(name));
  // This mark is what the commands that select materials and objects look for later.
  material->GetDataInstance()->SetString(LIBRARY_ID, toHost(library.getMaterialId(index)));
  if (isSkin) return material;

  constexpr double SATURATION_SCALE = 3;  // of the library's materials, to that of the shader
  for (Detail::C4DNodeIterator<BaseShader> shader(material->GetFirstShader()); shader; ++shader) {
    if ((*shader)->GetType() != ShaderType::Output) continue;
    BaseContainer& parameters = *(*shader)->GetDataInstance();
    // A saturation of 1.5 in the library becomes 0.5 in the shader. Other types of shader are left
    // alone.
    parameters.SetFloat(OutputParameter::Saturation,
                        parameters.GetFloat(OutputParameter::Saturation) / SATURATION_SCALE);
  }
  // Done after the loop over the shaders, because it moves and frees some of them, which would
  // upset the iteration.
  for (Int32 const parameter : MIXED_TEXTURES) unwrapMixedTexture(*material, document, parameter);
  return material;
}

// The two materials are the same one, except for a dropped copy: there the links are followed from
// the dragged original, and the copy is the one told of the change. A material that isn't layered
// needs nothing.
void insertSubmaterials(BaseMaterial& material, BaseMaterial* root, BaseDocument* document, UndoHandle& undo) {
  if (material.GetType() != MaterialType::Layered) return;
  visitSubmaterials(*root, [&](BaseMaterial& used) { insertMaterial(used, *document, undo); });
  constexpr Int32 DATA_CHANGED = 4;
  material.SetDirty(DATA_CHANGED);
  material.Message(NodeMessage::Changed);
}

void MaterialLibraryUserArea::connectActions() {
  mBrowser->setOnMaterialDragStartCallback([this](Library& library, int index) {
    // The usage count rises when the drop was really used, not when a drag merely began.
    if (handleMaterialDragAndDrop(library, index)) library.incrementMaterialUsageCount(index);
  });
  mBrowser->onAddToScene = &addToScene;
  mBrowser->onSelectInScene = &selectInScene;
  mBrowser->onSelectObjectsWithMaterial = &selectObjects;
}
// The browser may live on.
void MaterialLibraryUserArea::disconnectActions() {
  // This callback holds a pointer to the area, so it is replaced by one that does nothing. The
  // other three are free functions and are simply emptied.
  mBrowser->setOnMaterialDragStartCallback([](Library&, int) {});
  mBrowser->onAddToScene = mBrowser->onSelectInScene = mBrowser->onSelectObjectsWithMaterial = nullptr;
}

bool MaterialLibraryUserArea::handleMaterialDragAndDrop(Library const& library, int index) {
  BaseDocument* const document = GetActiveDocument();
  // The drag needs the mouse event that caused it, which is known just while that event is
  // handled.
  if (!document || !mCurrentInput) return false;
  // Owned here until the document takes it, so each early return frees the material.
  OwnedMaterial material(importLibraryMaterial(library, index));
  if (!material) return false;
  // A new id for each drag, stored in the material's own data, so a copy made by the host carries
  // it and can be told from other materials.
  C4DUniqueID const dragId;
  dragId.write(ContainerWrapper(material.get()), DRAG_ID);

  // What the host makes of the drop and what belongs to it are one undo step.
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  undo.touch();
  AtomArray dragged;
  dragged.Append(material.get());
  constexpr Int32 NODES = 201;
  // The drop may change the document, so threads that may be reading it are stopped first.
  StopAllThreads();
  StartDrag(*mCurrentInput, NODES, &dragged, 0);

  // In the list of materials the host has dropped a copy.
  for (BaseMaterial* copy = document->GetFirstMaterial(); copy; copy = copy->GetNext()) {
    BaseContainer& parameters = *copy->GetDataInstance();
    if (C4DUniqueID::read(ConstContainerWrapper(parameters), DRAG_ID) != dragId) continue;
    // The links are followed from the original, and the materials it uses go into the document.
    // The original itself is freed on return, as the copy has taken its place.
    insertSubmaterials(*copy, material.get(), document, undo);
    parameters.Remove(DRAG_ID);
    return true;
  }

  // On objects it is the material itself.
  bool isUsed = false;
  visitTextureTags(*document, [&](BaseObject&, TextureTag& tag) {
    // The argument makes the tag give its material even though it isn't in the document yet, which
    // is the case until the end of this method.
    if (tag.GetMaterial(true) != material.get()) return;
    undo.addUndo(UNDOTYPE::NEWOBJ, &tag);
    isUsed = true;
  });
  if (!isUsed) {
    // Nobody took the material, so the ones it uses have no owner either. They are freed first,
    // because its links are the way to find them; the material itself goes on return.
    if (material->GetType() == MaterialType::Layered) freeSubmaterials(*material);
    return false;
  }
  material->GetDataInstance()->Remove(DRAG_ID);
  insertSubmaterials(*material, material.get(), document, undo);
  // Ownership passes to the document here. This comes last, as the lines before still use the
  // pointer.
  insertMaterial(*material.release(), *document, undo);
  EventAdd();
  return true;
}

}
