/*
 * Opens nodes in the real attribute panel and checks what an artist would meet there: names,
 * controls, tool tips, help pages and the values that can be entered. Most of the tests go through
 * forEachPanel, which creates the nodes, shows them one after the other and passes each to a
 * check. The checks do not stop at the first problem but add lines to a shared string, which has
 * to be empty at the end. The other tests show a single node and look at one behaviour of the
 * panel. A node must leave the panel before it is freed, which forEachPanel and those tests see to
 * themselves.
 */
#include <QApplication>
#include <QToolTip>
#include <QWidget>
#include <ctime>
#include <map>

#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/PrefsPage.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/Hand.h"
#include "dialogs/HelpDialog.h"
#include "gui/ExtendedDescription.h"
#include "gui/GlobalPreferences.h"
#include "gui/LinkDescriptionGui.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"
#include "utils/PanelEntries.h"

namespace {

using namespace Kestal::Nubrix::Multipass;

// The panels of all nodes and passes, used as an artist does. What is wrong with them is told at once, by node and
// parameter.
class Panels : public RunningPlugin {
 protected:
  using Row = AttributePanel::Row;

  // The document has to be active before nodes are put into it and shown. The mode set here is the
  // one that later calls of ActiveObjectManager_SetObject name.
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    InsertDocument(document);
    SetActiveDocument(document);
    document->EnableUndo(false);
    ActiveObjectManager_SetMode(OBJECTS, true);
    panel = GetAttributeManager();
  }

  // Runs for every node, with its panel open and all switched on that opens more.
  void forEachPanel(std::function<void(BaseList2D&)> const& look) {
    // The nodes are all created before the first one is shown, and they belong to this function
    // until it frees them. A type that cannot be allocated leaves a null pointer, which the loop
    // below passes over.
    std::vector<BaseList2D*> nodes;
    for (Int32 const family : {NodeType::Material, NodeType::Shader, NodeType::Object, NodeType::Tag,
                               NodeType::VideoPost, NodeType::RenderData})
      for (Int32 const type : NodeCore::TypesOf(family)) nodes.push_back(BaseList2D::Alloc(type));
    // Passes that are built in have no node made for them here. For the others, release() hands
    // the ownership over to the list.
    for (BasePassInfo const& info : BasePassInterface::getAllPasses())
      if (!info.flags.has(PassFlag::BuiltIn)) nodes.push_back(BasePassInterface::createPassNode(info.type).release());

    for (BaseList2D* node : nodes) {
      if (!node) continue;
      // Kept in a member because complain puts it in front of each message. Nodes without a name
      // of their own go by the name of their type.
      name = (node->GetName().IsEmpty() ? node->GetTypeName() : node->GetName()).ToUtf8();
      if (node->GetKind() == NodeType::Material) document->InsertMaterial(static_cast<BaseMaterial*>(node));
      if (node->GetKind() == NodeType::Object) document->InsertObject(static_cast<BaseObject*>(node), nullptr, nullptr);
      ActiveObjectManager_SetObject(OBJECTS, node, 0, {});
      // Twice, because a switch can bring up further switches. The second round reads a new
      // description, in which those have their place.
      for (int level = 0; level < 2; ++level) switchOn(*node);
      host->Pump();
      look(*node);
      // The panel has to let go of the node, and the pump lets it finish doing so, before the node
      // is freed. Otherwise it would still refer to memory that is gone.
      ActiveObjectManager_SetObject(OBJECTS, nullptr, 0, {});
      host->Pump();
      BaseList2D::Free(node);
    }
  }

