// The simple shader types: each reads its parameters when a render is prepared and is only read afterwards.
#include <algorithm>

#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/VolumeData.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"
#include "cinema/src/render/TriangleWeights.h"

namespace {
using namespace Table;

// Keeps the inputs; a type says how it prepares itself.
class InputShaderData : public ShaderData {
 public:
  // Frees what an earlier preparation left before preparing anew, so inputs of two renders never
  // mix. It is final: a type can fill in Prepare but cannot skip the freeing. Prepare reports
  // trouble through result, which otherwise stays Ok.
  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) final {
    mInputs.Free();
    Int32 result = InitRenderResult::Ok;
    Prepare(*shader, *shader->GetDataInstance(), render, result);
    return result;
  }
  // Types hold plain pointers obtained from mInputs, and this does not clear them. Sampling
  // therefore belongs between a successful InitRender and this call.
  void FreeRender(BaseShader*) override { mInputs.Free(); }

 protected:
  // Runs with mInputs just freed. One object can be prepared several times, so a type assigns its
  // fields here instead of relying on their initial values, and adds linked shaders through
  // mInputs.
  virtual void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const& render,
                       Int32& result) = 0;
  ShaderInputs mInputs;
};

// A point can be sampled without volume data. The normal carried by the channel data then stands
// in for the one at the hit.
Vector HitNormal(ChannelData const& point) { return point.vd ? point.vd->normal : point.normal; }

class ColourData : public InputShaderData {
  void Prepare(BaseShader&, BaseContainer const& data, InitRenderStruct const& render, Int32&) override {
    // Brightness scales the colour after its conversion, so 0.5 halves the linear value and not
    // the stored one.
    mColour = ToLinear(data.GetVector(1000, {1, 1, 1}), render) * data.GetFloat(1001, 1);
  }
  Vector Output(BaseShader*, ChannelData*) override { return mColour; }
  Vector mColour;
};

class CheckerboardData : public InputShaderData {
  void Prepare(BaseShader&, BaseContainer const& data, InitRenderStruct const& render, Int32&) override {
    mEven = ToLinear(data.GetVector(1000, {1, 1, 1}), render);
    mOdd = ToLinear(data.GetVector(1001), render);
    // A frequency of 0, which is also the table's default, counts as 1. Doubled below, it gives
    // two squares per unit of the coordinate.
    auto const frequency = [&](Int32 id) { return data.GetFloat(id) == 0 ? 1 : data.GetFloat(id); };
    mU = 2 * frequency(1002), mV = 2 * frequency(1003);
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    // Each square has a whole number per axis, and the parity of their sum picks the colour. With
    // mU and mV at 2, the point (0.6, 0.2) gives floor(1.2) + floor(0.4) = 1, so mOdd.
    Float const field = std::floor(point->position.x * mU) + std::floor(point->position.y * mV);
    // fmod keeps the sign of its argument, so without abs a field of -1 would give -1, pass the
    // test and come out as mEven.
    return std::fmod(std::abs(field), 2) < 0.5 ? mEven : mOdd;
  }
  Vector mEven, mOdd;
  Float mU = 2, mV = 2;
};

// Colours a point by how far its normal turns towards a direction. Camera space is resolved once
// in Prepare, object space must wait for Output because the object is known only at the hit, and
// world space uses the direction as entered.
class FalloffData : public InputShaderData {
  enum Space : Int32 { ObjectSpace = 2000, WorldSpace = 2001, CameraSpace = 2002 };

