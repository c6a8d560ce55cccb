#include "tintora/TextureImage.h"

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

#include <cmath>
#include <unordered_map>

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

constexpr int64_t MAX_TEXELS = int64_t(1) << 31;

float srgbToLinear(float v) { return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); }
float linearToSrgb(float v) { return v <= 0.0031308f ? v * 12.92f : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f; }
float toLinear(float v, Optional<float> const& gamma) {
  return gamma ? std::pow(std::max(v, 0.f), *gamma) : srgbToLinear(v);
}

// The bytes of a source, wherever they lie.
std::vector<uint8_t> readAll(IDataSource const& source) {
  auto stream = source.openForReading();
  if (!stream) throw Exception("the file cannot be opened");
  std::vector<uint8_t> bytes;
  uint8_t block[65536];
  while (int64_t count = stream->read(block, sizeof block)) {
    if (count < 0) throw Exception("the file cannot be read");
    bytes.insert(bytes.end(), block, block + count);
  }
  if (bytes.empty()) throw Exception("the file is empty");
  return bytes;
}

std::unique_ptr<OIIO::ImageInput> openImage(std::string const& name, OIIO::Filesystem::IOMemReader& memory) {
  OIIO::ImageSpec config;
  config["oiio:UnassociatedAlpha"] = 1;
  auto input = OIIO::ImageInput::open(name, &config, &memory);
  // Formats that only read real files are opened by their path.
  if (!input) {
    OIIO::geterror();
    input = OIIO::ImageInput::open(name, &config);
  }
  return input;
}

}

SharedPtr<TextureImage> TextureImage::load(IDataSource const& source, Optional<float> gamma) {
  struct Entry {
    std::mutex mutex;
    WeakPtr<TextureImage> image;
  };
  static std::mutex mutex;
  static std::unordered_map<uint64_t, std::shared_ptr<Entry>> cache;

  HashBuilder key;
  key.add(source.getCacheKey().getHash()).add(uint64_t(source.getTimeStamp().value_or(int64_t(0))));
  key.add(gamma ? std::bit_cast<uint32_t>(*gamma) : ~uint64_t(0));
  std::shared_ptr<Entry> entry;
  {
    std::lock_guard lock(mutex);
    std::erase_if(cache, [](auto const& item) { return item.second.use_count() == 1 && !item.second->image.lock(); });
    auto& slot = cache[key.value];
    if (!slot) slot = std::make_shared<Entry>();
    entry = slot;
  }
  // Several maps may ask for one image at once: the first reads it, the others wait.
  std::lock_guard lock(entry->mutex);
  if (auto known = entry->image.lock()) return known;
  auto image = makeSharedPtr<TextureImage>();
  try {
    image->read(source, gamma);
  } catch (std::exception const& problem) {
    image->error = source.getDescription() + ": " + String::fromUtf8(problem.what());
    image->mLevels.clear();
    image->width = image->height = 0;
  }
  entry->image = image;
  return image;
}

