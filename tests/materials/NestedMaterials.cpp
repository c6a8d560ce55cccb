// Materials that use other materials.
#include <set>

#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "materials/MaterialsInPool.h"
#include "materials/OldFiles.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/materials/MaterialSlot.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Parameters as documents hold them.
constexpr Int32 DIFFUSE = 4300, EMISSION_ON = 4105;
// The rows of a select material lie 10 apart: the second material is 23111 and its switch 23110.
constexpr Int32 SELECT_COUNT = 23020, SELECT_ROW = 23040, SELECT_SWITCH = 23100, SELECT_MATERIAL = 23101;
// The links of the layers follow each other directly, but their other parameters lie 10 apart. The
// second layer thus has its material at 12102 and its amount at 12160.
constexpr Int32 BASE = 12100, LAYER = 12101, AMOUNT = 12150, MASK = 12151, ENABLED = 12155, MASK_ENABLED = 12156;
constexpr Int32 NORMAL = 16111, REFLECTED = 16121, REFRACTED = 16131, DIRECT = 16141;

// Tests write parameters straight into the containers, then compare what the pool makes of a
// material with what it makes of the plain colours inside. Handles can be compared by identity as
// long as they come from the same filling of the pool.
class NestedMaterials : public MaterialsInPool {
 protected:
  BaseMaterial* insert(Int32 type, char const* name = "Mat") {
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    material->SetName(name);
    document->InsertMaterial(material);
    return material;
  }
  BaseMaterial* insertColor(::Vector const& color) {
    BaseMaterial* const material = insert(MaterialType::General, "Colour");
    material->GetDataInstance()->SetVector(DIFFUSE, color);
    return material;
  }
  static BaseContainer& parametersOf(BaseMaterial* material) { return *material->GetDataInstance(); }
  // Empties the pool first, since a slot made earlier would not show parameters that were changed
  // since. The result refers to a slot of the pool, so read it before the next call.
  MaterialSlot const& build(BaseMaterial* material) {
    pool.reset();
    return pool.getOrCreateMaterialSlot(material, nullptr);
  }
  // Leaves the pool as it is. After build, this gives the handle that the built material itself
  // uses, which is why the tests can check for equality. With null it gives what the pool takes
  // for no material.
  EntityHolder<IMaterialHandle> getCore(BaseMaterial* material) {
    return pool.getOrCreateMaterial(material, nullptr, MaterialFlag::Default);
  }
  // Expects a native material. For a layered one or a ray switch the cast gives null, so those
  // have to be taken apart first.
  static MaterialMapSlot getDiffuse(EntityHolder<IMaterialHandle> const& material) {
    return dynamicPointerCast<NativeMtlHandle>(material)->data.diffuse.get();
  }
  // The middle of what the viewport shows.
  Rgb getPreview(BaseMaterial* material) {
    AutoAlloc<BaseBitmap> bitmap;
    bitmap->Init(8, 8, 32);
    EXPECT_TRUE(material->InitGLImage(document, nullptr, bitmap, 0, false));
    Int32 r = 0, g = 0, b = 0;
    bitmap->GetPixel(4, 4, r, g, b);
    return Rgb(float(r), float(g), float(b)) * (1 / 255.f);
  }
};

}

