// The binary form of nodes: first the tree with types and markers, so that every node exists before a link is read;
// then what the host keeps of each node; then what the node data write, each as a closed block.
#include <optional>
#include <unordered_set>

#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/Console.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/DocumentStreams.h"
#include "cinema/src/NodeCore.h"

namespace {
// Writes and reads a tree of nodes as a binary stream. NodeWriter walks the tree once and numbers
// the nodes in that order, then writes their states and blocks; NodeReader rebuilds the same
// order, so an index in the file means the same node on both sides. Links resolve by markers,
// which is why the whole tree must stand before the first state is read. Data of nodes whose
// plug-in is not there are kept as text in their container and written back unchanged. Writing and
// reading must change together, step by step.
constexpr Int32 formatNumber = 1, blockIdent = FourCC("node"), layerBranch = 5349, endOfBlocks = -1;
constexpr Int32 transientTag = 16;    // info word: such tags live in memory only
constexpr Int32 maximumDepth = 4000;  // of nodes below each other
// Size of the arrays that HostBranches fills, for writing as well as for finding a list again.
constexpr Int32 maximumBranches = 32;

// These numbers are in the files, so their values must stay. A node is Node, type, family, marker,
// then its Branch lists, then perhaps Children, then End; a list also closes with End.
enum class Mark : Int32 { Node = 1, Branch, Children, End };

// A list takes only nodes of its kind: their class follows from it.
Bool Accepts(Int32 branch, Int32 type, Int32 family) {
  return family == branch || type == branch || (branch == layerBranch && type == NodeType::Layer);
}

// What one node data writes or reads.
class Block {
 public:
  ~Block() { HostFree(mData); }
  Bool Write(BaseList2D& node) {
    AutoAlloc<MemoryFileStruct> memory;
    AutoAlloc<HyperFile> file;
    Filename name;
    name.SetMemoryWrite(memory);
    Bool const done = file->Open(blockIdent, name, FILEOPEN::Write) && node.GetNodeData()->Write(&node, file);
    // Close comes first in the condition so that it happens after a failed write, too. The memory
    // is taken only after closing and only if everything went well.
    return file->Close() && done && memory->Detach(mData, mSize);
  }
  Bool Read(BaseList2D& node, Int32 level) const {
    Filename name;
    name.SetMemoryRead(mData, mSize);
    AutoAlloc<HyperFile> file;
    return file->Open(blockIdent, name, FILEOPEN::Read) && node.GetNodeData()->Read(&node, file, level);
  }
  Bool Store(HyperFile& file) const { return file.WriteMemory(mData, mSize); }
  Bool Load(HyperFile& file) { return file.ReadMemory(&mData, &mSize); }
  std::string ToText() const { return JsonText::ToBase64(mData, mSize); }
  Bool FromText(std::string const& text) {
    std::string bytes;
    // At least one byte is requested, so that an empty block is not mistaken for a failed
    // allocation.
    if (!JsonText::FromBase64(text, bytes) || !(mData = HostAlloc(std::max<Int64>(1, Int64(bytes.size())))))
      return false;
    std::copy(bytes.begin(), bytes.end(), static_cast<char*>(mData));
    mSize = Int64(bytes.size());
    return true;
  }

 private:
  void* mData = nullptr;
  Int64 mSize = 0;
};

// Damage in one block is reported but does not stop the reading: the block is closed in itself, so
// the next one still begins at the right place.
void ReadBlock(Block const& block, BaseList2D& node, Int32 level) {
  if (!block.Read(node, level)) GePrint("The data of " + node.GetLabel() + " could not be read completely.");
}
// Level under 0 and Base64 text under 1, the layout that WriteBlock and ReadKeptStream expect.
void KeepBlock(Block const& block, Int32 level, BaseContainer& into) {
  BaseContainer kept;
  kept.SetInt32(0, level);
  kept.SetString(1, block.ToText().c_str());
  into.SetContainer(keptStreamId, kept);
}

// The size is not written; the reader takes it from its own marker, so both sides must agree on
// it.
Bool WriteMarker(HyperFile& file, GeMarker const& marker) {
  void const* data = nullptr;
  Int32 size = 0;
  marker.GetBytes(data, size);
  return file.WriteArray(data, 1, 1, size);
}
Bool ReadMarker(HyperFile& file, GeMarker& marker) {
  void const* data = nullptr;
  Int32 size = 0;
  marker.GetBytes(data, size);
  return file.ReadArray(const_cast<void*>(data), 1, 1, size);  // filled in place
}

class NodeWriter {
 public:
  explicit NodeWriter(HyperFile& file) : mFile(file) {}

