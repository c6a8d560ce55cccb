// Pictures of a material in the host's managers: this renderer makes them, in a scene that the host brings.
#include "app/Plugin.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "gui/GlobalPreferences.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/RenderRequests.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "utils/ConditionVariable.h"
#include "utils/DocumentSettings.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

namespace {

// Renders one picture. It works on what it owns: whoever has lost interest leaves it to the thread deleter.
class ThumbnailThread final : public C4DThread {
 public:
  ThumbnailThread(BaseMaterial& material, MatPreviewGenerateImage const& request)
      : mName(("MaterialPreview_" + material.GetName()).ToUtf8()),
        mDocument(request.document->GetClone(COPYFLAGS::Document)),
        mBitmap(makeBitmap(request)),
        mShown(mBitmap ? mBitmap->GetClone() : nullptr) {
    mOptions.SetContainer(RenderRequest::Material, material.GetData());
    mOptions.SetFloat(RenderRequest::Scale, request.scale);
    mOptions.SetBool(RenderRequest::Reduced, request.reduced);
  }
  ~ThumbnailThread() override {
    End(true);
    BaseBitmap::Free(mBitmap);
    BaseBitmap::Free(mShown);
    BaseDocument::Free(mDocument);
  }

  bool isOver(int ms) { return !mOver.wait(ms); }  // waits that long for it
  Int32 getResult() const { return mResult; }      // when it is over
  void copyPicture(BaseBitmap& target) {           // as far as it is rendered
    std::lock_guard const lock(mLock);
    if (!mShown) return;
    Int32 const right = mShown->GetWidth() - 1, bottom = mShown->GetHeight() - 1;
    Int32 const targetRight = target.GetWidth() - 1, targetBottom = target.GetHeight() - 1;
    if (right == targetRight && bottom == targetBottom)
      mShown->CopyTo(&target);
    else
      mShown->ScaleBicubic(&target, 0, 0, right, bottom, 0, 0, targetRight, targetBottom);
  }

 private:
  static BaseBitmap* makeBitmap(MatPreviewGenerateImage const& request) {
    BaseBitmap const& target = *request.bitmap;
    if (!request.reduced) return target.GetClone();
    return target.GetClonePart(0, 0, std::max(1, target.GetWidth() / 2), std::max(1, target.GetHeight() / 2));
  }

  char const* GetThreadName() override { return mName.c_str(); }

  void Main() override {
    mResult = render();
    mOver.set();
  }

  Int32 render() try {
    RenderData* const settings = mDocument ? mDocument->GetActiveRenderData() : nullptr;
    AutoAlloc<BaseVideoPost> renderer(VideoPostType::Renderer);
    if (!settings || !mShown || !renderer || !renderer->GetNodeData()) return RenderResult::Failed;
    renderer->GetNodeData<RenderVP>()->attachRenderingFlags(RenderSessionFlag::Preview, &mOptions);
    settings->InsertVideoPost(renderer.Release());

    BaseContainer parameters = settings->GetData();
    parameters.SetInt32(RenderSettingsParameter::Width, mBitmap->GetWidth());
    parameters.SetInt32(RenderSettingsParameter::Height, mBitmap->GetHeight());
    parameters.SetInt32(RDATA_RENDERENGINE, VideoPostType::Renderer);
    constexpr RENDERFLAGS FLAGS =
        RENDERFLAGS::ExternalRender | RENDERFLAGS::PreviewRender | RENDERFLAGS::NoDocumentClone;
    auto const publish = [](Float, void* self) { static_cast<ThumbnailThread*>(self)->publishPicture(); };
    Int32 const result = RenderDocument(mDocument, parameters, publish, this, mBitmap, FLAGS, this);
    publishPicture();
    return result;
  } catch (std::bad_alloc const&) { return RenderResult::Failed; }

  // The host draws into the bitmap on the thread that reports the progress.
  void publishPicture() {
    std::lock_guard const lock(mLock);
    mBitmap->CopyTo(mShown);
  }

