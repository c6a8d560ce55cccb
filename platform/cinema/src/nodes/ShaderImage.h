#pragma once

#include <array>
#include <atomic>
#include <future>
#include <memory>
#include <vector>

#include "cinema/Filename.h"
#include "cinema/Vector.h"

class BaseThread;
class PixelBuffer;

// The image of a bitmap shader. Many are read side by side, by threads of their own, and whoever needs the first pixel
// waits. Bytes stay bytes and become linear through a table. Any thread.
class ShaderImage {
 public:
  enum Profile : Int32 { FilesOwn, AlwaysLinear };
  // Shaders that show the same file share it. It stays for the next render, unless somebody writes the file meanwhile.
  // Null: this is no image.
  static std::shared_ptr<ShaderImage const> Load(Filename const& file, Int32 profile);
  static void ForgetAll();  // when no render may want them again; those that still run keep theirs to their end
  ~ShaderImage();

  // False: the thread was asked to break, and nobody wants the pixels any more.
  Bool WaitFor(BaseThread const* thread) const;
  // After waiting. u and v repeat, v = 0 is the top. Details that are smaller than the width, in u and v, may be left
  // out. Black when the file is damaged, which the console says.
  Vector Sample(Vector const& place, Vector const& width, Bool smooth) const;
  Int32 GetHeight() const;  // after waiting, too; 0: damaged

 private:
  struct Store;
  static std::shared_ptr<ShaderImage const> Open(Filename const& file, Int32 profile);
  void Read(Filename const& file, Int32 profile);
  Int64 GetBytes() const;  // 0 while it is being read
  static std::shared_ptr<PixelBuffer const> MakeLight(PixelBuffer const&, Bool linear);
  void AddCoarserLevels();
  PixelBuffer const& GetLevel(Vector const& width) const;
  template<class Component> Vector SampleLevel(PixelBuffer const&, Vector const& place, Bool smooth) const;

  // The image, then smaller ones, each half as wide and high. Bytes or floats; empty: black.
  std::vector<std::shared_ptr<PixelBuffer const>> mLevels;
  std::array<Float32, 256> mCurve;  // from bytes to light

  mutable std::atomic<Bool> mIsWanted = true;
  std::atomic<Bool> mIsRead = false;
  std::future<void> mReading;  // its end waits for the thread
};