  // `root` itself is known to the reader; null: a list without owner.
  Bool Write(GeListNode& root) {
    if (BaseList2D* node = NodeCore::AsNode(&root)) Enter(*node);
    if (!WriteBelow(root, 0) || !Put(Mark::End)) return false;
    for (BaseList2D* node : mNodes)
      if (!WriteState(*node)) return false;
    for (std::size_t i = 0; i < mNodes.size(); ++i)
      if (!WriteBlock(*mNodes[i], Int32(i))) return false;
    return mFile.WriteInt32(endOfBlocks);
  }

 private:
  Bool Put(Mark mark) { return mFile.WriteInt32(Int32(mark)); }

  // Two nodes of one marker would be one target for the links in the file.
  void Enter(BaseList2D& node) {
    // Whoever comes second gets a new marker, and the node itself keeps it after saving. This must
    // happen before the marker is written.
    if (!mMarkers.emplace(node.GetMarker(), &node).second) {
      NodeCore::SetMarker(node, NodeCore::NewMarker());
      mMarkers.emplace(node.GetMarker(), &node);
    }
    mNodes.push_back(&node);
  }

  Bool WriteBelow(GeListNode& node, Int32 depth) {
    // Limits the recursion here and matches the limit that ReadTree puts on its stack.
    if (depth > maximumDepth) return false;
    BranchEntry branches[maximumBranches];
    Int32 const count = NodeCore::AsNode(&node) ? NodeCore::HostBranches(&node, branches, maximumBranches, 2) : 0;
    for (Int32 i = 0; i < count; ++i)
      if (!Put(Mark::Branch) || !mFile.WriteInt32(branches[i].id) || !WriteList(branches[i].head->GetFirst(), depth))
        return false;
    return !node.GetDown() || (Put(Mark::Children) && WriteList(node.GetDown(), depth));
  }

  Bool WriteList(GeListNode* first, Int32 depth) {
    for (GeListNode* each = first; each; each = each->GetNext()) {
      auto& node = *NodeCore::AsNode(each);
      NodeTypeInfo const* type = NodeCore::GetTypeInfo(node);
      Int32 const family = type ? type->base : 0;
      // Skipped before Enter, so such a tag gets no index and no state either.
      if (family == NodeType::Tag && node.GetInfo() == transientTag) continue;
      Enter(node);
      if (!Put(Mark::Node) || !mFile.WriteInt32(node.GetType()) || !mFile.WriteInt32(family) ||
          !WriteMarker(mFile, node.GetMarker()) || !WriteBelow(node, depth + 1) || !Put(Mark::End))
        return false;
    }
    return Put(Mark::End);
  }

  // The order of the fields is that of ReadState.
  Bool WriteState(BaseList2D& node) {
    BaseContainer const& data = *node.GetDataInstance();
    BaseLink layer;
    layer.SetLink(NodeCore::GetLayer(node));
    Bool written = mFile.WriteString(node.GetName()) && mFile.WriteInt32(node.GetBits()) && mFile.WriteLink(&layer);
    if (data.GetType(keptStreamId) == DataType::None) {
      written = written && mFile.WriteContainer(data);
    } else {
      BaseContainer own = data;
      // The kept data are written as a block by WriteBlock; left in the container they would be in
      // the file twice.
      own.Remove(keptStreamId);
      written = written && mFile.WriteContainer(own);
    }
    return written && WriteCurves(NodeCore::GetCurves(node)) && node.WriteClassState(mFile);
  }