  // Sets the switches as if the user had clicked them, so the node reacts as it would to a click.
  // The list comes from the description as it is at the moment of the call.
  static void switchOn(BaseList2D& node) {
    Description description;
    node.GetDescription(&description);
    Kestal::Nubrix::PanelEntries const entries(description);
    for (auto const& each : entries.getSwitches())
      node.SetParameter(IdLevel{each.id, DataType::Switch, 0}, true, DESCFLAGS_SET::UserInteraction);
  }
  // Asks for the description of this one parameter and takes its extended name from there. The
  // name in the row will not do, as it is empty for controls that draw their names themselves.
  // Without an entry the result is empty.
  static std::string nameOf(Row const& row, BaseList2D& node) {
    Description description;
    description.SetSingleId(row.id);
    node.GetDescription(&description);
    BaseContainer const* const entry = description.GetParameterI(row.id);
    return entry ? Kestal::Nubrix::getExtendedName(*entry).ToUtf8() : std::string();
  }
  // Adds one line such as "Light, Radius (1234): has no name". The number is the first level of
  // the parameter's id.
  void complain(std::string const& parameter, Row const& row, std::string const& what) {
    shortcomings += name + ", " + parameter + " (" + std::to_string(row.id[0].id) + "): " + what + "\n";
  }

  static constexpr Int32 NAME = 900;
  static constexpr Int32 OBJECTS = 1;  // mode of the attribute manager
  BaseDocument* document = nullptr;
  AttributePanel* panel = nullptr;
  std::string name, shortcomings;
};

TEST_F(Panels, ExplainTheirParameters) {
  constexpr Int32 LIGHT_MATERIAL = 1035372, INTENSITY = 14110;
  BaseMaterial* const lamp = static_cast<BaseMaterial*>(BaseList2D::Alloc(LIGHT_MATERIAL));
  document->InsertMaterial(lamp);
  ActiveObjectManager_SetObject(OBJECTS, lamp, 0, {});
  host->Pump();
  ASSERT_TRUE(panel->Reveal(INTENSITY));
  // As somebody sees it who waits there with the mouse.
  auto const isExplained = [](char const* text) {
    auto const widgets = QApplication::allWidgets();
    auto const found = std::ranges::find_if(
        widgets, [&](QWidget const* widget) { return widget->isVisible() && widget->toolTip().contains(text); });
    if (found == widgets.end()) return false;
    QToolTip::showText((*found)->mapToGlobal(QPoint(5, 5)), (*found)->toolTip(), *found);
    PictureWindows(SOURCE_DIR "/build/windows/tips");
    return true;
  };
  EXPECT_TRUE(isExplained("Multiplies the emission"));

  // All explanations of a group stand behind the icon in its bar, while the user wants icons.
  auto* const page = FindPlugin(Kestal::Nubrix::HiddenType::Preferences, PluginType::PrefsPage);
  // Off comes first and on last, so the icons are there for the checks on the light that follow.
  for (bool const isWanted : {false, true}) {
    static_cast<PrefsPage*>(page->GetPluginStructure())
        ->node->SetParameter(Kestal::Nubrix::GlobalPreferences::HelpIcons, isWanted);
    host->Pump();
    EXPECT_EQ(isExplained("<b>Intensity</b>: Multiplies the emission"), isWanted);
  }

  // But only of what stands there: a flat light has no radius.
  BaseObject* const light = static_cast<BaseObject*>(BaseList2D::Alloc(Kestal::Nubrix::ObjectType::Light));
  document->InsertObject(light, nullptr, nullptr);
  ActiveObjectManager_SetObject(OBJECTS, light, 0, {});
  host->Pump();
  EXPECT_TRUE(isExplained("<b>Size X</b>"));
  EXPECT_FALSE(isExplained("<b>Radius</b>"));
}

