/*
 * Stores a scene with its settings, image size and render elements in one binary file, and sets up
 * a core from such a file. Writing runs the contents through a translator, which replaces entities
 * that only the host knows, then appends the external data and completes the head. Reading checks
 * the bytes against the head, builds the whole scene in memory, and only then touches the core.
 * Both directions share the serializeValue functions, so the order of calls in them is the file
 * format. Source nodes go by name, as their handles mean nothing in another process.
 */
#include "nubrixcore/SceneFile.h"

#include <cstring>
#include <map>
#include <set>
#include <vector>

#include "foundation/StringUtils.h"
#include "kestal/DataSource.h"
#include "kestal/FileUtils.h"
#include "nubrixcore/IesLight.h"
#include "nubrixcore/src/scene/SceneContents.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/SkyMap.h"

// A file: its head; what all groups share; the groups, a record each; what entities keep outside of the scene. Entities
// stand whole where they are met first, and by number afterwards.
namespace Kestal::Nubrix {

namespace {

// In pixels, 131072. A file with a side of 0 or of 131073 is refused before the frame buffer is
// asked for that size.
constexpr int LARGEST_SIDE = 1 << 17;

// Goes to the file as raw bytes, so a change of its fields changes the format. externalPlace
// counts from the start of the file: with a head of 24 bytes and 1000 bytes of main data it is
// 1024.
struct Head {
  char mark[8] = {'N', 'B', 'D', 'O', '1'};
  int64_t externalPlace = 0;
  uint64_t hash = 0;  // of all that follows
};

}

// The type travels with the value, so that the reader can compare it with what the setting expects
// today.
struct StoredSetting {
  int id = 0;
  Property value;
};
// The scene without its groups, and how it is rendered.
struct StoredFrame {
  Stack<StoredSetting> settings;  // those with their defaults are left out
  Pixel size;
  Stack<RenderElementData> elements;
  int groupCount = 0;
};

// ---- what is written and read, named once for both directions

template<class T>
requires DataObjects::isGroup<T>
static void serializeValue(SerializationVisitor& visitor, T& group) { asGeneric(group).serialize(visitor); }

// Works both ways: a serializer writes the value, a deserializer overwrites it, and the property
// takes the result. When writing, it therefore ends up with what it had.
template<class T> static void exchangeAs(SerializationVisitor& visitor, Property& property, T value) {
  visitor.value(L"value", value);
  property = Property(std::move(value));
}
// A view cannot be read into, so the items are copied to a stack that owns them.
template<class T>
static void exchangeAs(SerializationVisitor& visitor, Property& property, ArrayView<T const> const& items) {
  exchangeAs(visitor, property, Stack<T>(items));
}

// The type goes first, because the reader has to know it before it can choose the branch. While
// reading, the property does not yet hold a value of that type; the plain types therefore start
// from a neutral one instead of asking the property.
static void serializeValue(SerializationVisitor& visitor, Property& property) {
  PropertyType type = property.getType();
  visitor.value(L"type", type);
  bool const isWritten = visitor.getSerializer();
  switch (type) {
    case PropertyType::Int:
      return exchangeAs(visitor, property, isWritten ? property.toInt() : 0);
    case PropertyType::Float:
      return exchangeAs(visitor, property, isWritten ? property.toFloat() : 0.f);
    case PropertyType::Bool:
      return exchangeAs(visitor, property, isWritten && property.toBool());
    case PropertyType::Vec3:
      return exchangeAs(visitor, property, isWritten ? property.toDir() : Dir());
    case PropertyType::String:
      return exchangeAs(visitor, property, isWritten ? property.toString() : String());
    case PropertyType::Vec2Array:
      return exchangeAs(visitor, property, property.toVec2Array());
    case PropertyType::BoolArray:
      return exchangeAs(visitor, property, property.toBoolArray());
    case PropertyType::FloatArray:
      return exchangeAs(visitor, property, property.toFloatArray());
    case PropertyType::RgbArray:
      return exchangeAs(visitor, property, property.toRgbArray());
    case PropertyType::Empty:
      property = {};
  }
}

static void serializeValue(SerializationVisitor& visitor, StoredSetting& setting) {
  visitor.value(L"id", setting.id);
  visitor.value(L"property", setting.value);
}
static void serializeValue(SerializationVisitor& visitor, StoredFrame& frame) {
  visitor.value(L"settings", frame.settings);
  visitor.value(L"size", frame.size);
  visitor.value(L"elements", frame.elements);
  visitor.value(L"groupCount", frame.groupCount);
}
static void serializeValue(SerializationVisitor& visitor, SceneSun& sun) {
  visitor.value(L"key", sun.key);
  visitor.value(L"data", sun.data);
}
static void serializeValue(SerializationVisitor& visitor, SceneEnvironment& environment) {
  visitor.value(L"key", environment.key);
  visitor.value(L"color", environment.color);
}
static void serializeValue(SerializationVisitor& visitor, SceneContents::Number& number) {
  visitor.value(L"key", number.key);
  visitor.value(L"value", number.value);
}
static void serializeValue(SerializationVisitor& visitor, SceneContents::Placement& placement) {
  visitor.value(L"transform", placement.transform);
  visitor.value(L"source", placement.source);
  visitor.value(L"numbers", placement.numbers);
  visitor.value(L"materials", placement.materials);
}
static void serializeValue(SerializationVisitor& visitor, SceneContents::Group& group) {
  visitor.value(L"objects", group.objects);
  visitor.value(L"placements", group.placements);
}
// The groups are not among these values: they follow as records of their own, and their number
// stands in the frame. The light shaders are not stored either.
static void serializeValue(SerializationVisitor& visitor, SceneContents& scene) {
  visitor.value(L"camera", scene.camera);
  visitor.value(L"suns", scene.suns);
  visitor.value(L"environments", scene.environments);
  visitor.value(L"hasAtmosphere", scene.hasAtmosphere);
  visitor.value(L"globalMedium", scene.globalMedium);
  visitor.value(L"mask", scene.mask);
  visitor.value(L"keepOutsideMask", scene.keepOutsideMask);
}

namespace {

// ---- writing

// Passes bytes on, and takes their hash.
class HashingStream : public Io::SeekableBinaryOutputStream {
 public:
  explicit HashingStream(Io::FileOutputStream& file) : mFile(file) {}
  void flush() override { mFile.flush(); }
  void writeImpl(void const* bytes, int64_t count) override {
    mHash.addBytes(bytes, count);
    mFile.write(bytes, count);
  }
  int64_t tellp() const override { return mFile.tellp(); }
  // The hash takes the bytes in the order they come; going back to overwrite some would make it
  // differ from the file's contents.
  void seekpImpl(int64_t, Io::SeekOrigin) override { KESTAL_STOP(); }
  uint64_t getHash() const { return mHash.value; }

