/*
 * Decides whether two data objects of one type would look alike, and reports each property that
 * differs as a failure of the running test. `expect` walks the layout and hands values of the
 * listed types to `isSame`, which goes down through arrays and groups and calls `expect` again for
 * nested data objects, so that the traces name the whole path. Properties of other types are
 * compared by their stored values.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "dataobjects/MaterialHandles.h"
#include "dataobjects/PropertyAccess.h"
#include "nubrixcore/MaterialData.h"
#include "tintora/testing/FixedShadeContext.h"

// Compares materials of the core: textures by what they show at twenty points, since they need not be the same ones.
class SameLook {
 public:
  using PickPoint = std::function<Kestal::FixedShadeContext()>;
  // The default gives an equal context twenty times, which is enough for constant colours.
  // Textures that vary need a function that picks another point at each call.
  explicit SameLook(PickPoint pickPoint = [] { return Kestal::FixedShadeContext(); }) : mPickPoint(pickPoint) {}

  // `b` must have the properties of `a`, since its value is dereferenced without asking whether it
  // is there.
  void expect(Kestal::GenericDataObject const& a, Kestal::GenericDataObject const& b) const {
    using namespace Kestal;
    using namespace Kestal::Nubrix;
    for (auto const& property : a.getTypeDefinition()->getLayout().properties) {
      SCOPED_TRACE(property->name.toUtf8());
      bool isCompared = false, same = true;
      auto const compare = [&]<class T>(std::type_identity<T>) {
        if (auto const value = a.getValue<T>(property->name)) {
          isCompared = true;
          same = isSame(*value, *b.getValue<T>(property->name));
        }
      };
      [&]<class... T>(std::type_identity<std::tuple<T...>>) {
        (compare(std::type_identity<T>()), ...);
      }(std::type_identity<
          std::tuple<float, Dir, Rgb, MaterialMapSlot, ColorOrMap, CommonMtlData, EmissionData, BumpData,
                     DisplacementMaterialData, EntityHolder<IMediumParams>,
                     StaticArray<SkinMtlData::SubsurfaceLayer, 3>, StaticArray<SkinMtlData::ReflectionLayer, 2>>>());
      if (!isCompared) same = property->storedType->valuesEqual(a.getValueData(*property), b.getValueData(*property));
      EXPECT_TRUE(same);
    }
  }

 private:
  template<class T> bool isSame(T const& a, T const& b) const {
    using namespace Kestal;
    if constexpr (requires { typename T::Evaluator; }) {
      typename T::Evaluator const first(a), second(b);
      for (int point = 0; point < 20; ++point) {
        // Both evaluators get the same context; picking one for each would compare different
        // points.
        FixedShadeContext const context = mPickPoint();
        auto const x = getRgb(first.evalColor(context, nullptr)), y = getRgb(second.evalColor(context, nullptr));
        if (std::max({std::abs(x.r - y.r), std::abs(x.g - y.g), std::abs(x.b - y.b)}) > 1e-3f) return false;
      }
      return true;
    } else if constexpr (requires { a.valueA; }) {
      return isSame(a.amount, b.amount) && isSame(a.valueA, b.valueA) && isSame(a.valueB, b.valueB);
    } else if constexpr (requires { a.radius; }) {
      return isSame(a.amount, b.amount) && isSame(a.color, b.color) && isSame(a.radius, b.radius);
    } else if constexpr (requires { a.begin(); }) {
      return std::equal(a.begin(), a.end(), b.begin(), [&](auto& x, auto& y) { return isSame(x, y); });
    } else if constexpr (std::is_same_v<T, float>) {
      // The tolerance is relative above 1 and absolute below: 1000 may be off by 0.1, but 0.01 by
      // 0.0001.
      return std::abs(a - b) <= 1e-4f * std::max(1.f, std::abs(a));
    } else if constexpr (std::is_same_v<T, Dir>) {
      return isSame(a.x, b.x) && isSame(a.y, b.y) && isSame(a.z, b.z);
    } else if constexpr (std::is_same_v<T, Rgb>) {
      return isSame(a.r, b.r) && isSame(a.g, b.g) && isSame(a.b, b.b);
    } else if constexpr (std::is_same_v<T, EntityHolder<Nubrix::IMediumParams>>) {
      // Differences inside are reported by `expect`; the result says just whether both or neither
      // are there.
      if (a && b) expect(*a->getDataObject(), *b->getDataObject());
      return bool(a) == bool(b);
    } else {
      // Two groups without effect pass, whatever else they hold. Otherwise `expect` reports what
      // differs, so the result is true either way.
      if (hasEffect(a) || hasEffect(b)) expect(asGeneric(const_cast<T&>(a)), asGeneric(const_cast<T&>(b)));
      return true;
    }
  }
  template<class T> static bool hasEffect(T const& group) {
    // A group with an intensity acts when it is enabled and has a map, one with levels when either
    // level is not zero.
    if constexpr (requires { group.intensity; }) return group.enabled.get() && group.map.get().hasMap();
    if constexpr (requires { group.minLevel; }) return group.minLevel.get() != 0 || group.maxLevel.get() != 0;
    return true;
  }
  static Kestal::Rgb getRgb(Kestal::Rgb const& color) { return color; }
  static Kestal::Rgb getRgb(Kestal::RgbAlpha const& color) { return color.getRgb(); }

  PickPoint const mPickPoint;
};
