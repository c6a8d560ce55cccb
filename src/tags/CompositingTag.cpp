/*
 * Answers, for an object, which rays see it and which buffer ids it carries, from the renderer's
 * own tag or the host's. GetCompositing finds the tag that holds for an object; getVisibility and
 * GetObjectBufferIDs then read its container and choose the parameter set by the type of the tag.
 * Collecting buffer ids may lead back to GetCompositing for the objects above. Init writes the
 * defaults, the description turns the collected ids into a text, and OverrideVisibility lays the
 * switches of this tag over those that a RayObject already has.
 */
#include "tags/CompositingTag.h"

#include <span>

#include "cinema/BaseObject.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "gui/ExtendedDescription.h"
#include "renderer/Hair.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "tags/CompositingTagParameters.h"
#include "utils/PanelEntries.h"

using Kestal::Nubrix::CastShadowsHandling;
using Kestal::Nubrix::Hair;
using Kestal::Nubrix::MaterialRayVisibility;

namespace {

namespace Parameter = Kestal::Nubrix::CompositingParameter;
namespace HostParameter = Kestal::Nubrix::HostCompositingParameter;

// Object buffers: switch, buffer id.
constexpr Int32 BUFFERS[][2] = {{15200, 15201}, {15202, 15203}, {15204, 15205}, {15206, 15207},
                                {15208, 15209}, {15210, 15211}, {15212, 15213}, {15214, 15215}};
// Two runs of ids with different distances: the first six lie 100 apart (1010 and 1110), the last
// six 16 apart the other way (1136 and 1120). One formula can't give them all, so each pair is
// written out.
constexpr Int32 HOST_BUFFERS[][2] = {{1010, 1110}, {1011, 1111}, {1012, 1112}, {1013, 1113},
                                     {1014, 1114}, {1015, 1115}, {1136, 1120}, {1137, 1121},
                                     {1138, 1122}, {1139, 1123}, {1140, 1124}, {1141, 1125}};

// The id of a pair that is switched off is not looked at. What the set already holds stays, so
// GetObjectBufferIDs can call this once for each tag on its way up.
void addBuffers(Kestal::FlatSet<uint32_t>& ids, BaseContainer const& tag, std::span<Int32 const[2]> buffers) {
  for (auto const& [enabled, id] : buffers)
    if (tag.GetBool(enabled)) ids.insert(uint32_t(tag.GetInt32(id)));
}

}

// --- the node

Bool CompositingTag::registerPlugin() {
  constexpr Int32 DISK_LEVEL = 0;
  return NubrixNodePlugin::registerPlugin("tnubrixcompositing", DISK_LEVEL,
                                          PluginInfo::Tag::Visible | PluginInfo::Tag::Multiple, "compositing.png");
}

Bool CompositingTag::Init(GeListNode* node) {
  BaseContainer& c = *static_cast<BaseTag*>(node)->GetDataInstance();
  for (Int32 const visibility : {Parameter::SeenByCamera, Parameter::SeenByReflection, Parameter::SeenByRefraction,
                                 Parameter::SeenByOthers, Parameter::CastsShadows})
    c.SetBool(visibility, true);
  c.SetInt32(Parameter::RenderElementsShow, Parameter::AsMaterial);
  c.SetBool(Parameter::InheritsBuffers, false);
  // The ids count from 1 to 8 although their switches are off, so that switching on the third pair
  // gives id 3 at once.
  Int32 number = 0;
  for (auto const& [enabled, id] : BUFFERS) {
    c.SetBool(enabled, false);
    c.SetInt32(id, ++number);
  }
  return TagData::Init(node);
}

Bool CompositingTag::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description || !description->LoadDescription(PLUGIN_ID)) return false;
  // The ids are collected up to the top of the document: only when somebody looks at them.
  DescID const* const single = description->GetSingleId();
  // Without a single id the host asks for the whole description, so the text is needed then too.
  bool const isAsked = !single || (*single)[0].id == Parameter::AllBuffers;
  if (isAsked) {
    String text;
    // The comma goes in only once there is text before it: 3 followed by 7 becomes "3, 7".
    for (uint32_t const id : GetObjectBufferIDs(static_cast<BaseTag*>(node)).ids)
      text += (text.IsEmpty() ? String() : String(", ")) + IntToString(id);
    Kestal::Nubrix::PanelEntries(*description).set(Parameter::AllBuffers, DescKey::Name, text);
  }
  Kestal::Nubrix::handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return TagData::GetDDescription(node, description, flags);
}

// What is only shown has no value that a document could keep.
Bool CompositingTag::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  // The flag marks the request as answered, though value is left as it came in.
  if (id[0].id == Parameter::AllBuffers) flags |= DESCFLAGS_GET::Got;
  return TagData::GetDParameter(node, id, value, flags);
}

