// What the plug-in's nodes hold when the user makes them.
#include "cinema/Description.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

using NewNodes = RunningPlugin;

// Tables of defaults store 1 as a whole number and 1.0 as a real one.
TEST_F(NewNodes, HoldValuesOfTheTypesInTheirDescriptions) {
  std::vector<Int32> types = {VideoPostType::Renderer, ObjectType::Light};
  for (int const type : BaseNubrixMaterial::mRegisteredMaterials) types.push_back(type);
  for (int const type : BaseNubrixShader::registeredShaders) types.push_back(type);

  for (Int32 const type : types) {
    BaseList2D* node = BaseList2D::Alloc(type);
    if (!node) continue;  // of another test, in a host that is gone
    AutoAlloc<Description> description;
    EXPECT_TRUE(node->GetDescription(description, DESCFLAGS_DESC())) << type;
    BaseContainer const& parameters = *node->GetDataInstance();
    for (int i = 0; parameters.DataAt(i); ++i) {
      DescID parameter(parameters.IdAt(i));
      if (!description->CompleteId(parameter)) continue;
      Int32 described = parameter[0].dataType;
      if (described == DataType::Switch) described = DataType::Integer;
      if (described == DataType::Colour) described = DataType::Vector;
      EXPECT_EQ(parameters.DataAt(i)->GetType(), described) << type << ", parameter " << parameter[0].id;
    }
    BaseList2D::Free(node);
  }
}
