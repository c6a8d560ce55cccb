// What the OpenGL programs of materials are made of.
#include <fstream>

#include "support/RunningPlugin.h"
#include "utils/GLMaterialDescription.h"
#include "utils/ShaderLoader.h"

namespace Kestal::Nubrix::OpenGL {

// Hosts keep the handles with the compiled programs.
TEST(MaterialProgramTexts, HandlesAreStoredInAnOrderThatStays) {
  GlProgramFactory factory;
  GLMaterialDescription description;
  description.setUniformParameters(factory);
  description.setHandles(factory);
  GlWriteDescriptionData written;
  ASSERT_TRUE(description.write(written));

  std::string names;
  for (Int64 const handle : written.values) {
    // Handles count from 1, the list of uniforms from 0: handle 3 is the entry at 2.
    std::string const name = factory.GetRecord().uniforms.at(handle - 1).ToUtf8();
    names += name.substr(name.find("_Nbr") + 4) + " ";
  }
  // The stored values carry no names and are read back by position. Another order would give the
  // handles of an already stored program to the wrong parameters.
  EXPECT_EQ(names,
            "TexFlagInt ProgFlagInt DiffCol DiffTex DiffColLvl DiffMixMode DiffMixVal TranLvl TranLvlTex TranCol "
            "ReflTex ReflCol ReflGloTex ReflGloVal ReflMixMode ReflMixVal "
            "AlpCol AlpTex AlpColLvl AlpMixMode AlpMixVal ");

  GlReadDescriptionData stored{written.values};
  GLMaterialDescription restored;
  ASSERT_TRUE(restored.read(stored));
  EXPECT_EQ(restored.reflectance.glossiness.handle, description.reflectance.glossiness.handle);
  EXPECT_FALSE(restored.read(stored)) << "nothing is left";
}

class ShaderTemplates : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    // The plugin is attached with the temporary folder as its own, which is where the loader finds
    // res/OpenGL.
    host->Attach(CinemaPluginEntry, Filename(folder.c_str()));
    std::filesystem::create_directories(folder / "res/OpenGL");
  }
  // Each call overwrites the same file, so the loader must have read its text by the time it is
  // returned.
  ShaderLoader load(char const* text) {
    std::ofstream(folder / "res/OpenGL/template.fs") << text;
    return ShaderLoader("template.fs");
  }
};

TEST_F(ShaderTemplates, AreJoinedAndFilled) {
  ShaderLoader text = load("_A__ = _B__; // größer");
  text += load("_A__\n");
  text += load("_A__ _C__");
  text.replaceTokens({{"_A__", "_B__"}, {"_B__", "x"}, {"_C__", ""}});
  // Joining adds a line break only where the text before lacks one. Replacements build on each
  // other, _A__ to _B__ to x, and a character outside ASCII becomes one question mark, not one per
  // byte.
  EXPECT_EQ(text.getString(), "x = x; // gr??er\nx\nx ");

  text = load("_A__ _A__");
  text.replaceTokens({{"_A__", ""}});
  EXPECT_EQ(text.getString(), " ");

  ClearConsole();
  EXPECT_EQ(ShaderLoader("missing.fs").getString(), "");
  EXPECT_EQ(GetConsole().size(), 1u);
}

}
