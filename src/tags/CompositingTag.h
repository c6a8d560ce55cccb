#pragma once

#include "cinema/BaseTag.h"
#include "cinema/RayTypes.h"
#include "cinema/TagData.h"
#include "foundation/FlatSet.h"
#include "foundation/Optional.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"

// The tag that says which rays see an object. The renderer's own tag is not built yet: the host's governs.
class CompositingTag : public NubrixNodePlugin<CompositingTag, TagData, Kestal::Nubrix::TagType::Compositing> {
 public:
  static BaseTag* GetCompositing(BaseObject*);  // on the object or a cache parent; or null
  // Null: a tag of the host, or one of the renderer's that no plug-in knows.
  static CompositingTag const* compositingTagCast(BaseTag const* tag) {
    return tag && tag->IsInstanceOf(PLUGIN_ID) ? tag->GetNodeData<CompositingTag>() : nullptr;
  }
  static Kestal::Nubrix::MaterialRayVisibility getVisibility(BaseTag const*, Kestal::Nubrix::CastShadowsHandling);
  struct BufferIds {
    Kestal::FlatSet<uint32_t> ids;
    Kestal::Optional<bool> flag;
  };
  static BufferIds GetObjectBufferIDs(BaseTag const*);
  void OverrideVisibility(RayObject&) const {}  // of this tag over the host's switches
};
