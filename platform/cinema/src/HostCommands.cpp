/*
 * Registers commands that create objects, hair and materials, and asks the registered commands
 * which manager they belong to. A command wraps two functions, one to run and one for its state.
 * New objects, the figure and hair pass through InsertNewObject, which makes the undo step,
 * selects and then places them; materials have a similar path of their own. The API version picks
 * the form of a command record both when registering and when asking, and the two choices have to
 * agree.
 */
#include "cinema/src/HostCommands.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/HostInfo.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/src/PluginTable.h"

namespace {

constexpr Int32 AskManager = 300001001;  // message to a command, with a CommandInformation

// Object types that the host offers in its menus.
constexpr Int32 OfferedObjects[] = {Olight,
                                    Ocamera,
                                    NodeType::Floor,
                                    Osky,
                                    NodeType::Environment,
                                    NodeType::Foreground,
                                    NodeType::Background,
                                    NodeType::Stage,
                                    Oinstance,
                                    Onull,
                                    Osymmetry,
                                    Oarray,
                                    Ocube,
                                    Osphere,
                                    NodeType::Disc,
                                    NodeType::Plane,
                                    NodeType::Cylinder,
                                    NodeType::Cone,
                                    NodeType::Torus,
                                    NodeType::Cloner,
                                    Osubdivision};

// Parent is empty or GeDialog*, so that one body overrides Execute and GetState in both
// signatures.
template<class... Parent> class HostCommandOf : public CommandDataOf<Parent...> {
 public:
  HostCommandOf(std::function<Bool(BaseDocument*)> run, std::function<Int32(BaseDocument*)> state)
      : mRun(std::move(run)), mState(std::move(state)) {}
  Bool Execute(BaseDocument* document, Parent...) override { return mRun(document); }
  Int32 GetState(BaseDocument* document, Parent...) override { return mState ? mState(document) : CommandEnabled; }

 private:
  std::function<Bool(BaseDocument*)> mRun;
  std::function<Int32(BaseDocument*)> mState;
};

// Disables a command while there is no document. The creating functions rely on this, as they use
// the document without a check.
Int32 EnabledWithDocument(BaseDocument* document) { return document ? CommandEnabled : 0; }

// As the user looks: cameras show what the view shows, and a sun lights it, from over the left shoulder.
void PlaceByView(BaseDocument const& document, BaseObject& object) {
  constexpr Int32 RenderersSun = 1032153;
  // Radians, added to the view's heading: with a heading of 0.5 the sun gets -0.2.
  constexpr Float BesideView = -0.7;
  BaseDraw const* const view = document.GetActiveView();
  if (!view) return;
  BaseObject* const sceneCamera = view->GetSceneCamera(&document);
  BaseObject& shown = sceneCamera ? *sceneCamera : *view->GetEditorCamera();
  if (object.GetType() == Ocamera) {
    *object.GetDataInstance() = *shown.GetDataInstance();
    // The global matrix isn't part of the container copied above.
    object.SetMg(shown.GetMg());
  } else if (object.GetType() == RenderersSun) {
    constexpr Int32 Rotation = 904;
    // Heading comes from the view, pitch stays the object's own, and bank is 0.
    Vector const turn(MatrixToHPB(shown.GetMg()).x + BesideView, object.GetAbsRot().y, 0);
    object.SetParameter(DescID(Rotation), turn, DESCFLAGS_SET::UserInteraction);  // its own angles follow
  }
}

// What every creating command does around the insertion: one undo step, selection, message, event.
Bool InsertNewObject(BaseDocument* document, BaseObject* object) {
  if (!object) return false;
  object->SetName(object->GetTypeName());
  document->StartUndo();
  document->InsertObject(object, nullptr, nullptr, true);
  // NEWOBJ has to follow the insertion, as undoing it takes the inserted object out again.
  document->AddUndo(UNDOTYPE::NEWOBJ, object);
  document->SetSelection(object, 0);
  document->EndUndo();
  object->Message(NodeMessage::Created, document);
  // Needs no undo of its own: undoing the creation removes the object together with its place.
  PlaceByView(*document, *object);
  EventAdd();
  return true;
}

// The cube goes under the null before the insertion, so the one undo step of InsertNewObject
// covers both.
Bool MakeFigure(BaseDocument* document) {
  BaseObject* const figure = BaseObject::Alloc(Onull);
  BaseObject* const body = BaseObject::Alloc(Ocube);
  if (figure && body) body->InsertUnder(figure);
  return InsertNewObject(document, figure);
}

// Hair grows on what is selected, if that has a surface.
Bool MakeHair(BaseDocument* document) {
  constexpr Int32 Surface = 990004;
  // Read before the insertion, which moves the selection to the hair itself.
  BaseObject* const selected = document->GetActiveObject();
  BaseObject* const hair = BaseObject::Alloc(NodeType::Hair);
  if (hair && selected && (selected->IsGenerator() || selected->GetType() == Opolygon))
    hair->GetDataInstance()->SetLink(Surface, selected);
  return InsertNewObject(document, hair);
}

// The counterpart of InsertNewObject for materials, without the message and the placing.
Bool MakeMaterial(BaseDocument* document) {
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  if (!material) return false;
  material->SetName(material->GetTypeName());
  document->StartUndo();
  document->InsertMaterial(material, nullptr, true);
  document->AddUndo(UNDOTYPE::NEWOBJ, material);
  document->SetActiveMaterial(material);
  document->EndUndo();
  EventAdd();
  return true;
}

// The record holds a pointer to a member function, called on its instance; a record without one is
// passed over.
template<class... Parent> void AskForManager(CommandRecordOf<Parent...> const& record, CommandInformation& answer) {
  if (record.message) (record.instance->*record.message)(AskManager, &answer);
}

}  // namespace

