#pragma once

#include <array>
#include <atomic>
#include <future>
#include <memory>

#include "cinema/Filename.h"
#include "cinema/Vector.h"

class PixelBuffer;

// The image of a bitmap shader. Many are read side by side, by threads of their own, and whoever needs the first pixel
// waits. Bytes stay bytes and become linear through a table. Any thread.
class ShaderImage {
 public:
  enum Profile : Int32 { FilesOwn, AlwaysLinear };
  // Shaders that show the same file share it while one of them is in use. Null: this is no image.
  static std::shared_ptr<ShaderImage const> Load(Filename const& file, Int32 profile);
  ~ShaderImage();

  // u and v repeat, v = 0 is the top. Black when the file is damaged, which the console says.
  Vector Sample(Float u, Float v, Bool smooth) const;

 private:
  void Read(Filename const& file, Int32 profile);
  void KeepLight(PixelBuffer const&, Bool linear);

  Int32 mWidth = 0, mHeight = 0;              // 0: black
  std::shared_ptr<PixelBuffer const> mBytes;  // or else
  std::unique_ptr<Float32[]> mFloats;
  std::array<Float32, 256> mCurve;

  std::atomic<Bool> mIsWanted = true, mIsRead = false;
  std::future<void> mReading;  // its end waits for the thread
};