  void Prepare(BaseShader&, BaseContainer const& data, InitRenderStruct const& render, Int32&) override {
    mDirection = data.GetVector(1001, {0, 1, 0}).GetNormalized();
    mSpace = data.GetInt32(1002, CameraSpace);
    mGradient.Prepare(data.GetData(1004), render);
    BaseDraw* view = render.document ? render.document->GetRenderBaseDraw() : nullptr;
    // Without a document or a render view the direction stays as entered, so camera space then
    // acts like world space.
    if (mSpace != CameraSpace || !view) return;
    BaseObject* camera = view->GetSceneCamera(render.document);
    // The view's scene camera comes first and its editor camera is the fallback. Normalizing again
    // removes any scale in the camera's matrix, which would otherwise push the dot product in
    // Output beyond -1 to 1.
    mDirection = (camera ? camera : view->GetEditorCamera())->GetMg().TransformVector(mDirection).GetNormalized();
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    RayObject const* hit = point->vd ? point->vd->hitObject : nullptr;
    // In object space a point without a hit object falls back to the untransformed direction.
    Vector const direction =
        mSpace == ObjectSpace && hit ? hit->transformation.TransformVector(mDirection).GetNormalized() : mDirection;
    // Brings the dot product from -1 to 1 into the gradient's 0 to 1: a normal along the direction
    // reads the gradient at 1, one at right angles at 0.5, an opposite one at 0.
    return mGradient.At((1 + Dot(HitNormal(*point), direction)) / 2);
  }
  Vector mDirection;
  Int32 mSpace = CameraSpace;
  LinearGradient mGradient;
};

class FresnelData : public InputShaderData {
  void Prepare(BaseShader&, BaseContainer const& data, InitRenderStruct const&, Int32&) override {
    // In physical mode the index is held at 1 or more, which keeps the root in Reflectance from
    // going negative. That also leaves 0 free to mean that the mode is off.
    mIndex = data.GetBool(1010) ? std::max(1.0, data.GetFloat(1011, 1.333)) : 0;
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    if (!point->vd || !point->vd->ray) return {};
    // abs treats both sides of a surface alike. min catches a product that rounding has lifted
    // just above 1, which would make 1 - cosine negative.
    Float const cosine = std::min(1.0, std::abs(Dot(HitNormal(*point), point->vd->ray->direction.GetNormalized())));
    // The simple mode rises in a straight line from 0 where the ray meets the surface head on to 1
    // where it grazes it.
    Float const value = mIndex > 0 ? Reflectance(cosine) : 1 - cosine;
    return {value, value, value};
  }
  // Fresnel's equations for light entering from air: Snell's law gives the cosine inside, then the
  // reflected parts of the two polarizations are averaged. Head on with index 1.333, both ratios
  // have the size 0.333 / 2.333 = 0.143, and the result is about 0.02.
  Float Reflectance(Float cosine) const {
    Float const inside = std::sqrt(1 - (1 - cosine * cosine) / (mIndex * mIndex));
    Float const across = (cosine - mIndex * inside) / (cosine + mIndex * inside);
    Float const along = (mIndex * cosine - inside) / (mIndex * cosine + inside);
    return (across * across + along * along) / 2;
  }
  Float mIndex = 0;  // 0: not physical
};

class NormalDirectionData : public InputShaderData {
  void Prepare(BaseShader&, BaseContainer const& data, InitRenderStruct const& render, Int32&) override {
    mFront = ToLinear(data.GetVector(1001, {1, 1, 1}), render);
    mBack = ToLinear(data.GetVector(1002), render);
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    if (!point->vd || !point->vd->ray) return mBack;
    // The ray runs towards the surface, so a product below 0 means that it meets the side the
    // normal points out of. An exactly grazing ray counts as front, while a point without a ray is
    // given mBack above.
    return Dot(HitNormal(*point), point->vd->ray->direction) <= 0 ? mFront : mBack;
  }
  Vector mFront, mBack;
};

class FusionData : public InputShaderData {
  void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const& render, Int32& result) override {
    constexpr Int32 multiply = 2019;
    // Any mode other than this one mixes as Normal.
    mMultiply = data.GetInt32(1001) == multiply;
    mStrength = data.GetFloat(1002, 1);
    mBlend = mInputs.Prepare(&shader, 1006, render, result);
    mMask = mInputs.Prepare(&shader, 1007, render, result);
    mBase = mInputs.Prepare(&shader, 1008, render, result);
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    Vector const base = SampleOr(mBase, point, {}), blend = SampleOr(mBlend, point, {});
    // A missing mask counts as white, so the strength alone decides. Missing base or blend shaders
    // count as black.
    Vector const mask = SampleOr(mMask, point, {1, 1, 1}) * mStrength;
    // Moves from the base towards the mixed colour by the mask, component by component. With base
    // 0.2, blend 0.5 and mask 0.5, Normal gives 0.2 + 0.5 * 0.3 = 0.35 and Multiply gives 0.2 +
    // 0.5 * (0.1 - 0.2) = 0.15.
    return base + mask * ((mMultiply ? base * blend : blend) - base);
  }
  Bool mMultiply = false;
  Float mStrength = 1;
  BaseShader *mBlend = nullptr, *mMask = nullptr, *mBase = nullptr;
};

