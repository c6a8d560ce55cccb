#include <gtest/gtest.h>

#include "dataobjects/DataObject.h"
#include "kestal/Streams.h"

using namespace Kestal;

namespace {

class Knot : public EntityClass<Knot> {
 public:
  struct Data : DataObject<Data> {
    Property<String> name{"name"};
    Property<EntityHolder<Knot>> child{"child"};
    ListProperty<EntityHolder<Knot>> more{"more"};
    Property<OpaqueHandle> node{"node"};
  } data;
};
class Other : public EntityClass<Other> {};
EntityHolder<Knot> makeKnot(char const* name, EntityHolder<Knot> child = {}) {
  auto knot = makeEntity<Knot>();
  knot->data.name = String::fromAscii(name, int(strlen(name)));
  knot->data.child = child;
  return knot;
}

struct New : DataObject<New> {
  KESTAL_MEMBER_ENUM(Shape, int, a, b)
  Property<Shape> shape{"shape", Shape::b};
  Property<float> size{"size", 1, ClampToRange(0, 10)};
  Property<int> added{"added", 5};
  ListProperty<int> list{"list"};
};
struct Old : DataObject<Old> {
  Property<String> dropped{"dropped", "x"};
  ListProperty<int> list{"list"};
  Property<float> size{"size", 99};
  Property<int> shape{"shape", 7};
};

struct Memory {
  std::vector<uint8_t> main, external;
};
int sceneNode = 0;
TaskProgress const noProgress;
template<class T> Memory write(EntityHolder<T> entity) {
  Io::MemoryOutputStream main, external;
  BinarySerializer mainSerializer(main), externalSerializer(external);
  EntitySerializerContext context(mainSerializer, externalSerializer, noProgress, {}, [](OpaqueHandle const& node) {
    return node.pointer == &sceneNode ? String("Cube") : String();
  });
  context.run([&](ISerializer& serializer) {
    SerializationVisitor visitor(serializer);
    visitor.value(L"scene", entity);
  });
  auto bytes = [](Io::MemoryOutputStream const& stream) {
    auto* data = static_cast<uint8_t const*>(stream.getData());
    return std::vector<uint8_t>(data, data + stream.getWrittenLength());
  };
  return {bytes(main), bytes(external)};
}
EntityHolder<Knot> read(Memory const& memory) {
  Io::MemoryInputStream main(memory.main.data(), memory.main.size());
  Io::MemoryInputStream external(memory.external.data(), memory.external.size());
  BinaryDeserializer mainDeserializer(main), externalDeserializer(external);
  EntityDeserializerContext context(mainDeserializer, externalDeserializer, noProgress, {}, [](StringView name) {
    return name == StringView(L"Cube") ? OpaqueHandle(&sceneNode) : OpaqueHandle();
  });
  EntityHolder<Knot> entity;
  context.run([&](IDeserializer& deserializer) {
    SerializationVisitor visitor(deserializer);
    visitor.value(L"scene", entity);
  });
  return entity;
}

}

TEST(EntitySerialization, KeepsTheGraphAsItWas) {
  auto shared = makeKnot("shared");
  auto root = makeKnot("root", makeKnot("middle", shared));
  root->data.more.setItems({shared, {}, makeKnot("last")});
  root->data.node = OpaqueHandle(&sceneNode);

  auto copy = read(write(root));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->data.name.get(), "root");
  auto more = copy->data.more.get();
  ASSERT_EQ(more.size(), 3);
  EXPECT_EQ(more[0], copy->data.child.get()->data.child.get());
  EXPECT_EQ(more[0]->data.name.get(), "shared");
  EXPECT_FALSE(more[1]);
  EXPECT_EQ(more[2]->data.name.get(), "last");
  EXPECT_EQ(copy->data.node.get(), OpaqueHandle(&sceneNode));
}

TEST(EntitySerialization, RefusesWhatCannotBeRead) {
  auto loop = makeKnot("loop");
  loop->data.child = loop;
  EXPECT_THROW(write(loop), Exception);
  loop->data.child = nullptr;
  EXPECT_THROW(read(write(makeEntity<Other>())), Exception);

  // Damage anywhere gives an exception or another scene, never a crash.
  Memory whole = write(makeKnot("root", makeKnot("child")));
  for (size_t i = 0; i < whole.main.size(); ++i) {
    Memory shorter = whole, changed = whole;
    shorter.main.resize(i);
    changed.main[i] ^= 0xff;
    for (Memory const& damaged : {shorter, changed}) {
      try {
        read(damaged);
      } catch (Exception const&) {}
    }
  }
}

TEST(EntitySerialization, TheGraphWalkSeesEveryEntityOnce) {
  auto shared = makeKnot("c");
  auto root = makeKnot("a", makeKnot("b", shared));
  root->data.more.setItems({shared, makeKnot("d", makeKnot("e"))});
  auto walk = [&](char stopAt, VisitAction action) {
    std::string names;
    visitEntityGraphNodes(*root, [&](Entity const& entity) {
      names += char(StringView(static_cast<Knot const&>(entity).data.name.get())[0]);
      return names.back() == stopAt ? action : VisitAction::Continue;
    });
    return names;
  };
  EXPECT_EQ(walk(' ', VisitAction::Continue), "abcde");
  EXPECT_EQ(walk('d', VisitAction::SkipBelow), "abcd");
  EXPECT_EQ(walk('b', VisitAction::Stop), "ab");
}

// Groups change between versions of the program: what both know is taken over, in the range that the reader allows.
TEST(GroupSerialization, ReadsOtherVersions) {
  New read;
  Old written;
  written.list.setItems({1, 2, 3});

  Io::MemoryOutputStream output;
  BinarySerializer serializer(output);
  serializer.open(L"group");
  SerializationVisitor writer(serializer);
  asGeneric(written).serialize(writer);
  serializer.close();

  Io::MemoryInputStream input(output.getData(), output.getWrittenLength());
  BinaryDeserializer deserializer(input);
  ASSERT_TRUE(deserializer.open(L"group"));
  SerializationVisitor reader(deserializer);
  asGeneric(read).serialize(reader);
  EXPECT_EQ(read.shape.get(), New::Shape::b);
  EXPECT_EQ(read.size.get(), 10);
  EXPECT_EQ(read.added.get(), 5);
  EXPECT_EQ(read.list.get()[2], 3);
}
