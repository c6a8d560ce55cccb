/*
 * Names the ids of the host's texture tag and the values of its projection, so that code can read
 * a tag without bare numbers. The values of TextureProjection are not consecutive.
 */
#pragma once

#include "cinema/Types.h"

namespace Kestal::Nubrix {

// Parameters of the host's texture tag.
namespace TextureParameter {
constexpr int OffsetU = 1000, OffsetV = 1001, LengthU = 1002, LengthV = 1003, Projection = 1004, Side = 1005,
              Restriction = 1006, Flag1 = 1007, Flag2 = 1008, Flag1009 = 1009, Camera = 1017, FilmWidth = 1018,
              FilmHeight = 1020, Flag1200 = 1200, RepeatU = 1201, RepeatV = 1202;
}
enum TextureProjection : UChar {
  Spherical = 0,
  Cylindrical = 1,
  Frontal = 4,
  Uvw = 6,
  ShrinkWrap = 7,
  CameraMapping = 8,
  Volume = 10
};

}
