// Texture data of ray objects that the plug-in builds.
#include <algorithm>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tags/CameraParameters.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

constexpr int WANTS_VOLUME_PROJECTION = 0x20000000;  // render information of a material

// The search begins with the tag passed in and goes on to the end of the list. A texture tag as
// the start thus leaves out what stands before it, and a null start gives null.
UVWTag* findUvwTag(BaseTag* first) {
  for (BaseTag* tag = first; tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::UvwTag)) return static_cast<UVWTag*>(tag);
  return nullptr;
}
// The first selection tag of that name wins. Null means there is none.
SelectionTag* findSelectionTag(BaseObject& object, ::String const& name) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::SelectionTag) && tag->GetName() == name) return static_cast<SelectionTag*>(tag);
  return nullptr;
}

// One row of a 4x4 matrix, with just the arithmetic that addCameraMappingMatrix needs to combine
// rows. Entries not given are zero.
struct Row {
  float v[4] = {};
  Row operator*(float f) const { return {{v[0] * f, v[1] * f, v[2] * f, v[3] * f}}; }
  Row operator+(Row const& o) const { return {{v[0] + o.v[0], v[1] + o.v[1], v[2] + o.v[2], v[3] + o.v[3]}}; }
};

}

// Without a tag the matrix and the offsets stay as they are, and only Init runs.
void initTexDataTransformation(BaseObject* object, Matrix const& matrix, TextureTag* tag, TexData& texture) {
  if (tag) {
    BaseContainer const& data = *tag->GetDataInstance();
    // The tag's own matrix applies first, then the object's. m refers to texture.matrix itself, so
    // the change for skies below reaches the texture as well.
    Matrix& m = texture.matrix = matrix * tag->GetMl();
    // Skies and backgrounds are asked for directions: where they stand does not matter.
    if (object && (object->IsInstanceOf(Osky) || object->IsInstanceOf(NodeType::Background)))
      m = {{}, m.xAxis.GetNormalized(), m.yAxis.GetNormalized(), m.zAxis.GetNormalized()};
    // The inverse has to follow the change for skies, or it would still contain position and
    // scale.
    texture.inverse = ~m;
    texture.ox = data.GetFloat(TextureParameter::OffsetU);
    texture.oy = data.GetFloat(TextureParameter::OffsetV);
    texture.lenx = data.GetFloat(TextureParameter::LengthU);
    texture.leny = data.GetFloat(TextureParameter::LengthV);
    texture.repeatU = data.GetFloat(TextureParameter::RepeatU);
    texture.repeatV = data.GetFloat(TextureParameter::RepeatV);
  }
  texture.Init();
}

void ManualRayObject::fillTexData(BaseObject* object, Stack<TextureTag*>& textureTags, Stack<UVWTag*>& uvwTags,
                                  Stack<SelectionTag*>& selectionTags, VolumeData&, BaseMaterial* fallback,
                                  Matrix const& matrix) {
  // Channel numbers count from the bottom of uvwTags, so the stack has to come in empty for this
  // entry to be channel 1. It may be null, which holds the place until the end of the method.
  uvwTags.push_back(findUvwTag(object->GetFirstTag()));
  // Grows in step with selectionTags, so that an index into one is valid for the other.
  Stack<::String> restrictions;
  bool usesUvws = false;

  int const count = textureTags.size();
  for (int k = 0; k < count; ++k) {
    // With three tags, k = 0 fills slot 2 and k = 2 fills slot 0.
    TexData* slot = VolumeData::GetTexData(mRayObject, count - 1 - k);  // the last tag lies on top
    if (!slot) continue;
    TextureTag* tag = textureTags[k];
    BaseContainer const& data = *tag->GetDataInstance();
    // addCameraMappingMatrix reads tag and projection from the slot, so both must be set before it
    // is called.
    slot->tag = tag;
    slot->material = tag->GetMaterial();
    if (!slot->material) slot->material = fallback;
    slot->pointer = nullptr;

    slot->projection = UChar(data.GetInt32(TextureParameter::Projection));
    // The order of these cases matters: a material that wants volume projection overrides whatever
    // the tag says, even on a background or a sphere.
    if (slot->material && (slot->material->GetRenderInfo() & WANTS_VOLUME_PROJECTION)) {
      slot->projection = TextureProjection::Volume;
    } else if (object->IsInstanceOf(NodeType::Background) &&
               (slot->projection == TextureProjection::Spherical || slot->projection == TextureProjection::Uvw)) {
      slot->projection = TextureProjection::Frontal;  // new tags, too: a background lies flat behind the scene
    } else if (slot->projection == TextureProjection::Uvw && object->IsInstanceOf(Osphere)) {
      slot->projection = TextureProjection::Spherical;
    } else if (slot->projection == TextureProjection::Uvw) {
      usesUvws = true;
      slot->uvwChannel = 1;
      // Coordinates that stand behind the texture tag belong to it.
      if (UVWTag* own = mRayObject->textureLink == object ? findUvwTag(tag) : nullptr) {
        // Only the latest entry is compared, so neighbouring texture tags with the same
        // coordinates share a channel. If the object's tag is U and the own one is V, V becomes
        // channel 2; if the own one is U too, the channel stays 1.
        if (uvwTags.back() != own) uvwTags.push_back(own);
        slot->uvwChannel = uvwTags.size();
      }
    }
    if (slot->projection == TextureProjection::CameraMapping) addCameraMappingMatrix(slot);

    if (::String const name = data.GetString(TextureParameter::Restriction); !name.IsEmpty()) {
      // Restrictions are numbered from 1 in order of first appearance: the names A, B, A give 1,
      // 2, 1.
      int const known = int(std::find(restrictions.begin(), restrictions.end(), name) - restrictions.begin());
      if (known == restrictions.size()) {
        restrictions.push_back(name);
        // A null is pushed as well if the object has no such selection, which keeps the numbers of
        // later names right.
        selectionTags.push_back(findSelectionTag(*object, name));
      }
      slot->restriction = known + 1;
    }

    slot->side = UChar(data.GetInt32(TextureParameter::Side));
    slot->flag1009 = data.GetBool(TextureParameter::Flag1009);
    slot->flag1200 = data.GetBool(TextureParameter::Flag1200);
    // Two switches in one byte: the first is bit 0, the second bit 1, so both together give 3.
    slot->flags = UChar(data.GetBool(TextureParameter::Flag1) | data.GetBool(TextureParameter::Flag2) << 1);
    initTexDataTransformation(object, matrix, tag, *slot);
  }
  // The null placeholder goes only if no slot refers to channel 1 or above; a tag that was found
  // stays even if unused.
  if (!usesUvws && !uvwTags.front()) uvwTags.clear();
}

