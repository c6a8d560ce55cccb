// What scripts ask of the nodes of documents: each question is answered on the main thread, to which they belong.
#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <stdexcept>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/GeResource.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/python/HostFunctions.h"

namespace {

// --- nodes in Python ---

constexpr char NodeCapsule[] = "c4d.Node";

// A node of a script's own, until it stands in a document, goes with the last mention of it.
struct HeldNode {
  // Scripts can keep a capsule longer than the node exists; NodeOf reports that when the link no
  // longer leads anywhere.
  BaseLink link;
  // Set by MakeNewNode on one capsule alone. Further capsules for the same node keep false, so no
  // two of them try to free it.
  Bool isNew = false;
};

void Drop(PyObject* capsule) {
  // Python may run this destructor on whichever thread drops the last reference, so the node
  // itself is left to the main thread. The closure takes a copy of the link because held is gone
  // before it runs.
  auto* const held = static_cast<HeldNode*>(PyCapsule_GetPointer(capsule, NodeCapsule));
  if (held->isNew)
    PostToMainThread([link = held->link] {
      BaseList2D* node = link.ForceGetLink();
      // By now the node may have been deleted or inserted. One that stands in a list or under a
      // parent belongs there and is kept.
      if (node && !node->GetListHead() && !node->GetUp()) BaseList2D::Free(node);
    });
  delete held;
}

// --- questions ---

template<class T> T& As(BaseList2D& node, Int32 type, char const* what) {
  // The cast below is valid only after this test. The exception travels through DoOnMainThread and
  // reaches the script as a ValueError.
  if (!node.IsInstanceOf(type)) throw std::invalid_argument(node.GetLabel().ToUtf8() + " is not " + what);
  return static_cast<T&>(node);
}
BaseDocument& AsDocument(BaseList2D& node) { return As<BaseDocument>(node, NodeType::Document, "a document"); }
RenderData& AsRenderData(BaseList2D& node) { return As<RenderData>(node, NodeType::RenderData, "render data"); }

BaseList2D& NodeOf(GeData const& value) {
  // To be called within the work on the main thread: a node looked up earlier could be deleted
  // before its turn comes.
  BaseList2D* const node = value.GetLink(nullptr);
  if (!node) throw std::invalid_argument("a node is missing or deleted");
  return *node;
}

// Lists go as containers of links.
GeData ToList(GeListNode* first) {
  BaseContainer nodes;
  Int32 place = 0;
  // The ids are the places 0, 1, 2 and so on along the siblings. With no first node the container
  // stays empty.
  for (GeListNode* node = first; node; node = node->GetNext()) nodes.Append(place++, GeData(node));
  return nodes;
}

GeData GetNodesOfList(BaseList2D& node, String const& name) {
  constexpr Int32 Most = 32;
  BranchEntry branches[Most];
  // Looks at no more than 32 branches and takes the first with the wanted name; those without a
  // head or a name are passed over.
  Int32 const count = node.GetBranchInfo(branches, Most, 0);
  for (Int32 i = 0; i < count; ++i)
    if (branches[i].head && branches[i].name && *branches[i].name == name) return ToList(branches[i].head->GetFirst());
  throw std::invalid_argument(node.GetLabel().ToUtf8() + " has no list \"" + name.ToUtf8() + "\"");
}

GeData Insert(BaseList2D& owner, BaseList2D& node) {
  // A node that already has a place is refused before anything changes, as it cannot be linked
  // into two lists.
  if (node.GetListHead() || node.GetUp()) throw std::invalid_argument(node.GetLabel().ToUtf8() + " stands somewhere");
  if (owner.IsInstanceOf(NodeType::RenderData)) {
    // The type is checked before the insertion, so a wrong node leaves the owner untouched. Once
    // inserted, the node has a list head, and Drop no longer frees it.
    AsRenderData(owner).InsertVideoPost(&As<BaseVideoPost>(node, NodeType::VideoPost, "a video post"));
    return {};
  }
  BaseDocument& document = AsDocument(owner);
  if (node.IsInstanceOf(NodeType::Material))
    document.InsertMaterial(static_cast<BaseMaterial*>(&node));
  else
    document.InsertObject(&As<BaseObject>(node, NodeType::Object, "an object or material"), nullptr, nullptr);
  return {};
}

// What remains is as a new document has it.
GeData Clear(BaseDocument& document) {
  // Emptied first, because the next two calls add only what is missing then.
  document.Clear();
  document.AddMissingHooks();
  document.AddMissingView();
  if (RenderData* const settings = RenderData::Alloc()) {
    // The settings join the document before they become the active ones. If none can be allocated,
    // the document stays without new ones.
    document.InsertRenderData(settings);
    document.SetActiveRenderData(settings);
  }
  return {};
}

// Scripts write 1 for 1.0, too.
GeData Fit(GeData const& value, GeData const& former) {
  // With a former value of 2.5, an integer 1 is stored as 1.0. With a former text or no former
  // value, it stays an integer.
  return value.GetType() == DataType::Integer && former.GetType() == DataType::Real ? GeData(value.GetFloat()) : value;
}

GeData SetParameter(BaseList2D& node, Int32 id, GeData const& value) {
  GeData former;
  // Read only for its type, which tells Fit whether a real number is expected.
  node.GetParameter(DescID(id), former);
  node.SetParameter(DescID(id), Fit(value, former));
  return {};
}

GeData SetEntry(BaseList2D& node, Int32 id, GeData const& value) {
  BaseContainer& container = *node.GetDataInstance();
  // This writes straight into the node's container and not through SetParameter, so the change has
  // to be marked by hand on the next line.
  container.SetData(id, Fit(value, container.GetData(id)));
  node.SetDirty(Dirty::Data);
  return {};
}

GeData FindMaterial(BaseDocument const& document, String const& name) {
  // The first of several materials with the same name wins; the pointer is null at the end if none
  // has it.
  BaseMaterial* material = document.GetFirstMaterial();
  while (material && !(material->GetName() == name)) material = material->GetNext();
  return GeData(material);
}

GeData GetFrame(BaseList2D& node) {
  Int32 sides[4];
  As<BaseDraw>(node, NodeType::View, "a view").GetFrameScreen(&sides[0], &sides[1], &sides[2], &sides[3]);
  BaseContainer frame;
  for (Int32 i = 0; i < 4; ++i) frame.Append(i, GeData(sides[i]));
  return frame;
}

struct Question {
  // The name that a script asks by; AskNode compares it with each entry in turn.
  char const* name;
  // A plain function pointer, which lambdas without captures convert to, so the whole table can be
  // constant. Arguments that the script left out arrive as empty values.
  GeData (*answer)(BaseList2D& node, GeData const& first, GeData const& second);
};
using N = BaseList2D;
using D = GeData const;
constexpr Question Questions[] = {
    {"name", [](N& node, D&, D&) { return GeData(node.GetName()); }},
    {"set_name", [](N& node, D& name, D&) { return node.SetName(name.GetString()), GeData(); }},
    {"type", [](N& node, D&, D&) { return GeData(node.GetType()); }},
    {"next", [](N& node, D&, D&) { return GeData(node.GetNext()); }},
    {"down", [](N& node, D&, D&) { return GeData(node.GetDown()); }},
    {"up", [](N& node, D&, D&) { return GeData(node.GetUp()); }},
    {"get",
     [](N& node, D& id, D&) {
       // Stays empty if GetParameter writes nothing, and the script then gets None.
       GeData value;
       node.GetParameter(DescID(id.GetInt32()), value);
       return value;
     }},
    {"set", [](N& node, D& id, D& value) { return SetParameter(node, id.GetInt32(), value); }},
    {"params", [](N& node, D&, D&) { return GeData(node.GetData()); }},
    {"set_entry", [](N& node, D& id, D& value) { return SetEntry(node, id.GetInt32(), value); }},
    {"list", [](N& node, D& name, D&) { return GetNodesOfList(node, name.GetString()); }},
    {"insert", [](N& node, D& other, D&) { return Insert(node, NodeOf(other)); }},
    {"objects", [](N& node, D&, D&) { return ToList(AsDocument(node).GetFirstObject()); }},
    {"materials", [](N& node, D&, D&) { return ToList(AsDocument(node).GetFirstMaterial()); }},
    {"find_object", [](N& node, D& name, D&) { return GeData(AsDocument(node).FindObject(name.GetString())); }},
    {"find_material", [](N& node, D& name, D&) { return FindMaterial(AsDocument(node), name.GetString()); }},
    {"clear", [](N& node, D&, D&) { return Clear(AsDocument(node)); }},
    {"render_data", [](N& node, D&, D&) { return GeData(AsDocument(node).GetActiveRenderData()); }},
    {"active_view", [](N& node, D&, D&) { return GeData(AsDocument(node).GetActiveView()); }},
    {"hook", [](N& node, D& type, D&) { return GeData(AsDocument(node).FindSceneHook(type.GetInt32())); }},
    {"video_posts", [](N& node, D&, D&) { return ToList(AsRenderData(node).GetFirstVideoPost()); }},
    {"frame", [](N& node, D&, D&) { return GetFrame(node); }}};

// --- functions ---

PyObject* Answer(std::function<GeData()> question) {
  // Shared with the work, which may still write to it after this function has given up waiting.
  auto const answer = std::make_shared<GeData>();
  if (!DoOnMainThread([=] { *answer = question(); })) return nullptr;
  // Converted only here, on the calling thread with the lock held again, since building Python
  // objects needs it.
  return GetCinemaPython()->ToPython(*answer);
}

PyObject* AskNode(PyObject*, PyObject* arguments) {
  PyObject *capsule = nullptr, *values[2] = {Py_None, Py_None};
  char const* name = nullptr;
  if (!PyArg_ParseTuple(arguments, "Os|OO", &capsule, &name, &values[0], &values[1])) return nullptr;
  GeData node, first, second;
  Interpreter* const python = GetCinemaPython();
  // Arguments become host values before the work is handed over, because the work runs without the
  // interpreter lock and must not touch Python objects.
  if (!python->FromPython(capsule, node) || !python->FromPython(values[0], first) ||
      !python->FromPython(values[1], second))
    return nullptr;
  for (Question const& question : Questions)
    if (std::string_view(question.name) == name)
      return Answer([=, &question] { return question.answer(NodeOf(node), first, second); });
  // PyErr_Format returns null itself, so the exception and the failed result come from one call.
  return PyErr_Format(PyExc_AttributeError, "nodes know no \"%s\"", name);
}

PyObject* MakeNewNode(PyObject*, PyObject* arguments) {
  int type = 0, family = 0;
  if (!PyArg_ParseTuple(arguments, "ii", &type, &family)) return nullptr;
  PyObject* const node = Answer([=] {
    BaseList2D* made = BaseList2D::Alloc(type);
    // A node of the wrong family is freed again. The next test relies on Free setting the pointer
    // to null, so both failures end in the same exception.
    if (made && !made->IsInstanceOf(family)) BaseList2D::Free(made);
    if (!made) throw std::invalid_argument("there is no such type: " + std::to_string(type));
    made->SetName(made->GetTypeName());
    return GeData(made);
  });
  // The mark goes on the capsule inside the finished Python object, since ToPython made it like
  // one for a node that was there before. The object keeps the capsule alive after this extra
  // reference is released.
  PyObject* const capsule = node ? PyObject_GetAttrString(node, "_node") : nullptr;
  if (capsule) static_cast<HeldNode*>(PyCapsule_GetPointer(capsule, NodeCapsule))->isNew = true;
  Py_XDECREF(capsule);
  return node;
}

PyObject* GetDocumentFromPython(PyObject*, PyObject*) {
  return Answer([] { return GeData(GetActiveDocument()); });
}

PyObject* StartRenderFromPython(PyObject*, PyObject* arguments) {
  // With these defaults x2 lies below x1, so isPart is false below and no part is passed on.
  // Corners 0, 0, 99, 49 do make a part.
  int activeOnly = 0, x1 = 0, y1 = 0, x2 = -1, y2 = -1;  // all of it
  PyObject* object = Py_None;
  if (!PyArg_ParseTuple(arguments, "|piiiiO", &activeOnly, &x1, &y1, &x2, &y2, &object)) return nullptr;
  GeData view;
  if (!GetCinemaPython()->FromPython(object, view)) return nullptr;
  return Answer([=] {
    BaseDocument* const document = GetActiveDocument();
    // Without a view the value is empty and the active view stays. A given one must become active
    // before the render starts.
    if (view.GetType() == DataType::Link) As<BaseDraw>(NodeOf(view), NodeType::View, "a view").Activate();
    ViewPart const part{x1, y1, x2, y2};
    Bool const isPart = x1 >= 0 && y1 >= 0 && x2 >= x1 && y2 >= y1;
    return GeData(Int32(document && StartEditorRender(document, isPart ? &part : nullptr)));
  });
}

PyObject* FindSymbolFromPython(PyObject*, PyObject* arguments) {
  char const* name = nullptr;
  if (!PyArg_ParseTuple(arguments, "s", &name)) return nullptr;
  // The text is copied into the closure, as name points into a Python object that the work may
  // outlive.
  return Answer([symbol = String(name)] {
    Int32 id = 0;
    // An unknown symbol gives None, so scripts can tell it from a symbol whose id is 0.
    return FindSymbol(symbol, id) ? GeData(id) : GeData();
  });
}

}  // namespace

