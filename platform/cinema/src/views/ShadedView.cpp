/*
 * Turns a document's surfaces into the pixels that lie over the background of a view. Update finds
 * the surfaces and lights, compares them with those of the last picture and chooses how much to do
 * again. DrawAll and DrawMoving settle which face each sample shows; Shade then colours the pixels
 * from those samples, and ShadeTransparent blends transparent surfaces over them. The samples are
 * kept in two layers, one without moving surfaces and one with them, so a drag draws the resting
 * ones once. mSetting, mSurfaces and mLights must be up to date before any of the drawing steps
 * runs, as they all read them.
 */
#include "cinema/src/views/ShadedView.h"

#include <algorithm>
#include <array>
#include <limits>

#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/src/render/ParallelFor.h"

namespace {
// The lights of the document; without any, one shines from beside the camera. Of the lamps that renderers bring along
// the host knows colour and place only: all together they are as bright as one, and most of the camera's light stays.
// A street full of them would make views slow; the first ones do.
ViewLights GetLights(BaseDocument& document, RayWalk const& walk, BaseView::Projection const& view) {
  constexpr std::size_t MostLamps = 8;
  // The second value is the ambient light, kept low where the document has lights of its own.
  ViewLights result{{}, 0.1};
  std::vector<RayLight> lamps;
  for (ListedObject const& listed : walk.lights) {
    RayLight* light = AllocRayLight(&document, listed.object);
    if (!light) continue;
    // A light reached through a step stands in the space of that step, so its matrix is brought to
    // the world here.
    if (listed.step) light->transformation = listed.step->toWorld * light->transformation;
    if (!light->noDiffuse)
      result.lights.push_back(*light);
    else if (listed.object->GetCacheParent() && lamps.size() < MostLamps)
      lamps.push_back(*light);
    // The light was copied into a list before, so it can be freed in either case; lamps beyond the
    // limit are dropped here.
    FreeRayLight(light);
  }
  if (result.lights.empty()) {
    constexpr Int32 distant = 3;
    // With lamps present the camera's light gives up 30 percent: its ambient falls from 0.36 to
    // 0.252 and its colour from 0.68 to 0.476.
    Float const share = lamps.empty() ? 1 : 0.7;
    result.ambient = 0.36 * share;
    result.isDocuments = false;
    RayLight& light = result.lights.emplace_back();
    light.type = distant;
    // The direction is given in the camera's space, right, down and forward, so the light turns
    // with the camera. TransformVector leaves out the camera's position.
    light.transformation.zAxis = view.camera.TransformVector(Vector(0.4, -0.8, 0.8)).GetNormalized();
    light.colour = Vector(0.68, 0.68, 0.68) * share;
  }
  for (RayLight& lamp : lamps) {
    // The divisor is the number of lamps, so that their sum does not grow with it: four lamps get
    // a factor of 0.2 each, eight get 0.1.
    lamp.colour *= 0.8 / Float(lamps.size());
    result.lights.push_back(lamp);
  }
  return result;
}

// Decides whether kept pixels may stay as they are lit. A property of lights that shading comes to
// depend on has to be compared here too, or the view would keep its old colours when that property
// changes.
Bool AreSame(ViewLights const& one, ViewLights const& other) {
  return std::ranges::equal(one.lights, other.lights, [](RayLight const& a, RayLight const& b) {
    auto const values = [](RayLight const& light) {
      return std::tuple(light.type, light.innerAngle, light.outerAngle, light.nominalDistance, light.oneSided);
    };
    return a.transformation == b.transformation && a.colour == b.colour && values(a) == values(b);
  });
}

// Linear colours as the bytes of a screen.
constexpr Int32 lastStep = 4095;
// Computed once at start, because the curve is too slow to evaluate for each shaded pixel. The
// index is the linear value in steps of 1/4095: 0.5 leads to entry 2048, which holds 188.
std::array<UChar, lastStep + 1> const screenBytes = [] {
  std::array<UChar, lastStep + 1> table;
  for (Int32 i = 0; i <= lastStep; ++i)
    table[i] = UChar(std::lround(TransformColor(Vector(i, 0, 0) / lastStep, LinearToSrgb).x * 255));
  return table;
}();
// The comparison is false for NaN, which thus becomes 0. std::clamp would pass NaN on, and turning
// that into an integer index is undefined.
Float Clamp(Float value) { return value > 0 ? std::min(value, 1.0) : 0; }  // faces without area give no numbers
UChar ToByte(Float value) { return screenBytes[Int32(Clamp(value) * lastStep + 0.5)]; }
// For colours that already are as the screen shows them: they are scaled and rounded, without the
// curve that ToByte applies.
Int32 ScreenByte(Float value) { return Int32(Clamp(value) * 255 + 0.5); }

// Asks for the colour of face after face.
class FaceColors {
 public:
  // It remembers the last face and surface, so threads cannot share one; each band makes its own.
  // The surfaces must be sorted by firstFace. Null for programs means that FaceShader colours
  // everything.
  FaceColors(std::span<ViewSurface const> surfaces, BaseView::Projection const& view, ViewLights const& lights,
             ShadedPicture const* programs)
      : mSurfaces(surfaces), mShader(view, lights), mPrograms(programs) {}

