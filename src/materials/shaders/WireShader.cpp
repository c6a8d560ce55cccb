// Draws the edges and corners of a mesh.
#include "cinema/BaseDocument.h"
#include "cinema/NodeMessages.h"
#include "cinema/ShaderSampling.h"
#include "materials/maps/SimpleMaps.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/WireframeMap.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 Edges = 11102, AllEdges = 11114, Corners = 11103, Roundness = 11115;
constexpr Int32 InPixels = 11106, EdgePixels = 11107, CornerPixels = 11108;
constexpr Int32 InWorld = 11109, EdgeWidth = 11110, CornerWidth = 11111;
constexpr Int32 EdgeColor = 11101, EdgeTexture = 11116, MixMode = 11117, MixAmount = 11118;
constexpr Int32 SurfaceColor = 11104, CornerColor = 11105;
// The order follows ColorMapIdSet: colour, texture, multiplier, mix mode, mix amount. The 0 says
// there is no multiplier parameter, so the multiplier of a slot read with these ids stays at 1.
constexpr ColorMapIdSet EDGES{EdgeColor, EdgeTexture, 0, MixMode, MixAmount};

class WireShader final : public NubrixShaderPlugin<WireShader, ShaderType::Wire> {
 public:
  static constexpr Default DEFAULTS[] = {{EdgeColor, ::Vector(1, 1, 1)},
                                         {MixAmount, 1.0},
                                         {SurfaceColor, ::Vector(0.5, 0.5, 0.5)},
                                         {CornerColor, ::Vector(0, 0, 0)},
                                         {Edges, true},
                                         {InPixels, true},
                                         {EdgePixels, 1.0},
                                         {EdgeWidth, 0.3},
                                         {CornerPixels, 1.0},
                                         {CornerWidth, 0.3},
                                         {Roundness, 0.0}};

  static Bool registerPlugin() { return registerShader("xwireshader", 1); }
  bool takesColors() const override { return true; }

  // The flag is only noted here, because the conversion depends on the colour settings of the
  // document; Message does it once the document reports that it is loaded or merged.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    mHasLinearColor = level < 1;
    return BaseNubrixShader::Read(node, file, level);
  }

  // Pixel and world widths exclude each other: with Edges on and InPixels off, EdgeWidth can be
  // edited and EdgePixels cannot. A container without InPixels counts as pixels, in line with
  // DEFAULTS.
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    bool const isInPixels = c.GetBool(InPixels, true);
    switch (id) {
      case AllEdges:
        return c.GetBool(Edges);
      case EdgePixels:
        return c.GetBool(Edges) && isInPixels;
      case EdgeWidth:
        return c.GetBool(Edges) && !isInPixels;
      case CornerPixels:
        return c.GetBool(Corners) && isInPixels;
      case CornerWidth:
        return c.GetBool(Corners) && !isInPixels;
      default:
        return BaseNubrixShader::isEnabled(id, c);
    }
  }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type == NodeMessage::PostSet && data) {
      // The changed id may be missing, so it is tested before use. switchUnit reads the new value
      // back from the container, which is why this hangs on the message that follows the setting.
      if (DescID const* const id = static_cast<DescriptionPostSet*>(data)->id) switchUnit(getParameters(node), *id);
    } else if (type == NodeMessage::DocumentInfo && data && mHasLinearColor) {
      auto const& info = *static_cast<DocumentInfoData*>(data);
      if (info.type == DocumentEvent::Loaded || info.type == DocumentEvent::Merged) {
        if (info.doc) makeColorDisplayed(getParameters(node), *info.doc);
        // Clearing the flag makes the conversion happen once. A second Loaded or Merged message
        // would otherwise bend the already converted colour again.
        mHasLinearColor = false;
      }
    }
    return BaseNubrixShader::Message(node, type, data);
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<WireframeMap>();
    WireframeMap::Data& data = map->data;
    data.wireColor = inputs.getSlot(EDGES);
    // These two have always been linear.
    data.baseColor = ColorOrMap(Converter::toRgb(c.GetVector(SurfaceColor)));
    data.vertexColor = ColorOrMap(Converter::toRgb(c.GetVector(CornerColor)));
    // Both pairs of widths are handed over below whatever the unit is; widthSpace tells which pair
    // counts.
    data.widthSpace = c.GetBool(InPixels) ? WireframeMap::WidthSpace::Pixels : WireframeMap::WidthSpace::World;
    data.edges = bool(c.GetBool(Edges));
    data.allEdges = bool(c.GetBool(AllEdges));
    data.vertices = bool(c.GetBool(Corners));
    data.edgePixels = float(c.GetFloat(EdgePixels));
    data.edgeWorld = float(c.GetFloat(EdgeWidth));
    data.vertexPixels = float(c.GetFloat(CornerPixels));
    data.vertexWorld = float(c.GetFloat(CornerWidth));
    data.roundness = float(c.GetFloat(Roundness));
    return map;
  }

  // The host has no edges to look at.
  Int32 initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) override {
    // Just the edge colour group is prepared for the host, since surface and corner colours have
    // no texture or mix parameters here. The answer is Ok whatever the block turns out to be.
    mExternalMap = initializeExternalMixBlock(shader, init, EDGES);
    return InitRenderResult::Ok;
  }

 private:
  // The cast is unchecked, so node has to be the shader itself. The reference leads to the live
  // container, and writes through it change the stored parameters.
  static BaseContainer& getParameters(GeListNode* node) { return *static_cast<BaseShader*>(node)->GetDataInstance(); }

  // Two switches that are each other's opposite.
  static void switchUnit(BaseContainer& c, DescID const& changed) {
    Int32 const id = changed[0].id;
    // Switching InWorld on sets InPixels to false, and switching it off sets InPixels to true.
    // Changes to other parameters pass without effect.
    if (id == InPixels || id == InWorld) c.SetBool(id == InPixels ? InWorld : InPixels, !c.GetBool(id));
  }

  // Old documents keep the colour as it looks.
  static void makeColorDisplayed(BaseContainer& c, BaseDocument& document) {
    // The stored edge colour is taken as linear and brought to the colour space the document works
    // in. SurfaceColor and CornerColor must stay out of this, because makeMap reads them as
    // linear.
    bool const isDisplay = hasDisplayColors(InitRenderStruct(&document));
    c.SetVector(EdgeColor, changeColorSpace(c.GetVector(EdgeColor), false, isDisplay));
  }

  // Set by Read and cleared by the first Loaded or Merged message. A shader that was not read from
  // a file keeps false, so its colour is left alone.
  bool mHasLinearColor = false;  // read from an old document
};

}

template<> void registerNode<ShaderType::Wire>() { getPluginRegister().registerNubrixPlugin<WireShader>(); }

}
