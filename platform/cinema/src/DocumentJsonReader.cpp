/*
 * Builds a document from a parsed JSON tree in two passes, so that a link may name a node that
 * stands further down. The first pass creates the tree of nodes and notes each one in a list,
 * together with its JSON and the table of keys for its family. Identities are given out next, and
 * the second pass walks the same list to fill in parameters, links, geometry and animation. The
 * tables also fix the order in which the keys of a node are read, whatever their order in the
 * file. An error returns false up through the callers and the half-made document is dropped, while
 * odd places are merely printed.
 */
#include <algorithm>
#include <numeric>
#include <span>
#include <unordered_set>

#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Console.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/Problems.h"
#include "cinema/RenderData.h"
#include "cinema/SplineObject.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/DocumentStreams.h"
#include "cinema/src/JsonValues.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeIdentities.h"
#include "cinema/src/ParameterGuide.h"

namespace {

// Good for a single document, since ids, pending nodes and the count of warnings pile up in the
// members. It keeps pointers into the JSON tree, which therefore has to outlive the reading.
class JsonDocumentReader : JsonValueReader {
 public:
  JsonDocumentReader(Filename const& file, String& error) : JsonValueReader(error), mFile(file) {}

  BaseDocument* Read(JsonValue const& source) {
    if (source.GetKind() != JsonValue::Object || !source.Find("cinema")) {
      mError = "This is no document: the key \"cinema\" is missing.";
      return nullptr;
    }
    // The owner holds the document until the very end, so an early return or a failed pass frees
    // it together with the nodes already inserted. Only success releases it to the caller.
    NodeCore::Owned owner(BaseDocument::Alloc());
    mDocument = static_cast<BaseDocument*>(owner.get());
    if (!mDocument) return nullptr;
    mDocument->SetDocumentPath(mFile.GetDirectory());
    mDocument->SetDocumentName(mFile.GetFile());
    Bool const isMade = ReadTop(source);
    if (isMade) IdentifyNodes();
    // Contents are not touched when making has failed: the tree is then incomplete, and links
    // would report missing nodes instead of the real error.
    Bool const done = isMade && ReadContents();
    // Warnings beyond the limit are counted but not printed. With 27 of them, 20 appear in full
    // and this line says "7 more places like these", also when the reading failed.
    if (mWarnings > kShownWarnings) Print(IntToString(mWarnings - kShownWarnings) + " more places like these");
    return done ? static_cast<BaseDocument*>(owner.release()) : nullptr;
  }

 private:
  using Reader = JsonDocumentReader;
  // A key of a node. First the whole tree is made, then links find every node.
  enum Step { Making, Filling };
  // One row of a table: which key, in which pass, of what kind and with which method. A name may
  // stand in two rows with different steps, as "reflectionLayers" does, and is then read in both
  // passes.
  struct Key {
    char const* name;
    Step step;
    JsonValue::Kind kind;  // None: several, or the reader looks itself
    // Null for keys that other code looks up by itself: "id", "type" and "identity". Such rows
    // have to be Making, because the second pass calls the method without asking whether there is
    // one.
    Bool (Reader::*read)(BaseList2D&, JsonValue const&);
  };
  using Keys = std::vector<Key const*>;

  // --- what is odd, but no reason to refuse the document ---
  static constexpr Int32 kShownWarnings = 20;
  // An empty text means that nothing is odd, which lets callers pass on the answer of a check
  // without looking at it.
  void Warn(JsonValue const& at, String const& text) {
    if (!text.IsEmpty() && ++mWarnings <= kShownWarnings) Print("line " + IntToString(at.GetLine()) + ": " + text);
  }
  void Print(String const& text) const {
    String const name = mFile.GetFile().GetString();
    GePrintWarning(name.IsEmpty() ? text : name + ", " + text);
  }

  // --- the document ---
  Bool ReadTop(JsonValue const& source) {
    // Goes by the order of the file and refuses unknown keys. Keys that depend on others are let
    // through here and handled below the loop, so a file may give "range" before "fps".
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      std::string const key = source.GetKey(i).ToUtf8();
      JsonValue const& value = source.At(i);
      if (key == "cinema") {
        if (value.GetInt() != 1)
          return Fail(value, "Documents of version " + IntToString(value.GetInt()) + " are not known.");
      } else if (key == "fps") {
        if (!IsNumber(value)) return Fail(value, "The frame rate is a number.");
        // Clamped while still 64 bits wide: 5000000000 becomes 100000 instead of wrapping around
        // when it is narrowed, and 0 becomes 1, which keeps the divisor of frame times above zero.
        mDocument->SetFps(Int32(std::clamp<Int64>(value.GetInt(25), 1, 100000)));
      } else if (key == "range" || key == "frame" || key == "camera" || key == "view") {
        continue;  // need the frame rate, the objects
      } else if (key == "settings") {
        // The document is a node too, but its settings are a bare set of parameters without keys
        // such as "name". The null table tells the later loops so.
        mNodes.push_back({mDocument, &value, nullptr});
      } else if (key == "layers") {
        if (!MakeList(mDocument->GetList(NodeType::Layer), value, NodeType::Layer)) return false;
      } else if (key == "materials") {
        if (!MakeList(mDocument->GetList(NodeType::Material), value, NodeType::Material)) return false;
      } else if (key == "objects") {
        if (!MakeList(mDocument->GetList(NodeType::Object), value, NodeType::Object)) return false;
      } else if (key == "render") {
        // Emptied first, so that the settings in the file replace those of a new document rather
        // than follow them. Without the key "render" the list stays as it was.
        mDocument->GetList(NodeType::RenderData).FlushAll();
        if (!MakeList(mDocument->GetList(NodeType::RenderData), value, NodeType::RenderData)) return false;
      } else if (key == "hooks") {
        if (!MakeHooks(value)) return false;
      } else {
        return Fail(value, "The key \"" + source.GetKey(i) + "\" is not known.");
      }
    }
    // Just remembered here. The link is resolved at the end of the second pass, when the objects
    // have their contents.
    mCamera = source.Find("camera");
    BaseDraw* const view = mDocument->GetRenderBaseDraw();
    if (JsonValue const* const place = source.Find("view"); place && view) {
      if (place->GetKind() != JsonValue::Object) return Fail(*place, "The view is an object in braces.");
      // The editor camera exists already, so it skips MakeList and goes straight to Make. From
      // there on it is an ordinary object: it takes the same keys, may have an id, and is filled
      // in the second pass.
      if (!Make(*view->GetEditorCamera(), *place, NodeType::Object)) return false;
    }
    // Taken from the document, not from the file, so it is the clamped rate or the default one. At
    // 25 frames per second, frame 90 becomes {90, 25}, which is 3.6 seconds.
    Float const fps = mDocument->GetFps();
    if (JsonValue const* range = source.Find("range")) {
      if (!IsNumber(range->At(0)) || !IsNumber(range->At(1))) return Fail(*range, "The range is [FIRST, LAST] frame.");
      mDocument->SetRange({range->At(0).GetFloat(), fps}, {range->At(1).GetFloat(), fps});
    }
    if (JsonValue const* frame = source.Find("frame")) {
      if (!IsNumber(*frame)) return Fail(*frame, "The frame is a number.");
      mDocument->SetTime({frame->GetFloat(), fps});
    }
    return true;
  }