  // The colour of `count` samples of a pixel, from the first on.
  void Add(ShadedView::Pixel& pixel, Int32 (&sum)[4], UInt32 face, Int32 count, Float x, Float y) {
    // Neighbouring pixels mostly show the same face, so the shader is set up only when the face
    // changes.
    if (face != mFace) Take(face);
    Float alpha = 1;
    Int32 color[3];
    if (Vector const* const drawn = FindInPrograms(Int32(x), Int32(y))) {
      color[0] = ScreenByte(drawn->x), color[1] = ScreenByte(drawn->y), color[2] = ScreenByte(drawn->z);
    } else {
      Vector const shaded = mShader.Shade(x, y, alpha);
      color[0] = ToByte(shaded.x), color[1] = ToByte(shaded.y), color[2] = ToByte(shaded.z);
    }
    // Weights are fixed-point numbers with 64 for an opaque sample, so four opaque samples weigh
    // 256 and the caller divides by that. Colours are thereby multiplied by alpha and coverage:
    // red 200 on two opaque samples gives 200 * 128 / 256 = 100, with alpha 127.
    Int32 const weight = Int32(alpha * count * 64 + 0.5);
    for (Int32 i = 0; i < 3; ++i) sum[i] += color[i] * weight;
    sum[3] += 255 * weight;
    // Below a transparent surface there may be another selected one.
    if (mSurface->isSelected) pixel.selected = UChar(std::min(pixel.selected + count, ViewSamples::PerPixel));
  }

 private:
  // At the rim of a surface, where the middle of the pixel is beside it, there may be no colour.
  Vector const* FindInPrograms(Int32 x, Int32 y) const {
    // Without a colour from a program, Add falls back to the shader. DrawPrograms sets depths to
    // infinity before programs draw, so a finite depth means that one of them drew this pixel.
    if (!mSurface->program || !mPrograms) return nullptr;
    std::size_t const at = std::size_t(y) * mPrograms->width + x;
    return std::isfinite(mPrograms->depths[at]) ? &mPrograms->colors[at] : nullptr;
  }

  void Take(UInt32 face) {
    mFace = face;
    // A polygon counts as two faces. The subtraction is unsigned, so a face before firstFace wraps
    // to a huge number and this one comparison tests both ends of the range.
    if (!mSurface || face - mSurface->firstFace >= 2 * UInt32(mSurface->shape->polygonCount))
      mSurface = &*std::prev(std::ranges::upper_bound(mSurfaces, face, {}, &ViewSurface::firstFace));
    mShader.Take(*mSurface, face - mSurface->firstFace);
  }

