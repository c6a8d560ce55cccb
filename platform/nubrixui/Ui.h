#pragma once

#include "kestal/LibWx.h"
#include "kestal/WindowSystem.h"
#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix {

class ErrorWindow;

// What the framework asks of the application that it runs in, and tells it. Called on the main thread only.
// virtual operations in this order, after the destructor
class UiApplicationContext : public Polymorphic {
 public:
  enum class WindowEvent : int { Opened = 0, Closed = 1 };
  // copies the descriptors
  UiApplicationContext(LibWx::ApplicationType, AppId, Io::Path const& dataDirectory,
                       ArrayView<PropertyDescriptor const> additionalSettings);
  virtual void topLevelWindowChanged(WindowHandle, WindowEvent) = 0;  // every window of the framework, once per change
  virtual void textEditFocusGained() = 0;
  virtual void textEditFocusLost() = 0;
  virtual WindowHandle getMainWindowHandle() = 0;
  virtual int getGlobalSpinnerPrecision();     // 3
  virtual float getGlobalSpinnerClickSpeed();  // 1
  Io::Path const& getDataDirectory() const;
  ArrayView<PropertyDescriptor const> getAdditionalSettings() const;

 private:
  LibWx::ApplicationType mType;
  AppId mId;
  Io::Path mDataDirectory;
  Stack<PropertyDescriptor> mAdditionalSettings;
};

namespace Ui {
void startup(SharedPtr<UiApplicationContext> const&);  // before the first window; keeps the only reference
void shutdown();  // after the last window; drops every message, button and callback
ErrorWindow& getErrorWindow();
UiApplicationContext* getApplicationContext();  // null outside startup … shutdown
}

}