// The closure goes level by level: outer, then inner and leaf which it links, then other below
// inner. The link from inner back to outer closes a circle and must neither loop nor list outer
// twice.
TEST_F(NestedMaterials, ListAllThatTheyReach) {
  BaseMaterial *const outer = insert(MaterialType::Select), *const inner = insert(MaterialType::Layered),
                      *const leaf = insert(NodeType::StandardMaterial), *const other = insert(MaterialType::General);
  parametersOf(outer).SetLink(SELECT_MATERIAL, inner);
  parametersOf(outer).SetLink(SELECT_MATERIAL + 10, leaf);
  parametersOf(outer).SetLink(SELECT_MATERIAL + 20, leaf);
  parametersOf(inner).SetLink(LAYER, other);
  parametersOf(inner).SetLink(BASE, outer);  // a circle

  SubmaterialClosure closure(false);
  closure.addClosure(outer);
  // Adds nothing new, as inner was already reached from outer.
  closure.addClosure(inner);
  std::vector<BaseMaterial*> order;
  for (auto const& entry : closure.links()) order.push_back(entry.material);
  EXPECT_EQ(order, (std::vector{outer, inner, leaf, other}));
  // A material is listed once, but with each place that links it. For leaf these are the second
  // and third rows, the latter with the id 23101 + 20 = 23121.
  EXPECT_EQ(closure.links()[leaf]->size(), 2);
  EXPECT_EQ((*closure.links()[leaf])[1].parameterId, SELECT_MATERIAL + 20);

  // Copies use each other; what was not copied is left alone.
  std::unordered_map<BaseMaterial*, BaseMaterial*> copies;
  for (BaseMaterial* const source : {outer, leaf}) {
    copies[source] = source->GetClone(COPYFLAGS::None);
    document->InsertMaterial(copies[source]);
  }
  // There are two ways to say that a material was not copied: other is mapped to null, and inner
  // is missing from the map. Links must be left alone in both cases.
  copies[other] = nullptr;
  {
    // The block ends the undo group, so that the one Undo below takes back all the changed links
    // and nothing else.
    UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
    closure.links().restoreLinksOnMappedMaterials(copies, &undo);
  }
  auto const getLinked = [&](Int32 id) { return parametersOf(copies[outer]).GetLink(id, document); };
  EXPECT_EQ(getLinked(SELECT_MATERIAL), inner);
  EXPECT_EQ(getLinked(SELECT_MATERIAL + 20), copies[leaf]);
  // The originals must not be touched, although outer, which inner links, does have a copy.
  EXPECT_EQ(parametersOf(inner).GetLink(BASE, document), outer);
  EXPECT_EQ(parametersOf(inner).GetLink(LAYER, document), other);
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(getLinked(SELECT_MATERIAL + 20), leaf);
}

// Only outer and inner are copied by hand. Leaf has to come along because both use it, but only
// once per paste.
TEST_F(NestedMaterials, TakeWhatTheyUseIntoOtherDocuments) {
  BaseMaterial *const outer = insert(MaterialType::Select, "Outer"),
                      *const inner = insert(MaterialType::Select, "Inner"),
                      *const leaf = insert(MaterialType::General, "Leaf");
  parametersOf(outer).SetLink(SELECT_MATERIAL, inner);
  parametersOf(outer).SetLink(SELECT_MATERIAL + 10, leaf);
  parametersOf(inner).SetLink(SELECT_MATERIAL, leaf);
  AtomArray copied;
  for (BaseMaterial* const material : {outer, inner}) copied.Append(material);
  CopyNodes(document, copied);

  AutoAlloc<BaseDocument> target;
  // Collects the names and also checks that each link of the first two rows leads to a material of
  // the target. A set that keeps duplicates is needed, as a second paste brings the same names
  // again.
  auto const getNames = [&] {
    std::multiset<std::string> names;
    for (BaseMaterial* each = target->GetFirstMaterial(); each; each = each->GetNext()) {
      names.insert(each->GetName().ToUtf8());
      for (Int32 const id : {SELECT_MATERIAL, SELECT_MATERIAL + 10}) {
        BaseLink const* const link = parametersOf(each).GetBaseLink(id);
        EXPECT_TRUE(!link || link->GetLink(target)) << "leads out of the document";
      }
    }
    return names;
  };
  EXPECT_TRUE(PasteNodes(target));
  EXPECT_EQ(getNames(), (std::multiset<std::string>{"Inner", "Leaf", "Outer"}));
  EXPECT_TRUE(PasteNodes(target));
  // Pasting again makes three more materials instead of using those already there, and a single
  // Undo removes just these.
  EXPECT_EQ(getNames().size(), 6);
  EXPECT_TRUE(target->Undo());
  EXPECT_EQ(getNames().size(), 3);
  EXPECT_EQ(parametersOf(outer).GetLink(SELECT_MATERIAL, document), inner);
}

