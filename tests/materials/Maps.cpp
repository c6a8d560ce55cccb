// Maps and values between the host and the core that need no render.
#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "conversion/SplineConverter.h"
#include "materials/maps/C4DPreviewMap.h"
#include "materials/maps/C4DShaderHolder.h"
#include "materials/maps/MaterialStackMaps.h"
#include "materials/maps/SimpleMaps.h"
#include "support/RunningHost.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Shows where it is asked.
class PlaceMap : public EntityClass<PlaceMap, IInternalMap> {
 public:
  // Returns the direction of the ray as a colour, so a test can read off which way the preview
  // looks.
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    Dir const direction = context.getRay().direction;
    return {Rgb(direction.x, direction.y, direction.z), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// Holds a host shader for the length of a scope, so a failing assertion that leaves the test early
// still frees it.
struct Shader {
  explicit Shader(Int32 type) : node(BaseShader::Alloc(type)) {}
  ~Shader() { BaseList2D::Free(node); }
  BaseShader* operator->() const { return node; }
  BaseShader* node;
};

}

using HostMaps = RunningHost;

TEST_F(HostMaps, TheHostSamplesMapsOfTheCore) {
  Shader const colour(NodeType::ColourShader);
  colour->GetDataInstance()->SetVector(1000, {0.5, 0.25, 1});
  // A host shader has to be prepared before it is sampled; FreeRender below is the counterpart and
  // comes after the last sample.
  ASSERT_EQ(colour->InitRender(InitRenderStruct()), InitRenderResult::Ok);
  MixInfo mix;
  // Multiplied first, then offset: (0.5, 0.25, 1) becomes (1, 0.5, 0.5) and then (1, 0.75, 0.5).
  mix.colorMultiplier = {{2, 2, 0.5f, 1}};
  mix.colorOffset = {{0, 0.25f, 0, 0}};
  EntityHolder<ExternalColorMixMap> const mixed = makeEntity<ExternalColorMixMap>(colour.node, mix);
  ChannelData data{}, outer{};
  // Stands for a sampling that is already under way. The preview puts its own data in this shared
  // pointer and must restore the earlier one, not null.
  ExternalColorMixMap::sChannelData = &outer;
  EXPECT_EQ(C4DPreviewMap(mixed, {}).evalOutput(data), ::Vector(1, 0.75, 0.5));
  EXPECT_EQ(ExternalColorMixMap::sChannelData, &outer);
  ExternalColorMixMap::sChannelData = nullptr;
  // Without channel data the host shader isn't asked and counts as black, so just the offset is
  // left.
  EXPECT_EQ(mixed->evalColorImpl(FixedShadeContext(), nullptr).getRgb(), Rgb(0, 0.25f, 0));  // nobody samples
  colour->FreeRender();

  data.position = {0, 0.5, 0};
  EntityHolder<PlaceMap> const place = makeEntity<PlaceMap>();
  EXPECT_EQ(C4DPreviewMap(place, {}).evalOutput(data), ::Vector(0, 0, 1));
  ::Vector const around = C4DPreviewMap(place, C4DPreviewShadeContext::Flag::Environment).evalOutput(data);
  // With the Environment flag the place is read as a direction around the viewer: (0, 0.5) looks
  // along x, where the plain preview looks along z.
  EXPECT_LT((around - ::Vector(1, 0, 0)).GetLength(), 1e-6);
}

TEST_F(HostMaps, LayersAreBlendedFromTheTop) {
  auto blend = [](Stack<MaterialMapSlot> const& amounts) {
    // The first value is the bottom layer, the last one the top.
    Stack<MaterialMapSlot> const values{Rgb(1, 0, 0), Rgb(0, 1, 0)};
    return LayeredMapC4D(values, amounts).evalColorImpl(FixedShadeContext(), nullptr).getRgb();
  };
  EXPECT_EQ(blend({1.f, 1.f}), Rgb(0, 1, 0));
  // The top layer covers a quarter, so 0.25 green lies over 0.75 of the red below.
  EXPECT_EQ(blend({1.f, 0.25f}), Rgb(0.75f, 0.25f, 0));
  // Where no layer covers anything, black remains.
  EXPECT_EQ(blend({0.f, 0.f}), Rgb());
}

TEST_F(HostMaps, OnlySomeShadersNeedThePoint) {
  struct {
    // A child of 0 means none. The filter is listed twice because its answer depends on what hangs
    // below it.
    Int32 type, child;
    bool needsPoint;
  } const cases[] = {{NodeType::BitmapShader, 0, false},
                     {NodeType::FresnelShader, 0, true},
                     {NodeType::LayerShader, 0, true},
                     {NodeType::NoiseShader, 0, true},
                     {NodeType::FilterShader, NodeType::ColourShader, false},
                     {NodeType::FilterShader, NodeType::LayerShader, true}};
  for (auto const& c : cases) {
    Shader const shader(c.type);
    // The child belongs to its parent once inserted and is freed with it.
    if (c.child) BaseShader::Alloc(c.child)->InsertUnder(shader.node);
    EXPECT_EQ(C4DShaderHolder::requiresVolumeData(*shader.node), c.needsPoint) << c.type << " with " << c.child;
  }
}

TEST_F(HostMaps, CurvesSurviveTheWayThroughTheHost) {
  Stack<Vector2> const points{{0, 0.25f}, {0.5f, 1}, {1, 0}};
  // These are places, not offsets: the point at 0.5 has its handles at 0.25 and 0.75. The first
  // point has a level handle on the left and a rising one on the right, so the two sides must be
  // kept apart.
  Stack<StaticArray<Vector2, 2>> const tangentPoints{
      {{{-0.25f, 0.25f}, {0.25f, 0.5f}}}, {{{0.25f, 1}, {0.75f, 1}}}, {{{0.75f, 0}, {1.25f, 0}}}};
  for (Curve const& curve : {Curve(points, Curve::Interpolation::Linear), Curve(points, Curve::Interpolation::Smooth),
                             Curve(points, tangentPoints, Curve::Interpolation::Bezier)}) {
    Expected<Curve> const back = splineToCurve(curveToSpline(curve));
    ASSERT_TRUE(back);
    // Compares the whole curve exactly, so the points and the kind of interpolation must both come
    // back.
    EXPECT_EQ(*back, curve) << int(curve.getInterpolation());
  }
  EXPECT_EQ(splineToCurve(*getDefaultSpline())->getPoints().size(), 2u);
  // Data that holds a number and no spline gives an error instead of a curve.
  EXPECT_FALSE(splineToCurve(GeData(1)));
}
