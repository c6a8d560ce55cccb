/*
 * Turns host materials into core materials and keeps each result in a slot, so that later requests
 * cost a lookup. A request finds or makes the slot, translates the host material into raw data and
 * a displacement, and creates the core material from the slot's data; where nothing comes out, a
 * special material stands in. Translation can come back here for linked materials, which is why a
 * slot carries a mark while it is built. Marking a slot dirty leaves its old core material in
 * place until the next request builds it anew.
 */
#include "renderer/materials/MaterialSlots.h"

#include <cmath>

#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/Conversion.h"
#include "foundation/NestedCall.h"
#include "foundation/StringUtils.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "renderer/materials/CinemaMaterial.h"
#include "renderer/materials/MaterialDependencies.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

// A link is not followed: the linked material counts when its own slot is built.
bool displacesItself(RawMaterialData const& data) {
  if (data.isLink()) return false;
  Optional<CommonMtlData> const common = data.getMaterialCommonData();
  return common && common->displacement.get().enabled.get();
}

// --- numbers that no material can use ---

bool isAbsurd(GeData const& value) {
  // The limit ignores the sign and includes its end: -1e12 passes, 1e13 and infinity do not.
  auto const isUsable = [](Float number) { return std::abs(number) <= 1e12; };  // false for what is no number
  if (value.GetType() == DataType::Real) return !isUsable(value.GetFloat());
  if (value.GetType() != DataType::Vector) return false;
  ::Vector const v = value.GetVector();
  return !isUsable(v.x) || !isUsable(v.y) || !isUsable(v.z);
}

// With the name of its group, since many have the same.
String describeParameter(BaseMaterial& material, Int32 parameter) {
  AutoAlloc<Description> description;
  BaseContainer* entry = nullptr;
  DescID id, group;
  material.GetDescription(description, {});
  for (description->BrowseInit(); description->GetNext(&entry, id, group);) {
    // Only the first level of the ID is compared, and the first match wins. A parameter that the
    // description does not list is named by its number.
    if (id[0].id != parameter) continue;
    BaseContainer const* const parent = description->GetParameterI(group);
    return Converter::convertString((parent ? parent->GetString(DescKey::Name) + " / " : ::String()) +
                                    entry->GetString(DescKey::Name));
  }
  return toStr(parameter);
}

void warnOfAbsurdNumbers(BaseMaterial& material) {
  BaseContainer const* const c = material.GetDataInstance();
  Stack<String> names;
  // Ends at the first index without a value, so a material without a container gives no names and
  // no warning.
  for (int i = 0; GeData const* const value = c ? c->DataAt(i) : nullptr; ++i)
    if (isAbsurd(*value)) names.push_back(describeParameter(material, c->IdAt(i)));
  if (!names.empty())
    reportWarning("The material " + Converter::convertString(material.GetLabel()) +
                  " holds numbers that cannot be used: " + Str::listToStr(names, L", ", L" and "));
}

}

void MaterialSlots::clear() {
  mSlots.clear();
  mChanged.clear();
  mHasDisplacements = false;
}

// --- building ---

MaterialSlot& MaterialSlots::getOrCreateMaterialSlot(BaseMaterial* material, BaseThread* thread) {
  using Kind = SpecialMaterials::Kind;
  if (!material) {
    // Only the base part is copied, and anew with each request. All callers without a material
    // share this one slot.
    static_cast<BaseMaterialSlot&>(mMissingSlot) = mSpecialMaterials[Kind::Default];
    mMissingSlot.dirty = false;
    return mMissingSlot;
  }
  // A new entry starts empty and dirty. The reference survives nested requests that add slots,
  // since an unordered_map does not move its elements when it grows.
  MaterialSlot& slot = mSlots[material];
  if (slot.building) {
    if (slot.material) return slot;
    // This ends the circle. As the handle is now set, further requests within the same build
    // return above without a second warning; the outer build replaces it when it finishes.
    slot.material = mSpecialMaterials[Kind::Default].material;
    reportWarning("The material " + Converter::convertString(material->GetLabel()) +
                  " contains itself. There it looks like a plain material");
    return slot;
  }
  if (slot.material && !slot.dirty) return slot;
  NestedCall<MaterialSlots> const call;
  // A new slot stays dirty here, so a later request that starts less deep still builds it.
  if (call.isTooDeep()) {
    if (!slot.material)
      reportWarning("The material " + Converter::convertString(material->GetLabel()) +
                    " is left out: too many lie inside each other");
    slot.material = mSpecialMaterials[Kind::Default].material;
    return slot;
  }

  // The order matters: resetting the slot after the mark would wipe the mark, and clearing dirty
  // after the translation would lose a change that is reported meanwhile.
  slot = MaterialSlot();
  slot.dirty = false;
  SlotBuildingMark const mark(slot.building);
  bool const isTranslated = translateMaterial(*material, thread, slot);
  if (isTranslated) {
    // Must come before the core material is created, which reads the slot's data.
    addDisplacement(slot);
    slot.material = createSlotMaterial(slot);
    mHasDisplacements |= slot.displacement.enabled.get() || displacesItself(slot.data);
  }
  if (!isTranslated || !slot.material) {
    // What nothing translates gets a look that says so.
    bool const isUnsupported = !isTranslated && !mPool.showsUnsupportedAsDefault();
    // An unknown type looks unsupported, unless the pool prefers the plain look; a known type that
    // gave no core material always looks plain.
    BaseMaterialSlot const& special = mSpecialMaterials[isUnsupported ? Kind::Unsupported : Kind::Default];
    // The visibility in the slot's data is not replaced.
    slot.data.data = special.data.data;
    slot.material = special.material;
  }
  if (MaterialDependencies* const dependencies = mPool.getDependencies()) dependencies->recordLinks(*material);
  return slot;
}