class GradientData : public InputShaderData {
  void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const& render, Int32& result) override {
    mInput = mInputs.Prepare(&shader, 1002, render, result);
    mGradient.Prepare(data.GetData(1003), render);
  }
  // The mean of the input's three components is the place along the gradient. Without an input
  // that mean is 0, so the whole surface takes the gradient's colour there.
  Vector Output(BaseShader*, ChannelData* point) override { return mGradient.At(Mean(SampleOr(mInput, point, {}))); }
  BaseShader* mInput = nullptr;
  LinearGradient mGradient;
};

// Samples its texture at coordinates projected anew. Prepare builds a mapping from the parameters;
// Output completes a copy of it with the matrix of the texture that was hit, projects the point
// and hands the result to the input.
class ProjectorData : public InputShaderData {
  void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const& render, Int32& result) override {
    constexpr Int32 firstProjectorCode = 47;
    mInput = mInputs.Prepare(&shader, 1001, render, result);
    // Matrices apply from right to left, so the rotation comes first, then the scale, then the
    // move. The factor turns a position of 100 into a move of 1.
    mPlace = MatrixMove(data.GetVector(1011) * 0.01) * MatrixScale(data.GetVector(1012, {1, 1, 1})) *
             HPBToMatrix(data.GetVector(1013));
    // Assigning here also frees the mapping of an earlier preparation. If the allocation fails,
    // mMapping stays null and Output samples the input at the unprojected point.
    mMapping = std::unique_ptr<TexData, FreeTexData>(TexData::Alloc());
    if (!mMapping) return;
    // The parameter counts from 0 while the mapping's codes start at 47, so Flat, entry 2, becomes
    // 49. The order of names in projectorParameters must keep to this.
    mMapping->projection = UChar(firstProjectorCode + data.GetInt32(1002));
    mMapping->ox = data.GetFloat(1003), mMapping->oy = data.GetFloat(1004);
    mMapping->lenx = data.GetFloat(1005, 1), mMapping->leny = data.GetFloat(1006, 1);
    // Bit 0 is Tile and bit 1 is Seamless: 1 by default, 3 with both on.
    mMapping->flags = UChar(data.GetBool(1009, true) + 2 * data.GetBool(1010));
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    VolumeData* vd = point->vd;
    if (!mInput || !vd || !mMapping) return SampleOr(mInput, point, {});
    // The matrix differs from hit to hit, so each call works on its own copy and mMapping stays as
    // prepared.
    TexData mapping = *mMapping;
    mapping.matrix = vd->texData ? vd->texData->matrix * mPlace : mPlace;
    // Must follow the line above, since it inverts the combined matrix.
    mapping.inverse = ~mapping.matrix;
    mapping.uvwChannel = vd->texData ? vd->texData->uvwChannel : 1;
    mapping.Init();
    ChannelData projected = *point;
    // Only the coordinates in the copied point are replaced; the input still sees the same volume
    // data, normal and time. A point that cannot be projected comes out black.
    if (!vd->ProjectPoint(&mapping, vd->hit, vd->position, vd->normal, projected.position)) return {};
    return mInput->Sample(&projected);
  }
  // The mapping comes from TexData::Alloc, so it goes back through TexData::Free and not through a
  // plain delete.
  struct FreeTexData {
    void operator()(TexData* data) const { TexData::Free(data); }
  };
  BaseShader* mInput = nullptr;
  Matrix mPlace;
  std::unique_ptr<TexData, FreeTexData> mMapping;
};

