// desk SEED [COUNT]: for each seed somebody works at the desk on a thing of one type, all types in turn: makes it,
// moves it, changes each of its parameters in the panel, groups, copies and pastes it, also into other documents, and
// undoes all that while an interactive render runs. After each step the view must look like a new one.
#include <QApplication>
#include <QWidget>
#include <iostream>
#include <random>

#include "Sight.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/PluginEntry.h"
#include "cinema/src/NodeCore.h"
#include "fuzz/storm/Documents.h"
#include "fuzz/storm/Edits.h"
#include "fuzz/storm/Geometry.h"
#include "fuzz/storm/Parameters.h"
#include "fuzz/storm/Seeds.h"
#include "menu/CommandIds.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;

namespace {

constexpr Int32 POSITION = 903, ROTATION = 904, SCALE = 905;

// Plays one life at the desk for one type. live() sets the order, and the edits end in
// finishEdit(), which has Sight compare the view. As that method is virtual, a call from within
// the base class comes to the same check. Nodes are looked up anew before they are used, because
// an undo, a deletion or a change of document can make an earlier pointer useless.
class User : Edits {
 public:
  User(Host& host, Dice& dice, std::vector<Filename> const& files, Int32 type)
      : Edits(host, dice, files), mType(type), mSight(host) {}

  // The parameters are listed once, for the thing as it was made, while change() finds the thing
  // itself again each time. The saved copy is checked before and after the undoing, since the same
  // document has then been built up in another way.
  void live() {
    constexpr std::size_t MOST_PARAMETERS = 120;
    openDocument();
    furnish();
    if (mDice.chance(0.5)) CallCommand(CommandId::Interactive);
    std::vector<Parameter> parameters = getParameters(findThing());
    // The shuffle comes before the cut, so that of 300 parameters other ones can be among the 120
    // with another seed. Its generator is seeded from the dice, which keeps the order the same
    // when a seed is repeated.
    std::ranges::shuffle(parameters, std::mt19937_64(UInt64(mDice.roll(INT32_MAX))));
    if (parameters.size() > MOST_PARAMETERS) parameters.resize(MOST_PARAMETERS);
    for (Parameter const& each : parameters) {
      change(each);
      if (mDice.chance(0.5)) act();
    }
    mSight.lookAtCopy(mDice.chance(0.5));
    undoAndRedoAll();
    mSight.lookAtCopy(mDice.chance(0.5));
    std::cout << "  " << mEdits << " edits" << std::endl;
    StopAllThreads();
    while (BaseDocument* open = GetFirstDocument()) KillDocument(open);
    mHost.Pump();
  }

 private:
  static constexpr std::size_t MOST_OBJECTS = 60;

  // alarm() replaces the one still pending, so the 240 seconds run anew from each edit and are no
  // limit for the whole life. It is set first, so that a hang in the base class or in the
  // comparison falls under it as well.
  void finishEdit() override {
    constexpr unsigned LONGEST_EDIT = 240;  // seconds
    alarm(LONGEST_EDIT);
    ++mEdits;
    Edits::finishEdit();
    mSight.look();
  }

  // --- what there is ---

