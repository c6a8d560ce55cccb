/*
 * Drives the proxy object in the scene: its set-up, its panel and its buttons. The panel is built
 * from the mesh file that is loaded, and its material slots are no parameters of their own but
 * texture tags of the object, read and written through it. Files, point clouds and polygon objects
 * come from three loaders that all proxies share and that exist between registerPlugin and
 * unregisterPlugin. An export runs from pickSceneObject through the host's pick session to
 * exportSceneObject, which starts the saver and hands the written file to takeExported.
 */
#include "exchange/proxy/ProxyObject.h"

#include <algorithm>
#include <cmath>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BasePlugin.h"
#include "cinema/C4DThread.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "exchange/SaverTypes.h"
#include "exchange/ViewportDisplay.h"
#include "exchange/proxy/ProxyExporterParameters.h"
#include "exchange/proxy/ProxyImporter.h"
#include "exchange/proxy/ProxyParameters.h"
#include "foundation/StringUtils.h"
#include "gui/ExtendedDescription.h"
#include "kestal/FileUtils.h"
#include "kestal/Str.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/DocumentUtils.h"
#include "utils/Hooks.h"
#include "utils/Logging.h"
#include "utils/PanelEntries.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

using namespace ProxyParameter;

// The maps hold weak references, so an entry may have expired and has to be locked before use, as
// reload does. Access to each map needs the lock of its loader.
AutoPtr<WeakFutureCache<Io::Path, SharedPtr<ProxyObject::MeshFileData>>> ProxyObject::mMeshFileLoader;
AutoPtr<WeakFutureCache<ProxyFrameKey, Stack<Pos>>> ProxyObject::mPointCloudLoader;
AutoPtr<WeakFutureCache<ProxyFrameKey, SharedPtr<ProxyObject::SynchronizedPolygonObject>>>
    ProxyObject::mPolygonObjectLoader;

namespace {

constexpr Int32 DISK_LEVEL = 1, GENERATOR = 0x4004;  // whose cache is a polygon object
constexpr char SUFFIX[] = ".nbgeo";

constexpr Default DEFAULTS[] = {{Display, TaggedBox}, {PointShare, 0.1},      {Animate, true},
                                {AnimationMode, 2},   {AnimationOffset, 0.0}, {AnimationSpeed, 1.0}};

bool isMaterialSlot(Int32 id) { return id >= FirstMaterial && id <= LastMaterial; }

// The proxy that waits for the user to pick an object. It may be gone by then.
BaseLink& getAskingProxy() {
  // The pick session calls a static function that gets no proxy, so the one that asked is kept
  // here. One link is enough for one session at a time.
  static BaseLink link;
  return link;
}

}

// --- Registration

Bool ProxyObject::registerPlugin() {
  mMeshFileLoader = makeAutoPtr<WeakFutureCache<Io::Path, SharedPtr<MeshFileData>>>(TaskPriority::Normal);
  mPointCloudLoader = makeAutoPtr<WeakFutureCache<ProxyFrameKey, Stack<Pos>>>(TaskPriority::Low);
  mPolygonObjectLoader =
      makeAutoPtr<WeakFutureCache<ProxyFrameKey, SharedPtr<SynchronizedPolygonObject>>>(TaskPriority::Low);
  return NubrixNodePlugin::registerPlugin("onubrixproxy", DISK_LEVEL, GENERATOR, "proxy.png");
}

void ProxyObject::unregisterPlugin() {
  mMeshFileLoader = nullptr;
  mPointCloudLoader = nullptr;
  mPolygonObjectLoader = nullptr;
}

// --- Life in the document

Bool ProxyObject::Init(GeListNode* node) {
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;
  setDefaults(*container, DEFAULTS);

  mCacheRoot.reset(allocDummyPolygon());
  mBox.reset(BaseObject::Alloc(Ocube));
  mDisplayTag = ViewportDisplay::makeWireTag();
  // If one of the helper objects is missing, Init fails here, before the box is given a size.
  if (!mCacheRoot || !mBox || !mDisplayTag) return false;
  setBBoxSize({});
  return true;
}

