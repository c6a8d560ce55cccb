/*
 * Reads a template from the plug-in's resources into an ASCII string, which callers may join with
 * further templates and then fill in by replacing tokens.
 */
#include "utils/ShaderLoader.h"

#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "kestal/FileUtils.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix::OpenGL {

Io::Path buildFileName(char const* name) {
  Io::Path path;
  Converter::convertPath(GeGetPluginPath() + Filename("res") + Filename("OpenGL") + Filename(name), path);
  return path;
}

ShaderLoader::ShaderLoader(char const* name) {
  Optional<String> const text = Io::readTextFile(buildFileName(name), Io::TextEncoding::Utf8, Io::OpenFlag::Read);
  if (!text) {
    GePrint("(NUBRIX)Loading OpenGL Shader Failed.");
    return;
  }

  // Compilers take ASCII only: one question mark for each other sign, of which UTF-8 continues with 10xxxxxx.
  for (char const c : text->toUtf8()) {
    // "é" is C3 A9 in UTF-8: C3 gives the question mark, A9 passes neither test.
    if ((c & 0x80) == 0) mSource += c;
    if ((c & 0xC0) == 0xC0) mSource += '?';
  }
}

ShaderLoader& ShaderLoader::operator+=(ShaderLoader const& other) {
  if (!mSource.empty() && !mSource.ends_with('\n')) mSource += '\n';
  mSource += other.mSource;
  return *this;
}

void ShaderLoader::replaceTokens(Stack<TokenBijection> const& pairs) {
  // The search goes on behind the inserted value, so a value that contains its own token is not
  // expanded again and the loop ends.
  for (auto const& [token, value] : pairs)
    for (std::size_t at = 0; (at = mSource.find(token, at)) != std::string::npos; at += value.size())
      mSource.replace(at, token.size(), value);
}

}
