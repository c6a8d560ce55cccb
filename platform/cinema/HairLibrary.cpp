/*
 * Grows hair guides and answers questions about their material. HairObject::GenerateHair has
 * HairGuides plant a root for each guide, on the polygons of the linked surface or else on a flat
 * grid, and extend it along its normal. Once that has succeeded, HairMaterialData copies the
 * values of the linked hair material. Callers read both through pointers into the hair object, so
 * the next generation overwrites what they see. Lock and Unlock go around this work: they keep
 * other threads out and supply the thread whose break ends it.
 */
#include "cinema/HairLibrary.h"

#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/src/CacheBuilder.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {
constexpr Int32 materialLinkId = 1000;
constexpr Int32 countId = 990001, segmentsId = 990002, lengthId = 990003, surfaceId = 990004;
constexpr Int32 guidesPerTest = 10000;  // whether to break

// Returns a copy, so the result does not depend on the container afterwards; a missing entry gives
// a default gradient.
Gradient ReadGradient(BaseContainer const& data, Int32 id) {
  constexpr Int32 gradientType = 1000481;
  auto const* gradient = static_cast<Gradient const*>(data.FindCustomData(id, gradientType));
  return gradient ? *gradient : Gradient();
}

BaseMaterial* FindMaterial(BaseTag& tag) {
  return static_cast<BaseMaterial*>(
      tag.GetDataInstance()->GetLink(materialLinkId, tag.GetDocument(), NodeType::HairMaterial));
}
}

// What lies over the gradient, ready to sample: the lowest first.
struct HairMaterialData::Textures {
  Textures(BaseMaterial& material, InitRenderStruct const& render) {
    // The order of the rows is the order of covering: the second shader is laid over the result of
    // the first. A shader that is not ready adds no layer.
    constexpr struct { Int32 shader, mode, strength; } rows[] = {{3001, 3105, 3104}, {3007, 3148, 3107}};
    BaseContainer const& data = *material.GetDataInstance();
    Int32 ignored = InitRenderResult::Ok;  // renderers look at the shaders of materials, and say what is missing
    for (auto const& [shader, mode, strength] : rows)
      if (BaseShader* const ready = inputs.Prepare(&material, shader, render, ignored))
        layers.push_back({ready, data.GetInt32(mode), data.GetFloat(strength)});
  }

  Vector Cover(Vector colour, ChannelData point) const {
    enum Mode : Int32 { Multiply = 2, Add = 18, Subtract = 19 };
    for (auto const& [shader, mode, strength] : layers) {
      Vector const sample = shader->Sample(&point);
      Vector const covered = mode == Multiply   ? colour * sample
                             : mode == Add      ? colour + sample
                             : mode == Subtract ? colour - sample
                                                : sample;
      // Strength blends between the old and the covered colour. With Multiply, a colour of 0.8, a
      // sample of 0.5 and a strength of 0.25, covered is 0.4 and the result 0.7. A mode not listed
      // above takes the sample itself.
      colour += (covered - colour) * strength;
    }
    return colour;
  }

  struct Layer {
    BaseShader* shader;
    Int32 mode;
    Float strength;
  };
  ShaderInputs inputs;
  std::vector<Layer> layers;
};

