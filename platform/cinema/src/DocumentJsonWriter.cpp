/*
 * Turns a document into a JSON value: settings, layers, materials, objects, render data, scene
 * hooks and the view, with parameters that equal those of a new node of the same type left out.
 * The same walk runs twice. The first run collects which nodes are written and which are linked
 * to, and its output is dropped; ids are then handed out, and the second run writes them, so a
 * link may point forward as well as back. Contents are cached by node address between the runs, so
 * the document must not change or lose nodes while the writer is at work.
 */
#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"
#include "cinema/SplineObject.h"
#include "cinema/src/CustomTypes.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/DocumentStreams.h"
#include "cinema/src/JsonValues.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeIdentities.h"
#include "cinema/src/ParameterGuide.h"
#include "cinema/src/nodes/LayerList.h"

namespace {

// Writes what differs from a new node. It runs twice: the first time only finds out which nodes need an id.
class JsonDocumentWriter {
 public:
  // The probe is a null object that the writer owns. WriteObject sets each object's position,
  // rotation and scale on it to see whether they alone give the object's matrix.
  explicit JsonDocumentWriter(BaseDocument& document)
      : mDocument(document), mProbe(BaseObject::Alloc(Onull)), mSource(SourceOf(document)) {}
  ~JsonDocumentWriter() { BaseList2D::Free(mProbe); }

  // To be called once per writer: a second call would find mWritten already filled and mNextIds
  // moved away, so KeepId would not run again and the names from the file would be lost.
  JsonValue Write() {
    WriteOnce();
    Int32 number = 0;
    for (BaseList2D const* node : mAsked) {
      // A linked node that the walk did not reach gets no id, so its links come out as null
      // instead of naming something that is not in the file. The second test passes over nodes
      // that kept their name from the file, and repeats in mAsked.
      if (!mWritten.contains(node) || mNextIds.contains(node)) continue;
      std::string id;
      // Counts on until a name is free. If the file already used "n1", the first insert fails and
      // the node becomes "n2". The names from the file are all in mTakenIds by now, because KeepId
      // ran during the first walk.
      do id = "n" + std::to_string(++number);
      while (!mTakenIds.insert(id).second);
      mNextIds.emplace(node, std::move(id));
    }
    // From here on mIds is filled, unless no node needs an id, and that is what makes Id stop
    // collecting and Node write the "id" key.
    mIds = std::move(mNextIds);
    return WriteOnce();
  }

 private:
  static JsonValue List() { return JsonValue(JsonValue::List); }
  static JsonValue Object() { return JsonValue(JsonValue::Object); }
  // Callers cast Int32 to Int64 first: a plain Int32 converts equally well to Int64 and to Float,
  // so the call would be ambiguous.
  static JsonValue Number(Int64 value) { return JsonValue::FromInt(value); }
  static JsonValue Number(Float value) { return JsonValue::FromFloat(value); }
  static JsonValue Number(Vector const& v) { return Sequence(v.x, v.y, v.z); }
  // Four lists of three numbers, the offset first and then the axes.
  static JsonValue Number(Matrix const& m) { return Sequence(m.offset, m.xAxis, m.yAxis, m.zAxis); }
  // The comma fold appends from left to right, so the order of the arguments is the order in the
  // list. Vectors among them become lists of their own.
  template<class... T> static JsonValue Sequence(T const&... values) {
    JsonValue list = List();
    (list.Append(Number(values)), ...);
    return list;
  }
  // Not by way of the seconds: rounded there, frame 29 would come back as 28.
  JsonValue Frame(BaseTime const& time) const {
    // Multiplies before it divides: a time of 29/30 at 30 frames per second gives 29 * 30 / 30 =
    // 29.
    return Number(time.GetNumerator() * mDocument.GetFps() / time.GetDenominator());
  }
  // Drops the key when the list or object is empty. A reader has to take a missing key as "nothing
  // here".
  static void SetFilled(JsonValue& into, char const* key, JsonValue value) {
    if (value.GetCount() > 0) into.Set(key, std::move(value));
  }

