#pragma once

#include <gtest/gtest.h>

#include "cinema/BaseBitmap.h"
#include "cinema/MaterialPreview.h"

// A colour and its opacity in a texture of the host's viewport, from 0 to 255.
struct ViewedColor {
  Int32 red, green, blue, alpha;
};

inline void expectViewed(BaseMaterial* material, ViewedColor const& expected) {
  BaseBitmap* bitmap = GetViewportTexture(material);
  ASSERT_TRUE(bitmap);
  Int32 red, green, blue;
  bitmap->GetPixel(5, 5, red, green, blue);
  EXPECT_NEAR(red, expected.red, 1);
  EXPECT_NEAR(green, expected.green, 1);
  EXPECT_NEAR(blue, expected.blue, 1);
  EXPECT_NEAR(bitmap->GetAlpha(bitmap->GetInternalAlpha(), 5, 5), expected.alpha, 1);
  BaseBitmap::Free(bitmap);
}
