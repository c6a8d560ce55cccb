/*
 * Sets up a small studio around an object at the origin. The constructor adds two lamps and, if
 * wanted, a backdrop to the scene store, and the destructor takes them out again, so the store has
 * to outlive the stage. arrange works on a frozen scene instead, where it replaces the other
 * lights, the surroundings and the camera. Both get their directions from the axes in the config,
 * so the stage turns with them.
 */
#include "nubrixcore/src/scene/PreviewStage.h"

#include "dataobjects/MaterialHandles.h"

namespace Kestal::Nubrix {

namespace {

constexpr float HALF_VIEW = 0.35f;      // angle from the middle to the nearer edge of the image
constexpr float FILLED = 0.85f;         // of the shorter side, by the object
constexpr float CAMERA_HEIGHT = 0.26f;  // angle above the horizon
constexpr float KEY_RADIANCE = 12, FILL_RADIANCE = 1.5f;
constexpr float ROOM_RADIANCE = 0.15f;  // what mirrors show beside lamps and backdrop

EntityHolder<IMaterialHandle> makeLamp(float radiance) {
  auto lamp = makeEntity<EmissiveMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(Rgb(radiance, radiance, radiance));
  lamp->data.emission = emission;
  return lamp;
}

}

PreviewStage::PreviewStage(SceneStore& scene, IRenderingCore::MtlSceneConfig const& config)
    : mScene(scene), mConfig(config), mRadius(config.radius > 0 ? config.radius : 1) {
  // Dividing by the square of the size keeps the total light the same: at size 2 a lamp has four
  // times the area and a quarter of the radiance. The lower limit prevents a division by zero.
  float size = std::max(config.lightSize, 0.01f), intensity = config.lightIntensity / (size * size);
  // The key light from the upper left in front, a wider weak one from the right, the backdrop behind the object.
  Dir key = getDirection(-0.6f, 0.6f, -0.55f), fill = getDirection(0.8f, 0.1f, -0.6f), back = getDirection(0, 0, 1);
  addPlane(vectorCast<Pos>(key * (4 * mRadius)), -key, mRadius * size, makeLamp(KEY_RADIANCE * intensity));
  addPlane(vectorCast<Pos>(fill * (5 * mRadius)), -fill, 2 * mRadius * size, makeLamp(FILL_RADIANCE * intensity));
  if (!config.backdrop) return;
  auto grey = makeEntity<NativeMtlHandle>();
  grey->data.diffuse = MaterialMapSlot(Rgb(0.3f, 0.3f, 0.3f));
  addPlane(vectorCast<Pos>(back * (3 * mRadius)), -back, 40 * mRadius, grey);
}

PreviewStage::~PreviewStage() {
  for (IGeometryGroup* group : mGroups) mScene.removeOwnObject(group);
}

Dir PreviewStage::getDirection(float right, float up, float forward) const {
  Dir ahead = toUnit(mConfig.forward), above = toUnit(mConfig.up);
  // The order of the factors changes the sign, so that side points right in both conventions: with
  // up +Y, looking along +Z in convention 1 and along −Z in the other both give +X.
  Dir side = mConfig.axisConvention == 1 ? cross(above, ahead) : cross(ahead, above);
  return toUnit(side * right + above * up + ahead * forward);
}

void PreviewStage::addPlane(Pos const& centre, Dir const& facing, float halfSide,
                            EntityHolder<IMaterialHandle> material) {
  // Within about 26° of the up axis the cross product would become short or vanish, so forward
  // helps out there.
  Dir helper = std::abs(dot(facing, toUnit(mConfig.up))) < 0.9f ? mConfig.up : mConfig.forward;
  Dir a = toUnit(cross(helper, facing)), b = cross(facing, a);  // their cross product points where the plane faces
  auto plane = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  for (auto [x, y] : {std::pair(-1, -1), std::pair(1, -1), std::pair(1, 1), std::pair(-1, 1)})
    snapshot.vertices.appendItem(
        vectorCast<CompressedPos>(centre + vectorCast<Pos>((a * float(x) + b * float(y)) * halfSide)));
  plane->data.mbSnapshots.appendItem(snapshot);
  // The corners go round the square in order, so both triangles wind the same way and share the
  // diagonal from 0 to 2.
  plane->data.triangles.setItems({{{0, 1, 2}}, {{0, 2, 3}}});
  mGroups.push_back(mScene.addOwnObject(plane, std::move(material)));
}

void PreviewStage::arrange(FrozenScene& scene, Pixel imageSize) const {
  scene.suns.clear();
  scene.environments.clear();
  scene.environments.push_back({{}, Rgb(1, 1, 1) * ROOM_RADIANCE});
  scene.lightShaders.clear();
  scene.atmosphere = nullptr;
  scene.globalMedium = nullptr;

  // The line of sight at 0.85 of the half view just touches the sphere around the object, which
  // puts the camera about 3.4 radii away before cameraDistance multiplies it.
  float half = std::tan(HALF_VIEW), distance = mRadius / std::sin(std::atan(FILLED * half));
  // A wide image opens the angle across, 1600 by 800 giving 2; a tall one stays at 1, as its sides
  // are the nearer edges.
  float wide = std::max(float(imageSize.x) / float(std::max(imageSize.y, 1)), 1.f);
  Dir away = getDirection(0, std::sin(CAMERA_HEIGHT), -std::cos(CAMERA_HEIGHT));
  CameraData camera;
  camera.createPerspective(vectorCast<Pos>(away * (distance * std::max(mConfig.cameraDistance, 0.01f))), Pos(),
                           mConfig.up, 2 * std::atan(half * wide),
                           mConfig.axisConvention == 1 ? Handedness::Left : Handedness::Right);
  scene.camera = CameraModel(camera, imageSize);
}

}