TEST_F(NestedMaterials, SelectOne) {
  BaseMaterial *const select = insert(MaterialType::Select), *const red = insertColor({1, 0, 0}),
                      *const blue = insertColor({0, 0, 1});
  EXPECT_EQ(build(select).material, getCore(nullptr));  // nothing is linked yet
  EXPECT_EQ(getPreview(select).g, 1);
  // Makes the two materials differ in more than colour, so the cases can see that the slot takes
  // its visibility from the shown material.
  parametersOf(blue).SetBool(CommonMaterial::VisibleInReflections, false);
  parametersOf(select).SetLink(SELECT_MATERIAL, red);
  parametersOf(select).SetLink(SELECT_MATERIAL + 10, blue);

  // The cases build on each other and their order matters. The switch of the second row shows
  // blue, row 1 goes back to red, and row 99 is beyond the end and shows the last one, blue. A
  // count of 1 then leaves only red, though the row was set to 99.
  struct {
    Int32 id, value;
    BaseMaterial* shown;
  } const CASES[] = {
      {SELECT_SWITCH + 10, 1, blue}, {SELECT_ROW, 1, red}, {SELECT_ROW, 99, blue}, {SELECT_COUNT, 1, red}};
  for (auto const& c : CASES) {
    // Goes through the node and not the container, since setting the switch of a row has to change
    // which row is chosen.
    select->SetParameter(c.id, c.value);
    MaterialSlot const& slot = build(select);
    EXPECT_EQ(slot.material, getCore(c.shown)) << c.id << " = " << c.value;
    EXPECT_EQ(slot.data.visibility[RayType::reflected], c.shown == red);
    EXPECT_EQ(getPreview(select).r, c.shown == red ? 1 : 0);
    SubmaterialList shown;
    // Asks only for what is in use: one material, although two are linked.
    select->GetNodeData<BaseNubrixMaterial>()->getSubmaterials(shown, true);
    ASSERT_EQ(shown.materials().size(), 1);
    EXPECT_EQ(shown.begin()->material, c.shown);
  }
}

TEST_F(NestedMaterials, LayOverEachOther) {
  BaseMaterial *const red = insertColor({1, 0, 0}), *const blue = insertColor({0, 0, 1});
  // Takes the ids of the first layer and moves them by 10 to the second, where blue is linked; the
  // first layer stays empty. An amount given as 12150 is thus stored at 12160.
  auto const isLayerShown = [&](std::vector<std::pair<Int32, GeData>> const& parameters) {
    BaseMaterial* const layered = insert(MaterialType::Layered);
    BaseContainer& c = parametersOf(layered);
    c.SetLink(BASE, red);
    c.SetLink(LAYER + 1, blue);
    for (auto const& [id, value] : parameters) c.SetData(id + 10, value);
    MaterialSlot const& slot = build(layered);
    // If no layer shows, the slot only links to the material of the base instead of making a
    // layered one. Both signs of this have to agree.
    EXPECT_EQ(slot.data.isLink(), slot.material == getCore(red));
    return !slot.data.isLink();
  };
  GeData mask = GeData::MakeDefault(DataType::Link);
  BaseShader* const shader = insertShader(NodeType::ColourShader);
  mask.GetBaseLink()->SetLink(shader);
  EXPECT_FALSE(isLayerShown({}));  // its amount is 0
  EXPECT_TRUE(isLayerShown({{AMOUNT, 0.1}}));
  EXPECT_FALSE(isLayerShown({{AMOUNT, 0.1}, {ENABLED, false}}));
  // A mask replaces the amount, so the layer shows even though its amount is still 0. With the
  // mask switched off, the amount of 0 counts again and hides it.
  EXPECT_TRUE(isLayerShown({{MASK, mask}}));
  EXPECT_FALSE(isLayerShown({{MASK, mask}, {MASK_ENABLED, false}}));

  // Without a base the lowest layer takes its place.
  BaseMaterial* const layered = insert(MaterialType::Layered);
  auto const isAmountOffered = [&] { return layered->GetEnabling(DescID(AMOUNT), {}, DESCFLAGS_ENABLE(0), nullptr); };
  EXPECT_TRUE(isAmountOffered());
  parametersOf(layered).SetData(MASK, mask);
  EXPECT_FALSE(isAmountOffered()) << "beside a mask it does nothing";
  parametersOf(layered).Remove(MASK);
  parametersOf(layered).SetLink(LAYER, blue);
  parametersOf(layered).SetLink(LAYER + 1, red);
  // Blue in the first layer keeps its amount of 0 and must still show, since it now serves as the
  // base.
  parametersOf(layered).SetFloat(AMOUNT + 10, 0.25);
  LayeredMtlData const data = build(layered).data.data.get<LayeredMtlData>();
  EXPECT_EQ(data.baseMaterial.get(), getCore(blue));
  // The list keeps the place of the layer that became the base, so red stays at index 1.
  ASSERT_EQ(data.layers.get().size(), 2);
  EXPECT_EQ(data.layers.get()[1].material, getCore(red));
  EXPECT_EQ(data.layers.get()[1].amount, MaterialMapSlot(Rgb(0.25f, 0.25f, 0.25f)));
  // The preview is expected to show half of each colour, not the 0.25 that the core gets as the
  // amount.
  EXPECT_NEAR(getPreview(layered).r, 0.5, 0.01);
  EXPECT_NEAR(getPreview(layered).b, 0.5, 0.01);
}