  // One complete walk. It must visit the same nodes both times, since the ids used in the second
  // run come from what the first one met.
  JsonValue WriteOnce() {
    JsonValue out = Object();
    out.Set("cinema", Number(Int64(1)));
    out.Set("fps", Number(Int64(mDocument.GetFps())));
    JsonValue range = List();
    range.Append(Frame(mDocument.GetMinTime()));
    range.Append(Frame(mDocument.GetMaxTime()));
    out.Set("range", std::move(range));
    out.Set("frame", Frame(mDocument.GetTime()));
    SetFilled(out, "settings", Parameters(mDocument));
    SetFilled(out, "layers", Nodes(mDocument.GetList(NodeType::Layer).GetFirst()));
    SetFilled(out, "materials", Nodes(mDocument.GetFirstMaterial()));
    SetFilled(out, "objects", Nodes(mDocument.GetFirstObject()));
    SetFilled(out, "render", Nodes(mDocument.GetFirstRenderData()));
    SetFilled(out, "hooks", Nodes(mDocument.GetList(NodeType::SceneHook).GetFirst()));
    BaseDraw* view = mDocument.GetRenderBaseDraw();
    BaseObject* camera = view ? view->GetSceneCamera(&mDocument) : nullptr;
    // Goes through Id like other links, so that the camera is asked for in the first run and
    // carries an id in the second.
    if (camera) out.Set("camera", Id(camera));
    if (view) out.Set("view", View(*view->GetEditorCamera()));
    return out;
  }
  // From where the user looks at the document, unless through one of its cameras.
  JsonValue View(BaseObject& camera) {
    JsonValue out = Object();
    out.Set("pos", Number(camera.GetRelPos()));
    out.Set("rot", Number(camera.GetRelRot()));
    SetFilled(out, "params", Parameters(camera));
    return out;
  }

  // --- nodes ---
  JsonValue Nodes(GeListNode* first) {
    JsonValue list = List();
    // Each level of nodes takes two levels of JSON, the list and the object in it, hence the
    // factor. What lies deeper is left out and never enters mWritten, so links to it turn into
    // null.
    if (2 * mDepth > mostJsonLevels) return list;  // the nodes above are too many for a file already
    ++mDepth;
    for (GeListNode* node = first; node; node = node->GetNext()) list.Append(Node(*static_cast<BaseList2D*>(node)));
    --mDepth;
    return list;
  }

  JsonValue Node(BaseList2D& node) {
    JsonValue out = Object();
    // Only the first visit may claim a name. In the second run the insert fails, and the ids
    // already settled stay as they are.
    if (mWritten.insert(&node).second) KeepId(node);
    if (auto const id = mIds.find(&node); id != mIds.end()) out.Set("id", JsonValue::FromText(id->second.c_str()));
    out.Set("type", Number(Int64(node.GetType())));
    out.Set("name", JsonValue::FromText(node.GetName()));
    // The marker of an object is written out only where it cannot be worked out again from its id.
    if (node.GetKind() == NodeType::Object && !FollowsFromId(node))
      out.Set("identity", JsonValue::FromText(NodeIdentities::ToText(node.GetMarker())));
    SetFilled(out, "unset", Unset(node));
    SetFilled(out, "params", Parameters(node));
    // Selection has a key of its own below, and the control bit of an input object is masked out,
    // so neither shows up in "bits".
    Int32 hostBits = NodeBit::Selected;
    if (node.GetKind() == NodeType::Object && static_cast<BaseObject&>(node).IsInput()) hostBits |= NodeBit::Control;
    if (Int32 const bits = node.GetBits() & ~hostBits) out.Set("bits", Number(Int64(bits)));
    if (node.HasBits(NodeBit::Selected)) out.Set("selected", JsonValue::FromBool(true));
    if (BaseList2D* layer = NodeCore::GetLayer(node)) out.Set("layer", Id(layer));
    SetFilled(out, "keys", Keys(node));
    SetFilled(out, "shaders", Nodes(node.GetFirstShader()));
    switch (node.GetKind()) {
      case NodeType::Object:
        WriteObject(static_cast<BaseObject&>(node), out);
        break;
      case NodeType::Tag:
        WriteTag(static_cast<BaseTag&>(node), out);
        break;
      case NodeType::Material:
        WriteReflectionLayers(static_cast<BaseMaterial&>(node), out);
        break;
      default:
        break;
    }
    JsonValue lists = Object();
    // Lists that the node holds itself go under their own names. Contents leaves out the node's
    // stream in that case, so they are not stored twice.
    for (BranchEntry const& list : GetOwnLists(node))
      SetFilled(lists, list.name->ToUtf8().c_str(), Nodes(list.head->GetFirst()));
    SetFilled(out, "lists", std::move(lists));
    if (node.GetType() == NodeType::RenderData) WriteRenderData(static_cast<RenderData&>(node), out);
    SetFilled(out, "children", Nodes(node.GetDown()));
    return out;
  }

