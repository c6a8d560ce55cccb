/*
 * Draws a 16 by 16 picture for the category of a render pass, or for a folder, and keeps it for
 * later calls. A request turns the pass type into a category number, which is both the key of the
 * stored picture and the index of the function that draws it. The drawing functions only paint on
 * the canvas they get; creating, finishing and copying the bitmap is done in one place. Icons
 * handed out point to the stored pictures, so they are good only as long as the store lives.
 */
#include "dialogs/PassIcons.h"

#include "utils/C4DCanvas.h"

namespace Kestal::Nubrix {

using namespace Multipass;

namespace {

// Folders share the map with the categories, whose numbers index PICTURES from 0 to 6; a negative
// key cannot meet one of them.
constexpr int SIZE = 16, FOLDER = -2;
constexpr RgbBytes LIGHT(222, 222, 222), DARK(90, 90, 90), WARM(255, 190, 70);

// Covers pixels 2 to 13 without an outline. The pen stays disabled afterwards, so callers can lay
// further shapes on top by changing the background colour alone.
void drawBall(C4DCanvas& canvas, RgbBytes color) {
  canvas.disablePen();
  canvas.setBackgroundColor(color);
  canvas.drawCircle({2, 2}, {13, 13});
}

// The darker back with its tab comes first; the lighter front starts at row 6 and leaves rows 3 to
// 5 of the back in sight.
void drawFolder(C4DCanvas& canvas) {
  canvas.disablePen();
  canvas.setBackgroundColor(RgbBytes(176, 148, 92));
  canvas.drawRectangle({1, 3}, {6, 5});
  canvas.drawRectangle({1, 4}, {14, 12});
  canvas.setBackgroundColor(RgbBytes(208, 180, 120));
  canvas.drawRectangle({1, 6}, {14, 12});
}

// A lit ball
void drawBasic(C4DCanvas& canvas) {
  drawBall(canvas, RgbBytes(110, 140, 200));
  canvas.setBackgroundColor(LIGHT);
  canvas.drawCircle({4, 4}, {7, 7});
}

// Three axes
void drawGeometry(C4DCanvas& canvas) {
  // All three lines start at 6, 9, so they meet in one origin.
  canvas.setPenWidth(1.5f);
  canvas.setColor(RgbBytes(100, 150, 255));
  canvas.drawLine({6, 9}, {2, 13});
  canvas.setColor(RgbBytes(110, 210, 110));
  canvas.drawLine({6, 9}, {6, 2});
  canvas.setColor(RgbBytes(240, 110, 100));
  canvas.drawLine({6, 9}, {13, 9});
}

// The letter i on a disc
void drawInfo(C4DCanvas& canvas) {
  drawBall(canvas, LIGHT);
  canvas.setBackgroundColor(RgbBytes(50, 50, 50));
  canvas.drawRectangle({7, 4}, {8, 5});
  canvas.drawRectangle({7, 7}, {8, 11});
}

// Half white, half black
void drawMask(C4DCanvas& canvas) {
  canvas.disablePen();
  // Each quarter has its own box of six pixels, 2 to 7 or 8 to 13, so the four together cover the
  // same square as drawBall.
  for (GE_CM_ARCSEGMENT const segment : {LeftTop, LeftBottom, RightTop, RightBottom}) {
    bool const isLeft = segment == LeftTop || segment == LeftBottom, isTop = segment == LeftTop || segment == RightTop;
    canvas.setBackgroundColor(isLeft ? LIGHT : RgbBytes(20, 20, 20));
    int const x = isLeft ? 2 : 8, y = isTop ? 2 : 8;
    canvas.drawCircleArc({x, y}, {x + 5, y + 5}, segment);
  }
}

// A ball in its shadow
void drawShading(C4DCanvas& canvas) {
  // The circles shrink towards the top left, from 2 to 13 over 2 to 11 down to 3 to 8, which
  // leaves the dark rim at the bottom right.
  drawBall(canvas, DARK);
  canvas.setBackgroundColor(RgbBytes(150, 150, 150));
  canvas.drawCircle({2, 2}, {11, 11});
  canvas.setBackgroundColor(LIGHT);
  canvas.drawCircle({3, 3}, {8, 8});
}

// A lamp with its rays
void drawLightMix(C4DCanvas& canvas) {
  canvas.disablePen();
  canvas.setBackgroundColor(WARM);
  canvas.drawCircle({5, 5}, {10, 10});
  canvas.setColor(WARM);
  canvas.setPenWidth(1);
  // Each pass draws four rays, one level, one upright and two slanting. For side -1 the level one
  // runs from 1 to 3, for side 1 from 12 to 14, which makes eight around the lamp.
  for (int const side : {-1, 1}) {
    canvas.drawLine({side < 0 ? 1 : 12, 7}, {side < 0 ? 3 : 14, 7});
    canvas.drawLine({7, side < 0 ? 1 : 12}, {7, side < 0 ? 3 : 14});
    canvas.drawLine({side < 0 ? 3 : 12, 3}, {side < 0 ? 4 : 11, 4});
    canvas.drawLine({side < 0 ? 3 : 12, 12}, {side < 0 ? 4 : 11, 11});
  }
}

// The squares of a texture
void drawTexture(C4DCanvas& canvas) {
  canvas.disablePen();
  for (int i = 0; i < 9; ++i) {
    // Field 5 has column 2 and row 1, so it starts at 10, 6 and is dark. Three fields to a row, an
    // odd number, make the colours alternate downwards as well.
    int const x = 2 + i % 3 * 4, y = 2 + i / 3 * 4;
    canvas.setBackgroundColor(i % 2 ? DARK : LIGHT);
    canvas.drawRectangle({x, y}, {x + 3, y + 3});
  }
}

// By category
constexpr void (*PICTURES[])(C4DCanvas&) = {drawBasic,   drawGeometry, drawInfo,   drawMask,
                                            drawShading, drawLightMix, drawTexture};

}

bool PassIcons::get(RenderPassType type, NodeIcon& icon) {
  int const category = type == RenderPassType::Folder ? FOLDER : int(BasePassInterface::getPassInfo(type).category);
  // The lookup creates an empty entry for a new category. If drawing fails, the entry stays empty
  // and the next call tries again. The category indexes PICTURES directly, so a new one needs its
  // function at the same position.
  std::unique_ptr<BaseBitmap>& picture = mPictures[category];
  if (!picture) {
    GeClipMap* map = GeClipMap::Alloc();
    C4DCanvas canvas(*map, SIZE, SIZE);
    if (canvas.isInitialized()) {
      category == FOLDER ? drawFolder(canvas) : PICTURES[category](canvas);
      canvas.finishDrawing();
      // The bitmap belongs to the clip map, which is freed below, so a clone is kept.
      picture.reset(map->Bitmap()->GetClone());
    }
    GeClipMap::Free(map);
  }
  // The icon borrows the picture and does not own it. After a failure it holds null, and the
  // result is false.
  icon = {picture.get(), 0, 0, SIZE, SIZE};
  return picture != nullptr;
}

}
