#pragma once

#include "foundation/FlatSet.h"
#include "foundation/Optional.h"
#include "nubrix/utils/ObjectTexData.h"
#include "nubrixcore/Scene.h"

namespace Kestal::Nubrix {

// What shading needs of the host behind a core instance. The instance holds it as its user property KEY.
class InstanceData : public Noncopyable {
 public:
  static constexpr uint64_t KEY = 0x82a2e9f8ee45bf0d;
  static constexpr uint64_t BUFFER_ID_KEY = 0x2ac4c1c8e6cce247, COLOR_KEY = 0x2dd2393af242361b,
                            HASH_KEY = 0x7f1e9b9d4d1d4b35;

  InstanceData(VolumeData&, ManualRayObject const&, GeometryMaterialAssignmentsConverter const&, TexData& fallback);
  explicit InstanceData(RayLight&);
  // New data for a core instance, attached to it with the plain properties that follow from it.
  static SharedPtr<InstanceData> constructAsProperties(IInstance&, ManualRayObject const&, VolumeData&,
                                                       GeometryMaterialAssignmentsConverter const&, TexData& fallback,
                                                       BaseTag* compositingTag);
  static SharedPtr<InstanceData> constructAsProperties(IInstance&, RayLight&, BaseTag* compositingTag);
  // Of the surface that the context shades; null without one.
  static InstanceData const* get(IShadeContext const&);

  TexData* getTexData(IShadeContext const&, ObjectTexDataResolver const&) const;
  TexData* getTexture(int index) const;     // of the host object; null outside its textures
  int getSubmaterialIndex(int slot) const;  // -1 outside the records
  void retrieveC4DHitInfo(IShadeContext const&, ManualRayObject const*& rayObject, RayHitID& hit) const;
  void retrieveC4DHitInfoAndTexData(IShadeContext const&, ObjectTexDataResolver const&,
                                    ManualRayObject const*& rayObject, RayHitID& hit, TexData*& texData) const;
  void updateBufferIds(BaseTag* compositingTag);
  void storeAdditionalProperties(IInstance&) const;
  void storeNumbers(IInstance&) const;  // of what it shows
  uint64_t getInstanceHash() const;
  Optional<bool> getBufferFlag() const { return mBufferFlag; }
  FlatSet<uint32_t> const& getBufferIds() const { return mBufferIds; }

 private:
  void retrieveC4DHitInfoInternal(IShadeContext const&, ManualRayObject const& rayObject, RayHitID& hit) const;

  ManualRayObject const* mRayObject = nullptr;
  RayLight* mLight = nullptr;
  ObjectTexDataCache mTexDataCache;
  FlatSet<uint32_t> mBufferIds;
  Optional<bool> mBufferFlag;
};

}
