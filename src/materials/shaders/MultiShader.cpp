/*
 * Chooses one of several colours or textures for a point, by a number such as that of its object
 * or material. The node turns its table of rows into a core MultiMap and, where host shading is
 * allowed, wraps it in C4DMultiMap. On evaluation the wrapper hands the core a shade context whose
 * material id is the number to choose by, while the original id stays within reach of multi
 * shaders nested below. The host's own rendering takes another path, where
 * initializeExternalRender picks a single row to show. loadImages fills the table from image files
 * within one undo group.
 */
#include "materials/shaders/MultiShader.h"

#include <algorithm>

#include "app/Plugin.h"
#include "cinema/HostDialogs.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "kestal/FileDialogs.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/DynamicTableController.h"
#include "materials/utils/SlotImport.h"
#include "nubrix/utils/InstanceData.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/OverridableShadeContext.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// --- The map

namespace {

// The place of the point's material among those of its object, counted from the last texture tag; none: empty.
Optional<int> findMaterialPlace(IShadeContext const& context) {
  InstanceData const* const instance = InstanceData::get(context);
  if (!instance) return {};
  ManualRayObject const* object = nullptr;
  RayHitID hit;
  instance->retrieveC4DHitInfo(context, object, hit);
  int const count = object ? object->getRayObject()->textureCount : 0;
  int const index = instance->getSubmaterialIndex(context.getMaterialId());
  // Turns the count round: of 3 materials, index 0 becomes 2 and index 2 becomes 0. An index
  // outside the object's textures, or no hit object, gives no place, and MultiShadeContext falls
  // back to the original id.
  return index >= 0 && index < count ? Optional<int>(count - 1 - index) : Optional<int>();
}

// The shade point for the core's choice and for the maps below it, which still find the original id.
class MultiShadeContext final : public OverridableShadeContext {
 public:
  // Key under which nested multi shaders ask for the original id. It has to differ from the keys
  // of other user properties, since a match is answered here and not passed on.
  static constexpr uint64_t ORIGINAL_ID = 0x5b8e02f7c6a94d13;

  MultiShadeContext(IShadeContext const& wrapped, bool choosesByPlace)
      : OverridableShadeContext(wrapped),
        mOriginalId(MultiShader::getOriginalGBufferId(wrapped)),
        mChosenBy(choosesByPlace ? findMaterialPlace(wrapped).value_or(mOriginalId) : mOriginalId) {}
  int getMaterialGBufferId() const override { return mChosenBy; }
  // The pointer leads into this context and is good only while it lives; getOriginalGBufferId
  // copies the number at once.
  void const* getUserPropertyImpl(int kind, uint64_t key) const override {
    return key == ORIGINAL_ID ? &mOriginalId : mWrapped->getUserPropertyImpl(kind, key);
  }

 private:
  // The order matters: mOriginalId is initialized first, because mChosenBy falls back to it.
  int const mOriginalId, mChosenBy;
};

}

// Within multi shaders the property gives the id from outside them, however deep they are nested;
// without one the context's own id is the original.
int MultiShader::getOriginalGBufferId(IShadeContext const& context) {
  auto const* const id = static_cast<int const*>(context.getUserPropertyImpl(0, MultiShadeContext::ORIGINAL_ID));
  return id ? *id : context.getMaterialGBufferId();
}

// Changes the mode in the map it is given: the core is to choose by material id, and
// MultiShadeContext puts the place there instead. The old mode is noted before the change and the
// evaluator is built after it. A map wrapped a second time would no longer show that it chose by
// place, so each wrapper needs a map of its own.
C4DMultiMap::C4DMultiMap(EntityHolder<MultiMap> const& map)
    : mChoosesByPlace(map->data.mode.get() == Randomizer::Mode::SubMaterial) {
  if (mChoosesByPlace) map->data.mode = Randomizer::Mode::MaterialId;
  mChoice = ColorOrMap::Evaluator(ColorOrMap(map));
}
// The temporary context lives until the evaluation is over, so the maps below can use its pointer
// to the original id. The mono and bump versions work alike.
RgbAlpha C4DMultiMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return mChoice.evalColor(MultiShadeContext(context, mChoosesByPlace), cache);
}
MonoAlpha C4DMultiMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return mChoice.evalMono(MultiShadeContext(context, mChoosesByPlace), cache);
}
Dir C4DMultiMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return mChoice.evalBump(MultiShadeContext(context, mChoosesByPlace), cache);
}

