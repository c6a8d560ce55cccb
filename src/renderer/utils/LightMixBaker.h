#pragma once

#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "kestal/Color.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// Multiplies the light of objects by a colour and an intensity, in the parameters of lights, skies and glowing
// materials. Each of them is changed once, however often it is reached. The undo step belongs to the caller. Main
// thread.
class LightMixBaker : public Noncopyable {
 public:
  LightMixBaker(BaseDocument&, Rgb const& color, float intensity, UndoHandleRef = nullptr);
  // Also what generators make of the objects below it; `withChildren`: all that lies below it. False: it gives no
  // light.
  bool bake(BaseObject&, bool withChildren = false);

 private:
  struct Strength {
    Vector color;
    double level;
  };
  Vector toLight(Vector const& stored) const;
  Vector toStored(Vector const& light) const;
  bool isTinted() const { return !(mColor == Vector(1, 1, 1)); }
  Strength scale(Strength const&, bool hasDisplayLevel) const;

  void addUndo(Int32 type, BaseList2D&) const;
  bool bakeObject(BaseObject&);
  bool bakeTarvLight(BaseObject&);
  void bakeSky(BaseObject&);
  bool bakeMaterials(BaseObject&, bool withSurfaceColors);
  void bakeMaterial(BaseMaterial&, bool withSurfaceColors);
  void bakeChannel(BaseMaterial&, ColorMapIdSet const&, bool glows);
  void bakeTexture(BaseMaterial&, ColorMapIdSet const&, BaseShader*);

  BaseDocument& mDocument;
  Vector const mColor;
  double const mIntensity;
  bool const mIsDisplay;  // how the document stores colours
  UndoHandleRef const mUndo;
  std::unordered_set<BaseList2D const*> mBaked;
};

}
