/*
 * Prepares a view's lights and surfaces for drawing with material programs and hands the triangles
 * to DrawWithProgram. Find marks the surfaces that such a program can show, and Draw then splits
 * the polygons of one into triangles with texture coordinates, lit by mLights.
 */
#include "cinema/src/views/ProgramSurfaces.h"

#include <cmath>
#include <map>

// Fills what the lights leave dark like light from the camera, for programs know none from everywhere.
std::vector<ViewLight> ProgramSurfaces::GetLights(BaseDraw const& view, ViewLights const& lights) {
  constexpr Int32 spot = 1, distant = 3, parallel = 4, area = 8;
  std::vector<ViewLight> result;
  for (RayLight const& light : lights.lights) {
    ViewLight& shown = result.emplace_back();
    // A one-sided area light becomes a spot that fades from its axis (cosine 1) to 90 degrees
    // (cosine 0). Other area lights become points.
    Bool const isHalf = light.type == area && light.oneSided;
    shown.kind = light.type == spot || isHalf                      ? ViewLight::Spot
                 : light.type == distant || light.type == parallel ? ViewLight::Parallel
                                                                   : ViewLight::Point;
    shown.color = light.colour;
    shown.position = light.transformation.offset;
    shown.direction = light.transformation.zAxis.GetNormalized();
    shown.falloff = light.nominalDistance;
    shown.innerCosine = isHalf ? 1 : std::cos(light.innerAngle);
    shown.outerCosine = isHalf ? 0 : std::cos(light.outerAngle);
  }
  if (!lights.isDocuments) {
    ViewLight& fill = result.emplace_back();
    fill.color = Vector(lights.ambient, lights.ambient, lights.ambient);
    fill.direction = view.GetProjection().camera.zAxis;
  }
  return result;
}

void ProgramSurfaces::Find(BaseDraw& view, std::span<ViewSurface> surfaces) {
  // Asks once per material, as each question makes the plug-in set all its values again. An answer
  // of 0 is kept as well.
  std::map<BaseMaterial*, UInt64> looks;
  for (ViewSurface& surface : surfaces) {
    // Only a first coat without a polygon list of its own qualifies. Skipped surfaces keep the
    // program number they came with.
    if (surface.coats.empty() || !surface.coats.front().polygons.empty()) continue;
    if (surface.coats.front().ball) continue;  // the program would show it black
    BaseMaterial* const material = surface.coats.front().material;
    auto const [look, isNew] = looks.try_emplace(material, 0);
    if (isNew) look->second = GetProgramLook(view, *material);
    surface.program = look->second;
  }
}

// Needs a surface with at least one coat, as Find makes sure before it sets a program. If no
// VolumeData can be had, the picture stays as it is.
void ProgramSurfaces::Draw(ViewSurface const& surface, ShadedPicture& picture) {
  ViewCoat const& coat = surface.coats.front();
  VolumeData* volume = VolumeData::Alloc();
  if (!volume) return;
  std::vector<ViewCorner> triangles;
  triangles.reserve(std::size_t(surface.shape->polygonCount) * 6);
  for (Int32 polygon = 0; polygon < surface.shape->polygonCount; ++polygon)
    for (UInt32 const half : {0, 1}) {
      PolygonCorners const& corners = surface.shape->polygons[polygon];
      // A polygon whose last two corners are the same is a triangle and has no second half.
      if (half == 1 && corners.c == corners.d) continue;
      // Two numbers per polygon: polygon 5 has faces 10 and 11.
      ViewFace const face(surface, 2 * UInt32(polygon) + half);
      Vector uvs[3];
      if (!face.GetEvenUvs(coat, *volume, uvs))
        for (Int32 i = 0; i < 3; ++i) {
          volume->ProjectPoint(&coat.place, {}, face.points[i], face.normal, uvs[i]);
          // Shifts by whole numbers towards the first corner: 0.05 beside 0.95 becomes 1.05, so
          // the triangle spans 0.1 and not 0.9 of the texture.
          uvs[i] -= Vector(std::round(uvs[i].x - uvs[0].x), std::round(uvs[i].y - uvs[0].y), 0);  // across the seam
        }
      for (Int32 i = 0; i < 3; ++i) triangles.push_back({face.points[i], face.normals[i], uvs[i].x, uvs[i].y});
    }
  // The loops have no way out before this, and a return added there would have to free the volume
  // itself.
  VolumeData::Free(volume);
  DrawWithProgram(mView, *coat.material, triangles, mLights, picture);
}
