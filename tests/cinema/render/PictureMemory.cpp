/*
 * Checks that pixels survive a move from memory to a file, and that a move that fails leaves them
 * usable.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "cinema/src/render/PixelBuffer.h"

TEST(PictureMemory, PixelsOnDiskAreAsInMemory) {
  constexpr Int32 Width = 300, Height = 200;
  Float32 const red[] = {0.25f, 0.5f, 2, 1}, blue[] = {0, 0, 3, 0.5f};
  Float32 read[4];
  auto const pixels = PixelBuffer::Create(Width, Height, ColourMode::RgbaFloat);
  pixels->WriteRow(299, 199, 1, red);
  EXPECT_FALSE(pixels->MoveToDisk("/proc")) << "no room there";

  std::filesystem::path const folder = std::filesystem::temp_directory_path() / ("pixels_" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  for (int i = 0; i < 2; ++i) {  // the second time it only forgets what was read
    ASSERT_TRUE(pixels->MoveToDisk(folder.c_str()));
    EXPECT_TRUE(std::filesystem::is_empty(folder)) << "nothing may be left behind, whatever happens";
    pixels->ReadRow(299, 199, 1, read);
    // The first pass finds red, written while the pixels were still in memory; the second finds
    // blue, written after they had moved to disk.
    EXPECT_TRUE(std::ranges::equal(read, i == 0 ? red : blue));
    pixels->WriteRow(299, 199, 1, blue);
  }
  std::filesystem::remove(folder);
}
