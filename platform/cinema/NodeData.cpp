// What the node data classes do when a plug-in leaves an operation out.
#include "cinema/NodeData.h"

#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "cinema/MaterialData.h"
#include "cinema/NodeMessages.h"
#include "cinema/ObjectData.h"
#include "cinema/SceneHookData.h"
#include "cinema/SceneSaverData.h"
#include "cinema/ShaderData.h"
#include "cinema/TagData.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/NodeCore.h"

// Succeeds with nothing done, so a class without a set-up step can leave it out and still get its
// node.
Bool NodeData::Init(GeListNode*) { return true; }
void NodeData::Free(GeListNode*) {}
// Read and Write agree with each other as neither touches the file. A class that stores bytes of
// its own has to override both, so that one consumes exactly what the other wrote.
Bool NodeData::Read(GeListNode*, HyperFile*, Int32) { return true; }
Bool NodeData::Write(GeListNode*, HyperFile*) { return true; }
// Members that a derived class adds do not reach the copy through this default. A class with such
// state has to override it, or the copy keeps the values its own Init gave it.
Bool NodeData::CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) { return true; }
Bool NodeData::Message(GeListNode*, Int32, void*) { return true; }
void NodeData::GetBubbleHelp(GeListNode*, String&) {}
BaseDocument* NodeData::GetDocument(GeListNode* node) { return NodeCore::DocumentByPosition(node); }
Int32 NodeData::GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) {
  return NodeCore::HostBranches(node, info, max, flags);
}
Bool NodeData::IsInstanceOf(GeListNode const*, Int32) { return false; }
// The flags carry the state in and out. An override that has loaded a description itself sets
// Loaded and may still call this, which then leaves that description alone.
Bool NodeData::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (Has(flags, DESCFLAGS_DESC::Loaded)) return true;
  // The pointer tests come first because the type is read from the node. On failure the flag stays
  // unset, so the caller does not take the description for loaded.
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  flags |= DESCFLAGS_DESC::Loaded;
  return true;
}
// The true result does not mean that a value was supplied, since data and flags come back as they
// went in.
Bool NodeData::GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) { return true; }
Bool NodeData::SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) { return true; }
Bool NodeData::GetDEnabling(GeListNode*, DescID const&, GeData const&, DESCFLAGS_ENABLE, BaseContainer const*) {
  return true;
}
// Neither realId nor target is written, so a caller must not read them after false.
Bool NodeData::TranslateDescID(GeListNode*, DescID const&, DescID&, C4DAtom*&) { return false; }
Bool NodeData::IsDocumentRelated(GeListNode const*) { return true; }

// Meant to be called from a Message override with whatever message came in; false means that
// nothing was moved. If a filter replaces a bitmap shader in a channel, the bitmap becomes the
// filter's child and the filter's parameter links to it.
Bool HandleInitialChannel(GeListNode* node, Int32 parameterId, Int32 messageId, void* data) {
  // The message id is tested first because it alone tells which record data points to; the cast
  // below holds for this one message only.
  if (messageId != NodeMessage::InitialChannel || !node || !data) return false;
  BaseShader* former = static_cast<InitialChannelData*>(data)->former;
  // With no former shader there is nothing to take over, and a node cannot become its own child.
  if (!former || former == node) return false;
  // A shader that already holds the new node cannot go below it.
  for (GeListNode* up = node; up; up = up->GetUp())
    if (up == former) return false;

  // The cast is unchecked, so callers have to pass a node that really is a BaseList2D.
  auto* receiver = static_cast<BaseList2D*>(node);
  // The shader leaves its old list before it enters the new one, since a node has one place in the
  // tree at a time.
  former->Remove();
  receiver->InsertShader(former);
  // Insertion gives the shader its place below the node, while the link tells which parameter uses
  // it. Both are needed.
  receiver->GetDataInstance()->SetLink(parameterId, former);
  return true;
}