Bool CompositingTag::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  // Marked as done although nothing is written here.
  if (id[0].id == Parameter::AllBuffers) flags |= DESCFLAGS_SET::Set;
  return TagData::SetDParameter(node, id, value, flags);
}

// --- what tags say about objects

BaseTag* CompositingTag::GetCompositing(BaseObject* object, Kestal::Nubrix::InstanceChain const* path) {
  // Rendered hair is a stand-in: its object has the tags.
  if (BaseObject* const hair = object ? Hair::getHair(*object) : nullptr) object = hair;
  // Where an object has both kinds of tag, the renderer's wins and the host's is not asked for.
  // The two are not merged.
  return Kestal::Nubrix::findUpwards(object, path, [](BaseObject& above) {
    BaseTag* const own = above.GetTag(PLUGIN_ID);
    return own ? own : above.GetTag(NodeType::CompositingTag);
  });
}

// The values stand in the order others, reflection, refraction, camera. Casting shadows has no
// place of its own but is folded into the first: with SeenByOthers on and CastsShadows off the
// first is false, and with Ignore it is true. Without a tag the result is a default-made one.
MaterialRayVisibility CompositingTag::getVisibility(BaseTag const* tag, CastShadowsHandling shadows) {
  if (!tag) return {};
  BaseContainer const c = tag->GetData();
  // A parameter that the container lacks counts as on.
  auto const isOn = [&](Int32 id) { return bool(c.GetBool(id, true)); };
  bool const ignoresShadows = shadows == CastShadowsHandling::Ignore;
  if (tag->IsInstanceOf(PLUGIN_ID))
    return {isOn(Parameter::SeenByOthers) && (ignoresShadows || isOn(Parameter::CastsShadows)),
            isOn(Parameter::SeenByReflection), isOn(Parameter::SeenByRefraction), isOn(Parameter::SeenByCamera)};
  // The host has one more switch above reflection and refraction. When it is off both are false,
  // whatever their own switches say; camera and others don't depend on it.
  bool const byRays = isOn(HostParameter::SeenByRays);
  return {isOn(HostParameter::SeenByOthers) && (ignoresShadows || isOn(HostParameter::CastsShadows)),
          byRays && isOn(HostParameter::SeenByReflection), byRays && isOn(HostParameter::SeenByRefraction),
          isOn(HostParameter::SeenByCamera)};
}

// Climbs from tag to tag in a loop and gathers the ids of each. The flag comes from the tag that
// was passed in and is not inherited. Only a tag of the renderer's with InheritsBuffers on leads
// further up; a host tag adds its ids and ends the climb.
CompositingTag::BufferIds CompositingTag::GetObjectBufferIDs(BaseTag const* tag) {
  BufferIds result;
  if (tag && tag->IsInstanceOf(PLUGIN_ID)) {
    Int32 const shown = tag->GetData().GetInt32(Parameter::RenderElementsShow, Parameter::AsMaterial);
    // Surface sets false and Behind sets true. With AsMaterial the flag stays unset, which a
    // caller has to tell apart from false.
    if (shown == Parameter::Surface || shown == Parameter::Behind) result.flag = shown == Parameter::Behind;
  }
  while (tag) {
    BaseContainer const c = tag->GetData();
    bool const isOwn = tag->IsInstanceOf(PLUGIN_ID);
    if (isOwn)
      addBuffers(result.ids, c, BUFFERS);
    else
      addBuffers(result.ids, c, HOST_BUFFERS);
    BaseObject const* const object = isOwn && c.GetBool(Parameter::InheritsBuffers) ? tag->GetObject() : nullptr;
    // The search goes on at the parent. Started at the object itself it would find the same tag
    // again, and the loop would not end.
    tag = object ? GetCompositing(object->GetUp()) : nullptr;
  }
  return result;
}

// The present value of each switch serves as the default, so a parameter that the container lacks
// leaves the ray object as it was.
void CompositingTag::OverrideVisibility(RayObject& ray) const {
  BaseContainer const c = static_cast<BaseTag*>(GetNode())->GetData();
  ray.switch1002 = c.GetBool(Parameter::SeenByCamera, ray.switch1002);
  ray.switch1017 = c.GetBool(Parameter::SeenByOthers, ray.switch1017);
  ray.switch1000 = c.GetBool(Parameter::CastsShadows, ray.switch1000);
  // These two share one byte, and its other bits pass through. With reflection on and refraction
  // off, 6 becomes 4.
  constexpr std::pair<Int32, int> BITS[] = {{Parameter::SeenByReflection, 4}, {Parameter::SeenByRefraction, 2}};
  for (auto const& [id, bit] : BITS) {
    bool const isSeen = c.GetBool(id, (ray.rayVisibility & bit) != 0);
    ray.rayVisibility = UChar(isSeen ? ray.rayVisibility | bit : ray.rayVisibility & ~bit);
  }
}
