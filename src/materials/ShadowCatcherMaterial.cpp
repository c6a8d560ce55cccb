// A surface that stands for what is on a photograph, and takes the shadows and reflections of the scene.
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "lights/NubrixSkyObject.h"
#include "materials/ShadowCatcherParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/SubmaterialList.h"
#include "nubrix/utils/VDPool.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "renderer/materials/EnvironmentMaterials.h"
#include "renderer/materials/MaterialDependencies.h"
#include "renderer/utils/NubrixEnviroMap.h"
#include "utils/PanelEntries.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

using namespace ShadowCatcherParameter;
using ProjectMode = ShadowCatcherMtlData::ProjectMode;

// The cast is unchecked, so the caller must already know that the node is an object. The result is
// null when it has no texture tag.
BaseTag* getTextureTag(BaseList2D& object) { return static_cast<BaseObject&>(object).GetTag(NodeType::TextureTag); }

// What a linked material or sky shows around the scene.
class BackdropReader {
 public:
  // Holds references to the catcher, its container and the pool, so a reader may not outlive any
  // of them; buildMaterial makes one on the stack for a single build.
  BackdropReader(BaseMaterial& catcher, MaterialPool& pool, BaseThread* thread)
      : mParameters(*catcher.GetDataInstance()), mCatcher(catcher), mPool(pool), mThread(thread) {
    // The volume data is borrowed from the first shared entry. With no entries it stays null, and
    // linked shaders and materials then read as empty slots.
    auto const& entries = pool.getSharedTls().getEntries();
    if (!entries.empty()) mVolumeData = entries[0].volumeData;
  }

  // Puts the shader on the screen with frontal projection. VirtualTexData takes its mapping as a
  // container plus a set of ids, so a local container with one entry is made for it.
  MaterialMapSlot readShader(Int32 linkId) const {
    BaseList2D* const shader = mParameters.GetLink(linkId, mPool.getDocument(), NodeType::Shader);
    if (!shader || !mVolumeData) return {};
    constexpr Int32 PROJECTION = 1;
    BaseContainer mapping;
    mapping.SetInt32(PROJECTION, TextureProjection::Frontal);
    auto const texData = makeSharedPtr<VirtualTexData>(*mVolumeData, mPool.getDocument(), &mCatcher, mapping,
                                                       VirtualTexData::IdSet{PROJECTION}, nullptr);
    return place(
        ColorOrMap(mPool.getShader(static_cast<BaseShader*>(shader), mThread, ShaderFlag::InitializeShader, {})),
        texData);
  }

  // The mapping ids count for a linked material alone and are looked up in the catcher's own
  // container; an object brings its own texture tag. Objects go to readSky before the volume data
  // is tested, because a sky without a material can be read without it. A missing link or any
  // other node type gives an empty slot.
  MaterialMapSlot readLink(Int32 linkId, EnvironmentMapping const& mapping) const {
    BaseList2D* const linked = mParameters.GetLink(linkId, mPool.getDocument());
    if (!linked) return {};
    if (linked->IsInstanceOf(NodeType::Object)) return readSky(static_cast<BaseObject&>(*linked));
    if (!linked->IsInstanceOf(NodeType::Material) || !mVolumeData) return {};
    auto* const material = static_cast<BaseMaterial*>(linked);
    return readMaterial(material, makeSharedPtr<VirtualTexData>(
                                      *mVolumeData, mPool.getDocument(), material, mParameters,
                                      VirtualTexData::IdSet{mapping.projection, mapping.offsetX, mapping.offsetY,
                                                            mapping.lengthX, mapping.lengthY},
                                      nullptr));
  }