  std::span<ViewSurface const> const mSurfaces;
  FaceShader mShader;
  ShadedPicture const* const mPrograms;
  ViewSurface const* mSurface = nullptr;
  // No face that is asked for has this number, so the first call of Add always sets up the shader.
  UInt32 mFace = ViewSamples::Nothing;
};

// Of one row, for each of its places.
using Faces = std::array<UInt32 const*, ViewSamples::PerPixel>;
Faces GetFaces(ViewSamples const& samples, Int32 y) {
  return {samples.GetFaces(0, y), samples.GetFaces(1, y), samples.GetFaces(2, y), samples.GetFaces(3, y)};
}

// The faces that a pixel shows, each once, with the number of its samples. False: there are none.
Bool ShadePixel(FaceColors& colors, Faces const& rows, Int32 x, Int32 y, ShadedView::Pixel& pixel, Int32 (&sum)[4]) {
  constexpr Int32 count = ViewSamples::PerPixel;
  UInt32 const faces[count] = {rows[0][x], rows[1][x], rows[2][x], rows[3][x]};
  // Inside a face one colour at the middle of the pixel stands for all four samples, which saves
  // most of the shading.
  if (faces[0] == faces[1] && faces[0] == faces[2] && faces[0] == faces[3]) {
    if (faces[0] == ViewSamples::Nothing) return false;
    colors.Add(pixel, sum, faces[0], count, x + 0.5, y + 0.5);
    return true;
  }
  for (Int32 i = 0; i < count; ++i) {
    // A face is handled at its first sample only, and its later ones are counted there. Faces 7,
    // 7, nothing, 9 give two calls: 7 with two samples and 9 with one. The empty sample adds
    // nothing, so alpha ends at 191 and the background shows through.
    if (faces[i] == ViewSamples::Nothing || std::find(faces, faces + i, faces[i]) != faces + i) continue;
    auto const& [placeX, placeY] = ViewSamples::Places[i];
    colors.Add(pixel, sum, faces[i], Int32(std::count(faces + i, faces + count, faces[i])), x + placeX, y + placeY);
  }
  return true;
}

// Splits the area into strips of 16 rows, rounded up: 40 rows make three strips, the last with 8.
// Strips share no rows, so work may write pixels of its own strip without locks.
template<class Work> void ForEachBand(PixelArea const& area, Work const& work) {
  constexpr Int32 Height = 16;
  ParallelFor((area.GetHeight() + Height - 1) / Height, CountThreads(area.GetSize()), [&](Int64 band) {
    Int32 const top = area.top + Int32(band) * Height;
    work(PixelArea{area.left, top, area.right, std::min(top + Height, area.bottom)});
  });
}
}

// Samples can be kept only while all of this is equal; any difference makes Update draw everything
// again.
Bool ShadedView::Setting::operator==(Setting const& other) const {
  return width == other.width && height == other.height && isCoarse == other.isCoarse &&
         view.camera == other.view.camera && view.pixelsPerUnit == other.view.pixelsPerUnit &&
         view.parallel == other.view.parallel && view.centreX == other.view.centreX &&
         view.centreY == other.view.centreY;
}

void ShadedView::Update(BaseDraw& view) {
  BaseDocument& document = *view.GetDocument();
  RayWalk const walk(&document, ShownIn::Views);
  Int32 width, height;
  BaseView::Projection const projection = view.GetImageProjection(width, height);
  constexpr Float LargestSharp = 4e6;
  // The product is taken as Float, which cannot overflow as Int32 could. 2560 by 1440 pixels stay
  // sharp, 3840 by 2160 do not.
  Bool const isCoarse = document.GetInteraction() == EXECUTIONFLAGS::Move || Float(width) * height > LargestSharp;
  Setting const setting{projection, width, height, isCoarse};
  // The former surfaces are still needed below, to find the pixels that a moved one has left.
  std::vector<ViewSurface> const former = std::exchange(mSurfaces, mFinder.Find(document, walk));
  ProgramSurfaces::Find(view, mSurfaces);
  ViewLights lights = GetLights(document, walk, setting.view);
  // The samples name faces by their numbers, which shift when a surface before them gets other polygons.
  Bool const isNew = !(setting == std::exchange(mSetting, setting)) ||
                     !std::ranges::equal(former, mSurfaces, {}, &ViewSurface::firstFace, &ViewSurface::firstFace);
  // This also stores the new lights, so it has to come before the return below: Shade reads
  // mLights.
  Bool const isLitAnew = !AreSame(lights, std::exchange(mLights, lights));
  if (isNew) {
    // With zeros for all surfaces nothing counts as moving, so every opaque one goes into the
    // still layer.
    DrawAll(std::vector<UChar>(mSurfaces.size()));
    return Shade(GetAll(), false, view);
  }

  // Only what changed, where it was and where it is.
  std::vector<UChar> moved(mSurfaces.size());
  PixelArea area;
  Bool isKnown = true, isOnlyMoved = true;
  for (std::size_t i = 0; i < mSurfaces.size(); ++i) {
    ViewSurface const &now = mSurfaces[i], &before = former[i];
    // A change of transparency counts as a move because it takes the surface out of the sample
    // layers or puts it in.
    moved[i] = !now.StandsAs(before) || now.isTransparent != before.isTransparent;
    if (!moved[i] && now.LooksAs(before)) continue;
    area = area.Join(GetArea(before)).Join(GetArea(now));
    // A surface that moves for the first time is still part of mStill, which then has to be drawn
    // without it. So the first step of a drag redraws everything and the following ones only the
    // moving surfaces.
    isKnown &= !moved[i] || mMoves[i];
    // Skipping pixels in Shade is right only if each change belongs to an opaque surface of the
    // moving layer. A new colour on a still one also touches pixels where nothing moves.
    isOnlyMoved &= mMoves[i] && !now.isTransparent;
  }
  if (!isKnown)
    DrawAll(std::move(moved));
  else if (mHasMoving)
    DrawMoving(area);
  // New lights change pixels everywhere, so then neither the area nor the skipping applies.
  Shade(isLitAnew ? GetAll() : area, isKnown && isOnlyMoved && !isLitAnew, view);
}