// Values of a vertex map, weighted over the triangle that was hit.
class VertexMapData : public InputShaderData {
  void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const&, Int32&) override {
    auto* tag = static_cast<VertexMapTag*>(data.GetLink(1001, shader.GetDocument(), NodeType::VertexMapTag));
    mObject = tag ? tag->GetObject() : nullptr;
    // Output reads the weights through a plain pointer long after this call, so a share of the
    // tag's data is kept beside it.
    mKept = tag ? tag->ShareData() : nullptr;
    mWeights = tag ? tag->GetDataAddressR() : nullptr;
    mCount = tag ? tag->GetDataCount() : 0;
  }
  Vector Output(BaseShader*, ChannelData* point) override {
    Vector const white(1, 1, 1);
    RayObject const* hit = point->vd ? point->vd->hitObject : nullptr;
    // The weights are numbered by the points of mObject and mean nothing on another object. Here,
    // as in the other cases where the map cannot be applied, white stands for full weight.
    if (!mWeights || !hit || hit->link != mObject || !hit->points) return white;
    Int32 const polygon = point->vd->hit.GetPolygon();
    if (polygon < 0 || polygon >= hit->polygonCount) return white;
    PolygonCorners const& p = hit->polygons[polygon];
    // A polygon is split along a to c into the triangles a, b, c and a, c, d. With corners 4, 5,
    // 6, 7 a hit in the second half reads 4, 6, 7.
    Int32 const corners[] = {p.a, point->vd->hit.IsSecond() ? p.c : p.b, point->vd->hit.IsSecond() ? p.d : p.c};
    // The map and the hit geometry may differ in length, so a corner must lie within both. With
    // 100 weights for 120 points, corner 110 gives white.
    for (Int32 corner : corners)
      if (corner < 0 || corner >= std::min(mCount, hit->pointCount)) return white;

    Vector const& position = point->vd->position;
    Vector const& first = hit->points[corners[0]];
    Vector weights;
    // For an instance the hit position is first taken back by its reverse matrix, to the space its
    // points are stored in. If no weights can be found, the result is white.
    if (!GetTriangleWeights(first, hit->points[corners[1]], hit->points[corners[2]],
                            hit->instance ? hit->instance->reverse * position : position, weights))
      return white;
    // Values 0, 1 and 0.5 at the corners with weights 0.25, 0.25 and 0.5 give a grey of 0.5.
    return white *
           (mWeights[corners[0]] * weights.x + mWeights[corners[1]] * weights.y + mWeights[corners[2]] * weights.z);
  }
  // Only compared with the object that was hit, never followed.
  BaseObject const* mObject = nullptr;
  std::shared_ptr<void const> mKept;
  Float32 const* mWeights = nullptr;
  Int32 mCount = 0;
};

// Shows the first of its shaders that is on; its button makes room for one more.
class VariationData : public InputShaderData {
  static constexpr Int32 slotsId = 11050, firstShaderId = 1050, firstSwitchId = 9050, addButtonId = 2002;
  // That makes 2000 slots: the last switch has id 11049, one below slotsId.
  static constexpr Int32 maximumSlots = slotsId - firstSwitchId;  // more would have no ids for their switches

  // Holds a stored count to the valid range, so the loops and the ids worked out from it stay
  // within bounds.
  static Int32 CountSlots(BaseContainer const& data) { return std::clamp(data.GetInt32(slotsId), 0, maximumSlots); }

