/*
 * Presents the layer tree of a Layer shader as numbered ports and turns writes to those ports into
 * edits of the tree. The numbering is lazy: findLayer() and generatePorts() call initialize(),
 * which fills maps from id to layer and back, and the other methods look layers up there. When
 * layers come or go, the change is made in a LayerShaderWrapper and saved to the shader. Then
 * flush() drops the maps, because they hold raw pointers to layers and ids that depend on their
 * order.
 */
#include "materials/nodesystem/porthandlers/LayerShaderPortsHandler.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/LayerShaderWrapper.h"
#include "materials/utils/ShaderTree.h"

namespace Kestal::Nubrix::NodeSystem {

using Layer = LayerShaderWrapper::Layer;

// --- Which ports there are

void LayerShaderPortsHandler::flush() {
  mLayers.clear();
  mPorts.clear();
  mFolders.clear();
  mIsInitialized = false;
}

// Ids count level by level, so that most of them stay when layers are added. Folders count apart from ports.
void LayerShaderPortsHandler::initialize() {
  if (std::exchange(mIsInitialized, true)) return;
  constexpr Int32 LEVEL = 1000, PORTS = 10000, NEARLY = 100;
  // Goes on to the next multiple of the step, or one further if that is too near: 1003 gives 2000,
  // but 1950 gives 3000. So a level can grow by about a hundred layers before it pushes the next
  // one on.
  auto const startNext = [](Int32 id, Int32 step) { return (id + NEARLY) / step * step + step; };
  Int32 id = LEVEL;
  auto const number = [&](bool foldersOnly, auto& ids) {
    // Breadth first: a pass numbers every list of one depth and gathers the children of its
    // folders for the next pass. A null entry is skipped by the inner loop.
    Stack<LayerShaderLayer*> level{getShader().GetFirstLayer()};  // the first ones of their lists
    for (bool isFirst = true; !level.empty(); isFirst = false) {
      Stack<LayerShaderLayer*> next;
      bool isNewLevel = !isFirst;
      for (LayerShaderLayer* layer : level)
        for (; layer; layer = layer->GetNext()) {
          bool const isFolder = layer->GetType() == FolderLayer;
          if (isFolder) next.push_back(getFirstSubshader(*layer));
          if (foldersOnly && !isFolder) continue;
          // The jump waits for the first layer that really gets an id, so a level without folders
          // uses up no range in the folder pass.
          if (std::exchange(isNewLevel, false)) id = startNext(id, LEVEL);
          ids[layer] = id;
          mLayers[id++] = layer;
        }
      level = std::move(next);
    }
  };
  number(true, mFolders);
  // With three folders at the top, 1000 to 1002, and none below, the port that adds on top gets
  // 10000 and the top layers follow from 10001. A folder ends up with two ids, one for its group
  // and one for its adding port, and both lead to the same layer.
  id = startNext(id, PORTS);
  mAddPort = id;
  mLayers[id++] = nullptr;
  number(false, mPorts);
}

// Layers without a name of their own are called like what they show.
::String LayerShaderPortsHandler::getLabel(LayerShaderLayer const& layer) const {
  ::String const name = layer.GetName(mNode.GetDocument());
  // A name counts as the layer's own only if it differs from the shader's name; otherwise the
  // title of the shader is shown, or of the one that represents a shared shader.
  GeData texture;
  if (layer.GetType() == ShaderLayer) layer.GetParameter(LayerParameter::Texture, texture);
  BaseList2D* shader = texture.GetLink(mNode.GetDocument());
  if (!shader) return !name.IsEmpty() ? name : layer.GetType() == FolderLayer ? "Folder" : "Layer";
  if (!name.IsEmpty() && !(name == shader->GetName())) return name;
  if (SharedShader::cast(shader)) shader = SharedShader::getRepresentingSubshader(*shader);
  return shader ? getTitle(*shader) : name;
}

// Needs initialize() to have numbered these same layers, since at() throws for a layer without an
// id.
void LayerShaderPortsHandler::describe(LayerShaderLayer const* first, BaseContainer& group) const {
  constexpr Int32 LABEL = 1;
  for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext()) {
    bool const isFolder = layer->GetType() == FolderLayer;
    ::String const name = getLabel(*layer);
    if (!isFolder) {
      group.SetString(mPorts.at(layer), name);
      continue;
    }
    BaseContainer folder;
    folder.SetString(LABEL, name);
    folder.SetString(mPorts.at(layer), "Add shader");
    describe(getFirstSubshader(*layer), folder);
    group.SetContainer(mFolders.at(layer), folder);
  }
}

