#pragma once

#include <unordered_map>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "nubrix/Forward.h"
#include "renderer/newir/RenderedCopy.h"

namespace Kestal::Nubrix {

// What the check remembers of one material of the user's document.
struct MaterialInfo {
  struct ShaderInfo {
    uint32_t dirty = 0;  // with all shaders inside it
    BaseLink link;       // to the shader: another one may have got its address
  };

  MaterialInfo() = default;
  explicit MaterialInfo(BaseMaterial&);  // as it is now

  uint32_t dirty = 0;
  uint64_t shaderTree = 0;                              // tells which shaders it holds, at any depth; 0: none
  BaseLink link;                                        // to the material, for the same reason
  std::unordered_map<BaseShader*, ShaderInfo> shaders;  // those that the material holds itself; keys
};

// One edit of a material of the user's document; made and applied like an InteractiveOperation. A changed material
// keeps its copy, and so do the textures in it that have not changed.
class MaterialOperation {
 public:
  enum class Type : int { Insert, Change, Removal };

  // Main thread. The record of the material is brought up to date.
  static MaterialOperation createInsert(BaseMaterial& user, MaterialInfo&);
  static MaterialOperation createChange(BaseMaterial& user, MaterialInfo&);
  static MaterialOperation createRemoval(BaseMaterial* former, MaterialInfo const&);

  // Render thread
  void apply(RenderedCopy&, RenderSession&);

  Type getType() const { return mType; }
  BaseMaterial const* getMaterial() const { return mUser; }  // the user's; a key
  bool hasOtherShaders() const { return mHasOtherShaders; }  // some are new there, or have left it

 private:
  MaterialOperation(Type type, BaseMaterial* user, BaseLink const& identity)
      : mType(type), mUser(user), mIdentity(identity) {}
  void copyMaterial();
  void insert(RenderedCopy&, MaterialPool&);
  void edit(BaseMaterial&, IrLinkTranslator&, MaterialPool&);
  void separateShaders(BaseMaterial&, IrLinkTranslator&, IrLinkTranslator::Branches& changed);
  static void remove(BaseMaterial&, RenderedCopy&, RenderSession&);

  Type mType;
  BaseMaterial* mUser;                   // a key
  BaseLink mIdentity;                    // of the user's material: undo brings it back at another address
  NodePtr<BaseMaterial> mNewData;        // Insert, Change: a copy of it
  IrLinkTranslator::Branches mBranches;  // from what it holds to what the copy holds
  Stack<BaseShader*> mUnchangedShaders;  // Change: the user's; keys
  Stack<BaseShader*> mOtherShaders;      // Change: those that have got the address of a former one
  bool mHasOtherShaders = false;
};

}
