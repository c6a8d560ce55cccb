/*
 * Lets several shader nodes of a document show one texture. Each instance owns a copy of it and
 * stores an id, and connect() joins instances of equal id and document in one control block, which
 * the handlers for parameters, descriptions and messages rely on. The parameters of the texture
 * appear in the instance under shifted ids and are shifted back before they reach the texture.
 * Where one copy must stand for the whole share, the first suitable instance provides it. Data of
 * older files is kept aside in Read and converted once the document has been loaded or merged.
 */
#include "materials/shaders/SharedShader.h"

#include "cinema/Description.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/SharedShaderMap.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/shaders/SharedShaderParameters.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "tintora/ConstantColorMap.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace SharedShaderParameter;

namespace {

// Only the first level of the id is compared, so a component of a parameter counts as embedded
// along with it. Both ends belong to the range.
bool isEmbedded(DescID const& id) { return id[0].id >= FirstEmbedded && id[0].id <= LastEmbedded; }

// Moves the first level alone and keeps its type and creator, as well as any deeper levels. With
// `by` set to FirstEmbedded, id 1000 becomes FirstEmbedded + 1000, and toReal leads back to 1000.
DescID shift(DescID id, Int32 by) {
  id.SetLevel(0, {id[0].id + by, id[0].dataType, id[0].creator});
  return id;
}
DescID toReal(DescID const& id) { return shift(id, -FirstEmbedded); }

// Asks the texture to describe this one link instead of all its parameters. If it cannot, the
// answer is no.
bool takesShaders(BaseShader& texture, DescID const& link) {
  Description description;
  description.SetSingleId(link);
  BaseContainer* const entry =
      texture.GetDescription(&description, DESCFLAGS_DESC()) ? description.GetParameterI(link) : nullptr;
  return entry && entry->GetBool(DescKey::TakesShaders);
}

// Shows the parameters of the texture among those of the instance, under ids of their own.
void embed(Description& description, Description::Entry* first, DescID const& group) {
  constexpr Int32 SHADER_GROUP = 805, BASIC_GROUP = 110050, INTERNAL_GROUP = 831;
  for (Description::Entry* entry = first; entry; entry = entry->GetNext()) {
    Int32 const id = entry->id[0].id;
    if (id == SHADER_GROUP) {
      // The shader group is not copied. Its children are added under the unshifted id, and so land
      // in the instance's own group of that id.
      embed(description, entry->GetDown(), entry->id);
    } else if (id != BASIC_GROUP && id != INTERNAL_GROUP) {
      // Children must name the shifted id as their group, since that is the one under which the
      // parent has just been added.
      DescID const shown = shift(entry->id, FirstEmbedded);
      description.AddParameter(shown, *entry->settings, group);
      embed(description, entry->GetDown(), shown);
    }
  }
}

}

// Accepts null. The type is checked before the node data is taken, because GetNodeData does not
// check it.
SharedShader* SharedShader::cast(BaseList2D* node) {
  return node && node->GetType() == ShaderType::Shared ? node->GetNodeData<SharedShader>() : nullptr;
}

// The search starts at the owner, so a shared shader is never its own enclosing one. Null means
// that no share lies around it.
BaseShader* SharedShader::findEnclosing(BaseList2D const& shader) {
  BaseList2D* owner = getOwner(shader);
  while (owner && !cast(owner)) owner = getOwner(*owner);
  return static_cast<BaseShader*>(owner);
}

// --- The share

BaseShader* SharedShader::getSubshader() const {
  BaseShader* const node = getShader();
  BaseList2D* const texture =
      node ? node->GetDataInstance()->GetLink(Texture, node->GetDocument(), NodeType::Shader) : nullptr;
  // A link alone is not enough: the texture counts only if this instance owns it. A shader linked
  // from elsewhere is treated as if there were none.
  return texture && getOwner(*texture) == node ? static_cast<BaseShader*>(texture) : nullptr;
}

