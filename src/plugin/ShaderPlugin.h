#pragma once

#include "cinema/BaseLink.h"
#include "cinema/BaseShader.h"
#include "cinema/ShaderData.h"
#include "foundation/StaticStack.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "materials/utils/MaterialImporter.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "tintora/IMap.h"
#include "utils/Defaults.h"

// Base of the renderer's shader nodes. Most only make a map of their parameters, in `makeMap`: it serves renders and
// the host's previews. Those that differ override `buildMap`, which makes the core's map, or
// `initializeExternalRender`, which prepares sampling by the host.
class BaseNubrixShader : public PanelNode<ShaderData> {
 public:
  static constexpr Int32 CORE_BUILD_MARK = 1035404;  // of volume data whose custom pointer is a BuildShaderData

  // What the material pool tells a map builder.
  struct BuildShaderData {
    BaseDocument* document = nullptr;
    Kestal::Nubrix::MaterialPool* pool = nullptr;
    Kestal::Flags<Kestal::Nubrix::ShaderFlag> flags;
    BaseThread* thread = nullptr;
    Kestal::Nubrix::MapProperties properties;
  };

  // What the parameters of one shader name, as maps for whoever asks: the core, or the host for its previews.
  class Inputs {
   public:
    Inputs(BaseContainer const& parameters, BuildShaderData const& request)
        : parameters(parameters), request(request) {}
    virtual ~Inputs() = default;
    // A linked shader; black without one.
    virtual Kestal::ColorOrMap getTexture(Int32 linkId, Kestal::Flags<Kestal::Nubrix::ShaderFlag>) = 0;
    Kestal::ColorOrMap getTexture(Int32 linkId) { return getTexture(linkId, request.flags); }
    // A colour or number mixed with a texture. Display colours become linear unless the shader, or this one input, is
    // asked for plain numbers.
    Kestal::ColorOrMap getSlot(Kestal::Nubrix::ColorMapIdSet const& ids,
                               Kestal::Flags<Kestal::Nubrix::ShaderFlag> more = {}) {
      return getParts(ids, more).toColorOrMap(Kestal::Nubrix::C4DColorMixedMapSlot::ConversionFlag::Simplify);
    }
    // The same, for maps that use its parts in their own way.
    virtual Kestal::Nubrix::C4DColorMixedMapSlot getParts(Kestal::Nubrix::ColorMapIdSet const&,
                                                          Kestal::Flags<Kestal::Nubrix::ShaderFlag> more = {}) = 0;

    BaseContainer const& parameters;
    BuildShaderData const request;  // the host's has only the document
  };

  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Int32 InitRender(BaseShader*, InitRenderStruct const&) override;
  void FreeRender(BaseShader*) override;
  Vector Output(BaseShader*, ChannelData*) override;
  Int32 GetRenderInfo(BaseShader*) override;

  virtual Kestal::EntityHolder<Kestal::IMap> makeMap(Inputs&) { return {}; }
  virtual Kestal::EntityHolder<Kestal::IMap> buildMap(BuildShaderData const&);
  void prepareForCore(BuildShaderData const&);  // inside a host shader; nothing when it is ready
  virtual Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&);
  virtual int defaultSubshaderId() const;  // the texture that a shader put before another one takes over; -1: none
  // Whether the map needs more than texture coordinates: previews then tell it what the host knows of the surface.
  virtual bool looksAtSurface() const { return false; }
  // Whether its inputs are colours whatever the map is wanted for, also in channels that hold amounts.
  virtual bool takesColors() const { return false; }
  // Whether it shows nothing but a texture: then it is no use to the host when that cannot be sampled.
  virtual bool needsTexture() const { return false; }

  static bool isNubrixShaderPluginId(int id);
  static bool isNubrixShader(BaseShader*);
  static bool isNubrixShader(C4DAtom*);
  static BaseNubrixShader* nubrixShaderCast(BaseShader*);  // null: another shader
  static BaseNubrixShader* nubrixShaderCast(C4DAtom*);
  static BuildShaderData* getInitData(InitRenderStruct const&);  // null unless the core initialises the shader
  static Kestal::StaticStack<int, 32> registeredShaders;

 protected:
  class CoreInputs;
  class HostInputs;
  BaseShader* initializeSubshader(BaseShader*, int id, InitRenderStruct const&);
  Kestal::EntityHolder<Kestal::Nubrix::ExternalColorMixMap> initializeExternalMixBlock(
      BaseShader*, InitRenderStruct const&, Kestal::Nubrix::ColorMapIdSet const&);

  Kestal::ColorOrMap::Evaluator mEvaluator{Kestal::ColorOrMap()};  // black
  Kestal::EntityHolder<Kestal::Nubrix::AbstractCinemaMap> mExternalMap;
  struct Subshader {
    BaseShader* shader;
    BaseLink link;  // tells whether it still is there: an edit may have removed it meanwhile
  };
  Kestal::Stack<Subshader> mSubshaders;  // initialised for host sampling, released in FreeRender
};

// Layer between a shader class and its host registration. What the class may have, public and static: DEFAULTS, a table
// of what its parameters hold at first; `importShader`, which makes such a shader from a core map of the kind it takes.
template<class T, Int32 id> class NubrixShaderPlugin : public NubrixNodePlugin<T, BaseNubrixShader, id> {
 public:
  Bool Init(GeListNode* node) override {
    if constexpr (requires { T::DEFAULTS; }) {
      if (!node) return false;
      Kestal::Nubrix::setDefaults(*static_cast<BaseShader*>(node)->GetDataInstance(), T::DEFAULTS);
    }
    return BaseNubrixShader::Init(node);
  }
  static Bool registerShader(char const* description, Int32 diskLevel, Int32 info = 0) {
    if constexpr (requires { &T::importShader; }) Kestal::Nubrix::MaterialImporter::registerImporter(&T::importShader);
    if (!NubrixNodePlugin<T, BaseNubrixShader, id>::registerPlugin(description, diskLevel, info)) return false;
    if (!BaseNubrixShader::isNubrixShaderPluginId(id)) BaseNubrixShader::registeredShaders.push_back(id);
    return true;
  }
};

// A core map that stands in for a host shader. Registered objects live for the process.
class BaseNubrixShaderReplacement {
 public:
  virtual ~BaseNubrixShaderReplacement() = default;
  virtual bool canReplace(BaseShader*, Kestal::Nubrix::MapProperties) const = 0;
  virtual Kestal::EntityHolder<Kestal::IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const = 0;
  static BaseNubrixShaderReplacement* findReplacement(BaseShader*, Kestal::Nubrix::MapProperties);
  static Kestal::StaticStack<BaseNubrixShaderReplacement*, 32> replacements;
};
template<class T> class NubrixShaderReplacement : public BaseNubrixShaderReplacement, public CustomNubrixPlugin {
 public:
  static Bool registerPlugin() {  // once for all starts in one process
    static bool const isRegistered = [] {
      static T replacement;
      replacements.push_back(&replacement);
      return true;
    }();
    return isRegistered;
  }
};
