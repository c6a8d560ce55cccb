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
  // What the user has changed in a window, or the core by itself.
  struct Edit {
    int id;
    Property former, value;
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

  // While it lives, the calling thread sets what a document says: nobody's edit.
  class Reading : public Noncopyable {
   public:
    Reading() { ++sDepth; }
    ~Reading() { --sDepth; }
    static bool isUnderWay() { return sDepth > 0; }

   private:
    static inline thread_local int sDepth = 0;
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
  Stack<Edit> takeEdits();  // of post-processing, since the last call; kept only for listeners
  bool areRenderRegionsOn() const;
  uint32_t getChangeCount() const { return mChangeCount; }

 private:
  void storeProperty(MirroredProperty&, WrappedGeData const&);
  void noteChange(MirroredProperty const&);
  void noteEdit(MirroredProperty const&, Property const& former);

  mutable ReaderWriterLock mLock;
  std::atomic<int> mWriterThread{-1};
  int mChangedId = 0;
  std::atomic<uint32_t> mChangeCount{0};
  Flags<PropertyCategory> mDirty;
  Stack<Edit> mEdits;  // one of each setting
  Stack<std::pair<Flags<PropertyCategory>, Listener>> mListeners;
  BaseContainer* mContainer = nullptr;
  std::unordered_map<int, MirroredProperty> mProperties;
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
