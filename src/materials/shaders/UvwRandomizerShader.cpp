// Lays a texture differently on every object, or every tile of it, so that nothing repeats.
#include "cinema/ShaderSampling.h"
#include "materials/maps/C4DUvwAttachingMap.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/UvwRandomizerMap.h"

namespace Kestal::Nubrix {

namespace {

using Mode = Randomizer::Mode;

// Turns a texture and a set of random ranges into a UvwRandomizerMap. RANGES ties the first id of
// each range to its field in the core's data, and both makeMap and importShader walk that table,
// so the two directions stay in step. The dialog, isEnabled and makeMap all ask getMode by what
// the texture differs, so a missing value means the same to each of them. Read settles that value
// beforehand for older files.
constexpr ColorChannel Texture(12301);
constexpr Int32 EveryTile = 12307, TileSize = 12308, Blend = 12309, KeepContrast = 12332;
constexpr Int32 DiffersBy = 12311, Seed = 12312, UniformScale = 12331;
// First of three: from, to, step
constexpr Int32 OffsetU = 12314, OffsetV = 12317, Rotation = 12321, ScaleU = 12325, ScaleV = 12328;

// The parameters that are chosen at random, and what the core calls them.
constexpr struct {
  Int32 first;
  // A pointer to member with the type of offsetU: a field can join the table only if it has that
  // same type.
  decltype(&UvwRandomizerMap::Data::offsetU) range;
} RANGES[] = {{OffsetU, &UvwRandomizerMap::Data::offsetU},
              {OffsetV, &UvwRandomizerMap::Data::offsetV},
              {Rotation, &UvwRandomizerMap::Data::rotation},
              {ScaleU, &UvwRandomizerMap::Data::scaleU},
              {ScaleV, &UvwRandomizerMap::Data::scaleV}};

Int32 getMode(BaseContainer const& parameters) { return parameters.GetInt32(DiffersBy, Int32(Mode::Object)); }

class UvwRandomizerShader final : public NubrixShaderPlugin<UvwRandomizerShader, ShaderType::UvwRandomizer> {
 public:
  // Scales run from 1 to 1, which leaves the texture's size alone; without these entries a scale
  // would read as 0. Offsets and rotation can do without, as 0 means no change there.
  static constexpr Default DEFAULTS[] = {
      {UniformScale, true},  {Texture.level, 1.0}, {Texture.color, ::Vector(0.8, 0.8, 0.8)},
      {Texture.amount, 1.0}, {ScaleU, 1.0},        {ScaleU + 1, 1.0},
      {ScaleV, 1.0},         {ScaleV + 1, 1.0},    {EveryTile, false},
      {TileSize, 1.0},       {KeepContrast, true}, {Blend, 0.25}};

  static Bool registerPlugin() { return registerShader("xuvwrandomizershader", 1); }
  int defaultSubshaderId() const override { return Texture.texture; }
  bool looksAtSurface() const override { return true; }
  bool takesColors() const override { return true; }