Bool AddHostCommand(Int32 id, String const& name, std::function<Bool(BaseDocument*)> run,
                    std::function<Int32(BaseDocument*)> state) {
  if (GetApiVersion() >= 21000)
    return RegisterCommandPlugin(id, name, 0, nullptr, {},
                                 new HostCommandOf<GeDialog*>(std::move(run), std::move(state)));
  return RegisterCommandPlugin(id, name, 0, nullptr, {}, new HostCommandOf<>(std::move(run), std::move(state)));
}

// The type also serves as the command's id. A type that the registry doesn't know gives false and
// no command.
Bool AddObjectCommand(Int32 type) {
  NodeTypeInfo const* const info = FindNodeType(type);
  if (!info) return false;
  return AddHostCommand(
      type, info->name, [type](BaseDocument* document) { return InsertNewObject(document, BaseObject::Alloc(type)); },
      EnabledWithDocument);
}

void AddHostCommands() {
  // The results are ignored, so an unknown type just goes without a command.
  for (Int32 const type : OfferedObjects) AddObjectCommand(type);
  AddHostCommand(HostCommand::NewHair, "Add Hair", MakeHair, EnabledWithDocument);
  AddDeskCommands();
  AddHostCommand(HostCommand::NewFigure, "Figure", MakeFigure, EnabledWithDocument);
  AddHostCommand(HostCommand::NewMaterial, "New Material", MakeMaterial, EnabledWithDocument);
}

void AskCommandManagers() {
  for (BasePlugin* command : PluginTable::OfType(PluginType::Command)) {
    CommandInformation answer{command->GetID()};
    void* const record = command->GetPluginStructure();
    // The void pointer carries no type: the cast has to follow the same version test as
    // AddHostCommand, or the member function would be called with the wrong arguments.
    if (GetApiVersion() >= 21000)
      AskForManager(*static_cast<CommandRecordOf<GeDialog*>*>(record), answer);
    else
      AskForManager(*static_cast<CommandRecordOf<>*>(record), answer);
  }
}