// World space to the picture of the projecting camera, as far as it can be told without the picture's size.
void ManualRayObject::addCameraMappingMatrix(TexData* texture) {
  // Whoever leaves early here adds no entry, and getCameraMappingMatrix then answers with the
  // identity.
  if (texture->projection != TextureProjection::CameraMapping || !texture->tag) return;
  BaseContainer const& data = *texture->tag->GetDataInstance();
  BaseObject* camera = data.GetObjectLink(TextureParameter::Camera, texture->tag->GetDocument());
  if (!camera || !camera->IsInstanceOf(Ocamera)) return;

  // The inverse of the camera's global matrix takes world positions into camera space.
  Matrix const m = ~camera->GetMg();
  // The host keeps axes as vectors; here they become columns. Row 0 times (px, py, pz, 1) is
  // therefore the camera-space x of a point.
  Row const rows[3] = {{{float(m.xAxis.x), float(m.yAxis.x), float(m.zAxis.x), float(m.offset.x)}},
                       {{float(m.xAxis.y), float(m.yAxis.y), float(m.zAxis.y), float(m.offset.y)}},
                       {{float(m.xAxis.z), float(m.yAxis.z), float(m.zAxis.z), float(m.offset.z)}}};
  // Gives the row that computes x*X + y*Y + z*Z + w from the camera-space coordinates X, Y, Z of a
  // world point.
  auto transform = [&](float x, float y, float z, float w) {
    return rows[0] * x + rows[1] * y + rows[2] * z + Row{{0, 0, 0, w}};
  };

  enum { Perspective = 0, Parallel = 1 };
  constexpr double DEFAULT_FIELD_OF_VIEW = 0.927295218, DEFAULT_ZOOM = 1;
  BaseContainer const& lens = *camera->GetDataInstance();
  int const projection = lens.GetInt32(HostCamera::Projection);
  float const shiftX = float(lens.GetFloat(HostCamera::FilmOffsetX));
  float const shiftY = float(lens.GetFloat(HostCamera::FilmOffsetY));
  float const aspect = float(data.GetFloat(TextureParameter::FilmWidth) * data.GetFloat(TextureParameter::FilmHeight));

  // These rows yield plain camera coordinates with w = 1, and stay so for a projection that is
  // neither of the two below.
  Row x = transform(1, 0, 0, 0), y = transform(0, 1, 0, 0), z = transform(0, 0, 1, 0), w{{0, 0, 0, 1}};
  if (projection == Perspective) {
    // The default angle has a half-angle tangent of 0.5, so f is 0.5 / 0.5 = 1.
    float const f = 0.5f / std::tan(float(lens.GetFloat(HostCamera::FieldOfView, DEFAULT_FIELD_OF_VIEW)) / 2);
    // The shift is multiplied by depth because w is the depth as well: after the division x is
    // f*X/Z - shiftX.
    x = transform(f, 0, -shiftX, 0);
    y = transform(0, f * aspect, shiftY, 0);
    w = z;
  } else if (projection == Parallel) {
    // Here w stays 1, so the shift is a plain constant. At zoom 1, a point 512 units to the side
    // lands at 0.5.
    float const s = float(lens.GetFloat(HostCamera::Zoom, DEFAULT_ZOOM)) / 1024;
    x = transform(s, 0, 0, -shiftX);
    y = transform(0, s * aspect, 0, shiftY);
    z = {};
  }
  Matrix44 result;
  // Negating the finished row turns the vertical direction round, shift included.
  Row const target[4] = {x, y * -1, z, w};
  for (int i = 0; i < 4; ++i) std::copy(target[i].v, target[i].v + 4, result.m[i]);
  // The key is the address of the slot, so the entry can be found only while the texture stays
  // where it is.
  mCameraMappings[texture] = result;
}

// The identity is static, so the reference returned for an unknown texture stays valid.
Matrix44 const& ManualRayObject::getCameraMappingMatrix(TexData const* texture) const {
  static constexpr Matrix44 IDENTITY{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  auto const* entry = mCameraMappings.find(texture);
  return entry == mCameraMappings.end() ? IDENTITY : entry->value;
}

}
