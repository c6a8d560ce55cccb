#pragma once

#include "cinema/src/views/FaceShader.h"
#include "cinema/src/views/MaterialDrawing.h"
#include "cinema/src/views/ViewSamples.h"

// The surfaces that hosts with programs of materials draw by these. They give the colours; which surface is in front,
// and where it ends, is known without them. Main thread.
class ProgramSurfaces {
 public:
  ProgramSurfaces(BaseDraw& view, ViewLights const& lights) : mView(view), mLights(GetLights(view, lights)) {}
  static void Find(BaseDraw& view, std::span<ViewSurface> surfaces);  // those that have a program
  void Draw(ViewSurface const& surface, ShadedPicture& picture);

 private:
  static std::vector<ViewLight> GetLights(BaseDraw const& view, ViewLights const& lights);

  BaseDraw& mView;
  std::vector<ViewLight> const mLights;
};