// The capsule owns the HeldNode, which starts with isNew false, and Drop deletes it.
PyObject* MakeNodeCapsule(BaseLink const& link) { return PyCapsule_New(new HeldNode{link}, NodeCapsule, Drop); }
BaseLink const* FindNodeLink(PyObject* capsule) {
  // Null comes without an exception, so that FromPython can go on to try other types.
  if (!PyCapsule_IsValid(capsule, NodeCapsule)) return nullptr;
  // The pointer leads into the capsule and is good only while that lives; callers copy the link if
  // they need it longer.
  return &static_cast<HeldNode*>(PyCapsule_GetPointer(capsule, NodeCapsule))->link;
}

void AddNodeFunctions(std::vector<Interpreter::Method>& functions) {
  auto const add = [&](char const* name, char const* doc, PyCFunction function, Int32 flags) {
    // CreateModule casts the pointer back to a PyCFunction, and the flags tell Python how to call
    // it, so they have to match the function's parameters.
    functions.push_back({name, doc, reinterpret_cast<void*>(function), flags});
  };
  add("_ask", "", AskNode, METH_VARARGS);
  add("_new", "", MakeNewNode, METH_VARARGS);
  add("_symbol", "", FindSymbolFromPython, METH_VARARGS);
  add("_document", "", GetDocumentFromPython, METH_NOARGS);
  add("StartEditorRender", "Renders into a view: (active_only, x1, y1, x2, y2, view)", StartRenderFromPython,
      METH_VARARGS);
}
