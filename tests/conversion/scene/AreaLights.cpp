// Tarv's area lights in documents. How bright they are, the pictures tell.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/converters/TarvLightValues.h"
#include "conversion/scene/definitions/lights/CinemaLight.h"
#include "conversion/scene/definitions/lights/NubrixLight.h"
#include "lights/LightParameters.h"
#include "materials/LightMaterialParameters.h"
#include "renderer/utils/ObjectVisibility.h"

using namespace Kestal::Nubrix;
using Conversion::Tags::Tarv::LightTag;

namespace {

// Opens a scene, converts it and leaves the result to be looked up by name. Both text arguments
// are pasted into JSON: the tag's text must hold at least one member and no trailing comma,
// whereas the additional text is empty or ends with a comma.
class ForeignAreaLights : public ConversionTest {
 protected:
  // A lamp with this tag stands beside a mesh.
  void openLamp(std::string const& tag, std::string const& more = "") {
    open(R"("materials": [{ "id": "paint", "type": 5703, "name": "paint" }],
            "layers": [{ "id": "quiet", "params": { "990004": false } }],
            "objects": [{ "type": 5159, "id": "cube", "name": "cube", "tags": [{ "type": 5616, "material": "paint" }] },
              { "type": 5102, "name": "lamp", "pos": [1, 2, 3], "rot": [0.1, 0.2, 0.3], "scale": [2, 1, 1], )" +
         more + R"("tags": [{ "type": 1020441, "params": { "1095": 3, )" + tag + "} }] }]");
    // Cleared after opening, so that lines taken later come from the conversion.
    ClearConsole();
    convert();
  }
  // Gives the first tag of the type, or null. The object itself must exist.
  BaseTag* getTag(char const* object, Int32 type) const { return findObject(object)->GetTag(type); }
};

}

TEST_F(ForeignAreaLights, HaveTheValuesOfNewNodes) {
  // An empty set means that the defaults written in the definition match those of a freshly made
  // node.
  EXPECT_EQ(getDifferences<Conversion::Lights::Cinema::Light>(), std::set<Int32>{});
  EXPECT_EQ(getDifferences<Conversion::Lights::Nubrix::Light>(), std::set<Int32>{});
}

TEST_F(ForeignAreaLights, BecomeLightObjectsInTheirPlace) {
  openLamp(R"("1061": 7.0, "1066": 9, "1010": true, "1007": true, "1104": 0.5, "1022": 30.0)",
           R"("params": {"906": false}, "editorMode": 1, "children": [{ "type": 5160, "name": "bulb" }], )");
  // Looked up again by name, because the conversion puts another object in the lamp's place.
  BaseObject& lamp = *findObject("lamp");
  ASSERT_EQ(lamp.GetType(), ObjectType::Light);
  EXPECT_EQ(lamp.GetAbsPos(), Vector(1, 2, 3));
  EXPECT_EQ(lamp.GetAbsScale(), Vector(2, 1, 1));
  EXPECT_FALSE(lamp.GetDeformMode());
  EXPECT_EQ(lamp.GetEditorMode(), 1);
  BaseContainer const& c = *lamp.GetDataInstance();
  EXPECT_EQ(c.GetFloat(LightParameter::SizeX), 30);
  EXPECT_EQ(c.GetFloat(LightParameter::SizeY), 200);
  EXPECT_EQ(c.GetFloat(LightParameter::Directionality), 0.5);
  EXPECT_EQ(c.GetVector(LightParameter::Color), Vector(1, 0.9, 0.8));
  EXPECT_TRUE(c.GetBool(LightParameter::TwoSided));
  EXPECT_FALSE(c.GetBool(LightParameter::VisibleDirectly));
  // What lay below it still does.
  ASSERT_TRUE(findObject("bulb"));
  EXPECT_EQ(findObject("bulb")->GetUp(), &lamp);
}

TEST_F(ForeignAreaLights, OfDomesBecomeSkies) {
  openLamp(R"("1009": 2, "1061": 3.0, "1036": 7, "1035": true, "1010": true)");
  BaseObject& sky = *findObject("lamp");
  ASSERT_EQ(sky.GetType(), Osky);
  EXPECT_EQ(takeLines().size(), 0u);
  // The sky shines through a light material on a texture tag, not through parameters of its own.
  auto* const texture = static_cast<TextureTag*>(getTag("lamp", NodeType::TextureTag));
  ASSERT_TRUE(texture && texture->GetMaterial());
  EXPECT_EQ(texture->GetMaterial()->GetType(), MaterialType::Light);
  constexpr Int32 PROJECTION = 1004, CYLINDRICAL = 1, SEEN_BY_CAMERA = 15010;
  EXPECT_EQ(texture->GetDataInstance()->GetInt32(PROJECTION), CYLINDRICAL);
  BaseTag* const compositing = getTag("lamp", TagType::Compositing);
  ASSERT_TRUE(compositing);
  // A sky has no such switch itself, so being hidden from the camera is carried by a compositing
  // tag.
  EXPECT_FALSE(compositing->GetDataInstance()->GetBool(SEEN_BY_CAMERA));

  // The same shape with its other values left at their defaults: no compositing tag is needed, but
  // the mapping and the dome's form are reported.
  openLamp(R"("1009": 2)");
  EXPECT_FALSE(getTag("lamp", TagType::Compositing));
  auto const lines = takeLines();
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_EQ(lines[0], "The dome light \"lamp\": Angular is not supported");
  EXPECT_EQ(lines[1], "The dome light \"lamp\": Only support spherical dome light.");
}

TEST_F(ForeignAreaLights, OfMeshesMakeThemShine) {
  openLamp(R"("1009": 3, "1200": {"link": "cube"}, "1061": 3.0)");
  // The light moves into the mesh's material, so no object is left for the lamp.
  EXPECT_FALSE(findObject("lamp"));
  // Above all that the mesh showed before
  BaseTag* last = findObject("cube")->GetFirstTag();
  while (last->GetNext()) last = last->GetNext();
  // The cube already has its paint, and a later texture tag covers an earlier one; the light must
  // therefore be the last.
  ASSERT_EQ(last->GetType(), NodeType::TextureTag);
  BaseMaterial* const material = static_cast<TextureTag*>(last)->GetMaterial();
  ASSERT_TRUE(material);
  EXPECT_EQ(material->GetType(), MaterialType::Light);
  EXPECT_EQ(material->GetDataInstance()->GetFloat(LightMaterialParameter::Emission.level), 3);

  // With no mesh linked there is nothing to shine, and the lamp becomes an ordinary light object
  // instead of vanishing.
  openLamp(R"("1009": 3)");
  EXPECT_EQ(findObject("lamp")->GetType(), ObjectType::Light) << "without a mesh";
}

TEST_F(ForeignAreaLights, KeepTheirOtherTags) {
  // One shape that becomes a light object and one that becomes a sky, as they are built in
  // different ways.
  for (std::string const shape : {"0", "2"}) {
    SCOPED_TRACE(shape);
    open(R"("materials": [{ "id": "gel", "type": 5703, "name": "gel" }],
            "objects": [{ "type": 5159, "id": "cube", "name": "cube" }, { "type": 5102, "name": "lamp", "tags": [
              { "type": 5616, "material": "gel" },
              { "type": 5676, "params": { "1001": {"link": "cube"} } },
              { "type": 1020441, "params": { "1095": 3, "1009": )" +
         shape + R"( } }, { "type": 1036017, "params": { "15011": false } }, { "type": 1021738 }] }])");
    convert();
    // Makes sure that a conversion took place; on an untouched lamp the tags would prove nothing.
    ASSERT_NE(findObject("lamp")->GetType(), Olight);
    BaseTag* const target = getTag("lamp", NodeType::TargetTag);
    ASSERT_TRUE(target && getTag("lamp", TagType::Compositing));
    // The tag has to keep its link as well as its place on the object.
    EXPECT_EQ(target->GetDataInstance()->GetLink(1001, document), findObject("cube"));
    // The foreign tags have done their work: the light tag became the object, the compositing tag
    // the host's own kind.
    EXPECT_FALSE(getTag("lamp", LightTag::TYPE) || getTag("lamp", NodeType::TarvCompositingTag));
    auto* const texture = static_cast<TextureTag*>(getTag("lamp", NodeType::TextureTag));
    // A sky does have a texture tag, but with its light material. The gel must be gone in both
    // cases.
    EXPECT_TRUE(!texture || texture->GetMaterial() != findMaterial("gel"));
  }
}

TEST_F(ForeignAreaLights, MoveAsBefore) {
  // A sphere in lumens, below something that is turned, with a frozen place of its own
  open(R"("objects": [{ "type": 5140, "rot": [0.5, 0, 0], "children": [{
      "type": 5102, "name": "lamp", "keys": { "903": [[0, [0, 0, 0]], [20, [100, 0, 40]]], "904.1001": [[0, 0], [20, 1]] },
      "tags": [{ "type": 1020441, "params": { "1095": 3, "1009": 1, "1060": 1, "1061": 1000.0, "1024": 5.0 },
        "keys": { "1061": [[0, 1000], [10, 3000]], "1067": [[0, [1, 0, 0]], [10, [0, 0, 1]]], "1104": [[0, 1]] } }] }] }])");
  findObject("lamp")->SetFrozenPos({10, 0, 0});
  // Setting the time alone moves nothing; the passes evaluate the keys that the matrices and
  // parameters are then read from.
  auto const setFrame = [&](Int32 frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  };
  constexpr Int32 FRAMES[] = {5, 10, 20};
  std::vector<Matrix> places;
  // Global matrices are recorded before converting, so parent, frozen place and keys are compared
  // as one result.
  for (Int32 const frame : FRAMES) setFrame(frame), places.push_back(findObject("lamp")->GetMg());
  // Back to the start, so that the intensity read after converting is the one of the first key.
  setFrame(0);
  ClearConsole();
  convert();

  BaseObject& lamp = *findObject("lamp");
  ASSERT_EQ(lamp.GetType(), ObjectType::Light);
  BaseContainer const& c = *lamp.GetDataInstance();
  Float const atFirst = c.GetFloat(LightParameter::Intensity);
  for (size_t i = 0; i < places.size(); ++i) {
    setFrame(FRAMES[i]);
    Matrix const place = lamp.GetMg();
    EXPECT_LT((place.offset - places[i].offset).GetLength(), 1e-9) << FRAMES[i];
    // The offset alone would miss a rotation that got lost.
    EXPECT_LT((place.zAxis - places[i].zAxis).GetLength(), 1e-9) << FRAMES[i];
  }
  // The loop ended at frame 20, past the last key at 10, where the value stays: 3000 against 1000
  // lumens is three times the first.
  EXPECT_NEAR(c.GetFloat(LightParameter::Intensity), 3 * atFirst, 1e-9 * atFirst);
  EXPECT_EQ(c.GetVector(LightParameter::Color), Vector(0, 0, 1));
  auto const lines = takeLines();
  ASSERT_EQ(lines.size(), 1u);
  // Intensity and colour keep their keys, but directionality cannot, and the user is told so.
  EXPECT_EQ(lines[0], "\"lamp\" has lost the animation of Directionality");
}

TEST_F(ForeignAreaLights, StayDarkWhenConverted) {
  // Four ways to be off, crossed with four shapes. In the last one a key switches the lamp on at
  // frame 1, yet its layer must still keep it dark.
  for (std::string const off : {R"("params": { "906": false }, )", R"("renderMode": 1, )", R"("layer": "quiet", )",
                                R"("layer": "quiet", "keys": { "906": [[0, false], [1, true]] }, )"})
    for (std::string const shape : {"0", "1", "2", "3"}) {
      SCOPED_TRACE(off + shape);
      openLamp(R"("1200": {"link": "cube"}, "1009": )" + shape, off);
      // Goes to the frame of that key, since at frame 0 the lamp would be off anyway.
      document->SetTime(BaseTime(1, document->GetFps()));
      document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
      BaseObject& lamp = *findObject("lamp");
      if (lamp.GetType() == Osky) lamp.SetDeformMode(true);  // renders show also one that is switched off
      EXPECT_FALSE(ObjectVisibility::isVisible(lamp, nullptr));
      // The cube still has just its paint: a lamp that is off must not make its mesh shine, and
      // the lamp stays as an object.
      EXPECT_FALSE(findObject("cube")->GetFirstTag()->GetNext());
    }
}

TEST_F(ForeignAreaLights, HaveDirectionalityInRange) {
  AutoAlloc<BaseTag> tag(LightTag::TYPE);
  // Below 0.01 the result is 0, then it jumps to 0.3 and rises to 1. Values outside the range are
  // held at its ends, and NAN, for which comparisons are false, has to give 0 too.
  std::pair<Float, Float> const VALUES[] = {{0.009, 0}, {0.01, 0.3}, {0.29, 0.41}, {0.5, 0.46}, {0.99, 0.96},
                                            {1, 1},     {1e300, 1},  {-1, 0},      {NAN, 0}};
  for (auto const& [value, expected] : VALUES) {
    LightTag light(*tag);
    // Changes the values read from a fresh tag, not the tag, so no scene is needed.
    light.area.directionality = value;
    EXPECT_EQ(Conversion::getDirectionality(light), expected) << value;
  }
}