// Takes the first hair material tag whose link leads to a material, passing over tags with a dead
// link. If there is none, the link is cleared, the defaults of the node type are read and no
// textures are made.
void HairMaterialData::Read(BaseObject& hair) {
  BaseTag* tag = hair.GetFirstTag();
  while (tag && !(tag->GetType() == NodeType::HairMaterialTag && FindMaterial(*tag))) tag = tag->GetNext();
  mTag.SetLink(tag);
  BaseContainer const& data =
      tag ? *FindMaterial(*tag)->GetDataInstance() : *FindNodeType(NodeType::HairMaterial)->defaults;

  mColour = ReadGradient(data, 3139);
  mBrightness = data.GetFloat(3141);
  mHasBackLight = data.GetBool(1515);
  mBackColour = ReadGradient(data, 3155);
  mBackBrightness = data.GetFloat(3156);
  mIsTransparent = data.GetBool(1516);
  mTransparency = ReadGradient(data, 3140);
  mOpacityLoss = data.GetFloat(3137);
  mSpecular = data.GetVector(3186);
  mFirstStrength = data.GetFloat(3109);
  mFirstSharpness = data.GetFloat(3113);
  mSecondStrength = data.GetFloat(3119);
  mSecondSharpness = data.GetFloat(3120);
  mRootThickness = data.GetFloat(3009);
  mTipThickness = data.GetFloat(3010);
  mTextures = tag ? std::make_shared<Textures>(*FindMaterial(*tag), InitRenderStruct(hair.GetDocument())) : nullptr;
}

BaseTag* HairMaterialData::GetMaterialTag(Int32) { return static_cast<BaseTag*>(mTag.ForceGetLink()); }

void HairMaterialData::GetMaterialData(Int32, Float& v1, Float& v2, Float& v3, Float& v4, Float& v5, Float& v6,
                                       Float& v7, Bool& b8, Float& v9, Float& v10, Bool& b11, Float& v12, Float& v13,
                                       Float& v14, Bool& b15, Bool& b16, Float& v17, Float& v18, Float& v19,
                                       Float& v20) {
  v1 = v2 = v3 = v5 = v9 = v14 = v19 = v20 = 0;
  b16 = false;
  // A channel that is switched off reports 0, although the material may still store a number for
  // it.
  v4 = mIsTransparent ? mOpacityLoss : 0;
  v7 = mHasBackLight ? mBackBrightness : 0;
  b8 = mHasBackLight;
  v10 = 0.5;
  b11 = mFirstStrength > 0;
  v6 = 0.1 * mFirstStrength;  // what the surface mirrors; the rest of the light enters the hair and takes its colour
  v12 = mFirstStrength;
  v13 = 100 * mFirstSharpness;
  b15 = mSecondStrength > 0;
  v17 = mSecondStrength;
  v18 = 100 * mSecondSharpness;
}

// Linear from root to tip: with a root of 1 and a tip of 0, t = 0.25 gives 0.75.
Float HairMaterialData::GetThickness(Int32, Float t, Int32) {
  return mRootThickness + (mTipThickness - mRootThickness) * t;
}

Vector HairMaterialData::GetColor(Int32, Float t, Vector const&, Vector const&, Vector const& uv, Vector const& normal,
                                  VolumeData* vd, RayHitID const&, Int32) {
  Vector const colour = mColour.GetColour(t) * mBrightness;
  if (!mTextures) return colour;
  ChannelData point{};
  // Textures are sampled at the uv handed in, with the place along the hair as third coordinate.
  point.position = {uv.x, uv.y, t};
  point.normal = normal;
  point.vd = vd;
  return mTextures->Cover(colour, point);
}

Vector HairMaterialData::GetBackColor(Int32, Float t, Vector const&, Vector const&, Vector const&, Vector const&,
                                      Vector const&, VolumeData*, RayHitID const&, Int32) {
  return mHasBackLight ? mBackColour.GetColour(t) * mBackBrightness : Vector();
}

Bool HairMaterialData::GetSpecularColor(Int32, Float, Vector const&, Vector const&, Vector const&, VolumeData*,
                                        RayHitID const&, Vector& first, Vector& second) {
  first = second = mSpecular;  // how strong they are says GetMaterialData
  return true;
}

Float HairMaterialData::GetTransparency(Int32, Float t, Vector const&, Vector const&, VolumeData*, Int32) {
  if (!mIsTransparent) return 0;
  Vector const colour = mTransparency.GetColour(t);
  // The mean of the channels: 0.2, 0.4 and 0.9 give 0.5.
  return (colour.x + colour.y + colour.z) / 3;
}

