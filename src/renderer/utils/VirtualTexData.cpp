/*
 * Supplies texture data for sampling a material or shader on its own, in one of three ways.
 * Materials and texture tags are put on a temporary sky object, which wrapSky wraps in a ray
 * object whose first texture is then used. A shader below projector shaders gets a separately
 * allocated record, filled from the chain. An existing ray object is merely borrowed. freeData
 * later tells these cases apart by whether there is a ray object and whether it is owned, so each
 * constructor has to leave those members in a matching state.
 */
#include <algorithm>
#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

namespace ProjectorParameter {
constexpr int Shader = 1001, Projection = 1002, OffsetU = 1003, OffsetV = 1004, LengthU = 1005, LengthV = 1006,
              Flag1 = 1009, Flag2 = 1010, Position = 1011, Scale = 1012, Rotation = 1013;
}

// What the host's projector shader does to the shader below it.
void fillFromProjector(TexData& texture, BaseShader& projector) {
  constexpr int FIRST_PROJECTION = 47;
  BaseContainer const& data = *projector.GetDataInstance();
  texture.tag = nullptr;
  texture.material = nullptr;
  texture.pointer = nullptr;
  texture.flag1009 = texture.side = 0;
  texture.flag1200 = 1;
  texture.uvwChannel = 1;
  texture.restriction = 0;
  // The stored projection number is shifted by 47 and then cut to an unsigned char: a stored 3
  // becomes 50.
  texture.projection = UChar(data.GetInt32(ProjectorParameter::Projection) + FIRST_PROJECTION);
  // Only the position is multiplied by 0.01, so 250 becomes 2.5; scale and rotation are taken as
  // stored.
  texture.matrix = MatrixMove(data.GetVector(ProjectorParameter::Position) * 0.01) *
                   MatrixScale(data.GetVector(ProjectorParameter::Scale)) *
                   HPBToMatrix(data.GetVector(ProjectorParameter::Rotation));
  texture.inverse = ~texture.matrix;
  texture.ox = data.GetFloat(ProjectorParameter::OffsetU);
  texture.oy = data.GetFloat(ProjectorParameter::OffsetV);
  texture.lenx = data.GetFloat(ProjectorParameter::LengthU);
  texture.leny = data.GetFloat(ProjectorParameter::LengthV);
  texture.repeatU = texture.repeatV = 0;
  // The shift binds tighter than the bitwise or: Flag1 lands in bit 0 and Flag2 in bit 1, so both
  // together give 3.
  texture.flags = UChar(data.GetBool(ProjectorParameter::Flag1) | data.GetBool(ProjectorParameter::Flag2) << 1);
}

}

// Puts the sky where the object is and gives it the object's colour, so that what is evaluated on
// the sky sees the object's placement and colour.
void setMatrixAndColorToSky(BaseObject& sky, BaseDocument* document, BaseObject* object) {
  constexpr int COLOUR_MODE = 907, COLOUR = 908, ALWAYS = 1;
  sky.SetMg(object->GetMg());
  BaseContainer& data = *sky.GetDataInstance();
  data.SetInt32(COLOUR_MODE, ALWAYS);
  data.SetVector(COLOUR, ContainerConverter::getObjectColor(*object, document, CinemaColorProfile::AsStored));
}

VirtualTexData::VirtualTexData(VolumeData& volumeData, BaseDocument* document, TextureTag* tag, bool placeOnTagObject) {
  BaseMaterial* material = tag ? tag->GetMaterial(true) : nullptr;
  if (!material) return;
  BaseObject* sky = BaseObject::Alloc(Osky);
  auto* clone = sky ? static_cast<TextureTag*>(tag->GetClone(COPYFLAGS::NoChildren)) : nullptr;
  // Catches a failed sky as well as a failed clone, since a clone is only tried once the sky
  // exists.
  if (!clone) {
    BaseObject::Free(sky);
    return;
  }
  // The object is asked of the original tag: the clone is not attached to anything yet.
  if (BaseObject* object = placeOnTagObject ? tag->GetObject() : nullptr)
    setMatrixAndColorToSky(*sky, document, object);
  clone->SetMaterial(material);
  // From here on the sky owns the clone, so freeing the sky frees both.
  sky->InsertTag(clone);
  wrapSky(volumeData, document, sky);
}

VirtualTexData::VirtualTexData(VolumeData& volumeData, BaseDocument* document, BaseMaterial* material)
    : VirtualTexData(volumeData, document, material, {}, {}, nullptr) {}