PixelArea ShadedView::GetArea(ViewSurface const& surface) const {
  // The first run encloses the whole shape, so its box on the screen bounds the surface. A shape
  // without runs covers nothing.
  if (surface.shape->runs.empty()) return {};
  BaseView::Projection fromObject = mSetting.view;
  fromObject.toCamera = mSetting.view.toCamera * surface.place;
  return GetPixels(GetScreenBox(surface.shape->runs.front(), fromObject), GetAll());
}

void ShadedView::DrawAll(std::vector<UChar> moved) {
  mMoves = std::move(moved);
  // Decides which layer GetSamples returns. mAll gets its size and contents only if something
  // moves.
  mHasMoving = std::ranges::find(mMoves, 1) != mMoves.end();
  std::vector<ViewSurface const*> still;
  // Transparent surfaces go into neither layer; they would hide what has to shine through.
  // ShadeTransparent draws them later.
  for (std::size_t i = 0; i < mSurfaces.size(); ++i)
    if (!mMoves[i] && !mSurfaces[i].isTransparent) still.push_back(&mSurfaces[i]);
  mStill.Resize(mSetting.width, mSetting.height, mSetting.isCoarse);
  mStill.Draw(still, mSetting.view, GetAll());
  if (!mHasMoving) return;
  mAll.Resize(mSetting.width, mSetting.height, mSetting.isCoarse);
  DrawMoving(GetAll());
}

void ShadedView::DrawMoving(PixelArea const& area) {
  std::vector<ViewSurface const*> moving;
  for (std::size_t i = 0; i < mSurfaces.size(); ++i)
    if (mMoves[i] && !mSurfaces[i].isTransparent) moving.push_back(&mSurfaces[i]);
  // Copying the still layer wipes the moving surfaces from where they were. The area must
  // therefore cover both their old and their new places, or they would leave traces.
  mAll.Copy(mStill, area);
  mAll.Draw(moving, mSetting.view, area);
}

