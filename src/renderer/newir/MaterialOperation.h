#pragma once

#include <unordered_map>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "renderer/newir/RenderedCopy.h"

namespace Kestal::Nubrix {

// What the check remembers of one material of the user's document.
struct MaterialInfo {
  struct ShaderInfo {
    int type = 0;
    uint32_t dirty = 0;
    BaseShader* parent = nullptr;  // a key
    bool present = false;          // met in the running comparison
    BaseLink link;                 // to the shader: another one may have got its address
  };

  MaterialInfo() = default;
  explicit MaterialInfo(BaseMaterial&);  // as it is now, with all its shaders

  uint32_t dirty = 0;
  bool seen = false;              // by the running check
  bool separatedShaders = false;  // its shaders are followed one by one
  BaseLink link;                  // to the material: undo exchanges it for another one with the same identity
  std::unordered_map<BaseShader*, ShaderInfo> shaders;  // by the user's shader
};

// One edit of a material of the user's document; made and applied like an InteractiveOperation. A changed material
// keeps its copy, and the copy its shaders, so that all links to them stay; only a new type replaces it.
class MaterialOperation {
 public:
  enum class Type : int { Insert, Change, Translation, Removal };

  // Main thread
  static MaterialOperation createInsert(BaseMaterial& user, MaterialInfo&);
  static MaterialOperation createChange(BaseMaterial& user, MaterialInfo&);
  static MaterialOperation createTranslation(BaseMaterial* former, BaseMaterial& user);  // the same under a new address
  static MaterialOperation createRemoval(BaseMaterial* former);

  // Render thread
  bool affectsRender() const;
  void apply(RenderedCopy&, RenderSession&);

  Type getType() const { return mType; }

 private:
  struct ShaderChange {
    enum class Kind : int { Insert, Update, Remove, Keep };
    Kind kind;
    BaseShader* shader;  // the user's; a key
    BaseShader* copy;    // in mNewData; null for Remove
    IrLinkTranslator::Branches branches;
  };

  MaterialOperation(Type type, BaseMaterial* material) : mType(type), mMaterial(material) {}

  Type mType;
  BaseMaterial* mMaterial;              // the user's; of a translation its former address; a key
  BaseMaterial* mTranslated = nullptr;  // its address now; a key
  NodePtr<BaseMaterial> mNewData;       // Insert, Change: a copy of it
  IrLinkTranslator::Branches mBranches;
  Stack<ShaderChange> mShaderChanges;  // of a material whose shaders are followed one by one
};

}
