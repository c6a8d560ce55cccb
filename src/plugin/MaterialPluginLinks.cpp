#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseShader.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialPlugin.h"

// Links of a material to textures and to other materials.

// A texture that lies in no document counts: it is on its way into one.
static bool hasTexture(BaseLink* link) {
  BaseList2D* const target = link ? link->ForceGetLink() : nullptr;
  return target && (target->IsInstanceOf(NodeType::Shader) || !target->GetDocument());
}

// The first texture sets the number; one that takes the place of a texture just removed keeps the user's.
void BaseNubrixMaterial::processLinkChange(GeListNode* node, GeData const& value, TexturedNumber const& number) {
  BaseContainer* const container = getParameters(node);
  if (!container) return;
  bool const had = hasTexture(container->GetBaseLink(number.texture)), gets = hasTexture(value.GetBaseLink());
  if (!had && gets && !mTextureRemoved) container->SetFloat(number.texture - 1, number.whole);
  mTextureRemoved = had && !gets;
}

void BaseNubrixMaterial::setTexturedNumbers(BaseMaterial& material) {
  BaseContainer& container = *material.GetDataInstance();
  for (TexturedNumber const& number : getTexturedNumbers())
    if (container.GetLink(number.texture, material.GetDocument(), NodeType::Shader))
      container.SetFloat(number.texture - 1, number.whole);
}

bool BaseNubrixMaterial::isLinkAllowedImpl(BaseMaterial* material, int id, GeListNode* candidate) {
  if (!material || !candidate || candidate == material || !candidate->IsInstanceOf(NodeType::ListNode)) return false;
  if (!isLinkAllowed(id, *static_cast<BaseList2D*>(candidate))) return false;
  if (!isNubrixMaterial(candidate)) return true;

  // Does the candidate reach this material through its own links?
  material->ClearBits(NodeBit::Marked);
  candidate->Message(NodeMessage::MarkMaterials);
  if (!material->HasBits(NodeBit::Marked)) return true;
  StatusSetText(::String("Recursion check failed for material ") + material->GetName());
  return false;
}

// Links may meet again or form circles: a run asks each material once. Main thread only.
void BaseNubrixMaterial::markSubmaterials() {
  static int run = 0, depth = 0;
  if (depth == 0) ++run;
  if (mMarkingRun == run) return;
  mMarkingRun = run;
  ++depth;
  Kestal::Nubrix::SubmaterialList list;
  getSubmaterials(list, false);
  for (auto const& entry : list) {
    entry.material->SetBits(NodeBit::Marked);
    if (isNubrixMaterial(entry.material)) entry.material->Message(NodeMessage::MarkMaterials);
  }
  --depth;
}

void BaseNubrixMaterial::translateSubmaterial(BaseMaterial* material, MarkMaterials const& marks) {
  BaseContainer* const container = marks.old ? getParameters(material) : nullptr;
  if (!container) return;
  BrowseContainer entries(container);
  GeData* value;
  Int32 id;
  while (entries.GetNext(&id, &value))
    if (BaseLink* const link = value->GetBaseLink(); link && link->ForceGetLink() == marks.old)
      link->SetLink(marks.replacement);
}
