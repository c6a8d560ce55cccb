#pragma once

#include "cinema/BaseObject.h"
#include "foundation/ExtendedEnum.h"
#include "nubrixcore/RenderElements.h"
#include "renderer/Multipass.h"
#include "utils/ContainerWrapper.h"
#include "utils/NodePtr.h"

class Description;

namespace Kestal::Nubrix::Multipass {

// As stored in a pass node. A folder groups passes in the list and renders nothing.
enum class RenderPassType : Int32 {
  Invalid = -1,
  Beauty = 0,
  Direct = 1,
  Emission = 2,
  Indirect = 3,
  Reflect = 4,
  Refract = 5,
  Translucency = 6,
  NormalsDotProduct = 7,
  NormalsGeometry = 8,
  NormalsShading = 9,
  UvwCoords = 10,
  WorldPosition = 11,
  ZDepth = 12,
  Id = 13,
  Mask = 14,
  WireColor = 15,
  Albedo = 16,
  Alpha = 17,
  Components = 18,
  RawComponent = 19,
  Shadows = 20,
  SourceColor = 21,
  Texmap = 22,
  LightMix = 23,
  LightSelect = 24,
  Volumetrics = 25,
  NormalsDiscrepancy = 26,
  PrimitiveCoords = 27,
  Velocity = 28,
  BloomGlare = 29,
  VirtualBeauty = 30,
  Caustics = 31,
  SamplingFocus = 32,
  RenderStamp = 33,
  Folder = 999
};

enum class RenderPassCategory : int { Invalid = -1, Basic, Geometry, Info, Mask, Shading, LightMix, Other };

// Parameters that every pass node has; those of a family stand in its source.
namespace PassParameter {
constexpr Int32 Name = 10100, Type = 10101, TypeName = 10102, Enabled = 10103;  // of these only the type is stored
constexpr Int32 Filter = 10105, Denoise = 10106;
constexpr Int32 MainValue = 10107;  // what most samples have instead of the average
}

enum class PassFlag : int {
  Denoise = 1,    // has the switch
  MainValue = 2,  // has the switch
  Unlisted = 4,
  BuiltIn = 16  // the host's own picture: nobody adds it, and it has no panel
};

class BasePassInterface;
struct BasePassInfo {
  RenderPassType type;
  RenderElementType elementType;
  RenderPassCategory category;
  char const* name;  // also of a new pass
  Flags<PassFlag> flags;
  BasePassInterface* passInterface;  // never null
};

using PassNode = NodePtr<BaseObject>;

// What a kind of render pass shows, stores and asks of the core; the static part is the catalogue of all kinds. One
// object serves all passes of its type and has no state. The main thread calls it for panels and lists, the video-post
// thread when a render starts.
class BasePassInterface {
 public:
  struct DescriptionResource {
    Int32 id;
    char const* name;
  };

  static void initialize();                             // once at the start-up, before anything is looked up by type
  static ArrayView<BasePassInfo const> getAllPasses();  // in the order in which they are shown
  static int getNumberOfPasses() { return int(getAllPasses().size()); }
  static BasePassInfo const& getPassInfo(RenderPassType);  // of "Invalid" for an unknown type
  static ::String getPassCategoryName(RenderPassCategory);
  static PassNode createPassNode(RenderPassType);  // null: the host has no memory
  // What all passes have in common: type, name and switches. Without a node: an invalid pass.
  static void fillSharedPassValues(GeListNode const*, RenderElementData&);

  explicit constexpr BasePassInterface(RenderPassType type) : mType(type) {}
  virtual ~BasePassInterface() = default;
  virtual DescriptionResource getDescription() const;
  virtual int getBlendMode() const { return 0; }
  virtual bool hasAlpha() const { return false; }
  virtual int getDiskLevel() const { return 0; }  // of the parameters, written with the node
  virtual void loadDefaults(ContainerWrapper) const;
  virtual void migrate(ContainerWrapper, int /*storedLevel*/) const {}
  virtual void descriptionHook(GeListNode*, Description*) const {}  // after the description was loaded
  // True: the pass has stored the value itself.
  virtual bool setParameterHook(GeListNode&, DescID const&, WrappedGeData, DESCFLAGS_SET) const { return false; }
  virtual void passInserted(GeListNode&) const {}  // into a pass list
  virtual Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const;
  virtual FrameChannelCopier createCopier(GeListNode const*) const;

  RenderPassType getType() const { return mType; }

 protected:
  static ConstContainerWrapper getParameters(GeListNode const*);  // of a pass node; none without a node
  static RenderElementData buildShared(GeListNode const*);  // with fillSharedPassValues; the rest as the core has it

 private:
  RenderPassType const mType;
};

}