TEST_F(NestedMaterials, ComeBackFromTheCore) {
  // A layered material whose base some rays do not see, and more layers than a document can hold.
  BaseMaterial *const red = insertColor({1, 0, 0}), *const layered = insert(MaterialType::Layered);
  parametersOf(red).SetBool(CommonMaterial::VisibleInReflections, false);
  parametersOf(layered).SetLink(BASE, red);
  // Fills all ten layers. The greens run from 0 to 0.9 and the amounts from 0.05 to 0.5, so two
  // layers that change places would be noticed, and no amount is 0, which would hide its layer.
  for (int i = 0; i < 10; ++i) {
    parametersOf(layered).SetLink(LAYER + i, insertColor({0, 0.1 * i, 0}));
    parametersOf(layered).SetFloat(AMOUNT + 10 * i, 0.05 * (i + 1));
  }
  // The data is copied into a handle of its own. It can then take an eleventh layer, which the
  // import has to drop, and it outlasts the next build, which resets the pool.
  auto const handle = makeEntity<LayeredMtlHandle>();
  handle->data = build(layered).data.data.get<LayeredMtlData>();
  handle->data.layers.appendItem({getCore(red), 1.f});

  BaseMaterial* const imported = MaterialImporter::importMaterial(handle, document, {});
  ASSERT_TRUE(imported);
  document->InsertMaterial(imported);
  LayeredMtlData const data = build(imported).data.data.get<LayeredMtlData>();
  ASSERT_EQ(data.layers.get().size(), 10);
  for (int i = 0; i < 10; ++i) {
    auto const former = handle->data.layers.get()[i], latter = data.layers.get()[i];
    EXPECT_EQ(former.amount, latter.amount);
    // The imported materials are new ones with other handles, so their colours are compared.
    EXPECT_EQ(getDiffuse(former.material), getDiffuse(latter.material));
  }
  // The core keeps visibility apart from the look, so the hidden reflections of red come back as a
  // ray switch around it.
  auto const base = dynamicPointerCast<RaySwitcherMtlHandle>(data.baseMaterial.get());
  ASSERT_TRUE(base);
  EXPECT_FALSE(base->data.reflectedVisible.get());
  EXPECT_TRUE(base->data.refractedVisible.get());
  EXPECT_EQ(getDiffuse(base->data.normalMaterial.get()), MaterialMapSlot(Rgb(1, 0, 0)));
}

