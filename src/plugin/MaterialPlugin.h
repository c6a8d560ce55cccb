#pragma once

#include "cinema/BaseMaterial.h"
#include "cinema/MaterialData.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeMessages.h"
#include "foundation/Function.h"
#include "foundation/StaticStack.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/RawMaterialData.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "utils/ContainerWrapper.h"
#include "utils/Defaults.h"

struct NubrixChannelProperties;  // materials/utils/ChannelBaker.h

// Base of the renderer's material nodes: common parameters, change notifications, previews. A derived material builds
// its core data in `buildMaterial` and its viewport image in `renderGlPreviewImage`; overridden host operations call
// the base's in the end.
class BaseNubrixMaterial : public MaterialData {
 public:
  struct ConversionOption {
    Kestal::String name;
    Kestal::Function<BaseMaterial*(BaseNubrixMaterial&)> convert;  // a new material, or null
  };

  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  Bool GetDEnabling(GeListNode*, DescID const&, GeData const&, DESCFLAGS_ENABLE, BaseContainer const*) override;
  Int32 GetRenderInfo(BaseMaterial*) override;
  void CalcSurface(BaseMaterial*, VolumeData*) override;
  void CalcAlpha(BaseMaterial*, VolumeData*) override;
  Bool InitGLImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, Int32 colourSpace, Bool linear) override;
  Bool HasEditorTransparency(BaseMaterial*) override;

  virtual bool isGlassMaterial() const;
  virtual bool emitsLight() const;
  virtual Kestal::Stack<ConversionOption> getConversionOptions();
  virtual Kestal::Nubrix::RawMaterialData buildMaterial(BaseMaterial*, Kestal::Nubrix::MaterialPool*,
                                                        BaseThread*) const = 0;
  virtual Kestal::Nubrix::DisplacementMaterialData buildDisplacement(BaseMaterial*, Kestal::Nubrix::MaterialPool*,
                                                                     BaseThread*) const;
  virtual bool isLinkAllowed(int id, BaseList2D& candidate) const;
  virtual void getSubmaterials(Kestal::Nubrix::SubmaterialList&, bool) const;
  virtual void translateSubmaterial(BaseMaterial*, MarkMaterials const&);
  virtual int getGlPreviewSize(BaseMaterial*, int maxSize, int depth) const;
  virtual bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                         NubrixChannelProperties& alpha) const;
  // 0 and 2 count as success
  virtual int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int colourSpace,
                                   bool linear);
  virtual int getPorts(ContainerWrapper) const;

  // The registry changes only during start-up; any thread may ask.
  static bool isNubrixMaterial(BaseMaterial*);
  static bool isNubrixMaterial(C4DAtom*);
  static bool isNubrixMaterialPluginId(int id);
  static BaseNubrixMaterial* nubrixMaterialCast(BaseMaterial*);  // null: another material
  static BaseNubrixMaterial* nubrixMaterialCast(C4DAtom*);
  static Kestal::StaticStack<int, 32> mRegisteredMaterials;

  void markSubmaterials();
  bool isLinkAllowedImpl(BaseMaterial*, int id, GeListNode* candidate);

 protected:
  void processLinkChange(GeListNode*, GeData const& value, int id, Float amount);
  void setValueOnTexture(GeListNode*, int linkId, int valueId, Float value);
  bool isValidLink(BaseLink*, GeListNode*) const;
  void storeUpdateCounters(GeListNode*);
  BaseMaterial* getMaterial() const { return static_cast<BaseMaterial*>(GetNode()); }
  static BaseContainer* getParameters(GeListNode* material) {  // null without a material
    return material ? static_cast<BaseList2D*>(material)->GetDataInstance() : nullptr;
  }

  // Preview pictures (MaterialPluginPreviews.cpp)
  Bool preparePreviewDocument(MatPreviewPrepareScene&);
  Bool renderPreviewInfo(MatPreviewObjectInfo&);
  Bool renderPreview(BaseMaterial&, MatPreviewGenerateImage&);
  void updateGlPreviewSize(ContainerWrapper const&, int choice);

  bool mTextureRemoved = false;
  int mMarkingRun = 0;  // the latest that asked this material
  Kestal::String mIdentity;
  Int32 mUpdateCounter = 0;

 private:
  Kestal::Stack<Int32> hideSwitchedGroups(GeListNode*, Description&);
};

// Layer between a material class and its host registration. What the class may have, public and static: DEFAULTS, a
// table of what its parameters hold at first; `importMaterial`, which makes such a material from core data.
template<class T, Int32 id> class NubrixMaterialPlugin : public NubrixNodePlugin<T, BaseNubrixMaterial, id> {
 public:
  Bool Init(GeListNode* node) override {
    if constexpr (requires { T::DEFAULTS; }) {
      BaseContainer* const parameters = BaseNubrixMaterial::getParameters(node);
      if (!parameters) return false;
      Kestal::Nubrix::setDefaults(*parameters, T::DEFAULTS);
    }
    return BaseNubrixMaterial::Init(node);
  }
  static Bool registerMaterial(char const* description, Int32 diskLevel, Int32 info) {
    if constexpr (requires { &T::importMaterial; })
      Kestal::Nubrix::MaterialImporter::registerImporter(&T::importMaterial);
    if (!NubrixNodePlugin<T, BaseNubrixMaterial, id>::registerPlugin(description, diskLevel, info)) return false;
    if (!BaseNubrixMaterial::isNubrixMaterialPluginId(id)) BaseNubrixMaterial::mRegisteredMaterials.push_back(id);
    return true;
  }
};
