/*
 * Turns what goes between machines into byte buffers and back. Messages, numbers, wishes and jobs
 * are HyperFiles in memory: PackValues opens one for a lambda to fill, and ReadValues opens the
 * bytes for a lambda that reads. Each reader must ask for the values in the order in which its
 * partner wrote them. Render buffers do without a HyperFile and are a plain head with their bytes
 * right behind it.
 */
#include "cinema/src/net/Records.h"

#include <cstring>

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/Memory.h"

namespace {

constexpr Int32 Ident = FourCC("cnrr");

// Host memory that goes with its owner.
struct Block {
  Block() = default;
  // A copy would free the same memory a second time.
  Block(Block const&) = delete;
  ~Block() { HostFree(data); }
  void* data = nullptr;
  Int64 size = 0;
};

// What `write` saves under this name lands in memory. Detach then passes it to the block, which
// frees it.
template<class Write> Bool WriteToBlock(Block& block, Write const& write) {
  AutoAlloc<MemoryFileStruct> memory;
  Filename name;
  name.SetMemoryWrite(memory);
  return write(name) && memory->Detach(block.data, block.size);
}

template<class Write> Bytes PackValues(Write const& write) {
  Block block;
  auto const writeFile = [&](Filename const& name) {
    AutoAlloc<HyperFile> file;
    // Close comes before WriteToBlock detaches the memory, so that the file is complete by then. A
    // failure at any of these steps makes the whole record null.
    return file->Open(Ident, name, FILEOPEN::Write) && write(*file) && file->Close();
  };
  auto bytes = std::make_shared<ByteBuffer>();
  return WriteToBlock(block, writeFile) && bytes->Append(block.data, block.size) ? bytes : nullptr;
}

template<class Read> Bool ReadValues(ByteBuffer const& bytes, Read const& read) {
  Filename name;
  name.SetMemoryRead(bytes.GetData(), bytes.GetSize());
  AutoAlloc<HyperFile> file;
  // An empty buffer is refused before anything opens it.
  return bytes.GetSize() > 0 && file->Open(Ident, name, FILEOPEN::Read) && read(*file);
}

template<class Plain> Bool ReadPlain(HyperFile& file, Plain& value) {
  Block block;
  // The size must match exactly, or the copy would leave part of the value unset or run past its
  // end.
  if (!file.ReadMemory(&block.data, &block.size) || block.size != sizeof value) return false;
  std::memcpy(static_cast<void*>(&value), block.data, sizeof value);
  return true;
}

// Goes over as it lies in memory, so both ends need the same layout.
struct BufferHead {
  Int32 result, id;
  C4DUuid uuid;
};

}  // namespace

Bytes PackBufferHead(Int32 result, NetRenderBuffer const& buffer) {
  auto bytes = std::make_shared<ByteBuffer>();
  BufferHead const head{result, buffer.id, buffer.uuid};
  return bytes->Append(&head, sizeof head) ? bytes : nullptr;
}
Bytes PackBuffer(Int32 result, NetRenderBuffer const& buffer) {
  // Begins with the very bytes of PackBufferHead, so a sender can also pass on the head and the
  // data one after the other, and ReadBuffer takes either.
  Bytes const bytes = PackBufferHead(result, buffer);
  return bytes && bytes->Append(buffer.data, buffer.size) ? bytes : nullptr;
}

Bool ReadBuffer(ByteBuffer const& bytes, Int32& result, NetRenderBuffer& buffer) {
  BufferHead head;
  Int64 const size = bytes.GetSize() - Int64(sizeof head);
  // Less than a head is damage; exactly a head is a buffer of size 0. The upper limit is there
  // because the buffer counts its bytes in an Int32.
  if (size < 0 || size > INT32_MAX) return false;
  std::memcpy(&head, bytes.GetData(), sizeof head);
  result = head.result;
  buffer = {head.id, head.uuid, Int32(size), bytes.GetData() + sizeof head};
  return true;
}

Bytes PackMessage(BaseContainer const& message) {
  return PackValues([&](HyperFile& file) { return file.WriteContainer(message); });
}
Bool ReadMessage(ByteBuffer const& bytes, BaseContainer& message) {
  return ReadValues(bytes, [&](HyperFile& file) { return file.ReadContainer(&message, true); });
}

Bytes PackNumber(Int32 number) {
  return PackValues([&](HyperFile& file) { return file.WriteInt32(number); });
}
Int32 ReadNumber(ByteBuffer const& bytes, Int32 preset) {
  // Starts as the preset, which therefore comes back when the record is empty or does not open.
  Int32 number = preset;
  ReadValues(bytes, [&](HyperFile& file) { return file.ReadInt32(&number); });
  return number;
}

Bytes PackWish(Filename const& name, FileStamp const& known) {
  return PackValues(
      [&](HyperFile& file) { return file.WriteFilename(name) && file.WriteMemory(&known, sizeof known); });
}
Bool ReadWish(ByteBuffer const& bytes, Filename& name, FileStamp& known) {
  return ReadValues(bytes, [&](HyperFile& file) { return file.ReadFilename(&name) && ReadPlain(file, known); });
}

Bytes PackJob(JobRecord const& job, BaseDocument& document) {
  Block content;
  // The document is first saved as a complete file of its own, which then goes into the record as
  // one piece of memory behind the other values. If saving fails, no record is begun.
  if (!WriteToBlock(content,
                    [&](Filename const& name) { return SaveDocument(&document, name, 0, DocumentFormat::Binary); }))
    return nullptr;
  return PackValues([&](HyperFile& file) {
    return file.WriteMemory(&job.job, sizeof job.job) && file.WriteMemory(&job.server, sizeof job.server) &&
           file.WriteInt32(job.width) && file.WriteInt32(job.height) && file.WriteContainer(job.settings) &&
           file.WriteMemory(content.data, content.size);
  });
}

BaseDocument* ReadJob(ByteBuffer const& bytes, JobRecord& job, Filename const& place, String& error) {
  Block content;
  Bool const isWhole = ReadValues(bytes, [&](HyperFile& file) {
    return ReadPlain(file, job.job) && ReadPlain(file, job.server) && file.ReadInt32(&job.width) &&
           file.ReadInt32(&job.height) && file.ReadContainer(&job.settings, true) &&
           file.ReadMemory(&content.data, &content.size);
  });
  // Covers the record around the document; faults in the document itself are for LoadDocument to
  // report in `error`.
  if (!isWhole) {
    error = "The job is damaged or incomplete.";
    return nullptr;
  }
  // The name keeps `place` while its content comes from memory. That memory belongs to `content`,
  // which lives until LoadDocument has returned.
  Filename name = place;
  name.SetMemoryRead(content.data, content.size);
  return LoadDocument(name, SCENEFILTER(0), nullptr, &error);
}
