/*
 * Tests the panel that shows the parameters of the chosen nodes. The fixture starts the host,
 * registers an object type with EverythingData behind it and shows such an object. The tests then
 * enter values through the panel or move the mouse over its window, and follow a value into the
 * node's data, back into the text shown and through undo and redo. Where a check depends on the
 * host having caught up with a change, a Pump comes before it.
 */
#include <numbers>

#include "cinema/AtomArray.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/Desktop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/RenderData.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/Hand.h"
#include "support/ObjectPanel.h"

namespace {

// Both the type of the object and the id of the description it loads.
constexpr Int32 Everything = 1000050;
// These are the ids of the parameters in the description, so the two have to agree. A new name in
// the middle shifts those after it up to the next written number: one put before Begin would move
// Begin from 5007 to 5008.
enum Ids : Int32 {
  Count = 5001,
  Part,
  PartTexture,
  Angle,
  Temperature,
  Offset,
  Begin,
  Colours = 5010,
  ColourGroup,
  Tint,
  Texture,
  Ramp,
  Curve,
  Left = 5021,
  Right,
  Mode,
  Note,
  File,
  Target,
  Objects,
  Scale,
  Priority,
  Date,
  Reset
};

// Has a parameter of every kind. Its colours are hidden while their switch is off.
struct EverythingData : ObjectData {
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!description->LoadDescription(Everything)) return false;
    Bool const isOn = static_cast<BaseList2D*>(node)->GetDataInstance()->GetBool(Colours);
    // Hiding the group takes the colours in it along, such as Tint. The pointer is null if the
    // description has no such group.
    if (BaseContainer* const group = description->GetParameterI(ColourGroup)) group->SetBool(DESC_HIDE, !isOn);
    // Tells the host that the description has been filled.
    flags |= DESCFLAGS_DESC::Loaded;
    return true;
  }
  Bool Message(GeListNode*, Int32 type, void* data) override {
    // An id can have several levels, and the first one names the button.
    if (type == NodeMessage::Command) pressed = static_cast<DescriptionCommand*>(data)->id[0].id;
    return true;
  }
  // Static, because the tests have no hold of the instance that the host makes through alloc.
  static inline Int32 pressed = 0;
};

class Panels : public ObjectPanel<RunningHost> {
 protected:
  // The order counts: the type has to be registered in a running host before the panel can show an
  // object of it.
  void SetUp() override {
    RunningHost::SetUp();
    host->Launch();
    makeObject({.type = Everything,
                .base = NodeType::Object,
                .name = "Everything",
                .alloc = [] { return new EverythingData; },
                .description = "everything"},
               FIXTURES "/res");
    showPanel();
  }
};

// Wraps a value of a class of its own in GeData after fill has set it up. The number has to be the
// type id that belongs to Data, as nothing here compares the two.
template<class Data> GeData custom(Int32 type, std::function<void(Data&)> const& fill) {
  Data data;
  fill(data);
  return {type, data};
}

TEST_F(Panels, OfferNoFormerChoicesButShowThem) {
  EXPECT_FALSE(panel->Enter(Mode, 5));
  // The panel refuses 5, but a node can hold it, and then its name is shown. EventAdd announces
  // the change, since it does not come from the panel.
  node->SetParameter(DescID(Mode), 5);
  EventAdd();
  host->Pump();
  EXPECT_EQ(panel->GetText(Mode), "Middling");
  EXPECT_TRUE(panel->Enter(Mode, 7));
  EXPECT_TRUE(panel->Enter(Mode, 7));
  ASSERT_TRUE(document->Undo());
  host->Pump();
  EXPECT_EQ(panel->GetText(Mode), "Middling") << "chosen again, it is no further step";
}