// False: nothing translates materials of this type.
bool MaterialSlots::translateMaterial(BaseMaterial& material, BaseThread* thread, MaterialSlot& slot) {
  bool const isPreview = mPool.getSession() && mPool.getSession()->isPreview();
  if (!isPreview) warnOfAbsurdNumbers(material);
  if (BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(&material)) {
    slot.data = own->buildMaterial(&material, &mPool, thread);
    slot.displacement = own->buildDisplacement(&material, &mPool, thread);
    return true;
  }
  // A preview skips conversion, so a convertible material must be a standard one there to be
  // translated at all.
  if (!isPreview && mPool.isConvertible(material)) {
    // Even without a task the type counts as translated, so an empty result gets the plain look,
    // not the unsupported one.
    if (auto const task = Conversion::Factory::createImplicitTask(material, &mPool, thread))
      task->convert(slot.data, slot.displacement);
    return true;
  }
  if (!material.IsInstanceOf(NodeType::StandardMaterial)) return false;
  slot.data = buildCinemaMaterial(mPool, material, thread);
  return true;
}

// A displacement that is on goes into the core's data.
void MaterialSlots::addDisplacement(MaterialSlot& slot) const {
  if (!slot.displacement.enabled.get()) return;
  if (slot.data.isLink()) {
    MaterialSlot const* const linked = getMaterialSlot(slot.data.getLinkedMaterial());
    if (linked && !linked->data.isLink() && linked->data.getMaterialCommonData())
      slot.data = RawMaterialData(linked->data);
  } else if (Optional<CommonMtlData> common = slot.data.getMaterialCommonData()) {
    // The common data is a copy, so it has to be written back.
    common->displacement = slot.displacement;
    slot.data.setMaterialCommonData(*common);
  }
}

EntityHolder<IMaterialHandle> MaterialSlots::createSlotMaterial(MaterialSlot& slot) const {
  RawMaterialData& data = slot.data;
  if (data.isLink()) {
    // Only looks up: the linked slot must have been built before. Without one the result is null
    // and the caller takes the plain material.
    MaterialSlot const* const linked = getMaterialSlot(data.getLinkedMaterial());
    return linked ? linked->material : nullptr;
  }
  if (auto* switcher = data.data.getIf<RaySwitcherMtlData>()) {
    for (RayType type : {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct}) {
      BaseMaterial* const submaterial = data.getSubmaterial(int(type));
      MaterialSlot const* const inner = getMaterialSlot(submaterial);
      if (inner && inner->material) {
        switcher->material(type) = inner->material;
      } else if (!submaterial) {
        // An unset input hides the object from that ray type. An input that is set but has no core
        // material leaves the switcher as it was.
        switcher->material(type) = EntityHolder<IMaterialHandle>();
        data.visibility.visible[int(type)] = 0;
      }
    }
    // Normal rays need a material even when hidden. With only the reflected input set, the other
    // three become invisible, and the normal one still gets the plain material.
    if (!switcher->normalMaterial.get())
      switcher->normalMaterial = mSpecialMaterials[SpecialMaterials::Kind::Default].material;
  }
  return data.createMaterial();
}

// --- lookup ---

MaterialSlot const* MaterialSlots::getMaterialSlot(BaseMaterial* material) const {
  auto const entry = mSlots.find(material);
  return entry == mSlots.end() ? nullptr : &entry->second;
}

MaterialSlot* MaterialSlots::getMaterialSlot(BaseMaterial* material) {
  return const_cast<MaterialSlot*>(std::as_const(*this).getMaterialSlot(material));
}

// The material serves as a key only and is not read. Without a slot there is nothing to rebuild,
// so it is not noted as changed either.
void MaterialSlots::markDirty(BaseMaterial* material) {
  MaterialSlot* const slot = getMaterialSlot(material);
  if (!slot) return;
  slot->dirty = true;
  mChanged.insert(material);
}

void MaterialSlots::remove(BaseMaterial* material) {
  // Both go together, so that the set of changed materials names only those that have a slot.
  mSlots.erase(material);
  mChanged.erase(material);
}

}