  // True when the id that is about to be written leads back to the same marker. Without an id, as
  // throughout the first run, it is false.
  Bool FollowsFromId(BaseList2D const& node) const {
    auto const id = mIds.find(&node);
    return id != mIds.end() && NodeIdentities::FromId(id->second.c_str()) == node.GetMarker();
  }

  // The name that the user gave it in the file. Documents that were merged may bring the same name twice.
  void KeepId(BaseList2D const& node) {
    // The first node with a given name keeps it. A second one with the same name gets none here,
    // and later receives a numbered id only if something links to it.
    auto const former = mSource.ids.find(node.GetMarker());
    if (former != mSource.ids.end() && mTakenIds.insert(former->second).second) mNextIds.emplace(&node, former->second);
  }

  void WriteObject(BaseObject& object, JsonValue& out) {
    // One row for each part of the placement: its key, how to read it, how to set it on the probe,
    // and the value at which the key is left out.
    struct Part {
      char const* key;
      Vector (BaseObject::*get)() const;
      void (BaseObject::*set)(Vector const&);
      Vector preset;
    };
    static constexpr Part parts[] = {
        {"frozenPos", &BaseObject::GetFrozenPos, &BaseObject::SetFrozenPos, {}},
        {"frozenRot", &BaseObject::GetFrozenRot, &BaseObject::SetFrozenRot, {}},
        {"frozenScale", &BaseObject::GetFrozenScale, &BaseObject::SetFrozenScale, {1, 1, 1}},
        {"pos", &BaseObject::GetRelPos, &BaseObject::SetRelPos, {}},
        {"rot", &BaseObject::GetRelRot, &BaseObject::SetRelRot, {}},
        {"scale", &BaseObject::GetRelScale, &BaseObject::SetRelScale, {1, 1, 1}}};
    // The setter runs for default values too. The probe is shared by all objects, so a skipped
    // part would keep the value of the object before and spoil the matrix comparison.
    for (Part const& part : parts) {
      Vector const value = (object.*part.get)();
      if (value != part.preset) out.Set(part.key, Number(value));
      (mProbe->*part.set)(value);
    }
    // If the probe ends up with the same matrix, the parts say everything. Otherwise the full
    // matrix is written in addition to them.
    if (!(mProbe->GetMl() == object.GetMl())) out.Set("matrix", Number(object.GetMl()));  // sheared
    if (object.GetRenderMode() != 2) out.Set("renderMode", Number(Int64(object.GetRenderMode())));
    SetFilled(out, "tags", Nodes(object.GetFirstTag()));

    if (auto* mesh = dynamic_cast<PolygonObject*>(&object)) WriteMesh(*mesh, out);
    if (auto* spline = dynamic_cast<SplineObject*>(&object)) WriteSpline(*spline, out);
    auto* instance = dynamic_cast<InstanceObject*>(&object);
    if (!instance || !instance->IsMultiInstance()) return;
    JsonValue instances = List();
    // Each instance is a list of five vectors: the four of its matrix, then its colour.
    for (Int32 i = 0; i < instance->GetInstanceCount(); ++i) {
      JsonValue one = Number(instance->GetInstanceMatrix(i));
      one.Append(Number(instance->GetInstanceColor(i)));
      instances.Append(std::move(one));
    }
    SetFilled(out, "instances", std::move(instances));
  }

