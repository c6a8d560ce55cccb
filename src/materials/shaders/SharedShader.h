#pragma once

#include <unordered_set>

#include "cinema/NodeMessages.h"
#include "materials/nodesystem/SharedShaderControlBlock.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// One texture in several places of a document. Each place has a node of its own, an instance, which holds a copy of the
// texture and shows its parameters as its own. Instances of the same id are a share: an edit of one copy reaches all.
// Main thread; a render works on a document of its own. An undo handle of null records nothing.
class SharedShader final : public NubrixShaderPlugin<SharedShader, ShaderType::Shared> {
 public:
  static Bool registerPlugin() { return registerShader("xnubrixshared", 2); }
  static SharedShader* cast(BaseList2D* node);          // null: another node
  static BaseShader* findEnclosing(BaseList2D const&);  // the nearest instance above a shader; null: none

  // The one copy that stands for the whole share where it is shown as a single texture; null: none is shared.
  static BaseShader* getRepresentingSubshader(BaseList2D& instance);
  static BaseShader* getRepresentingSubshader(C4DUniqueID const&, BaseDocument&);

  BaseShader* getShader() const { return static_cast<BaseShader*>(GetNode()); }  // the instance itself
  BaseShader* getSubshader() const;   // its copy of the texture; null: none is shared
  C4DUniqueID getId() const;          // of the share; made when missing
  BaseShader* connect();              // finds the share; every operation begins with it. Gives the copy, or null
  Stack<BaseShader*> getInstances();  // of the share, in the document
  // Without those that only lie in further copies of a share around them.
  Stack<BaseShader*> getRepresentingInstances();

  // Joins the share of an instance, or begins one with a plain texture, which then lies in an instance at its place.
  // Null: shares nothing any more. A texture that contains this node is refused.
  void setShader(BaseShader*, UndoHandleRef);
  void unshareSelf(UndoHandleRef);   // the copy takes the place of the instance, which is freed
  void unshare(UndoHandleRef);       // the same for the whole share
  void selfdestruct(UndoHandleRef);  // frees all instances of the share

  Bool Init(GeListNode*) override;
  void Free(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  Bool TranslateDescID(GeListNode*, DescID const&, DescID& realId, C4DAtom*& target) override;
  Int32 GetRenderInfo(BaseShader*) override;
  BaseShader* GetSubsurfaceShader(BaseShader*) override;
  int defaultSubshaderId() const override;
  EntityHolder<IMap> makeMap(Inputs&) override;

 private:
  // What files of older versions hold, until the whole document is read.
  struct OldData {
    bool isLinkOnly = false;  // the link names a texture that the document's hook holds
    Optional<C4DUniqueID> id;
    BaseShader* texture = nullptr;  // owned
    ~OldData() { BaseList2D::Free(texture); }
  };

  void leaveShare();
  void updateName();
  void hold(BaseShader* texture, C4DUniqueID const&, UndoHandleRef);
  void watch(BaseShader& texture);
  void handleEvent(EventNotification const&);
  void follow(BaseShader& source);
  void adoptTexture(DescID const& parameter);
  void requestCommand(Int32 button);
  void runCommand(Int32 button);
  void createShader(UndoHandleRef);
  void convertOldData();

  SharedPtr<SharedShaderControlBlock> mShare;
  AutoPtr<OldData> mOld;
};

// Linking a shader into a receiver that it contains, perhaps through a share, would be a circle.
bool canLinkWithoutRecursion(BaseShader& receiver, BaseShader& candidate);
// Every shader that contains the receiver, itself left out.
std::unordered_set<BaseList2D*> getAffectedShaders(BaseShader& receiver);

}
