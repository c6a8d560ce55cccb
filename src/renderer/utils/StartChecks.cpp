#include "renderer/utils/StartChecks.h"

#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "dialogs/Questions.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

bool StartChecks::ensureRenderer(BaseDocument& document) {
  if (RenderVP::find(&document)) return true;
  BaseVideoPost* const renderer = BaseVideoPost::Alloc(VideoPostType::Renderer);
  if (!renderer) return false;
  document.GetActiveRenderData()->InsertVideoPost(renderer);
  EventAdd();
  return true;
}

bool StartChecks::disableExternalReferences(BaseDocument& document) {
  constexpr Int32 GENERATES = 1015;
  Stack<BaseObject*> references;
  for (Detail::C4DNodeIterator<BaseObject> object(document.GetFirstObject()); object; ++object)
    if ((*object)->GetType() == NodeType::ExternalReference && (*object)->GetDataInstance()->GetInt32(GENERATES))
      references.push_back(*object);
  if (references.empty()) return true;
  if (!Questions::disableExternalReferences()) return false;
  for (BaseObject* const reference : references)
    reference->SetParameter(DescID(GENERATES), GeData(0), DESCFLAGS_SET::UserInteraction);
  return true;
}

void StartChecks::narrowPixelFilter(BaseDocument& document, bool asks) {
  constexpr Int32 WIDE = 7, NARROW = 2, FIRST_DENOISER = 4, LAST_DENOISER = 5;
  BaseVideoPost* const renderer = RenderVP::find(&document);
  if (!renderer) return;
  BaseContainer& settings = *renderer->GetDataInstance();
  Int32 const denoiser = settings.GetInt32(RenderParameters::DenoiseMode);
  if (settings.GetInt32(RenderParameters::PixelFilter) != WIDE || denoiser < FIRST_DENOISER || denoiser > LAST_DENOISER)
    return;
  if (!asks || Questions::changePixelFilter())
    renderer->SetParameter(DescID(RenderParameters::PixelFilter), GeData(NARROW));
}

}