  static JsonValue Points(Vector const* points, Int32 count) {
    JsonValue list = List();
    for (Int32 i = 0; i < count; ++i) list.Append(Number(points[i]));
    return list;
  }
  // Selected elements as pairs of first and last. Elements 0 to 3 and 7 give [[0,3],[7,7]]. The
  // upper limit is the largest Int32, so that it does not cut off a range.
  static JsonValue Ranges(BaseSelect const& selection) {
    JsonValue list = List();
    Int32 first = 0, last = 0;
    for (Int32 i = 0; selection.GetRange(i, std::numeric_limits<Int32>::max(), &first, &last); ++i)
      list.Append(Sequence(Int64(first), Int64(last)));
    return list;
  }
  static void WriteMesh(PolygonObject& mesh, JsonValue& out) {
    SetFilled(out, "points", Points(mesh.GetPoints(), mesh.GetPointCount()));
    JsonValue polygons = List();
    for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
      PolygonCorners const& p = mesh.GetPolygons()[i];
      // A triangle repeats its third corner as the fourth, so 4, 5, 6, 6 is written as [4,5,6],
      // while 4, 5, 6, 7 keeps all four.
      polygons.Append(p.c == p.d ? Sequence(Int64(p.a), Int64(p.b), Int64(p.c))
                                 : Sequence(Int64(p.a), Int64(p.b), Int64(p.c), Int64(p.d)));
    }
    SetFilled(out, "polygons", std::move(polygons));
    SetFilled(out, "hiddenEdges", Ranges(*mesh.GetEdgeH()));
    SetFilled(out, "phongBreaks", Ranges(*mesh.GetPhongBreak()));
  }
  static void WriteSpline(SplineObject& spline, JsonValue& out) {
    SetFilled(out, "points", Points(spline.GetPoints(), spline.GetPointCount()));
    JsonValue tangents = List(), segments = List();
    // One pair of left and right for each point, in the order of "points", so the two lists match
    // by index.
    for (Int32 i = 0; i < spline.GetPointCount(); ++i)
      tangents.Append(Sequence(spline.GetTangents()[i].left, spline.GetTangents()[i].right));
    void const* first = nullptr;
    Int32 const count = spline.GetGeometry(NodeType::SegmentData, first);
    // Each segment is its number of points and whether it is closed. The points themselves are not
    // split up; the counts divide the one list in order.
    for (Int32 i = 0; i < count; ++i) {
      SplineSegment const& segment = static_cast<SplineSegment const*>(first)[i];
      JsonValue one = Sequence(Int64(segment.count));
      one.Append(JsonValue::FromBool(segment.closed));
      segments.Append(std::move(one));
    }
    SetFilled(out, "segments", std::move(segments));
    SetFilled(out, "tangents", std::move(tangents));
  }

