#pragma once

#include <set>
#include <unordered_map>

#include "foundation/Guarded.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/utils/MapProperties.h"
#include "renderer/materials/MaterialSlot.h"

namespace Kestal::Nubrix {

namespace Detail {
enum class MaterialPoolSpecialMap : int { Fallback = 0 };
}

String describeShader(BaseShader&);  // begins messages to the user: "The shader Bitmap of Wood"

// The core map of every host shader that a frame uses, built once, and a register of all maps that reach into the pool:
// when the frame ends they are told to let go, since core materials may keep them longer. Any thread.
class ShaderMaps : public Noncopyable {
 public:
  explicit ShaderMaps(MaterialPool&);
  ~ShaderMaps();
  void setDocument(BaseDocument*);  // where the shaders of `storeManualShader` belong
  void reset();                     // end of a frame

  // Later requests for a shader get the map of the first one, whatever they pass.
  EntityHolder<IMap> getShader(BaseShader*, BaseThread*, Flags<ShaderFlag>, MapProperties);
  EntityHolder<IMap> getSpecialMap(Detail::MaterialPoolSpecialMap) const { return mFallbackMap; }
  void removeShader(BaseShader*);                      // built anew with the next request; a key, maybe without a map
  void storeManualShader(BaseShader*, BaseMaterial*);  // takes the shader, which was made for the material
  void freeManualShaders(BaseMaterial*);               // it is built anew, or gone

  bool hasHostMaps();                                  // that ask the host while they are evaluated

  void addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const&);
  void removeAuxiliaryMap(AuxiliaryCinemaMap*);

 private:
  struct ShaderSlot {
    EntityHolder<IMap> map;
    bool building = false;  // asked for again: the shader links itself
    bool isCircleReported = false;
    MapProperties properties;
    Flags<ShaderFlag> flags;
  };
  EntityHolder<IMap> buildShaderMap(BaseShader&, BaseThread*, ShaderSlot const&);
  void warnOnce(String const&);  // conversions copy shaders, and all copies have the same to say
  void detachSlotShaderFromContext(ShaderSlot&);
  void detachAuxiliaryMaps();

  MaterialPool& mPool;
  EntityHolder<IMap> mFallbackMap;
  // Locked while a map is built, too: shaders ask for the maps of those inside them.
  Guarded<std::unordered_map<BaseShader*, ShaderSlot>, RecursiveLock> mSlots;
  Guarded<std::unordered_map<AuxiliaryCinemaMap const*, WeakEntityHolder<AuxiliaryCinemaMap>>> mAuxiliaryMaps;
  Guarded<std::set<String>> mWarnings;
  GeListHead* mManualShaderList = nullptr;  // owned
  std::unordered_multimap<BaseMaterial*, BaseShader*> mManualShaders;
};

}