  Bool WriteCurves(std::vector<NodeCore::Curve> const& curves) {
    if (!mFile.WriteInt32(Int32(curves.size()))) return false;
    for (NodeCore::Curve const& curve : curves) {
      if (!mFile.WriteInt32(curve.id[0].id) || !mFile.WriteInt32(curve.id[1].id) ||
          !mFile.WriteInt32(Int32(curve.keys.size())))
        return false;
      for (NodeCore::Key const& key : curve.keys)
        if (!mFile.WriteTime(key.time) || !mFile.WriteData(key.value)) return false;
    }
    return true;
  }

  Bool WriteBlock(BaseList2D& node, Int32 index) {
    Block block;
    Int32 level = 0;
    if (node.GetNodeData()) {
      level = NodeCore::GetTypeInfo(node)->diskLevel;
      // A failed block is left out, and the document is still saved. The reader allows gaps,
      // because each block carries the index of its node.
      if (!block.Write(node)) {
        GePrint("The data of " + node.GetLabel() + " could not be saved.");
        return true;
      }
    } else {
      // Without node data, the block that was kept at loading goes out again with its old level,
      // not with a current one.
      BaseContainer const* kept = node.GetDataInstance()->FindContainer(keptStreamId);
      if (!kept || !block.FromText(kept->GetString(1).ToUtf8())) return true;
      level = kept->GetInt32(0);
    }
    return mFile.WriteInt32(index) && mFile.WriteInt32(level) && block.Store(mFile);
  }

  HyperFile& mFile;
  std::vector<BaseList2D*> mNodes;  // in the order of the tree
  NodeCore::MarkerMap mMarkers;
};

class NodeReader {
 public:
  // Readers nest: node data may start another one while a block is read. The constructor and
  // destructor keep a chain per thread, so readers must end in the reverse order of their
  // beginning.
  explicit NodeReader(HyperFile& file) : mFile(file), mOuter(sCurrent) { sCurrent = this; }
  ~NodeReader() { sCurrent = mOuter; }

  Bool Read(GeListNode& root, Int32 childBranch) {
    if (BaseList2D* node = NodeCore::AsNode(&root)) mNodes.push_back(node);
    if (!ReadTree(root, childBranch)) return false;

    // A list that node data read by themselves sees the nodes of the document around it. They may free its nodes, so
    // the document knows those by their identities only.
    mScope = mOuter && mOuter->mScope ? mOuter->mScope : &mMarkers;
    std::optional<NodeCore::LinkScope> scope;
    if (mScope == &mMarkers) scope.emplace(mMarkers);
    std::vector<std::pair<GeMarker, BaseList2D*>> hidden;
    for (BaseList2D* node : mNodes) {
      BaseList2D*& place = (*mScope)[node->GetMarker()];
      // Remembers what the marker meant to the document before the inner node takes its place.
      if (mOuter) hidden.push_back({node->GetMarker(), place});
      if (!scope) NodeCore::LinkScope::Get()->AddOwnNode(*node);
      place = node;
    }
    // No early return on failure: the hidden entries below must be put back in either case.
    Bool complete = std::all_of(mNodes.begin(), mNodes.end(), [this](BaseList2D* node) { return ReadState(*node); });
    complete = complete && ReadBlocks();
    // Backwards, in case a marker occurs twice: if it meant A and the inner nodes B and C share
    // it, the list holds A, then B, and the last one restored is A.
    for (auto place = hidden.rbegin(); place != hidden.rend(); ++place) (*mScope)[place->first] = place->second;
    return complete;
  }

 private:
  // Where the next nodes go.
  struct Level {
    GeListNode* list;
    Int32 branch;       // kind of the nodes in it; 0: any
    BaseList2D* owner;  // its own lists may follow; null inside a list
  };

