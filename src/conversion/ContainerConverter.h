/*
 * Declares the conversions between host parameters and the core's values. Excluded nodes, colours
 * and material data have their own functions, and two further ones copy between host containers.
 * The class declares no fields, so results pass through return values and the reference parameters
 * that come first or after the source.
 */
#pragma once

#include <unordered_map>

#include "cinema/AtomArray.h"
#include "cinema/CustomData.h"
#include "kestal/Color.h"
#include "kestal/NodeHandles.h"
#include "nubrixcore/MaterialData.h"
#include "utils/ContainerWrapper.h"

// The numbers are written out, so reordering the names changes no value.
enum class CinemaColorProfile : int { Linear = 0, SRgb = 1, AsStored = 2, Document = 3 };

// Host parameter containers into the core's values.
class ContainerConverter {
 public:
  static void toExcludedNodes(Kestal::ExcludedNodes&, BaseDocument*, InExcludeData const&, bool withChildren);
  static void toExcludedNodes(Kestal::ExcludedNodes&, BaseDocument*, ConstContainerWrapper, int listId, int modeId,
                              int childrenId);
  static void toExcludedNodes(Kestal::ExcludedNodes&, AtomArray&);
  static void toExcludedNodes(Kestal::ExcludedNodes&, Kestal::Stack<BaseObject*>&, bool withChildren);
  // A pointer can be null here, while addSingleNode rules that out by its reference.
  static void addNodes(Kestal::ExcludedNodes&, GeListNode* first, bool withChildren);
  static void addSingleNode(Kestal::ExcludedNodes&, GeListNode&, bool withChildren);
  static void addCacheNodes(Kestal::ExcludedNodes&, BaseObject&);
  static bool compareInExcludeData(InExcludeData const&, InExcludeData const&, BaseDocument*);
  static Vector getObjectColor(BaseObject&, BaseDocument*, CinemaColorProfile);
  static Kestal::Rgb getObjectNubrixColor(BaseObject&, BaseDocument*, CinemaColorProfile);
  static Kestal::Nubrix::CommonMtlData toMtlData(BaseMaterial&);
  static void toMaterial(Kestal::Nubrix::CommonMtlData const&, BaseMaterial&, int materialType);
  // A key occurs once in the map, so one call can pair an id with one other id, in no particular
  // order.
  static void copyAndTranslate(ConstContainerWrapper source, ContainerWrapper target,
                               std::unordered_map<int, int> const& ids);
  static void copyShader(ConstContainerWrapper source, ContainerWrapper target, int, int, BaseDocument*,
                         BaseList2D* owner);
};
