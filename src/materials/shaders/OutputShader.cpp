// Corrects the colours of a texture: values as in a photo program, a look-up table, curves.
#include <algorithm>

#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/SplineConverter.h"
#include "gui/LutFileSelectionHelper.h"
#include "materials/shaders/OutputParameters.h"
#include "materials/shaders/TonemapControlParameters.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/materials/ShaderMaps.h"
#include "tintora/ColorCorrectMap.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using namespace OutputParameter;
constexpr Int32 UNSET[] = {Brightness, Saturation, Invert, Exposure, LutOn, LutLog, CurvesOn};  // of a new shader
constexpr Int32 IsCorrectionOnly = 11620;  // in files before level 2

// Visits the values that core and parameters hold alike: property, parameter, what a missing parameter stands for.
template<class Visitor> void visitValues(ColorCorrectMap::Data& data, Visitor const& visit) {
  // The type of the last argument matters: a bool makes the visitors use GetBool and SetBool, a
  // number the float calls. Multiplier, table file and curves have other types and are carried
  // separately in makeMap and importShader.
  visit(data.brightness, Brightness, 0);
  visit(data.contrast, Contrast, 1);
  visit(data.saturation, Saturation, 0);
  visit(data.hueShift, HueShift, 0);
  visit(data.invert, Invert, false);
  visit(data.gamma, Gamma, 1);
  visit(data.temperature, Temperature, 6500);
  visit(data.greenTint, GreenTint, 0);
  visit(data.exposure, Exposure, 0);
  visit(data.lutOn, LutOn, false);
  visit(data.lutLog, LutLog, false);
  visit(data.lutStrength, LutStrength, 0);
  visit(data.curvesOn, CurvesOn, false);
}

bool isCurve(Int32 id) { return id >= Curves[0] && id <= Curves[3]; }

// The first table that comes with the renderer.
Filename getDefaultLut() {
  Filename file = LutFileSelectionHelper::getDefaultFile();
  if (file.IsSet()) return file;
  Converter::convertPath(LutFileSelectionHelper::getDefaultPath(), file);
  return file.IsSet() ? file : Filename("/Library/Application Support/Nubrix/lut/Velsor_Advantix_100.cube");
}

// Turns its parameters into a ColorCorrectMap in makeMap and back in importShader; visitValues
// keeps the two in step. Files before level 2 take an extra path: Read notes whether the shader
// also controlled tone mapping, Message waits until the document is loaded or merged, and
// putTonemapControl then hands that task to a separate shader.
class OutputShader final : public NubrixShaderPlugin<OutputShader, ShaderType::Output> {
 public:
  // Read also uses these as the neutral values of older files, so a changed default changes which
  // old shaders count as correcting nothing.
  static constexpr Default DEFAULTS[] = {{Contrast, 1.0}, {LutStrength, 1.0}, {Multiplier, ::Vector(1, 1, 1)},
                                         {HueShift, 0.0}, {Gamma, 1.0},       {Temperature, 6500.0},
                                         {GreenTint, 0.0}};

  static Bool registerPlugin() { return registerShader("xnubrixoutput", 2); }
  int defaultSubshaderId() const override { return Texture; }

  Bool Init(GeListNode* node) override {
    if (!NubrixShaderPlugin::Init(node)) return false;
    BaseContainer& c = getParameters(node);
    if (Expected<GeData> const line = getDefaultSpline())
      for (Int32 const id : Curves) c.SetData(id, *line);
    c.SetFilename(LutFile, getDefaultLut());
    return true;
  }

  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    if (isCurve(id)) return c.GetBool(CurvesOn);
    return BaseNubrixShader::isEnabled(id, c);
  }

  EntityHolder<IMap> makeMap(Inputs&) override;
  static BaseShader* importShader(EntityHolder<ColorCorrectMap> const&, BaseDocument*, ImportSettings const&);

 private:
  static BaseContainer& getParameters(GeListNode* node) { return *static_cast<BaseShader*>(node)->GetDataInstance(); }
  static void putTonemapControl(BaseShader&, bool isReplaced);
  static bool isNeutral(ColorCorrectMap::Data);

  // Of a file from when the shader also kept its texture from tone mapping; until the document is complete.
  bool mControlledTonemapping = false, mCorrectedNothing = false;
};

// --- Older files