void TextureImage::read(IDataSource const& source, Optional<float> gamma) {
  // Open the image and look at its size before anything is allocated for it.
  std::vector<uint8_t> bytes = readAll(source);
  OIIO::Filesystem::IOMemReader memory(bytes.data(), bytes.size());
  auto input = openImage(source.getDescription().toUtf8(), memory);
  if (!input) throw Exception(("not a readable image: " + OIIO::geterror()).c_str());
  OIIO::ImageSpec const spec = input->spec();
  if (spec.width < 1 || spec.height < 1 || spec.nchannels < 1 || int64_t(spec.width) * spec.height > MAX_TEXELS)
    throw Exception("the image has no usable size");
  bool isInteger = spec.format.basetype == OIIO::TypeDesc::UINT8;
  if (!isInteger && !gamma && !spec.format.is_floating_point()) gamma = {};
  bool isLinear = !gamma && spec.format.is_floating_point();

  // Read colour and alpha; a single channel is grey.
  int channels = std::min(spec.nchannels, 4);
  int64_t texels = int64_t(spec.width) * spec.height;
  int alpha = spec.alpha_channel >= 0 && spec.alpha_channel < channels ? spec.alpha_channel : -1;
  int colors = alpha >= 0 ? alpha : std::min(channels, 3);
  if (colors < 1) colors = 1;
  auto place = [&](int64_t i) {
    int64_t row = i / spec.width;
    return (spec.height - 1 - row) * spec.width + i % spec.width;
  };
  width = spec.width;
  height = spec.height;
  for (int i = 0; i < 256; ++i) mDecode[i] = toLinear(i / 255.f, gamma);
  if (isInteger) {
    std::vector<uint8_t> raw(texels * channels);
    if (!input->read_image(0, 0, 0, channels, OIIO::TypeDesc::UINT8, raw.data()))
      throw Exception(input->geterror().c_str());
    mBytes.resize(texels);
    for (int64_t i = 0; i < texels; ++i) {
      uint8_t const* from = &raw[i * channels];
      Texel8& to = mBytes[place(i)];
      for (int c = 0; c < 3; ++c) to.v[c] = from[c < colors ? c : colors == 1 ? 0 : colors - 1];
      to.v[3] = alpha >= 0 ? from[alpha] : 255;
    }
  } else {
    std::vector<float> raw(texels * channels);
    if (!input->read_image(0, 0, 0, channels, OIIO::TypeDesc::FLOAT, raw.data()))
      throw Exception(input->geterror().c_str());
    mHalves.resize(texels);
    for (int64_t i = 0; i < texels; ++i) {
      float const* from = &raw[i * channels];
      Texel16& to = mHalves[place(i)];
      for (int c = 0; c < 3; ++c) {
        float v = from[c < colors ? c : colors == 1 ? 0 : colors - 1];
        to.v[c] = std::clamp(MapMath::finite(isLinear ? v : toLinear(v, gamma)), -65504.f, 65504.f);
      }
      to.v[3] = alpha >= 0 ? MapMath::clamp01(from[alpha]) : 1;
    }
  }
  buildLevels(gamma);
}

// Halves the image until one texel is left. Every texel is the mean of the texels that it covers.
void TextureImage::buildLevels(Optional<float> gamma) {
  mLevels.push_back({width, height, 0});
  int64_t total = int64_t(width) * height;
  while (mLevels.back().width > 1 || mLevels.back().height > 1) {
    Level const& last = mLevels.back();
    mLevels.push_back({std::max(last.width / 2, 1), std::max(last.height / 2, 1), total});
    total += int64_t(mLevels.back().width) * mLevels.back().height;
  }
  mBytes.empty() ? mHalves.resize(total) : mBytes.resize(total);

  // Encodes linear values back to bytes by a table fine enough for the darkest steps.
  std::vector<uint8_t> encode;
  if (!mBytes.empty()) {
    encode.resize(4096 + 1);
    for (int i = 0; i <= 4096; ++i) {
      float v = (i / 4096.f) * (i / 4096.f), coded = gamma ? std::pow(v, 1 / std::max(*gamma, 0.01f)) : linearToSrgb(v);
      encode[i] = uint8_t(MapMath::clamp01(coded) * 255 + 0.5f);
    }
  }
  for (size_t l = 1; l < mLevels.size(); ++l) {
    Level const &from = mLevels[l - 1], &to = mLevels[l];
    int stepX = from.width > 1 ? 2 : 1, stepY = from.height > 1 ? 2 : 1;
    for (int y = 0; y < to.height; ++y)
      for (int x = 0; x < to.width; ++x) {
        // An odd row or column at the end belongs to the last texel.
        int endX = x == to.width - 1 ? from.width : (x + 1) * stepX;
        int endY = y == to.height - 1 ? from.height : (y + 1) * stepY;
        float sum[4] = {};
        int count = 0;
        for (int j = y * stepY; j < endY; ++j)
          for (int i = x * stepX; i < endX; ++i, ++count) {
            RgbAlpha texel = fetch(from, i, j);
            sum[0] += texel.r, sum[1] += texel.g, sum[2] += texel.b, sum[3] += texel.a;
          }
        int64_t at = to.start + int64_t(y) * to.width + x;
        for (int c = 0; c < 4; ++c) {
          float mean = sum[c] / float(count);
          if (mBytes.empty())
            mHalves[at].v[c] = mean;
          else
            mBytes[at].v[c] =
                c == 3 ? uint8_t(mean * 255 + 0.5f) : encode[int(std::sqrt(MapMath::clamp01(mean)) * 4096 + 0.5f)];
        }
      }
  }
}