 private:
  Io::FileOutputStream& mFile;
  HashBuilder mHash;
};

// Scene files hold what the core knows by itself. A class of the caller's has to have a counterpart there.
class Translator {
 public:
  explicit Translator(Io::Path const& folder) : mFolder(folder) {}

  // Each entity is translated once and the result kept by address, so a map used by ten materials
  // stays one shared map in the file. A failure is kept too, as an empty holder.
  EntityHolder<Entity> operator()(EntityHolder<Entity> const& entity) {
    if (!entity || isKnown(*entity)) return entity;
    auto const known = mTranslated.find(entity.get());
    if (known != mTranslated.end()) return known->second;
    EntityHolder<Entity> translated = translate(*entity);
    if (!translated) mLeftOut.insert(String(entity->getClassName()));
    mTranslated[entity.get()] = translated;
    return translated;
  }
  std::set<String> const& getLeftOut() const { return mLeftOut; }

 private:
  // Data sources are asked about first, since one with a data object would otherwise pass as
  // known. Only those in memory go unchanged; the others have to pass through translateFile for
  // their path.
  static bool isKnown(Entity& entity) {
    if (dynamic_cast<IDataSource*>(&entity)) return dynamic_cast<MemoryDataSource*>(&entity);
    return entity.getDataObject() || dynamic_cast<SphereObject*>(&entity) || dynamic_cast<Io::IesLight*>(&entity);
  }

