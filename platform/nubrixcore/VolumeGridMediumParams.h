#pragma once

#include "dataobjects/SampleInterpolationWithPaths.h"
#include "dataobjects/SimpleMediumParams.h"
#include "kestal/ColorGradient.h"
#include "kestal/Curve.h"
#include "nubrixcore/OpenVdb.h"

namespace Kestal::Nubrix {

class VolumeGridMediumParams : public EntityClass<VolumeGridMediumParams, IMediumParams> {
 public:
  enum class MotionBlurMode : int { Disabled, Simple, VelocityBased };
  // 0 the "constant" pseudo-grid (value 1 inside the box), 1 a grid of the file
  struct SelectedGrid {
    int kind = 0;
    String name;
  };
  struct DataMapping {
    bool enabled = false;
    SelectedGrid grid;
    int mode = 0;
    ColorGradient gradient;
    Curve curve;
    float scale = 1, multiplier = 1;
    Rgb tint{1, 1, 1}, mapColor{1, 1, 1, 1};
    EntityHolder<IMap> map;
    bool flag = false;
    bool operator==(DataMapping const&) const;
  };
  // How long the shutter is open, in frames of the document from the picture's moment; of no length: nothing is blurred
  struct MotionBlurInterval : DataObject<MotionBlurInterval> {
    Property<float> start{"start", 0};
    Property<float> end{"end", 0};
  };
  struct VolumeGridMediumParamsData : DataObject<VolumeGridMediumParamsData> {
    Property<SampleInterpolationWithPaths> sampleInterpolation{"sampleInterpolation"};
    Property<DataMapping> emission{"emission"};
    Property<float> emissionTemperature{"emissionTemperature", 3600};
    Property<DataMapping> scattering{"scattering"};
    Property<float> meanCosine{"meanCosine", 0};
    Property<bool> multipleScattering{"multipleScattering", true};
    Property<DataMapping> absorption{"absorption"};
    Property<OpenVdbFile::InterpolationType> interpolation{"interpolation", OpenVdbFile::InterpolationType::Linear};
    Property<bool> flipYz{"flipYz", false};
    Property<float> stepScale{"stepScale", 1};
    Property<MotionBlurMode> motionBlurMode{"motionBlurMode", MotionBlurMode::Simple};
    Property<String> velocityGrid{"velocityGrid"};
    Property<float> velocityScale{"velocityScale", 1};
    Property<float> inverseSpeed{"inverseSpeed", 1};
    Property<MotionBlurInterval> motionBlurInterval{"motionBlurInterval"};
    // Simple: the files that are shown one after the other meanwhile, and when, also in frames. Between two they blend.
    // None: all the time the picture's own.
    ListProperty<Io::Path> passingFiles{"passingFiles"};
    ListProperty<float> passingTimes{"passingTimes"};
  } data;
};
uint64_t getHash(VolumeGridMediumParams::DataMapping const&);
void serializeValue(SerializationVisitor&, VolumeGridMediumParams::DataMapping&);

}
