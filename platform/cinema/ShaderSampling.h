#pragma once

#include "cinema/BaseTime.h"
#include "cinema/Filename.h"
#include "cinema/Vector.h"

// derivable, copyable
class InitRenderStruct {
 public:
  InitRenderStruct();  // no document: profile 2, linear workflow on
  explicit InitRenderStruct(BaseDocument* document);
  void Init(BaseDocument* document);  // null = as the default constructor
  static Int32 GetThreadCount(VolumeData const* vd = nullptr);
  BaseDocument* document;
  Filename documentPath;
  Float fps;
  BaseTime time;
  Int32 colourProfile;  // document setting 2101: 0 sRGB, 1 linear, 2 neither
  Bool linearWorkflow;  // document setting 2102
  VolumeData* vd;
  BaseThread* thread;  // both may be null
};

// trivially copyable, all-zero is valid
struct ChannelData {
  Vector position;  // texture coordinates u, v, w
  Vector normal, delta;
  Float time;
  Int32 textureFlags;  // 1 tile, 2 tag 1008, 4 the host asks for alpha
  VolumeData* vd;      // may be null
  Float offset, scale;
};
namespace InitRenderResult {
constexpr Int32 Ok = 0, NotReady = -100, AssetMissing = -101, NodeMissing = -102, UserBreak = -103;
}
namespace ShaderInfo {
constexpr Int32 BitmapShader = 32, ReflectionRay = 0x40, Derivatives = 0x80;
}