// The values that a control must take: the ends of its range, and the first one. A switch may be one of several of
// which one is on.
std::vector<GeData> valuesFor(BaseContainer const& entry, Int32 dataType, GeData const& first) {
  std::vector<GeData> values;
  BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
  // Choices are looked at before the type, because a menu has a type as well, and its range is its
  // list of entries. With the ids 3, 5 and 9 the values are 3 and 9. An empty list falls through
  // to the type.
  if (choices && choices->DataAt(0)) {
    Int32 last = 0;
    while (choices->DataAt(last + 1)) ++last;
    values = {choices->IdAt(0), choices->IdAt(last)};
  } else if (dataType == DataType::Switch) {
    // Returns at once, so the first value is not added at the end as it is for the other types.
    return {true};
  } else if (dataType == DataType::Colour) {
    values = {Vector(0, 0, 0), Vector(1, 1, 1)};
  } else if (dataType == DataType::String) {
    values = {"Text"};
  } else if (dataType == DataType::Integer || dataType == DataType::Real) {
    // An end that the entry does not state is left out. A number from 0 to 1 that started at 0.5
    // gets 0, 1 and 0.5.
    for (Int32 const key : {DescKey::Minimum, DescKey::Maximum})
      if (entry.GetType(key) != DataType::None)
        values.push_back(dataType == DataType::Real ? GeData(entry.GetFloat(key)) : GeData(entry.GetInt32(key)));
  } else {
    return values;
  }
  // The first value goes last, so the parameter ends up as it was before the rows after it are
  // tried.
  if (first.GetType() != DataType::None) values.push_back(first);
  return values;
}

// Vectors and strings must match exactly, other values are compared as numbers. The tolerance
// grows with the expected value: 0.001 for a million, but 1e-9 for whatever is below 1.
bool isSame(GeData const& a, GeData const& b) {
  if (a.GetType() == DataType::Vector || a.GetType() == DataType::String) return a == b;
  return std::abs(a.GetFloat() - b.GetFloat()) <= 1e-9 * std::max(1.0, std::abs(b.GetFloat()));
}

// In milliseconds. The clock on the wall would tell how busy the machine is.
long getWorkingTime() {
  // Counts only the processor time of the calling thread, so waiting adds nothing. 2 s and
  // 345678901 ns give 2345 ms.
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return time.tv_sec * 1000 + time.tv_nsec / 1000000;
}

TEST_F(Panels, StandAtOnceAndHaveAControlForEverything) {
  forEachPanel([&](BaseList2D& node) {
    auto const start = getWorkingTime();
    // The panel already shows the node, so it is emptied first and has to be built again in the
    // measured time.
    ActiveObjectManager_SetObject(OBJECTS, nullptr, 0, {});
    ActiveObjectManager_SetObject(OBJECTS, &node, 0, {});
    auto const time = getWorkingTime() - start;
    if (time > 100) shortcomings += name + " needs " + std::to_string(time) + " ms\n";
    // Goes through a copy, as Reveal works on the panel while the loop runs.
    for (Row const& row : std::vector(panel->GetRows()))
      if (!row.hidden && !panel->Reveal(row.id)) complain(row.name.ToUtf8(), row, "there is no control for it");
  });
  EXPECT_EQ(shortcomings, "");
}

TEST_F(Panels, StandTogetherInATallWindow) {
  constexpr Int32 TIME_LIMIT = 2502, NOISE_LIMIT = 2503;
  BaseList2D* settings = BaseList2D::Alloc(Kestal::Nubrix::VideoPostType::Renderer);
  ActiveObjectManager_SetObject(OBJECTS, settings, 0, {});
  QWidget& window = *GetAttributeManagerWidget().window();
  QSize const usual = window.size();
  window.resize(usual.width(), 2000);
  host->Pump();
  Int32 x, above, y, width, height;
  ASSERT_TRUE(panel->GetPlace(DescID(TIME_LIMIT), &x, &above, &width, &height));
  // Only the top of the second row gets a variable of its own; x, width and height are
  // overwritten.
  ASSERT_TRUE(panel->GetPlace(DescID(NOISE_LIMIT), &x, &y, &width, &height));
  // Spare height must not be spread between the rows. If a row is 20 high, the next one has to
  // begin less than 40 below it.
  EXPECT_LT(y - above, 2 * height);
  // The window gets its old size back, so that later checks do not find it tall. The node is in no
  // document, so the test has to free it, once the panel has let go of it.
  window.resize(usual);
  ActiveObjectManager_SetObject(OBJECTS, nullptr, 0, {});
  host->Pump();
  BaseList2D::Free(settings);
}

