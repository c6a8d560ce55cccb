#pragma once

#include <optional>

#include "cinema/HairLibrary.h"
#include "dataobjects/IMaterialHandle.h"
#include "foundation/Array.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// The hairs that a hair object of the host generated for a frame, with what its material says of each of them.
struct HairStrands : Noncopyable {
  struct Shading {
    float backWeight = 0;  // share of the back light's colour
    float baseScalar = 0;
    bool primaryOn = false, secondaryOn = false;  // reflections off the surface and from inside
    float primaryStrength = 0, secondaryStrength = 0;
    float primaryScalar = 0, secondaryScalar = 0;  // glossiness
    float ior = 1;
  };
  struct Strand {
    ::Vector rootUv, rootNormal, rootPosition;
    int rootPolygon = -1;
    Shading shading;
  };

  HairStrands(HairGuides&, HairMaterialData*, BaseThread*);  // a break leaves it incomplete

  HairGuides& guides;          // like the material data the hair object's, until it generates again
  HairMaterialData* material;  // null: none
  Array<Strand> strands;
  bool opaque = true;
  std::optional<Matrix> surface;  // the place of the object that they grow on; empty: they grow on the hair object
  // In interactive renders
  Hash key = 0;     // other strands have another one
  Hash origin = 0;  // while this stays the same, they would grow as they are; 0: never
};

// Marks a ray object as hair, and holds its strands. Instances share them.
class Hair : public Polymorphic {
 public:
  static constexpr Int32 TAG_MATERIAL = 1000;  // parameter of the host's hair material tag: its material
  explicit Hair(SharedPtr<HairStrands const> strands) : mStrands(std::move(strands)) {}
  HairStrands const& getStrands() const { return *mStrands; }

  static bool isHair(BaseObject const&);  // a hair object, or the dummy in its cache that stands for it in a render
  static bool isHair(RayObject const&);
  static Hair const* get(ManualRayObject const&);  // null: no hair, or none was generated
  // The hair object that stands behind it; null: none.
  static BaseObject* getHair(BaseObject&);
  static BaseObject* getHair(RayObject const&);
  static BaseObject* getSurface(BaseObject&);  // that its hairs grow on; null: no hair, or they grow on the hair object
  // The renderer's material in a tag for the host's hair materials, as conversions leave it there; null: none.
  static BaseMaterial* getConvertedMaterial(BaseObject& hair);
  static bool renderingEnabled(BaseObject& hair);
  static void disableCinemaHair(RenderData&);  // the host's own hair renderer
  static void initializeCompositingFlags(RayObject&);

  static void generateGeometry(RenderFrameData&);  // of all hair objects; before their geometry and materials are built
  // Parses nothing: builds the core's geometry from the hairs that were generated, with their thickness. While the
  // shutter is open it moves as a whole (AnimationPool). False: the object has none.
  static bool parseGeometry(VolumeData&, MaterialPool&, ManualRayObject const&, IGeometryGroup&, BaseThread*);
  // A material of the renderer on the hair object comes before the host's hair material.
  static EntityHolder<IMaterialHandle> createHairMaterial(MaterialPool&, ManualRayObject const&);

 private:
  SharedPtr<HairStrands const> mStrands;
};

}