// Objects; their handles: src/views/Handles.cpp
void ObjectData::GetDimension(BaseObject* object, Vector* centre, Vector* radius) {
  // Read only when GetCacheBounds has filled them. Without an object or cached bounds the caller
  // gets default vectors instead of leftovers.
  Vector low, high;
  Bool const found = object && object->GetCacheBounds(low, high);
  // Either pointer may be null if the caller wants just the other value. Bounds from (-100, 0,
  // -50) to (100, 200, 50) give the centre (0, 100, 0).
  if (centre) *centre = found ? (low + high) * 0.5 : Vector();
  // Half the extent along each axis, not the distance to a corner: the same bounds give (100, 100,
  // 50).
  if (radius) *radius = found ? (high - low) * 0.5 : Vector();
}
Int32 ObjectData::DrawShadow(BaseObject*, BaseDraw*, BaseDrawHelp*) { return 0; }
Bool ObjectData::AddToExecution(BaseObject*, PriorityList*) { return false; }
EXECUTIONRESULT ObjectData::Execute(BaseObject*, BaseDocument*, BaseThread*, Int32, EXECUTIONFLAGS) {
  return EXECUTIONRESULT::Ok;
}
// The matrix stays as the caller passed it, so it holds an axis only after true.
Bool ObjectData::GetModelingAxis(BaseObject*, Matrix&) { return false; }
BaseObject* ObjectData::GetVirtualObjects(BaseObject*, HierarchyHelp*) { return nullptr; }
Bool ObjectData::ModifyObject(BaseObject*, BaseObject*, BaseDocument*, BaseThread*) { return false; }
void ObjectData::CheckDirty(BaseObject*, BaseDocument*) {}
SplineObject* ObjectData::GetContour(BaseObject*, BaseDocument*) { return nullptr; }
void ObjectData::ModifyParticles(BaseObject*) {}
// With a count of zero there is no index to ask for, which is why the two methods below can be
// empty. A class that reports handles overrides all three.
Int32 ObjectData::GetHandleCount(BaseObject*) { return 0; }
void ObjectData::GetHandle(BaseObject*, Int32, HandleInfo&) {}
void ObjectData::SetHandle(BaseObject*, Int32, Vector const&, HandleInfo const&) {}

// Tags
EXECUTIONRESULT TagData::Execute(BaseTag*, BaseDocument*, BaseObject*, BaseThread*, Int32, EXECUTIONFLAGS) {
  return EXECUTIONRESULT::Ok;
}
Bool TagData::AddToExecution(BaseTag*, PriorityList*) { return false; }

// Materials
Int32 MaterialData::Draw(BaseMaterial*, BaseDraw*, BaseDrawHelp*) { return 0; }
Int32 MaterialData::GetRenderInfo(BaseMaterial*) { return 0; }
// InitRender acquires nothing, so FreeRender has nothing to release. An override that allocates in
// one has to release in the other.
Int32 MaterialData::InitRender(BaseMaterial*, InitRenderStruct const&) { return 0; }
void MaterialData::FreeRender(BaseMaterial*) {}
void MaterialData::InitCalculation(BaseMaterial*, VolumeData*) {}
void MaterialData::Displace(BaseMaterial*, VolumeData*) {}
void MaterialData::ChangeNormal(BaseMaterial*, VolumeData*) {}
// The volume data passes through unchanged, as in the other shading steps here, so a material
// overrides just the steps it takes part in.
void MaterialData::CalcSurface(BaseMaterial*, VolumeData*) {}
void MaterialData::CalcTransparency(BaseMaterial*, VolumeData*) {}
void MaterialData::CalcAlpha(BaseMaterial*, VolumeData*) {}
void MaterialData::CalcVolumetric(BaseMaterial*, VolumeData*) {}
Bool MaterialData::InitGLImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, Int32, Bool) { return false; }
Int32 MaterialData::GlMessage(BaseMaterial*, Int32, void*) { return 0; }
Bool MaterialData::HasEditorTransparency(BaseMaterial*) { return false; }