TEST_F(Panels, SayWhatTheyMean) {
  forEachPanel([&](BaseList2D& node) {
    std::map<std::pair<Int32, std::string>, Int32> names;  // by group
    for (Row const& row : std::vector(panel->GetRows())) {
      if (row.hidden || !panel->Reveal(row.id)) continue;
      std::string const parameter = nameOf(row, node);
      // Parameters outside of a group are counted together under 0. The same name may appear once
      // in each group.
      Int32 const group = row.group.GetDepth() ? row.group[0].id : 0;
      Int32 const dataType = row.id[0].dataType;
      // Separators, plain text and the link control may go without a name.
      bool const needsName = dataType != DataType::Separator && dataType != DataType::StaticText &&
                             row.guiId != Kestal::Nubrix::LinkDescriptionGuiData::PLUGIN_ID;
      if (parameter.empty() && needsName) complain("", row, "has no name");
      if (parameter.starts_with("Value ")) complain(parameter, row, "has a number for a name");
      // Comparing with 2 makes a repeated name appear once in the report, however many rows share
      // it. Empty names are not counted, as the first condition ends the expression.
      if (!parameter.empty() && ++names[{group, parameter}] == 2) complain(parameter, row, "another one has this name");
      for (::String const& text : panel->GetCutTexts(row.id))
        complain(parameter, row, "no room for \"" + text.ToUtf8() + "\"");
    }
  });
  EXPECT_EQ(shortcomings, "");
}

TEST_F(Panels, DrawCurvesAsTheyRun) {
  constexpr Int32 RUN = 2662, CURVE = 2663, CURVES_ON = 2661, CURVE_TYPE = 1009060;
  BaseList2D* settings = BaseList2D::Alloc(Kestal::Nubrix::VideoPostType::Renderer);
  ASSERT_TRUE(settings);
  settings->SetParameter(DescID(CURVES_ON), true);
  ActiveObjectManager_SetObject(OBJECTS, settings, 0, {});
  SplineData curve;
  // The same three knots are entered in each case, so a different interpolation can only come from
  // the run that was chosen before.
  curve.MakeLinearSplineBezier(3);
  struct {
    Int32 run;
    CustomSplineKnotInterpolation drawn;
  } const CASES[] = {{0, CustomSplineKnotInterpolation::Cubic},
                     {1, CustomSplineKnotInterpolation::Linear},
                     {4, CustomSplineKnotInterpolation::Bezier}};
  for (auto const [run, drawn] : CASES) {
    ASSERT_TRUE(panel->Edit(DescID(RUN), run));
    // Once the panel has its place for the curve
    ASSERT_TRUE(host->PumpUntil([&] { return panel->Enter(DescID(CURVE), GeData(CURVE_TYPE, curve)); }, 60000));
    GeData value;
    // Read from the node and not from the panel, to see what was really stored. The spline belongs
    // to the value, so the pointer is good only as long as that is.
    settings->GetParameter(DescID(CURVE), value);
    auto const* const entered = static_cast<SplineData const*>(value.GetCustomData(CURVE_TYPE));
    ASSERT_EQ(entered->GetKnotCount(), 3);
    for (Int32 i = 0; i < 3; ++i) EXPECT_EQ(entered->GetKnot(i).interpolation, drawn) << run;
  }
  ActiveObjectManager_SetObject(OBJECTS, nullptr, 0, {});
  host->Pump();
  BaseList2D::Free(settings);
}

