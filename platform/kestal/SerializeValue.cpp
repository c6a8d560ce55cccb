/*
 * Converts single values to and from their stored form, with one function per type for both
 * directions. Each asks the visitor for a serializer and turns to the deserializer when there is
 * none. Numbers pass through the widest type of their kind together with their own width in bytes,
 * and are narrowed again after reading.
 */
#include <cstring>

#include "kestal/Path.h"
#include "kestal/Serializer.h"

namespace Kestal {

void serializeValue(SerializationVisitor& visitor, bool& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeBool(value);
  else
    value = visitor.getDeserializer()->readBool();
}

void serializeValue(SerializationVisitor& visitor, int& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeInt(value, sizeof value);
  else
    value = int(visitor.getDeserializer()->readInt(sizeof value));
}

void serializeValue(SerializationVisitor& visitor, uint32_t& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeUnsigned(value, sizeof value);
  else
    value = uint32_t(visitor.getDeserializer()->readUnsigned(sizeof value));
}

// A float widens to double without loss, so the cast after reading gives back the number that was
// written.
void serializeValue(SerializationVisitor& visitor, float& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeFloat(value, sizeof value);
  else
    value = float(visitor.getDeserializer()->readFloat(sizeof value));
}

void serializeValue(SerializationVisitor& visitor, double& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeFloat(value, sizeof value);
  else
    value = visitor.getDeserializer()->readFloat(sizeof value);
}

void serializeValue(SerializationVisitor& visitor, String& value) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializer->writeText(value);
  else
    value = visitor.getDeserializer()->readText();
}

// Both directions take the same steps: when writing, the path is rebuilt from its own generic
// text; when reading, that text is replaced before the path is made from it.
void serializeValue(SerializationVisitor& visitor, Io::Path& path) {
  String text = path.genericStr();
  serializeValue(visitor, text);
  path = Io::Path(std::move(text));
}

void serializeBytes(SerializationVisitor& visitor, void* data, int64_t count) {
  if (ISerializer* serializer = visitor.getSerializer()) return serializer->writeBytes(data, count);
  Stack<uint8_t> bytes = visitor.getDeserializer()->readBytes();
  // Checked before the copy, so a block of another size leaves data untouched instead of
  // overrunning it.
  if (bytes.size() != count) throw Exception("A stored value has another size than expected");
  if (count) std::memcpy(data, bytes.data(), count);
}

}