HairGuides::Root const* HairGuides::FindRoot(Int32 guide) const {
  // Tested against mCount, not the size of mRoots: Grow sets mCount to 0 first, so roots left by a
  // failed planting cannot be reached.
  return guide >= 0 && guide < mCount ? mRoots.Read() + guide : nullptr;
}

Vector HairGuides::GetRootUV(Int32 guide) const {
  Root const* root = FindRoot(guide);
  return root ? root->uv : Vector();
}

Bool HairGuides::GetRootData(Int32 guide, Vector& first, Vector& second, Int32& index, Bool, Bool, Bool) const {
  Root const* root = FindRoot(guide);
  if (!root) return false;
  first = root->position;
  // The stored normal carries the scale of the surface, so it is brought to length 1 here.
  second = root->normal.GetNormalized();
  index = root->polygon;
  return true;
}

// The square grid lies in the xz plane around the object; its last row may stay open.
Bool HairGuides::PlantGrid(Matrix const& place, Int32 count) {
  constexpr Float width = 100;
  if (!mRoots.Resize(count)) return false;
  Root* root = mRoots.Edit();
  Int32 const side = Int32(std::ceil(std::sqrt(Float(count))));
  for (Int32 i = 0; i < count; ++i) {
    // Roots stand in the middle of their cells. Five roots give a side of 3, and root 4 gets uv
    // (0.5, 0.5), the centre of the object. A count of 0 never reaches the divisions by side.
    Vector const uv((i % side + 0.5) / side, (i / side + 0.5) / side, 0);
    *root++ = {place * Vector((uv.x - 0.5) * width, 0, (uv.y - 0.5) * width), place.yAxis, uv, -1};
  }
  return true;
}

// Every polygon gets as many roots as the others, whatever its size: so they stay in place while the surface deforms.
Bool HairGuides::PlantOn(BaseObject& surface, Int32 count) {
  std::vector<BaseObject*> const meshes = CollectMeshes(surface);
  Int64 polygons = 0;
  for (BaseObject const* mesh : meshes)
    if (mesh->GetType() == Opolygon) polygons += static_cast<PolygonObject const*>(mesh)->GetPolygonCount();
  // Without polygons this succeeds with no roots, which Grow takes as a surface with nothing to
  // grow on; false is kept for a failed allocation.
  if (!mRoots.Resize(polygons ? count : 0)) return false;

  Root* root = mRoots.Edit();
  Int64 planted = 0, polygonsBefore = 0;
  for (BaseObject const* object : meshes) {
    if (object->GetType() != Opolygon) continue;
    auto const& mesh = static_cast<PolygonObject const&>(*object);
    Matrix const place = mesh.GetMg();
    auto const* uvwTag = static_cast<UVWTag*>(mesh.GetTag(NodeType::UvwTag));
    CornerVectors const* uvws = uvwTag ? uvwTag->GetDataAddressR() : nullptr;
    Int32 const uvwCount = uvws ? uvwTag->GetDataCount() : 0;
    for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
      PolygonCorners const& polygon = mesh.GetPolygons()[i];
      Vector const* const points = mesh.GetPoints();
      Vector const &a = points[polygon.a], &b = points[polygon.b], &c = points[polygon.c], &d = points[polygon.d];
      // Crossing the diagonals also works for a triangle, where c equals d. Normalising comes
      // before the transform, so the scale of the object stays in the length: at scale 2 the hairs
      // become twice as long.
      Vector const normal = place.TransformVector(Cross(c - a, d - b).GetNormalized());
      Bool const isTriangle = polygon.c == polygon.d;
      // The first root stands in the middle, the others spread around it.
      Float x = isTriangle ? 1. / 3 : 0.5, y = x;
      // Shares the roots out in whole numbers without drift: 10 roots on 4 polygons fall as 3, 2,
      // 3, 2. At the last polygon the bound is polygons * count, so exactly count roots are
      // written, as many as mRoots was sized for.
      for (; planted * polygons < (polygonsBefore + i + 1) * count; ++planted) {
        auto const interpolate = [&](CornerVectors const& v) {
          if (!isTriangle) return (v.a * (1 - x) + v.b * x) * (1 - y) + (v.d * (1 - x) + v.c * x) * y;
          // Points in the far half of the unit square are mirrored back into the triangle: (0.8,
          // 0.6) becomes (0.2, 0.4), which leaves a weight of 0.4 for a.
          Bool const isBeyond = x + y > 1;
          Float const toB = isBeyond ? 1 - x : x, toC = isBeyond ? 1 - y : y;
          return v.a * (1 - toB - toC) + v.b * toB + v.c * toC;
        };
        *root++ = {place * interpolate({a, b, c, d}), normal, i < uvwCount ? interpolate(uvws[i]) : Vector(), i};
        // Fixed steps instead of random numbers, so the same count gives the same places again. In
        // a quad the second root lies near (0.255, 0.070).
        x = std::fmod(x + 0.7548776662, 1);
        y = std::fmod(y + 0.5698402910, 1);
      }
    }
    polygonsBefore += mesh.GetPolygonCount();
  }
  return true;
}

