#pragma once

#include <atomic>

#include "dataobjects/DataObject.h"
#include "tintora/ShadingTypes.h"

namespace Kestal {

class IMap;
class IShadeContext;

// lives for one shading point
class MapCache {
 public:
  static constexpr int CAPACITY = 7;
  Float4 const* find(uint64_t key) const;  // in order of insertion; null: not there
  void add(uint64_t key, Float4 const&);   // ignored when full
  int size() const { return mCount; }

 private:
  struct Entry {
    uint64_t key;
    Float4 value;
  } mEntries[CAPACITY];
  int mCount = 0;
};
// map empty: the constant
struct OptimizedMap {
  RgbAlpha color;
  MonoAlpha mono;
  EntityHolder<IMap> map;
};

// after the entity's operations, in this order
class IMap : public Entity {
 public:
  static String const& CLASS_NAME;
  virtual Optional<OptimizedMap> tryToOptimize() const;  // empty: nothing simpler
  virtual RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const = 0;
  virtual MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const = 0;
  virtual Dir evalBumpImpl(IShadeContext const&, MapCache*) const = 0;
  virtual void prepareForRendering() const = 0;
  // flag, lock, flag again, prepareForRendering, flag: every caller, before its first evaluation
  void ensurePrepared() const;
  void invalidatePreparation() const;

 private:
  mutable std::atomic<bool> mPrepared{false};
  mutable SimpleLock mLock;
};
// adds nothing
namespace Nubrix {
class IInternalMap : public IMap {};
}

struct ColorOrMap {
  Rgb color;
  EntityHolder<IMap> map;
  bool useMap = true;
  ColorOrMap() = default;
  ColorOrMap(Rgb const& color) : color(color) {}
  ColorOrMap(EntityHolder<IMap> map) : map(std::move(map)) {}
  bool hasMap() const { return map && useMap; }
  bool operator==(ColorOrMap const&) const = default;  // the same map entity, colour and switch

  class alignas(16) Evaluator {
   public:
    Evaluator();  // unset: colour floats with the bit pattern 0x7FA00000, mono 0, alpha 0, no map
    explicit Evaluator(ColorOrMap const&);
    RgbAlpha constantColor;
    MonoAlpha constantMono;
    EntityHolder<IMap> map;                                     // empty unless in use
    RgbAlpha evalColor(IShadeContext const&, MapCache*) const;  // map prepared on first use, else the constant
    MonoAlpha evalMono(IShadeContext const&, MapCache*) const;
    Dir evalBump(IShadeContext const&, MapCache*) const;  // zero without map
  };
};
void serializeValue(SerializationVisitor&, ColorOrMap&);

}
