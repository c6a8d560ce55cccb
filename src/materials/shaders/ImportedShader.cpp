/*
 * Holds a finished core map inside a host shader and hands that same map back when one is asked
 * for. Maps come in through setMap, which refuses those that read host data, and go out through
 * getMap. Write packs the map into memory first and then into the file as a flag and two blocks;
 * Read takes them back in the same order. Trouble with the map itself ends in a warning and a
 * shader without a map, while a failed write to the file is returned as an error.
 */
#include "materials/shaders/ImportedShader.h"

#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "kestal/EntitySerialization.h"
#include "kestal/Streams.h"
#include "plugin/PluginRegister.h"
#include "renderer/materials/ShaderMaps.h"
#include "tintora/ConstantColorMap.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

// Owns one block that the file hands out and frees it with the host's own call. It cannot be
// copied, since two owners would free the same memory twice.
struct StoredBlock : Noncopyable {
  explicit StoredBlock(HyperFile& file) {
    if (!file.ReadMemory(&data, &size)) throw Exception("A block is missing");
  }
  ~StoredBlock() { HostFree(data); }
  void* data = nullptr;
  Int64 size = 0;
};

// Looks through the graph, not at the top map alone, and stops at the first host map it meets.
bool readsHostData(IMap const& map) {
  bool isFound = false;
  visitEntityGraphNodes(map, [&isFound](Entity const& entity) {
    isFound = dynamic_cast<AbstractCinemaMap const*>(&entity) != nullptr;
    return isFound ? VisitAction::Stop : VisitAction::Continue;
  });
  return isFound;
}

void serialize(EntityHolder<IMap> map, Io::MemoryOutputStream& external, Io::MemoryOutputStream& main) {
  BinarySerializer externalSerializer(external), mainSerializer(main);
  EntitySerializerContext(mainSerializer, externalSerializer, TaskProgress(), {}, {}).run([&map](ISerializer& s) {
    SerializationVisitor(s).value({}, map);
  });
}

EntityHolder<IMap> deserialize(StoredBlock const& external, StoredBlock const& main) {
  Io::MemoryInputStream externalStream(external.data, external.size), mainStream(main.data, main.size);
  BinaryDeserializer externalDeserializer(externalStream), mainDeserializer(mainStream);
  EntityHolder<IMap> map;
  EntityDeserializerContext(mainDeserializer, externalDeserializer, TaskProgress(), {}, {})
      .run([&map](IDeserializer& d) { SerializationVisitor(d).value({}, map); });
  if (!map) throw Exception("There is no map");
  return map;
}

}

void ImportedShader::warn(String const& problem) const {
  reportWarning(describeShader(*static_cast<BaseShader*>(GetNode())) + problem);
}

void ImportedShader::setMap(EntityHolder<IMap> const& map) {
  // The former map goes first, so a refused one leaves the shader empty and not with an outdated
  // texture.
  mMap = {};
  if (map && readsHostData(*map)) return warn(" stays black: its texture reads the scene, which it cannot keep");
  mMap = map;
}

EntityHolder<IMap> ImportedShader::getMap() const { return mMap ? mMap : makeEntity<ConstantColorMap>(); }

// Stored: whether a map is held; then its external data and the map itself.
Bool ImportedShader::Write(GeListNode* node, HyperFile* file) {
  if (!NubrixShaderPlugin::Write(node, file)) return false;
  Io::MemoryOutputStream external, main;
  bool isHeld = bool(mMap);
  try {
    // Serialized into memory before the flag is written: if this throws, the file can still say
    // that no map follows.
    if (isHeld) serialize(mMap, external, main);
  } catch (std::exception const&) {
    isHeld = false;
    warn(" is saved without its texture, which cannot be written");
  }
  if (!file->WriteBool(isHeld)) return false;
  return !isHeld || (file->WriteMemory(external.getData(), external.getWrittenLength()) &&
                     file->WriteMemory(main.getData(), main.getWrittenLength()));
}

// Damage costs the map, not the document.
Bool ImportedShader::Read(GeListNode* node, HyperFile* file, Int32 level) {
  if (!NubrixShaderPlugin::Read(node, file, level)) return false;
  mMap = {};
  Bool isHeld = false;
  // If the flag itself cannot be read, the blocks are tried all the same, so that missing data
  // ends in the warning below.
  if (file->ReadBool(&isHeld) && !isHeld) return true;
  try {
    StoredBlock const external(*file), main(*file);
    setMap(deserialize(external, main));
  } catch (std::exception const&) { warn(" has lost its texture: the file is damaged there"); }
  return true;
}

Bool ImportedShader::CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags,
                            AliasTrans* trans) {
  if (dest) static_cast<ImportedShader*>(dest)->mMap = mMap;
  return NubrixShaderPlugin::CopyTo(dest, source, destNode, flags, trans);
}

template<> void registerNode<ShaderType::Imported>() { getPluginRegister().registerNubrixPlugin<ImportedShader>(); }

}