TEST_F(Panels, ShowTakeAndGiveBackEveryKindOfValue) {
  BaseObject* const other = add(Everything, "Other");
  // While this is off, Tint is hidden and could not be entered.
  ASSERT_TRUE(panel->Enter(Colours, true));
  host->Pump();
  struct Row {
    Int32 id;
    GeData value;
    char const* text;
  };
  // The value is as stored and the text as shown, which can say less: a gradient reads "2
  // colours", and 91.38974 becomes 91.39, yet 0.0002 keeps its digits. Half a second, 15 frames of
  // 30, reads "15 F".
  Row const rows[] = {
      {Count, 50, "50"},
      {Part, 0.125, "12.5 %"},
      {Angle, 0.5, "28.64789 °"},
      {Temperature, 6500.0, "6500 K"},
      {Offset, Vector(91.38974, -2, 0.0002), "91.39 cm, -2 cm, 0.0002 cm"},
      {Begin, BaseTime(15, 30), "15 F"},
      {Tint, Vector(0, 0.5, 1), ""},
      {Ramp,
       custom<Gradient>(1000481,
                        [](Gradient& it) {
                          it.InsertKnot({.colour = {1, 0, 0}, .position = 0.25, .interpolation = 2});
                          it.InsertKnot({.colour = {0, 0, 1}, .position = 0.75, .index = 1});
                        }),
       "2 colours"},
      {Curve,
       custom<SplineData>(
           1009060,
           [](SplineData& it) {
             // Leaves just the two knots added below, whatever a new spline starts with.
             it.FlushKnots();
             it.InsertKnot({.position = {0, 1, 0}, .interpolation = CustomSplineKnotInterpolation::Cubic});
             it.InsertKnot({.position = {0.5, 0.25, 0}, .interpolation = CustomSplineKnotInterpolation::Linear});
           }),
       "2 knots"},
      {Left, true, "Left"},
      {Mode, 7, "Thorough"},
      {Note, "Café", "Café"},
      {File, Filename("/tmp/a.png"), "/tmp/a.png"},
      {Target, GeData(other), "Other"},
      {Objects, custom<InExcludeData>(InExcludeData::ID, [&](InExcludeData& it) { it.InsertObject(other, 0); }),
       "Other"},
      {Scale, custom<UnitScaleData>(200000275, [](UnitScaleData& it) { it.SetUnitScale(2.5, DOCUMENT_UNIT::Inch); }),
       "2.5"},
      {Priority, custom<PriorityData>(1009369, [](PriorityData& it) { it.SetValue(0, 3000), it.SetValue(1, -5); }),
       "-5"},
      {Date,
       custom<DateTimeData>(1009398,
                            [](DateTimeData& it) {
                              it.Set({2026, 12, 31, 23, 59, 1}, true, true);
                            }),
       "2026-12-31  23:59:01"},
  };
  for (Row const& row : rows) {
    SCOPED_TRACE(row.id);
    // Tells how far to undo: the loop below steps back until this value is there again or nothing
    // is left to undo.
    GeData const before = get(row.id);
    EXPECT_TRUE(panel->Enter(row.id, row.value));
    host->Pump();
    EXPECT_TRUE(get(row.id) == row.value);
    EXPECT_EQ(panel->GetText(row.id).ToUtf8(), row.text);
    while (!(get(row.id) == before) && document->Undo()) host->Pump();
    EXPECT_TRUE(get(row.id) == before);
    // Brings a step back, so that the picture taken at the end shows entered values.
    document->Redo();
    host->Pump();
  }
  // The row above entered 50, and one more is beyond the limit.
  EXPECT_FALSE(panel->Enter(Count, 51));
  EXPECT_TRUE(panel->Enter(Reset, {}) || panel->Press(Reset));
  EXPECT_EQ(EverythingData::pressed, Reset);
  PictureWindows(SOURCE_DIR "/build/windows/panels");
}

// As a user reads and enters them, whatever documents store.
TEST_F(Panels, ShowTheHostsOwnParametersWithUnitsAndNames) {
  constexpr Int32 FocalLength = 500, FieldOfView = 1008, FocusDistance = 1010, Preset = 1132, OuterAngle = 90011,
                  PhongAngle = 1002, Format = 5033, PassesFormat = 5203, Renderer = 5300, FormerExr = 1109;
  auto const show = [&](BaseList2D* shown) {
    AtomArray nodes;
    nodes.Append(shown);
    panel->SetObjects(nodes);
    host->Pump();
  };
  auto const photograph = [](char const* name) {
    PictureWindows(String(SOURCE_DIR "/build/windows/host parameters/") + name);
  };
  auto const read = [&](Int32 id) {
    // Fails for a hidden parameter, so a text that the user could not see is reported with its id.
    EXPECT_TRUE(panel->Reveal(id)) << id;
    return panel->GetText(id).ToUtf8();
  };
  BaseObject* const camera = add(Ocamera);
  auto const length = [&] { return camera->GetDataInstance()->GetFloat(FocalLength); };
  show(camera);
  EXPECT_EQ(read(FieldOfView), "53.1301 °");
  EXPECT_EQ(read(FocusDistance), "2000 cm");
  EXPECT_EQ(read(Preset), "Classic (36 mm)");
  // 60 degrees over a width of 36 mm need a focal length of 18 / tan(30°) = 31.177 mm. No preset
  // has it, so the list goes to "Custom". In the other direction, choosing a preset sets the
  // length.
  EXPECT_TRUE(panel->Enter(FieldOfView, std::numbers::pi / 3));
  EXPECT_NEAR(length(), 31.177, 1e-3);
  EXPECT_EQ(read(Preset), "Custom");
  EXPECT_TRUE(panel->Enter(Preset, 5));
  EXPECT_EQ(length(), 50);
  EXPECT_EQ(read(FocalLength), "50 mm");

  photograph("camera");

  show(add(Olight));
  EXPECT_EQ(read(OuterAngle), "30 °");
  photograph("light");
  show(camera->MakeTag(NodeType::PhongTag));
  EXPECT_EQ(read(PhongAngle), "40.10705 °");

  RenderData* const settings = document->GetActiveRenderData();
  show(settings);
  EXPECT_EQ(read(Format), "PPM");
  EXPECT_EQ(read(PassesFormat), "OpenEXR");
  EXPECT_EQ(read(Renderer), "None");
  EXPECT_FALSE(panel->Enter(PassesFormat, FormerExr)) << "the same as another one";
  photograph("settings");
}