Bool ProxyObject::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::Command && data) {
    switch (static_cast<DescriptionCommand*>(data)->id[0].id) {
      case ExportObject:
        pickSceneObject();
        break;
      case ConvertToMesh:
        duplicateToMesh(node);
        break;
      case Reload:
        reload();
        break;
    }
  }
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  // The buttons above do not end the message. The asset helper sees it next, and the base class
  // gets it if the helper has not handled it.
  return AssetHelper(*node).handleMessage(type, data, container, {int(File)}) || ObjectData::Message(node, type, data);
}

// As the renderer finds it. A missing file is expected beside the document.
Io::Path ProxyObject::getProxyFilePath(BaseDocument* document, Filename const& file) {
  if (!file.IsSet()) return {};
  Io::Path wanted, folder;
  Converter::convertPath(file, wanted);
  Filename const searched = document ? AssetHelper::getSearchFolder(*document) : Filename();
  // The search comes first. For a file that is not found, an absolute path stays as it is and a
  // relative one is put below the search folder: tree.nbgeo becomes scenes/tree.nbgeo for a
  // document in scenes.
  if (Io::Path const found = AssetHelper::generateTexturePath(searched, wanted, nullptr); !found.empty()) return found;
  Converter::convertPath(searched, folder);
  return AssetHelper::isPathAbsolute(file) || folder.empty() ? wanted : folder / wanted;
}

// All proxies of the file ask for it anew.
void ProxyObject::reload(Io::Path const& path) {
  {
    // Held until the entry is gone, so no other thread can pick up the old file between the mark
    // and the removal.
    std::lock_guard writing(mMeshFileLoader->lock);
    auto const entry = mMeshFileLoader->map.find(path);
    MeshFileFuture const former = entry == mMeshFileLoader->map.end() ? MeshFileFuture() : entry->second.lock();
    // Erasing the entry affects later requests only. Proxies that already hold the old data learn
    // from this mark that it is out of date.
    if (former && former.isFinishedWithValue()) former.get()->needsReload = true;
    mMeshFileLoader->map.erase(path);
  }
  auto forgetFrames = [&](auto& loader) {
    std::lock_guard writing(loader.lock);
    // The key consists of more than the path, so every entry of this file has to be found by
    // walking the map.
    std::erase_if(loader.map, [&](auto const& entry) { return entry.first.path == path; });
  };
  forgetFrames(*mPointCloudLoader);
  forgetFrames(*mPolygonObjectLoader);
  // Has the host evaluate the scene again, so that the proxies notice the change.
  EventAdd();
}

// --- The panel

bool ProxyObject::isAnimated() const { return mSample.getFile() && mSample.getFile()->getAnimationSnapshotCount() > 1; }

// One per material id of the mesh, and the last one for triangles without.
int ProxyObject::getMaterialSlotCount() const {
  Io::IMeshFile const* const file = mSample.getFile();
  // Two materials and some bare triangles give three slots. The limit keeps the slots within the
  // ids reserved for them, and without a file there are none.
  return file ? std::min(file->getMaterialCount() + file->hasBareTriangles(), LastMaterial - FirstMaterial + 1) : 0;
}

Bool ProxyObject::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  // The number of slots depends on the file, so it has to be up to date first. On other threads
  // the panel makes do with what is there.
  if (GeIsMainThread()) updateCache(*getObject(), true);

  int const count = getMaterialSlotCount();
  auto addSlot = [&](int slot, ::String const& name) {
    BaseContainer entry = Description::GetDefaults(DataType::Link);
    BaseContainer accepted;
    accepted.SetString(NodeType::Material, {});
    entry.SetContainer(DescKey::Accept, accepted);
    entry.SetString(DescKey::Name, name);
    entry.SetString(DescKey::ShortName, name);
    entry.SetBool(DescKey::Animate, false);
    description->AddParameter(IdLevel{FirstMaterial + slot, DataType::Link, 0}, entry, MaterialGroup);
  };
  // Bare triangles have the last slot but are listed first: with two materials, slot 2 comes as
  // "Default Material" before "Channel 1" and "Channel 2" for slots 0 and 1.
  bool const hasDefault = count > 0 && mSample.getFile()->hasBareTriangles();
  if (hasDefault) addSlot(count - 1, "Default Material");
  for (int i = 0; i < count - hasDefault; ++i) addSlot(i, "Channel " + IntToString(i + 1));
  PanelEntries(*description).hide(NoMaterials, count > 0);

  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return ObjectData::GetDDescription(node, description, flags);
}

