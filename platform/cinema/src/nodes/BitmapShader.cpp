#include <array>
#include <cerrno>
#include <map>

#include "cinema/BaseBitmap.h"
#include "cinema/ColorProfile.h"
#include "cinema/Memory.h"
#include "cinema/NetRender.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"
#include "cinema/src/render/ImageFile.h"

namespace {
using namespace Table;
constexpr Int32 fileId = 1000;

// An image ready for sampling. Bytes stay bytes and become linear through a table.
class Texture {
 public:
  Texture(BaseBitmap const& bitmap, Bool linear) : mWidth(bitmap.GetWidth()), mHeight(bitmap.GetHeight()) {
    constexpr Int32 deepestByteImage = 32;
    std::size_t const size = std::size_t(mWidth) * mHeight * 3;
    Bool const isBytes = bitmap.GetDepth() <= deepestByteImage;
    isBytes ? mBytes.resize(size) : mFloats.resize(size);
    for (Int32 i = 0; i < 256; ++i) mCurve[i] = Float32(Linear({i / 255.0, 0, 0}, linear).x);

    std::vector<Float32> row(std::size_t(mWidth) * 4);
    for (Int32 y = 0; y < mHeight; ++y) {
      bitmap.ReadRow(0, y, mWidth, row.data());
      for (Int32 x = 0; x < mWidth; ++x) {
        std::size_t const to = (std::size_t(y) * mWidth + x) * 3;
        Vector const colour(row[4 * x], row[4 * x + 1], row[4 * x + 2]);
        if (isBytes) {
          mBytes[to] = Byte(colour.x), mBytes[to + 1] = Byte(colour.y), mBytes[to + 2] = Byte(colour.z);
        } else {
          Vector const light = Linear(colour, linear);
          mFloats[to] = Float32(light.x), mFloats[to + 1] = Float32(light.y), mFloats[to + 2] = Float32(light.z);
        }
      }
    }
  }

  // u and v repeat, v = 0 is the top.
  Vector Sample(Float u, Float v, Bool smooth) const {
    if (!std::isfinite(u) || !std::isfinite(v)) return {};
    Float const x = (u - std::floor(u)) * mWidth, y = (v - std::floor(v)) * mHeight;
    if (!smooth) return Pixel(Int32(x), Int32(y));
    Float const left = std::floor(x - 0.5), top = std::floor(y - 0.5), right = x - 0.5 - left, down = y - 0.5 - top;
    Int32 const l = Int32(left), t = Int32(top);
    Vector const above = Pixel(l, t) * (1 - right) + Pixel(l + 1, t) * right;
    Vector const below = Pixel(l, t + 1) * (1 - right) + Pixel(l + 1, t + 1) * right;
    return above * (1 - down) + below * down;
  }

 private:
  static UChar Byte(Float v) { return UChar(std::lround(std::clamp(v, 0.0, 1.0) * 255)); }
  static Vector Linear(Vector const& c, Bool linear) { return linear ? c : TransformColor(c, SrgbToLinear); }
  Vector Pixel(Int32 x, Int32 y) const {
    std::size_t const at = (std::size_t((y + mHeight) % mHeight) * mWidth + (x + mWidth) % mWidth) * 3;
    if (!mBytes.empty()) return {mCurve[mBytes[at]], mCurve[mBytes[at + 1]], mCurve[mBytes[at + 2]]};
    return {mFloats[at], mFloats[at + 1], mFloats[at + 2]};
  }

