/*
 * Finds or builds the OpenGL program of a material and rasterises triangles with it into a
 * ShadedPicture. DrawWithProgram leads the way: FindProgram gets a program with this material's
 * values, Placement measures the corners and makes the projection, Canvas clears the rectangle
 * they cover, Scene uploads corners and then lights, and AddTo reads the pixels back and mixes in
 * the nearer ones. gPrograms, gCanvas and gScene outlive a single draw, so programs and buffers
 * are used again. Materials with equal keys share one program, so its values hold only until the
 * next material asks for it.
 */
#include "cinema/src/views/MaterialDrawing.h"

#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

#include <algorithm>
#include <limits>
#include <memory>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/MaterialData.h"
#include "cinema/src/render/SceneColour.h"
#include "cinema/src/views/GlContext.h"
#include "cinema/src/views/GlProgram.h"

// Programs

namespace {

constexpr Int32 FirstApiWithoutPrograms = 22000;

// Materials of one type and identity share their program.
struct ProgramKey {
  // Part of the key so that equal identity bytes from two material types don't lead to one
  // program.
  Int32 type;
  UInt32 flags;
  std::vector<UChar> identity;
  auto operator<=>(ProgramKey const&) const = default;
};
// Owns the programs. Pointers handed out stay valid while the map grows, until EndMaterialPrograms
// clears it.
std::map<ProgramKey, std::unique_ptr<GlProgramFactory>> gPrograms;

}

// Asks the plug-in for the material's identity and finds the program under it, or has the plug-in
// fill a new one. Null comes back without a material or its data, from host version 22000 on, or
// when the plug-in doesn't return 1 and set used.
GlProgramFactory* GetMaterialProgram(BaseMaterial* material, BaseDraw* view, Int32 textureSize) {
  auto* const data =
      material && GetApiVersion() < FirstApiWithoutPrograms ? material->GetNodeData<MaterialData>() : nullptr;
  if (!data) return nullptr;
  constexpr Int32 Done = 1;
  GlIdentity identity;
  GlGetIdentity asked{&identity, 0, false};
  if (data->GlMessage(material, GL_GET_IDENTITY, &asked) != Done || !asked.used) return nullptr;

  std::unique_ptr<GlProgramFactory>& program = gPrograms[{material->GetType(), asked.flags, identity.bytes}];
  // A new key has just put in a null pointer, so uniforms, code and description are asked for once
  // per key, from the first material that has it.
  if (!program) {
    program = std::make_unique<GlProgramFactory>();
    GlAddUniformParametersMsg uniforms{program.get(), 0, 0};
    GlAddProgramCodeMsg code{program.get(), 0, 0};
    GlInitDescriptionMsg description{program.get(), 0, 0};
    data->GlMessage(material, GL_ADD_UNIFORMS, &uniforms);
    data->GlMessage(material, GL_ADD_CODE, &code);
    data->GlMessage(material, GL_INIT_DESCRIPTION, &description);
  }
  // Goes before the message: what this material doesn't set must not stay from the one drawn
  // before.
  program->GetProgram().Forget();
  GlSetUniformParametersMsg values{view, material->GetDocument(), material, program.get(), textureSize, 1, 0, 0};
  data->GlMessage(material, GL_SET_UNIFORMS, &values);
  return program.get();
}

void EndMaterialPrograms() { gPrograms.clear(); }

// Pictures

ShadedPicture::ShadedPicture(Int32 width, Int32 height, Vector const& background)
    : width(width),
      height(height),
      colors(std::size_t(width) * height, background),
      alphas(colors.size()),
      depths(colors.size(), std::numeric_limits<Float32>::infinity()) {}

namespace {

struct Rectangle {
  Int32 left, top, right, bottom;  // right and bottom are outside
  Int32 GetWidth() const { return right - left; }
  Int32 GetHeight() const { return bottom - top; }
};

// What OpenGL draws into: colours and distances, as large as the largest picture so far.
class Canvas {
 public:
  void Clear(Int32 width, Int32 height, Rectangle const& part) {
    // Each side grows by itself and never shrinks: 800 x 600 followed by 600 x 900 gives 800 x
    // 900. The viewport below still takes the size of the current picture, which lies in the
    // corner at 0, 0.
    if (width > mWidth || height > mHeight) Create(std::max(width, mWidth), std::max(height, mHeight));
    glBindFramebuffer(GL_FRAMEBUFFER, mFrame);
    glViewport(0, 0, width, height);
    glEnable(GL_SCISSOR_TEST);
    // Limits both the clearing and the later drawing to the part that AddTo reads back.
    glScissor(part.left, part.top, part.GetWidth(), part.GetHeight());
    constexpr Float32 Nothing[4] = {}, Nearest = 1;
    glClearBufferfv(GL_COLOR, 0, Nothing);
    glClearBufferfv(GL_COLOR, 1, Nothing);
    // 1 is the far end of the depth range, so the first surface at a pixel passes the depth test.
    glClearBufferfv(GL_DEPTH, 0, &Nearest);
    glEnable(GL_DEPTH_TEST);
  }