Bool OutputShader::Read(GeListNode* node, HyperFile* file, Int32 level) {
  if (!BaseNubrixShader::Read(node, file, level)) return false;
  if (level >= 2) return true;
  BaseContainer& c = getParameters(node);
  // Only the old default name is replaced; another name stays.
  if (static_cast<BaseShader*>(node)->GetName() == "Nubrix Output")
    static_cast<BaseShader*>(node)->SetName("Nubrix Color Correct");
  auto const has = [&c](Int32 id) { return c.GetType(id) != DataType::None; };
  mCorrectedNothing = std::ranges::none_of(UNSET, has);
  // A missing value is filled in before the comparison and so counts as neutral: no Gamma gives
  // 1.0 and keeps the result, while a stored Contrast of 1.2 ends it.
  for (Default const& neutral : DEFAULTS) {
    if (!has(neutral.id)) c.SetData(neutral.id, neutral.getData());  // the file does not know it yet
    mCorrectedNothing &= c.GetData(neutral.id) == neutral.getData();
  }
  // With no entry the level decides: a shader of level 0 only corrected, one of level 1 also
  // controlled tone mapping.
  mControlledTonemapping = !c.GetBool(IsCorrectionOnly, level <= 0);
  c.Remove(IsCorrectionOnly);
  return true;
}

Bool OutputShader::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::DocumentInfo && data && mControlledTonemapping) {
    Int32 const event = static_cast<DocumentInfoData*>(data)->type;
    if (event == DocumentEvent::Loaded || event == DocumentEvent::Merged) {
      // Cleared first, so that a further event cannot put in a second control.
      mControlledTonemapping = false;
      putTonemapControl(*static_cast<BaseShader*>(node), mCorrectedNothing);
    }
  }
  return BaseNubrixShader::Message(node, type, data);
}

// Another shader keeps the texture from tone mapping now: below this one, or in its place.
void OutputShader::putTonemapControl(BaseShader& shader, bool isReplaced) {
  BaseContainer& c = *shader.GetDataInstance();
  auto* const texture = static_cast<BaseShader*>(c.GetLink(Texture, shader.GetDocument(), NodeType::Shader));
  // Climbs through nested shaders, by parent or else by owner, to what holds them. Under anything
  // but a material nothing is changed.
  GeListNode* owner = &shader;
  while (owner && owner->IsInstanceOf(NodeType::Shader)) {
    if (owner == texture) return;  // it links itself and shows nothing
    owner = owner->GetUp() ? owner->GetUp() : owner->GetMain();
  }
  if (!owner || !owner->IsInstanceOf(NodeType::Material)) return;
  // Made before the tree is touched, so a failed allocation leaves the old shader as it was.
  BaseShader* const control = BaseShader::Alloc(ShaderType::TonemapControl);
  if (!control) return;

  // The texture has to leave its old place before linkShader gives it to the control.
  if (texture) texture->Remove();
  if (isReplaced) {
    control->InsertAfter(&shader);
    // What linked the old shader now links the control. The old one is still in the midst of its
    // own Message and may not be freed here, hence removeLater.
    shader.TransferGoals(control);
    removeLater(shader);
  } else {
    shader.InsertShader(control);
    c.SetLink(Texture, control);
  }
  linkShader(*control, TonemapControlParameter::Texture, texture);
}

// --- Parameters

// The knots of a curve are all of one kind: who changes it for those selected changes it for all, and nothing else.
Bool OutputShader::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  Int32 const curve = id[0].id;
  auto const* const entered = static_cast<SplineData const*>(value.GetCustomData(CustomType::Spline));
  auto const* const stored =
      static_cast<SplineData const*>(getParameters(node).FindCustomData(curve, CustomType::Spline));
  // Knots are matched by index, so this needs equal counts; after a knot is added or removed the
  // entered curve goes to the base as it is.
  if (isCurve(curve) && entered && stored && entered->GetKnotCount() == stored->GetKnotCount())
    for (Int32 i = 0; i < entered->GetKnotCount(); ++i) {
      SplineKnot const knot = entered->GetKnot(i);
      if (!knot.selected || knot.interpolation == stored->GetKnot(i).interpolation) continue;
      // Starts from the stored curve, not the entered one, so that the kind is all that changes.
      // The first selected knot with a new kind decides for the whole curve.
      SplineData changed = *stored;
      changed.SetInterpolation(knot.interpolation);
      getParameters(node).SetData(curve, GeData(CustomType::Spline, changed));
      // Tells that the value is already set; otherwise the entered curve could be stored over the
      // changed one.
      flags |= DESCFLAGS_SET::Set;
      break;
    }
  return BaseNubrixShader::SetDParameter(node, id, value, flags);
}

// --- The core's map

