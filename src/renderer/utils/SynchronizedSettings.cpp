/*
 * Keeps the core's settings by their core id, each with the id of its counterpart in the container
 * of the host's node. attachNode() sets up these pairs and the container, without which update()
 * does nothing. Changes are gathered under the lock, and notifyListeners() hands them out together
 * after releasing it, so that listeners can read and set values themselves. update() leaves this
 * call to others, while set() and the end of a Batch make it. DefaultSettings answers from the
 * descriptors alone.
 */
#include "renderer/utils/SynchronizedSettings.h"

#include "cinema/C4DThread.h"
#include "nubrixcore/SettingIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingIds.h"
#include "renderer/utils/RenderSettingSynchronizer.h"

namespace Kestal::Nubrix {

namespace {

constexpr int SEVERAL = -1, NOTHING = 0;

// Light mix and render regions: they concern the shown picture only.
bool isPictureOnly(int coreId) {
  return coreId == Setting::LightMixColor || coreId == Setting::LightMixIntensity || coreId == Setting::LightMixOn ||
         coreId == Setting::RenderRegions || coreId == Setting::RenderRegionsOn;
}

}

SynchronizedSettings::Batch::Batch(SynchronizedSettings& settings) : mSettings(settings) {
  // The lock is held as long as the batch lives. The thread is noted so that its own get() and
  // set() do not lock again, which would block them for good.
  settings.mLock.lockWrite();
  settings.mWriterThread = GetCurrentThreadId();
}

SynchronizedSettings::Batch::~Batch() {
  // Cleared while still locked; afterwards it could wipe out the id of the next writer. The
  // listeners come last, as notifyListeners() takes the lock itself.
  mSettings.mWriterThread = -1;
  mSettings.mLock.unlockWrite();
  mSettings.notifyListeners();
}

SynchronizedSettings::SynchronizedSettings() = default;

void SynchronizedSettings::attachNode(GeListNode* node) {
  // Points into the node without owning anything, so the node has to outlive it or be detached
  // with null.
  mContainer = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
  for (RenderSettingsIdMapping const& ids : RENDER_SETTINGS_IDS)
    setMirror({ids.containerId, ids.coreId, PropertyCategory::Ordinary});
  // A negative id means that the node has no such parameter.
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
    if (info.settingsId >= 0) setMirror({info.settingsId, info.coreId, PropertyCategory::PostProcessing});
}

void SynchronizedSettings::setMirror(MirroredPropertyInfo const& info) {
  // Assigns the base part only: a value that is already there survives, and a missing entry is
  // created.
  static_cast<MirroredPropertyInfo&>(mProperties[info.coreId]) = info;
}

void SynchronizedSettings::reset() {
  // Writes the defaults directly, so neither the change count nor the listeners hear of it.
  std::lock_guard lock(mLock);
  PropertyDescriptor::enumerate([&](PropertyDescriptor const& descriptor) {
    MirroredProperty& property = mProperties[descriptor.id];
    property.coreId = descriptor.id;
    property.value = descriptor.defaultValue;
  });
}

void SynchronizedSettings::resetSettingsFrom(SynchronizedSettings const& other) {
  std::unordered_map<int, MirroredProperty> properties;
  BaseContainer* container;
  uint32_t changes;
  {
    // Copies under the other's lock and releases it before taking its own. With never more than
    // one held, two objects that copy from each other cannot block one another. Listeners are not
    // copied.
    std::shared_lock lock(other.mLock);
    properties = other.mProperties;
    container = other.mContainer;
    changes = other.mChangeCount;
  }
  std::lock_guard lock(mLock);
  mProperties = std::move(properties);
  mContainer = container;
  mChangeCount = changes;
}

void SynchronizedSettings::update(Flags<PropertyCategory> categories) {
  std::lock_guard lock(mLock);
  if (!mContainer) return;
  for (auto& [id, property] : mProperties) {
    if (!(property.categories & categories) || property.containerId < 0) continue;
    storeProperty(property, mContainer->GetData(property.containerId));
    noteChange(property);
  }
}

void SynchronizedSettings::storeProperty(MirroredProperty& property, WrappedGeData const& value) {
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(property.coreId);
  if (!descriptor) return;
  // A value that the container lacks counts as the default. Render regions are read through the
  // container as a whole, because one value does not hold the array.
  if (!value)
    property.value = descriptor->defaultValue;
  else if (property.containerId == RenderParameters::RenderRegions)
    property.value = reinterpretVec2Array(RenderParameters::RenderRegions, mContainer, PropertyType::Vec2Array);
  else
    property.value = geDataToProperty(value, descriptor->type);
}

void SynchronizedSettings::noteChange(MirroredProperty const& property) {
  if (mListeners.empty()) return;
  mDirty = isPictureOnly(property.coreId) ? Flags(PropertyCategory::PostProcessing) : mDirty | property.categories;
  // A second change before the listeners are told gives SEVERAL, even if it is the same setting
  // again.
  mChangedId = mChangedId == NOTHING ? property.coreId : SEVERAL;
}

void SynchronizedSettings::noteEdit(MirroredProperty const& property, Property const& former) {
  bool const isPostProcessing =
      isPictureOnly(property.coreId) || property.categories & PropertyCategory::PostProcessing;
  if (mListeners.empty() || Reading::isUnderWay() || !isPostProcessing) return;
  // Edits of one setting merge: from 1 to 2 and then to 3 leaves a single edit with the former
  // value 1 and the new value 3.
  for (Edit& edit : mEdits)
    if (edit.id == property.coreId) {
      edit.value = property.value;
      return;
    }
  mEdits.push_back({property.coreId, former, property.value});
}

Stack<SynchronizedSettings::Edit> SynchronizedSettings::takeEdits() {
  std::lock_guard lock(mLock);
  // Leaves the list empty, so each edit is handed out once.
  return std::exchange(mEdits, {});
}

Property SynchronizedSettings::get(int id) const {
  {
    std::shared_lock lock(mLock, std::defer_lock);
    if (mWriterThread != GetCurrentThreadId()) lock.lock();
    auto property = mProperties.find(id);
    if (property != mProperties.end()) return property->second.value;
  }
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  return descriptor ? descriptor->defaultValue : Property();
}

void SynchronizedSettings::set(int id, Property const& value) {
  bool const inBatch = mWriterThread == GetCurrentThreadId();
  {
    std::unique_lock lock(mLock, std::defer_lock);
    if (!inBatch) lock.lock();
    MirroredProperty& property = mProperties[id];
    property.coreId = id;
    // An empty type means a fresh entry, which takes its first value in any case. Setting an equal
    // value ends here, without a count, an edit or a notification.
    if (property.value.getType() != PropertyType::Empty && property.value == value) return;
    ++mChangeCount;
    Property const former = std::exchange(property.value, value);
    noteChange(property);
    noteEdit(property, former);
  }
  // Within a batch its destructor does this, once for all changes.
  if (!inBatch) notifyListeners();
}

// Reads what the node says now, which may differ from the value kept here.
Property SynchronizedSettings::getFromContainer(int id) const {
  std::shared_lock lock(mLock);
  auto property = mProperties.find(id);
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  if (property == mProperties.end() || !descriptor || !mContainer) return {};
  GeData const& value = mContainer->GetData(property->second.containerId);
  return value.GetType() == DataType::None ? descriptor->defaultValue : geDataToProperty(value, descriptor->type);
}

bool SynchronizedSettings::scaleFromContainer(int id, float factor) {
  // Has to come before the lock below, since it locks too. Scaling starts from the node's value,
  // so repeated calls do not add up: 100 with a factor of 0.5 gives 50 each time.
  Property const value = getFromContainer(id);
  std::lock_guard lock(mLock);
  auto property = mProperties.find(id);
  if (property == mProperties.end()) return false;
  switch (value.getType()) {
    case PropertyType::Int:
      // Cuts off the fraction: 5 * 0.5 = 2.5 becomes 2.
      property->second.value = int(value.toInt() * factor);
      return true;
    case PropertyType::Float:
      property->second.value = value.toFloat() * factor;
      return true;
    case PropertyType::Vec3: {
      Dir const v = value.toDir();
      property->second.value = Dir(v.x * factor, v.y * factor, v.z * factor);
      return true;
    }
    default:
      return false;
  }
}

void SynchronizedSettings::addListener(Listener listener, Flags<PropertyCategory> categories) {
  std::lock_guard lock(mLock);
  mListeners.push_back({categories, std::move(listener)});
}

void SynchronizedSettings::removeListeners() {
  std::lock_guard lock(mLock);
  mListeners.clear();
}

void SynchronizedSettings::notifyListeners() {
  Flags<PropertyCategory> categories;
  int changedId;
  Stack<Listener> listeners;
  {
    std::lock_guard lock(mLock);
    if (mListeners.empty()) return;
    categories = std::exchange(mDirty, {});
    changedId = std::exchange(mChangedId, NOTHING);
    // Copies the listeners that care for one of the changed categories, so that they can be called
    // without the lock.
    for (auto const& [mask, listener] : mListeners)
      if (mask & categories) listeners.push_back(listener);
  }
  for (Listener const& listener : listeners) listener(*this, categories, changedId);
}

bool SynchronizedSettings::areRenderRegionsOn() const {
  constexpr int CORNERS = 4;
  // Fewer than four corners make no region, even if the switch is on.
  return get(Setting::RenderRegions).toVec2Array().size() >= CORNERS && get(Setting::RenderRegionsOn).toBool();
}

Property DefaultSettings::get(int id) const {
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  if (!descriptor) return 0;
  switch (mMode) {
    case Mode::Default:
      return descriptor->defaultValue;
    case Mode::Minimum:
      return descriptor->minimum;
    case Mode::Maximum:
      return descriptor->maximum;
  }
  return 0;
}

DefaultSettings& DefaultSettings::getInstance() {
  // Created at the first call, which C++ makes safe for several threads.
  static DefaultSettings DEFAULT_SETTINGS(Mode::Default);
  return DEFAULT_SETTINGS;
}

}