  // Reads from the framebuffer that Clear has bound. The number of components must fit the format,
  // 4 for GL_RGBA and 1 for GL_RED, because it alone sizes the memory OpenGL writes to.
  std::vector<Float32> Read(Int32 buffer, Int32 format, Int32 components, Rectangle const& part) const {
    std::vector<Float32> pixels(std::size_t(part.GetWidth()) * part.GetHeight() * components);
    glReadBuffer(GL_COLOR_ATTACHMENT0 + buffer);
    glReadPixels(part.left, part.top, part.GetWidth(), part.GetHeight(), format, GL_FLOAT, pixels.data());
    return pixels;
  }

 private:
  void Create(Int32 width, Int32 height) {
    mWidth = width, mHeight = height;
    if (!mFrame) glGenFramebuffers(1, &mFrame);
    glBindFramebuffer(GL_FRAMEBUFFER, mFrame);
    // The names are 0 the first time, which OpenGL ignores. Old pixels are lost here, so Clear
    // creates before it clears.
    glDeleteRenderbuffers(3, mBuffers);
    glGenRenderbuffers(3, mBuffers);
    constexpr std::pair<UInt32, UInt32> Uses[] = {{GL_RGBA32F, GL_COLOR_ATTACHMENT0},
                                                  {GL_R32F, GL_COLOR_ATTACHMENT1},
                                                  {GL_DEPTH_COMPONENT32F, GL_DEPTH_ATTACHMENT}};
    for (Int32 i = 0; i < 3; ++i) {
      glBindRenderbuffer(GL_RENDERBUFFER, mBuffers[i]);
      glRenderbufferStorage(GL_RENDERBUFFER, Uses[i].first, width, height);
      glFramebufferRenderbuffer(GL_FRAMEBUFFER, Uses[i].second, GL_RENDERBUFFER, mBuffers[i]);
    }
    // Output 0 of the fragment program goes to the colours and output 1 to the distances, the same
    // numbers that Read takes as its buffer.
    constexpr UInt32 Drawn[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
    glDrawBuffers(2, Drawn);
  }

  Int32 mWidth = 0, mHeight = 0;
  UInt32 mFrame = 0, mBuffers[3] = {};
};

// A corner as the vertex program takes it.
struct Corner {
  maxon::Vec3<Float32> seen, position, normal;
  Float32 u, v;
};

// The corners in one buffer, and the lights in a texture: four texels for each.
class Scene {
 public:
  // Has to run before the lights are loaded, since its first call also creates their texture.
  void Load(std::span<Corner const> corners) {
    if (!mArray) Create();
    glBindVertexArray(mArray);
    glBindBuffer(GL_ARRAY_BUFFER, mCorners);
    glBufferData(GL_ARRAY_BUFFER, corners.size_bytes(), corners.data(), GL_STREAM_DRAW);
  }
  // Each light is a row of four texels, with a single number in the fourth place of the first
  // three. Without lights the old texels stay, and light_count = 0 tells the program so.
  void Load(std::span<ViewLight const> lights) {
    std::vector<Float32> texels;
    for (ViewLight const& light : lights) {
      auto const add = [&texels](Vector const& v, Float last) {
        texels.insert(texels.end(), {Float32(v.x), Float32(v.y), Float32(v.z), Float32(last)});
      };
      add(light.color, light.falloff);
      add(light.position, light.kind);
      add(light.direction, light.innerCosine);
      add({light.outerCosine, 0, 0}, 0);
    }
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, mLights);
    if (!lights.empty())
      glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, 4, Int32(lights.size()), 0, GL_RGBA, GL_FLOAT, texels.data());
  }