  Bool ReadTree(GeListNode& root, Int32 childBranch) {
    // A stack of its own instead of recursion. Root with child A that has a tag reads as Children,
    // Node, Branch, Node, then five times End: tag, tag list, A, child list, root.
    std::vector<Level> levels{{&root, childBranch, NodeCore::AsNode(&root)}};
    while (!levels.empty()) {
      Int32 mark = 0;
      // A node below another takes up to two levels, its list and itself: 2 * 4000 + 4 = 8004
      // covers the depth that the writer allows.
      if (!mFile.ReadInt32(&mark) || levels.size() > 2 * maximumDepth + 4) return false;
      // A copy, because push_back may move the vector's elements.
      Level const level = levels.back();
      switch (Mark(mark)) {
        case Mark::End:
          levels.pop_back();
          break;
        case Mark::Children:
          // The children go directly below the same node; the null owner marks the level as a
          // list, in which nodes may follow.
          levels.push_back({level.list, level.branch, nullptr});
          break;
        case Mark::Branch: {
          Int32 id = 0;
          // An owner without a list of this id makes the whole reading fail.
          GeListHead* head = level.owner && mFile.ReadInt32(&id) ? FindList(*level.owner, id) : nullptr;
          if (!head) return false;
          levels.push_back({head, id, nullptr});
          break;
        }
        case Mark::Node: {
          // Nodes may appear in lists only, not directly behind a node without Children or Branch.
          BaseList2D* node = level.owner ? nullptr : ReadNode(level);
          if (!node) return false;
          levels.push_back({node, level.branch, node});
          break;
        }
        default:
          return false;
      }
    }
    return true;
  }

  static GeListHead* FindList(BaseList2D& owner, Int32 id) {
    BranchEntry branches[maximumBranches];
    Int32 const count = NodeCore::HostBranches(&owner, branches, maximumBranches, 0);
    for (Int32 i = 0; i < count; ++i)
      if (branches[i].id == id) return branches[i].head;
    return nullptr;
  }

  BaseList2D* ReadNode(Level const& level) {
    Int32 type = 0, family = 0;
    GeMarker marker;
    if (!mFile.ReadInt32(&type) || !mFile.ReadInt32(&family) || !ReadMarker(mFile, marker)) return nullptr;
    if (level.branch && !Accepts(level.branch, type, family)) return nullptr;
    // Each unknown type is reported once per reader. A node is still allocated with the help of
    // its family, so that its place, its children and its data survive.
    if (!FindNodeType(type) && mUnknownTypes.insert(type).second) GePrint(GetUnknownTypeText(type));
    BaseList2D* node = AllocNode(type, family);
    if (!node) return nullptr;
    // Appending keeps the order of the file, on which the indexes of states and blocks rest.
    node->InsertAsLastChild(level.list);
    NodeCore::SetMarker(*node, marker);
    mNodes.push_back(node);
    return node;
  }

  Bool ReadState(BaseList2D& node) {
    String name;
    Int32 bits = 0;
    BaseLink layer;
    if (!mFile.ReadString(&name) || !mFile.ReadInt32(&bits) || !mFile.ReadLink(&layer)) return false;
    if (!name.IsEmpty()) node.SetName(name);
    // Together these leave exactly the bits of the file: from 0110 with 0011 in the file, clearing
    // gives 0010 and setting gives 0011.
    node.ClearBits(~bits);
    node.SetBits(bits);
    // The link is used only if it leads to a layer.
    if (BaseList2D* target = layer.ForceGetLink(); target && target->GetType() == NodeType::Layer)
      node.SetLayer(target);
    Int32 const level = NodeCore::GetTypeInfo(node) ? NodeCore::GetTypeInfo(node)->diskLevel : 0;
    return mFile.ReadContainer(node.GetDataInstance(), true) && ReadCurves(node) && node.ReadClassState(mFile, level);
  }

