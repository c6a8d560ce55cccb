#pragma once

#include "cinema/ShaderSampling.h"
#include "kestal/Entity.h"
#include "nubrix/Forward.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// Base of core maps that read host data. They belong to the frame of one material pool; when it ends, the pool detaches
// them, and from then on they touch neither the pool nor the host.
class AbstractCinemaMap : public IMap {
 public:
  static String const& CLASS_NAME;
  enum class MapVariation : int { Default = 0 };

  virtual Vector evalOutput(ChannelData&) const;  // sampled by the host; black
  virtual EntityHolder<IMap> getMapVariation(MapVariation, SharedPtr<VirtualTexData>) const;
  virtual void detachFromRenderContext(MaterialPool*);
  bool isDetached() const { return mDetached; }

  void prepareForRendering() const override {}
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }

 protected:
  bool mDetached = false;
};

// A map that the pool finds again through its registry, to detach it.
class AuxiliaryCinemaMap : public AbstractCinemaMap {
 public:
  static String const& CLASS_NAME;
  ~AuxiliaryCinemaMap() override;
  void detachFromRenderContext(MaterialPool*) override;

  // Makes the map and registers it with the pool that it refers to.
  template<class T, class... A> static EntityHolder<T> construct(A&&... arguments) {
    EntityHolder<T> map = makeEntity<T>(std::forward<A>(arguments)...);
    registerWithPool(map);
    return map;
  }

 protected:
  explicit AuxiliaryCinemaMap(MaterialPool* pool) : mPool(pool) {}
  static void registerWithPool(EntityHolder<AuxiliaryCinemaMap> const&);
  MaterialPool* mPool;
};

}
