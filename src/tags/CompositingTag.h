#pragma once

#include "cinema/BaseTag.h"
#include "cinema/RayTypes.h"
#include "cinema/TagData.h"
#include "foundation/FlatSet.h"
#include "foundation/Optional.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {
struct InstanceChain;
}

// The tag that says which rays see an object, and gives it the buffer ids that masks ask for. The host's own tag, type
// 5637, does the same where there is none of the renderer's.
class CompositingTag : public NubrixNodePlugin<CompositingTag, TagData, Kestal::Nubrix::TagType::Compositing> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  Bool AddToExecution(BaseTag*, PriorityList*) override { return true; }  // it has nothing to do

  // The tag of either kind on the object or the nearest one above it, out of caches too; or null. A path: as instances
  // show it.
  static BaseTag* GetCompositing(BaseObject*, Kestal::Nubrix::InstanceChain const* = nullptr);
  // Null: a tag of the host, or one of the renderer's that no plug-in knows.
  static CompositingTag const* compositingTagCast(BaseTag const* tag) {
    return tag && tag->IsInstanceOf(PLUGIN_ID) ? tag->GetNodeData<CompositingTag>() : nullptr;
  }
  static Kestal::Nubrix::MaterialRayVisibility getVisibility(BaseTag const*, Kestal::Nubrix::CastShadowsHandling);
  struct BufferIds {
    Kestal::FlatSet<uint32_t> ids;
    Kestal::Optional<bool> flag;  // whether render elements show what is behind the object; none: as its material says
  };
  static BufferIds GetObjectBufferIDs(BaseTag const*);  // with those that the tag takes over from above its object
  void OverrideVisibility(RayObject&) const;            // of this tag over the host's switches
};