// Some entries show something other than what is stored. The stored value remains, so it applies
// again once the circumstances change.
Bool ProxyObject::GetDParameter(GeListNode* node, DescID const& id, GeData& data, DESCFLAGS_GET& flags) {
  auto give = [&](GeData const& value) {
    data = value;
    flags |= DESCFLAGS_GET::Got;
  };
  BaseObject* const object = getObject();
  Int32 const first = id[0].id;
  if (first == Summary) {
    give(GeData(getSummaryString(object->GetDocument())));
  } else if (first == Animate && !isAnimated()) {
    give(GeData(false));
  } else if (first == KeepLoaded && object->GetDataInstance()->GetInt32(Display) == FullMesh) {
    // The full mesh in the viewport needs the geometry in memory, so the entry reads as on, and
    // isEnabled locks it.
    give(GeData(true));
  } else if (isMaterialSlot(first)) {
    // The tags are the one place where materials are kept, so panel and object cannot disagree.
    auto* const tag = static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag, first - FirstMaterial));
    BaseLink link;
    link.SetLink(tag ? tag->GetMaterial() : nullptr);
    give(GeData(link));
  }
  return ObjectData::GetDParameter(node, id, data, flags);
}

Bool ProxyObject::SetDParameter(GeListNode* node, DescID const& id, GeData const& data, DESCFLAGS_SET& flags) {
  if (isMaterialSlot(id[0].id)) {
    BaseObject& object = *getObject();
    BaseList2D* const material = data.GetLink(object.GetDocument(), NodeType::Material);
    UndoHandle undo(object, UndoHandle::Mode::CallerGroup);
    // Undo steps are recorded for changes by the user. Otherwise setMaterial gets null and changes
    // the tags without them.
    bool const isUser = Has(flags, DESCFLAGS_SET::UserInteraction);
    setMaterial(isUser ? undo.getRef() : nullptr, object, id[0].id - FirstMaterial,
                static_cast<BaseMaterial*>(material));
    flags |= DESCFLAGS_SET::Set;
  }
  return ObjectData::SetDParameter(node, id, data, flags);
}

// Slots are texture tags, in their order.
void ProxyObject::setMaterial(UndoHandleRef undo, BaseObject& object, int slot, BaseMaterial* material) {
  // Three cases: an existing tag takes the new material, or null; a missing one is made if there
  // is a material to hold; and a null material ends with clearing up at the back.
  if (auto* const tag = static_cast<TextureTag*>(object.GetTag(NodeType::TextureTag, slot))) {
    // The host wants the undo step for a change or a deletion before it happens, but the one for a
    // new tag after it is inserted.
    if (undo) undo->addUndo(UNDOTYPE::CHANGE_SMALL, tag);
    tag->SetMaterial(material);
  } else if (material) {
    BaseTag* last = object.GetFirstTag();
    int count = 0;
    for (BaseTag* each = last; each; each = each->GetNext()) {
      count += each->GetType() == NodeType::TextureTag;
      last = each;
    }
    // Slots are found by counting tags, so gaps have to be filled: with one texture tag, setting
    // slot 3 makes three more, and the last of them gets the material.
    for (; count <= slot; ++count) {
      last = object.MakeTag(NodeType::TextureTag, last);
      if (!last) return;
      last->GetDataInstance()->SetInt32(TextureParameter::Projection, TextureProjection::Uvw);
      if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, last);
    }
    static_cast<TextureTag*>(last)->SetMaterial(material);
  }
  if (material) return;

  // Empty slots at the end need no tags.
  BaseTag* tag = object.GetFirstTag();
  while (tag && tag->GetNext()) tag = tag->GetNext();
  // Goes from the back and stops at the first texture tag with a material; tags of other types are
  // passed over. Clearing the last of "A, empty, B" removes two tags and leaves A. An empty slot
  // in the middle keeps its tag, as the later ones would move up otherwise.
  while (tag) {
    // Has to be read before the tag is freed.
    BaseTag* const former = tag->GetPred();
    if (tag->GetType() == NodeType::TextureTag) {
      if (static_cast<TextureTag*>(tag)->GetMaterial()) break;
      if (undo) undo->addUndo(UNDOTYPE::DELETEOBJ, tag);
      BaseList2D::FreeNode(tag);
    }
    tag = former;
  }
}