  // What a tag holds besides its parameters. The casts are tested one after another without a
  // return, so a tag that matches several gets the keys of each.
  void WriteTag(BaseTag& tag, JsonValue& out) {
    if (auto* texture = dynamic_cast<TextureTag*>(&tag)) {
      if (BaseMaterial* material = texture->GetMaterial()) out.Set("material", Id(material));
      out.Set("matrix", Number(texture->GetMl()));
    }
    if (auto* uvws = dynamic_cast<UVWTag*>(&tag)) SetFilled(out, "uvw", Corners(*uvws));
    if (auto* normals = dynamic_cast<NormalTag*>(&tag)) SetFilled(out, "normals", Corners(*normals));
    if (auto* selection = dynamic_cast<SelectionTag*>(&tag))
      SetFilled(out, "selection", Ranges(*selection->GetBaseSelect()));
    if (auto* map = dynamic_cast<VertexMapTag*>(&tag)) {
      JsonValue weights = List();
      // Without an address there is nothing to read, whatever the count says; the list stays empty
      // and the key is dropped.
      for (Int32 i = 0; map->GetDataAddressR() && i < map->GetDataCount(); ++i)
        weights.Append(Number(Float(map->GetDataAddressR()[i])));
      SetFilled(out, "weights", std::move(weights));
    }
  }
  // Shared by UVW and normal tags, which both give four vectors per entry, one for each corner.
  template<class T> static JsonValue Corners(T& tag) {
    JsonValue list = List();
    for (Int32 i = 0; i < tag.GetDataCount(); ++i) {
      CornerVectors const& corners = tag.GetDataAddressR()[i];
      list.Append(Sequence(corners.a, corners.b, corners.c, corners.d));
    }
    return list;
  }

  // The layers' values are parameters of the material; only their number and what is switched off is missing there.
  static void WriteReflectionLayers(BaseMaterial& material, JsonValue& out) {
    JsonValue layers = List();
    for (Int32 i = 0; i < material.GetReflectionLayerCount(); ++i) {
      // An active layer is an empty object, kept so that the number and order survive. Three
      // layers with the second switched off give [{}, {"active": false}, {}].
      JsonValue layer = Object();
      if (!(material.GetReflectionLayer(i)->GetFlags() & ReflectionLayer::Active))
        layer.Set("active", JsonValue::FromBool(false));
      layers.Append(std::move(layer));
    }
    SetFilled(out, "reflectionLayers", std::move(layers));
  }

  void WriteRenderData(RenderData& settings, JsonValue& out) {
    if (&settings == mDocument.GetActiveRenderData()) out.Set("active", JsonValue::FromBool(true));
    // Set and not SetFilled: the key is there even when the list is empty, so render data without
    // video posts say so explicitly.
    out.Set("videoPosts", Nodes(settings.GetFirstVideoPost()));
    SetFilled(out, "multipass", Nodes(settings.GetFirstMultipass()));
  }

  // Curves by parameter id, each a list of pairs of frame and value. An id with the levels 10 and
  // 2 becomes the key "10.2", one with a single level just "10".
  JsonValue Keys(BaseList2D& node) {
    JsonValue out = Object();
    for (NodeCore::Curve const& curve : NodeCore::GetCurves(node)) {
      JsonValue keys = List();
      for (NodeCore::Key const& key : curve.keys) {
        JsonValue one = List();
        one.Append(Frame(key.time));
        one.Append(Value(key.value));
        keys.Append(std::move(one));
      }
      std::string id = std::to_string(curve.id[0].id);
      if (curve.id.GetDepth() > 1) id += "." + std::to_string(curve.id[1].id);
      out.Set(id.c_str(), std::move(keys));
    }
    return out;
  }

  // --- parameters ---
  // With what the node data write, unless that is lists, which the document holds by themselves. A tag's material has a
  // key of its own.
  static BaseContainer Contents(BaseList2D& node) {
    // A copy, so that removing the link and adding the stream leave the node itself untouched.
    BaseContainer contents = node.GetData();
    if (node.GetType() == NodeType::TextureTag) contents.Remove(TextureTag::MaterialLink);
    if (GetOwnLists(node).empty()) KeepStream(node, contents);
    return contents;
  }
  // Both runs, and both Unset and Parameters, share one result per node. The reference stays good
  // while more nodes are added, because an unordered_map does not move its elements.
  BaseContainer const& ContentsOnce(BaseList2D& node) {
    auto const [place, isNew] = mContents.try_emplace(&node);
    if (isNew) place->second = Contents(node);
    return place->second;
  }