TEST_F(Panels, HideWhatTheNodeHides) {
  // Find returns hidden parameters too, but Edit and Reveal refuse them until the switch is on.
  EXPECT_TRUE(panel->Find(Tint)->hidden);
  EXPECT_FALSE(panel->Edit(Tint, Vector(1, 0, 0)));
  EXPECT_FALSE(panel->Reveal(Tint));
  EXPECT_TRUE(panel->Enter(Colours, true));
  EXPECT_TRUE(panel->Reveal(Tint));
  EXPECT_TRUE(panel->Edit(Tint, Vector(1, 0, 0)));
  EXPECT_TRUE(get(Tint) == GeData(Vector(1, 0, 0)));
}

TEST_F(Panels, ADragIsOneUndoStep) {
  Int32 x, y, w, h;
  ASSERT_TRUE(panel->GetPlace(Part, &x, &y, &w, &h));
  QWidget& window = GetAttributeManagerWidget();
  Hand::Press(window, x + w / 2, y + h / 2);
  Float last = 0;
  // Seven moves, 5 to 35 pixels from the start, and each has to raise the value. The single undo
  // at the end has to return to 0, not to the value before the last move.
  for (Int32 i = 5; i < 40; i += 5) {
    Hand::Move(window, x + w / 2 + i, y + h / 2);
    host->Pump();
    EXPECT_GT(get(Part).GetFloat(), last) << "every few pixels count";
    last = get(Part).GetFloat();
  }
  Hand::Release(window, x + w / 2 + 40, y + h / 2);
  host->Pump();
  EXPECT_GT(get(Part).GetFloat(), 0.1);
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(get(Part).GetFloat(), 0);
}

TEST_F(Panels, BendCurvesByTheirTangents) {
  SplineData curve;
  curve.MakeLinearSplineBezier();
  SplineKnot knot;
  // Lies between the two ends of the straight curve, so the knot gets the index 1 that is read
  // below.
  knot.position = Vector(0.5, 0.5, 0);
  knot.interpolation = CustomSplineKnotInterpolation::Bezier;
  curve.InsertKnot(knot);
  constexpr Int32 CurveType = 1009060;
  ASSERT_TRUE(node->SetParameter(Curve, GeData(CurveType, curve)));
  ASSERT_TRUE(panel->Enter(Colours, true));
  ASSERT_TRUE(panel->Reveal(Curve));
  host->Pump();

  Int32 x, y, width, height;
  ASSERT_TRUE(panel->GetPlace(Curve, &x, &y, &width, &height));
  constexpr Int32 Height = 110, Reach = 18;  // of the curve; of a tangent that has no length yet
  // The pixel of the knot, as 0.5, 0.5 is the middle of the curve's field.
  Int32 const middle = x + width / 2, level = y + Height / 2;
  QWidget& window = GetAttributeManagerWidget();
  // The knot has to be chosen first. Then its handle can be caught Reach pixels beside it,
  // although the tangent is still zero.
  Hand::Click(window, middle, level);
  Hand::Press(window, middle + Reach, level);
  // A quarter of the width to the right gives the tangent its 0.25 in x, while the one on the left
  // stays zero.
  Hand::Move(window, middle + width / 4, level - Height / 4);
  Hand::Release(window, middle + width / 4, level - Height / 4);
  host->Pump();
  PictureWindows(SOURCE_DIR "/build/windows/curve");
  // Kept in a variable, because the pointer from GetCustomData is used in the next statement and
  // must not outlive its value.
  GeData const value = get(Curve);
  SplineKnot const bent = static_cast<SplineData const*>(value.GetCustomData(CurveType))->GetKnot(1);
  EXPECT_NEAR(bent.rightTangent.x, 0.25, 0.02);
  EXPECT_NEAR(bent.rightTangent.y, 0.28, 0.03);
  EXPECT_EQ(bent.leftTangent, Vector());
  // Takes back the drag alone: the knot is still there, without a tangent.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(static_cast<SplineData const*>(get(Curve).GetCustomData(CurveType))->GetKnot(1).rightTangent, Vector());
}

