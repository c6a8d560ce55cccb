/*
 * Readies a document for a render: adds the renderer if it is missing, stops external references
 * from generating, and narrows a pixel filter that does not go with denoising. The first two
 * answer false if that failed or the user declined.
 */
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
  // The render data own the node from here on, so it is not freed.
  document.GetActiveRenderData()->InsertVideoPost(renderer);
  EventAdd();
  return true;
}

bool StartChecks::disableExternalReferences(BaseDocument& document) {
  constexpr Int32 GENERATES = 1015;
  // Collected first, so that the user is asked once for all of them and nothing changes before
  // they agree.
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

static constexpr Int32 WIDE_FILTER = 7, NARROW_FILTER = 2;

// Both conditions have to hold: filter 7 with denoise mode 5 is too wide, with mode 3 it is not.
static bool isFilterTooWide(BaseContainer const& settings) {
  constexpr Int32 FIRST_DENOISER = 4, LAST_DENOISER = 5;
  Int32 const denoiser = settings.GetInt32(RenderParameters::DenoiseMode);
  return settings.GetInt32(RenderParameters::PixelFilter) == WIDE_FILTER && denoiser >= FIRST_DENOISER &&
         denoiser <= LAST_DENOISER;
}

void StartChecks::narrowPixelFilter(BaseDocument& document, bool asks) {
  BaseVideoPost* const renderer = RenderVP::find(&document);
  // The question comes last, so nobody is asked about a filter that fits.
  if (renderer && isFilterTooWide(*renderer->GetDataInstance()) && (!asks || Questions::changePixelFilter()))
    renderer->SetParameter(DescID(RenderParameters::PixelFilter), GeData(NARROW_FILTER));
}

void StartChecks::narrowPixelFilter(BaseContainer& settings) {
  if (isFilterTooWide(settings)) settings.SetInt32(RenderParameters::PixelFilter, NARROW_FILTER);
}

}