TEST_F(Panels, LeadToTheHelpOnTheParameterBelowTheMouse) {
  HelpDialog help;
  QWidget& window = *GetAttributeManagerWidget().window();
  forEachPanel([&](BaseList2D& node) {
    constexpr Int32 ROOT = 1000491;
    Description description;
    node.GetDescription(&description);
    std::string const symbol = description.GetParameterI(ROOT)->GetString(DescKey::Symbol).ToUtf8();
    // The symbol of the root entry tells whose description it is.
    if (symbol.starts_with("host") || name == "Headers") return;  // the host's, and another test's
    for (Row const& row : std::vector(panel->GetRows())) {
      Int32 x, y, width, height;
      // Looks for the first row that is visible, can be revealed and has a place in the window.
      // The row with the name is passed over.
      if (row.hidden || row.id[0].id == NAME || !panel->Reveal(row.id)) continue;
      if (!panel->GetPlace(row.id, &x, &y, &width, &height)) continue;
      // The pointer first goes to the corner, so that the second step is a real movement onto the
      // middle of the row. F1 then has to find the row from the position of the mouse.
      Hand::Move(window, 1, 1);
      Hand::Move(window, x + width / 2, y + height / 2);
      Hand::Key(window, Hand::KeyOf(Qt::Key_F1));
      // If no help window opened, the word "nothing" fails the test below and appears in the
      // complaint.
      std::string const url =
          help.IsOpen() ? help.FindGui(1004, GuiId::HtmlViewer)->GetValue().GetString().ToUtf8() : "nothing";
      std::string const parameter = description.GetParameterI(row.id)->GetString(DescKey::Symbol).ToUtf8();
      // The address ends in a dash and the parameter's symbol, or its number when it has no
      // symbol, as in "-1234".
      if (!url.starts_with(HelpDialog::DISPATCHER_URL) ||
          !url.ends_with("-" + (parameter.empty() ? std::to_string(row.id[0].id) : parameter)))
        complain(row.name.ToUtf8(), row, "leads to " + url);
      // One row is enough for a node; the return leaves the check and not the whole test.
      return;
    }
  });
  EXPECT_EQ(shortcomings, "");
}

TEST_F(Panels, TakeAndGiveBackTheEndsOfTheirRanges) {
  HostScript::Get().Always(Ask::Question, true);  // presets replace what was edited
  forEachPanel([&](BaseList2D& node) {
    for (Row const& row : std::vector(panel->GetRows())) {
      constexpr Int32 TILE_MODE = 11562, PATTERN = 11563;  // of an image, which there is none of here
      if (row.id[0].id == TILE_MODE || row.id[0].id == PATTERN) continue;
      if (row.hidden || !row.enabled || !panel->Reveal(row.id)) continue;
      Description description;
      description.SetSingleId(row.id);
      node.GetDescription(&description);
      BaseContainer const* const entry = description.GetParameterI(row.id);
      if (!entry) continue;
      for (GeData const& value : valuesFor(*entry, row.id[0].dataType, row.value)) {
        // Looked up again for each value, because the one entered before may have hidden or locked
        // the row.
        Row const* const now = panel->Find(row.id);
        if (!now || now->hidden || !now->enabled) break;  // by a value of its own
        GeData stored;
        bool const isTaken = panel->Enter(row.id, value);
        node.GetParameter(row.id, stored);
        // For text, what the panel shows is compared. What is stored can have more in it, such as
        // the letter in front of a render stamp.
        if (value.GetType() == DataType::String) stored = panel->GetText(row.id);
        // The message names the value that came back if the entry was accepted, and otherwise the
        // one that was refused.
        GeData const& shown = isTaken ? stored : value;
        std::string const text =
            (shown.GetType() == DataType::String ? shown.GetString() : FormatNumber(shown, 0, 30)).ToUtf8();
        if (!isTaken || !isSame(stored, value))
          complain(row.name.ToUtf8(), row, (isTaken ? "gives back " : "does not take ") + text);
      }
    }
  });
  EXPECT_EQ(shortcomings, "");
}

}
