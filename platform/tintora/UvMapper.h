#pragma once

#include <cmath>

#include "dataobjects/DataObject.h"
#include "tintora/ShadeContext.h"

namespace Kestal {

class UvMapper : public EntityClass<UvMapper> {
 public:
  KESTAL_MEMBER_ENUM(WrapMode, int, NoTiling, Repeat, Mirror, Clamp)
  KESTAL_MEMBER_ENUM(EnviroMapping, int, Spherical, Screen, Dome, Cross, MirrorBall)
  KESTAL_MEMBER_ENUM(Mode, int, uvw, world, local, forceEnviro)
  struct UvMapperData : DataObject<UvMapperData> {
    Property<WrapMode> wrapU{"wrapU", WrapMode::Repeat};
    Property<WrapMode> wrapV{"wrapV", WrapMode::Repeat};
    Property<EnviroMapping> enviroMode{"enviroMode", EnviroMapping::Spherical};
    Property<AffineTm> uvTransform{"uvTransform", AffineTm()};
    Property<float> rotateEnviro{"rotateEnviro", 0};  // turns
    Property<Mode> mode{"mode", Mode::uvw};
    Property<float> blur{"blur", 1, ClampToRange(0, INFINITY)};  // filter width factor
    Property<int> uvwMapChannel{"uvwMapChannel", 0, ClampToRange(0, 9999)};
    struct {
      Property<Pos> origin{"dome_origin", Pos()};
      Property<float> radius{"dome_radius", 200, ClampToRange(1e-6f, INFINITY)};
      Property<float> cameraHeight{"dome_cameraHeight", 20, ClampToRange(0, INFINITY)};
    } dome;
  } data;
  // inside false: NoTiling and outside 0..1
  struct Result {
    Pos uvw, dUvw;
    bool inside = true;
  };
  void prepareForRendering() const;  // copies the eleven values into its cache, computes nothing
  Result map(IShadeContext const&) const;
  Result mapCoordinates(Pos const& uvw, Pos const& dUvw) const;  // of a surface or picture, as the context would tell
  // world change per unit of U and V; zero for a degenerate triangle
  static void computeTriangleDUvw(Dir& dU, Dir& dV, StaticArray<Pos, 3> const& vertices,
                                  StaticArray<Pos, 3> const& uvws);

 private:
  struct Prepared {
    WrapMode wrapU = WrapMode::Repeat, wrapV = WrapMode::Repeat;
    EnviroMapping enviroMode = EnviroMapping::Spherical;
    AffineTm uvTransform;
    float rotateEnviro = 0;
    Mode mode = Mode::uvw;
    float blur = 1;
    int channel = 0;
    Pos domeOrigin;
    float domeRadius = 200, domeCameraHeight = 20;
    bool isPlain = true;  // the coordinates stay as they are, but for the wrapping
  };
  Pos mapEnvironment(IShadeContext const&) const;
  Result transform(Pos const& uvw, Pos const& dUvw) const;
  mutable Prepared mPrepared;
};

}
