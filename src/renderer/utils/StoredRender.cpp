#include "renderer/utils/StoredRender.h"

#include "foundation/StringUtils.h"
#include "nubrixcore/Core.h"
#include "renderer/utils/SynchronizedSettings.h"

namespace Kestal::Nubrix {

static String describe(Pixel size) { return toStr(size.x) + " x " + toStr(size.y) + " pixels"; }

String loadStoredRender(IRenderingCore& core, Io::Path const& file, Pixel size) {
  // A frame buffer of its own tries the file first.
  SharedPtr<IRenderingCore> const trial =
      Core::createInstance(makeSharedPtr<SynchronizedSettings>(), {}, "IRenderingCore");
  if (!trial) return "there is not enough memory";
  IFrameBuffer& tried = trial->getFrameBuffer();
  if (!tried.sizeToImage(file)) return "it holds no samples of a render";
  if (Pixel const stored = tried.getSize(); stored != size)
    return "its picture has " + describe(stored) + ", the render settings ask for " + describe(size);
  if (!tried.loadImage(file)) return "it is damaged";

  IFrameBuffer& frame = core.getFrameBuffer();
  return frame.sizeToImage(file) && frame.loadImage(file) ? String() : String("there is not enough memory");
}

}