  std::string const mName;
  BaseDocument* mDocument;
  BaseBitmap* mBitmap;
  BaseContainer mOptions;
  Int32 mResult = RenderResult::Failed;
  ConditionVariable mOver;
  Kestal::SimpleLock mLock;  // guards the next
  BaseBitmap* mShown;
};

}

Bool BaseNubrixMaterial::renderPreviewInfo(MatPreviewObjectInfo& info) {
  info = {.handlePreview = true, .needsOwnScene = true};
  return true;
}

// A material that uses others brings copies of all of them, linked to each other only: they are rendered while the user
// edits the document. Otherwise the host dresses its object itself.
Bool BaseNubrixMaterial::preparePreviewDocument(MatPreviewPrepareScene& scene) {
  scene.prepared = false;
  if (!scene.document) return false;
  if (scene.source) {
    BaseContainer const& from = *static_cast<BaseList2D*>(scene.source)->GetDataInstance();
    BaseContainer& to = *scene.document->GetDataInstance();
    to.SetInt32(DocumentSettings::ColourProfile, from.GetInt32(DocumentSettings::ColourProfile));
    to.SetBool(DocumentSettings::LinearWorkflow, from.GetBool(DocumentSettings::LinearWorkflow));
  }
  SubmaterialClosure used(true);
  used.addClosure(getMaterial());
  if (used.links().materials().size() < 2) return true;

  AliasTrans links;
  links.Init(getMaterial()->GetDocument());
  BaseMaterial* shown = nullptr;
  for (SubmaterialList::Entry const& entry : used.links()) {
    BaseMaterial* const copy = entry.material->GetClone(COPYFLAGS::NoPreview, &links);
    if (!copy) continue;
    scene.document->InsertMaterial(copy);
    if (entry.material == getMaterial()) shown = copy;
  }
  links.Translate(false);
  if (!shown) return false;
  if (scene.material) scene.material->SetLink(shown);
  BaseObject* const object = scene.document->FindObject("Object");
  if (auto* const tag = object ? static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag)) : nullptr)
    tag->SetMaterial(shown);
  scene.prepared = true;
  return true;
}

Bool BaseNubrixMaterial::renderPreview(BaseMaterial& material, MatPreviewGenerateImage& request) {
  request.result = request.document ? RenderResult::Failed : RenderResult::UserBreak;
  if (!request.document || !request.bitmap) return true;
  auto thread = Kestal::makeAutoPtr<ThumbnailThread>(material, request);
  if (!thread->Start()) return true;

  constexpr int LONGEST_WAIT_MS = 10;
  bool isOver = false, isBroken = false;
  while (!isOver && !isBroken) {
    isOver = thread->isOver(LONGEST_WAIT_MS);
    isBroken = request.thread && request.thread->TestBreak();
  }
  if (isBroken) thread->End(false);  // first, so that nothing else is kept busy
  thread->copyPicture(*request.bitmap);
  request.result = isBroken ? Int32(RenderResult::UserBreak) : thread->getResult();
  if (!isOver) getNubrixPlugin()->getThreadDeleter()->registerThread(std::move(thread));
  return true;
}

// By this count the host sees that a picture is outdated: also when a material has changed that this one uses, or the
// preferences, which choose the scene for materials without settings of their own.
Int32 BaseNubrixMaterial::getShownChanges() {
  SubmaterialClosure used(true);
  used.addClosure(getMaterial());
  UInt32 changes = UInt32(mUpdateCounter);
  for (SubmaterialList::Entry const& entry : used.links())
    if (entry.material != getMaterial()) changes = changes * 31 + entry.material->GetDirty(Dirty::Data);
  using enum GlobalPreferences::Id;
  for (int const id : {PreviewFullScene, PreviewPasses})
    changes = changes * 31 + UInt32(GlobalPreferences::getValue(id).GetFloat() * 100);
  return Int32(changes);
}
