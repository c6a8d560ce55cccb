#pragma once

#include <atomic>
#include <unordered_map>

#include "foundation/Function.h"
#include "kestal/Locks.h"
#include "nubrixcore/Settings.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// The core's settings, mirrored from the parameters of the renderer's node. Any thread reads and sets; several values
// are set in one batch, whose listeners are told once at the end.
class SynchronizedSettings : public ISettings, public Noncopyable {
 public:
  enum class PropertyCategory : int { Ordinary = 1, PostProcessing = 2 };
  struct MirroredPropertyInfo {
    int containerId = -1;  // -1: not in the host's node
    int coreId = 0;
    Flags<PropertyCategory> categories = PropertyCategory::Ordinary;
  };
  struct MirroredProperty : MirroredPropertyInfo {
    Property value;
  };
  // changed id -1: several
  using Listener = Function<void(SynchronizedSettings&, Flags<PropertyCategory>, int changedId)>;

  // Holds the write lock; the calling thread sets without further locking; tells the listeners at its end.
  class Batch : public Noncopyable {
   public:
    explicit Batch(SynchronizedSettings&);
    ~Batch();

   private:
    SynchronizedSettings& mSettings;
  };

  SynchronizedSettings();
  void attachNode(GeListNode*);
  void reset();  // the core's defaults
  void resetSettingsFrom(SynchronizedSettings const&);
  void update(Flags<PropertyCategory>);  // from the node
  Property get(int id) const override;
  void set(int id, Property const& value) override;
  Property getFromContainer(int id) const;
  bool scaleFromContainer(int id, float factor);
  void setMirror(MirroredPropertyInfo const&);
  void addListener(Listener, Flags<PropertyCategory>);
  void removeListeners();
  void notifyListeners();
  bool areRenderRegionsOn() const;
  uint32_t getChangeCount() const { return mChangeCount; }
  uint64_t getUniqueId() const { return mUniqueId; }

 private:
  void storeProperty(MirroredProperty&, WrappedGeData const&);
  void noteChange(MirroredProperty const&);

  mutable ReaderWriterLock mLock;
  std::atomic<int> mWriterThread{-1};
  int mChangedId = 0;
  std::atomic<uint32_t> mChangeCount{0};
  std::atomic<uint64_t> mUniqueId;
  Flags<PropertyCategory> mDirty;
  Stack<std::pair<Flags<PropertyCategory>, Listener>> mListeners;
  BaseContainer* mContainer = nullptr;
  std::unordered_map<int, MirroredProperty> mProperties;
  static std::atomic<uint64_t> gNextId;
};

// Answers the core's default, minimum or maximum of every setting.
class DefaultSettings : public ISettings {
 public:
  enum class Mode : int { Default = 0, Minimum = 1, Maximum = 2 };
  explicit DefaultSettings(Mode mode) : mMode(mode) {}
  Property get(int id) const override;
  void set(int, Property const&) override {}
  static DefaultSettings& getInstance();

 private:
  Mode mMode;
};

}
