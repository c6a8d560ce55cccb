/*
 * Compares a core that keeps its scene between renders with one that meets the same scene for the
 * first time. Each edit goes to the kept core and is also recorded in a Thing, which holds the
 * shape, material and transforms needed to build its group again elsewhere. After a round of edits
 * and interrupted renders, findOtherPass builds a second core from these records and compares the
 * pictures byte by byte. This relies on records, places and order matching those of the kept core.
 */
#include <random>
#include <thread>

#include "CoreFixture.h"
#include "kestal/Thread.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {

namespace {

using Random = std::mt19937;
// Gives 0 to count - 1; count must not be 0. The plain remainder yields the same numbers with
// every standard library, which std::uniform_int_distribution does not promise.
int draw(Random& random, int count) { return int(random() % unsigned(count)); }
float drawBetween(Random& random, float low, float high) {
  return low + (high - low) * float(random() % 1024) / 1024.f;
}

EntityHolder<IMaterialHandle> makeDisplaced() {
  auto material = makeEntity<NativeMtlHandle>();
  material->data.diffuse = MaterialMapSlot(Rgb(0.6f, 0.4f, 0.2f));
  CommonMtlData common;
  DisplacementMaterialData displacement;
  displacement.enabled = true;
  displacement.maxLevel = 1;
  displacement.map = MaterialMapSlot(0.5f);
  common.displacement = displacement;
  material->data.common = common;
  return material;
}

// Two strands that bend while the shutter is open.
EntityHolder<IGeometryObject> makeHair() {
  auto hair = makeEntity<HairObject>();
  for (float const bend : {0.f, 0.5f}) {
    HairObject::MbSnapshot snapshot;
    snapshot.vertices.setItems({{0, 0, 0, 0.2f}, {bend, 1, 0, 0.1f}, {0.5f, 0, 0, 0.2f}, {0.5f, 1, bend, 0.1f}});
    hair->data.mbSnapshots.appendItem(snapshot);
  }
  // First vertex and number of vertices: the strands use vertices 0 and 1, and 2 and 3.
  hair->data.strands.setItems({{0, 2}, {2, 2}});
  return hair;
}

}

// The list of things must keep its size once they are in the core, because instances are given the
// address of their Thing, and its index serves as their number.
class KeptSceneTest : public CoreTest {
 protected:
  // One group of the scene; the caller changes it and tells the core that keeps its scene.
  struct Thing {
    IGeometryGroup* group = nullptr;  // null: an empty place
    EntityHolder<IGeometryObject> shape;
    EntityHolder<IMaterialHandle> material;
    Stack<AnimatedType<AffineTm>> transforms;  // one instance each
    Stack<IInstance*> instances;
  };

  KeptSceneTest() {
    prepare(*core);
    core->getSettings().set(Setting::Interactive, true);
    core->prepareInteractive();
  }
  static void prepare(IRenderingCore& target) {
    target.getSettings().set(Setting::PassLimit, 2);
    target.getSettings().set(Setting::DisplacementPixels, 4.f);
    // Passes 0 to 3 in findOtherPass belong to these four elements; a further one needs a higher
    // limit there.
    for (auto const type : {RenderElementType::WorldPosition, RenderElementType::Normals,
                            RenderElementType::SourceColor, RenderElementType::Id}) {
      RenderElementData element;
      element.elementType = Variant<RenderElementType, int>(type);
      element.idInfo.edit()->type = RenderElementParams::IdType::SourceNode;
      target.getFrameBuffer().addElement(element);
    }
  }