// Normal, reflected and direct rays have a material, refracted ones have none, which makes the one
// false among the four visibilities.
TEST_F(NestedMaterials, SwitchByRays) {
  BaseMaterial *const red = insertColor({1, 0, 0}), *const blue = insertColor({0, 0, 1}), *const lamp = insertColor({}),
                      *const rays = insert(MaterialType::RaySwitch);
  parametersOf(lamp).SetBool(EMISSION_ON, true);
  parametersOf(rays).SetLink(NORMAL, lamp);
  parametersOf(rays).SetLink(REFLECTED, red);
  parametersOf(rays).SetLink(DIRECT, blue);
  MaterialSlot const& slot = build(rays);
  EXPECT_EQ(slot.data.visibility, MaterialRayVisibility(true, true, false, true));
  EXPECT_EQ(slot.data.data.get<RaySwitcherMtlData>().directMaterial.get(), getCore(blue));
  // The lamp is black but has its emission on, and one linked material that emits is enough.
  EXPECT_TRUE(rays->GetNodeData<BaseNubrixMaterial>()->emitsLight());
  EXPECT_EQ(getPreview(rays).b, 1);  // what the camera sees
  parametersOf(rays).SetInt32(4910, int(RayType::reflected));
  EXPECT_EQ(getPreview(rays).r, 1);
}

// There are two circles: the ray switch reaches itself by way of select, and the layers reach
// themselves by way of the ray switch. Building, asking for light and the preview each have to
// come to an end.
TEST_F(NestedMaterials, MayFormCircles) {
  BaseMaterial *const layered = insert(MaterialType::Layered, "Layers"), *const rays = insert(MaterialType::RaySwitch),
                      *const select = insert(MaterialType::Select);
  parametersOf(layered).SetLink(BASE, rays);
  parametersOf(layered).SetLink(LAYER, insertColor({1, 0, 0}));
  parametersOf(rays).SetLink(NORMAL, select);
  parametersOf(rays).SetLink(DIRECT, layered);
  parametersOf(select).SetLink(SELECT_MATERIAL, rays);
  // Throws away what was logged so far, so that the count below covers this build alone.
  takeLines();
  EXPECT_TRUE(build(layered).material);
  std::vector<std::string> const lines = takeLines();
  ASSERT_EQ(lines.size(), 2);  // each material that contains itself is named
  EXPECT_NE(lines[1].find("Layers"), std::string::npos) << lines[1];
  EXPECT_FALSE(rays->GetNodeData<BaseNubrixMaterial>()->emitsLight());
  EXPECT_GT(getPreview(layered).r, 0.5);
  // The circle is cut only in what the core gets; the user's link stays in the document.
  EXPECT_EQ(parametersOf(rays).GetLink(DIRECT, document), layered);

  // Shadow rays meet the plain look, too.
  BaseMaterial* const self = insert(MaterialType::Layered);
  parametersOf(self).SetLink(BASE, self);
  EXPECT_TRUE(pool.getSubmaterialForRay(build(self), RayType::direct));
}

using OldLayers = OldFiles<MaterialType::Layered>;

// The layered material stands first in the file and names materials that follow it, so its links
// can be resolved only once all are read.
TEST_F(OldLayers, KeepTheirMaterialsAndPreviews) {
  openFrom(0, R"({ "cinema": 1, "materials": [
    {"type": 1035110, "params": {"12100": {"link": "red"}, "12101": {"link": "blue"}, "12150": 0.3, "4901": 7.0}},
    {"id": "red", "type": 1032100, "name": "Red"}, {"id": "blue", "type": 1032100, "name": "Blue"} ] })");
  // The first round checks the old file as it was opened, the second what is left after saving it
  // with level 1. A conversion that ran again on the newer file would show there.
  for (int i = 0; i < 2; ++i) {
    BaseContainer const& c = getParameters();
    EXPECT_TRUE(c.GetBool(CommonMaterial::OwnPreviewSettings));
    EXPECT_EQ(c.GetFloat(AMOUNT), 0.3);
    for (auto const& [id, name] : {std::pair(BASE, "Red"), std::pair(LAYER, "Blue")}) {
      BaseList2D* const linked = c.GetLink(id, document);
      ASSERT_TRUE(linked);
      EXPECT_EQ(linked->GetName(), ::String(name));
    }
    saveAndOpen(1);
  }
}