void ShadedView::Shade(PixelArea const& area, Bool isOnlyMoved, BaseDraw& view) {
  // Resized even if the area is empty, so that rows and depths can be read afterwards.
  mPixels.resize(std::size_t(mSetting.width) * mSetting.height);
  mNearness.resize(mPixels.size());
  ViewSamples const& samples = GetSamples();
  if (area.IsEmpty()) return;
  ProgramSurfaces programs(view, mLights);
  // Has to be finished before the bands start, as they read the picture that it fills.
  DrawPrograms(area, programs);
  // What lies below transparent things is needed again.
  isOnlyMoved &= std::ranges::none_of(mSurfaces, [&](ViewSurface const& surface) {
    // Transparent surfaces were blended into mPixels, where the colours below them are lost.
    // Skipped pixels would get them blended in a second time.
    return surface.isTransparent && !GetArea(surface).CutTo(area).IsEmpty();
  });
  ForEachBand(area, [&](PixelArea const& band) {
    FaceColors colors(mSurfaces, mSetting.view, mLights, mPrograms.get());
    for (Int32 y = band.top; y < band.bottom; ++y) {
      Faces const faces = GetFaces(samples, y), still = GetFaces(mStill, y);
      Float32 const* const near[] = {samples.GetNearness(0, y), samples.GetNearness(1, y), samples.GetNearness(2, y),
                                     samples.GetNearness(3, y)};
      for (Int32 x = band.left; x < band.right; ++x) {
        Pixel pixel;
        // A sample that differs between the layers shows a moving surface. Without moving surfaces
        // mAll is not valid, and the loop does not run.
        for (std::size_t i = 0; mHasMoving && i < faces.size(); ++i) pixel.isMoving |= faces[i][x] != still[i][x];
        std::size_t const at = std::size_t(y) * mSetting.width + x;
        // The old pixel counts as well: where a surface has just moved away, what was behind it
        // must be coloured again.
        if (isOnlyMoved && !pixel.isMoving && !mPixels[at].isMoving) continue;
        Int32 sum[4] = {};
        if (ShadePixel(colors, faces, x, y, pixel, sum)) {
          constexpr Int32 full = ViewSamples::PerPixel * 64;
          pixel.red = UChar(sum[0] / full), pixel.green = UChar(sum[1] / full), pixel.blue = UChar(sum[2] / full);
          pixel.alpha = UChar(sum[3] / full);
        }
        // Stored even if no face was found, which clears what the pixel showed before.
        mPixels[at] = pixel;
        // The greatest nearness is that of the front-most of the four samples.
        mNearness[at] = std::max({near[0][x], near[1][x], near[2][x], near[3][x]});
      }
    }
  });
  ShadeTransparent(area, programs);
}

ShadedPicture& ShadedView::GetPrograms() {
  if (!mPrograms) mPrograms = std::make_unique<ShadedPicture>(mSetting.width, mSetting.height, Vector());
  return *mPrograms;
}

void ShadedView::DrawPrograms(PixelArea const& area, ProgramSurfaces& programs) {
  // The picture is made for one size only. Dropping it here lets GetPrograms make one that fits,
  // also for DrawOverPixels later in the same Shade.
  if (mPrograms && (mPrograms->width != mSetting.width || mPrograms->height != mSetting.height)) mPrograms.reset();
  Bool isCleared = false;
  for (ViewSurface const& surface : mSurfaces) {
    if (surface.isTransparent || !surface.program || GetArea(surface).CutTo(area).IsEmpty()) continue;
    ShadedPicture& picture = GetPrograms();
    // Cleared once, before the first program draws, because the programs share these depths to
    // hide each other. If none draws here, no face asks for the old values.
    for (Int32 y = area.top; !isCleared && y < area.bottom; ++y)
      std::fill_n(&picture.depths[std::size_t(y) * mSetting.width + area.left], area.right - area.left,
                  std::numeric_limits<Float32>::infinity());
    isCleared = true;
    programs.Draw(surface, picture);
  }
}

