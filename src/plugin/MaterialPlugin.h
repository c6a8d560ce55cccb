#pragma once

#include <initializer_list>
#include <memory>
#include <span>

#include "cinema/BaseMaterial.h"
#include "cinema/MaterialData.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeMessages.h"
#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "foundation/StaticStack.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/RawMaterialData.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "utils/ContainerWrapper.h"
#include "utils/Defaults.h"

struct NubrixChannelProperties;  // both: materials/utils/ChannelBaker.h
class ChannelBaker;
namespace Kestal::Nubrix::OpenGL {
class OpenGLPlugin;
}

// A number that its texture multiplies; the number's id is the one before. With the first texture that is linked it
// becomes `whole`, so that the texture shows as it is.
struct TexturedNumber {
  Int32 texture;
  Float whole = 1;
};

// Base of the renderer's material nodes: common parameters, change notifications, previews. A derived material builds
// its core data in `buildMaterial` and its viewport image in `renderGlPreviewImage`; overridden host operations call
// the base's in the end.
class BaseNubrixMaterial : public PanelNode<MaterialData> {
 public:
  struct ConversionOption {
    Kestal::String name;
    Kestal::Function<BaseMaterial*(BaseNubrixMaterial&)> convert;  // a new material, or null
  };

  BaseNubrixMaterial();
  ~BaseNubrixMaterial() override;
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  Int32 GetRenderInfo(BaseMaterial*) override;
  void CalcSurface(BaseMaterial*, VolumeData*) override;
  void CalcAlpha(BaseMaterial*, VolumeData*) override;
  Bool InitGLImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, Int32 colourSpace, Bool linear) override;
  Int32 GlMessage(BaseMaterial*, Int32 type, void* data) override;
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
  // What the viewport shows: a colour and an opacity (black and opaque as passed in) or, of a material that mixes
  // others, what `bakeGlPreview` adds. Its results and those of `renderGlPreviewImage` are the baker's.
  virtual bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                         NubrixChannelProperties& alpha) const;
  virtual int bakeGlPreview(BaseMaterial&, BaseDocument*, ChannelBaker&, double weight) const;
  virtual int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int colourSpace,
                                   bool linear);
  virtual int getPorts(ContainerWrapper) const;
  // What an older version stored, in a document that has been read or merged completely: links resolve. Once for a
  // node.
  virtual void upgradeInDocument(BaseMaterial&, Int32 storedLevel);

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
  virtual std::span<TexturedNumber const> getTexturedNumbers() const { return {}; }
  void setTexturedNumbers(BaseMaterial&);  // as if their textures were linked now
  void processLinkChange(GeListNode*, GeData const& value, TexturedNumber const&);
  void storeUpdateCounters(GeListNode*);
  BaseMaterial* getMaterial() const { return static_cast<BaseMaterial*>(GetNode()); }
  static BaseContainer* getParameters(GeListNode* material) {  // null without a material
    return material ? static_cast<BaseList2D*>(material)->GetDataInstance() : nullptr;
  }

  // Thumbnails: made from a copy, on any thread
  Bool preparePreviewDocument(MatPreviewPrepareScene&);
  Bool renderPreviewInfo(MatPreviewObjectInfo&);
  Bool renderPreview(BaseMaterial&, MatPreviewGenerateImage&);
  Int32 getShownChanges();

  // The viewport's texture
  void updateGlPreviewSize(ContainerWrapper const&, int choice);
  // Each raises the size, up to the largest (0: the host's), to what a linked texture, a linked material or all
  // materials below this one want. The depth limits how far links are followed.
  void shaderGlPreviewSize(BaseMaterial*, int id, int& size, int maxSize, int depth) const;
  void submaterialGlPreviewSize(BaseMaterial*, int id, int& size, int maxSize, int depth) const;
  void submaterialsGlPreviewSize(int& size, int maxSize, int depth) const;
  int getTexturedPreviewSize(BaseMaterial*, std::initializer_list<int> textureIds, int maxSize, int depth) const;

  bool mTextureRemoved = false;
  int mMarkingRun = 0;  // the latest that asked this material
  Kestal::String mIdentity;
  Int32 mUpdateCounter = 0;

 private:
  Kestal::Stack<Int32> hideSwitchedGroups(GeListNode*, Description&);
  void documentEvent(GeListNode*, Int32 event);

  std::unique_ptr<Kestal::Nubrix::OpenGL::OpenGLPlugin> mOpenGL;  // made when a view first asks; R20 and R21 hosts only
  Kestal::Optional<Int32> mStoredLevel;  // of a node just read, until its document is complete
};

// Layer between a material class and its host registration. What the class may have, public and static: DEFAULTS, a
// table of what its parameters hold at first; TEXTURED_NUMBERS; `importMaterial`, which makes such a material from core
// data.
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

 protected:
  std::span<TexturedNumber const> getTexturedNumbers() const override {
    if constexpr (requires { T::TEXTURED_NUMBERS; })
      return T::TEXTURED_NUMBERS;
    else
      return {};
  }
};