  static AnimatedType<AffineTm> drawTransform(Random& random) {
    AffineTm transform;
    // One in twelve gets scale 0. Of all transforms, about one in four also moves by 1 along x
    // while the shutter is open.
    float const scale = draw(random, 12) ? drawBetween(random, 0.3f, 1.5f) : 0;  // flat ones are not rendered
    for (int i = 0; i < 3; ++i) {
      transform.m[i][i] = scale;
      transform.m[i][3] = drawBetween(random, -3, 3);
    }
    if (draw(random, 4)) return transform;
    AffineTm end = transform;
    end.m[0][3] += 1;
    AnimatedType<AffineTm> moving;
    moving.samples = Array<AffineTm>(ArrayView<AffineTm const>{transform, end});
    return moving;
  }
  static EntityHolder<IGeometryObject> drawShape(Random& random) {
    float const size = drawBetween(random, 0.3f, 1);
    switch (draw(random, 4)) {
      case 0:
        return makeEntity<SphereObject>();
      case 1:
        return makeHair();
      default:
        return makeQuad({}, {0, 0, size}, {size, 0.2f, 0});
    }
  }
  static EntityHolder<IMaterialHandle> drawMaterial(Random& random) {
    Rgb const color{drawBetween(random, 0, 1), drawBetween(random, 0, 1), 0.5f};
    switch (draw(random, 6)) {
      case 0:
        return makeLight(color * 10);
      case 1:
        return makeDisplaced();
      default:
        return makeDiffuse(color);
    }
  }

  // Forgets the old instance pointers first, since after a reset of the group they must not be
  // used again. The number is the thing's place, so that it is equal in both cores.
  static void addInstances(Thing& thing, uint64_t number) {
    thing.instances.clear();
    for (auto const& transform : thing.transforms) {
      IInstance* const instance = thing.group->addInstance(transform, OpaqueHandle(&thing));
      instance->addMaterial(thing.material);
      instance->setUserProperties(ArrayView<uint64_t const>{Randomizer::INSTANCE_HASH}, ArrayView<Any const>{number});
      thing.instances.push_back(instance);
    }
  }
  // Overwrites the thing's group and instances, so a thing that is already in one core has to be
  // copied before it goes to another.
  static void addTo(IRenderingCore& target, Thing& thing, uint64_t number) {
    thing.group = target.getScene().createGeometryGroup();
    thing.group->addObject(thing.shape);
    addInstances(thing, number);
  }

  // New things take the lowest empty places, as in the core: then both scenes have the same order, and even the noise
  // of their pictures is the same.
  void addThing(Random& random) {
    int place = 0;
    while (place < things.size() && things[place].group) ++place;
    if (place == things.size()) return;
    // Braces evaluate their parts from left to right, so shape, material and transform are drawn
    // in the same order with every compiler.
    things[place] = {nullptr, drawShape(random), drawMaterial(random), {drawTransform(random)}, {}};
    addTo(*core, things[place], uint64_t(place));
  }
  void removeThing(Thing& thing) {
    // The group has to go first, as the next line drops the pointer to it along with the holds on
    // shape and material.
    core->getScene().removeGeometryGroup(thing.group);
    thing = {};
  }
  // One edit: a new shape, new material or rebuilt group in one case of five each, a new transform
  // in the other two. The thing must be an element of things, not a copy, since its place is
  // worked out from its address.
  void change(Thing& thing, Random& random) {
    switch (draw(random, 5)) {
      case 0:
        thing.shape = drawShape(random);
        return thing.group->setObject(thing.shape);
      case 1:
        thing.material = drawMaterial(random);
        for (IInstance* instance : thing.instances) {
          instance->dropMaterials();
          instance->addMaterial(thing.material);
        }
        return;
      case 2:
        thing.material = drawMaterial(random);
        // The instances are made anew but the shape is not added again, so the group has to keep
        // it through the reset.
        thing.group->reset();
        return addInstances(thing, uint64_t(&thing - things.begin()));
      default:
        thing.transforms[0] = drawTransform(random);
        thing.instances[0]->setTransform(thing.transforms[0]);
    }
  }
  void changeSurroundings(Random& random) {
    camera = {drawBetween(random, -2, 2), 6, -8};
    environment = {0.1f, drawBetween(random, 0, 1), 0.1f};
    setSurroundings(*core);
  }
  void setSurroundings(IRenderingCore& target) const {
    target.getScene().getCameraData().createPerspective(camera, Pos(0, 0, 0), Dir(0, 1, 0), 0.9f, Handedness::Left);
    target.getScene().setEnvironment(ColorOrMap(environment), {});
  }

