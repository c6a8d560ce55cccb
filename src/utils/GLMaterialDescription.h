/*
 * Keeps the shader uniforms of a material in five groups and takes them through declaring, handle
 * lookup, writing and reading. GlAttributes holds the loops for all groups; a group derives from
 * it with itself as the argument and supplies the list of its members. Declaring stores the name
 * that the factory answers, the lookup turns that name into a handle, and writing and reading
 * carry just the handles. So setUniformParameters comes before setHandles, and read alone leaves
 * the names empty.
 */
#pragma once

#include <array>
#include <string>

#include "cinema/GlMaterial.h"

// The uniforms of the program that shows general materials in views. The host keeps one description for each program.
namespace Kestal::Nubrix::OpenGL {

// The wished name is only a request: lookups go by `name`, the factory's answer to it.
struct GlAttribute {
  char const* wished;
  GlUniformParamType type;
  std::string name = {};  // that the host gave it; empty until declared
  Int64 handle = 0;       // for setting values
};

std::string getRealUniformName(GlProgramFactory&, GlProgramType, GlUniformParamType, char const* name);

// A group of uniforms. `getAttributes` lists them in the order of their declaration, `getStored` as they are stored.
template<class Data> class GlAttributes {
 public:
  void setNamesOfUniforms(GlProgramFactory& factory) {
    // The group's list decides who takes part: a member missing from getAttributes gets neither
    // name nor handle.
    for (GlAttribute* const each : Data::getAttributes(self()))
      each->name = getRealUniformName(factory, GlProgramType::Fragment, each->type, each->wished);
  }
  // Needs the names from setNamesOfUniforms; before that, each lookup would ask for an empty name.
  void addHandles(GlProgramFactory& factory) {
    for (GlAttribute* const each : Data::getAttributes(self()))
      each->handle = factory.GetParameterHandle(GlProgramType::Fragment, each->name.c_str());
  }
  // Both end at the first failure and answer false then.
  bool write(GlWriteDescriptionData& data) const {
    for (GlAttribute const* const each : Data::getStored(self()))
      if (!GlProgramFactory::WriteParameter(&data, each->handle)) return false;
    return true;
  }
  bool read(GlReadDescriptionData& data) {
    // Must walk the same list as write, since only the order tells which handle belongs to which
    // member. Handles read before a failure stay changed.
    for (GlAttribute* const each : Data::getStored(self()))
      if (!GlProgramFactory::ReadParameter(&data, each->handle)) return false;
    return true;
  }
  // Stored order is declared order unless a group defines its own getStored. That one hides this
  // one, because the loops call it through Data.
  static auto getStored(auto& data) { return Data::getAttributes(data); }

 private:
  // The cast holds because each group derives from this class with itself as Data.
  Data& self() { return static_cast<Data&>(*this); }
  Data const& self() const { return static_cast<Data const&>(*this); }
};

struct DiffuseData : GlAttributes<DiffuseData> {
  GlAttribute color{"NbrDiffCol", GlUniformParamType::FourFloats};
  GlAttribute texture{"NbrDiffTex", GlUniformParamType::Texture2D};
  GlAttribute level{"NbrDiffColLvl", GlUniformParamType::OneFloat};
  GlAttribute mixMode{"NbrDiffMixMode", GlUniformParamType::OneInteger};
  GlAttribute mixValue{"NbrDiffMixVal", GlUniformParamType::OneFloat};
  // Taking the group as auto& lets one function serve both: write gets pointers to const members,
  // the other steps pointers they can change.
  static auto getAttributes(auto& d) { return std::array{&d.color, &d.texture, &d.level, &d.mixMode, &d.mixValue}; }
};

struct TranslucencyData : GlAttributes<TranslucencyData> {
  GlAttribute level{"NbrTranLvl", GlUniformParamType::OneFloat};
  GlAttribute texture{"NbrTranLvlTex", GlUniformParamType::Texture2D};
  GlAttribute color{"NbrTranCol", GlUniformParamType::FourFloats};
  static auto getAttributes(auto& d) { return std::array{&d.level, &d.texture, &d.color}; }
};

struct ReflectanceData : GlAttributes<ReflectanceData> {
  GlAttribute color{"NbrReflCol", GlUniformParamType::FourFloats};
  GlAttribute texture{"NbrReflTex", GlUniformParamType::Texture2D};
  GlAttribute glossiness{"NbrReflGloVal", GlUniformParamType::OneFloat};
  GlAttribute glossinessTexture{"NbrReflGloTex", GlUniformParamType::Texture2D};
  GlAttribute mixMode{"NbrReflMixMode", GlUniformParamType::OneInteger};
  GlAttribute mixValue{"NbrReflMixVal", GlUniformParamType::OneFloat};
  static auto getAttributes(auto& d) {
    return std::array{&d.color, &d.texture, &d.glossiness, &d.glossinessTexture, &d.mixMode, &d.mixValue};
  }
  // Each texture stands before its value here, unlike in getAttributes. If this order changed,
  // data written earlier would be read into the wrong members, such as the texture's handle into
  // the colour.
  static auto getStored(auto& d) {
    return std::array{&d.texture, &d.color, &d.glossinessTexture, &d.glossiness, &d.mixMode, &d.mixValue};
  }
};

struct AlphaData : GlAttributes<AlphaData> {
  GlAttribute color{"NbrAlpCol", GlUniformParamType::FourFloats};
  GlAttribute texture{"NbrAlpTex", GlUniformParamType::Texture2D};
  GlAttribute level{"NbrAlpColLvl", GlUniformParamType::OneFloat};
  GlAttribute mixMode{"NbrAlpMixMode", GlUniformParamType::OneInteger};
  GlAttribute mixValue{"NbrAlpMixVal", GlUniformParamType::OneFloat};
  static auto getAttributes(auto& d) { return std::array{&d.color, &d.texture, &d.level, &d.mixMode, &d.mixValue}; }
};

struct FlagData : GlAttributes<FlagData> {
  GlAttribute texture{"NbrTexFlagInt", GlUniformParamType::OneInteger};   // the textures in use, by GLTextureType
  GlAttribute program{"NbrProgFlagInt", GlUniformParamType::OneInteger};  // bit 0: the enhanced mode
  static auto getAttributes(auto& d) { return std::array{&d.texture, &d.program}; }
};

class GLMaterialDescription {
 public:
  DiffuseData diffuse;
  TranslucencyData translucency;
  ReflectanceData reflectance;
  AlphaData alpha;
  FlagData flags;

  void setUniformParameters(GlProgramFactory&);  // declares them all
  void setHandles(GlProgramFactory&);
  bool write(GlWriteDescriptionData&) const;  // the handles, in an order that stays
  bool read(GlReadDescriptionData&);
};

}
