#include "nubrixui/src/PictureFetcher.h"

#include <cmath>

#include "nubrixcore/SettingIds.h"

namespace Kestal::Nubrix {

namespace {

struct Share {
  int pixel;
  float weight;
};

// Which of `from` pixels in a row lie below each of `to` pixels, and how much of them.
std::vector<std::vector<Share>> getShares(int from, int to) {
  std::vector<std::vector<Share>> shares(to);
  double const width = double(from) / to;
  for (int i = 0; i < to; ++i) {
    double const start = i * width, end = std::min(start + width, double(from));
    for (int pixel = int(start); pixel < end; ++pixel)
      if (double const covered = std::min(end, pixel + 1.0) - std::max(start, double(pixel)); covered > 1e-6)
        shares[i].push_back({pixel, float(covered / width)});
  }
  return shares;
}

// Every pixel becomes the average of those that lie below it.
BitmapImpl<Rgb, false> shrink(Rgb const* source, Pixel from, Pixel to) {
  BitmapImpl<Rgb, false> result(to.x, to.y);
  if (from == to) {
    std::copy_n(source, int64_t(from.x) * from.y, result.data());
    return result;
  }
  auto const columns = getShares(from.x, to.x), rows = getShares(from.y, to.y);
  for (int y = 0; y < to.y; ++y)
    for (int x = 0; x < to.x; ++x) {
      Rgb sum(0, 0, 0, 0);
      for (Share const& row : rows[y])
        for (Share const& column : columns[x]) {
          Rgb const& pixel = source[int64_t(row.pixel) * from.x + column.pixel];
          float const weight = row.weight * column.weight;
          sum.r += pixel.r * weight, sum.g += pixel.g * weight, sum.b += pixel.b * weight, sum.a += pixel.a * weight;
        }
      result(x, y) = sum;
    }
  return result;
}

}

int getDisplayFlags(IRenderingCore const& core) {
  constexpr int ALL = ReadFlag::Picture | ReadFlag::Alpha;
  return core.getSettings().get(Setting::StampInWindow).toBool() ? ALL : ALL & ~ReadFlag::Stamp;
}

std::shared_ptr<ShownPicture> fetchPicture(IRenderingCore& core, PictureOrder const& order) {
  IFrameBuffer const& frame = core.getFrameBuffer();
  auto picture = std::make_shared<ShownPicture>();
  picture->order = order;
  picture->passes = core.getStats().getPassCount();
  picture->frameSize = frame.getSize();
  Pixel const part(order.max.x - order.min.x, order.max.y - order.min.y);
  if (order.max.x > picture->frameSize.x || order.max.y > picture->frameSize.y || part.x < 1 || part.y < 1)
    return picture;

  // Several of the picture's pixels for each on the screen look smooth; while others come soon, one has to do.
  bool const isRendering = bool(core.getStats().getProgress());
  float const ratio =
      std::min(float(part.x) / float(order.size.x), float(part.y) / float(order.size.y)) / (isRendering ? 1 : 2);
  constexpr float ROUNDING = 0.05f;  // sizes on the screen are whole numbers
  int const step = std::max(1, int(ratio + ROUNDING));
  FrameRegion const region{{order.min.x, picture->frameSize.y - order.max.y},
                           {order.max.x, picture->frameSize.y - order.min.y}};
  RegionPreview<Rgb> const preview = frame.readPreview(order.channel, step, getDisplayFlags(core), region);
  if (preview.count < 1) return picture;
  Pixel const read(preview.width, preview.height);
  picture->pixels =
      shrink(preview.pixels.data(), read, {std::min(order.size.x, read.x), std::min(order.size.y, read.y)});
  return picture;
}

PictureFetcher::PictureFetcher(IRenderingCore& core, Deliver deliver) : mCore(core), mDeliver(std::move(deliver)) {
  mThread = std::thread([this] { work(); });
}

PictureFetcher::~PictureFetcher() {
  {
    std::lock_guard guard(mMutex);
    mEnds = true;
  }
  mWaits.notify_one();
  mThread.join();
}

void PictureFetcher::order(PictureOrder const& order) {
  {
    std::lock_guard guard(mMutex);
    if (mOrder == order) return;
    mOrder = order;
    mIsStale = true;
  }
  mWaits.notify_one();
}

void PictureFetcher::refresh() {
  {
    std::lock_guard guard(mMutex);
    mIsStale = true;
  }
  mWaits.notify_one();
}

void PictureFetcher::readSettings() {
  {
    std::lock_guard guard(mMutex);
    mHasNewSettings = true;
  }
  mWaits.notify_one();
}

void PictureFetcher::work() {
  std::unique_lock lock(mMutex);
  while (true) {
    mWaits.wait(lock, [&] { return mIsStale || mHasNewSettings || mEnds; });
    if (mEnds) return;
    bool const hasNewSettings = std::exchange(mHasNewSettings, false);
    mIsStale = false;
    PictureOrder const order = mOrder;
    lock.unlock();
    try {
      // The core answers that its display has changed, which leads back here.
      if (hasNewSettings)
        mCore.reapplyPostProcessing();
      else if (order.size.x > 0 && order.size.y > 0)
        mDeliver(fetchPicture(mCore, order));
    } catch (std::exception const&) {
      // A channel that has just gone, or no memory for a moment: the former picture stays until the next change.
    }
    lock.lock();
  }
}

}