  void openDocument() {
    CallCommand(HostCommand::NewDocument);
    ShowDesktop();
    for (QWidget* const window : QApplication::topLevelWidgets())  // most of the time goes into the view's pixels
      if (window->objectName() == "desktop") window->resize(700, 560);
    mHost.Pump();
  }
  // Before and behind the thing.
  void furnish() {
    make(NodeType::Floor);
    make(Osphere);
    makeThing();
    for (Int32 const type : {Ocube, ObjectType::Light, Ocamera}) make(type);
  }
  // By the menu, where it has an entry.
  BaseObject* make(Int32 type) {
    BaseObject* made = nullptr;
    document().StartUndo();
    // A command leaves its object active, and that is how it is found. Without a command the
    // object has to be filled, inserted and recorded for undo here.
    if (CallCommand(type)) {
      made = document().GetActiveObject();
    } else if ((made = BaseObject::Alloc(type))) {
      fillGeometry(mDice, *made);
      giveFiles(mDice, *made, mFiles);
      document().InsertObject(made, nullptr, nullptr);
      // NEWOBJ is recorded after the insertion. A change, as in hide(), is recorded before it is
      // made, while the former state is still there to be kept.
      document().AddUndo(UNDOTYPE::NEWOBJ, made);
    }
    document().EndUndo();
    // New things would lie inside each other.
    if (made) document().UserSetParameter(made, DescID(POSITION), made->GetRelPos() + mDice.within(150));
    finishEdit();
    return made;
  }
  void makeThing() {
    document().StartUndo();
    BaseList2D* thing = nullptr;
    if (isOf(NodeType::Object)) {
      thing = make(mType);
    } else {
      // Types other than objects need an object that carries them, or else they would not show in
      // the view.
      BaseObject* const owner = &pickAny();
      thing = isOf(NodeType::Tag) ? owner->MakeTag(mType) : makeMaterial(*owner);
      if (auto* const tag = dynamic_cast<BaseTag*>(thing)) fillTag(mDice, *tag, *owner);
    }
    document().EndUndo();
    if (!thing) report("the thing cannot be made");
    // Kept as a link and not as a pointer, because later actions may delete the node or undo its
    // making.
    mThing.SetLink(thing);
    finishEdit();
  }
  bool isOf(Int32 kind) const { return std::ranges::count(NodeCore::TypesOf(kind), mType) > 0; }
  // The thing, or one with the thing as the texture of a colour.
  BaseList2D* makeMaterial(BaseObject& wearer) {
    bool const isShader = isOf(NodeType::Shader);
    BaseMaterial* const material = BaseMaterial::Alloc(isShader ? MaterialType::General : mType);
    document().InsertMaterial(material);
    document().AddUndo(UNDOTYPE::NEWOBJ, material);
    document().SetActiveMaterial(material);
    // The assign command takes no arguments: it works on the active material and the selected
    // object, so both are set before the call.
    document().SetSelection(&wearer, 0);
    CallCommand(HostCommand::AssignMaterial);
    if (!isShader) return material;
    BaseShader* const shader = BaseShader::Alloc(mType);
    // Inserting makes the material the owner of the shader, but the shader has no effect until a
    // parameter refers to it. The loop gives it to the first parameter that takes shaders and
    // leaves the others alone.
    material->InsertShader(shader);
    for (Parameter const& each : getParameters(*material))
      if (each.entry.GetBool(DescKey::TakesShaders)) {
        material->SetParameter(each.id, GeData(shader));
        break;
      }
    return shader;
  }
  // It may have been deleted, or its making undone.
  BaseList2D& findThing() {
    auto* const thing = static_cast<BaseList2D*>(mThing.ForceGetLink());
    // The link can still lead to a node that an undo has taken out, so what counts is whether the
    // node has a document. If that is not the active one, it is made active, since document() and
    // the commands work there.
    BaseDocument* const home = thing ? thing->GetDocument() : nullptr;
    if (!home) makeThing();
    if (home && home != GetActiveDocument()) SetActiveDocument(home);
    // The link is read again because makeThing() may have pointed it to a new node.
    return *static_cast<BaseList2D*>(mThing.ForceGetLink());
  }

  // --- what is done with it ---