  // The contents of a newly allocated node, made once per type and used as the measure for what to
  // leave out. Where none can be made, the container stays empty and is kept that way for the
  // type.
  BaseContainer const& NewNode(BaseList2D& node) {
    auto const [place, isNew] = mNewNodes.try_emplace(node.GetType());
    if (!isNew) return place->second;
    NodeTypeInfo const* type = NodeCore::GetTypeInfo(node);
    BaseList2D* fresh = type ? AllocNode(type->type, type->base) : nullptr;
    // Calls Contents and not ContentsOnce: the node is freed right after, and a later one at the
    // same address would be given its cached contents.
    if (fresh) place->second = Contents(*fresh);
    BaseList2D::Free(fresh);
    return place->second;
  }

  // Ids that a new node has and this one lacks. Parameters lists only what is present, so without
  // this a reader starting from a new node would bring the removed ones back. An entry of type
  // None counts as absent.
  JsonValue Unset(BaseList2D& node) {
    BaseContainer const &data = ContentsOnce(node), &fresh = NewNode(node);
    JsonValue list = List();
    for (Int32 i = 0; fresh.DataAt(i); ++i)
      if (data.GetType(fresh.IdAt(i)) == DataType::None && fresh.DataAt(i)->GetType() != DataType::None)
        list.Append(Number(Int64(fresh.IdAt(i))));
    return list;
  }

  JsonValue Parameters(BaseList2D& node) {
    BaseContainer const& data = ContentsOnce(node);
    std::unordered_set<Int32> ids;
    // An object can hold a key only once. If an id occurs twice, the whole container is written as
    // a list of pairs, and nothing is compared with the new node, since a lookup by id could not
    // tell the two entries apart.
    Bool repeated = false;
    for (Int32 i = 0; data.DataAt(i); ++i) repeated |= !ids.insert(data.IdAt(i)).second;
    JsonValue out = Entries(data, repeated, repeated ? nullptr : &NewNode(node));
    // What only shows another parameter would change that one on reading, were it not there, too.
    for (Int32 i = 0; !repeated && data.DataAt(i); ++i)
      if (Int32 const shown = mGuide.Find(node, data.IdAt(i)).shown)
        out.Set(std::to_string(shown).c_str(), Value(data.GetData(shown)));
    return out;
  }

  // Writes the entries as pairs of id and value, or as an object with the ids as keys. Entries
  // without a value and raw pointers are passed over, as are those equal to the ones in fresh, if
  // that is given.
  JsonValue Entries(BaseContainer const& data, Bool asList, BaseContainer const* fresh) {
    JsonValue out = asList ? List() : Object();
    for (Int32 i = 0; data.DataAt(i); ++i) {
      GeData const& value = *data.DataAt(i);
      Int32 const id = data.IdAt(i), type = value.GetType();
      if (type == DataType::None || type == DataType::Pointer || (fresh && fresh->GetData(id) == value)) continue;
      if (asList) {
        JsonValue entry = Sequence(Int64(id));
        entry.Append(Value(value));
        out.Append(std::move(entry));
      } else {
        out.Set(std::to_string(id).c_str(), Value(value));
      }
    }
    return out;
  }

  // A link to a node, or null if there is none or it has no id. In the first run it always gives
  // null and only notes the node, so everything that writes a link has to come through here.
  JsonValue Id(BaseList2D* node) {
    if (!node) return {};
    if (mIds.empty()) mAsked.push_back(node);
    auto const id = mIds.find(node);
    return id == mIds.end() ? JsonValue() : JsonValue::FromText(id->second.c_str());
  }