 private:
  void Create() {
    glGenVertexArrays(1, &mArray);
    glGenBuffers(1, &mCorners);
    glGenTextures(1, &mLights);
    glBindVertexArray(mArray);
    glBindBuffer(GL_ARRAY_BUFFER, mCorners);
    // The place in this list is the attribute's number. u and v are read as one attribute of two
    // numbers, so v must directly follow u in Corner.
    constexpr std::pair<Int32, std::size_t> Parts[] = {{3, offsetof(Corner, seen)},
                                                       {3, offsetof(Corner, position)},
                                                       {3, offsetof(Corner, normal)},
                                                       {2, offsetof(Corner, u)}};
    for (UInt32 i = 0; i < 4; ++i) {
      glEnableVertexAttribArray(i);
      glVertexAttribPointer(i, Parts[i].first, GL_FLOAT, false, sizeof(Corner),
                            reinterpret_cast<void*>(Parts[i].second));
    }
    glBindTexture(GL_TEXTURE_2D, mLights);
    // The texture has one level only, and OpenGL's default filter would want smaller ones. Nearest
    // also keeps the numbers of neighbouring lights from being mixed.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  }

  UInt32 mArray = 0, mCorners = 0, mLights = 0;
};

// Both hold names of 0 and call OpenGL only when first used, so they can exist before a context
// does.
Canvas gCanvas;
Scene gScene;

// The object in a view: its corners from the camera, how they come to pixels, and which of these it may cover.
struct Placement {
  std::vector<Corner> corners;
  Rectangle part;
  Float32 projection[16] = {};

  // part starts with its sides swapped, so it counts as invisible if the constructor returns
  // early.
  Placement(BaseView::Projection const& view, std::span<ViewCorner const> triangles, Int32 width, Int32 height)
      : part{width, height, 0, 0} {
    Float nearest = std::numeric_limits<Float>::max(), farthest = -nearest;
    Float left = nearest, top = nearest, right = -nearest, bottom = -nearest;
    corners.reserve(triangles.size());
    for (ViewCorner const& corner : triangles) {
      using Small = maxon::Vec3<Float32>;
      Vector const seen = view.toCamera * corner.position, pixel = view.ToScreen(corner.position);
      corners.push_back(
          {Small(seen), Small(corner.position), Small(corner.normal), Float32(corner.u), Float32(corner.v)});
      nearest = std::min(nearest, seen.z), farthest = std::max(farthest, seen.z);
      left = std::min(left, pixel.x), right = std::max(right, pixel.x);
      top = std::min(top, pixel.y), bottom = std::max(bottom, pixel.y);
    }
    // Keeps the depth range from being empty when the object is flat and faces the camera: at
    // distance 100 it becomes about 99.9 to 100.1.
    Float const room = std::max(std::abs(farthest), std::abs(nearest)) * 1e-3 + 1e-6;
    farthest += room, nearest -= room;
    // What reaches behind the camera may be anywhere.
    if (!view.parallel && nearest <= 0) {
      // The perspective formula needs a nearest above 0. With a farthest of 100 this gives 0.001.
      // If farthest isn't above 0 either, the test below leaves part empty.
      nearest = farthest * 1e-5;
      left = top = 0, right = width, bottom = height;
    }
    if (farthest <= nearest) return;
    // Rounds outwards, so 10.2 to 12.7 becomes columns 10 to 13, the last one outside. An object
    // wholly beside the picture is clamped to a width or height of 0.
    part = {Int32(std::clamp(std::floor(left), 0.0, Float(width))),
            Int32(std::clamp(std::floor(top), 0.0, Float(height))),
            Int32(std::clamp(std::ceil(right), 0.0, Float(width))),
            Int32(std::clamp(std::ceil(bottom), 0.0, Float(height)))};

    // Column by column. The first row of OpenGL's picture is the top one of ours.
    Float const depth = farthest - nearest, shiftX = 2 * view.centreX / width - 1,
                shiftY = 2 * view.centreY / height - 1;
    // With 400 pixels per unit and a width of 800 the factor is 1: a point 1 to the right at
    // distance 1 lands on the right edge if the centre is at 400.
    projection[0] = Float32(2 * view.pixelsPerUnit / width);
    projection[5] = Float32(-2 * view.pixelsPerUnit / height);
    Int32 const shifted = view.parallel ? 12 : 8;  // by the distance in perspective
    projection[shifted] = Float32(shiftX);
    projection[shifted + 1] = Float32(shiftY);
    projection[shifted + 3] = 1;
    // Maps nearest to -1 and farthest to 1. For 1 and 3 in perspective the two numbers are 2 and
    // -3: distance 1 gives (2 - 3) / 1 = -1, distance 3 gives (6 - 3) / 3 = 1.
    projection[10] = Float32((view.parallel ? 2 : farthest + nearest) / depth);
    projection[14] = Float32((view.parallel ? -(farthest + nearest) : -2 * farthest * nearest) / depth);
  }
  Bool IsVisible() const { return part.GetWidth() > 0 && part.GetHeight() > 0; }
};

// What is nearer than the picture so far.
void AddTo(ShadedPicture& picture, Rectangle const& part) {
  std::vector<Float32> const colors = gCanvas.Read(0, GL_RGBA, 4, part), depths = gCanvas.Read(1, GL_RED, 1, part);
  std::size_t i = 0;
  for (Int32 y = part.top; y < part.bottom; ++y)
    for (Int32 x = part.left; x < part.right; ++x, ++i) {
      std::size_t const pixel = std::size_t(y) * picture.width + x;
      Float32 const* const color = &colors[i * 4];
      // Pixels the object didn't touch have alpha 0. Their cleared distance of 0 would otherwise
      // pass as nearest. At equal distance the earlier surface stays.
      if (color[3] <= 0 || depths[i] >= picture.depths[pixel]) continue;
      Float const alpha = std::min(color[3], 1.f);
      picture.colors[pixel] = picture.colors[pixel] * (1 - alpha) + Vector(color[0], color[1], color[2]) * alpha;
      // Covers a share of what was still open: 0.5 over 0.5 gives 0.75.
      picture.alphas[pixel] += (1 - picture.alphas[pixel]) * Float32(alpha);
      // Transparent pixels store their distance too, so anything behind them that is drawn later
      // is dropped.
      picture.depths[pixel] = depths[i];
    }
}

}

