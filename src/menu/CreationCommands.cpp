// Commands that make something in the document, each as one undo step.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "menu/MenuItem.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

namespace {

// All that happens while it lives is one step, the host's own commands included.
class UndoStep : public Noncopyable {
 public:
  explicit UndoStep(BaseDocument& document) : mDocument(document) { document.StartUndo(); }
  ~UndoStep() { mDocument.EndUndo(); }

 private:
  BaseDocument& mDocument;
};

// What the host's command made; null: nothing of this type.
BaseObject* callForObject(BaseDocument& document, Int32 command, Int32 type) {
  BaseObject const* const former = document.GetActiveObject();
  CallCommand(command);
  BaseObject* const made = document.GetActiveObject();
  return made && made != former && made->GetType() == type ? made : nullptr;
}

void insertNewMaterial(BaseDocument& document, BaseMaterial& material) {
  material.SetName(material.GetTypeName());
  document.InsertMaterial(&material);
  material.Message(NodeMessage::Created, &document);
  document.AddUndo(UNDOTYPE::NEWOBJ, &material);
}

class NubrixCameraMenuItem final : public MenuItem<NubrixCameraMenuItem, CommandId::Camera> {
 public:
  static constexpr char const* ICON = "camera.png";

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument* document, GeDialog*) override {
    if (!document) return false;
    UndoStep const step(*document);
    BaseObject* const camera = callForObject(*document, HostCommand::NewCamera, Ocamera);
    BaseTag* const tag = camera ? camera->MakeTag(TagType::Camera) : nullptr;
    if (!tag) return false;
    document->AddUndo(UNDOTYPE::NEWOBJ, tag);
    tag->Message(NodeMessage::Created, document);
    EventAdd();
    return true;
  }
};

class NubrixHairMenuItem final : public MenuItem<NubrixHairMenuItem, CommandId::Hair> {
 public:
  static constexpr char const* ICON = "hair.png";

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument* document, GeDialog*) override {
    BaseMaterial* const material = document ? BaseMaterial::Alloc(MaterialType::Hair) : nullptr;
    if (!material) return false;
    UndoStep const step(*document);
    BaseObject* const hair = callForObject(*document, HostCommand::NewHair, NodeType::Hair);
    insertNewMaterial(*document, *material);
    if (BaseTag* const tag = hair ? hair->MakeTag(NodeType::TextureTag) : nullptr)
      static_cast<TextureTag*>(tag)->SetMaterial(material);
    EventAdd();
    return true;
  }
};

template<Int32 type, Int32 id> class MaterialCommandData final : public MenuItem<MaterialCommandData<type, id>, id> {
 public:
  using C4DCommandData::Execute;
  Bool Execute(BaseDocument* document, GeDialog*) override {
    if (!document) return false;
    StopAllThreads();
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    if (!material) return false;
    UndoStep const step(*document);
    insertNewMaterial(*document, *material);
    document->SetActiveMaterial(material);
    EventAdd();
    return true;
  }
};

template<Int32 type, Int32 id> void registerMaterialCommand() {
  getPluginRegister().registerNubrixPlugin<MaterialCommandData<type, id>>();
}

}

template<> void registerCommand<CommandId::Camera>() {
  getPluginRegister().registerNubrixPlugin<NubrixCameraMenuItem>();
}
template<> void registerCommand<CommandId::Hair>() { getPluginRegister().registerNubrixPlugin<NubrixHairMenuItem>(); }

void registerMaterialCommands() {
  registerMaterialCommand<MaterialType::Physical, CommandId::PhysicalMaterial>();
  registerMaterialCommand<MaterialType::General, CommandId::GeneralMaterial>();
  registerMaterialCommand<MaterialType::Layered, CommandId::LayeredMaterial>();
  registerMaterialCommand<MaterialType::Select, CommandId::SelectMaterial>();
  registerMaterialCommand<MaterialType::Skin, CommandId::SkinMaterial>();
  registerMaterialCommand<MaterialType::Hair, CommandId::HairMaterial>();
  registerMaterialCommand<MaterialType::Light, CommandId::LightMaterial>();
  registerMaterialCommand<MaterialType::RaySwitch, CommandId::RaySwitchMaterial>();
  registerMaterialCommand<MaterialType::ShadowCatcher, CommandId::ShadowCatcherMaterial>();
  registerMaterialCommand<MaterialType::Volume, CommandId::VolumeMaterial>();
}

}