  void Prepare(BaseShader& shader, BaseContainer const& data, InitRenderStruct const& render, Int32& result) override {
    mShown = nullptr;
    // Stops at the first slot that yields a shader, so those after it are not prepared. A slot
    // that is on but yields none is passed over, and a switch that was never stored counts as on.
    for (Int32 i = 0, slots = CountSlots(data); i < slots && !mShown; ++i)
      if (data.GetBool(firstSwitchId + i, true)) mShown = mInputs.Prepare(&shader, firstShaderId + i, render, result);
  }
  Vector Output(BaseShader*, ChannelData* point) override { return SampleOr(mShown, point, {}); }
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    // data is a description command only for this message type, so the type is tested before the
    // cast.
    if (type != NodeMessage::Command || !data || static_cast<DescriptionCommand*>(data)->id[0].id != addButtonId)
      return true;
    BaseContainer& parameters = *static_cast<BaseList2D*>(node)->GetDataInstance();
    Int32 const slots = CountSlots(parameters);
    if (slots == maximumSlots) return true;
    // Slots count from 0, so the old count is the index of the new slot: with two slots this
    // writes ids 1052 and 9052, then sets the count to 3.
    parameters.SetLink(firstShaderId + slots, nullptr);
    parameters.SetInt32(firstSwitchId + slots, 1);
    parameters.SetInt32(slotsId, slots + 1);
    // The list of parameters depends on the count, so the description has to be marked as changed
    // along with it.
    node->SetDirty(Dirty::Description);
    return true;
  }
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!InputShaderData::GetDDescription(node, description, flags)) return false;
    DescID const group({GroupOfFamily(NodeType::Shader), DataType::Group, node->GetType()});
    // Adds one parameter to the shader's own group. Links are also marked as taking shaders.
    auto const add = [&](Int32 id, Int32 type, String const& name) {
      BaseContainer entry = Description::GetDefaults(type);
      entry.SetString(DescKey::Name, name);
      entry.SetString(DescKey::ShortName, name);
      if (type == DataType::Link) entry.SetBool(DescKey::TakesShaders, true);
      description->AddParameter({{id, type, node->GetType()}}, entry, group);
    };
    Int32 const slots = CountSlots(*static_cast<BaseList2D*>(node)->GetDataInstance());
    // Shader ids climb towards the button's id, so the list ends at 2001, before a link could take
    // the id of the button.
    for (Int32 i = 0; i < slots && firstShaderId + i < addButtonId; ++i) {
      add(firstSwitchId + i, DataType::Switch, "Texture " + IntToString(i + 1) + " On");
      add(firstShaderId + i, DataType::Link, "Texture " + IntToString(i + 1));
    }
    add(addButtonId, DataType::Button, "Add Texture");
    return true;
  }
  BaseShader* mShown = nullptr;
};

// A constant grey without parameters or preparation, registered under two hidden types.
class GreyData : public ShaderData {
  Vector Output(BaseShader*, ChannelData*) override { return {0.5, 0.5, 0.5}; }
};

// Answers one thing of the volume data.
enum Probe : Int32 {
  // These values are the node types themselves: RegisterShaders registers ProbeData under each,
  // and ProbeData tells them apart by the shader's type.
  PositionProbe = 5823,
  ReflectionProbe = 5825,
  DerivativeProbe = 5826,
  NormalProbe = 5827,
  RayProbe = 5828,
  DistanceProbe = 5830
};
class ProbeData : public ShaderData {
  Vector Output(BaseShader* shader, ChannelData* point) override {
    VolumeData const* vd = point->vd;
    if (!vd) return {};
    switch (shader->GetType()) {
      case PositionProbe:
        // Positions, directions and normals are returned as they are, so components can be
        // negative or above 1.
        return vd->position;
      case ReflectionProbe:
        return vd->reflectionRay ? vd->reflectionRay->direction : Vector();
      case DerivativeProbe:
        return vd->dpdu;
      case NormalProbe:
        return vd->normal;
      case RayProbe:
        return vd->ray ? vd->ray->direction : Vector();
      default:
        // Of the registered types only DistanceProbe gets here. A new probe needs its own case, or
        // it will answer the distance.
        return {vd->distance, vd->distance, vd->distance};
    }
  }
  // Announces what Output needs beyond the usual data: the reflection ray or the derivatives. The
  // remaining probes ask for nothing.
  Int32 GetRenderInfo(BaseShader* shader) override {
    if (shader->GetType() == ReflectionProbe) return ShaderInfo::ReflectionRay;
    return shader->GetType() == DerivativeProbe ? ShaderInfo::Derivatives : 0;
  }
};

constexpr Parameter colourParameters[] = {C(1000, 1, "Colour"), R(1001, 1, "Brightness")};
constexpr Parameter checkerboardParameters[] = {C(1000, 1, "Colour 1"), C(1001, 0, "Colour 2"),
                                                R(1002, 0, "U Frequency"), R(1003, 0, "V Frequency")};
// The space names count on from 2000 and must match FalloffData::Space: Object 2000, World 2001,
// Camera 2002.
constexpr Parameter falloffParameters[] = {V(1001, 0, 1, 0, "Direction"),
                                           I(1002, 2002, "Space", "2000=Object|World|Camera"), B(1003, false),
                                           P(1004, Parameter::Gradient, "Gradient")};
constexpr Parameter fresnelParameters[] = {B(1001, true),         I(1002, 2005),  B(1010, false, "Physical"),
                                           R(1011, 1.333, "IOR"), B(1012, false), I(1013, 1118)};