// The size as a power of two, 6 to 14, thus 64 to 16384 pixels. Programs get the exponent itself,
// HasTexturesOf the size in pixels.
static Int32 GetTextureExponent(BaseMaterial& material) {
  constexpr Int32 Id = 500, Smallest = 6, Largest = 14;
  return std::clamp(material.GetDataInstance()->GetInt32(Id), Smallest, Largest);
}

// Null: none that works.
static GlProgramFactory::Program* FindProgram(BaseDraw& view, BaseMaterial& material) {
  // This also sets the material's values, so the result speaks for this material only until the
  // next call.
  GlProgramFactory* const program = GetMaterialProgram(&material, &view, GetTextureExponent(material));
  return program && program->IsReady() ? &program->GetProgram() : nullptr;
}

// Materials without a working program count as sharp, or the wait could not succeed. Each test
// finds the program anew and so looks at the textures the material names at that moment.
Bool WaitForProgramTextures(BaseDraw& view, Int32 milliseconds) {
  auto const isSharp = [&view](BaseMaterial& material) {
    GlProgramFactory::Program const* const program = FindProgram(view, material);
    return !program || program->HasTexturesOf(1 << GetTextureExponent(material));
  };
  return Host::Get()->PumpUntil(
      [&] {
        BaseDocument const* const document = view.GetDocument();
        for (BaseMaterial* each = document ? document->GetFirstMaterial() : nullptr; each; each = each->GetNext())
          if (!isSharp(*each)) return false;
        return true;
      },
      milliseconds);
}

UInt64 GetProgramLook(BaseDraw& view, BaseMaterial& material) {
  GlProgramFactory::Program const* const program = FindProgram(view, material);
  return program ? program->GetLook() : 0;
}

// The result tells whether there is a program, not whether pixels changed: with no triangles, or
// none in the picture, it is still true.
Bool DrawWithProgram(BaseDraw& view, BaseMaterial& material, std::span<ViewCorner const> triangles,
                     std::span<ViewLight const> lights, ShadedPicture& picture) {
  GlProgramFactory::Program* const program = FindProgram(view, material);
  if (!program) return false;
  Int32 width, height;
  BaseView::Projection const projection = view.GetImageProjection(width, height);
  Placement const placement(projection, triangles, picture.width, picture.height);
  if (triangles.empty() || !placement.IsVisible()) return true;

  gCanvas.Clear(picture.width, picture.height, placement.part);
  gScene.Load(placement.corners);
  gScene.Load(lights);
  // Must come before the uniforms below, which OpenGL sets in the program in use.
  program->Use();
  glUniformMatrix4fv(program->GetLocation("projection"), 1, false, placement.projection);
  Vector const eye = projection.camera.offset;
  glUniform3f(program->GetLocation("eye_position"), Float32(eye.x), Float32(eye.y), Float32(eye.z));
  Vector const grey(0.5, 0.5, 0.5);
  // Tests with a middle grey whether colours are converted at all, since black and white can come
  // through a conversion unchanged.
  glUniform1i(program->GetLocation("has_display_colors"), ToSceneColour(view.GetDocument(), grey) != grey);
  glUniform1i(program->GetLocation("light_count"), Int32(lights.size()));
  glUniform1i(program->GetLocation("light_data"), 0);
  glDrawArrays(GL_TRIANGLES, 0, Int32(placement.corners.size()));
  AddTo(picture, placement.part);
  return true;
}