// One after the other, the far ones first.
void ShadedView::ShadeTransparent(PixelArea const& area, ProgramSurfaces& programs) {
  std::vector<std::pair<Float, ViewSurface const*>> surfaces;
  for (ViewSurface const& surface : mSurfaces)
    if (surface.isTransparent && !surface.shape->runs.empty()) {
      PolygonRun const& all = surface.shape->runs.front();
      // The key is the negated depth of the middle of the box, so ascending order puts the far
      // ones first: -500 comes before -200. Whole surfaces are ordered, not their polygons.
      surfaces.emplace_back(-(mSetting.view.toCamera * (surface.place * ((all.low + all.high) * 0.5))).z, &surface);
    }
  if (surfaces.empty()) return;
  std::ranges::sort(surfaces);
  if (!mTransparent.IsLike(mStill)) mTransparent.Resize(mSetting.width, mSetting.height, mSetting.isCoarse);
  for (auto const& [distance, surface] : surfaces) {
    PixelArea const part = GetArea(*surface).CutTo(area);
    if (part.IsEmpty()) continue;
    if (surface->program) {
      DrawOverPixels(*surface, programs, part);
      continue;
    }
    // The opaque samples are copied afresh for each surface: their nearness hides what lies behind
    // them, and one transparent surface does not hide another. With the faces forgotten, the
    // samples that name one afterwards belong to this surface.
    mTransparent.Copy(GetSamples(), part);
    mTransparent.ForgetFaces(part);
    mTransparent.Draw({&surface, 1}, mSetting.view, part);
    ForEachBand(part, [&](PixelArea const& band) {
      FaceColors colors(mSurfaces, mSetting.view, mLights, nullptr);
      for (Int32 y = band.top; y < band.bottom; ++y) {
        Faces const faces = GetFaces(mTransparent, y);
        for (Int32 x = band.left; x < band.right; ++x) {
          Pixel& pixel = mPixels[std::size_t(y) * mSetting.width + x];
          Int32 sum[4] = {};
          if (!ShadePixel(colors, faces, x, y, pixel, sum)) continue;
          constexpr Int32 full = ViewSamples::PerPixel * 64;
          // The new colours already contain their alpha, so only what is below gets scaled.
          // Half-transparent over four samples gives alpha 127 and below 128; a red of 200
          // underneath then adds 100.
          Int32 const below = 255 - sum[3] / full;
          pixel.red = UChar(sum[0] / full + pixel.red * below / 255);
          pixel.green = UChar(sum[1] / full + pixel.green * below / 255);
          pixel.blue = UChar(sum[2] / full + pixel.blue * below / 255);
          pixel.alpha = UChar(sum[3] / full + pixel.alpha * below / 255);
        }
      }
    });
  }
}

// Lends the program the finished pixels with their depths, lets it draw over them and takes back
// the pixels it changed. The colours of opaque programs in this picture are overwritten, so Shade
// must have used them before.
void ShadedView::DrawOverPixels(ViewSurface const& surface, ProgramSurfaces& programs, PixelArea const& area) {
  ShadedPicture& picture = GetPrograms();  // all closed surfaces are shaded
  auto const forEach = [&](auto const& work) {
    for (Int32 y = area.top; y < area.bottom; ++y)
      for (Int32 x = area.left; x < area.right; ++x) work(std::size_t(y) * mSetting.width + x, Float32(GetDepth(x, y)));
  };
  forEach([&](std::size_t at, Float32 depth) {
    Pixel const& pixel = mPixels[at];
    picture.colors[at] = Vector(pixel.red, pixel.green, pixel.blue) / 255;
    picture.alphas[at] = pixel.alpha / 255.0f;
    picture.depths[at] = depth;
  });
  programs.Draw(surface, picture);
  forEach([&](std::size_t at, Float32 depth) {
    // An unchanged depth marks a pixel that the program left alone. Comparing exactly works
    // because both passes compute the same Float32, and infinity equals itself.
    if (picture.depths[at] == depth) return;
    Pixel& pixel = mPixels[at];
    Vector const& color = picture.colors[at];
    pixel.red = UChar(ScreenByte(color.x)), pixel.green = UChar(ScreenByte(color.y));
    pixel.blue = UChar(ScreenByte(color.z)), pixel.alpha = UChar(ScreenByte(picture.alphas[at]));
    if (surface.isSelected) pixel.selected = ViewSamples::PerPixel;
  });
}

Float ShadedView::GetDepth(Int32 x, Int32 y) const {
  // Holds opaque surfaces only, since blending does not touch it: depths behind glass are those of
  // the things behind it.
  Float32 const nearness = mNearness[std::size_t(y) * mSetting.width + x];
  if (nearness == std::numeric_limits<Float32>::lowest()) return std::numeric_limits<Float>::infinity();
  // Undoes how nearness is kept so that greater is nearer: the negated depth in parallel views,
  // otherwise its reciprocal, where 0.002 stands for 500.
  return mSetting.view.parallel ? -nearness : 1 / nearness;
}

PixelArea ShadedView::GetSelected() const {
  PixelArea area;
  // Joins boxes, so the result may hold pixels that show nothing selected.
  for (ViewSurface const& surface : mSurfaces)
    if (surface.isSelected) area = area.Join(GetArea(surface));
  return area;
}