  // A map of the host's survives if it can be reduced: to another map, which is translated in
  // turn, or to a single colour with alpha. Anything else gives an empty holder, and its class is
  // reported as left out.
  EntityHolder<Entity> translate(Entity& entity) {
    if (dynamic_cast<IDataSource*>(&entity)) return translateFile(entity.getDataObject());
    auto const* const map = dynamic_cast<IMap*>(&entity);
    Optional<OptimizedMap> const simple = map ? map->tryToOptimize() : Optional<OptimizedMap>();
    if (!simple) return {};
    if (simple->map) return (*this)(simple->map);
    auto const constant = makeEntity<ConstantColorMap>();
    constant->data.color = simple->color.getRgb();
    constant->data.alpha = simple->color.a;
    return constant;
  }

  // Files that lie below the scene go by their place there, so that all can move together.
  EntityHolder<Entity> translateFile(GenericDataObject const* source) const {
    Optional<Io::Path> path = source ? source->getValue<Io::Path>(L"path") : Optional<Io::Path>();
    if (!path) return {};
    // The slash keeps neighbours apart: below "/a/scene", "/a/scene/tex/x.png" becomes
    // "tex/x.png", while "/a/scene2/x.png" stays as it is.
    String const folder = mFolder.genericStr() + "/";
    if (StringView(path->genericStr()).find(folder) == 0) path = path->getRelativeTo(mFolder);
    auto const file = makeEntity<FileDataSource>();
    file->data.path = *path;
    file->data.mimeType = source->getValue<String>(L"mimeType").value_or(String());
    return file;
  }

