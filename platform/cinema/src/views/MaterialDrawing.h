#pragma once

#include <span>
#include <vector>

#include "cinema/BaseDraw.h"

// Objects in views with the programs of their materials, as hosts of the versions R20 and R21 show them. Main thread.

// A light of the document as views see it. Its colour is linear, with the brightness.
struct ViewLight {
  enum Kind : Int32 { Parallel, Point, Spot } kind = Parallel;
  Vector color{1, 1, 1};
  Vector position, direction{0, 0, 1};  // in the world; the direction in which it shines, of length 1
  Float falloff = 0;  // distance at which it has its brightness, less with the square beyond; 0: everywhere
  Float innerCosine = 1, outerCosine = 0;  // of a spot: full inside the first, dark outside the second
};

// A corner of a triangle, in the world.
struct ViewCorner {
  Vector position, normal;  // of length 1, on either side
  Float u = 0, v = 0;
};

// What the shaded picture of a view grows in, row by row from the top.
struct ShadedPicture {
  ShadedPicture(Int32 width, Int32 height, Vector const& background);
  Int32 const width, height;
  std::vector<Vector> colors;   // as the screen shows them, 0 to 1
  std::vector<Float32> alphas;  // how much of the background they hide; at first none
  std::vector<Float32> depths;  // as in Projection::ToScreen; infinite: nothing there
};

// A number that changes whenever the material looks otherwise in this view, also when a better texture is ready. 0: it
// has no program, or none that works, or there is no OpenGL; it is then shown as in all other hosts.
UInt64 GetProgramLook(BaseDraw& view, BaseMaterial& material);

// Draws triangles (three corners each) where they are nearer than what is there, closed or transparent as the material
// says: draw transparent materials last. False, and nothing drawn: it has no program that works.
Bool DrawWithProgram(BaseDraw& view, BaseMaterial& material, std::span<ViewCorner const> triangles,
                     std::span<ViewLight const> lights, ShadedPicture& picture);

// Turns the main loop until the programs of the view's materials have textures of the full size, which come by and by.
Bool WaitForProgramTextures(BaseDraw& view, Int32 milliseconds);

void EndMaterialPrograms();  // when the host stops: they hold data of plug-ins
