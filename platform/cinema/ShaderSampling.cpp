/*
 * Brings colours into the colour space of a scene and gathers the document settings that shaders
 * need before rendering. The document version of ToSceneColour fills an InitRenderStruct to read
 * profile and workflow, then leaves the choice to the version above it.
 */
#include "cinema/ShaderSampling.h"

#include <algorithm>
#include <type_traits>

#include "cinema/BaseContainer.h"
#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/HostInfo.h"
#include "cinema/VolumeData.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/render/SceneColour.h"

static_assert(std::is_trivially_copyable_v<ChannelData>);

// Profile 0 is converted in any case, profile 2 only with linear workflow off, and profile 1 not
// at all. So profile 2 with linear workflow on returns the colour unchanged.
Vector ToSceneColour(Vector const& colour, Int32 colourProfile, Bool linearWorkflow) {
  const Bool stored = colourProfile == 0 || (colourProfile == 2 && !linearWorkflow);
  return stored ? TransformColor(colour, SrgbToLinear) : colour;
}

Vector ToSceneColour(BaseDocument const* document, Vector const& colour) {
  const InitRenderStruct scene(const_cast<BaseDocument*>(document));
  return ToSceneColour(colour, scene.colourProfile, scene.linearWorkflow);
}

InitRenderStruct::InitRenderStruct() : vd(nullptr), thread(nullptr) { Init(nullptr); }
InitRenderStruct::InitRenderStruct(BaseDocument* document) : vd(nullptr), thread(nullptr) { Init(document); }

// Leaves `vd` and `thread` alone, so calling it again for another document keeps them; the
// constructors set them to null.
void InitRenderStruct::Init(BaseDocument* source) {
  document = source;
  documentPath = source ? source->GetDocumentPath() : Filename();
  fps = source ? source->GetFps() : 30;
  time = source ? source->GetTime() : BaseTime();
  BaseContainer const* settings = source ? source->GetSettingsInstance(2) : nullptr;
  colourProfile = settings ? settings->GetInt32(2101) : 2;
  // A document that lacks this setting counts as linear.
  linearWorkflow = settings ? settings->GetBool(2102, true) : true;
}

Int32 InitRenderStruct::GetThreadCount(VolumeData const* vd) {
  if (vd) return vd->GetThreadCount();
  BaseContainer const* all = WorldPreferences();
  BaseContainer const* preferences = all ? all->FindContainer(465001630) : nullptr;
  // The user's number applies only while its switch is on. Switched on with 6 it gives 6; switched
  // off, or with 0, the processor count is used, and at least 1.
  const Int32 own = preferences && preferences->GetBool(1000) ? preferences->GetInt32(1001) : 0;
  return own > 0 ? own : std::max(1, GetCpuCount());
}