// --- The node

namespace {

using Mode = Randomizer::Mode;

constexpr Int32 Table = 25003, DiffersBy = 25010, Rows = 25011, Hue = 25012, Gamma = 25013, Saturation = 25014,
                Amount = 25015, Seed = 25016, LoadImages = 25017;
constexpr DescGeneratedIdGroup COLUMNS[] = {
    {25100, 10, 100, DataType::Colour, "NUBRIX_MULTI_SHADER_LAYER_COLOR_", "Color "},
    {25101, 10, 100, DataType::Real, "NUBRIX_MULTI_SHADER_LAYER_FREQUENCY_", "Frequency "},
    {25102, 10, 100, DataType::Link, "NUBRIX_MULTI_SHADER_LAYER_TEXTURE_", "Texture "}};
constexpr DescGeneratedIdGroup const &Color = COLUMNS[0], &Frequency = COLUMNS[1], &Texture = COLUMNS[2];
constexpr int MOST_ROWS = Texture.count;
constexpr int FIRST_COLORS[][3] = {{184, 7, 9},   {197, 34, 19}, {217, 207, 44},
                                   {43, 130, 12}, {9, 54, 141},  {26, 4, 48}};

// Keeps odd stored numbers usable: a missing one counts as 1, -3 as 0 and 150 as 100.
int countRows(BaseContainer const& c) { return std::clamp(c.GetInt32(Rows, 1), 0, MOST_ROWS); }

// The colour counts only while there is no texture.
ColorMapIdSet getRow(BaseContainer const& c, int row, BaseDocument* document) {
  bool const hasTexture = c.GetLink(Texture.getId(row), document);
  return {.colorId = hasTexture ? 0 : Color.getId(row), .shaderId = Texture.getId(row)};
}

// Modes whose numbers choose the row themselves, so that chance has no part in it.
bool isNumbered(Int32 mode) {
  return mode == Int32(Mode::SubMaterial) || mode == Int32(Mode::MaterialId) || mode == Int32(Mode::ObjectId);
}

class MultiShaderNode final : public NubrixShaderPlugin<MultiShaderNode, ShaderType::Multi> {
 public:
  static constexpr Default DEFAULTS[] = {{DiffersBy, Int32(Mode::Object)},
                                         {Rows, Int32(std::size(FIRST_COLORS))},
                                         {Hue, 0.0},
                                         {Gamma, 0.0},
                                         {Saturation, 0.0},
                                         {Amount, 1.0},
                                         {Seed, 0}};

  static Bool registerPlugin() { return registerShader("xnubrixmultishader", 0); }
  int defaultSubshaderId() const override { return Texture.firstId; }
  bool looksAtSurface() const override { return true; }

  Bool Init(GeListNode* node) override {
    if (!NubrixShaderPlugin::Init(node)) return false;
    BaseContainer& c = *static_cast<BaseShader*>(node)->GetDataInstance();
    // Rows beyond the first colours get their weight now too, so that rows added later also start
    // with 1.
    for (int row = 0; row < MOST_ROWS; ++row) c.SetFloat(Frequency.getId(row), 1);
    for (int row = 0; auto const& [r, g, b] : FIRST_COLORS)
      c.SetVector(Color.getId(row++), {r / 255.f, g / 255.f, b / 255.f});
    return true;
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!NubrixShaderPlugin::GetDDescription(node, description, flags)) return false;
    mTable.handleGetDDescription(node, description, flags);
    return true;
  }
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    if (id == Seed || Frequency.findRow(id)) return !isNumbered(c.GetInt32(DiffersBy, -1));
    return BaseNubrixShader::isEnabled(id, c);
  }
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    bool const isPressed =
        node && type == NodeMessage::Command && data && static_cast<DescriptionCommand*>(data)->id[0].id == LoadImages;
    if (!isPressed) return NubrixShaderPlugin::Message(node, type, data);
    auto const images = Wx::multiFilenameOpenDlg(getNubrixPlugin()->getMainWindow(false), "Select file(s)",
                                                 {{"All files", {String("*")}}}, {});
    return loadImages(*static_cast<BaseShader*>(node), images);
  }

  EntityHolder<IMap> makeMap(Inputs&) override;
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override;

 private:
  static bool loadImages(BaseShader&, Stack<Io::Path> const&);

  DynamicTableController const mTable{
      COLUMNS, {.fixed = MOST_ROWS}, {.parameter = Rows}, Table, NodeSystemDisplayMode::All};
};