 private:
  // A material on the texture tag wins and is placed by that tag. Without one, an object that is
  // not an ObjectType::Sky gives its object colour, and the renderer's own sky gives the
  // environment that the running scene holds for it.
  MaterialMapSlot readSky(BaseObject& sky) const {
    auto* const tag = static_cast<TextureTag*>(getTextureTag(sky));
    if (BaseMaterial* const material = tag ? tag->GetMaterial(true) : nullptr) {
      if (!mVolumeData) return {};
      // getSubmaterials lists just the two direct links, so a material reached through the tag of
      // a linked object is recorded here as used by the catcher.
      if (MaterialDependencies* const dependencies = mPool.getDependencies())
        dependencies->recordUse(*material, mCatcher);
      return readMaterial(material, makeSharedPtr<VirtualTexData>(*mVolumeData, mPool.getDocument(), tag, true));
    }
    if (sky.GetType() != ObjectType::Sky)
      return ContainerConverter::getObjectNubrixColor(sky, mPool.getDocument(), CinemaColorProfile::Linear);

    // The renderer's own sky is in the scene already.
    auto const* const node = sky.GetNodeData<NubrixSkyObject>();
    RenderSession const* const session = mPool.getSession();
    // A sky of the Material type that gets this far has no material on its tag, so there is
    // nothing to show. Without a session there is no scene to ask for the environment.
    if (!node || !session || node->getEnvironmentType() == NubrixSkyObject::EnvironmentType::Material) return {};
    // The address of the sky object is the key under which the scene is asked for its environment.
    Optional<ColorOrMap> const shown = session->core->getScene().getEnvironment(OpaqueHandle(&sky));
    return shown ? MaterialMapSlot(shown->color, shown->map) : MaterialMapSlot();
  }
  MaterialMapSlot readMaterial(BaseMaterial* material, SharedPtr<VirtualTexData> const& texData) const {
    return place(mPool.getEnvironmentMap(material, mThread).map, texData);
  }
  // A plain colour looks the same under any projection and is passed on as it is; a picture with a
  // map is wrapped together with its texture data. The texture data is tested first, so if it is
  // missing even a plain colour ends as an empty slot.
  static MaterialMapSlot place(ColorOrMap const& picture, SharedPtr<VirtualTexData> const& texData) {
    if (!texData->getTexData()) return {};
    if (!picture.hasMap()) return picture.color;
    return MaterialMapSlot(picture.color, makeEntity<NubrixEnviroMap>(picture, texData));
  }

  BaseContainer const& mParameters;
  BaseMaterial& mCatcher;
  MaterialPool& mPool;
  BaseThread* mThread;
  VolumeData* mVolumeData = nullptr;  // null in pools that know no host
};

// Translates the parameters into the core's ShadowCatcherMtlData. The panel and the build both ask
// findProjection where the picture lies, so that what is greyed out agrees with what buildMaterial
// leaves unread.
class ShadowCatcherMaterial final : public NubrixMaterialPlugin<ShadowCatcherMaterial, MaterialType::ShadowCatcher> {
 public:
  enum : Int32 { Automatic = 3 };  // after the core's projections
  // ReflectsObjectsOnly starts switched on, so a new catcher ignores its environment link until
  // this is turned off.
  static constexpr Default DEFAULTS[] = {{Shading, 1},
                                         {Projection, Automatic},
                                         {BackdropMapping.lengthX, 1.0},
                                         {BackdropMapping.lengthY, 1.0},
                                         {ShadowStrength, 1.0},
                                         {ReflectsObjectsOnly, true},
                                         {ReflectedMapping.lengthX, 1.0},
                                         {ReflectedMapping.lengthY, 1.0},
                                         {IndirectLight, true},
                                         {Reflection.color, ::Vector(1, 1, 1)},
                                         {Reflection.level, 1.0},
                                         {Reflection.amount, 1.0},
                                         {ReflectionIor.value, 1.52},
                                         {ReflectionGlossiness.value, 0.5},
                                         {BumpStrength, 1.0}};
  static constexpr TexturedNumber TEXTURED_NUMBERS[] = {{ReflectionGlossiness.texture}};

  static Bool registerPlugin() {
    getPluginRegister().registerDescription(1057394, "mnubrixshadowcatcher_tooltips");
    return registerMaterial("mnubrixshadowcatcher", 1, 0x1);
  }