void LayerShaderPortsHandler::generatePorts(ContainerWrapper ports) {
  initialize();
  ports->SetString(mAddPort, "Add shader");
  describe(getShader().GetFirstLayer(), *ports);
}

// --- One port

LayerShaderLayer* LayerShaderPortsHandler::findLayer(Int32 id) {
  initialize();
  auto const found = mLayers.find(id);
  return found != mLayers.end() ? found->second : nullptr;
}

Flags<PortFlag> LayerShaderPortsHandler::getPropertyState(Int32 id) {
  LayerShaderLayer const* const layer = findLayer(id);
  GeData isActive;
  if (layer && layer->GetParameter(LayerParameter::Active, isActive) && !isActive.GetBool()) return PortFlag::Disabled;
  return {};
}

PortDataType LayerShaderPortsHandler::getPropertyType(Int32 id) {
  LayerShaderLayer const* const layer = findLayer(id);
  // Null stands for an unknown id as well as for the port that adds on top, so the id itself has
  // to decide.
  bool const isPort = layer ? layer->GetType() == FolderLayer || layer->GetType() == ShaderLayer : id == mAddPort;
  return isPort ? PortDataType{DataType::Link, NodeType::Shader} : PortDataType();
}

Optional<GeData> LayerShaderPortsHandler::getPropertyValue(Int32 id) {
  LayerShaderLayer const* const layer = findLayer(id);
  GeData value;
  if (!layer || layer->GetType() != ShaderLayer || !layer->GetParameter(LayerParameter::Texture, value)) return {};
  return value;
}

void LayerShaderPortsHandler::setPropertyValue(Int32 id, GeData const& value) {
  // Has to come before mAddPort is read, because the numbering behind this call sets it.
  LayerShaderLayer* const layer = findLayer(id);
  auto* const shader = static_cast<BaseShader*>(value.GetLink(nullptr, NodeType::Shader));
  if ((!layer && id != mAddPort) || (layer && layer->GetType() != FolderLayer && layer->GetType() != ShaderLayer))
    return;
  if (!layer || layer->GetType() == FolderLayer) {
    if (shader) addLayer(layer, *shader);
  } else if (shader || mBehaviour.has(PortHandlerBehaviorFlag::KeepLayerOnUnlink)) {
    // Only the link changes here; the layers and their ids stay as they are, so no flush()
    // follows.
    layer->SetParameter(LayerParameter::Texture, GeData(shader));
    mNode.SetDirty(Dirty::Data);
    mNode.Message(NodeMessage::Changed);
  } else {
    removeLayer(*layer);
  }
}

// --- Layers that come and go

void LayerShaderPortsHandler::addLayer(LayerShaderLayer const* folder, BaseShader& shader) {
  LayerShaderWrapper edited(getShader());
  Stack<Layer>* list = &edited.layers;
  if (folder) {
    int place = 0;
    // Yields the list that holds the folder and the folder's place in it; the new layer then goes
    // into the folder's own list.
    list = edited.find(*folder, place);
    if (!list) return;
    list = &(*list)[place].layers;
  }
  list->insert(0, Layer(&shader));
  if (edited.save(getShader())) flush();
  EventAdd();
}

void LayerShaderPortsHandler::removeLayer(LayerShaderLayer const& layer) {
  LayerShaderWrapper edited(getShader());
  int place = 0;
  Stack<Layer>* const list = edited.find(layer, place);
  if (!list) return;
  list->erase(place);
  if (edited.save(getShader())) flush();
  EventAdd();
}

void LayerShaderPortsHandler::removeEmptyDynamicPorts() {
  LayerShaderWrapper edited(getShader());
  Stack<Stack<Layer>*> open{&edited.layers};
  bool isChanged = false;
  while (!open.empty()) {
    Stack<Layer>& list = *open.back();
    open.pop_back();
    // Backwards, so that erasing does not shift layers that are still to be checked. Folders stay
    // even when nothing is left in them.
    for (int i = list.size(); i-- > 0;)
      if (list[i].type == ShaderLayer && !list[i].getShader(mNode.GetDocument())) {
        list.erase(i);
        isChanged = true;
      }
    // Only after the erasing, as these pointers lead into elements of the list, which erasing can
    // move.
    for (Layer& layer : list) open.push_back(&layer.layers);
  }
  if (!isChanged) return;
  if (edited.save(getShader())) flush();
  EventAdd();
}

}