  Bool ReadCurves(BaseList2D& node) {
    Int32 count = 0;
    // Nothing is reserved by the counts: the vectors grow as data are read, so a count that is too
    // large fails at the end of the data.
    if (!mFile.ReadInt32(&count) || count < 0) return false;
    std::vector<NodeCore::Curve> curves;
    for (Int32 i = 0; i < count; ++i) {
      Int32 id = 0, component = 0, keys = 0;
      if (!mFile.ReadInt32(&id) || !mFile.ReadInt32(&component) || !mFile.ReadInt32(&keys) || keys < 0) return false;
      NodeCore::Curve& curve = curves.emplace_back();
      curve.id = DescID(id);
      // -1 means that the id has one level only.
      if (component != -1) curve.id.Push({component});
      for (Int32 k = 0; k < keys; ++k) {
        NodeCore::Key& key = curve.keys.emplace_back();
        if (!mFile.ReadTime(&key.time) || !mFile.ReadData(&key.value)) return false;
      }
    }
    if (!curves.empty()) NodeCore::SetCurves(node, std::move(curves));
    return true;
  }

  Bool ReadBlocks() {
    for (Int32 former = -1, index = 0;; former = index) {
      if (!mFile.ReadInt32(&index)) return false;
      if (index == endOfBlocks) return true;
      Block block;
      Int32 level = 0;
      // Indexes must rise and lie within the nodes read: 0, 2, 5 is valid, 2, 2 is not. The start
      // value of -1 admits index 0.
      if (index <= former || index >= Int32(mNodes.size()) || !mFile.ReadInt32(&level) || !block.Load(mFile))
        return false;
      BaseList2D& node = *mNodes[index];
      if (node.GetNodeData())
        ReadBlock(block, node, level);
      else
        KeepBlock(block, level, *node.GetDataInstance());
    }
  }

  static thread_local NodeReader* sCurrent;
  HyperFile& mFile;
  NodeReader* mOuter;
  std::vector<BaseList2D*> mNodes;
  std::unordered_set<Int32> mUnknownTypes;
  NodeCore::MarkerMap mMarkers;
  NodeCore::MarkerMap* mScope = nullptr;
};
thread_local NodeReader* NodeReader::sCurrent = nullptr;

// Kind of the nodes that may lie directly below: those of the node's own kind, in a plain list any.
Int32 ChildBranch(GeListNode const& node) {
  Int32 const kind = NodeCore::IsHead(&node) ? 0 : node.GetKind();
  return kind == NodeType::ListNode ? node.GetType() : kind;
}
}

Bool C4DAtom::WriteObject(HyperFile* file) {
  if (!file || !file->WriteInt32(GetType())) return false;
  return NodeWriter(*file).Write(static_cast<GeListNode&>(*this));
}

Bool C4DAtom::ReadObject(HyperFile* file, Bool readHeader) {
  Int32 type = 0;
  // The header is compared before anything changes, so a wrong type leaves the object as it was.
  if (!file || (readHeader && (!file->ReadInt32(&type) || type != GetType()))) return false;
  auto& root = static_cast<GeListNode&>(*this);
  // A list is emptied first, so that what is read replaces its nodes.
  if (NodeCore::IsHead(this)) static_cast<GeListHead&>(root).FlushAll();
  return NodeReader(*file).Read(root, ChildBranch(root));
}

// Writes the data of a node into a container as KeepBlock lays them out; ReadKeptStream is the way
// back. Nodes without node data are left alone.
void KeepStream(BaseList2D& node, BaseContainer& into) {
  Block block;
  if (!node.GetNodeData()) return;
  if (block.Write(node))
    KeepBlock(block, NodeCore::GetTypeInfo(node)->diskLevel, into);
  else
    GePrint("The data of " + node.GetLabel() + " could not be saved.");
}
void ReadKeptStream(BaseList2D& node) {
  BaseContainer const* const kept = node.GetNodeData() ? node.GetDataInstance()->FindContainer(keptStreamId) : nullptr;
  if (!kept) return;
  // Level and text are taken out before Remove, because `kept` points into the container that it
  // changes.
  Int32 const level = kept->GetInt32(0);
  Block block;
  block.FromText(kept->GetString(1).ToUtf8());  // damaged text leaves it empty, which is reported below
  node.GetDataInstance()->Remove(keptStreamId);
  ReadBlock(block, node, level);
}

