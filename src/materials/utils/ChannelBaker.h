#pragma once

#include "cinema/ShaderSampling.h"
#include "kestal/Color.h"

// A colour or opacity as the host's viewport shows it: a constant, or texture x scale + add.
struct NubrixChannelProperties {
  Kestal::Rgb color, add, scale{1, 1, 1, 1};
  float monoAdd = 0, monoScale = 1;
  BaseShader* shader = nullptr;
};

// Mixes channels into the picture that the host's viewport shows of a material. Not built yet: it draws nothing.
class ChannelBaker : public InitRenderStruct {
 public:
  enum Result : Int32 { Done = 0, Failed = 1, AssetMissing = 2, UserBreak = 6 };
  Int32 AddShader(NubrixChannelProperties const& /* color */, NubrixChannelProperties const& /* alpha */,
                  double /* weight */) {
    return Failed;
  }
};