  Io::Path const mFolder;
  std::map<Entity const*, EntityHolder<Entity>> mTranslated;
  std::set<String> mLeftOut;
};

StoredFrame describeFrame(ISettings const& settings, IFrameBuffer const& frameBuffer) {
  StoredFrame frame;
  PropertyDescriptor::enumerate([&](PropertyDescriptor const& descriptor) {
    if (settings.isGlobalProperty(descriptor.id)) return;
    Property const value = settings.get(descriptor.id);
    // setUpFrame puts the default back for a setting it does not find, so leaving these out loses
    // nothing.
    if (!(value == descriptor.defaultValue)) frame.settings.push_back({descriptor.id, value});
  });
  frame.size = frameBuffer.getSize();
  for (int i = 0; i < frameBuffer.getElementCount(); ++i) frame.elements.push_back(frameBuffer.getElement(i));
  return frame;
}

}

// Returns descriptions of what the file could not take, empty if all went in. The scene comes by
// value because the visitor wants objects it may write to, even when it only reads them.
Stack<String> writeSceneFile(Io::Path const& path, SceneContents scene, ISettings const& settings,
                             IFrameBuffer const& frameBuffer, ISceneExportConfig const& config) {
  Translator translator(path.getParent());
  StoredFrame frame = describeFrame(settings, frameBuffer);
  frame.groupCount = scene.groups.size();
  std::map<void const*, String> names;
  auto getName = [&](OpaqueHandle const& node) {
    String& name = names[node.pointer];
    // The entry exists before it is counted, so the first node without a name of its own becomes
    // "node1"; if it is the third node met, "node3".
    if (name.empty()) name = config.getSourceNodeName(node).value_or("node" + toStr(int(names.size())));
    return name;
  };

  Io::replaceFile(path, [&](Io::FileOutputStream& file) {
    Head head;
    // Holds the place only: externalPlace and the hash are not known until the rest is written. It
    // goes past the hashing stream, as the hash does not cover the head.
    file.write(&head, sizeof head);
    HashingStream stream(file);
    Io::MemoryOutputStream external;
    BinarySerializer mainSerializer(stream), externalSerializer(external);
    EntitySerializerContext(mainSerializer, externalSerializer, TaskProgress(), std::ref(translator), getName)
        .run([&](ISerializer& serializer) {
          SerializationVisitor visitor(serializer);
          visitor.value(L"frame", frame);
          visitor.value(L"scene", scene);
          for (SceneContents::Group& group : scene.groups) visitor.value({}, group);
        });
    // Taken after the main data and before the external data, for this is where the reader splits
    // them. The external bytes must go through the hashing stream as well, or the check on reading
    // fails.
    head.externalPlace = file.tellp();
    stream.write(external.getData(), external.getWrittenLength());
    head.hash = stream.getHash();
    file.seekp(0);
    file.write(&head, sizeof head);
  });

  Stack<String> leftOut;
  for (String const& name : translator.getLeftOut()) {
    std::string const text = name.toUtf8();
    // Only the last part of a class name is shown: "A::B::C" gives "C", and a name without "::"
    // stays whole.
    size_t const space = text.rfind("::");
    leftOut.push_back(
        String::fromUtf8("what " + text.substr(space == text.npos ? 0 : space + 2) + " shows, which needs the host"));
  }
  if (scene.lightShaderCount > 0) leftOut.push_back("lamps that need the host: " + toStr(scene.lightShaderCount));
  return leftOut;
}

// ---- reading

namespace {

// One handle for each name, as long as the process lives: scenes may be read one after the other.
OpaqueHandle getNode(StringView name) {
  struct SceneNode {};
  static SimpleLock lock;
  // The handle is the address of the map's element. Elements of a std::map stay in place when
  // others are added, and the map is never destroyed, so handles given out earlier remain valid.
  static auto* const nodes = new std::map<String, SceneNode>;
  std::lock_guard guard(lock);
  return OpaqueHandle(&(*nodes)[String(name)]);
}

struct ReadScene {
  StoredFrame frame;
  SceneContents scene;
};

ReadScene readScene(Io::Path const& path) {
  // The bytes, whole as they were written
  Io::FileInputStream file;
  file.open(path);
  Head head;
  int64_t const size = file.getSize() - int64_t(sizeof head);
  bool const isScene =
      file.read(&head, sizeof head) == sizeof head && !std::memcmp(head.mark, Head().mark, sizeof head.mark);
  if (!isScene) throw Exception("This is not a scene file");
  // The rest is read in one piece, so that its hash is verified before anything is deserialized
  // from it.
  std::vector<uint8_t> bytes(size_t(std::max<int64_t>(size, 0)));
  bool const isWhole =
      file.read(bytes.data(), size) == size && HashBuilder().addBytes(bytes.data(), size).value == head.hash;
  // With a head of 24 bytes, externalPlace 1024 and 1476 bytes after the head, the main data takes
  // 1000 and the external data 476.
  int64_t const mainSize = head.externalPlace - int64_t(sizeof head);
  if (!isWhole || mainSize < 0 || mainSize > size) throw Exception("The file is damaged or incomplete");

  // The scene
  ReadScene read;
  Stack<EntityHolder<FileDataSource>> images;
  // The new source is still without its path here, so it is remembered and its path completed
  // after the reading. The holder shares the object with the maps that use it.
  auto makeNamed = [&images](StringView name) -> EntityHolder<Entity> {
    if (!(name == StringView(FileDataSource::CLASS_NAME))) return {};
    images.push_back(makeEntity<FileDataSource>());
    return images.back();
  };
  Io::MemoryInputStream mainStream(bytes.data(), mainSize), externalStream(bytes.data() + mainSize, size - mainSize);
  BinaryDeserializer mainDeserializer(mainStream), externalDeserializer(externalStream);
  EntityDeserializerContext(mainDeserializer, externalDeserializer, TaskProgress(), makeNamed, &getNode)
      .run([&read](IDeserializer& deserializer) {
        SerializationVisitor visitor(deserializer);
        bool isWhole = visitor.value(L"frame", read.frame) && visitor.value(L"scene", read.scene);
        for (int i = 0; i < read.frame.groupCount && isWhole; ++i)
          isWhole = visitor.value({}, read.scene.groups.emplace_back());
        if (!isWhole) throw Exception("The file is incomplete");
        auto isUsable = [](int side) { return side >= 1 && side <= LARGEST_SIDE; };
        if (!isUsable(read.frame.size.x) || !isUsable(read.frame.size.y))
          throw Exception("The image size in the file is not usable");
      });

  // Relative names of images count from the file
  for (EntityHolder<FileDataSource> const& image : images) {
    Io::Path const name = image->data.path.get();
    bool const isRelative = !name.empty() && !name.isAbsolute() && !StringView(name.genericStr()).find(L"://");
    if (isRelative) image->data.path = path.getParent() / name;
  }
  return read;
}

void setUpFrame(StoredFrame const& frame, IRenderingCore& core) {
  ISettings& settings = core.getSettings();
  // Goes through the settings the core knows, not those in the file. One that is missing there, or
  // has another type, gets its default, so nothing remains from the scene before; unknown ids are
  // passed over. Global settings stay untouched.
  PropertyDescriptor::enumerate([&](PropertyDescriptor const& descriptor) {
    if (settings.isGlobalProperty(descriptor.id)) return;
    auto const* const found = std::find_if(frame.settings.begin(), frame.settings.end(),
                                           [&](StoredSetting const& setting) { return setting.id == descriptor.id; });
    bool const isUsable = found != frame.settings.end() && found->value.getType() == descriptor.type;
    settings.set(descriptor.id, isUsable ? found->value : descriptor.defaultValue);
  });
  IFrameBuffer& frameBuffer = core.getFrameBuffer();
  frameBuffer.clearElements();
  frameBuffer.setSizeAndRegion(frame.size, {{0, 0}, frame.size});
  for (RenderElementData const& element : frame.elements) frameBuffer.addElement(element);
}

// The file says only that there was an atmosphere. It is made again from the first SkyMap found in
// the environments' maps, taken in their order; without one the result is null, which means no
// atmosphere.
AutoPtr<IVolumeShader> makeAtmosphere(Stack<SceneEnvironment> const& environments) {
  AutoPtr<IVolumeShader> atmosphere;
  for (SceneEnvironment const& environment : environments)
    if (environment.color.map && !atmosphere)
      visitEntityGraphNodes(*environment.color.map, [&](Entity const& entity) {
        if (auto const* const sky = dynamic_cast<SkyMap const*>(&entity))
          atmosphere = IVolumeShader::createAtmosphericShader(EntityHolder<IMap>(const_cast<SkyMap&>(*sky)));
        return atmosphere ? VisitAction::Stop : VisitAction::Continue;
      });
  return atmosphere;
}

void fill(IScene& target, SceneContents const& scene) {
  target.clear();
  target.getCameraData() = scene.camera;
  for (SceneSun const& sun : scene.suns) target.setSun(sun.data, sun.key);
  for (SceneEnvironment const& environment : scene.environments)
    target.setEnvironment(environment.color, environment.key);
  if (scene.hasAtmosphere) target.setAtmosphere(makeAtmosphere(scene.environments));
  if (scene.globalMedium) target.setGlobalMedium(scene.globalMedium);
  if (scene.mask) target.setMask(*scene.mask, scene.keepOutsideMask);

  for (SceneContents::Group const& group : scene.groups) {
    IGeometryGroup* const geometry = target.createGeometryGroup();
    for (auto const& object : group.objects) geometry->addObject(object);
    for (SceneContents::Placement const& placement : group.placements) {
      IInstance* const instance = geometry->addInstance(placement.transform, placement.source);
      // The order has to be kept: the place in the list is the triangle's material id.
      for (auto const& material : placement.materials) instance->addMaterial(material);
      for (SceneContents::Number const& number : placement.numbers) {
        // getIf gives null for the types the variant does not hold, so at most one of the three
        // calls below sets the property.
        auto set = [&]<class T>(T const* value) {
          if (value) instance->setUserProperties({number.key}, {Any(*value)});
        };
        set(number.value.getIf<uint32_t>());
        set(number.value.getIf<uint64_t>());
        set(number.value.getIf<Rgb>());
      }
    }
  }
}

}

bool importScene(Io::Path const& path, IRenderingCore& core) {
  auto fail = [&](char const* reason) {
    String const name = path.nativeStr(), text = String::fromUtf8(reason);
    // Some messages name the file already; it is put in front only of the others.
    bool const isNamed = text.toUtf8().find(name.toUtf8()) != std::string::npos;
    if (auto const logger = core.getLogger()) logger->logMsg({66, isNamed ? text : name + ": " + text});
    return false;
  };
  try {
    ReadScene const read = readScene(path);
    setUpFrame(read.frame, core);
    fill(core.getScene(), read.scene);
    return true;
  } catch (std::bad_alloc const&) {
    return fail("There is not enough memory for this scene");
  } catch (std::exception const& error) { return fail(error.what()); }
}

}