Bool WriteBinaryDocument(BaseDocument& document, HyperFile& file) {
  return file.WriteInt32(formatNumber) && NodeWriter(file).Write(document);
}

BaseDocument* ReadBinaryDocument(HyperFile& file, Filename const& place, String& error) {
  Int32 format = 0;
  if (!file.ReadInt32(&format) || format != formatNumber) {
    error = "The document was written by another version of the program.";
    return nullptr;
  }
  // Owns the document until release() at the end, so each early return frees it.
  NodeCore::Owned owner(BaseList2D::Alloc(NodeType::Document));
  auto* const document = static_cast<BaseDocument*>(owner.get());
  if (!document) return nullptr;
  document->SetDocumentPath(place.GetDirectory());
  document->SetDocumentName(place.GetFile());
  // The view must exist before the reading, because ReadClassState sets its camera.
  document->AddMissingView();
  // Not being 0, it makes ReadNode check each node directly below the document, and no family
  // fits.
  constexpr Int32 nothing = -1;  // a document has lists, no children
  if (!NodeReader(file).Read(*document, nothing)) {
    error = "The document is damaged or incomplete.";
    return nullptr;
  }
  document->AddMissingHooks();
  return static_cast<BaseDocument*>(owner.release());
}

// The document's own part; path and name belong to the file.
Bool BaseDocument::WriteClassState(HyperFile& file) const {
  // The editor camera is stored by position, rotation and settings, the scene camera as a link.
  // Without a view, defaults are written, so the number of fields stays the same.
  BaseDraw* view = GetRenderBaseDraw();
  BaseObject* editorCamera = view ? view->GetEditorCamera() : nullptr;
  BaseLink camera;
  camera.SetLink(view ? view->GetSceneCamera(this) : nullptr);
  for (BaseTime const& time : {mTime, mMinTime, mMaxTime, mLoopMinTime, mLoopMaxTime})
    if (!file.WriteTime(time)) return false;
  for (BaseLink const* link :
       {&mActiveRenderData, &mActiveObject, &mActiveMaterial, &mActiveTag, static_cast<BaseLink const*>(&camera)})
    if (!file.WriteLink(link)) return false;
  return file.WriteInt32(mFps) && file.WriteVector(editorCamera ? editorCamera->GetAbsPos() : Vector()) &&
         file.WriteVector(editorCamera ? editorCamera->GetAbsRot() : Vector()) &&
         file.WriteContainer(editorCamera ? *editorCamera->GetDataInstance() : BaseContainer());
}

Bool BaseDocument::ReadClassState(HyperFile& file, Int32) {
  BaseLink camera;
  Vector position, rotation;
  BaseContainer cameraData;
  Int32 fps = 0;
  for (BaseTime* time : {&mTime, &mMinTime, &mMaxTime, &mLoopMinTime, &mLoopMaxTime})
    if (!file.ReadTime(time)) return false;
  for (BaseLink* link : {&mActiveRenderData, &mActiveObject, &mActiveMaterial, &mActiveTag, &camera})
    if (!file.ReadLink(link)) return false;
  if (!file.ReadInt32(&fps) || !file.ReadVector(&position) || !file.ReadVector(&rotation) ||
      !file.ReadContainer(&cameraData, true))
    return false;
  // Applied only after all fields have been read; even without a view the file then stands at the
  // next node's state.
  SetFps(fps);
  BaseDraw* view = GetRenderBaseDraw();
  if (!view) return true;
  view->UseCamera(static_cast<BaseObject*>(camera.GetLink(this, Ocamera)));
  view->GetEditorCamera()->SetAbsPos(position);
  view->GetEditorCamera()->SetAbsRot(rotation);
  view->GetEditorCamera()->SetData(cameraData);
  return true;
}