  void select(BaseList2D& node) {
    enum Manager { Objects = 1, Tags, Materials, Shaders };
    // Only objects enter the selection of the document. The attribute panel is told about every
    // kind, as change() edits through it.
    if (auto* const object = dynamic_cast<BaseObject*>(&node)) document().SetSelection(object, 0);
    ActiveObjectManager_SetObject(node.IsInstanceOf(NodeType::Tag)        ? Tags
                                  : node.IsInstanceOf(NodeType::Material) ? Materials
                                  : node.IsInstanceOf(NodeType::Shader)   ? Shaders
                                                                          : Objects,
                                  &node, 0, {});
  }
  // To a value and, often, back.
  void change(Parameter const& parameter) {
    if (mDice.chance(0.3)) place();
    GeData former;
    findThing().GetParameter(parameter.id, former);
    // The first round enters a dealt value, the second the former one, and half of the time the
    // second is left out. Thing and nodes are fetched in each round, since pointers from before an
    // edit may not outlive it.
    for (bool const isBack : {false, true}) {
      BaseList2D& thing = findThing();
      std::vector<BaseList2D*> nodes = findNodes();
      GeData const value =
          isBack ? former : Parameters(mDice, nodes, mFiles).deal(thing, parameter.id, parameter.entry);
      // A value without a type means that there is nothing to enter, be it dealt or former.
      if (value.GetType() == DataType::None) return;
      select(thing);
      layAnswers();
      std::cout << "  change " << parameter.id[0].id << std::endl;
      if (!GetAttributeManager()->Edit(parameter.id, value)) return;
      finishEdit();
      if (mDice.chance(0.5)) return;
    }
  }

  void act() {
    struct Action {
      char const* name;
      void (User::*act)();
    };
    // A name that stands twice has twice the chance when rows are picked evenly: undo has 2 of the
    // 19 rows, redo has 1.
    static constexpr Action ACTIONS[] = {
        {"place", &User::place},
        {"shape", &User::shapeObject},
        {"shape", &User::shapeObject},
        {"drag", &User::drag},
        {"group", &User::moveObject},
        {"group", &User::moveObject},
        {"copy and paste", &User::copyAndPaste},
        {"copy and paste", &User::copyAndPaste},
        {"delete", &User::removeNodes},
        {"undo", &User::undo},
        {"undo", &User::undo},
        {"redo", &User::redo},
        {"look through a camera", &User::lookThroughCamera},
        {"hide", &User::hide},
        {"render", &User::render},
        {"change the time", &User::changeTime},
        {"use proxies and volumes", &User::useFiles},
        {"press a button", &User::pressButton},
        {"open a window", &User::openWindow},
    };
    Action const& action = mDice.pick(ACTIONS);
    std::cout << "  " << action.name << std::endl;
    layAnswers();
    (this->*action.act)();
  }
  // Nobody looks for files: they could be those of others.
  static void layAnswers() {
    // The answers are laid anew before each step, so none is left from the step before. File
    // dialogs are cancelled, a question about a running render is answered by stopping it, and
    // other questions get a yes.
    HostScript& script = HostScript::Get();
    script.Reset();
    script.Always(Ask::File, GeData(false));
    script.Always(Ask::Question, GeData("Stop Rendering"), "still being rendered");
    script.Always(Ask::Question, GeData(true));
  }

