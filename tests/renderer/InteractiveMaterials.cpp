// Interactive renders follow edits of materials and their textures.
#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"

namespace {

constexpr Int32 COLOUR = 2100;

class InteractiveMaterials : public InteractiveTest {};

}

TEST_F(InteractiveMaterials, AColourChanges) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] },
           { "type": 5159, "name": "box", "tags": [{ "type": 5616, "material": "plain" }] },
           { "type": 1032104, "pos": [0, 0, -600], "params": { "6125": 100 } })",
        R"({ "type": 5703, "id": "plain", "params": { "2100": [1, 0, 0] } })");
  expectLikeFreshRender();
  for (Vector const& colour : {Vector(0, 1, 0), Vector(0, 0, 1)}) {
    document->GetFirstMaterial()->SetParameter(DescID(COLOUR), GeData(colour));
    finishEdit();
    expectLikeFreshRender();
  }
}
