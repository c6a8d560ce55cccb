// Edits are undone step by step and redone: the document is as it was, value by value.
#include <fstream>
#include <sstream>

#include "RandomEdits.h"
#include "lights/SkyParameters.h"
#include "materials/shaders/NormalParameters.h"
#include "renderer/utils/LightMixBaker.h"

namespace {

// Makes random edits in steps, then undoes and redoes them all, comparing the document's saved
// text after every move. beginStep() and endStep() enclose a step as one undo group, and endStep()
// records its name and the resulting state. The saved text serves as the measure, so a difference
// that saving leaves out goes unnoticed.
class UndoneEdits : public RandomEdits {
 protected:
  // As it would be saved
  std::string describe() const {
    constexpr Int32 JSON = DocumentFormat::Json;
    std::string const file = (folder / "state.json").string();
    // An EXPECT, since a fatal ASSERT cannot be used in a function that returns a value. The file
    // is overwritten by each call.
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, JSON));
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
  }
  static std::string findDifference(std::string const& a, std::string const& b) {
    auto const [first, second] = std::ranges::mismatch(a, b);
    // Shows up to 300 characters before the first difference: one at 1000 prints from 700, one at
    // 120 from the beginning. The minimum keeps the unsigned subtraction from wrapping.
    size_t const at = size_t(first - a.begin()), start = at - std::min<size_t>(at, 300);
    return a.substr(start, 500) + "\n--- and now ---\n" + b.substr(start, 500);
  }

  // A light mix goes into whatever gives light.
  void bake() {
    using namespace Kestal::Nubrix;
    // Works inside the group that beginStep() has opened, yet a single Undo() must take back the
    // whole step.
    UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
    LightMixBaker baker(*document, {0.5f, 1, 0.7f}, 1.5f, &undo);
    Kestal::Stack<BaseObject*> objects;
    // Picks may come back empty, and nothing here removes duplicates, so the baker gets between
    // none and three entries.
    for (int i = 0; i < 3; ++i)
      if (BaseObject* const object = pickObject()) objects.push_back(object);
    baker.bake(objects);
  }
  void takeAtmosphere() {
    using namespace Kestal::Nubrix;
    if (BaseObject* const sky = pickObject(ObjectType::Sky))
      document->UserSetParameter(sky, DescID(SkyParameter::Atmosphere), GeData(true));
  }
  void linkNormals() {
    using namespace Kestal::Nubrix;
    BaseMaterial* const material = pickMaterial();
    if (!material) return;
    BaseShader* const normals = BaseShader::Alloc(ShaderType::Normal);
    BaseShader* const bitmap = BaseShader::Alloc(pick(2) ? ShaderType::Bitmap : NodeType::BitmapShader);
    for (BaseShader* const shader : {normals, bitmap}) {
      // Inserted first, because a NEWOBJ entry is made for an object that is already in the
      // document.
      material->InsertShader(shader);
      document->AddUndo(UNDOTYPE::NEWOBJ, shader);
    }
    // Closes the caller's step and opens another, so inserting and linking are undone separately.
    // The caller's endStep() then closes the second.
    endStep("insert normals");
    beginStep();
    document->UserSetParameter(normals, DescID(NormalParameter::Texture), GeData(bitmap));
  }
  // Each has something to undo, whatever it finds to edit.
  void beginStep() {
    document->StartUndo();
    // Without an entry, a step that found nothing to edit could leave no group behind, and the
    // Undo() calls would no longer match the names.
    document->AddUndo(UNDOTYPE::Bits, document->GetFirstObject());
  }

  void endStep(std::string const& name) {
    document->EndUndo();
    mNames.push_back(name);
    mStates.push_back(describe());
  }

  // mStates[i] is the document before step i and mStates[i + 1] the one after it.
  std::vector<std::string> mNames, mStates;  // one state more: the first
};

}

TEST_F(UndoneEdits, LeaveTheDocumentAsItWas) {
  constexpr int ROUNDS = 4, STEPS = 25;  // of one to three edits
  withTimeAndFiles = false;
  openAsUser(OBJECTS, MATERIALS);
  for (int round = 0; round < ROUNDS; ++round) {
    // Each round starts from where the last redo ended, so edits pile up over the rounds.
    mStates = {describe()};
    mNames.clear();
    for (int i = 0; i < STEPS; ++i) {
      beginStep();
      std::string name;
      switch (pick(10)) {
        case 0:
          bake(), name = "bake";
          break;
        case 1:
          takeAtmosphere(), name = "take atmosphere";
          break;
        case 2:
          linkNormals(), name = "link normals";
          break;
        default:
          name = makeEdits();
      }
      endStep(name);
    }
    // Runs from the last step to the first; the test before the decrement keeps the unsigned index
    // from wrapping. The count comes from mNames, as linkNormals() can add a second step to a
    // turn.
    for (size_t i = mNames.size(); i-- > 0;) {
      // Fatal on failure, since every later comparison would be off as well.
      ASSERT_TRUE(document->Undo());
      std::string const now = describe();
      ASSERT_TRUE(now == mStates[i]) << mNames[i] << " undone\n" << findDifference(mStates[i], now);
    }
    for (size_t i = 0; i < mNames.size(); ++i) {
      // Steps forward again, so the state to match is the one after step i.
      ASSERT_TRUE(document->Redo());
      std::string const now = describe();
      ASSERT_TRUE(now == mStates[i + 1]) << mNames[i] << " redone\n" << findDifference(mStates[i + 1], now);
    }
  }
}
