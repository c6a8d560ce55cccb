/*
 * Stands in for one other host material that it links to. For rendering it hands over empty data
 * as long as the link resolves, and plain native data with the common settings when it doesn't.
 * For the viewport it paints its own picture first and then lets the linked material draw into the
 * same bitmap, which may lead through several such materials in turn.
 */
#include "materials/ExternalMaterial.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 Linked = 13100;
// Stored for other programs; nothing here reads them.
constexpr Int32 HostOption = 13110, FirstOption = 13121, LastOption = 13125;

}

Bool ExternalMaterial::registerPlugin() {
  constexpr Int32 INFO = 0x10000011;
  return registerMaterial("mexternalmaterial", 0, INFO);
}

Bool ExternalMaterial::Init(GeListNode* node) {
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  for (Int32 id = FirstOption; id <= LastOption; ++id) c->SetBool(id, true);
  return BaseNubrixMaterial::Init(node);
}

bool ExternalMaterial::isEnabled(Int32 id, BaseContainer const& c) const {
  // This option is open only while the link leads to the host's standard material; all other
  // parameters are left to the base class.
  if (id != HostOption) return BaseNubrixMaterial::isEnabled(id, c);
  BaseMaterial const* const linked = getSubmaterial(c, Linked, getMaterial()->GetDocument());
  return linked && linked->GetType() == NodeType::StandardMaterial;
}

BaseMaterial* ExternalMaterial::getExternalMaterial() const {
  BaseContainer const* const c = getParameters(getMaterial());
  return c ? getSubmaterial(*c, Linked, getMaterial()->GetDocument()) : nullptr;
}

bool ExternalMaterial::isLinkAllowed(int, BaseList2D& candidate) const { return canBeSubmaterial(candidate); }
void ExternalMaterial::getSubmaterials(SubmaterialList& list, bool) const { list.addLink(getMaterial(), Linked); }

RawMaterialData ExternalMaterial::buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread*) const {
  RawMaterialData result;
  // The link is looked up in the pool's document, not in the material's own as in
  // getExternalMaterial.
  if (getSubmaterial(*getParameters(material), Linked, pool->getDocument())) return result;
  NativeMtlData data;
  data.common = ContainerConverter::toMtlData(*material);
  result.data = std::move(data);
  return result;
}

// --- In the host's viewport

bool ExternalMaterial::getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                                 NubrixChannelProperties&) const {
  color.color = NubrixChannelProperties::WHITE;
  return true;
}

// White, below what the linked material shows. Materials that link each other in a circle stay white.
int ExternalMaterial::renderGlPreviewImage(BaseMaterial* material, BaseDocument* document, BaseThread* thread,
                                           BaseBitmap* bitmap, int colourSpace, bool linear) {
  int const result = BaseNubrixMaterial::renderGlPreviewImage(material, document, thread, bitmap, colourSpace, linear);
  // Any result but Done goes back as it is, and the linked material isn't asked.
  if (result != ChannelBaker::Done) return result;
  BaseMaterial* const linked = getSubmaterial(*getParameters(material), Linked, document);
  // The path has to outlast one call, because InitGLImage can come back here for the next
  // material. One for each thread keeps pictures made at the same time apart.
  thread_local Stack<BaseMaterial*> path;  // of materials that ask for each other's picture
  path.push_back(material);
  // The material itself is already on the path, so a link to itself counts too. If A and B link
  // each other, A asks B, B finds A on the path and returns Done without asking again.
  bool const isCircle = std::find(path.begin(), path.end(), linked) != path.end();
  bool const isDone = !linked || isCircle || linked->InitGLImage(document, thread, bitmap, colourSpace, linear);
  path.pop_back();
  return isDone ? ChannelBaker::Done : ChannelBaker::Failed;
}

template<> void registerNode<MaterialType::External>() { getPluginRegister().registerNubrixPlugin<ExternalMaterial>(); }

}
