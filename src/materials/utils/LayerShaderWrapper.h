#pragma once

#include "cinema/BaseShader.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix::NodeSystem {

// The layers of the host's Layer shader as a list that can be edited. The host takes new, moved and removed layers only
// as a whole. First layer on top. Main thread.
struct LayerShaderWrapper {
  struct Layer {
    LayerShaderLayer const* source = nullptr;  // as it was loaded; null: a new one
    Int32 type = 0;
    ::String name;
    BaseContainer parameters;
    Stack<Layer> layers;  // of a folder

    Layer() = default;
    explicit Layer(BaseShader*);  // that shows the shader, if there is one
    BaseList2D* getShader(BaseDocument const*) const;
  };

  explicit LayerShaderWrapper(LayerShader const&);
  bool save(LayerShader&) const;  // false: the shader stays as it was, for example since a layer is of no known kind
  // The list that holds the layer, and its place there; null: it is gone.
  Stack<Layer>* find(LayerShaderLayer const&, int& place);

  Stack<Layer> layers;
};

// Of the host's layers
namespace LayerParameter {
constexpr Int32 Active = 1000, SecondSwitch = 1001, Flags = 1002, Texture = 2002, FirstChild = 2003;
}
enum LayerKind : Int32 { FolderLayer = 1, ShaderLayer = 2 };
LayerShaderLayer* getFirstSubshader(LayerShaderLayer const&);  // of a folder; null: none

}