  // Instances always differed once.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    if (!BaseNubrixShader::Read(node, file, level)) return false;
    BaseContainer& c = *static_cast<BaseShader*>(node)->GetDataInstance();
    // Type 0 means that nothing is stored, so a choice that the file does hold survives. Without
    // this step getMode would answer Object for such a file, and its instances would no longer
    // differ.
    if (level < 1 && c.GetType(DiffersBy) == 0) c.SetInt32(DiffersBy, Int32(Mode::Instance));
    return true;
  }

  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    if (id[0].id == DiffersBy) {
      // The container may hold no mode yet; answering here shows the one that makeMap would use,
      // and the flag tells the host that the value has been supplied.
      value = getMode(*static_cast<BaseShader*>(node)->GetDataInstance());
      flags |= DESCFLAGS_GET::Got;
    }
    return BaseNubrixShader::GetDParameter(node, id, value, flags);
  }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    auto const mode = Mode(getMode(c));
    switch (id) {
      case Texture.amount:
      case Texture.mode:
        // Without a linked texture there is only the colour, and nothing to mix it with.
        return c.GetLink(Texture.texture, GetNode()->GetDocument()) != nullptr;
      case Seed:
        // Tiling or any one of the three modes is enough to disable the seed; in the default
        // state, with mode Object and EveryTile off, it can be edited.
        return !c.GetBool(EveryTile) && mode != Mode::SubMaterial && mode != Mode::MaterialId && mode != Mode::ObjectId;
      case ScaleV:
      case ScaleV + 1:
      case ScaleV + 2:
        return !c.GetBool(UniformScale);
      case KeepContrast:
        // A small tolerance in place of a test against 0: the default blend of 0.25 passes, while
        // at 0 there is no blending whose contrast could be kept.
        return float(c.GetFloat(Blend)) > 1e-6f;
      default:
        return BaseNubrixShader::isEnabled(id, c);
    }
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<UvwRandomizerMap>();
    UvwRandomizerMap::Data& data = map->data;
    data.input = inputs.getSlot(toIds(Texture));
    Int32 const mode = getMode(c);
    // A number outside 0 to Primitive, such as -1, becomes Instance instead of being cast to a
    // mode that does not exist. A missing value does not end up here, since getMode has already
    // made it Object.
    data.mode = mode >= 0 && mode <= Int32(Mode::Primitive) ? Mode(mode) : Mode::Instance;
    data.seed = c.GetInt32(Seed);
    // Each range takes three ids in a row: Rotation reads 12321 as from, 12322 as to and 12323 as
    // step. The ids of a new range must leave room for that.
    for (auto const& entry : RANGES)
      data.*entry.range = UvwRandomizerMap::RandomizedParam{
          float(c.GetFloat(entry.first)), float(c.GetFloat(entry.first + 1)), float(c.GetFloat(entry.first + 2))};
    data.uniformScale = bool(c.GetBool(UniformScale, true));
    data.tileSize = float(c.GetFloat(TileSize));
    data.stochasticTiling = bool(c.GetBool(EveryTile));
    data.blend = float(c.GetFloat(Blend));
    data.keepContrast = bool(c.GetBool(KeepContrast));
    return C4DUvwAttachingMap::attach(*inputs.request.pool, map);
  }

  // The host shows the texture itself.
  Int32 initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) override {
    mExternalMap = initializeExternalMixBlock(shader, init, toIds(Texture));
    return InitRenderResult::Ok;
  }

  static BaseShader* importShader(EntityHolder<UvwRandomizerMap> const& map, BaseDocument* document,
                                  ImportSettings const& settings) {
    BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
    if (!shader) return nullptr;
    UvwRandomizerMap::Data const& data = map->data;
    importMixedMapSlot(*shader, document, settings, C4DColorMixedMapSlot(data.input.get()), toIds(Texture));
    BaseContainer& c = *shader->GetDataInstance();
    auto const mode = Int32(data.mode.get());
    // The bounds are those of makeMap, but a mode beyond them is stored as Object, which is also
    // what getMode gives for a missing value.
    c.SetInt32(DiffersBy, mode >= 0 && mode <= Int32(Mode::Primitive) ? mode : Int32(Mode::Object));
    c.SetInt32(Seed, data.seed.get());
    // The same id offsets as in makeMap, 0, 1 and 2; a change to the layout has to be made in both
    // loops.
    for (auto const& entry : RANGES) {
      UvwRandomizerMap::RandomizedParam const range = (data.*entry.range).get();
      c.SetFloat(entry.first, range.from);
      c.SetFloat(entry.first + 1, range.to);
      c.SetFloat(entry.first + 2, range.step);
    }
    c.SetBool(UniformScale, data.uniformScale.get());
    c.SetFloat(TileSize, data.tileSize.get());
    c.SetBool(EveryTile, data.stochasticTiling.get());
    c.SetFloat(Blend, data.blend.get());
    c.SetBool(KeepContrast, data.keepContrast.get());
    return shader;
  }
};

}

// The class is local to this file, so this specialization is the way for code elsewhere to have it
// registered.
template<> void registerNode<ShaderType::UvwRandomizer>() {
  getPluginRegister().registerNubrixPlugin<UvwRandomizerShader>();
}

}
