/*
 * Keeps the one application context between startup and shutdown. startup stores the shared
 * reference and passes the context's additional settings on to PropertyDescriptor. shutdown takes
 * the callbacks from the frame-buffer windows and hides them, then empties and closes the error
 * window.
 */
#include "nubrixui/Ui.h"

#include "nubrixui/ErrorWindow.h"
#include "nubrixui/src/LivingWindows.h"

namespace Kestal::Nubrix {

namespace {
SharedPtr<UiApplicationContext> gContext;
}

UiApplicationContext::UiApplicationContext(LibWx::ApplicationType type, AppId id, Io::Path const& dataDirectory,
                                           ArrayView<PropertyDescriptor const> additionalSettings)
    : mType(type), mId(id), mDataDirectory(dataDirectory) {
  for (PropertyDescriptor const& descriptor : additionalSettings) mAdditionalSettings.push_back(descriptor);
}

int UiApplicationContext::getGlobalSpinnerPrecision() { return 3; }
float UiApplicationContext::getGlobalSpinnerClickSpeed() { return 1; }
Io::Path const& UiApplicationContext::getDataDirectory() const { return mDataDirectory; }
ArrayView<PropertyDescriptor const> UiApplicationContext::getAdditionalSettings() const { return mAdditionalSettings; }

void Ui::startup(SharedPtr<UiApplicationContext> const& context) {
  gContext = context;
  if (context) PropertyDescriptor::addDescriptors(context->getAdditionalSettings());
}

void Ui::shutdown() {
  // Runs while gContext is still set: hiding an open window reports Closed through
  // getApplicationContext, which would find null after the reset below.
  dropWindowCallbacks();
  getErrorWindow().clear();
  getErrorWindow().closeView();
  gContext.reset();
}

// Never destroyed: messages may still come while the process ends.
ErrorWindow& Ui::getErrorWindow() {
  static auto& window = *new ErrorWindow;
  return window;
}

UiApplicationContext* Ui::getApplicationContext() { return gContext.get(); }

}
