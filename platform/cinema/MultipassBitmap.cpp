/*
 * Holds the pixels, layers and alpha channels of an image and moves rows of floats in and out of
 * it. The pixel buffer is reference-counted and a layer may share the one of its image, so cloning
 * and converting have to rewire such layers too. A row written by SetLine is stored in the
 * buffer's own format and then handed on to the mirror bitmap, if one is set. The image owns its
 * layers and channels, and the pointers it returns are borrowed.
 */
#include "cinema/MultipassBitmap.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <set>

#include "cinema/src/render/BitmapContent.h"

// Walks the layers from last to first and drops those whose IsSaved is false; a layer without that
// parameter counts as saved. The layers in the result still belong to the bitmap.
std::vector<SavedLayer> GetSavedLayers(BaseBitmap const& bitmap) {
  std::vector<SavedLayer> saved;
  std::set<std::string> taken;
  // Names are compared with punctuation and spaces turned into '_', so "a b" and "a_b" collide,
  // while the result keeps the original spelling. The cast is needed because ispunct is undefined
  // for negative values, which UTF-8 bytes can be.
  auto const take = [&](std::string name) {
    std::ranges::replace_if(
        name, [](char c) { return std::ispunct(UChar(c)) || c == ' '; }, '_');
    return taken.insert(name).second;
  };
  auto const& layers = ContentOf(bitmap).layers;
  for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer) {
    BaseContainer const& parameters = ContentOf(**layer).parameters;
    if (!parameters.GetBool(LayerParameter::IsSaved, true)) continue;
    const std::string wanted = parameters.GetString(LayerParameter::Name, "Layer").ToUtf8();
    std::string name = wanted;
    // A second "Diffuse" becomes "Diffuse 2", a third "Diffuse 3". The number is added to
    // `wanted`, since adding it to the last attempt would give "Diffuse 2 3".
    for (Int32 number = 2; !take(name); number++) name = wanted + " " + std::to_string(number);
    saved.push_back({layer->get(), name});
  }
  return saved;
}

MultipassBitmap::MultipassBitmap() = default;

MultipassBitmap* MultipassBitmap::Alloc(Int32 w, Int32 h, Int32 mode) {
  std::shared_ptr<PixelBuffer> pixels = PixelBuffer::Create(w, h, mode);
  if (!pixels) return nullptr;
  auto* bitmap = new MultipassBitmap;
  bitmap->mContent->pixels = std::move(pixels);
  return bitmap;
}

void MultipassBitmap::Free(MultipassBitmap*& bitmap) {
  delete bitmap;
  bitmap = nullptr;
}

MultipassBitmap* MultipassBitmap::GetClone() const {
  std::unique_ptr<MultipassBitmap> copy(new MultipassBitmap);
  if (!CopyTo(copy.get())) return nullptr;
  BitmapContent& content = *copy->mContent;
  for (auto const& layer : mContent->layers) {
    content.layers.emplace_back(layer->GetClone());
    if (!content.layers.back()) return nullptr;
    // A layer that shared the image's buffer must share the copy's buffer as well, or rows written
    // to the copy would not show in that layer.
    if (layer->mContent->pixels == mContent->pixels) content.layers.back()->mContent->pixels = content.pixels;
    if (layer.get() == mContent->selectedLayer) content.selectedLayer = content.layers.back().get();
  }
  content.parameters = mContent->parameters;
  copy->SetTempColorProfile(GetTempProfile());
  return copy.release();
}

Int32 MultipassBitmap::GetInfo(Int32 info) const {
  switch (info) {
    case 0:
      return GetWidth();
    case 1:
      return GetHeight();
    case 3:
      return mContent->pixels ? mContent->pixels->components : 0;
    default:
      return 0;
  }
}

// Takes floats in the bitmap's own component count. A row that runs over the right edge is cut: x
// = 90 and count = 20 in a width of 100 writes 10 pixels. A start outside of the image fails
// instead.
Bool MultipassBitmap::SetLine(Int32 x, Int32 row, Int32 count, void const* data, Int32 bits, Bool) {
  PixelBuffer* pixels = mContent->pixels.get();
  if (!pixels || !data || bits != 32 || x < 0 || row < 0 || row >= pixels->height || x >= pixels->width) return false;
  count = std::min(count, pixels->width - x);
  if (count < 1) return false;

  auto const* source = static_cast<Float32 const*>(data);
  if (pixels->componentBytes == 4) {
    std::memcpy(pixels->At(x, row), source, std::size_t(count) * pixels->pixelBytes);
  } else {
    // Other depths are converted from RGBA. A missing colour repeats the first component and a
    // missing alpha is 1, so a grey 0.5 becomes (0.5, 0.5, 0.5, 1).
    std::vector<Float32> rgba(std::size_t(count) * 4);
    for (Int32 i = 0; i < count; i++, source += pixels->components) {
      for (Int32 k = 0; k < 4; k++) { rgba[4 * i + k] = k < pixels->components ? source[k] : k < 3 ? source[0] : 1; }
    }
    pixels->WriteRow(x, row, count, rgba.data());
  }

  if (BaseBitmap* mirror = mContent->mirror) {
    std::vector<Float32> rgba(std::size_t(count) * 4);
    // Read back instead of reusing the input, so that the mirror gets the values as they were
    // stored.
    pixels->ReadRow(x, row, count, rgba.data());
    // Moves alpha to the front: (r, g, b, a) becomes (a, r, g, b).
    for (Int32 i = 0; i < count; i++) std::rotate(&rgba[4 * i], &rgba[4 * i + 3], &rgba[4 * i] + 4);
    mirror->WriteRow(x, row, count, rgba.data(), 16, ColourMode::RgbaFloat);
    mirror->Changed();
  }
  return true;
}