EntityHolder<IMap> MultiShaderNode::makeMap(Inputs& inputs) {
  BaseContainer const& c = inputs.parameters;
  auto const map = makeEntity<MultiMap>();
  Int32 const mode = c.GetInt32(DiffersBy);
  // Stored numbers outside the known modes fall back to choosing by object, as a cast alone would
  // hand the core a mode that has no name.
  map->data.mode = mode >= 0 && mode <= Int32(Mode::Primitive) ? Mode(mode) : Mode::Object;
  map->data.gammaVariation = float(c.GetFloat(Gamma));
  map->data.seed = c.GetInt32(Seed);
  map->data.hueVariation = float(c.GetFloat(Hue));
  map->data.saturationVariation = float(c.GetFloat(Saturation));
  map->data.mixAmount = float(c.GetFloat(Amount));

  // Users count materials and objects from 1: the last row goes first and stands for 0.
  int const count = countRows(c);
  bool const countsFromOne = mode == Int32(Mode::MaterialId) || mode == Int32(Mode::ObjectId);
  for (int i = 0; i < count; ++i) {
    // With 3 rows counted from 1 the order is 2, 0, 1: entry 1 holds the first row and entry 0 the
    // last. Places from findMaterialPlace start at 0, so that mode keeps the plain order. With no
    // rows the loop does not run, and nothing is divided by 0.
    int const row = countsFromOne ? (i + count - 1) % count : i;
    map->data.entries.appendItem(
        {inputs.getSlot(getRow(c, row, inputs.request.document)), float(c.GetFloat(Frequency.getId(row), 1))});
  }
  // Without host shading the core map goes out bare, with its mode unchanged; the wrapper would
  // make it depend on host data.
  if (inputs.request.pool->getFlags().has(MaterialPool::Flag::NoHostShading)) return map;
  return makeEntity<C4DMultiMap>(map);
}

// The host knows neither objects nor materials: it shows the row that is seen most.
Int32 MultiShaderNode::initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) {
  BaseContainer const& c = *shader->GetDataInstance();
  int const count = countRows(c);
  // Moves only to a higher frequency, so the first of equals stays: 1, 3, 3 shows row 1.
  int shown = 0;
  for (int row = 1; row < count; ++row)
    if (c.GetFloat(Frequency.getId(row)) > c.GetFloat(Frequency.getId(shown), 1)) shown = row;
  if (count)
    mExternalMap = initializeExternalMixBlock(shader, init, getRow(c, shown, init.document));
  else
    mExternalMap = makeEntity<SimpleColorMap>(Rgb());
  return InitRenderResult::Ok;
}

// One row for each image, in the host's own bitmap shaders.
bool MultiShaderNode::loadImages(BaseShader& shader, Stack<Io::Path> const& images) {
  if (images.empty()) return false;
  constexpr Int32 WITH_EXCLAMATION_MARK = 48;
  if (images.size() > MOST_ROWS)
    GeOutString("Too many files selected. Only 100 files will be added.", WITH_EXCLAMATION_MARK);
  int const count = std::min(int(images.size()), MOST_ROWS);

  StopAllThreads();  // previews may be reading the textures that go
  UndoHandle undo(shader, UndoHandle::Mode::OwnGroup);
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &shader);
  BaseContainer& c = *shader.GetDataInstance();
  // Rows past the count are not cleared: their links remain and count again if the number is
  // raised.
  c.SetInt32(Rows, count);
  for (int row = 0; row < count; ++row) {
    Int32 const link = Texture.getId(row);
    // The undo must record the former shader while it is still in its place, thus before Remove.
    if (BaseList2D* former = c.GetLink(link, shader.GetDocument(), NodeType::Shader)) {
      undo.addUndo(UNDOTYPE::DELETEOBJ, former);
      former->Remove();
      BaseList2D::Free(former);
    }
    BaseShader* const image = BaseShader::Alloc(NodeType::BitmapShader);
    linkShader(shader, link, image);
    if (!image) continue;
    // A new object is recorded after it has been put in, the other way round from a deleted one.
    undo.addUndo(UNDOTYPE::NEWOBJ, image);
    Filename file;
    Converter::convertPath(images[row], file);
    image->GetDataInstance()->SetFilename(HostBitmapParameter::File, file);
  }
  return true;
}

}

template<> void registerNode<ShaderType::Multi>() { getNubrixPlugin()->registerNubrixPlugin<MultiShaderNode>(); }

}