Bool HairGuides::Grow(HairObject& hair, Int32 count, Int32 segments, BaseThread const* thread) {
  // A damaged document may ask for any number.
  constexpr Int64 mostPoints = 100'000'000;
  mCount = 0;
  mSegments = segments;
  // Counted in 64 bits, as the product may not fit an Int32. What passes does fit, so Resize below
  // can use plain Int32: 1,000,000 guides of 99 segments are just allowed.
  if (Int64(count) * (Int64(segments) + 1) > mostPoints) return false;

  BaseContainer const& data = *hair.GetDataInstance();
  BaseObject* surface = hair.GetSurface();
  if (!(surface ? PlantOn(*surface, count) : PlantGrid(hair.GetMg(), count))) return false;
  if (mRoots.GetCount() == 0) count = 0;  // nothing to grow on

  if (!mPoints.Resize(count * (segments + 1))) return false;
  // Must be set before the loop, because FindRoot answers null for guides from mCount on and its
  // result is dereferenced there.
  mCount = count;
  Vector* point = mPoints.Edit();
  // A length of 100 in 4 segments gives points at 0, 25, 50, 75 and 100. With 0 segments the root
  // is the only point, and max avoids the division by zero.
  Float const step = data.GetFloat(lengthId) / std::max(segments, 1);
  for (Int32 guide = 0; guide < count; ++guide) {
    if (guide % guidesPerTest == 0 && thread && thread->TestBreak()) return false;
    Root const& root = *FindRoot(guide);
    for (Int32 i = 0; i <= segments; ++i) *point++ = root.position + root.normal * (step * i);
  }
  return true;
}

Bool HairObject::Lock(BaseDocument*, BaseThread* thread, Bool, Int32) {
  // The mutex is not recursive: a thread that holds it must call Unlock before it locks again.
  // mThread is written only while it is held.
  mLock.lock();
  mThread = thread;
  return true;
}

void HairObject::Unlock() {
  // Cleared before the release, or it could wipe out the thread that the next owner has just set.
  mThread = nullptr;
  mLock.unlock();
}

BaseObject* HairObject::GetSurface() { return GetDataInstance()->GetObjectLink(surfaceId, GetDocument()); }

HairGuides* HairObject::GenerateHair(Int32, Int32 count, Int32 segments, HairMaterialData** material, void*) {
  BaseContainer const& data = *GetDataInstance();
  // A negative argument asks for the object's own value; a negative stored value counts as 0.
  if (count < 0) count = std::max(data.GetInt32(countId), 0);
  if (segments < 0) segments = std::max(data.GetInt32(segmentsId), 0);
  if (!mGuides.Grow(*this, count, segments, mThread)) return nullptr;
  mMaterialData.Read(*this);
  if (material) *material = &mMaterialData;
  return &mGuides;
}
