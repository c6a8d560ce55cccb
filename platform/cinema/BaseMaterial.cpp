/*
 * Gives materials their pictures, channel switches and reflectance layers. Pictures come from the
 * preview functions, while render info, editor transparency and GL images are asked of the node
 * data, with 0 or false when there is none. Channel switches and layer parameters lie in the
 * node's container; a ReflectionLayer itself holds only its flags and the base id of its
 * parameters. That id follows from the layer's position, so copying and loading rebuild it instead
 * of storing it.
 */
#include "cinema/BaseMaterial.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/MaterialData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/StandardMaterial.h"
#include "cinema/src/render/Previews.h"

namespace {
constexpr Int32 firstLayerId = 65536, idsPerLayer = 256;

// Parameter that switches a channel of the standard material.
Int32 ChannelSwitch(Int32 channel) {
  constexpr Int32 normal = 12, diffusion = 13;
  // Channels 1 to 12 map to 2002 to 2013, for example 3 to 2004. That leaves 2001 free, which
  // channel 13 takes. Other numbers give 0, which callers read as "no switch".
  if (channel == 0) return 2000;
  if (channel > 0 && channel < normal) return 2001 + channel;
  return channel == normal ? 2013 : channel == diffusion ? 2001 : 0;
}
}

BaseMaterial* BaseMaterial::Alloc(Int32 type) { return NodeCore::AllocAs<BaseMaterial>(type, NodeType::Material); }

BaseBitmap* BaseMaterial::GetPreview(Int32) { return LookAtThumbnail(this); }
BaseBitmap* BaseMaterial::GetViewTexture() { return LookAtViewTexture(this); }
// Without `preview` there is nothing to request, and that counts as success.
Bool BaseMaterial::Update(Bool preview, Bool) { return !preview || RequestThumbnail(this); }

Int32 BaseMaterial::GetRenderInfo() {
  MaterialData* data = GetNodeData<MaterialData>();
  return data ? data->GetRenderInfo(this) : 0;
}
Bool BaseMaterial::HasEditorTransparency() {
  MaterialData* data = GetNodeData<MaterialData>();
  return data && data->HasEditorTransparency(this);
}
Bool BaseMaterial::InitGLImage(BaseDocument* document, BaseThread* thread, BaseBitmap* bitmap, Int32 colourSpace,
                               Bool linear) {
  MaterialData* data = GetNodeData<MaterialData>();
  return data && data->InitGLImage(this, document, thread, bitmap, colourSpace, linear);
}

Bool BaseMaterial::GetChannelState(Int32 channel) const {
  Int32 const id = GetType() == NodeType::StandardMaterial ? ChannelSwitch(channel) : 0;
  // The cast only reaches the container for reading; an id of 0 answers false without touching it.
  return id && const_cast<BaseMaterial*>(this)->GetDataInstance()->GetBool(id);
}
void BaseMaterial::SetChannelState(Int32 channel, Bool on) {
  Int32 const id = GetType() == NodeType::StandardMaterial ? ChannelSwitch(channel) : 0;
  if (id) GetDataInstance()->SetBool(id, on);
}

// Reflectance layers
Int32 ReflectionLayer::GetDataID() const { return mDataId; }
Int32 ReflectionLayer::GetFlags() const { return mFlags; }
void ReflectionLayer::SetFlags(Int32 flags) {
  if (flags == mFlags) return;
  mFlags = flags;
  for (Int32 step = 0; step < 2; ++step) mMaterial->SetDirty(Dirty::Data);  // one step alone counts as no edit
}
Int32 BaseMaterial::GetReflectionLayerCount() const { return Int32(mLayers.size()); }
ReflectionLayer* BaseMaterial::GetReflectionLayer(Int32 index) const {
  return index >= 0 && index < GetReflectionLayerCount() ? mLayers[index].get() : nullptr;
}
ReflectionLayer& BaseMaterial::AppendLayer() {
  // Held by pointer, so layers already handed out keep their address when the vector grows.
  auto layer = std::make_unique<ReflectionLayer>();
  layer->mMaterial = this;
  // Must be computed before the layer is added, as it uses the count so far: the first layer gets
  // 65536, the second 65792, the third 66048.
  layer->mDataId = firstLayerId + idsPerLayer * GetReflectionLayerCount();
  return *mLayers.emplace_back(std::move(layer));
}
ReflectionLayer* BaseMaterial::AddReflectionLayer() {
  if (GetType() != NodeType::StandardMaterial) return nullptr;
  ReflectionLayer& layer = AppendLayer();
  // Only a newly added layer needs defaults. Copying and loading call AppendLayer alone, since the
  // parameters belong to the container.
  WriteReflectionLayerDefaults(*GetDataInstance(), layer.mDataId);
  SetDirty(Dirty::Data | Dirty::Description);
  return &layer;
}

// The texture tags that use the material, found anew at every question.
static void CollectUses(BaseMaterial const* material, BaseObject* first, MaterialAssignData& uses) {
  for (BaseObject* object = first; object; object = object->GetNext()) {
    for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->GetType() == NodeType::TextureTag && static_cast<TextureTag*>(tag)->GetMaterial() == material)
        uses.Append(tag);
    // Siblings are walked in the loop and only children by recursion, so the depth of calls is
    // that of the hierarchy, not the number of objects.
    CollectUses(material, object->GetDown(), uses);
  }
}
Bool BaseMaterial::GetClassParameter(DescID const& id, GeData& value) const {
  constexpr Int32 assignmentsId = 200000029, assignmentsType = 200000027;
  if (id[0].id != assignmentsId) return false;
  MaterialAssignData uses;
  // A material outside a document gets an empty list, and the parameter still counts as handled.
  if (BaseDocument* document = GetDocument()) CollectUses(this, document->GetFirstObject(), uses);
  value = GeData(assignmentsType, uses);
  return true;
}

void BaseMaterial::CopyClassState(BaseList2D& node, COPYFLAGS, AliasTrans*) const {
  auto& dest = static_cast<BaseMaterial&>(node);
  // The layers of `dest` are freed here, so pointers to them end. The new ones start again at the
  // first id and match the source one by one.
  dest.mLayers.clear();
  for (auto const& layer : mLayers) dest.AppendLayer().mFlags = layer->mFlags;
}
Bool BaseMaterial::WriteClassState(HyperFile& file) const {
  // The count comes first, then one value per layer. Ids are left out because reading in the same
  // order gives the same ones.
  if (!file.WriteInt32(GetReflectionLayerCount())) return false;
  for (auto const& layer : mLayers)
    if (!file.WriteInt32(layer->mFlags)) return false;
  return true;
}
Bool BaseMaterial::ReadClassState(HyperFile& file, Int32) {
  Int32 count = 0;
  // A bad count is refused before the clear, so the present layers survive it. A failure further
  // down leaves those read so far.
  if (!file.ReadInt32(&count) || count < 0) return false;
  mLayers.clear();
  for (Int32 i = 0; i < count; ++i)
    if (!file.ReadInt32(&AppendLayer().mFlags)) return false;
  return true;
}