bool ProxyObject::isEnabled(Int32 id, BaseContainer const& parameters) const {
  switch (id) {
    case ConvertToMesh:
      return parameters.GetFilename(File).IsSet() && mSample.getFile();
    case Reload:
      // A path is enough here, whereas converting needs a loaded file. So a file that failed to
      // load can be tried again.
      return parameters.GetFilename(File).IsSet();
    case KeepLoaded:
      return parameters.GetInt32(Display) != FullMesh;
    case PointShare:
      return parameters.GetInt32(Display) == PointCloud;
    case Animate:
      return isAnimated();
    case AnimationMode:
    case AnimationOffset:
    case AnimationSpeed:
      return isAnimated() && parameters.GetBool(Animate, true);
  }
  return true;
}

::String ProxyObject::getSummaryString(BaseDocument* document) const {
  // Goes through the states in order: no file asked for, still loading, failed, loaded. The file's
  // data is used just in the last one.
  if (!mMeshFile) return "[No proxy loaded]";
  if (!mMeshFile.isDone()) return "Loading...";
  Io::IMeshFile const* const file = mSample.getFile();
  if (!file) {
    // The future may have ended without a value, or with one that holds no file. The file's own
    // error text can be read in neither case.
    bool const isKnown = mMeshFile.isFinishedWithValue() && mMeshFile.get()->file;
    ::String reason;
    if (isKnown) Converter::ConvertString(mMeshFile.get()->file->getErrorText(), reason);
    return "Error: " + (reason.IsEmpty() ? ::String("Unknown error") : reason) + "\n";
  }

  int const count = file->getAnimationSnapshotCount();
  ::String text = count < 2 ? "Static proxy\n" : "Animated proxy\n";
  if (file->hasChangingTopology()) text += "Changing topology\n";
  text += "Samples: " + IntToString(count) + "\n";
  if (document) {
    // The time per snapshot is in microseconds. Ten snapshots of 41000 make 0.41 seconds, and at
    // 25 frames per second these 10.25 frames are rounded up to 11.
    double const seconds = double(file->getTimePerAnimationSnapshot()) * count / 1e6;
    text += "Duration: " + FloatToString(seconds, 2) + " seconds (" +
            IntToString(Int32(std::ceil(seconds * document->GetFps()))) + " frames)\n";
  }

  // The geometry is loaded apart from the file, so it has states of its own: the file can be known
  // while its mesh is not in memory.
  MeshFuture const& mesh = mCache.sharedMesh;
  if (!mesh) return text + "Unloaded from RAM\n";
  if (!mesh.isDone()) return text + "Loading...\n";
  PolygonObject const* const object = mesh.isFinishedWithValue() ? mesh.get()->object.get() : nullptr;
  if (!object) return text + "Error loading geometry\n";
  return text + "Vertices/Faces: " + IntToString(object->GetPointCount()) + "/" +
         IntToString(object->GetPolygonCount()) + "\n";
}

// --- The buttons

void ProxyObject::pickSceneObject() {
  PickSessionDataHandler::StartObjectPickSession(&exportSceneObject, nullptr, false, getObject()->GetDocument());
  // Set after the session has started, because exportSceneObject clears the link at every call. A
  // call for an earlier session during the start would take away a link that was set before.
  getAskingProxy().SetLink(getObject());
}

