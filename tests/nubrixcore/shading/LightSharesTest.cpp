/*
 * Checks how the light that a ray meets is divided between the ray and the samples that ask for
 * lights, so that it counts once. No scene is rendered: the helpers tell a Path which surfaces it
 * has left, and getPart() then asks which share of the lamp belongs to the ray. The path isn't
 * reset within a test, so a later step adds to the earlier ones.
 */
#include <gtest/gtest.h>

#include "nubrixcore/src/paths/LightShares.h"

namespace Kestal::Nubrix {
namespace {

constexpr int SAMPLES = 2;

// The table in LightShares.h: paths are told surface by surface, and then meet a light.
class LightSharesTest : public testing::Test {
 protected:
  // A density above 0 means that samples can find the lamp as well. Tests set it to 0 for a light
  // that only rays meet.
  LightSharesTest() { lamp.density = 0.5f; }

  void leave(BsdfComp component, float density, Vertex const& vertex = {}) {
    BsdfSample sample;
    sample.direction = {0, 0, -1};
    sample.component = component;
    sample.density = density;
    // A density of 0 marks a mirror or a clear pane here, which sends light in one direction only.
    sample.isMirror = density == 0;
    path.leave(vertex, sample, SAMPLES);
  }
  void leaveWall() { leave(BsdfComp::diffuse, DENSITY); }
  void leaveLacquer() { leave(BsdfComp::reflect, DENSITY); }
  void leaveMirror() { leave(BsdfComp::reflect, 0); }
  void passPane() {
    Vertex vertex;
    // Has to be read before leave() changes the path.
    vertex.ignoresRefraction = path.from.sawThroughGlass;
    leave(BsdfComp::refract, 0, vertex);
  }
  // Built anew for each question, so changed settings count at once.
  float getPart() const { return LightShares(settings).getPartOfRay(path, lamp); }

  static constexpr float DENSITY = 0.2f;
  RenderSettings settings;
  Path path{Ray(), MediumStack()};
  LightHit lamp;  // that samples ask for
};

TEST_F(LightSharesTest, CameraSeesAllLight) {
  EXPECT_EQ(getPart(), 1);
  leaveMirror();
  passPane();
  EXPECT_EQ(getPart(), 1);
}

TEST_F(LightSharesTest, RaysAndSamplesCountALightOnce) {
  leaveWall();
  LightSample sample;
  sample.density = lamp.density;
  BsdfValue value;
  // The sample sees the wall with the density that leaveWall() told the path. Only then do both
  // shares add up to 1.
  value.density = value.drawn = DENSITY;
  EXPECT_GT(getPart(), 0);
  EXPECT_FLOAT_EQ(getPart() + LightShares(settings).getPartOfSample({}, sample, value, SAMPLES), 1);
  lamp.density = 0;  // no sample asks for it
  EXPECT_EQ(getPart(), 1);
}

TEST_F(LightSharesTest, SamplesCountLampsBehindPanes) {
  leaveWall();
  passPane();
  EXPECT_EQ(getPart(), 0);
  lamp.isLeftToRays = true;
  EXPECT_EQ(getPart(), 1);
}

TEST_F(LightSharesTest, MirroredLightIsACausticOnWallsOnly) {
  leaveLacquer();
  leaveMirror();
  EXPECT_EQ(getPart(), 1);
  // Continues the same path: now a wall comes before the mirror, which makes the light a caustic.
  leaveWall();
  leaveMirror();
  EXPECT_EQ(getPart(), 0);
  settings.caustics = true;
  EXPECT_EQ(getPart(), 1);
  settings.causticsInReflections = false;
  EXPECT_EQ(getPart(), 0);
  settings.causticsInReflections = true;
  settings.environmentCaustics = false;
  EXPECT_EQ(getPart(), 1);
  lamp.isEnvironment = true;
  EXPECT_EQ(getPart(), 0);
}

TEST_F(LightSharesTest, PanesDoNotHideThatLightIsMirrored) {
  lamp.isLeftToRays = true;
  leaveWall();
  leaveMirror();
  passPane();
  EXPECT_EQ(getPart(), 0);
  leaveWall();
  passPane();
  leaveMirror();  // in the room behind the pane
  EXPECT_EQ(getPart(), 1);
}

TEST_F(LightSharesTest, OnlyThePathFindsTheWayOutOfFrostedGlass) {
  Hit front;
  front.geometryNormal = {0, 0, 1};
  Vertex glass;
  glass.hit = &front;
  glass.isSolidGlass = true;
  // After a wall, a pane would leave the lamp to the samples. Here the path entered solid glass
  // instead, so the ray keeps all of the light, although the lamp has a density.
  leave(BsdfComp::refract, DENSITY, glass);
  passPane();
  EXPECT_EQ(getPart(), 1);
}

TEST_F(LightSharesTest, HighlightsThatAreCausticsShowTheSkyOnly) {
  Vertex lacquer;
  lacquer.ignoresLamps = true;
  leaveWall();
  leave(BsdfComp::reflect, DENSITY, lacquer);
  EXPECT_EQ(getPart(), 0);
  lamp.isEnvironment = true;
  EXPECT_GT(getPart(), 0);
}

}
}