// Does not cut as SetLine does: a range that leaves the image returns with `data` untouched. The
// caller provides room for count times components floats.
void MultipassBitmap::GetLine(Int32 x, Int32 row, Int32 count, Float32* data) const {
  PixelBuffer const* pixels = mContent->pixels.get();
  if (!pixels || x < 0 || row < 0 || row >= pixels->height || count < 1 || count > pixels->width - x) return;
  std::vector<Float32> rgba(std::size_t(count) * 4);
  pixels->ReadRow(x, row, count, rgba.data());
  for (Int32 i = 0; i < count; i++) {
    for (Int32 k = 0; k < pixels->components; k++) *data++ = rgba[4 * i + k];
  }
}

Int32 MultipassBitmap::GetColourMode() const { return mContent->pixels ? mContent->pixels->mode : 0; }

Bool MultipassBitmap::SetColourMode(Int32 mode) {
  if (!mContent->pixels) return false;
  if (mode == mContent->pixels->mode) return true;
  std::shared_ptr<PixelBuffer> converted = mContent->pixels->Copy(mode);
  if (!converted) return false;
  // Must run before the image takes the new buffer, as the old pointer is what tells which layers
  // share it. If the conversion failed above, nothing has changed yet.
  for (auto const& layer : mContent->layers) {
    if (layer->mContent->pixels == mContent->pixels) layer->mContent->pixels = converted;
  }
  mContent->pixels = std::move(converted);
  return true;
}

Int32 MultipassBitmap::GetLayerCount() const { return Int32(mContent->layers.size()); }

MultipassBitmap* MultipassBitmap::GetLayer(Int32 index) const {
  return index >= 0 && index < GetLayerCount() ? mContent->layers[index].get() : nullptr;
}

MultipassBitmap* MultipassBitmap::AddLayer(MultipassBitmap* predecessor, Int32 mode, Bool hidden) {
  std::unique_ptr<MultipassBitmap> layer(Alloc(GetWidth(), GetHeight(), mode));
  if (!layer) return nullptr;
  MultipassBitmap* result = layer.get();
  result->SetParameter(LayerParameter::IsSaved, !hidden);

  auto& layers = mContent->layers;
  auto place = std::find_if(layers.begin(), layers.end(), [&](auto& known) { return known.get() == predecessor; });
  // With layers A and B, predecessor A gives A, new, B. An unknown predecessor puts the layer in
  // front, as null does.
  layers.insert(place == layers.end() ? layers.begin() : place + 1, std::move(layer));
  return result;
}

MultipassBitmap* MultipassBitmap::AddAlphaLayer(Int32 mode) {
  std::unique_ptr<MultipassBitmap> layer(Alloc(GetWidth(), GetHeight(), mode));
  if (!layer) return nullptr;
  MultipassBitmap* result = layer.get();
  mContent->channels.push_back(std::move(layer));
  return result;
}

MultipassBitmap* MultipassBitmap::FindLayer(Int32 userId, Int32 userSubId) const {
  for (auto const& layer : mContent->layers) {
    BaseContainer const& parameters = layer->mContent->parameters;
    if (parameters.GetInt32(LayerParameter::UserId) == userId &&
        parameters.GetInt32(LayerParameter::UserSubId) == userSubId) {
      return layer.get();
    }
  }
  return nullptr;
}

MultipassBitmap* MultipassBitmap::GetSelectedLayer() const { return mContent->selectedLayer; }

// The pointer is compared but not followed, so a layer of another image, or one nested deeper,
// just clears the selection.
void MultipassBitmap::SelectLayer(MultipassBitmap* layer) {
  auto const& layers = mContent->layers;
  const Bool known = std::any_of(layers.begin(), layers.end(), [&](auto& own) { return own.get() == layer; });
  mContent->selectedLayer = known ? layer : nullptr;
}

Bool MultipassBitmap::SetParameter(Int32 id, GeData const& value) {
  mContent->parameters.SetData(id, value);
  return true;
}
GeData MultipassBitmap::GetParameter(Int32 id) const { return mContent->parameters.GetData(id); }

ColorProfile const* MultipassBitmap::GetTempProfile() const { return mContent->tempProfile.get(); }

Bool MultipassBitmap::SetTempColorProfile(ColorProfile const* profile) {
  // The copy is made before the old profile is freed, so passing the bitmap's own profile works.
  mContent->tempProfile = profile ? std::make_unique<ColorProfile>(*profile) : nullptr;
  return true;
}
