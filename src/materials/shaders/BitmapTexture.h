#pragma once

#include "cinema/BaseContainer.h"
#include "materials/maps/NubrixBitmap.h"
#include "materials/utils/FilePatternParser.h"
#include "plugin/ShaderPlugin.h"

// Between the parameters of a bitmap shader and the textures of the core.
namespace Kestal::Nubrix {

// Where the images of a shader lie, for one build of its map.
class TextureFinder {
 public:
  explicit TextureFinder(BaseNubrixShader::BuildShaderData const&);
  Io::Path find(Io::Path const& name) const;  // empty: there is no such file
  String describe() const;                    // where it looks, as the end of a message

 private:
  Filename mFolder;  // of the document, or of its assets
  VideoPostStruct const* mCall = nullptr;
};

// The files of a set of tiles, row by row. Counts that the parameters leave open are found out: a row ends with the
// first file that is missing.
struct TileFiles {
  TileFiles(BaseContainer const& parameters, TextureFinder const&);

  int columns = 1, rows = 1;
  Stack<Io::Path> files;  // empty: this tile is missing
  Io::Path firstMissing;
};
FilePatternParser readPattern(BaseContainer const& parameters);

struct LoadedImages {
  NubrixBitmap::Tiles tiles;  // of one image: a single one
  int columns = 1, rows = 1;
  String problem;  // what the user must know, for the end of a sentence that begins with the shader; empty: none
};
LoadedImages loadImages(BaseNubrixShader::BuildShaderData const&, BaseContainer const& parameters);

NubrixBitmap::Config readConfig(BaseContainer const& parameters);
// What the core shows without the host: a texture in the host's coordinates that needs no other map.
EntityHolder<IMap> makeStandalone(EntityHolder<TextureMap> const&, BaseContainer const& parameters);
bool importTexture(TextureMap const&, ImportSettings const&, BaseContainer& parameters);  // false: no file

double getTiling(double size);  // how often an image of this size fits; 0 when there is hardly any

}
