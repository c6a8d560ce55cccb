/*
 * Checks drawing into clip maps: shapes and their edges, blending, copying from map to map, and
 * text. Map owns a picture of 8 by 8 pixels and turns its red values into rows of signs, which are
 * compared with the small pictures in the cases. The text test makes its map larger and runs in
 * the host's fixture, while the others are plain tests.
 */
#include <gtest/gtest.h>

#include <functional>

#include "cinema/BaseBitmap.h"
#include "cinema/GeClipMap.h"
#include "support/RunningHost.h"

namespace {

// Frees its clip map at the end, so it must not be copied.
struct Map {
  Map() { map->Create(8, 8, 32); }
  ~Map() { GeClipMap::Free(map); }
  GeClipMap* operator->() const { return map; }
  Int32 At(Int32 x, Int32 y) const {  // red
    Int32 r, g, b, a;
    map->ReadPixel(x, y, r, g, b, a);
    return r;
  }
  // Rows of drawn pixels
  std::string Rows() const {
    std::string rows;
    for (Int32 y = 0; y < map->Height(); ++y) {
      for (Int32 x = 0; x < map->Width(); ++x) rows += At(x, y) ? '#' : '.';
      rows += y < map->Height() - 1 ? "\n" : "";
    }
    return rows;
  }
  GeClipMap* map = GeClipMap::Alloc();
};

TEST(ClipMaps, DrawShapesWithBothCornersAndCutWhatLiesOutside) {
  struct Case {
    char const* name;
    std::function<void(GeClipMap&)> draw;
    char const* expected;
  };
  // Both corners belong to a shape: from 1 to 6 an oval is six pixels wide.
  Case const cases[] = {
      {"oval", [](GeClipMap& m) { m.FillOval(1, 1, 6, 6); },
       "........\n..####..\n.######.\n.######.\n.######.\n.######.\n..####..\n........"},
      {"quarters",
       [](GeClipMap& m) {
         m.FillQuarter(4, 0, 7, 3, RightTop);
         m.FillQuarter(0, 4, 3, 7, LeftBottom);
       },
       "....##..\n....###.\n....####\n....####\n####....\n####....\n.###....\n..##...."},
      {"box and lines",
       [](GeClipMap& m) {
         // Of this box only the right edge at 5 and the lower edge at 2 lie inside.
         m.DrawBox(-3, -3, 5, 2);
         m.DrawLine(0, 7, 7, 4);
         m.DrawLine(-1000000000, 3, 1000000000, 3);
       },
       ".....#..\n.....#..\n######..\n########\n......##\n....##..\n..##....\n##......"},
      {"triangle", [](GeClipMap& m) { m.FillTriangle(0, 0, 6, 0, 3, 3); },
       "#######.\n.#####..\n..###...\n...#....\n........\n........\n........\n........"},
  };
  for (Case const& c : cases) {
    Map map;
    map->UseColor(255, 255, 255);
    c.draw(*map.map);
    EXPECT_EQ(map.Rows(), c.expected) << c.name;
  }
}

TEST(ClipMaps, BlendOrCopyAndGoIntoBitmaps) {
  Map map, other;
  map->UseColor(200, 0, 0, 128);
  map->FillBox(0, 0, 7, 0);  // copied with its alpha
  map->UseMode(true, 128);
  map->UseColor(200, 0, 0);
  // Half of 200 over black gives 100. The pixel below has half alpha of its own as well, so 50 is
  // left.
  map->FillBox(0, 1, 7, 1);
  map->PutPixel(0, 2, 200, 0, 0, 128);
  EXPECT_EQ(map.At(3, 0), 200);
  EXPECT_EQ(map.At(3, 1), 100);
  EXPECT_EQ(map.At(0, 2), 50);

  // Placed at 6, 6, only four pixels fit: 7, 7 shows the source's 1, 1, and 7, 6 shows its 1, 0.
  other->PutMap(6, 6, *map.map, 0, 0, 7, 7, 0);
  EXPECT_EQ(other.At(7, 7), 100);
  Map copy;
  ASSERT_TRUE(copy->Create(other->Bitmap()));
  Int32 r, g, b, a;
  copy->ReadPixel(7, 6, r, g, b, a);
  EXPECT_EQ(r, 200);
  EXPECT_EQ(a, 128);
  copy->ReadPixel(0, 0, r, g, b, a);
  EXPECT_EQ(a, 0);
  // Too large to be had, and the failure also takes the map's former size away.
  EXPECT_FALSE(copy->Create(1 << 30, 1 << 30, 32));
  EXPECT_EQ(copy->Width(), 0);
}

class ClipTexts : public RunningHost {};

TEST_F(ClipTexts, FitTheirMeasure) {
  Map map;
  map->Create(400, 40, 24);
  map->UseFont(nullptr, 20);
  map->UseColor(255, 255, 255);
  for (char const* const text : {"Wavy AVAT", "Größe: µ €", "illi"}) {
    map->UseColor(0, 0, 0);
    // Wipes the former text, whose pixels would otherwise be found by the search for the last
    // bright column.
    map->FillBox(0, 0, 399, 39);
    map->UseColor(255, 255, 255);
    map->PutText(0, 0, String(text));
    Int32 last = 0;
    for (Int32 x = 0; x < 400; ++x)
      for (Int32 y = 0; y < 40; ++y)
        if (map.At(x, y) > 100) last = x;
    EXPECT_NEAR(last, map->TextWidth(String(text)), 4) << text;
  }
  // No expectation follows: the calls just have to cope with text beyond the edges.
  map->PutText(-1000, -5, "outside");
  map->PutText(395, 35, "outside");
}

}
