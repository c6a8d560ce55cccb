// Any bytes behind a sound head are read until a value is refused; a container that was read can be written again.
#include "cinema/HyperFile.h"

#include <cstdlib>
#include <vector>

#include "cinema/Memory.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  // These bytes form the head that Open must accept; the fuzzer's input starts behind them.
  std::vector<unsigned char> bytes = {'f', 'u', 'z', 'z', 1, 0, 0, 0};
  bytes.insert(bytes.end(), data, data + size);
  Filename name;
  name.SetMemoryRead(bytes.data(), Int64(bytes.size()));
  AutoAlloc<HyperFile> file;
  if (!file->Open(FourCC("fuzz"), name, FILEOPEN::Read)) std::abort();

  BaseContainer all;
  void* block = nullptr;
  Int64 length = 0;
  Int32 numbers[4];
  // Each round tries a value, then a memory block, then an array, and the loop ends when all three
  // are refused. Only values go into the container.
  for (GeData value;;) {
    if (file->ReadData(&value)) {
      all.Append(1, value);
    } else if (file->ReadMemory(&block, &length)) {
      // The block belongs to the caller after the read.
      HostFree(block);
    } else if (!file->ReadArray(numbers, 15, 4, 4)) {
      break;
    }
  }

  AutoAlloc<MemoryFileStruct> memory;
  Filename target;
  target.SetMemoryWrite(memory);
  AutoAlloc<HyperFile> copy;
  copy->Open(FourCC("fuzz"), target, FILEOPEN::Write);
  Bool const written = copy->WriteContainer(all);
  if (!copy->Close()) std::abort();
  BaseContainer again;
  // Writing may be refused, but what was written must read back from the same memory after Close.
  if (written && !(copy->Open(FourCC("fuzz"), target, FILEOPEN::Read) && copy->ReadContainer(&again))) std::abort();
  return 0;
}