// Shaders
Int32 ShaderData::Draw(BaseShader*, BaseDraw*, BaseDrawHelp*) { return 0; }
Int32 ShaderData::InitRender(BaseShader*, InitRenderStruct const&) { return 0; }
void ShaderData::FreeRender(BaseShader*) {}
// A default vector, which reads as black where the result is used as a colour.
Vector ShaderData::Output(BaseShader*, ChannelData*) { return {}; }
Int32 ShaderData::GetRenderInfo(BaseShader*) { return 0; }
BaseShader* ShaderData::GetSubsurfaceShader(BaseShader*) { return nullptr; }
Int32 ShaderData::GlMessageDummy(BaseShader*, Int32, void*) { return 0; }
Bool ShaderData::InitGLImage(BaseShader*, BaseDocument*, BaseThread*, BaseBitmap*) { return false; }
void ShaderData::DestroyGLImage(BaseShader*) {}
void ShaderData::InvalidateGLImage(BaseShader*) {}
// The two size pointers are not written, so the caller has to test the result before reading them.
Bool ShaderData::GetGLImageSize(BaseShader*, BaseDocument*, Int32, Bool, Int32*, Int32*) { return false; }

// Video posts
void VideoPostData::AllocateBuffers(BaseVideoPost*, Render*, BaseDocument*) {}
Int32 VideoPostData::GetRenderInfo(BaseVideoPost*) { return 0; }
Int32 VideoPostData::Execute(BaseVideoPost*, VideoPostStruct*) { return 0; }
// Accepts whatever id is asked about; an override has to return false for the ones it does not
// support.
Bool VideoPostData::RenderEngineCheck(BaseVideoPost*, Int32) { return true; }
Bool VideoPostData::NetFrameInit(BaseVideoPost*, BaseDocument*, RenderJob*, Int32, NetRenderData*, BaseBitmap*,
                                 BaseThread*, Int32&) {
  return true;
}
void VideoPostData::NetFrameFree(BaseVideoPost*) {}
Bool VideoPostData::NetFrameMessage(BaseVideoPost*, C4DUuid const&, NetRenderBuffer const&, NetRenderBuffer*) {
  return false;
}
Bool VideoPostData::NetCreateBuffer(BaseVideoPost*) { return true; }

// Scene hooks
Bool SceneHookData::InitSceneHook(BaseList2D*, BaseDocument*, BaseThread*) { return true; }
void SceneHookData::FreeSceneHook(BaseList2D*, BaseDocument*) {}
EXECUTIONRESULT SceneHookData::Execute(BaseList2D*, BaseDocument*, BaseThread*, Int32, EXECUTIONFLAGS) {
  return EXECUTIONRESULT::Ok;
}
Bool SceneHookData::AddToExecution(BaseList2D*, PriorityList*) { return false; }
// False leaves the event unclaimed, here and in KeyboardInput, so a hook that ignores input does
// not swallow it.
Bool SceneHookData::MouseInput(BaseList2D*, BaseDocument*, BaseDraw*, HostWindow*, BaseContainer const&) {
  return false;
}
Bool SceneHookData::KeyboardInput(BaseList2D*, BaseDocument*, BaseDraw*, HostWindow*, BaseContainer const&) {
  return false;
}
Bool SceneHookData::GetCursorInfo(BaseList2D*, BaseDocument*, BaseDraw*, Float, Float, BaseContainer&) { return false; }
Bool SceneHookData::Draw(BaseList2D*, BaseDocument*, BaseDraw*, BaseDrawHelp*, BaseThread*, Int32) { return true; }
Bool SceneHookData::DisplayControl(BaseList2D*, BaseDocument*, BaseObject*, BaseDraw*) { return true; }
// Sets nothing up, so FreeDisplayControl has nothing to undo; overrides of the two belong
// together.
Bool SceneHookData::InitDisplayControl(BaseList2D*, BaseDocument*, BaseDraw*) { return true; }
void SceneHookData::FreeDisplayControl() {}

// Scene savers and loaders
FILEERROR SceneSaverData::Save(BaseList2D*, Filename const&, BaseDocument*, SCENEFILTER) { return FILEERROR::Invalid; }
// An error rather than success, so a loader without an override cannot pass an untouched document
// off as a loaded one.
FILEERROR SceneLoaderData::Load(BaseList2D*, Filename const&, BaseDocument*, SCENEFILTER) { return FILEERROR::Invalid; }

// Messages
void AssetData::Add(Filename const& name, GeListNode* owner, Int32 parameterId, Bool netOnly, Int32 subId,
                    String const& channel, String const& assetId) {
  // The values stand in the order of AssetEntry's fields and must follow it if that changes.
  // Duplicates are kept: one file used by two owners gives two entries.
  entries.push_back({name, owner, parameterId, netOnly, subId, channel, assetId});
}