EntityHolder<IMap> OutputShader::makeMap(Inputs& inputs) {
  BaseContainer const& c = inputs.parameters;
  auto const map = makeEntity<ColorCorrectMap>();
  ColorCorrectMap::Data& data = map->data;
  data.input = inputs.getTexture(Texture);
  visitValues(data, [&c](auto& property, Int32 id, auto preset) {
    if constexpr (std::is_same_v<decltype(preset), bool>)
      property = bool(c.GetBool(id, preset));
    else
      property = float(c.GetFloat(id, preset));
  });
  data.multiplier = Converter::toRgb(c.GetVector(Multiplier));
  Io::Path file;
  Converter::convertPath(c.GetFilename(LutFile), file);
  data.lutFile = file;
  // Splines are converted only when the curves are on. One that cannot be converted leaves its
  // channel with the default curve.
  if (data.curvesOn.get()) {
    StaticArray<Curve, 4, CurveChannel> curves;
    for (int i = 0; i < 4; ++i)
      if (Expected<Curve> const curve = splineToCurve(c.GetData(Curves[i]))) curves[CurveChannel(i)] = *curve;
    data.curves = ColorCurve(curves);
  }

  // The host asks again and again for its previews; a render tells the user.
  if (inputs.request.pool && !map->getLutWarning().empty())
    reportWarning(describeShader(*static_cast<BaseShader*>(GetNode())) + ": " + map->getLutWarning());
  return map;
}

// --- Back from the core

bool OutputShader::isNeutral(ColorCorrectMap::Data data) {
  // Values lent by another map cannot be judged here, so a linked map is not neutral. The data
  // comes as a copy because visitValues wants it changeable.
  bool result = data.settingsSource.get() == ColorCorrectMap::SettingsSource::Own;
  visitValues(data, [&result](auto const& property, Int32 id, auto preset) {
    // Log and strength of the table matter only with the table on, and LutOn is tested itself. The
    // margin takes up rounding: a gamma of 1.00005 passes, 1.001 does not; a bool that is on
    // differs by 1.
    if (id != LutLog && id != LutStrength) result &= std::abs(float(property.get()) - float(preset)) <= 1e-4f;
  });
  ColorOrMap const multiplier = data.multiplier.get();
  auto const isOne = [](float v) { return std::abs(v - 1) <= 1e-6f; };
  return result && !multiplier.map && isOne(multiplier.color.r) && isOne(multiplier.color.g) &&
         isOne(multiplier.color.b);
}

BaseShader* OutputShader::importShader(EntityHolder<ColorCorrectMap> const& map, BaseDocument* document,
                                       ImportSettings const& settings) {
  BaseShader* texture = MaterialImporter::importMap(map->data.input.get(), document, settings);
  // A correction that changes nothing is dropped and its texture returned in its place. Without a
  // texture there is nothing to return instead, so the shader is made.
  if (texture && (settings.flags & ImportSettings::SkipTrivial) && isNeutral(map->data)) return texture;
  BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
  if (!shader) {
    // Nothing else owns the texture yet.
    BaseShader::Free(texture);
    return nullptr;
  }
  linkShader(*shader, Texture, texture);

  // Maps may lend each other their values.
  EntityHolder<ColorCorrectMap> source = map;
  // Guards against circles: if A borrows from B and B from A, the second visit to A ends the
  // search. The shader then keeps its starting values but still has its texture, which comes from
  // the map itself and not from the lender.
  Stack<ColorCorrectMap*> met;
  while (source->data.settingsSource.get() == ColorCorrectMap::SettingsSource::Linked) {
    met.push_back(source.get());
    source = source->data.linked.get();
    if (!source || std::ranges::find(met, source.get()) != met.end()) return shader;
  }

  ColorCorrectMap::Data data = source->data;
  BaseContainer& c = getParameters(shader);
  visitValues(data, [&c](auto const& property, Int32 id, auto preset) {
    if constexpr (std::is_same_v<decltype(preset), bool>)
      c.SetBool(id, property.get());
    else
      c.SetFloat(id, property.get());
  });
  c.SetVector(Multiplier, Converter::toVector(data.multiplier.get().color));
  Filename file;
  Converter::convertPath(data.lutFile.get(), file);
  c.SetFilename(LutFile, file);
  ColorCurve const curves = data.curves.get();
  for (int i = 0; i < 4; ++i)  // without points it is the straight line that a new shader has
    if (Curve const& curve = curves.getCurve(CurveChannel(i)); !curve.getPoints().empty())
      c.SetData(Curves[i], curveToSpline(curve));
  return shader;
}

}

template<> void registerNode<ShaderType::Output>() { getPluginRegister().registerNubrixPlugin<OutputShader>(); }

}