namespace {

// Everything around it that is shared shows the copy in which it lies.
bool isRepresenting(BaseShader const& instance) {
  // Say a share has the instances A1 and A2, and each copy of its texture contains an instance of
  // another share. If A1 provides the texture shown for the outer share, only the inner instance
  // within A1 represents its own share. Without this test, a copy that nobody sees could be
  // chosen.
  BaseShader* const outer = SharedShader::findEnclosing(instance);
  if (!outer) return true;
  // The question climbs outwards through getRepresentingSubshader, which calls this function
  // again. Meeting an outer share that is already being asked about ends the recursion with no.
  // Each thread has its own stack, and every push must be matched by a pop.
  static thread_local Stack<BaseShader const*> asked;  // in a damaged document shares may contain each other
  if (std::ranges::find(asked, outer) != asked.end()) return false;
  asked.push_back(outer);
  BaseShader const* const shown = SharedShader::getRepresentingSubshader(*outer);
  asked.pop_back();
  return shown && getOwner(*shown) == outer;
}

// The order of the instances decides: the first that represents the share and also has a texture
// wins.
BaseShader* findRepresentingSubshader(Stack<BaseShader*> const& instances) {
  for (BaseShader* const instance : instances)
    if (BaseShader* const texture = isRepresenting(*instance) ? SharedShader::cast(instance)->getSubshader() : nullptr)
      return texture;
  return nullptr;
}

}

BaseShader* SharedShader::getRepresentingSubshader(BaseList2D& instance) {
  SharedShader* const shared = cast(&instance);
  return shared ? findRepresentingSubshader(shared->getInstances()) : nullptr;
}

BaseShader* SharedShader::getRepresentingSubshader(C4DUniqueID const& id, BaseDocument& document) {
  auto const share = SharedShaderControlBlock::find(id, document);
  return share ? findRepresentingSubshader(share->getInstances()) : nullptr;
}

Stack<BaseShader*> SharedShader::getRepresentingInstances() {
  Stack<BaseShader*> representing;
  for (BaseShader* const instance : getInstances())
    if (isRepresenting(*instance)) representing.push_back(instance);
  return representing;
}

// An id is made when none is stored and written to the node at once, so that the next call returns
// the same one. The method is const but may therefore change the parameters.
C4DUniqueID SharedShader::getId() const {
  ContainerWrapper const parameters(getShader());
  if (auto const stored = C4DUniqueID::read(ConstContainerWrapper(parameters), Id)) return *stored;
  C4DUniqueID const fresh;
  fresh.write(parameters, Id);
  return fresh;
}

// Brings the membership in line with the node's present texture, id and document, and returns the
// texture. It may be called again at any time. Without an owned texture or a document, the node
// leaves its share and the result is null.
BaseShader* SharedShader::connect() {
  BaseShader* const texture = getSubshader();
  BaseDocument* const document = texture ? getShader()->GetDocument() : nullptr;
  if (!document) return leaveShare(), nullptr;

  C4DUniqueID const id = getId();
  // A changed id or another document makes the old share the wrong one, so it is left before the
  // new one is fetched.
  if (!mShare || !(mShare->getId() == id) || mShare->getDocument() != document) {
    leaveShare();
    mShare = SharedShaderControlBlock::get(id, *document);
    // The control block may carry another id than the one asked for. The node then takes that id
    // over; otherwise every later call would find a mismatch and join anew.
    if (!(mShare->getId() == id)) mShare->getId().write(ContainerWrapper(getShader()), Id);
  }
  mShare->link(*getShader());
  // The check keeps the instance from watching the same texture twice.
  if (!texture->HasEventNotification(document, getShader(), WatchedEvent::Message)) watch(*texture);
  return texture;
}

// Does nothing without a share, so callers need not check first.
void SharedShader::leaveShare() {
  if (mShare) mShare->unlink(*getShader());
  mShare = {};
}

Stack<BaseShader*> SharedShader::getInstances() { return connect() ? mShare->getInstances() : Stack<BaseShader*>(); }

// --- The node

Bool SharedShader::Init(GeListNode* node) {
  // A new node starts with an id of its own and so shares with no other until it is given an id in
  // use.
  C4DUniqueID().write(ContainerWrapper(static_cast<BaseList2D*>(node)), Id);
  return NubrixShaderPlugin::Init(node);
}

void SharedShader::Free(GeListNode* node) {
  // Must come before the base class frees the node, or the share would keep a pointer to it.
  leaveShare();
  NubrixShaderPlugin::Free(node);
}

// A copy follows its share as soon as it lies in the document.
Bool SharedShader::CopyTo(NodeData* dest, GeListNode* source, GeListNode* target, COPYFLAGS flags, AliasTrans* links) {
  auto& copy = static_cast<SharedShader&>(*dest);
  // The target may already belong to a share. It has to leave that one before its pointer is
  // overwritten, or it would stay listed there.
  copy.leaveShare();
  copy.mShare = mShare;
  if (mShare) mShare->link(*copy.getShader());
  return NubrixShaderPlugin::CopyTo(dest, source, target, flags, links);
}

