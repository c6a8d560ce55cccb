/*
 * Keeps a locked list of shader and image pairs and empties it in one of two ways. waitForAll
 * takes the whole list and blocks until the images are read or the user breaks. takeArrived
 * removes finished entries bit by bit and names the shaders to be rebuilt; mLastArrival, which
 * waitBriefly also sets, spaces out its batches.
 */
#include "renderer/materials/AwaitedImages.h"

#include <algorithm>

#include "cinema/C4DThread.h"
#include "kestal/Thread.h"
#include "renderer/materials/ShaderMaps.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

static constexpr int BETWEEN_BREAKS_MS = 50;

void AwaitedImages::add(BaseShader& shader, NubrixBitmap::Tiles const& images) {
  auto const entries = mEntries.access();
  for (EntityHolder<TextureMap> const& image : images)
    if (image) entries->push_back({&shader, image});
}

void AwaitedImages::remove(BaseShader* shader) {
  auto const entries = mEntries.access();
  // Backwards, so that erasing an entry does not shift those still to be looked at.
  for (int i = entries->size(); i-- > 0;)
    if ((*entries)[i].shader == shader) entries->erase(i);
}

void AwaitedImages::clear() { mEntries.access()->clear(); }

bool AwaitedImages::waitForAll(BaseThread* thread) {
  // The list is swapped out so that the lock is not held during the long wait and other threads
  // can go on adding.
  Stack<Entry> entries;
  {
    auto const awaited = mEntries.access();
    std::swap(entries, *awaited);
  }
  for (Entry const& entry : entries) {
    while (!entry.image->waitForImage(BETWEEN_BREAKS_MS))
      if (thread && thread->TestBreak()) return false;
    TextureMap::Texture const texture = entry.image->getTexture();
    if (!texture.loaded) reportWarning(describeShader(*entry.shader) + " lacks an image. " + texture.error);
  }
  return true;
}

void AwaitedImages::waitBriefly(BaseThread* thread) {
  constexpr auto UNNOTICED = std::chrono::milliseconds(200);
  mLastArrival = Clock::now();
  while (isAnyUnread() && Clock::now() - mLastArrival < UNNOTICED && !(thread && thread->TestBreak())) Kestal::sleep(5);
}

bool AwaitedImages::isAnyUnread() {
  auto const entries = mEntries.access();
  return std::ranges::any_of(*entries, [](Entry const& entry) { return !entry.image->waitForImage(0); });
}

bool AwaitedImages::isGreyShown() {
  using Shown = TextureMap::Shown;
  auto const entries = mEntries.access();
  return std::ranges::any_of(*entries, [](Entry const& entry) {
    return entry.image->getShown() == Shown::Grey || !entry.image->waitForImage(0);
  });
}

Stack<BaseShader*> AwaitedImages::takeArrived() {
  constexpr auto BETWEEN_PICTURES = std::chrono::seconds(1);
  // While images are still unread, at least a second passes between batches; once all are read,
  // the rest comes at once. isAnyUnread locks the list itself, so it runs before the lock below.
  if (isAnyUnread() && Clock::now() - mLastArrival < BETWEEN_PICTURES) return {};
  mLastArrival = Clock::now();
  // A shader with several changed images is listed once for each of them.
  Stack<BaseShader*> arrived;
  auto const entries = mEntries.access();
  for (int i = entries->size(); i-- > 0;) {
    Entry const& entry = (*entries)[i];
    if (!entry.image->waitForImage(0)) continue;
    // The new map reports what is wrong with the file.
    bool const mustChange = entry.image->getShown() == TextureMap::Shown::Grey || !entry.image->getTexture().loaded;
    if (mustChange)
      arrived.push_back(entry.shader);
    else if (entry.image->getShown() == TextureMap::Shown::Nothing)
      continue;  // its preparation may have begun before the image came
    entries->erase(i);
  }
  return arrived;
}

}
