#pragma once

#include <string>

#include "foundation/Stack.h"
#include "kestal/Path.h"

// Texts of OpenGL programs, which lie as templates in the plug-in's resources.
namespace Kestal::Nubrix::OpenGL {

// What stands in a template, and what takes its place.
struct TokenBijection {
  std::string token;  // never empty
  std::string value;
};

Io::Path buildFileName(char const* name);

class ShaderLoader {
 public:
  explicit ShaderLoader(char const* name);           // empty when the file cannot be read, which the console says
  ShaderLoader& operator+=(ShaderLoader const&);     // begins on a line of its own
  void replaceTokens(Stack<TokenBijection> const&);  // one after the other: values may hold later tokens
  std::string const& getString() const { return mSource; }

 private:
  std::string mSource;
};

}
