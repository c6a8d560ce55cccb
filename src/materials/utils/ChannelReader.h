/*
 * Turns parameter ids into slots that the core can use. The public readers differ in which ids
 * they pass, how value and texture mix, and whether colours are converted; they end in the private
 * read(), which adds the pool, the container and the thread. Media and displacements build on the
 * same rules.
 */
#pragma once

#include "materials/utils/C4DColorMixedMapSlot.h"
#include "nubrixcore/MaterialData.h"

namespace Kestal::Nubrix {

// Reads the channels of one material for the core.
class ChannelReader {
 public:
  // Pool and container are kept as references, so both must outlive the reader.
  ChannelReader(MaterialPool& pool, BaseContainer const& parameters, BaseThread* thread)
      : mPool(pool), mParameters(parameters), mThread(thread) {}

  BaseContainer const& getParameters() const { return mParameters; }

  // Display colours become linear.
  C4DColorMixedMapSlot readColor(ColorMapIdSet const& ids) const { return read(ids, ShaderFlag::InitializeShader); }
  C4DColorMixedMapSlot readColor(ColorChannel const& channel) const { return readColor(toIds(channel)); }
  // Colours that are amounts stay as they are stored.
  C4DColorMixedMapSlot readAmounts(ColorMapIdSet const& ids, MapProperties properties = {}) const {
    return read(ids, AS_STORED, properties);
  }
  C4DColorMixedMapSlot readAmounts(ColorChannel const& channel) const { return readAmounts(toIds(channel)); }
  C4DColorMixedMapSlot readOpacity(ColorMapIdSet const& ids) const {
    return readAmounts(ids, {MapProperties::Standard | MapProperties::Opacity});
  }
  C4DColorMixedMapSlot readOpacity(ColorChannel const& channel) const { return readOpacity(toIds(channel)); }
  // A number travels as a colour slot whose colour id is the number's id. Level, amount and mode
  // have no ids here, so the slot type alone says how number and texture mix.
  C4DColorMixedMapSlot readNumber(ValueChannel const& channel, MapSlotType type = MapSlotType::Mixed,
                                  MapProperties properties = {}) const {
    return read({.colorId = channel.value, .shaderId = channel.texture, .slotType = type}, AS_STORED, properties);
  }
  // Numbers that are stored as display values, like greys.
  C4DColorMixedMapSlot readGrey(ValueChannel const& channel, MapSlotType type = MapSlotType::TextureTimesColor) const {
    // Without NoColorConversion, unlike readNumber: this flag is the difference between a grey and
    // a plain number.
    return read({.colorId = channel.value, .shaderId = channel.texture, .slotType = type},
                ShaderFlag::InitializeShader);
  }
  C4DColorMixedMapSlot readIor(ValueChannel const& channel, MapSlotType type = MapSlotType::WhiteToValue) const {
    return readNumber(channel, type, {MapProperties::Standard | MapProperties::RefractionIor});
  }

  // The core asks the colour only how the channels differ, so its brightness counts as depth.
  struct Subsurface {
    MaterialMapSlot color, radius;
  };
  Subsurface readSubsurface(ColorChannel const& colorChannel, ValueChannel const& radiusChannel) const {
    C4DColorMixedMapSlot color = readColor(colorChannel);
    C4DColorMixedMapSlot radius = readNumber(radiusChannel, MapSlotType::TextureTimesColor);
    // Moves the brightness instead of copying it: a colour multiplier of 0.5 goes to the radius,
    // and 1 takes its place in the colour. Left in both, it would count twice. This must happen
    // before the colour is turned into the returned slot.
    radius.scaleColor(std::exchange(color.mMultiplier, 1));
    return {color, radius};
  }

  SimpleMediumParams::MediumParamsData readMedium(MediumChannel const&) const;
  DisplacementMaterialData readDisplacement(DisplacementIdSet const&) const;  // flat without a texture

 private:
  // The shader is still initialized; only the conversion of its colours is left out.
  // readDisplacement passes the same flags to the pool.
  static constexpr Flags<ShaderFlag> AS_STORED = Flags(ShaderFlag::InitializeShader) | ShaderFlag::NoColorConversion;

  // The one place where slots are built, so a change here reaches colours, amounts, numbers and
  // the colours of media alike.
  C4DColorMixedMapSlot read(ColorMapIdSet const& ids, Flags<ShaderFlag> flags, MapProperties properties = {}) const {
    return {mPool, mParameters, ids, flags, mThread, properties};
  }

  MaterialPool& mPool;
  BaseContainer const& mParameters;
  BaseThread* mThread;
};

}
