#pragma once

#include "cinema/GlMaterial.h"

// The parts of a material's program that OpenGL holds. Names are those of OpenGL objects, 0: none yet.
struct GlProgramFactory::Program {
  struct Texture {
    UInt32 name = 0, number = 0;  // OpenGL gives names again, nobody gives numbers again
  };
  struct Uniform {
    GlUniformParamType type;
    String name;
    Texture texture = {};
  };
  struct Description {
    void* data;
    void (*release)(void*);
  };
  // What materials added to a program, in both parts of the fragment program.
  struct Text {
    String lines, lightLines;
  };

  GlRecord record;
  std::vector<Uniform> uniforms;  // the handle is the place, counted from 1
  std::map<std::pair<Int32, Int32>, Description> descriptions;
  std::vector<GlErrorHandler> errorHandlers;
  Text vertex, fragment;
  Bool isInLightLoop = false, isBuilt = false;
  UInt32 name = 0;

  Uniform* Find(Int64 handle);
  void Build();
  void Forget();                         // the values of the material drawn before
  void Use();                            // with all values; what was not set is 0, or white
  UInt64 GetLook() const;                // changes with any value
  Bool HasTexturesOf(Int32 size) const;  // none is smaller
  Int32 GetLocation(char const* uniform) const;
  static constexpr Int32 FirstTextureUnit = 1;  // the one before is for the lights
};
