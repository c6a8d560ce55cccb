#pragma once

#include <map>
#include <memory>
#include <vector>

#include "cinema/GeData.h"

// How materials draw themselves in the views of R20 and R21 hosts: by messages to MaterialData::GlMessage, on the main
// thread, while somebody looks at a view. Answers: 1 done, 2 error, 0 not handled.
constexpr Int32 GL_GET_IDENTITY = 450000200, GL_ADD_UNIFORMS = 450000201, GL_ADD_CODE = 450000202;
constexpr Int32 GL_INIT_DESCRIPTION = 450000203, GL_SET_UNIFORMS = 450000204;

class GlProgramFactory;
// What was stored of a description.
struct GlWriteDescriptionData {
  std::vector<Int64> values;
};
struct GlReadDescriptionData {
  std::vector<Int64> values;
  std::size_t next = 0;
};
struct GlIdentity {
  std::vector<UChar> bytes;
};
// materials OR 0x10000037 into flags
struct GlGetIdentity {
  GlIdentity* identity;
  UInt32 flags;
  Bool used;
};
struct GlAddUniformParametersMsg {
  GlProgramFactory* factory;
  Int32 objectIndex;
  Int64 identityOffset;
};
struct GlAddProgramCodeMsg {
  GlProgramFactory* factory;
  Int32 objectIndex;
  Int64 identityOffset;
};
struct GlInitDescriptionMsg {
  GlProgramFactory* factory;
  Int32 objectIndex;
  Int64 identityOffset;
};
struct GlSetUniformParametersMsg {
  BaseDraw* view;
  BaseDocument* document;
  BaseMaterial* material;
  GlProgramFactory* factory;
  Int32 textureSize /* exponent */;
  Float alpha /* out */;
  Int32 objectIndex;
  Int64 identityOffset;
};

enum class GlProgramType : Int32 { Vertex = 1, Fragment = 2 };
enum class GlUniformParamType : Int32 { OneFloat = 0, FourFloats = 3, OneInteger = 8, Texture2D = 16 };
enum class DRAW_ALPHA : Int32 { None = 10, Normal = 12, Image = 13 };
using GlErrorHandler = Int32 (*)(String const& text);
struct GlRecord {
  std::vector<String> uniforms, lines, errors;
  std::map<Int64, GeData> values;  // by handle; of a texture its width, 0: none
};

// One OpenGL program, and a record of what it was told. Materials whose identity is the same share one.
class GlProgramFactory {
 public:
  static void* _IncreaseBufferSize(GlGetIdentity* identity, Int32 size, Int32 line, char const* file);
  // the same record for the same numbers, released with the factory
  void* GetDescriptionData(Int32 objectIndex, Int32 dataIndex, void* (*alloc)(), void (*release)(void*),
                           Bool (*read)(GlReadDescriptionData*, void*),
                           Bool (*write)(GlWriteDescriptionData*, void const*));
  String AddUniformParameter(GlProgramType program, GlUniformParamType type, char const* name);  // the name it assigns
  Int64 GetParameterHandle(GlProgramType program, char const* assignedName);                     // 0 = unknown
  void AddErrorHandler(GlErrorHandler handler);
  void StartLightLoop();
  void AddLine(GlProgramType program, String const& text);
  void SetParameterReal(Int64 handle, Float32 value);
  void SetParameterReal4(Int64 handle, Float32 const* values);
  void SetParameterUint(Int64 handle, UInt32 value);
  // (handle, bitmap or null, 0, 13); null is white
  void SetParameterTexture2D(Int64 handle, BaseBitmap const* bitmap, Int32 flags, DRAW_ALPHA alpha, void* = nullptr);
  static Bool WriteParameter(GlWriteDescriptionData* data, Int64 value);
  static Bool ReadParameter(GlReadDescriptionData* data, Int64& value);  // false at the end

  GlRecord const& GetRecord() const;  // read back
  Bool IsReady();                     // compiled and linked; a mistake goes to the error handlers, once

  GlProgramFactory();
  ~GlProgramFactory();
  struct Program;
  Program& GetProgram() { return *mProgram; }  // for the host's own drawing

 private:
  std::unique_ptr<Program> const mProgram;
};

// The program of a material, with this material's values. Null: it has none. The texture size is an exponent.
GlProgramFactory* GetMaterialProgram(BaseMaterial* material, BaseDraw* view, Int32 textureSize);