  Bool ReadContents() {
    for (Pending const& node : mNodes) {
      // The document's settings: the source is itself the object of parameters, not a node that
      // has it under "params".
      if (!node.keys) {
        if (!ReadParameters(*node.node, *node.source)) return false;
        continue;
      }
      // Runs through the table and looks each key up in the source, so the table decides the
      // order. Points are there before the polygons that refer to them, even if the file has them
      // the other way round.
      for (Key const* key : *node.keys)
        if (key->step == Filling)
          if (JsonValue const* value = node.source->Find(key->name))
            if (!(this->*key->read)(*node.node, *value)) return false;
    }
    // A loop of its own, so that the first stream is read only after the last node has its
    // parameters and links.
    for (Pending const& node : mNodes) ReadKeptStream(*node.node);
    // For files in which no render setting says "active": true. The first one is taken.
    if (!mDocument->GetActiveRenderData()) mDocument->SetActiveRenderData(mDocument->GetFirstRenderData());
    if (!mCamera) return true;
    // The link may be valid and still lead to no object; the view is then given null.
    BaseList2D* camera = nullptr;
    if (!FindNode(*mCamera, camera, NodeType::Object)) return false;
    if (camera && !camera->IsInstanceOf(Ocamera))
      Warn(*mCamera, camera->GetLabel() + " is no camera; the document is seen from the default place");
    if (BaseDraw* view = mDocument->GetRenderBaseDraw()) view->UseCamera(static_cast<BaseObject*>(camera));
    return true;
  }

  // Three rounds with falling precedence: a written "identity", then one made from the "id", then
  // one derived from the node and its source. Has keeps a later round from replacing what an
  // earlier one gave. A node with an unreadable identity gets a warning and takes part in the
  // later rounds.
  void IdentifyNodes() {
    NodeIdentities identities;
    for (Pending const& node : mNodes) {
      JsonValue const* const told = node.keys ? node.source->Find("identity") : nullptr;
      GeMarker marker;
      if (told && !NodeIdentities::FromText(told->GetText(), marker))
        Warn(*told, "this is no identity, so random colours may change");
      else if (told)
        identities.Take(*node.node, marker);
    }
    for (Pending const& node : mNodes) {
      JsonValue const* const id = node.keys ? node.source->Find("id") : nullptr;
      if (id && !identities.Has(*node.node)) identities.Take(*node.node, NodeIdentities::FromId(id->GetText()));
    }
    for (Pending const& node : mNodes)
      if (node.keys && !identities.Has(*node.node)) identities.Derive(*node.node, *node.source);
    // Stays with the document after this reader is gone. It has to follow the rounds above,
    // because the entries are filed under the markers that those give out.
    for (auto const& [id, node] : mIds) SourceOf(*mDocument).ids.emplace(node->GetMarker(), id);
  }