  // A texture once took the place of the glossiness.
  void upgradeInDocument(BaseMaterial& material, Int32 storedLevel) override {
    // Materials stored at level 1 or later keep their values; converting them again would change
    // scenes that are already right.
    if (storedLevel <= 0) setTexturedNumbers(material);
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
    BaseContainer const* const c = getParameters(node);
    if (!c) return true;
    // Asking for the material type makes a linked sky count as no link here. The mapping groups
    // thus stay hidden for skies, which are placed by their own tag.
    auto const linksMaterial = [&](Int32 id) {
      return c->GetLink(id, node->GetDocument(), NodeType::Material) != nullptr;
    };
    Int32 const source = c->GetInt32(BackdropSource);
    PanelEntries const entries(*description);
    entries.show(BackdropShader, source == BackdropIsShader);
    entries.show(BackdropLink, source == BackdropIsLink);
    entries.show(BackdropMapping.group, source == BackdropIsLink && linksMaterial(BackdropLink));
    entries.show(ReflectedMapping.group, linksMaterial(EnvironmentLink));
    return true;
  }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // A choice of projection has an effect for a link alone, as findProjection puts a shader on
    // the screen whatever is chosen.
    if (id == Projection) return c.GetInt32(BackdropSource) == BackdropIsLink;
    if (id == ReflectsObjectsOnly) return findProjection(c) == ProjectMode::Screen;
    // Relies on consecutive ids: 18152 for the link, then 18153 to 18158 for ReflectedMapping. A
    // new parameter numbered in between would be greyed out with them. The condition is the one
    // under which buildMaterial reads the environment link, so change both together.
    if (id >= EnvironmentLink && id <= ReflectedMapping.lengthY)
      return !c.GetBool(ReflectsObjectsOnly) && findProjection(c) == ProjectMode::Screen;
    return BaseNubrixMaterial::isEnabled(id, c);
  }

  // Both links take the two kinds of sky and all materials but three. Refusing the catcher's own
  // type keeps a catcher from being linked directly to itself or to another one.
  bool isLinkAllowed(int id, BaseList2D& candidate) const override {
    if (id != BackdropLink && id != EnvironmentLink) return true;
    Int32 const type = candidate.GetType();
    if (!candidate.IsInstanceOf(NodeType::Material)) return type == Osky || type == ObjectType::Sky;
    return type != MaterialType::Portal && type != MaterialType::ShadowCatcher && type != MaterialType::Volume;
  }
  // Both links are listed whatever the source and projection are, even when buildMaterial would
  // not read them.
  void getSubmaterials(SubmaterialList& list, bool) const override {
    for (Int32 const id : {BackdropLink, EnvironmentLink}) list.addLink(getMaterial(), id);
  }

  int getGlPreviewSize(BaseMaterial* material, int maxSize, int depth) const override {
    BaseContainer const* const c = getParameters(material);
    if (!c) return BaseNubrixMaterial::getGlPreviewSize(material, maxSize, depth);
    if (c->GetInt32(BackdropSource) == BackdropIsShader)
      return getTexturedPreviewSize(material, {BackdropShader}, maxSize, depth);
    // A linked backdrop has no texture of its own to measure, so the size starts without one and
    // is then passed on together with the link.
    int size = getTexturedPreviewSize(material, {}, maxSize, depth);
    submaterialGlPreviewSize(material, BackdropLink, size, maxSize, depth);
    return size;
  }
  // What it shows depends on the camera: nothing for a texture.
  int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) override {
    return ChannelBaker::Failed;
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    ChannelReader const channels(*pool, c, thread);
    BackdropReader const backdrops(*material, *pool, thread);

    ShadowCatcherMtlData catcher;
    CommonMtlData common = ContainerConverter::toMtlData(*material);
    // Replaces whatever toMtlData chose, and has to happen before common is handed to the catcher
    // in the next line.
    common.renderElementPropagation = RenderElementPropagation::All;
    catcher.common = common;
    // Any source other than the shader counts as a link here.
    catcher.projectionMap = c.GetInt32(BackdropSource) == BackdropIsShader
                                ? backdrops.readShader(BackdropShader)
                                : backdrops.readLink(BackdropLink, BackdropMapping);
    using Mode = ShadowCatcherMtlData::ShadingMode;
    Int32 const shading = c.GetInt32(Shading);
    // A stored number outside Shadows to Alpha falls back to Shadows, so the cast cannot yield a
    // mode the core does not have.
    catcher.shadingMode = shading >= int(Mode::Shadows) && shading <= int(Mode::Alpha) ? Mode(shading) : Mode::Shadows;
    catcher.projectMode = findProjection(c);
    // The core's general option fields carry the catcher's own settings: floatOption the strength
    // of the shadows, boolOption the indirect light.
    catcher.floatOption = float(c.GetFloat(ShadowStrength));
    catcher.boolOption = bool(c.GetBool(IndirectLight));
    // With reflection off these three fields keep the values that ShadowCatcherMtlData starts
    // with.
    if (c.GetBool(ReflectionOn)) {
      catcher.reflectionColor = channels.readColor(Reflection);
      catcher.reflectionIor = channels.readIor(ReflectionIor);
      catcher.reflectionValue = channels.readNumber(ReflectionGlossiness, MapSlotType::TextureTimesColor);
    }
    BumpData bump;
    // Switched off explicitly and assigned in either case, so that the result does not depend on
    // how BumpData starts out.
    bump.enabled = false;
    if (c.GetBool(BumpOn)) bump = parseC4DBumpSlot(*pool, ContainerWrapper(material), BumpShader, BumpStrength, thread);
    catcher.bump = bump;
    // Reads the environment link for pictures on the screen alone. In the other modes, or when
    // just objects are reflected, overrideEnvironment stays untouched.
    if (catcher.projectMode.get() == ProjectMode::Screen && !c.GetBool(ReflectsObjectsOnly)) {
      catcher.overrideEnvironment = true;
      catcher.environmentMap = backdrops.readLink(EnvironmentLink, ReflectedMapping);
    }
    RawMaterialData result;
    result.data = std::move(catcher);
    return result;
  }

 private:
  // Photographs lie on the screen, what is around the scene stays there.
  ProjectMode findProjection(BaseContainer const& c) const {
    // Decides in order: a shader is on the screen, then an explicit choice counts, and last the
    // mapping of what is linked.
    if (c.GetInt32(BackdropSource) == BackdropIsShader) return ProjectMode::Screen;
    Int32 const chosen = c.GetInt32(Projection);
    // Stored values 0, 1 and 2 are the core's modes and are cast directly. The default 3, like any
    // other number, goes on to the automatic choice below.
    if (chosen >= 0 && chosen < Automatic) return ProjectMode(chosen);
    BaseList2D* const linked = c.GetLink(BackdropLink, GetNode()->GetDocument());
    // Stays 0 if nothing is linked or a linked object has no texture tag. Otherwise it comes from
    // the catcher's own mapping for a material and from the tag for an object.
    Int32 projection = 0;
    if (linked && linked->IsInstanceOf(NodeType::Material))
      projection = c.GetInt32(BackdropMapping.projection);
    else if (BaseTag* const tag = linked && linked->IsInstanceOf(NodeType::Object) ? getTextureTag(*linked) : nullptr)
      projection = tag->GetDataInstance()->GetInt32(TextureParameter::Projection);
    return projection == TextureProjection::Frontal ? ProjectMode::Screen : ProjectMode::Environment;
  }
};

}

// The class sits in an unnamed namespace, so other files reach it through this specialization.
template<> void registerNode<MaterialType::ShadowCatcher>() {
  getPluginRegister().registerNubrixPlugin<ShadowCatcherMaterial>();
}

}
