#pragma once

#include "cinema/BaseShader.h"
#include "cinema/ShaderData.h"
#include "foundation/StaticStack.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "tintora/IMap.h"

// Base of the renderer's shader nodes. `buildMap` makes the core map; `initializeExternalRender` prepares sampling by
// the host.
class BaseNubrixShader : public ShaderData {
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

  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Int32 InitRender(BaseShader*, InitRenderStruct const&) override;
  void FreeRender(BaseShader*) override;
  Vector Output(BaseShader*, ChannelData*) override;
  Int32 GetRenderInfo(BaseShader*) override;

  virtual Kestal::EntityHolder<Kestal::IMap> buildMap(BuildShaderData const&) = 0;
  virtual int defaultSubshaderId() const;  // -1: none
  virtual Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) = 0;

  static bool isNubrixShaderPluginId(int id);
  static bool isNubrixShader(BaseShader*);
  static bool isNubrixShader(C4DAtom*);
  static BaseNubrixShader* nubrixShaderCast(BaseShader*);  // null: another shader
  static BaseNubrixShader* nubrixShaderCast(C4DAtom*);
  static BuildShaderData* getInitData(InitRenderStruct const&);  // null unless the core initialises the shader
  static Kestal::StaticStack<int, 32> registeredShaders;

 protected:
  BaseShader* initializeSubshader(BaseShader*, int id, InitRenderStruct const&);
  Kestal::EntityHolder<Kestal::Nubrix::ExternalColorMixMap> initializeExternalMixBlock(
      BaseShader*, InitRenderStruct const&, Kestal::Nubrix::ColorMapIdSet const&);

  Kestal::ColorOrMap::Evaluator mEvaluator{Kestal::ColorOrMap()};  // black
  Kestal::EntityHolder<Kestal::Nubrix::AbstractCinemaMap> mExternalMap;
  Kestal::Stack<BaseShader*> mSubshaders;  // initialised for host sampling, released in FreeRender
};

// Layer between a shader class and its host registration.
template<class T, Int32 id> class NubrixShaderPlugin : public NubrixNodePlugin<T, BaseNubrixShader, id> {
 public:
  static Bool registerShader(char const* description, Int32 diskLevel, Int32 info) {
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
  static Bool registerPlugin() {
    static T replacement;
    replacements.push_back(&replacement);
    return true;
  }
};