TEST_F(Panels, MakeAndRemoveShadersInOneStep) {
  // Entering the type of a shader makes one, puts it into the node and links it, and entering null
  // removes both again. Each entry is one step, so two undos lead back to the start.
  EXPECT_TRUE(panel->Enter(PartTexture, NodeType::NoiseShader));
  BaseShader* const shader = node->GetFirstShader();
  ASSERT_TRUE(shader);
  EXPECT_EQ(get(PartTexture).GetLink(document), shader);
  EXPECT_TRUE(panel->Enter(PartTexture, nullptr));
  EXPECT_FALSE(node->GetFirstShader());
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(get(PartTexture).GetLink(document), node->GetFirstShader());
  EXPECT_TRUE(document->Undo());
  EXPECT_FALSE(node->GetFirstShader());
}

TEST_F(Panels, AddAndRemoveLayersInOneStepEach) {
  constexpr Int32 List = 1001;
  BaseShader* const shader = BaseShader::Alloc(NodeType::LayerShader);
  node->InsertShader(shader);
  // From here on the panel shows the shader, not the node that holds it.
  ActiveObjectManager_SetObject(1, shader, 0, {});
  auto const getLayers = [&] {
    // Pumps first, so callers see the state after their change. The names run from the first layer
    // to the last, and a new layer goes to the front, hence Colour before Noise.
    host->Pump();
    std::string names;
    for (auto const* layer = static_cast<LayerShader*>(shader)->GetFirstLayer(); layer; layer = layer->GetNext()) {
      // A parameter of the layer, which hides the Texture of the enumeration above.
      constexpr Int32 Texture = 2002;
      GeData texture;
      layer->GetParameter(Texture, texture);
      names += texture.GetLink(document) ? texture.GetLink(document)->GetTypeName().ToUtf8() + ";" : "nothing;";
    }
    return names;
  };
  EXPECT_TRUE(panel->Enter(List, NodeType::NoiseShader));
  EXPECT_EQ(getLayers(), "Noise;");
  EXPECT_TRUE(panel->Enter(List, NodeType::ColourShader));
  EXPECT_EQ(getLayers(), "Colour;Noise;");
  PictureWindows(SOURCE_DIR "/build/windows/layers");
  Int32 x, y, width, height;
  ASSERT_TRUE(panel->GetPlace(List, &x, &y, &width, &height));
  Hand::Click(GetAttributeManagerWidget(), x + width - 8, y + 10);  // the end of the first line
  EXPECT_EQ(getLayers(), "Noise;");
  EXPECT_FALSE(shader->GetFirstShader()->GetNext()) << "its texture is gone, too";
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(getLayers(), "Colour;Noise;");
  // Once the removal is undone, two steps are left, one for each layer added.
  EXPECT_TRUE(document->Undo());
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(getLayers(), "");
  EXPECT_FALSE(shader->GetFirstShader());
}

TEST_F(Panels, EditSeveralNodesAtOnce) {
  BaseObject* const other = add(Everything, "b");
  // The first object has 0 here, so the panel finds two different values and marks the parameter
  // as mixed.
  other->SetParameter(Count, 7);
  AtomArray both;
  both.Append(node);
  both.Append(other);
  ActiveObjectManager_SetObjects(1, both);
  EXPECT_TRUE(panel->Find(Count)->mixed);
  EXPECT_TRUE(panel->Enter(Count, 5));
  EXPECT_EQ(get(Count).GetInt32(), 5);
  EXPECT_EQ(other->GetDataInstance()->GetInt32(Count), 5);
  // One step covers both nodes, yet each gets its own old value back, 0 and 7.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(get(Count).GetInt32(), 0);
  EXPECT_EQ(other->GetDataInstance()->GetInt32(Count), 7);
}

}