RgbAlpha TextureImage::fetch(Level const& level, int x, int y) const {
  int64_t at = level.start + int64_t(y) * level.width + x;
  if (!mBytes.empty()) {
    uint8_t const* v = mBytes[at].v;
    return {{mDecode[v[0]], mDecode[v[1]], mDecode[v[2]]}, float(v[3]) * (1 / 255.f)};
  }
  Imath::half const* v = mHalves[at].v;
  return {{v[0], v[1], v[2]}, v[3]};
}

RgbAlpha TextureImage::sampleLevel(Level const& level, float u, float v, Wrap wrap) const {
  float x = u * float(level.width) - 0.5f, y = v * float(level.height) - 0.5f;
  float fx = std::floor(x), fy = std::floor(y);
  auto neighbour = [](int i, int count, bool around) {
    if (i < 0) return around ? count - 1 : 0;
    return i < count ? i : around ? 0 : count - 1;
  };
  int x0 = neighbour(int(fx), level.width, wrap.u), x1 = neighbour(int(fx) + 1, level.width, wrap.u);
  int y0 = neighbour(int(fy), level.height, wrap.v), y1 = neighbour(int(fy) + 1, level.height, wrap.v);
  RgbAlpha lower = MapMath::mix(fetch(level, x0, y0), fetch(level, x1, y0), x - fx);
  RgbAlpha upper = MapMath::mix(fetch(level, x0, y1), fetch(level, x1, y1), x - fx);
  return MapMath::mix(lower, upper, y - fy);
}

float TextureImage::getLevel(float size) const {
  float texels = size * float(std::max(width, height));
  return texels > 1 ? std::min(std::log2(texels), float(mLevels.size() - 1)) : 0;
}

int TextureImage::getLevelWidth(float size) const { return mLevels[int(getLevel(size))].width; }

RgbAlpha TextureImage::sample(float u, float v, float size, Wrap wrap) const {
  float level = getLevel(size);
  int lower = int(level);
  RgbAlpha fine = sampleLevel(mLevels[lower], u, v, wrap);
  if (level == float(lower)) return fine;
  return MapMath::mix(fine, sampleLevel(mLevels[lower + 1], u, v, wrap), level - float(lower));
}

RgbAlpha TextureImage::sampleNearest(float u, float v) const {
  int x = std::clamp(int(u * float(width)), 0, width - 1), y = std::clamp(int(v * float(height)), 0, height - 1);
  return fetch(mLevels[0], x, y);
}

RgbAlpha TextureImage::sampleCubic(float u, float v, Wrap wrap) const {
  // A cubic B-spline from four bilinear look-ups placed by its weights.
  float x = u * float(width) - 0.5f, y = v * float(height) - 0.5f;
  auto split = [](float t, float(&at)[2], float(&weight)[2]) {
    float base = std::floor(t), f = t - base, g = 1 - f;
    float w0 = g * g * g / 6, w1 = (4 - 3 * f * f * (2 - f)) / 6, w3 = f * f * f / 6, w2 = 1 - w0 - w1 - w3;
    weight[0] = w0 + w1, weight[1] = w2 + w3;
    at[0] = base - 1 + w1 / weight[0], at[1] = base + 1 + w3 / weight[1];
  };
  float atX[2], atY[2], wX[2], wY[2];
  split(x, atX, wX);
  split(y, atY, wY);
  auto inside = [](float t, float count, bool around) {
    float p = (t + 0.5f) / count;
    return around ? p - std::floor(p) : MapMath::clamp01(p);
  };
  RgbAlpha rows[2];
  for (int j = 0; j < 2; ++j) {
    float t = inside(atY[j], float(height), wrap.v);
    rows[j] = MapMath::mix(sampleLevel(mLevels[0], inside(atX[0], float(width), wrap.u), t, wrap),
                           sampleLevel(mLevels[0], inside(atX[1], float(width), wrap.u), t, wrap), wX[1]);
  }
  return MapMath::mix(rows[0], rows[1], wY[1]);
}

}