  static JsonValue Wrapped(char const* key, JsonValue value) {
    JsonValue out = Object();
    out.Set(key, std::move(value));
    return out;
  }

  // Numbers, vectors and texts stand as they are. Other types are wrapped in an object whose key
  // names the type, so that a file name, say, is not taken for a text.
  JsonValue Value(GeData const& value) {
    switch (value.GetType()) {
      case DataType::Integer:
        return Number(Int64(value.GetInt32()));
      case DataType::Integer64:
        // As text, which keeps every digit: a reader that holds numbers as doubles would turn
        // 9007199254740993 into 9007199254740992.
        return Wrapped("int64", JsonValue::FromText(std::to_string(value.GetInt64()).c_str()));
      case DataType::Real:
        return Number(value.GetFloat());
      case DataType::Vector:
        return Number(value.GetVector());
      case DataType::String:
        return JsonValue::FromText(value.GetString());
      case DataType::Filename:
        return Wrapped("file", JsonValue::FromText(value.GetFilename().GetString()));
      case DataType::Time:
        // Numerator and denominator, so that a third of a second stays exact and does not depend
        // on the frame rate.
        return Wrapped("time", Sequence(value.GetTime().GetNumerator(), value.GetTime().GetDenominator()));
      case DataType::Link:
        return Wrapped("link", Id(value.GetLink(&mDocument)));
      case DataType::Container: {
        BaseContainer const& container = *const_cast<GeData&>(value).FindContainer();
        // As a list and without comparison, which keeps the order and repeated ids of a nested
        // container.
        JsonValue out = Wrapped("container", Entries(container, true, nullptr));
        if (container.GetId() != 0) out.Set("id", Number(Int64(container.GetId())));
        return out;
      }
      default:
        return Custom(value);
    }
  }

  JsonValue Custom(GeData const& value) {
    Int32 const type = value.GetType();
    CustomDataType* custom = value.GetCustomData(type);
    JsonValue out = Wrapped("custom", Number(Int64(type)));
    out.Set("data", CustomContent(type, *custom));
    return out;
  }

  // Known types are written as readable lists, whose positions carry the meaning: new fields
  // belong at the end. Whatever matches none of the casts goes to Stream.
  JsonValue CustomContent(Int32 type, CustomDataType& custom) {
    JsonValue list = List();
    if (auto* gradient = dynamic_cast<Gradient*>(&custom)) {
      for (Int32 i = 0; i < gradient->GetKnotCount(); ++i) {
        GradientKnot const knot = gradient->GetKnot(i);
        list.Append(Sequence(knot.position, knot.colour, knot.brightness, knot.bias, Int64(knot.interpolation)));
      }
      return list;
    }
    if (auto* curve = dynamic_cast<SplineData*>(&custom)) {
      for (Int32 i = 0; i < curve->GetKnotCount(); ++i) {
        SplineKnot const knot = curve->GetKnot(i);
        list.Append(
            Sequence(knot.position.x, knot.position.y, knot.leftTangent, knot.rightTangent, Int64(knot.interpolation)));
      }
      return list;
    }
    if (auto* nodes = dynamic_cast<InExcludeData*>(&custom)) {
      for (Int32 i = 0; i < nodes->GetCount(); ++i) {
        JsonValue entry = List();
        // A node that is not found still leaves an entry with null and its flags, so the number
        // and order of the entries hold.
        entry.Append(Id(nodes->ObjectFromIndex(&mDocument, i)));
        entry.Append(Number(Int64(nodes->FlagsAt(i))));
        list.Append(std::move(entry));
      }
      return list;
    }
    if (auto* scale = dynamic_cast<UnitScaleData*>(&custom)) {
      Float factor = 1;
      DOCUMENT_UNIT unit{};
      scale->GetUnitScale(factor, unit);
      return Sequence(factor, Int64(unit));
    }
    if (auto* priority = dynamic_cast<PriorityData*>(&custom))
      return Sequence(Int64(priority->ValueAt(0).GetInt32()), Int64(priority->ValueAt(1).GetInt32()));
    if (auto* date = dynamic_cast<DateTimeData*>(&custom)) {
      DateTime const d = date->Get();
      return Sequence(Int64(d.year), Int64(d.month), Int64(d.day), Int64(d.hour), Int64(d.minute), Int64(d.second));
    }
    if (auto* layers = dynamic_cast<LayerList*>(&custom)) return Layers(layers->GetFirst());
    return Stream(type, custom);
  }