constexpr Parameter normalDirectionParameters[] = {C(1001, 1, "Front"), C(1002, 0, "Back")};
constexpr Parameter fusionParameters[] = {I(1001, 0, "Mode", "0=Normal|2019=Multiply"),
                                          R(1002, 1, "Blend"),
                                          B(1003, false),
                                          B(1004, false),
                                          B(1005, false),
                                          Shader(1006, "Blend Channel"),
                                          Shader(1007, "Mask Channel"),
                                          Shader(1008, "Base Channel")};
constexpr Parameter gradientParameters[] = {Shader(1002, "Texture"), P(1003, Parameter::Gradient, "Gradient")};
constexpr Parameter projectorParameters[] = {Shader(1001, "Texture"),
                                             I(1002, 0, "Projection",
                                               "Spherical|Cylindrical|Flat|Cubic|Frontal|Spatial|UVW Mapping|"
                                               "Shrink Wrapping|Camera Mapping"),
                                             R(1003, 0, "Offset X"),
                                             R(1004, 0, "Offset Y"),
                                             R(1005, 1, "Length X"),
                                             R(1006, 1, "Length Y"),
                                             B(1009, true, "Tile"),
                                             B(1010, false, "Seamless"),
                                             V(1011, 0, 0, 0, "Position").In("length"),
                                             V(1012, 1, 1, 1, "Scale"),
                                             V(1013, 0, 0, 0, "Rotation").In("degree")};
constexpr Parameter vertexMapParameters[] = {L(1001, NodeType::Tag, "Vertex Map")};
// The switches and links of the slots are absent here because their number varies; VariationData
// adds them in GetDDescription.
constexpr Parameter variationParameters[] = {I(11050, 0, "Slots"), Shader(1005, "Mask"), Shader(30003, "Secondary")};
}

void RegisterShaders() {
  HostNode const nodes[] = {
      {.type = NodeType::ColourShader, .name = "Colour", .parameters = colourParameters, .alloc = Make<ColourData>},
      {.type = NodeType::CheckerboardShader,
       .name = "Checkerboard",
       .parameters = checkerboardParameters,
       .alloc = Make<CheckerboardData>},
      {.type = NodeType::FalloffShader, .name = "Falloff", .parameters = falloffParameters, .alloc = Make<FalloffData>},
      {.type = NodeType::FresnelShader, .name = "Fresnel", .parameters = fresnelParameters, .alloc = Make<FresnelData>},
      {.type = NodeType::NormalDirectionShader,
       .name = "Normal Direction",
       .parameters = normalDirectionParameters,
       .alloc = Make<NormalDirectionData>},
      {.type = NodeType::FusionShader, .name = "Fusion", .parameters = fusionParameters, .alloc = Make<FusionData>},
      {.type = NodeType::GradientShader,
       .name = "Colouriser",
       .parameters = gradientParameters,
       .alloc = Make<GradientData>},
      {.type = NodeType::ProjectorShader,
       .name = "Projector",
       .parameters = projectorParameters,
       .alloc = Make<ProjectorData>},
      {.type = NodeType::VertexMapShader,
       .name = "Vertex Map",
       .parameters = vertexMapParameters,
       .alloc = Make<VertexMapData>},
      {.type = NodeType::VariationShader,
       .name = "Variation",
       .parameters = variationParameters,
       .alloc = Make<VariationData>},
      {.type = 1011102, .name = "Test Shader", .info = PluginInfo::Hidden, .alloc = Make<GreyData>},
      {.type = 1024945, .name = "Test Shader", .info = PluginInfo::Hidden, .alloc = Make<GreyData>},
  };
  // Taken by value because the table is const and the shared base type is filled in here.
  for (HostNode node : nodes) {
    node.base = NodeType::Shader;
    RegisterHostNode(node);
  }
  for (Int32 type : {PositionProbe, ReflectionProbe, DerivativeProbe, NormalProbe, RayProbe, DistanceProbe})
    RegisterHostNode({.type = type,
                      .base = NodeType::Shader,
                      .name = "Probe",
                      .info = PluginInfo::Hidden,
                      .alloc = Make<ProbeData>});
}
