/*
 * Translates between the host's containers, lists and nodes and the renderer's data: node lists
 * become sets of handles, common material settings go both ways, object colours change their
 * colour space, and values and shaders are copied to other ids. The ways to fill a set of nodes
 * meet in addSingleNode, which adds one node, follows the caches of an object and, if asked, goes
 * down to the children. Sets are added to, not cleared first, and nothing is remembered between
 * calls.
 */
#include "conversion/ContainerConverter.h"

#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/DocumentSettings.h"
#include "utils/NodeUtils.h"

using Kestal::ExcludedNodes;
using Kestal::OpaqueHandle;
using Kestal::Nubrix::changeColorSpace;
using Kestal::Nubrix::CommonMtlData;
using Kestal::Nubrix::hasDisplayColors;
using Kestal::Nubrix::RenderElementPropagation;
namespace MaterialType = Kestal::Nubrix::MaterialType;

namespace {

// These types store a menu with several choices, the others a yes or no. Reading and writing must
// both ask here, or a setting would be written to one parameter and read from the other.
bool hasRenderElementsChoice(Int32 type) {
  return type == MaterialType::General || type == MaterialType::Volume || type == MaterialType::Physical;
}

Vector getStoredColor(BaseObject& object, BaseDocument* document) {
  enum { Document = 0, Own = 1, OwnToo = 2, Layer = 3 };
  // The fallback for the document's mode, when there is no document or it has no vector under that
  // id.
  Vector color(0.35, 0.38, 0.41);
  ObjectColorProperties properties;
  object.GetColorProperties(&properties);
  if (properties.mode == Own || properties.mode == OwnToo) return properties.colour;
  if (properties.mode == Layer) {
    LayerData const* layer = object.GetLayerData(document, false);
    // An object set to its layer's colour but without a layer shows its own.
    return layer ? layer->colour : properties.colour;
  }
  GeData value;
  if (properties.mode == Document && document &&
      document->GetParameter(DescID(Kestal::Nubrix::DocumentSettings::ObjectColour), value) &&
      value.GetType() == DataType::Vector)
    color = value.GetVector();
  return color;
}

}

void ContainerConverter::toExcludedNodes(ExcludedNodes& set, BaseDocument* document, InExcludeData const& list,
                                         bool withChildren) {
  for (int i = 0; i < list.GetCount(); ++i)
    if (BaseList2D* node = list.ObjectFromIndex(document, i)) addSingleNode(set, *node, withChildren);
}

void ContainerConverter::toExcludedNodes(ExcludedNodes& set, BaseDocument* document, ConstContainerWrapper container,
                                         int listId, int modeId, int childrenId) {
  if (!container) return;
  // Mode 0 makes the set inclusive. A missing mode reads as 1, so the set is exclusive, and this
  // is settled even if no list is found.
  set.inclusive = container->GetInt32(modeId, 1) == 0;
  if (auto* list = static_cast<InExcludeData*>(container->FindCustomData(listId, InExcludeData::ID)))
    toExcludedNodes(set, document, *list, container->GetBool(childrenId, true));
}

void ContainerConverter::toExcludedNodes(ExcludedNodes& set, AtomArray& atoms) {
  for (int i = 0; i < atoms.GetCount(); ++i) {
    C4DAtom* atom = atoms.At(i);
    // Children come along only for objects; a material or shader is added alone.
    if (atom) addSingleNode(set, *static_cast<GeListNode*>(atom), atom->IsInstanceOf(NodeType::Object));
  }
}

void ContainerConverter::toExcludedNodes(ExcludedNodes& set, Kestal::Stack<BaseObject*>& objects, bool withChildren) {
  for (BaseObject* object : objects)
    if (object) addSingleNode(set, *object, withChildren);
}

void ContainerConverter::addNodes(ExcludedNodes& set, GeListNode* first, bool withChildren) {
  // Walks the siblings from `first` on, while addSingleNode goes down into the children; together
  // they cover the whole tree below.
  for (GeListNode* node = first; node; node = node->GetNext()) addSingleNode(set, *node, withChildren);
}

void ContainerConverter::addSingleNode(ExcludedNodes& set, GeListNode& node, bool withChildren) {
  if (node.IsInstanceOf(NodeType::Object)) {
    set.insert(OpaqueHandle(static_cast<BaseObject*>(&node)));
    addCacheNodes(set, static_cast<BaseObject&>(node));
  } else if (node.IsInstanceOf(NodeType::Material)) {
    set.insert(OpaqueHandle(static_cast<BaseMaterial*>(&node)));
  } else if (node.IsInstanceOf(NodeType::Shader)) {
    set.insert(OpaqueHandle(static_cast<BaseShader*>(&node)));
  }
  // Also reached by nodes of other kinds, which are not added themselves but may have objects
  // below them.
  if (withChildren) addNodes(set, node.GetDown(), true);
}