  BaseObject& pickAny() {
    std::vector<BaseObject*> const objects = findObjects();
    return objects.empty() ? *make(Osphere) : *mDice.pick(objects);
  }
  BaseObject& pickObject() {  // often the thing itself
    // The cast gives null when the thing is a tag, a material or a shader; then any object will
    // do.
    auto* const thing = dynamic_cast<BaseObject*>(&findThing());
    return thing && mDice.chance(0.5) ? *thing : pickAny();
  }
  void place() {
    BaseObject& object = pickObject();
    Int32 const id = mDice.pick(std::initializer_list<Int32>{POSITION, POSITION, ROTATION, SCALE});
    // Scale is dealt around one and not around zero, where the object would shrink to nothing.
    // Position gets a far wider range than rotation.
    Vector const value = id == SCALE ? Vector(1, 1, 1) + mDice.within(0.9) : mDice.within(id == POSITION ? 300 : 3);
    document().UserSetParameter(&object, DescID(id), value);
    finishEdit();
  }
  void drag() {
    BaseObject& object = pickObject();
    select(object);
    // The selection has to reach the view before there are handles to drag.
    mHost.Pump();
    std::vector<MouseStep> steps;
    for (Int32 i = 0; i < 4; ++i) steps.push_back({mDice.roll(60) - 30, mDice.roll(60) - 30});
    HostScript::Get().DragHandle(&object, mDice.chance(0.5) ? -1 : mDice.roll(6), steps);
    finishEdit();
  }
  void copyAndPaste() {
    // Each paste can double what is there, so a scene with more than 60 objects is not copied any
    // further.
    if (findObjects().size() > MOST_OBJECTS) return;
    select(mDice.chance(0.7) ? findThing() : pickObject());
    CallCommand(HostCommand::Copy);
    if (mDice.chance(0.4)) {
      // Goes on to the next document and from the last one back to the first. With a single
      // document that leads to itself, and a new one is opened instead. The copy was made before,
      // so the paste carries it across.
      BaseDocument* const other = document().GetNext() ? document().GetNext() : GetFirstDocument();
      other == &document() ? openDocument() : SetActiveDocument(other);
    }
    CallCommand(HostCommand::Paste);
    finishEdit();
  }
  void lookThroughCamera() {
    // The null entry stands for no camera of the scene, and it keeps the list from being empty
    // when there is none.
    std::vector<BaseObject*> cameras{nullptr};
    for (BaseObject* const each : findObjects())
      if (each->GetType() == Ocamera) cameras.push_back(each);
    document().GetActiveView()->UseCamera(mDice.pick(cameras));
    if (mDice.chance(0.3)) CallCommand(HostCommand::FrameSelected);
    finishEdit();
  }
  void hide() {
    BaseObject& object = pickObject();
    document().StartUndo();
    document().AddUndo(UNDOTYPE::CHANGE_SMALL, &object);
    mDice.chance(0.5) ? object.SetEditorMode(mDice.roll(3)) : object.SetDeformMode(!object.GetDeformMode());
    document().EndUndo();
    finishEdit();
  }
  void render() {
    constexpr Int32 COMMANDS[] = {CommandId::Interactive,     CommandId::Interactive,
                                  CommandId::Interactive,     CommandId::InteractiveInView,
                                  HostCommand::StopRendering, HostCommand::RenderToPictureViewer,
                                  HostCommand::RenderView,    HostCommand::InteractiveRegion};
    CallCommand(mDice.pick(COMMANDS));
    finishEdit();
  }
  void openWindow() {
    constexpr Int32 COMMANDS[] = {CommandId::RenderPasses, CommandId::FrameBuffer,      CommandId::NodeEditor,
                                  CommandId::ColorMapping, HostCommand::RenderSettings, HostCommand::PictureViewer};
    CallCommand(mDice.pick(COMMANDS));
    finishEdit();
  }
  // Each single step back and forth is compared too, not just the two ends.
  void undoAndRedoAll() {
    while (document().Undo()) finishEdit();
    while (document().Redo()) finishEdit();
  }

  Int32 const mType;
  BaseLink mThing;
  Sight mSight;
  Int32 mEdits = 0;
};

std::vector<Int32> findTypes() {
  std::vector<Int32> types;
  for (Int32 const kind : {NodeType::Object, NodeType::Tag, NodeType::Material, NodeType::Shader})
    for (Int32 const type : NodeCore::TypesOf(kind)) types.push_back(type);
  return types;
}

}

int main(int argc, char** argv) {
  std::vector<Filename> const files = findFiles(SOURCE_DIR "/tests");
  auto const load = [](Host& host) { return host.Attach(CinemaPluginEntry, SOURCE_DIR) != nullptr; };
  auto const live = [&](Host& host, Dice& dice) {
    std::vector<Int32> const types = findTypes();
    Dice tame(dice.seed, 0);  // the user enters numbers that make sense
    // Seeds in a row go through the types in turn: with 50 types, seed 53 takes the one at index
    // 3, and 50 seeds in a row cover them all.
    Int32 const type = types[std::size_t(dice.seed % types.size())];
    std::cout << "  type " << type << std::endl;
    User(host, tame, files, type).live();
  };
  return runSeeds(argc, argv, {.renderer = VideoPostType::Renderer, .load = load, .live = live});
}
