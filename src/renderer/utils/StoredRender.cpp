/*
 * Loads a stored render twice: first into a trial core, where a fault shows without harm to the
 * picture on display, and then into the real core, once the file has passed.
 */
#include "renderer/utils/StoredRender.h"

#include "foundation/StringUtils.h"
#include "nubrixcore/Core.h"
#include "nubrixui/WxVfb.h"
#include "renderer/utils/SynchronizedSettings.h"

namespace Kestal::Nubrix {

namespace {

String describe(Pixel size) { return toStr(size.x) + " x " + toStr(size.y) + " pixels"; }

// Reads the file into a frame buffer of its own.
String findFault(Io::Path const& file, Pixel size) {
  SharedPtr<IRenderingCore> const trial = Core::createInstance(makeSharedPtr<SynchronizedSettings>(), {}, "TrialCore");
  if (!trial) return "there is not enough memory";
  IFrameBuffer& frame = trial->getFrameBuffer();
  // Takes the size from the file, so that it can be compared before the samples are loaded.
  if (!frame.sizeToImage(file)) return "it holds no samples of a render";
  if (Pixel const stored = frame.getSize(); stored != size)
    return "its picture has " + describe(stored) + ", the render settings ask for " + describe(size);
  return frame.loadImage(file) ? String() : String("it is damaged");
}

}

String loadStoredRender(IRenderingCore& core, Io::Path const& file, Pixel size) {
  if (String const fault = findFault(file, size); !fault.empty()) return fault;
  if (WxVfb* const window = WxVfb::of(core)) window->pictureEnds();
  IFrameBuffer& frame = core.getFrameBuffer();
  // The same file has just loaded into the trial core, so a failure here is put down to memory.
  return frame.sizeToImage(file) && frame.loadImage(file) ? String() : String("there is not enough memory");
}

}