Bool SharedShader::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!NubrixShaderPlugin::GetDDescription(node, description, flags)) return false;
  BaseShader* const texture = connect();
  if (!texture) return true;
  PanelEntries(*description).hide(EmptyHint);

  Description own;
  // The host may ask for one entry only. If that is an embedded one, the texture is asked for its
  // real counterpart; if not, the texture has nothing to add.
  if (DescID const* const single = description->GetSingleId()) {
    if (!isEmbedded(*single)) return true;
    own.SetSingleId(toReal(*single));
  }
  // Loaded speaks of the instance's description, so it is withheld from the texture, which still
  // has to load its own.
  if (texture->GetDescription(&own, flags & ~DESCFLAGS_DESC::Loaded)) embed(*description, own.GetFirstEntry(), {});
  return true;
}

Bool SharedShader::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  if (!isEmbedded(id)) return NubrixShaderPlugin::GetDParameter(node, id, value, flags);
  if (BaseShader* const texture = connect()) texture->GetParameter(toReal(id), value, flags);
  // Set even without a texture, because the id belongs to the embedded range and the base class
  // holds nothing under it.
  flags |= DESCFLAGS_GET::Got;
  return true;
}

Bool SharedShader::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  if (id[0].id == Texture) {
    // The link is stored first, since connect reads it from the container. Clearing it thus makes
    // the instance leave its share.
    getShader()->GetDataInstance()->SetData(Texture, value);
    updateName();
    connect();
  } else if (isEmbedded(id)) {
    BaseShader* const texture = connect();
    bool const isUser = Has(flags, DESCFLAGS_SET::UserInteraction);
    // The undo step has to record the texture before the change. Changes that do not come from the
    // user add none.
    if (texture && isUser) texture->GetDocument()->AddUndo(UNDOTYPE::CHANGE_SMALL, texture);
    if (texture && texture->SetParameter(toReal(id), value, flags)) texture->Message(NodeMessage::Changed);
  } else {
    return NubrixShaderPlugin::SetDParameter(node, id, value, flags);
  }
  flags |= DESCFLAGS_SET::Set;
  return true;
}

// Keys go to the texture; links to other textures stay with the instance.
Bool SharedShader::TranslateDescID(GeListNode*, DescID const& id, DescID& realId, C4DAtom*& target) {
  constexpr Int32 NAME = 900, OF_EVERY_NODE[] = {NAME, 1001068, 1001069};
  bool const isGeneral = std::ranges::find(OF_EVERY_NODE, id[0].id) != std::end(OF_EVERY_NODE);
  // General ids lead to the texture unchanged, embedded ones are shifted back. On false, realId
  // and target remain untouched.
  BaseShader* const texture = isGeneral || isEmbedded(id) ? connect() : nullptr;
  if (!texture || (!isGeneral && takesShaders(*texture, toReal(id)))) return false;
  realId = isGeneral ? id : toReal(id);
  target = texture;
  return true;
}

Bool SharedShader::Message(GeListNode* node, Int32 type, void* data) {
  switch (type) {
    case NodeMessage::Changed:
      connect();
      break;
    case NodeMessage::CheckUpdate:
      if (auto const& check = *static_cast<DescriptionCheck*>(data); isEmbedded(check.id))
        adoptTexture(toReal(check.id));
      break;
    case NodeMessage::Command: {
      DescID const& button = static_cast<DescriptionCommand*>(data)->id;
      if (!isEmbedded(button)) {
        requestCommand(button[0].id);
      } else if (BaseShader* const texture = connect()) {
        // The button is pressed in the texture under its real id. The message still goes on to the
        // base class afterwards.
        DescriptionCommand command{toReal(button)};
        texture->Message(NodeMessage::Command, &command);
      }
      break;
    }
    case NodeMessage::DocumentInfo: {
      Int32 const event = static_cast<DocumentInfoData*>(data)->type;
      // Conversion comes before connect, as it may supply both the texture and the id that connect
      // needs.
      if (event == DocumentEvent::Loaded || event == DocumentEvent::Merged) convertOldData();
      connect();
      break;
    }
    case NodeMessage::Event:
      handleEvent(*static_cast<EventNotification*>(data));
      break;
    case NodeMessage::InitialChannel: {
      // Here the base class goes first, so that the name and the share are brought up to date from
      // what it has set. Returning directly keeps it from getting the message twice.
      Bool const answer = NubrixShaderPlugin::Message(node, type, data);
      updateName();
      connect();
      return answer;
    }
  }
  return NubrixShaderPlugin::Message(node, type, data);
}

// --- Rendering

int SharedShader::defaultSubshaderId() const { return Texture; }