  Int32 mWidth, mHeight;
  std::array<Float32, 256> mCurve;
  std::vector<UChar> mBytes;
  std::vector<Float32> mFloats;
};

// Shaders that show the same file share its pixels while one of them is in use.
std::shared_ptr<Texture const> LoadTexture(Filename const& file, Int32 profile) {
  enum : Int32 { FilesOwn, AlwaysLinear };
  static std::mutex mutex;
  static std::map<std::pair<std::string, Int32>, std::weak_ptr<Texture const>> loaded;
  std::lock_guard const lock(mutex);
  std::weak_ptr<Texture const>& place = loaded[{file.GetString().ToUtf8(), profile}];
  if (auto texture = place.lock()) return texture;

  AutoAlloc<BaseBitmap> bitmap;
  std::shared_ptr<Texture const> texture;
  errno = 0;
  Bool const isRead = bitmap && bitmap->Init(file) == 1;
  if (!isRead && errno == ENOMEM) CountMemoryFailure();
  if (isRead && bitmap->GetWidth() > 0 && bitmap->GetHeight() > 0) {
    ColorProfile const* own = bitmap->GetProfile();
    texture =
        std::make_shared<Texture>(*bitmap, profile == AlwaysLinear || (profile == FilesOwn && own && own->IsLinear()));
  }
  place = texture;
  return texture;
}

}

Filename FindTexture(Filename const& name, InitRenderStruct const& render) {
  BaseContainer const* settings = render.document ? render.document->GetSettingsInstance(2) : nullptr;
  constexpr Int32 assetFolderId = 50012;
  Filename folder = settings ? settings->GetFilename(assetFolderId) : Filename();
  if (!folder.IsSet()) folder = render.documentPath;
  Filename found;
  return GenerateTexturePath(folder, name, folder, GetGlobalNetRenderService(), nullptr, found) ? found : Filename();
}

namespace {

class BitmapData : public ShaderData {
 public:
  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) override {
    BaseContainer const& data = *shader->GetDataInstance();
    mTexture = nullptr;
    Filename const file = FindTexture(data.GetFilename(fileId), render);
    if (!file.IsSet()) return InitRenderResult::AssetMissing;
    mTexture = LoadTexture(file, data.GetInt32(2017));
    mSmooth = data.GetInt32(1002) != 0;
    mExposure = std::exp2(data.GetFloat(2010));
    return mTexture ? InitRenderResult::Ok : InitRenderResult::AssetMissing;
  }
  void FreeRender(BaseShader*) override { mTexture = nullptr; }
  Vector Output(BaseShader*, ChannelData* point) override {
    return mTexture ? mTexture->Sample(point->position.x, point->position.y, mSmooth) * mExposure : Vector();
  }
  Int32 GetRenderInfo(BaseShader*) override { return ShaderInfo::BitmapShader; }
  Bool GetGLImageSize(BaseShader* shader, BaseDocument* document, Int32, Bool, Int32* width, Int32* height) override {
    Filename const file = FindTexture(shader->GetDataInstance()->GetFilename(fileId), InitRenderStruct(document));
    return file.IsSet() && ReadImageSize(file, *width, *height);
  }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    BaseContainer& parameters = *static_cast<BaseList2D*>(node)->GetDataInstance();
    Filename const file = parameters.GetFilename(fileId);
    if (type == NodeMessage::CollectAssets && data && file.IsSet())
      static_cast<AssetData*>(data)->Add(file, node, fileId, false, -1, {}, {});
    if (type == NodeMessage::RenameAsset && data) {
      auto& change = *static_cast<RenameTextureMessage*>(data);
      if (file == change.oldName) {
        parameters.SetFilename(fileId, change.newName);
        ++change.changes;
      }
    }
    return true;
  }

 private:
  std::shared_ptr<Texture const> mTexture;
  Bool mSmooth = false;
  Float mExposure = 1;
};

constexpr Parameter bitmapParameters[] = {P(fileId, Parameter::File, "File"), I(1002, 1, "Sampling", "None|Linear"),
                                          R(2010, 0, "Exposure"), R(2011, 0),
                                          I(2017, 0, "Colour Profile", "Embedded|Linear|sRGB")};
}

void RegisterBitmapShader() {
  RegisterHostNode({.type = NodeType::BitmapShader,
                    .base = NodeType::Shader,
                    .name = "Bitmap",
                    .parameters = bitmapParameters,
                    .alloc = Make<BitmapData>});
}