  // What a core shows that meets the scene for the first time. -2: no difference.
  int findOtherPass() {
    auto fresh = createCore();
    prepare(*fresh);
    setSurroundings(*fresh);
    // Copies share shapes and materials but get groups and instances of their own, so the pointers
    // into the kept core survive in things.
    Stack<Thing> copies = things;
    for (int i = 0; i < copies.size(); ++i)
      if (copies[i].group) addTo(*fresh, copies[i], uint64_t(i));
    fresh->render();
    for (int pass = -1; pass < 4; ++pass) {
      auto const kept = read(*core, pass), expected = read(*fresh, pass);
      // Compared bit for bit without a tolerance, so even the noise has to be equal.
      if (std::memcmp(kept.data(), expected.data(), 48 * 32 * sizeof(Rgb)) != 0) return pass;
    }
    for (int id : {StatId::UniquePrimitives, StatId::InstancedPrimitives, StatId::Instances, StatId::GeometryGroups})
      EXPECT_EQ(core->getStats().getValue(id), fresh->getStats().getValue(id)) << id;
    return -2;
  }

  Stack<Thing> things;
  Pos camera{0, 6, -8};
  Rgb environment{0.1f, 0.1f, 0.1f};
};

// Geometry and materials of what was removed are gone after the next render, and nothing else is.
TEST_F(KeptSceneTest, RemovedThingsGiveTheirMemoryBack) {
  addFloorAndLight(*core);
  core->render();
  int64_t const before = core->getStats().getValue(StatId::GeometryBytes);
  Thing thing{nullptr, makeHair(), makeDisplaced(), {AffineTm()}, {}};
  WeakEntityHolder<IMaterialHandle> const material(thing.material);
  addTo(*core, thing, 0);
  core->render();
  EXPECT_GT(core->getStats().getValue(StatId::GeometryBytes), before);
  // Also drops the test's own hold on the material, so that after the next render nothing but the
  // core could keep it alive.
  removeThing(thing);
  core->render();
  EXPECT_EQ(core->getStats().getValue(StatId::GeometryBytes), before);
  EXPECT_FALSE(material.lock());
  EXPECT_EQ(core->getStats().getValue(StatId::Materials), 2);
}

// After any edits, and after renders that were interrupted at any moment, the picture is that of a fresh scene.
TEST_F(KeptSceneTest, EqualsAFreshSceneAfterRandomChanges) {
  things.resize(12);
  setSurroundings(*core);
  // Copies at first, which share their shapes until one of them gets another
  Random start(0);
  // Twelve things take these three in turn, so each shape starts out shared by four.
  EntityHolder<IGeometryObject> const shapes[] = {drawShape(start), drawShape(start), makeHair()};
  for (int i = 0; i < things.size(); ++i) {
    things[i] = {nullptr, shapes[i % 3], drawMaterial(start), {drawTransform(start)}, {}};
    addTo(*core, things[i], uint64_t(i));
  }
  core->render();
  // The seed fixes a round's edits, but the scene carries over from round to round, so a failing
  // one can be repeated only with those before it.
  for (unsigned seed = 0; seed < 120; ++seed) {
    Random random(seed);
    // All twelve places are filled at the start, so rounds 0 to 5, which cannot remove, do nothing
    // but change what is there.
    bool const adds = seed < 6 || draw(random, 2);  // not both in one round: the order of the places would differ
    // Edits come before each interrupted render and once more before the full one. A draw of 2
    // gives edits, interruption, edits, interruption, edits, and then the break.
    for (int interruptions = draw(random, 4); interruptions >= 0; --interruptions) {
      for (int i = draw(random, 4); i >= 0; --i) {
        Thing& thing = things[draw(random, things.size())];
        if (!thing.group || draw(random, 4) == 0) {
          if (adds)
            addThing(random);
          else if (thing.group)
            removeThing(thing);
        } else
          change(thing, random);
      }
      if (draw(random, 6) == 0) changeSurroundings(random);
      if (interruptions == 0) break;
      std::thread renderer([&] { core->render(); });
      // Up to 8 ms, so that cancelling meets the render at varying stages, perhaps before it has
      // begun or after its end. The join then makes sure that no edit happens during a render.
      std::this_thread::sleep_for(std::chrono::microseconds(draw(random, 8000)));
      core->cancel();
      renderer.join();
    }
    core->render();
    ASSERT_EQ(findOtherPass(), -2) << "after round " << seed;
  }
}

}