VirtualTexData::VirtualTexData(VolumeData& volumeData, BaseDocument* document, BaseMaterial* material,
                               ConstContainerWrapper parameters, IdSet const& ids, BaseObject* placeOn) {
  BaseObject* sky = material ? BaseObject::Alloc(Osky) : nullptr;
  auto* tag = sky ? static_cast<TextureTag*>(sky->MakeTag(NodeType::TextureTag)) : nullptr;
  if (!tag) {
    BaseObject::Free(sky);
    return;
  }
  tag->SetMaterial(material);
  // Without parameters the new tag keeps its own defaults. The caller's ids say where each value
  // lies in its container.
  if (parameters) {
    BaseContainer& data = *tag->GetDataInstance();
    data.SetInt32(TextureParameter::Projection, parameters->GetInt32(ids.projection));
    data.SetFloat(TextureParameter::OffsetU, parameters->GetFloat(ids.offsetU));
    data.SetFloat(TextureParameter::OffsetV, parameters->GetFloat(ids.offsetV));
    // A container that lacks a length yields 1, because a length of 0 would leave the texture no
    // extent.
    data.SetFloat(TextureParameter::LengthU, parameters->GetFloat(ids.lengthU, 1));
    data.SetFloat(TextureParameter::LengthV, parameters->GetFloat(ids.lengthV, 1));
  }
  if (placeOn) setMatrixAndColorToSky(*sky, document, placeOn);
  wrapSky(volumeData, document, sky);
}

// `shader` becomes the first one below the chain of projectors, null when the chain ends in nothing or in itself.
VirtualTexData::VirtualTexData(VolumeData&, BaseDocument* document, BaseShader*& shader) {
  // Nothing is allocated for a null shader, and after a failed allocation `shader` stays as it was
  // passed in.
  if (!shader || !(mTexData = TexData::Alloc())) return;
  Stack<BaseShader*> seen;
  while (shader && shader->IsInstanceOf(NodeType::ProjectorShader)) {
    BaseShader& projector = *shader;
    seen.push_back(&projector);
    shader = static_cast<BaseShader*>(
        projector.GetDataInstance()->GetLink(ProjectorParameter::Shader, document, NodeType::Shader));
    // A link back to a projector already visited ends the walk: with A linking to B and B to A,
    // the step from B finds A in `seen` and yields null.
    if (std::find(seen.begin(), seen.end(), shader) != seen.end()) shader = nullptr;
    // Only the lowest projector, the one directly above an ordinary shader, fills the record; with
    // A above B above a noise, B's values count and A's are ignored.
    if (shader && !shader->IsInstanceOf(NodeType::ProjectorShader)) fillFromProjector(*mTexData, projector);
  }
  mTexData->Init();
}

// Borrows both the ray object and its texture, so the ray object has to outlive this instance.
VirtualTexData::VirtualTexData(VolumeData&, RayObject const& rayObject, int index)
    : mTexData(VolumeData::GetTexData(&rayObject, index)), mRayObject(&rayObject) {}

void VirtualTexData::wrapSky(VolumeData& volumeData, BaseDocument* document, BaseObject* sky) {
  mRayObject = ManualRayObject(volumeData, document, sky, nullptr);
  mTexData = VolumeData::GetTexData(mRayObject.getRayObject(), 0);
  mDirectional = mTexData != nullptr;
  // If wrapping failed, nothing else holds the sky and it is freed at once; otherwise it has to
  // live as long as the ray object, and freeData finds it through the link.
  if (!mRayObject) BaseObject::Free(sky);
}

// The assignment starts with freeData, which reads the members, so these must already have their
// defaults here.
VirtualTexData::VirtualTexData(VirtualTexData&& other) noexcept { *this = std::move(other); }

VirtualTexData& VirtualTexData::operator=(VirtualTexData&& other) noexcept {
  // Without this test a self-move would free the very data it is about to move.
  if (this == &other) return *this;
  freeData();
  mRayObject = std::move(other.mRayObject);
  mTexData = std::exchange(other.mTexData, nullptr);
  return *this;
}

// With no ray object the texture record was allocated by itself and is freed directly. Otherwise
// it belongs to the ray object, and only the pointer is dropped.
void VirtualTexData::freeData() {
  if (!mRayObject) {
    TexData::Free(mTexData);
    return;
  }
  // The link has to be read before the ray object is reset, and the sky is freed last because the
  // ray object refers to it until then. A borrowed ray object keeps its linked object.
  BaseObject* sky = mRayObject.isOwned() ? mRayObject.getRayObject()->link : nullptr;
  mRayObject = {};
  mTexData = nullptr;
  BaseObject::Free(sky);
}

}
