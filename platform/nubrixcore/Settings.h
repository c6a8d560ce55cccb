#pragma once

#include "foundation/Function.h"
#include "foundation/Variant.h"
#include "kestal/Color.h"
#include "nubrixcore/SettingIds.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// codes below 507 = plain values
enum class PropertyType : int {
  Int = 107,
  Float = 207,
  Bool = 307,
  Vec3 = 407,
  String = 507,
  Empty = 666,
  Vec2Array = 807,
  BoolArray = 907,
  FloatArray = 1007,
  RgbArray = 1107
};

// value type; different types are unequal
class Property {
 public:
  Property() = default;  // Empty
  Property(int);
  Property(float);
  Property(bool);
  Property(Rgb const&);
  Property(Dir const&);  // both Vec3
  Property(String);
  Property(char const*);
  Property(Io::Path const&);
  Property(Stack<Vector2>);
  Property(Stack<bool>);
  Property(Stack<float>);
  Property(Stack<Rgb>);
  PropertyType getType() const;
  int toInt() const;  // this and the next two: between the three plain number types; another type: Exception
  float toFloat() const;
  bool toBool() const;
  Rgb toRgb() const;
  Dir toDir() const;  // the three numbers as they are
  String toString() const;
  ArrayView<Vector2 const> toVec2Array() const;  // this and the next three: empty for another type
  ArrayView<bool const> toBoolArray() const;
  ArrayView<float const> toFloatArray() const;
  ArrayView<Rgb const> toRgbArray() const;
  bool operator==(Property const&) const = default;

 private:
  Variant<int, float, bool, Dir, String, Stack<Vector2>, Stack<bool>, Stack<float>, Stack<Rgb>> mValue;
};

// virtual operations in this order
class ISettings {
 public:
  virtual ~ISettings() = default;
  virtual Property get(int id) const = 0;
  virtual void set(int id, Property const& value) = 0;
  virtual bool isGlobalProperty(int id) const { return false; }
  int getRandomSeed() const { return get(Setting::RandomSeed).toInt(); }
};

struct PropertyDescriptor {
  PropertyType type = PropertyType::Empty;
  int id = 0;
  String name;
  Property defaultValue, minimum, maximum;  // an absent bound is Empty; the three are the "per-mode" values 0, 1, 2
  static PropertyDescriptor const* get(int id);                             // null: unknown id
  static void enumerate(Function<void(PropertyDescriptor const&)> const&);  // ascending ids
  // the UI framework passes the plug-in's own list; known ids are ignored
  static void addDescriptors(ArrayView<PropertyDescriptor const>);
};

}
