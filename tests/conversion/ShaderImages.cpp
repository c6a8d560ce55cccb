#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "conversion/ShaderImage.h"
#include "support/RunningHost.h"

class ShaderImages : public RunningHost {};

// A ramp from left to right that is wider than high: in a lens it is the same in every row, mirrored. The first column
// lies on the seam between its ends.
TEST_F(ShaderImages, KeepTheShapeOfTheirFile) {
  BaseDocument* document = BaseDocument::Alloc();
  BaseShader* const shader = BaseShader::Alloc(NodeType::BitmapShader);
  document->InsertShader(shader);
  constexpr Int32 FILE = 1000;
  shader->GetDataInstance()->SetFilename(FILE, Filename(SOURCE_DIR "/tests/pictures/fixtures/ramp.png"));
  Kestal::BitmapImpl<Kestal::Rgb, true> image;
  ASSERT_TRUE(MaterialConverter::ShaderToApertureShape(document, shader, image, 64));
  Kestal::Pixel const size = image.getSize();
  ASSERT_EQ(size, Kestal::Pixel(256, 4));
  for (int y = 0; y < size.y; ++y)
    for (int x = 2; x < size.x; ++x) {
      EXPECT_LE(image.data()[y * size.x + x].r, image.data()[y * size.x + x - 1].r) << x << ", " << y;
      EXPECT_EQ(image.data()[y * size.x + x].r, image.data()[x].r);
    }
  BaseDocument::Free(document);
}