Int32 SharedShader::GetRenderInfo(BaseShader*) {
  // Uses getSubshader instead of connect, so asking for render information does not alter the
  // share.
  BaseShader* const texture = getSubshader();
  return texture ? texture->GetRenderInfo() : 0;
}

BaseShader* SharedShader::GetSubsurfaceShader(BaseShader*) {
  BaseShader* const texture = getSubshader();
  return texture && texture->GetNodeData() ? texture->GetNodeData<ShaderData>()->GetSubsurfaceShader(texture) : nullptr;
}

// A render knows the share by its id: nothing has to be connected.
EntityHolder<IMap> SharedShader::makeMap(Inputs& inputs) {
  ColorOrMap const texture = inputs.getTexture(Texture);
  if (!texture.map) return makeEntity<ConstantColorMap>();  // black
  MaterialPool const* const pool = inputs.request.pool;
  // An export gets the plain texture, without the map that ties it to a share.
  if (pool && pool->getFlags().has(MaterialPool::Flag::ExportShaders)) return texture.map;
  // Instances of one share arrive at the same key if they are requested alike. The properties and
  // the colour conversion are part of it, so a texture requested with conversion is kept apart
  // from the same one without.
  HashBuilder key;
  key.add(C4DUniqueID::Hasher()(getId())).add(inputs.request.properties.bits);
  key.add(inputs.request.flags.has(ShaderFlag::NoColorConversion));
  return makeEntity<SharedShaderMap>(texture, key.value);
}

// --- Documents of older versions

Bool SharedShader::Read(GeListNode*, HyperFile* file, Int32 level) {
  // Level 0 holds nothing but a link, level 1 a presence flag, the id, the type and then the
  // texture, in that order. Higher levels have nothing to read here. An early return still reports
  // success and leaves in mOld what was read so far.
  if (level > 1) return true;
  mOld = makeAutoPtr<OldData>();
  mOld->isLinkOnly = level < 1;
  Bool isPresent = false;
  if (level < 1 || !file->ReadBool(&isPresent) || !isPresent) return true;
  mOld->id = C4DUniqueID::read(*file);
  if (!mOld->id) return true;
  mOld->id->write(ContainerWrapper(getShader()), Id);

  Int32 type = 0;
  if (!file->ReadInt32(&type) || type <= 0) return true;
  mOld->texture = BaseShader::Alloc(type);
  if (mOld->texture && !mOld->texture->ReadObject(file, true)) BaseList2D::Free(mOld->texture);
  return true;
}

// Now that the document is complete: its first instance gets the texture itself, the others copies.
void SharedShader::convertOldData() {
  // Moving the data out lets the conversion run only once, even if the document reports loading
  // again.
  AutoPtr<OldData> const old = std::move(mOld);
  BaseDocument* const document = getShader()->GetDocument();
  if (!old || !document || (!old->isLinkOnly && !old->id)) return;

  C4DUniqueID id;
  BaseShader* texture = nullptr;
  if (old->isLinkOnly) {
    BaseLink const* const link = getShader()->GetDataInstance()->GetBaseLink(Texture);
    BaseList2D* const linked = link ? link->ForceGetLink() : nullptr;
    if (!linked || !linked->IsInstanceOf(NodeType::Shader)) return hold(nullptr, id, nullptr);
    auto& shader = static_cast<BaseShader&>(*linked);
    if (auto const held = MaterialNodesHook::takeOldTexture(*document, shader)) {
      id = *held;
      // The instance that comes first takes the texture itself. For a later one the shader already
      // lies in another instance, so it copies both the id and the texture from there.
      texture = &shader;
    } else if (SharedShader* const other = cast(getOwner(shader)); other && other != this) {
      id = other->getId();
      texture = shader.GetClone(COPYFLAGS::None);
    }
  } else {
    id = *old->id;
    // Three sources are tried in turn: the texture kept for the document, a clone from another
    // instance of the same share, and last the one read with this node. Once one is found, the
    // loop passes over the remaining instances.
    texture = MaterialNodesHook::takeOldTexture(*document, id);
    for (BaseShader* const other : SharedShaderControlBlock::get(id, *document)->getInstances())
      if (BaseShader* const shared = texture || other == getShader() ? nullptr : cast(other)->getSubshader())
        texture = shared->GetClone(COPYFLAGS::None);
    if (!texture) texture = std::exchange(old->texture, nullptr);
  }
  // Without a texture the instance gets a fresh id, so that it does not stay tied to the former
  // share.
  hold(texture, texture ? id : C4DUniqueID(), nullptr);
}

template<> void registerNode<ShaderType::Shared>() { getPluginRegister().registerNubrixPlugin<SharedShader>(); }

}
