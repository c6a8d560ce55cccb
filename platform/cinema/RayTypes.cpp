/*
 * Creates and frees the plain records that renderers work on, packs a hit into one word and
 * derives the camera projection of a texture. The records are built in place in zeroed form inside
 * host memory and given back without running a destructor, so their members must not need one.
 */
#include "cinema/RayTypes.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/render/SceneColour.h"

// A PlaneRecord is eight Floats, so this also fails to compile if Float stops being 8 bytes wide.
static_assert(sizeof(Ray) % 16 == 0 && sizeof(PlaneRecord) == 64);

// Adding 1 keeps polygon 0 of object 0 apart from the empty word. Object 2, polygon 5, second half
// gives 0x580000003. The number plus 1 must fit into 31 bits, or it would run into the flag for
// the second half.
RayHitID::RayHitID(Int32 objectNumber, Int32 polygon, Bool second)
    : bits(objectNumber < 0 ? 0 : UInt64(UInt32(polygon)) << 32 | UInt64(second) << 31 | UInt64(objectNumber + 1)) {}
Int32 RayHitID::GetObjectNumber() const { return Int32(bits & 0x7FFFFFFF) - 1; }
Int32 RayHitID::GetPolygon() const { return Int32(bits >> 32); }
Bool RayHitID::IsSecond() const { return (bits & 0x80000000) != 0; }

// Record, slot pointers and slots are one block.
RayObject* AllocRayObject(Int32 textureSlots) {
  const Int64 slots = std::max(0, textureSlots);
  auto* block =
      static_cast<UChar*>(HostAlloc(Int64(sizeof(RayObject)) + slots * Int64(sizeof(TexData*) + sizeof(TexData))));
  if (!block) return nullptr;
  auto* object = new (block) RayObject{};
  if (slots == 0) return object;

  // The slots follow the record and their pointers come last. A slot is no allocation of its own,
  // so it must not go to TexData::Free.
  auto* textures = reinterpret_cast<TexData*>(block + sizeof(RayObject));
  object->textures = reinterpret_cast<TexData**>(textures + slots);
  object->textureCount = Int32(slots);
  for (Int64 i = 0; i < slots; i++) {
    object->textures[i] = new (textures + i) TexData{};
    textures[i].lenx = textures[i].leny = 1;
  }
  return object;
}

void FreeRayObject(RayObject*& object) {
  HostFree(object);
  object = nullptr;
}

RayLight* AllocRayLight(BaseDocument* document, BaseObject* object) {
  if (!object || !object->IsInstanceOf(Olight)) return nullptr;
  void* block = HostAlloc(sizeof(RayLight));
  if (!block) return nullptr;
  auto* light = new (block) RayLight{};
  BaseContainer const& data = *object->GetDataInstance();

  light->link = object;
  light->transformation = object->GetMg();
  light->inverse = ~light->transformation;
  light->type = data.GetInt32(90002);
  light->shadowType = data.GetInt32(90003);
  light->noDiffuse = !data.GetBool(90007, true);
  light->noSpecular = !data.GetBool(90008, true);
  // Brightness is applied after the conversion, so that it scales the converted colour evenly.
  light->colour = ToSceneColour(document, data.GetVector(90000, Vector(1, 1, 1))) * data.GetFloat(90001, 1);
  light->angle = data.GetFloat(990001);
  light->shadow = {data.GetFloat(50001, 1),   data.GetVector(50013),   data.GetInt32(50005, 250),
                   data.GetInt32(50006, 250), data.GetFloat(50007, 3), data.GetFloat(50002, 500)};

  // The settings hold full angles: the default of 0.5235987756, 30 degrees, becomes a half angle
  // of 15.
  light->innerAngle = data.GetFloat(90010) / 2;
  light->outerAngle = data.GetFloat(90011, 0.5235987756) / 2;
  light->nominalDistance = data.GetInt32(90014) != 0 ? data.GetFloat(90025, 500) : 0;
  light->oneSided = data.GetBool(100007);
  return light;
}

void FreeRayLight(RayLight*& light) {
  HostFree(light);
  light = nullptr;
}

TexData* TexData::Alloc() {
  void* block = HostAlloc(sizeof(TexData));
  if (!block) return nullptr;
  auto* data = new (block) TexData{};
  data->lenx = data->leny = 1;
  return data;
}

void TexData::Free(TexData*& data) {
  HostFree(data);
  data = nullptr;
}

void TexData::Init() {
  constexpr Int32 CameraProjection = 8;
  // Cleared first, so every early return leaves the texture without a camera.
  cameraKind = 0;
  if (projection != CameraProjection || !tag) return;
  BaseContainer const& settings = *tag->GetDataInstance();
  BaseObject* camera = settings.GetObjectLink(1017, tag->GetDocument());
  if (!camera || !camera->IsInstanceOf(Ocamera)) return;

  BaseContainer const& lens = *camera->GetDataInstance();
  const Bool parallel = lens.GetInt32(1001) != 0;
  // The limits keep the tangent below above zero and finite, since 3.14 / 2 stays just under a
  // right angle.
  const Float fieldOfView = std::clamp(lens.GetFloat(1008, 0.927295218), 1e-4, 3.14);
  cameraKind = parallel ? 2 : 1;
  worldToCamera = ~camera->GetMg();
  // For the default field of view the half angle has a tangent of 0.5, which gives a scale of
  // exactly 1.
  cameraScaleX = parallel ? lens.GetFloat(1000, 1) / 1024 : 0.5 / std::tan(fieldOfView / 2);
  cameraScaleY = cameraScaleX * settings.GetFloat(1018, 1) * settings.GetFloat(1020, 1);
  cameraShiftX = lens.GetFloat(1118);
  cameraShiftY = lens.GetFloat(1119);
}
