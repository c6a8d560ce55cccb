#pragma once

#include <atomic>

#include "cinema/BaseDocument.h"
#include "foundation/Array.h"
#include "foundation/ExtendedEnum.h"
#include "kestal/Locks.h"
#include "nubrix/C4DNodeUuid.h"
#include "nubrixcore/Settings.h"
#include "renderer/utils/CameraProperties.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

enum class CameraPostProcessOverride : int {
  Exposure = 1,
  ToneMapping = 2,
  Vignette = 4,
  BloomAndGlare = 8,
  WhiteBalance = 16,
  Sharpening = 32
};
struct CameraPostProcessOverrideDefInternal {
  static constexpr GenericEnumItem mData[] = {{1, L"exposure"},        {2, L"tone mapping"},   {4, L"vignette"},
                                              {8, L"bloom and glare"}, {16, L"white balance"}, {32, L"sharpening"}};
};
constexpr ArrayView<GenericEnumItem const> enumItemsOf(CameraPostProcessOverride) {
  return CameraPostProcessOverrideDefInternal::mData;
}

// A post-processing setting and the places where the user finds it; -1: not there.
struct PostProcessPropertyInfo {
  enum class Kind : int {
    OfSensor = 1,  // makes the exposure together with others
    Value = 2
  };
  int coreId, settingsId, dialogId, tagId, cameraId;
  Kind kind;
  int overrideGroup, controlMask;
  PropertyType type;

  static ArrayView<PostProcessPropertyInfo const> getProperties();
  bool isValue() const { return kind == Kind::Value; }
  Property getDefaultValue() const;
  void updateProperty(int id, ConstContainerWrapper, Property& value) const;
  void storeProperty(int id, Property const& value, BaseList2D& node) const;
  bool renderRegionsChanged(Property const& value, ContainerWrapper const&, int id) const;
};

// Post-processing values of the render settings and of the active camera, which may override groups of them. Any
// thread.
class CameraPostProcessingProperties : public Noncopyable {
 public:
  // OfTake: read from a copy of the document that says something else than the document itself
  enum class LoadFlag : int { SettingsOnly = 1, ResetAndExposure = 2, SettingsIntoCamera = 4, OfTake = 8 };
  enum class UpdateTarget : int { Active = 0, Settings = 1, Camera = 2 };
  struct InfoText {
    String text;
    uint32_t controlMask = 0;
  };

  CameraPostProcessingProperties();
  CameraPostProcessingProperties& operator=(CameraPostProcessingProperties&&);
  ~CameraPostProcessingProperties();
  void update(ConstContainerWrapper settings, BaseObject* camera, bool isEditorCamera, Flags<LoadFlag> const&);
  void update(Property const& value, int coreId, UpdateTarget);
  void updateAllFromSettings(SynchronizedSettings const&);
  void updateActiveCamera(BaseObject&);
  Property getActiveProperty(int coreId) const;
  String getOverridesNames() const;
  InfoText getInfoText() const;
  static InfoText getInfoTextGlobal();
  void store(SynchronizedSettings&) const;
  void saveToCamera(BaseObject* camera) const;
  void attachLinks(Optional<GeMarker> const& document, C4DNodeUuid const& camera);
  BaseDocument* findDocument() const;  // that the values come from; null: it was closed, or nothing is attached
  BaseObject* findCamera() const;      // in it; null: none, or it was removed
  // Main thread. What the user has edited in the document since it was read last; false: nothing.
  bool followDocument();
  // Main thread. Writes what the user has changed in a window, and nothing else, where the document has it: other
  // values here may be older than the document's.
  void saveEdits(Stack<SynchronizedSettings::Edit> const&, UndoHandle&);
  // Shows the values in the last render and in the windows.
  static void broadcastChanges();
  static void broadcastChanges(Property const& value, int coreId, UpdateTarget);
  static void reloadWindows();
  // What is shown, against what the document says now
  bool isAsInDocument() const;
  void disableByAnimation();
  void enableAfterAnimation();  // for its last frame
  bool isDisabled() const;

  std::atomic<bool> loaded{false}, denoisingCancelled{false}, interactive{false};
  // The picture comes from the history, with colours or a light mix that the document does not have: neither follows
  // the other.
  std::atomic<bool> hasOwnLook{false};

 private:
  struct Values {
    Array<Property> settings, camera;  // by row of the table
    CameraSensorProperties sensor;     // that expose photographically
    String cameraName;
    Flags<CameraPostProcessOverride> overrides;
    bool hasCameraTag = false;
  };
  struct Spreading;
  Optional<Values> readDocument() const;
  void saveSensorValue(PostProcessPropertyInfo const&, float value, int id, BaseList2D& node, UndoHandle&);

  BaseLink* mDocumentLink = nullptr;
  BaseLink* mCameraLink = nullptr;
  Values mShown;
  Values mRead;  // what the document said when it was read last; empty: it was not
  String mInfoTextOverride;
  bool mDenoiseAmountAvailable = false;
  mutable RecursiveLock mLock;
  static bool broadcastRecursionCheck;
};

}
