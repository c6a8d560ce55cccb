#pragma once

#include <unordered_map>
#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "kestal/Color.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "materials/utils/SubmaterialList.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// Multiplies the light of objects by a colour and an intensity, in the parameters of lights, skies and glowing
// materials, also of those inside of others. Each of them is changed once, however often it is reached. Materials that
// other objects wear, too, stay theirs: the baked ones get copies. The undo step belongs to the caller. Main thread.
class LightMixBaker : public Noncopyable {
 public:
  LightMixBaker(BaseDocument&, Rgb const& color, float intensity, UndoHandleRef = nullptr);
  // All at once. False: they give no light.
  bool bake(Stack<BaseObject*> const&);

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
  void findForeignMaterials();
  bool bakeObject(BaseObject&);
  bool bakeTarvLight(BaseObject&);
  void bakeSky(BaseObject&);
  void takeMaterialsFromAbove(BaseObject&);
  bool bakeMaterials(BaseObject&, bool withSurfaceColors);
  BaseMaterial* copyMaterial(BaseMaterial&, BaseObject const& wearer) const;
  void bakeMaterial(BaseMaterial&, bool withSurfaceColors);
  void bakeChannel(BaseMaterial&, ColorMapIdSet const&, bool glows);
  void bakeTexture(BaseMaterial&, ColorMapIdSet const&, BaseShader*);

  BaseDocument& mDocument;
  Vector const mColor;
  double const mIntensity;
  bool const mIsDisplay;  // how the document stores colours
  UndoHandleRef const mUndo;
  SubmaterialClosure mForeign{false};                          // materials that other objects wear
  std::unordered_map<BaseMaterial*, BaseMaterial*> mVersions;  // of what the objects wore: itself, or a copy
  std::unordered_set<BaseList2D const*> mBaked;
};

}