  // --- making nodes ---
  Bool MakeList(GeListNode& parent, JsonValue const& list, Int32 family) {
    if (list.GetKind() != JsonValue::List) return Fail(list, "A list is expected here.");
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      JsonValue const& source = list.At(i);
      JsonValue const* type = source.Find("type");
      // These lists hold one type only, so "type" may be left out and the family stands in for it.
      // If it is given it must be that same number; otherwise no node is made and the message
      // below names the type.
      Bool const isOneType =
          family == NodeType::RenderData || family == NodeType::Layer || family == NodeType::MultipassEntry;
      if (!type && !isOneType) return Fail(source, "The node has no \"type\".");
      if (type && type->GetKind() != JsonValue::Integer) return Fail(*type, "The type of a node is a number.");
      Int32 const id = type ? Int32(type->GetInt()) : family;
      BaseList2D* node = nullptr;
      if (!isOneType)
        node = MakeNode(*type, family);
      else if (id == family)
        node = family == NodeType::RenderData ? RenderData::Alloc() : BaseList2D::Alloc(id);
      if (!node) return Fail(source, "A node of type " + IntToString(id) + " cannot be made here.");
      // Inserted before its contents are made, so the document owns the node from here on and a
      // failure deeper down leaks nothing. Appending at the end keeps the order of the file.
      node->InsertAsLastChild(&parent);
      // A list of node data can mix kinds. There the node's own kind picks the table of keys,
      // elsewhere the family of the list does.
      if (!Make(*node, source, family == NodeType::ListNode ? node->GetKind() : family)) return false;
    }
    return true;
  }
  BaseList2D* MakeNode(JsonValue const& type, Int32 family) {
    Int32 const id = Int32(type.GetInt());
    NodeTypeInfo const* const known = FindNodeType(id);
    // The insertion succeeds once for each type, so a hundred nodes of one unknown plugin give a
    // single warning. The node is still asked for, to keep its parameters.
    if (!known && mUnknownTypes.insert(id).second) Warn(type, GetUnknownTypeText(id));
    bool const isAnyKind = known && family == NodeType::ListNode;  // in a list of node data
    return AllocNode(id, isAnyKind ? known->base : family);
  }

  // Unlike the other lists, this one is not rebuilt. A hook that the document already has is taken
  // as it is and gets the values of the file; a new one is made and inserted only where none is
  // found.
  Bool MakeHooks(JsonValue const& list) {
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      JsonValue const* type = list.At(i).Find("type");
      if (!type || type->GetKind() != JsonValue::Integer) return Fail(list.At(i), "The node has no \"type\".");
      BaseList2D* hook = mDocument->FindSceneHook(Int32(type->GetInt()));
      if (!hook) {
        hook = MakeNode(*type, NodeType::SceneHook);
        if (!hook) return Fail(list.At(i), "There is no scene hook of this type.");
        mDocument->GetList(NodeType::SceneHook).InsertLast(hook);
      }
      if (!Make(*hook, list.At(i), NodeType::SceneHook)) return false;
    }
    return true;
  }

  // First pass for one node: check its keys, register its id, note it for the second pass, then
  // make what hangs below it. The last step comes back here through MakeList, which takes the tree
  // to its full depth.
  Bool Make(BaseList2D& node, JsonValue const& source, Int32 family) {
    Keys const& keys = KeysOf(family);
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      std::string const name = source.GetKey(i).ToUtf8();
      // Finds the first row of that name, which is enough for a key with two rows as long as both
      // ask for the same kind.
      auto const known = std::find_if(keys.begin(), keys.end(), [&](Key const* key) { return key->name == name; });
      if (known == keys.end()) return Fail(source.At(i), "The key \"" + source.GetKey(i) + "\" is not known.");
      JsonValue::Kind const kind = (*known)->kind;
      if (kind != JsonValue::None && kind != source.At(i).GetKind())
        return Fail(source.At(i), "The key \"" + source.GetKey(i) + "\" takes " + GetKindText(kind) + ".");
    }
    JsonValue const* const id = source.Find("id");
    if (id) {
      if (auto const [first, isNew] = mIds.emplace(id->GetText().ToUtf8(), &node); !isNew) {
        // A node goes into the list of pending nodes right after its id is registered, so the
        // earlier holder of the id is found there, and with it the line for the message.
        JsonValue const& earlier = *std::ranges::find(mNodes, first->second, &Pending::node)->source;
        return Fail(*id, "The id \"" + id->GetText() + "\" is used twice, first in line " +
                             IntToString(earlier.Find("id")->GetLine()) + ".");
      }
      // The id remains the name if the file gives no other. If it does, "name" is set in the
      // second pass.
      if (!source.Find("name")) node.SetName(id->GetText());  // for messages
    }
    // Before the children are made, so parents stand ahead of their children and are filled first.
    // The pointer to the table stays valid, since the tables are static.
    mNodes.push_back({&node, &source, &keys});
    for (Key const* key : keys)
      if (key->step == Making && key->read)
        if (JsonValue const* value = source.Find(key->name))
          if (!(this->*key->read)(node, *value)) return false;
    return true;
  }

  // Children are of the same kind as their parent: objects below objects, shaders below shaders.
  Bool MakeChildren(BaseList2D& node, JsonValue const& list) { return MakeList(node, list, node.GetKind()); }
  Bool MakeRenderChildren(BaseList2D& node, JsonValue const& list) {
    return MakeList(node, list, NodeType::RenderData);
  }
  Bool MakeShaders(BaseList2D& node, JsonValue const& list) { return MakeBranch(node, list, NodeType::Shader); }
  Bool MakeTags(BaseList2D& node, JsonValue const& list) { return MakeBranch(node, list, NodeType::Tag); }
  Bool MakeVideoPosts(BaseList2D& node, JsonValue const& list) { return MakeBranch(node, list, NodeType::VideoPost); }
  Bool MakeMultipass(BaseList2D& node, JsonValue const& list) {
    return MakeBranch(node, list, NodeType::MultipassEntry);
  }
  // Looks for the list among the branches that the host keeps for this node, by the id of the
  // family. A node without such a branch, for example one that cannot carry tags, makes the key an
  // error.
  Bool MakeBranch(BaseList2D& node, JsonValue const& list, Int32 family) {
    BranchEntry branches[32];
    Int32 const count = NodeCore::HostBranches(&node, branches, 32, 0);
    for (Int32 i = 0; i < count; ++i) {
      if (branches[i].id != family) continue;
      if (family == NodeType::VideoPost) branches[i].head->FlushAll();  // a new render setting holds some
      return MakeList(*branches[i].head, list, family);
    }
    return Fail(list, "This node has no such list.");
  }
  // Lists that the node data owns, by name; what they hold when new is replaced.
  Bool MakeLists(BaseList2D& node, JsonValue const& lists) {
    for (Int32 i = 0; i < lists.GetCount(); ++i) {
      // Asked anew for each key, so the heads are those that the node has after the previous list
      // was filled.
      std::vector<BranchEntry> const owned = GetOwnLists(node);
      auto const list = std::ranges::find_if(owned, [&](auto& each) { return *each.name == lists.GetKey(i); });
      if (list == owned.end()) return Fail(lists.At(i), node.GetLabel() + " has no list \"" + lists.GetKey(i) + "\".");
      list->head->FlushAll();
      if (!MakeList(*list->head, lists.At(i), GetFamilyOf(*list))) return false;
    }
    return true;
  }
  // Appends one empty layer for each entry. The values follow in the second pass, when links in
  // them can be resolved. The cast relies on this key standing in the table of materials alone.
  Bool MakeReflectionLayers(BaseList2D& node, JsonValue const& list) {
    auto& material = static_cast<BaseMaterial&>(node);
    for (Int32 i = 0; i < list.GetCount(); ++i)
      if (!material.AddReflectionLayer()) return Fail(list, "Only standard materials have reflection layers.");
    return true;
  }

  // --- content of nodes ---
  Bool ReadParameters(BaseList2D& node, JsonValue const& source) {
    // Takes values as a saved document holds them, without the side effects of somebody choosing
    // them; those belong to SetParameters. A source that is no object is the plain list of
    // container entries and goes into the container directly.
    BaseContainer& container = *node.GetDataInstance();
    if (source.GetKind() != JsonValue::Object) return ReadEntries(source, container);
    std::vector<std::pair<DescID, GeData>> shown;
    for (Int32 const i : OrderParameters(node, source)) {
      DescID id;
      GeData data;
      Bool changed = false;
      if (!ReadParameter(node, source, i, id, data)) return false;
      // What the class of the node does not handle itself is stored in its container under the
      // first level of the id, so nothing from the file is lost.
      if (!node.SetClassParameter(id, data, changed)) container.SetData(id[0].id, data);
      // Some parameters are just another view of a second one. Suppose 12 shows 10: if the file
      // has 12 alone, it is set once more after the loop and changes 10. If the file has 10 as
      // well, that value counts and 12 is left alone.
      Int32 const counts = mGuide.Find(node, id[0].id).shown;
      if (counts && !source.Find(std::to_string(counts).c_str())) shown.push_back({id, data});
    }
    // What only shows another parameter changes that one, once everything it depends on is there.
    for (auto const& [id, data] : shown) node.SetParameter(id, data);
    CheckNumbers(node, source);
    CheckPresets(node, source);
    return true;
  }
  // Some nodes know a parameter only by others, as render passes do by their kind: it comes after those.
  std::vector<Int32> OrderParameters(BaseList2D& node, JsonValue const& source) {
    std::vector<Int32> order(source.GetCount());
    std::iota(order.begin(), order.end(), 0);
    // Puts the parameters that the container or the guide knows in front and keeps the order of
    // the file within both groups. If the second of three is unknown, 0, 1, 2 becomes 0, 2, 1. An
    // id that cannot be read counts as known, so that ReadParameter meets it in its place and
    // reports it.
    std::stable_partition(order.begin(), order.end(), [&](Int32 i) {
      DescID id;
      return !ReadId(source.At(i), source.GetKey(i), id) ||
             node.GetDataInstance()->GetType(id[0].id) != DataType::None ||
             mGuide.Find(node, id[0].id).dataType != DataType::None;
    });
    return order;
  }
  // One member of an object of parameters. What a node does not expect is kept all the same, since another version may
  // have written it, but whoever typed it wants to know.
  Bool ReadParameter(BaseList2D& node, JsonValue const& source, Int32 index, DescID& id, GeData& data) {
    if (!ReadId(source.At(index), source.GetKey(index), id) || !ReadValue(source.At(index), data)) return false;
    if (id[0].id != keptStreamId) Warn(source.At(index), mGuide.Fit(node, id, data));
    return true;
  }
  // parameters that a new node has and this one has not
  Bool ReadUnset(BaseList2D& node, JsonValue const& list) {
    // Stands before "params" in the table, so a parameter named in both ends up set.
    for (Int32 i = 0; i < list.GetCount(); ++i) node.GetDataInstance()->Remove(Int32(list.At(i).GetInt()));
    return true;
  }
  // The counterpart of ReadParameters for "set": values go in as if chosen by hand, in the order
  // of the file, and may change other parameters. A refusal is an error here, whereas
  // ReadParameters stores the value regardless.
  Bool SetParameters(BaseList2D& node, JsonValue const& source) {
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      DescID id;
      GeData data;
      if (!ReadParameter(node, source, i, id, data)) return false;
      if (!node.SetParameter(id, data)) return Fail(source.At(i), "The node refuses this value.");
    }
    CheckNumbers(node, source);
    return true;
  }
  // Called after the values are in the node, so each number is judged against its final state. Ids
  // of more than one level, such as a single component of a vector, are left out.
  void CheckNumbers(BaseList2D& node, JsonValue const& source) {
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      DescID id;
      if (IsNumber(source.At(i)) && ReadId(source.At(i), source.GetKey(i), id) && id.GetDepth() == 1)
        Warn(source.At(i), mGuide.CheckNumber(node, id[0].id, source.At(i).GetFloat()));
    }
  }
  // A preset sets other parameters when somebody chooses it. Saved documents hold those, too; whoever wrote the preset
  // alone waits in vain.
  void CheckPresets(BaseList2D& node, JsonValue const& source) {
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      DescID id;
      if (!ReadId(source.At(i), source.GetKey(i), id) || !mGuide.Find(node, id[0].id).isPreset) continue;
      // A second node of the same type shows what the preset would do. It gets the preset and
      // nothing else, and the difference between its parameters before and after is what the
      // preset sets. It is freed at the end of the round.
      NodeCore::Owned const chosen(AllocNode(node.GetType(), node.GetKind()));
      if (!chosen) return;
      // The first is a copy, since the next line changes the container it is taken from; the
      // second merely refers to the node's own values.
      BaseContainer const fresh = chosen->GetData(), &data = *node.GetDataInstance();
      chosen->SetParameter(id, data.GetData(id[0].id));
      BaseContainer const& expected = *chosen->GetDataInstance();
      for (Int32 k = 0; GeData const* const value = expected.DataAt(k); ++k) {
        Int32 const other = expected.IdAt(k);
        // Passes over whatever the preset leaves alone and whatever the node has changed itself.
        // If a value is 10 in a new node and the preset makes it 20, a node still at 10 gets the
        // warning, one at 15 or 20 does not. One such parameter is enough for a preset.
        if (other == id[0].id || *value == fresh.GetData(other) || !(data.GetData(other) == fresh.GetData(other)))
          continue;
        Warn(source.At(i), node.GetLabel() + ": a preset sets the other parameters only under \"set\"");
        break;
      }
    }
  }
  Bool ReadName(BaseList2D& node, JsonValue const& value) { return node.SetName(value.GetText()), true; }
  Bool ReadBits(BaseList2D& node, JsonValue const& value) { return node.SetBits(Int32(value.GetInt())), true; }
  Bool ReadSelected(BaseList2D& node, JsonValue const& value) {
    // False leaves the node as it is and does not deselect it.
    if (!value.GetBool()) return true;
    node.SetBits(NodeBit::Selected);
    // The bit alone does not tell the document, which keeps its own selection of objects,
    // materials and tags. Other kinds have just the bit.
    if (node.GetKind() == NodeType::Object) mDocument->SetSelection(static_cast<BaseObject*>(&node), 1);
    if (node.GetKind() == NodeType::Material) mDocument->SetActiveMaterial(static_cast<BaseMaterial*>(&node), 1);
    if (node.GetKind() == NodeType::Tag) mDocument->SetActiveTag(static_cast<BaseTag*>(&node), 1);
    return true;
  }
  Bool ReadLayer(BaseList2D& node, JsonValue const& value) {
    BaseList2D* layer = nullptr;
    if (!FindNode(value, layer, NodeType::Layer)) return false;
    node.SetLayer(layer);
    return true;
  }
  // For each parameter a list of pairs of frame and value. At 25 frames per second, [[0, 1], [50,
  // 3]] sets the value 1 at the start and 3 after two seconds.
  Bool ReadKeys(BaseList2D& node, JsonValue const& source) {
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      DescID id;
      if (!ReadId(source.At(i), source.GetKey(i), id)) return false;
      JsonValue const& keys = source.At(i);
      String fault;
      for (Int32 k = 0; k < keys.GetCount(); ++k) {
        GeData data;
        if (!IsNumber(keys.At(k).At(0))) return Fail(keys.At(k), "A key is a list of frame and value.");
        if (!ReadValue(keys.At(k).At(1), data)) return false;
        // Once a parameter has drawn a warning its remaining keys are not checked, so a long track
        // with the wrong type gives one line instead of hundreds.
        if (fault.IsEmpty()) Warn(keys.At(k), fault = mGuide.Fit(node, id, data));
        node.SetKey(id, BaseTime(keys.At(k).At(0).GetFloat(), mDocument->GetFps()), data);
      }
    }
    return true;
  }

  // objects
  static BaseObject& AsObject(BaseList2D& node) { return static_cast<BaseObject&>(node); }
  // The setter is a template argument, which gives the table a plain method for each vector
  // without a reader written for each.
  template<void (BaseObject::*set)(Vector const&)> Bool ReadObjectVector(BaseList2D& node, JsonValue const& value) {
    Vector v;
    if (!ReadVector(value, v)) return false;
    (AsObject(node).*set)(v);
    return true;
  }
  // As if somebody turned the object: a sun then knows where it stands.
  Bool ReadRotation(BaseList2D& node, JsonValue const& value) {
    constexpr Int32 rotationId = 904;
    Vector v;
    return ReadVector(value, v) && node.SetParameter(rotationId, v);
  }
  // Comes after "pos", "scale" and the frozen values in the table, so a matrix has the last word
  // over them.
  Bool ReadObjectMatrix(BaseList2D& node, JsonValue const& value) {
    Matrix m;
    if (!ReadMatrix(value, m)) return false;
    AsObject(node).SetMl(m);
    return true;
  }
  Bool ReadRenderMode(BaseList2D& node, JsonValue const& value) {
    return AsObject(node).SetRenderMode(Int32(value.GetInt())), true;
  }
  Bool ReadEditorMode(BaseList2D& node, JsonValue const& value) {
    return AsObject(node).SetEditorMode(Int32(value.GetInt())), true;
  }

  Bool ReadPoints(BaseList2D& node, JsonValue const& list) {
    Int32 const count = list.GetCount();
    auto* mesh = dynamic_cast<PolygonObject*>(&node);
    auto* spline = dynamic_cast<SplineObject*>(&node);
    if (!mesh && !spline) return Fail(list, "This object has no points.");
    // A mesh is sized by points and polygons together, so the present number of polygons is handed
    // back unchanged. ReadPolygons does the same with the points.
    if (mesh ? !mesh->Resize(count, mesh->GetPolygonCount()) : !spline->Resize(count))
      return Fail(list, "Out of memory.");
    // Fetched after the resizing, which may move the array.
    Vector* points = mesh ? mesh->EditPoints() : spline->EditPoints();
    for (Int32 i = 0; i < count; ++i)
      if (!ReadVector(list.At(i), points[i])) return false;
    return true;
  }
  Bool ReadPolygons(BaseList2D& node, JsonValue const& list) {
    auto* mesh = dynamic_cast<PolygonObject*>(&node);
    if (!mesh) return Fail(list, "This object has no polygons.");
    if (!mesh->Resize(mesh->GetPointCount(), list.GetCount())) return Fail(list, "Out of memory.");
    PolygonCorners* polygons = mesh->EditPolygons();
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      JsonValue const& source = list.At(i);
      Int32 corners[4];
      if (source.GetCount() < 3 || source.GetCount() > 4) return Fail(source, "A polygon has three or four corners.");
      for (Int32 k = 0; k < 4; ++k) {
        // A triangle repeats its last corner: [4, 7, 9] is stored as 4, 7, 9, 9. Something that is
        // no whole number reads as -1 and is refused with the indices out of range. The points
        // must have been read by now, since their number is the limit.
        Int64 const corner = source.At(std::min(k, source.GetCount() - 1)).GetInt(-1);
        if (corner < 0 || corner >= mesh->GetPointCount())
          return Fail(source, "The polygon uses point " + IntToString(corner) + ", which does not exist.");
        corners[k] = Int32(corner);
      }
      polygons[i] = {corners[0], corners[1], corners[2], corners[3]};
    }
    return true;
  }
  // A single number stands for itself and a pair for a range with both ends: 5 selects 5 to 5, [3,
  // 7] selects five indices. Testing the last one against the largest Int32 covers the first one
  // too, because it is not greater.
  Bool ReadRanges(JsonValue const& list, BaseSelect& selection) {
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      JsonValue const& range = list.At(i);
      Bool const single = range.GetKind() == JsonValue::Integer;
      Int64 const first = single ? range.GetInt() : range.At(0).GetInt(-1);
      Int64 const last = single ? first : range.At(1).GetInt(-1);
      if (first < 0 || last < first || last > 0x7FFFFFFF) return Fail(range, "This is no range of indices.");
      selection.SelectRange(Int32(first), Int32(last));
    }
    return true;
  }
  Bool ReadHiddenEdges(BaseList2D& node, JsonValue const& list) {
    auto* mesh = dynamic_cast<PolygonObject*>(&node);
    return mesh ? ReadRanges(list, *mesh->GetEdgeH()) : Fail(list, "This object has no polygons.");
  }
  Bool ReadPhongBreaks(BaseList2D& node, JsonValue const& list) {
    auto* mesh = dynamic_cast<PolygonObject*>(&node);
    return mesh ? ReadRanges(list, *mesh->GetPhongBreak()) : Fail(list, "This object has no polygons.");
  }
  Bool ReadSegments(BaseList2D& node, JsonValue const& list) {
    auto* spline = dynamic_cast<SplineObject*>(&node);
    std::vector<SplineSegment> segments;
    for (Int32 i = 0; i < list.GetCount(); ++i)
      segments.push_back({Int32(list.At(i).At(0).GetInt()), list.At(i).At(1).GetBool()});
    // The segments are measured against the points, so "points" comes first in the table. A node
    // that is no spline ends in the same message.
    if (spline && spline->SetSegments(segments.data(), Int32(segments.size()))) return true;
    return Fail(list, "These segments do not fit the object's points.");
  }
  Bool ReadTangents(BaseList2D& node, JsonValue const& list) {
    auto* spline = dynamic_cast<SplineObject*>(&node);
    // The array has one entry for each point, and the loop below writes as many as the list has,
    // so the two numbers must agree.
    if (!spline || spline->GetPointCount() != list.GetCount())
      return Fail(list, "There is one pair for each spline point.");
    SplineTangents* tangents = spline->EditTangents();
    for (Int32 i = 0; i < list.GetCount(); ++i)
      if (!ReadVector(list.At(i).At(0), tangents[i].left) || !ReadVector(list.At(i).At(1), tangents[i].right))
        return false;
    return true;
  }
  Bool ReadInstances(BaseList2D& node, JsonValue const& list) {
    auto* instance = dynamic_cast<InstanceObject*>(&node);
    if (!instance) return Fail(list, "This object is no instance.");
    std::vector<Matrix> matrices;
    std::vector<Vector> colours;
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      JsonValue const& source = list.At(i);
      if (!ReadMatrix(source, matrices.emplace_back())) return false;
      // The first four vectors are the matrix, a fifth is the colour and may be missing.
      if (source.GetCount() < 5) continue;
      // Fills the gap with white up to this instance. If only the second of three has a colour,
      // the list ends up as white and that colour, shorter than the matrices. If none has one, it
      // stays empty.
      colours.resize(matrices.size(), Vector(1, 1, 1));
      if (!ReadVector(source.At(4), colours.back())) return false;
    }
    instance->SetInstances(matrices, colours);
    return true;
  }

  // tags
  Bool ReadTagMaterial(BaseList2D& node, JsonValue const& value) {
    auto* tag = dynamic_cast<TextureTag*>(&node);
    BaseList2D* material = nullptr;
    if (!tag) return Fail(value, "Only texture tags have a material.");
    if (!FindNode(value, material, NodeType::Material)) return false;
    // The cast relies on FindNode having been asked for the family of materials.
    tag->SetMaterial(static_cast<BaseMaterial*>(material));
    return true;
  }
  Bool ReadTagMatrix(BaseList2D& node, JsonValue const& value) {
    auto* tag = dynamic_cast<TextureTag*>(&node);
    Matrix m;
    if (!tag) return Fail(value, "Only texture tags have a matrix.");
    if (!ReadMatrix(value, m)) return false;
    tag->SetMl(m);
    return true;
  }
  // Shared by texture coordinates and normals, which both store four vectors for each polygon. The
  // type of the tag decides whether the key fits.
  template<class T> Bool ReadCorners(BaseList2D& node, JsonValue const& list) {
    auto* tag = dynamic_cast<T*>(&node);
    if (!tag || !tag->Resize(list.GetCount())) return Fail(list, "This tag has no such data.");
    CornerVectors* corners = tag->EditData();
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      Vector* four[] = {&corners[i].a, &corners[i].b, &corners[i].c, &corners[i].d};
      for (Int32 k = 0; k < 4; ++k)
        if (!ReadVector(list.At(i).At(std::min(k, std::max(0, list.At(i).GetCount() - 1))), *four[k])) return false;
    }
    return true;
  }
  Bool ReadWeights(BaseList2D& node, JsonValue const& list) {
    auto* tag = dynamic_cast<VertexMapTag*>(&node);
    if (!tag || !tag->Resize(list.GetCount())) return Fail(list, "This tag has no weights.");
    Float32* weights = tag->EditData();
    for (Int32 i = 0; i < list.GetCount(); ++i) weights[i] = Float32(list.At(i).GetFloat());
    return true;
  }
  Bool ReadSelection(BaseList2D& node, JsonValue const& list) {
    auto* tag = dynamic_cast<SelectionTag*>(&node);
    return tag ? ReadRanges(list, *tag->GetBaseSelect()) : Fail(list, "This tag has no selection.");
  }

  // materials, render settings
  Bool FillReflectionLayers(BaseList2D& node, JsonValue const& list) {
    // The first pass made a layer for each entry of this same list, so the positions match.
    auto& material = static_cast<BaseMaterial&>(node);
    for (Int32 i = 0; i < list.GetCount(); ++i)
      if (!FillReflectionLayer(material, *material.GetReflectionLayer(i), list.At(i))) return false;
    return true;
  }
  Bool FillReflectionLayer(BaseMaterial& material, ReflectionLayer& layer, JsonValue const& source) {
    if (source.GetKind() != JsonValue::Object) return Fail(source, "The values of a layer stand in braces.");
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      DescID id;
      GeData data;
      if (!ReadValue(source.At(i), data)) return false;
      // The one key that is a word and no parameter: it switches the flag of the layer and must be
      // caught before the key is read as an id.
      if (source.GetKey(i) == "active") {
        layer.SetFlags(data.GetBool() ? ReflectionLayer::Active : 0);
        continue;
      }
      if (!ReadId(source.At(i), source.GetKey(i), id)) return false;
      // The values of the layers live in the container of the material, each layer in its own
      // stretch of ids. With a data id of 4000, the key 5 of the layer becomes parameter 4005 of
      // the material.
      Int32 const place = layer.GetDataID() + id[0].id;
      Warn(source.At(i), mGuide.Fit(material, place, data));
      material.GetDataInstance()->SetData(place, data);
    }
    return true;
  }
  Bool ReadActive(BaseList2D& node, JsonValue const& value) {
    // False changes nothing. If several settings say true, the last one filled remains active.
    if (value.GetBool()) mDocument->SetActiveRenderData(static_cast<RenderData*>(&node));
    return true;
  }

  static char const* GetKindText(JsonValue::Kind kind) {
    // Make asks only for kinds that a table demands, so None does not arrive here and the default
    // stands for Object. A table row of a further kind needs a case of its own.
    switch (kind) {
      case JsonValue::Switch:
        return "true or false";
      case JsonValue::Integer:
        return "a whole number";
      case JsonValue::Text:
        return "text";
      case JsonValue::List:
        return "a list";
      default:
        return "an object in braces";
    }
  }
  // The keys that a node of this family may have, in the order of their reading. A new key needs
  // no more than a row here and its method, but the place of the row matters.
  static Keys const& KeysOf(Int32 family) {
    // Common to the nodes of all families. "unset" clears parameters before "params" stores
    // values, and "set" follows because its side effects work on the stored ones.
    static constexpr Key everyNode[] = {{"id", Making, JsonValue::Text, nullptr},
                                        {"type", Making, JsonValue::Integer, nullptr},
                                        {"shaders", Making, JsonValue::List, &Reader::MakeShaders},
                                        {"lists", Making, JsonValue::Object, &Reader::MakeLists},
                                        {"name", Filling, JsonValue::Text, &Reader::ReadName},
                                        {"unset", Filling, JsonValue::List, &Reader::ReadUnset},
                                        {"params", Filling, JsonValue::None, &Reader::ReadParameters},
                                        {"set", Filling, JsonValue::Object, &Reader::SetParameters},
                                        {"bits", Filling, JsonValue::Integer, &Reader::ReadBits},
                                        {"layer", Filling, JsonValue::None, &Reader::ReadLayer},
                                        {"selected", Filling, JsonValue::Switch, &Reader::ReadSelected},
                                        {"keys", Filling, JsonValue::Object, &Reader::ReadKeys}};
    // Ahead of the parameters, because turning an object may change others of its values; what the
    // file says about those under "params" then prevails.
    static constexpr Key beforeParameters[] = {{"rot", Filling, JsonValue::List, &Reader::ReadRotation}};
    // The geometry depends on this order: points first, then the polygons, segments and tangents
    // that are checked against their number.
    static constexpr Key objects[] = {
        {"identity", Making, JsonValue::Text, nullptr},
        {"tags", Making, JsonValue::List, &Reader::MakeTags},
        {"children", Making, JsonValue::List, &Reader::MakeChildren},
        {"frozenPos", Filling, JsonValue::List, &Reader::ReadObjectVector<&BaseObject::SetFrozenPos>},
        {"frozenRot", Filling, JsonValue::List, &Reader::ReadObjectVector<&BaseObject::SetFrozenRot>},
        {"frozenScale", Filling, JsonValue::List, &Reader::ReadObjectVector<&BaseObject::SetFrozenScale>},
        {"pos", Filling, JsonValue::List, &Reader::ReadObjectVector<&BaseObject::SetRelPos>},
        {"scale", Filling, JsonValue::List, &Reader::ReadObjectVector<&BaseObject::SetRelScale>},
        {"matrix", Filling, JsonValue::List, &Reader::ReadObjectMatrix},
        {"renderMode", Filling, JsonValue::Integer, &Reader::ReadRenderMode},
        {"editorMode", Filling, JsonValue::Integer, &Reader::ReadEditorMode},
        {"points", Filling, JsonValue::List, &Reader::ReadPoints},
        {"polygons", Filling, JsonValue::List, &Reader::ReadPolygons},
        {"segments", Filling, JsonValue::List, &Reader::ReadSegments},
        {"tangents", Filling, JsonValue::List, &Reader::ReadTangents},
        {"hiddenEdges", Filling, JsonValue::List, &Reader::ReadHiddenEdges},
        {"phongBreaks", Filling, JsonValue::List, &Reader::ReadPhongBreaks},
        {"instances", Filling, JsonValue::List, &Reader::ReadInstances}};
    static constexpr Key tags[] = {{"material", Filling, JsonValue::None, &Reader::ReadTagMaterial},
                                   {"matrix", Filling, JsonValue::List, &Reader::ReadTagMatrix},
                                   {"uvw", Filling, JsonValue::List, &Reader::ReadCorners<UVWTag>},
                                   {"normals", Filling, JsonValue::List, &Reader::ReadCorners<NormalTag>},
                                   {"weights", Filling, JsonValue::List, &Reader::ReadWeights},
                                   {"selection", Filling, JsonValue::List, &Reader::ReadSelection}};
    // Twice under one name: the first pass creates the layers, the second fills them.
    static constexpr Key materials[] = {{"reflectionLayers", Making, JsonValue::List, &Reader::MakeReflectionLayers},
                                        {"reflectionLayers", Filling, JsonValue::List, &Reader::FillReflectionLayers}};
    static constexpr Key nested[] = {{"children", Making, JsonValue::List, &Reader::MakeChildren}};
    static constexpr Key renderData[] = {{"videoPosts", Making, JsonValue::List, &Reader::MakeVideoPosts},
                                         {"multipass", Making, JsonValue::List, &Reader::MakeMultipass},
                                         {"children", Making, JsonValue::List, &Reader::MakeRenderChildren},
                                         {"active", Filling, JsonValue::Switch, &Reader::ReadActive}};
    // Puts the keys that must come early in front, then the common ones, then those of the family,
    // which thus find the parameters already in place. The lists hold pointers to the rows above,
    // which are static and stay where they are.
    auto const join = [](std::span<Key const> own, std::span<Key const> first = {}) {
      Keys all;
      for (Key const& key : first) all.push_back(&key);
      for (Key const& key : everyNode) all.push_back(&key);
      for (Key const& key : own) all.push_back(&key);
      return all;
    };
    // Built once at the first call and shared by later readers. Pending nodes point to these
    // lists, so they must not be temporary.
    static Keys const forObjects = join(objects, beforeParameters), forTags = join(tags),
                      forMaterials = join(materials), forNested = join(nested), forRenderData = join(renderData),
                      forOthers = join({});
    switch (family) {
      case NodeType::Object:
        return forObjects;
      case NodeType::Tag:
        return forTags;
      case NodeType::Material:
        return forMaterials;
      case NodeType::Shader:
      case NodeType::ListNode:
        return forNested;
      case NodeType::RenderData:
        return forRenderData;
      // Layers, scene hooks, video posts and multipass entries get by with the common keys.
      default:
        return forOthers;
    }
  }

  // A node between the two passes. It owns nothing: the node belongs to the document, the source
  // to the JSON tree of the caller.
  struct Pending {
    BaseList2D* node;
    JsonValue const* source;
    Keys const* keys;  // null: the document's settings
  };
  Filename const mFile;
  BaseDocument* mDocument = nullptr;
  JsonValue const* mCamera = nullptr;
  std::vector<Pending> mNodes;  // in the order of the file
  ParameterGuide mGuide;
  // Types already warned about.
  std::unordered_set<Int32> mUnknownTypes;
  // Counts also those that were not printed, for the closing line.
  Int32 mWarnings = 0;
};

}

// Each call gets a fresh reader, so no ids or warnings carry over from one document to the next.
// The caller owns the result.
BaseDocument* ReadJsonDocument(JsonValue const& source, Filename const& file, String& error) {
  return JsonDocumentReader(file, error).Read(source);
}