  // Like nodes, so that their links hold.
  JsonValue Layers(LayerShaderLayer const* first) {
    JsonValue list = List();
    for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext()) {
      LayerShaderLayer const fresh(layer->GetType());
      JsonValue out = Object();
      out.Set("type", Number(Int64(layer->GetType())));
      out.Set("name", JsonValue::FromText(LayerList::GetOwnName(*layer)));
      SetFilled(out, "params", Entries(LayerList::GetParameters(*layer), false, &LayerList::GetParameters(fresh)));
      SetFilled(out, "children", Layers(layer->GetFirstChild()));
      list.Append(std::move(out));
    }
    return list;
  }

  // In readable form when it is just a container: then its links hold, too.
  JsonValue Stream(Int32 type, CustomDataType& custom) {
    Int32 const level = GetCustomDiskLevel(type);
    std::string const bytes = WriteInMemory(
        [&](HyperFile& file) { return file.WriteInt32(level) && FindCustomDataType(type)->WriteData(&custom, &file); });
    // Filled on first use and kept for the second run. The scope below gives this map to the
    // reading, which looks up links by marker.
    if (mNodes.empty())
      NodeCore::Walk(&mDocument, [this](BaseList2D& node) { return mNodes.emplace(node.GetMarker(), &node), true; });
    NodeCore::LinkScope const links(mNodes);
    BaseContainer container;
    Int32 stored = 0;
    // Being readable as a container is not proof enough. Only when writing it again gives the very
    // same bytes is nothing lost. The level must be 0, because the readable form has no place for
    // it.
    Bool const isContainer =
        level == 0 &&
        ReadFromMemory(bytes,
                       [&](HyperFile& file) { return file.ReadInt32(&stored) && file.ReadContainer(&container); }) &&
        bytes == WriteInMemory([&](HyperFile& file) { return file.WriteInt32(0) && file.WriteContainer(container); });
    if (isContainer) return Entries(container, false, nullptr);
    // The text includes the level written in front of the data. The result is a text here and an
    // object above, which tells the two forms apart.
    return JsonValue::FromText(JsonText::ToBase64(bytes.data(), Int64(bytes.size())).c_str());
  }

  BaseDocument& mDocument;
  BaseObject* mProbe;
  Int32 mDepth = 0;  // of nodes inside each other
  // Nodes met by the walk. Only these may receive an id.
  std::unordered_set<BaseList2D const*> mWritten;
  std::vector<BaseList2D const*> mAsked;  // linked to; a node may stand here twice
  // Holds the ids from the file by marker, for KeepId.
  DocumentSource const& mSource;
  // Names from the file and numbered ones together, so that no two nodes share an id.
  std::unordered_set<std::string> mTakenIds;
  // Of nodes that the user named, or something links to: found the first time, written the second.
  std::unordered_map<BaseList2D const*, std::string> mNextIds, mIds;
  NodeCore::MarkerMap mNodes;                          // of the document; empty until somebody asks
  std::unordered_map<Int32, BaseContainer> mNewNodes;  // by type
  std::unordered_map<BaseList2D const*, BaseContainer> mContents;
  ParameterGuide mGuide;
};

}

// Each call has a writer of its own, because its caches and ids are good for a single run.
JsonValue WriteJsonDocument(BaseDocument& document) { return JsonDocumentWriter(document).Write(); }
