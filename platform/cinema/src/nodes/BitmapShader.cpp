/*
 * Finds the picture file of a bitmap shader and samples it during a render. InitRender looks the
 * file up, loads it and copies the parameters into members; Output reads just these for each
 * point, until FreeRender lets the picture go. FindTexture also serves the size query, which needs
 * no render to be under way. Message lets the host collect and rename the file that the shader
 * names.
 */
#include "cinema/NetRender.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderImage.h"
#include "cinema/src/nodes/ShaderInputs.h"
#include "cinema/src/render/ImageFile.h"

namespace {
using namespace Table;
constexpr Int32 fileId = 1000, blurOffsetId = 1001068, blurScaleId = 1001069;

}

Filename FindTexture(Filename const& name, InitRenderStruct const& render) {
  // Without a document there are no settings, and the folder is then the path that the render
  // gives.
  BaseContainer const* settings = render.document ? render.document->GetSettingsInstance(2) : nullptr;
  constexpr Int32 assetFolderId = 50012;
  Filename folder = settings ? settings->GetFilename(assetFolderId) : Filename();
  if (!folder.IsSet()) folder = render.documentPath;
  Filename found;
  // The result is a place to read from, or a name that is not set when nothing was found; callers
  // test for that.
  return GenerateTexturePath(folder, name, folder, GetGlobalNetRenderService(), nullptr, found) ? found : Filename();
}

namespace {

class BitmapData : public ShaderData {
 public:
  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) override {
    BaseContainer const& data = *shader->GetDataInstance();
    // Cleared first, so that no picture of an earlier render stays when the file is now missing.
    mImage = nullptr;
    Filename const file = FindTexture(data.GetFilename(fileId), render);
    if (!file.IsSet()) return InitRenderResult::AssetMissing;
    mImage = ShaderImage::Load(file, data.GetInt32(2017));
    mThread = render.thread;
    mSmooth = data.GetInt32(1002) != 0;
    // Exposure counts in stops: 0 leaves the colours alone, 1 doubles them and -1 halves them.
    mExposure = std::exp2(data.GetFloat(2010));
    mBlurOffset = data.GetFloat(blurOffsetId);
    mBlurScale = data.GetFloat(blurScaleId);
    return mImage ? InitRenderResult::Ok : InitRenderResult::AssetMissing;
  }
  void FreeRender(BaseShader*) override { mImage = nullptr; }
  Vector Output(BaseShader*, ChannelData* point) override {
    // A point is black when there is no picture or the wait for it fails. The wait gets the
    // render's thread from InitRender.
    if (!mImage || !mImage->WaitFor(mThread)) return {};
    // A width in u and v alone stands for light from many places. Who measures slopes looks at places side by side,
    // gives a radius in all directions and wants every detail.
    Bool const isBlurred = mBlurOffset != 0 || mBlurScale != 0;
    // With a scale of 0.5, an offset of 0.01 and a picture 800 high, the factor is 1 + 0.5 + 0.01
    // * 800 / 8 = 2.5. The scale works alike for all pictures, while the offset counts for more
    // the higher the picture is.
    Float const blur = isBlurred ? 1 + mBlurScale + mBlurOffset * mImage->GetHeight() / 8 : 1;
    // A delta with a z part gets width zero, which keeps the full detail, unless the user has set
    // a blur: that applies to every caller.
    Vector const width = point->delta.z == 0 || isBlurred ? point->delta * blur : Vector();
    return mImage->Sample(point->position, width, mSmooth) * mExposure;
  }
  Int32 GetRenderInfo(BaseShader*) override { return ShaderInfo::BitmapShader; }
  Bool GetGLImageSize(BaseShader* shader, BaseDocument* document, Int32, Bool, Int32* width, Int32* height) override {
    // Looks the file up anew, as mImage is there during a render alone, and reads its size without
    // loading a ShaderImage.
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
      // Other files stay as they are. The count tells the sender of the message how many names
      // were replaced.
      if (file == change.oldName) {
        parameters.SetFilename(fileId, change.newName);
        ++change.changes;
      }
    }
    return true;
  }

 private:
  // Set between InitRender and FreeRender, if the file was found and loaded.
  std::shared_ptr<ShaderImage const> mImage;
  BaseThread const* mThread = nullptr;  // renders until FreeRender; may be null
  Bool mSmooth = false;
  Float mExposure = 1, mBlurOffset = 0, mBlurScale = 0;
};

// InitRender reads these values by the same ids, so a change of an id belongs in both places. The
// presets are neutral: an exposure of 0 gives the factor 1, and two blurs of 0 turn the blur off.
constexpr Parameter bitmapParameters[] = {P(fileId, Parameter::File, "File"),
                                          I(1002, 1, "Sampling", "None|Linear"),
                                          R(2010, 0, "Exposure"),
                                          R(2011, 0),
                                          I(2017, 0, "Colour Profile", "Embedded|Linear|sRGB"),
                                          R(blurOffsetId, 0, "Blur Offset"),
                                          R(blurScaleId, 0, "Blur Scale")};
}

void RegisterBitmapShader() {
  RegisterHostNode({.type = NodeType::BitmapShader,
                    .base = NodeType::Shader,
                    .name = "Bitmap",
                    .parameters = bitmapParameters,
                    .alloc = Make<BitmapData>});
}
