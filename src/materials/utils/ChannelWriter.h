#pragma once

#include "dataobjects/SimpleMediumParams.h"
#include "materials/utils/SlotImport.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// A length of the core in the units of a document, whatever its texture.
inline MaterialMapSlot scaleLength(MaterialMapSlot length, double scale) {
  length.amount *= float(scale);
  return length;
}

// The choice that parameters have: the core adds a mark to those of old materials.
inline AlphaInteraction getAlphaChoice(AlphaInteraction alpha) {
  constexpr int WITHOUT_MARK = 3;
  return AlphaInteraction(int(alpha) & WITHOUT_MARK);
}

// Writes channels of the core into the parameters of a new material: ChannelReader's way back. What differs from
// `without`, the look of a material that lacks the channel, turns the channel's switch on.
class ChannelWriter {
 public:
  ChannelWriter(BaseMaterial& material, BaseDocument* document, ImportSettings const& settings)
      : mMaterial(material), mDocument(document), mSettings(settings) {}

  void writeColor(ColorChannel const& channel, MaterialMapSlot const& slot, Int32 switchId = 0,
                  Rgb const& without = {}) const {
    write(toIds(channel), slot, {}, switchId, without);
  }
  // Colours that are amounts, as they are stored.
  void writeAmounts(ColorChannel const& channel, MaterialMapSlot const& slot, Int32 switchId = 0,
                    Rgb const& without = {}) const {
    write(toIds(channel), slot, MixedMapSlotImportFlag::Linear, switchId, without);
  }
  void writeOpacity(ColorChannel const& channel, MaterialMapSlot const& slot, Int32 switchId) const {
    writeAmounts(channel, slot, switchId, {1, 1, 1});
  }
  void writeNumber(ValueChannel const& channel, MaterialMapSlot const& slot, Int32 switchId = 0,
                   MapSlotType type = MapSlotType::Mixed) const {
    write({.colorId = channel.value, .shaderId = channel.texture, .slotType = type}, slot,
          Flags(MixedMapSlotImportFlag::Linear) | MixedMapSlotImportFlag::Scalar, switchId, {});
  }
  // Numbers that are stored as display values, like greys.
  void writeGrey(ValueChannel const& channel, MaterialMapSlot const& slot,
                 MapSlotType type = MapSlotType::TextureTimesColor) const {
    write({.colorId = channel.value, .shaderId = channel.texture, .slotType = type}, slot,
          MixedMapSlotImportFlag::Scalar, 0, {});
  }
  void writeIor(ValueChannel const& channel, MaterialMapSlot const& slot,
                MapSlotType type = MapSlotType::WhiteToValue) const {
    writeNumber(channel, slot, 0, type);
  }
  // `scale` turns lengths of the core into those of the document.
  void writeMedium(MediumChannel const& channel, SimpleMediumParams::MediumParamsData const& medium,
                   double scale) const {
    BaseContainer& parameters = *mMaterial.GetDataInstance();
    writeAmounts(channel.absorption, medium.attenuationColor.get());
    parameters.SetFloat(channel.distance, medium.attenuationDist.get() * scale);
    writeAmounts(channel.scattering, medium.scatteringAlbedo.get());
    parameters.SetFloat(channel.directionality, medium.meanCosine.get());
    parameters.SetBool(channel.singleScattering, medium.singleScatteringOnly.get());
  }

 private:
  void write(ColorMapIdSet const& ids, MaterialMapSlot const& slot, Flags<MixedMapSlotImportFlag> flags, Int32 switchId,
             Rgb const& without) const {
    C4DColorMixedMapSlot neutral;
    neutral.mColor = without;
    importMixedMapSlot(mMaterial, mDocument, mSettings, C4DColorMixedMapSlot(slot), ids, flags, switchId, neutral);
  }

  BaseMaterial& mMaterial;
  BaseDocument* mDocument;
  ImportSettings mSettings;
};

}