void ProxyObject::exportSceneObject(int flags, PickSessionDataStruct const* session) {
  constexpr int CANCELLED = 1;
  BaseList2D* const node = getAskingProxy().ForceGetLink();
  // Cleared before anything can return, so that one request serves one pick.
  getAskingProxy().SetLink(nullptr);
  C4DAtom* const picked = session && session->picked && !(flags & CANCELLED) ? session->picked->At(0) : nullptr;
  // Nothing happens if the user cancelled, if the proxy has been deleted or taken out of its
  // document, or if the pick is no object. A proxy cannot be its own source either.
  if (!node || !node->GetDocument() || !picked || picked == node || !picked->IsInstanceOf(NodeType::Object)) return;
  auto* const proxy = node->GetNodeData<ProxyObject>();
  auto& source = *static_cast<BaseObject*>(picked);
  BaseDocument* const document = source.GetDocument();

  // Beside the document, in a file of its own
  Io::Path folder;
  Converter::convertPath(document->GetDocumentPath(), folder);
  // A document that was never saved has no folder to put the file in.
  if (folder.empty()) return reportError("The mesh is saved beside the document: please save that first.");
  Filename target;
  Converter::convertPath(proxy->findFreeName(folder, Converter::convertString(source.GetName())), target);

  // As a user who saves this object alone
  constexpr Int32 AS_USER = 47;
  BasePlugin* const saver = FindPlugin(SaverType::Proxy, PluginType::SceneSaver);
  // The saver answers this message with its settings node, through which source and result are
  // passed.
  RetrievePrivateData request;
  if (!saver || !saver->Message(NodeMessage::PrivateData, &request) || !request.data) return;
  BaseContainer& settings = *static_cast<BaseList2D*>(request.data)->GetDataInstance();
  // ProxyExporter takes this link out again when the save starts, so it holds for this export
  // alone.
  settings.SetLink(ProxyExportParameter::SourceObject, &source);
  // Read before saving, as the source may be gone or moved afterwards. The file's positions count
  // from this matrix.
  Matrix const place = source.GetMg();
  BaseLink asking;  // the host asks for the settings meanwhile
  asking.SetLink(node);
  // The proxy pointer is valid only as long as its node, so the link is checked before the pointer
  // is used again.
  if (!SaveDocument(document, target, AS_USER, SaverType::Proxy) || !asking.ForceGetLink()) return;
  // The saver enters the name after a successful export, so this and not the target tells which
  // file there is.
  Filename const written = settings.GetFilename(ProxyExportParameter::ResultFile);
  if (written.IsSet()) proxy->takeExported(place, written);
}

// The present file is replaced, since it is this proxy's. Others of that name stay.
Io::Path ProxyObject::findFreeName(Io::Path const& folder, String const& name) const {
  String const stem = name.empty() ? String("object") : Str::escapeFilename(name);
  // Tries cube.nbgeo, cube-1.nbgeo and so on until a name is free or is the proxy's present file.
  for (int number = 0;; ++number) {
    Io::Path const path = folder / Io::Path(stem + (number ? "-" + toStr(number) : String()) + SUFFIX);
    if (path == mCurrentPath || !Io::fileExists(path)) return path;
  }
}

void ProxyObject::takeExported(Matrix const& place, Filename const& file) {
  BaseObject& object = *getObject();
  UndoHandle undo(object, UndoHandle::Mode::OwnGroup);
  // File and place are changed within one group, so a single undo takes back both.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &object);
  object.SetParameter(DescID(File), GeData(file));
  object.SetMg(place);
  // If the export replaced the present file, the loaders still have the old content under the same
  // path.
  reload();
  EventAdd();
}

void ProxyObject::reload() {
  if (!mCurrentPath.empty()) reload(mCurrentPath);
}

// Converts what the proxy shows now: the present sample with its interpolation and scale. The
// proxy itself stays.
void ProxyObject::duplicateToMesh(GeListNode*) {
  BaseObject& object = *getObject();
  BaseDocument* const document = object.GetDocument();
  Io::IMeshFile const* const file = mSample.getFile();
  if (!document || !file) return;
  IMeshToIGeometryGroupLoader loader(1);
  NodePtr<PolygonObject> mesh;
  if (loadTimeStep(loader, *file, mSample.interpolation, mSample.scale)) {
    Io::IMeshSnapshot& snapshot = loader.asSnapshot(0);
    mesh = Io::convertMeshToPolygonObject(snapshot);
    // Textures come from the proxy's tags, and the snapshot must be the one that the mesh was made
    // from.
    if (mesh) Io::takeTextures(*mesh, snapshot, object, file->getMaterialCount());
  }
  // Reached when either the reading or the conversion failed, as both leave mesh null.
  if (!mesh) return reportError("The mesh could not be read. " + file->getErrorText());

  constexpr Int32 AS_PARENT = 2;
  mesh->SetName(object.GetName());
  // The local matrix is enough, because the mesh is inserted right behind the proxy and so has the
  // same parent.
  mesh->SetMl(object.GetMl());
  mesh->SetRenderMode(AS_PARENT);
  mesh->MakeTag(NodeType::PhongTag);
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  // From here on the document owns the mesh; the plain pointer is kept for the undo step, which
  // must follow the insertion.
  PolygonObject* const inserted = mesh.release();
  document->InsertObject(inserted, nullptr, &object);
  undo.addUndo(UNDOTYPE::NEWOBJ, inserted);
  EventAdd();
}

}