// Of a generator, the polygon objects that its caches produce in the end.
void ContainerConverter::addCacheNodes(ExcludedNodes& set, BaseObject& object) {
  // The deformed state wins over the plain cache, which is looked at only if there is no deformed
  // one.
  BaseObject* cache = object.GetDeformCache();
  if (!cache) cache = object.GetCache();
  if (cache) {
    // A cache may be a generator again or a group, so both the cache and the nodes below it are
    // followed until an object without caches is reached.
    addCacheNodes(set, *cache);
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> child(cache->GetDown()); child; ++child)
      addCacheNodes(set, **child);
  } else if (!object.HasBits(NodeBit::Control) && object.IsInstanceOf(Opolygon)) {
    set.insert(OpaqueHandle(&object));
  }
}

bool ContainerConverter::compareInExcludeData(InExcludeData const& a, InExcludeData const& b, BaseDocument* document) {
  auto getNodes = [&](InExcludeData const& list) {
    std::unordered_set<BaseList2D*> nodes;
    for (int i = 0; i < list.GetCount(); ++i) nodes.insert(list.ObjectFromIndex(document, i));
    // Entries whose node no longer exists come as null and must not make two lists differ. As sets
    // are compared, order and repeats do not count either: A, B, B equals B, A.
    nodes.erase(nullptr);
    return nodes;
  };
  return getNodes(a) == getNodes(b);
}

Vector ContainerConverter::getObjectColor(BaseObject& object, BaseDocument* document, CinemaColorProfile space) {
  Vector const color = getStoredColor(object, document);
  if (space == CinemaColorProfile::AsStored) return color;
  InitRenderStruct const scene(document);
  // For the document's profile the result is a display colour only without linear workflow;
  // otherwise only SRgb asks for one. The call below gets the stored state first, then the wanted
  // one.
  bool const becomesDisplay =
      space == CinemaColorProfile::Document ? !scene.linearWorkflow : space == CinemaColorProfile::SRgb;
  return changeColorSpace(color, hasDisplayColors(scene), becomesDisplay);
}

Kestal::Rgb ContainerConverter::getObjectNubrixColor(BaseObject& object, BaseDocument* document,
                                                     CinemaColorProfile space) {
  return Converter::toRgb(getObjectColor(object, document, space));
}

CommonMtlData ContainerConverter::toMtlData(BaseMaterial& material) {
  CommonMtlData data;
  if (BaseContainer const* c = material.GetDataInstance()) {
    data.id = uint32_t(c->GetInt32(CommonMaterial::MaterialId));
    if (hasRenderElementsChoice(material.GetType())) {
      // The menu's entries count on from Behind: Behind + 2 gives 2. A value outside 1 to 4, such
      // as Behind + 7, becomes 0.
      Int64 const menu = c->GetInt64(CommonMaterial::RenderElementsShow) - CommonMaterial::Behind;
      data.renderElementPropagation = RenderElementPropagation(menu >= 1 && menu <= 4 ? menu : 0);
    } else {
      data.renderElementPropagation = c->GetBool(CommonMaterial::RenderElementsShowBehind, true)
                                          ? RenderElementPropagation::All
                                          : RenderElementPropagation::None;
    }
  }
  data.name = Converter::convertString(material.GetName());
  return data;
}

void ContainerConverter::toMaterial(CommonMtlData const& data, BaseMaterial& material, int materialType) {
  RenderElementPropagation const propagation = data.renderElementPropagation.get();
  if (BaseContainer* c = material.GetDataInstance()) {
    // The cast keeps the bits, so an id of 4294967295 is stored as -1 and read back unchanged.
    c->SetInt32(CommonMaterial::MaterialId, Int32(data.id.get()));
    // The menu takes the number as an offset again, 2 as Behind + 2. The yes or no holds less: a
    // choice other than All is stored as false and comes back as None.
    if (hasRenderElementsChoice(materialType))
      c->SetInt32(CommonMaterial::RenderElementsShow, CommonMaterial::Behind + int(propagation));
    else
      c->SetBool(CommonMaterial::RenderElementsShowBehind, propagation == RenderElementPropagation::All);
  }
  String name;
  Converter::ConvertString(data.name.get(), name);
  material.SetName(name);
}

void ContainerConverter::copyAndTranslate(ConstContainerWrapper source, ContainerWrapper target,
                                          std::unordered_map<int, int> const& ids) {
  if (!source || !target) return;
  // A null marks the end of the container. Ids without a translation are skipped, and what the
  // target has under other ids stays.
  for (int i = 0; GeData const* value = source->DataAt(i); ++i)
    if (auto id = ids.find(source->IdAt(i)); id != ids.end()) target->SetData(id->second, *value);
}

void ContainerConverter::copyShader(ConstContainerWrapper source, ContainerWrapper target, int, int,
                                    BaseDocument* document, BaseList2D* owner) {
  constexpr int SOURCE = 8000, TARGET = 4301;
  if (!source || !target) return;
  auto* shader = static_cast<BaseShader*>(source->GetLink(SOURCE, document, NodeType::Shader));
  // A shader belongs to the list of one owner, so the new owner needs a copy. If there is no
  // shader or the clone fails, the target keeps what it had.
  BaseShader* copy = shader ? shader->GetClone(COPYFLAGS::None) : nullptr;
  if (!copy) return;
  // The owner takes the copy over; the link set afterwards only refers to it.
  owner->InsertShader(copy);
  target->SetLink(TARGET, copy);
}
