#include "nubrixcore/volumes/VdbFile.h"

#include <blosc.h>
#include <openvdb/io/GridDescriptor.h>
#include <zlib.h>

#include <cstring>

namespace Kestal::Nubrix {

[[noreturn]] static void failAsCut() { throw std::runtime_error("a part of it is missing"); }
[[noreturn]] static void failAsDamaged() { throw std::runtime_error("it is damaged"); }

// ---- bytes

VdbFileBuffer::VdbFileBuffer(std::string const& name) {
  if (!open(name, std::ios::in | std::ios::binary)) throw std::runtime_error("it cannot be read");
  mSize = pubseekoff(0, std::ios::end);
  pubseekpos(0);
}

void VdbFileBuffer::readExactly(char* out, std::streamsize length) {
  if (length < 0 || length > mSize || std::filebuf::xsgetn(out, length) != length) failAsCut();
}

std::streamsize VdbFileBuffer::xsgetn(char* out, std::streamsize length) {
  if (mTaken < mBlock.size()) {
    if (length < 0 || size_t(length) > mBlock.size() - mTaken) failAsDamaged();
    std::memcpy(out, mBlock.data() + mTaken, size_t(length));
    mTaken += size_t(length);
    return length;
  }
  readExactly(out, length);

  // A block begins with its length, which is negative if it is not packed. No other number of this size can be
  // taken for one: they are zero, or far longer than files are.
  int64_t stored = 0;
  if (mPacking == Packing::None || length != sizeof(stored)) return length;
  std::memcpy(&stored, out, sizeof(stored));
  if (stored == 0 || stored > mSize || stored < -mSize) return length;
  mBlock.resize(size_t(std::abs(stored)));
  mTaken = 0;
  readExactly(mBlock.data(), std::streamsize(mBlock.size()));
  if (stored < 0) pack();
  size_t unpacked = 0;
  if (mPacking == Packing::Blosc && blosc_cbuffer_validate(mBlock.data(), mBlock.size(), &unpacked) < 0)
    failAsDamaged();
  stored = int64_t(mBlock.size());
  std::memcpy(out, &stored, sizeof(stored));
  return length;
}

// Only in form: this saves no space.
void VdbFileBuffer::pack() {
  constexpr size_t LARGEST = size_t(1) << 24;  // far above what a node of a grid holds
  if (mBlock.size() > LARGEST) failAsDamaged();
  std::vector<char> packed;
  if (mPacking == Packing::Blosc) {
    packed.resize(mBlock.size() + BLOSC_MAX_OVERHEAD);
    int const length = blosc_compress_ctx(0, 0, 1, mBlock.size(), mBlock.data(), packed.data(), packed.size(),
                                          BLOSC_BLOSCLZ_COMPNAME, 0, 1);
    if (length <= 0) failAsDamaged();
    packed.resize(size_t(length));
  } else {
    uLongf length = compressBound(uLong(mBlock.size()));
    packed.resize(length);
    if (compress2(reinterpret_cast<Bytef*>(packed.data()), &length, reinterpret_cast<Bytef const*>(mBlock.data()),
                  uLong(mBlock.size()), 0) != Z_OK)
      failAsDamaged();
    packed.resize(length);
  }
  mBlock = std::move(packed);
}

// ---- grids

VdbFile::VdbFile(std::string const& name) : mBuffer(name) {
  mStream.exceptions(std::ios::badbit | std::ios::failbit | std::ios::eofbit);
  if (readNumber<int64_t>() != openvdb::OPENVDB_MAGIC) throw std::runtime_error("it is no OpenVDB file");
  mStream.seekg(0);
  readHeader(mStream);
  if (fileVersion() < openvdb::OPENVDB_FILE_VERSION_GRID_INSTANCING)
    throw std::runtime_error("it was written by a test version of OpenVDB");
  setFormatVersion(mStream);
  setLibraryVersion(mStream);
  setDataCompression(mStream);
  openvdb::MetaMap notes;
  readMetadata(notes);
  int32_t const count = readGridCount(mStream);
  inputHasGridOffsets() ? listGrids(count) : readAllGrids(count);
}

template<class Number> Number VdbFile::readNumber() {
  Number number{};
  mStream.read(reinterpret_cast<char*>(&number), sizeof(number));
  return number;
}

std::string VdbFile::readText() {
  auto const length = readNumber<uint32_t>();
  if (length > mBuffer.getSize()) failAsCut();
  std::string text(length, ' ');
  mStream.read(text.data(), length);
  return text;
}

// The library makes room for texts of any length, so first see whether the next ones end in the file.
void VdbFile::checkTexts(int64_t count) {
  std::streamoff const place = mStream.tellg();
  for (; count > 0; --count) {
    std::streamoff const length = readNumber<uint32_t>(), end = length + mStream.tellg();
    if (end > mBuffer.getSize()) failAsCut();
    mStream.seekg(end);
  }
  mStream.seekg(place);
}

// The library trusts the size of a value, but reads as much as its type needs: behind a wrong one it would take any
// bytes for the length of the next text.
void VdbFile::readMetadata(openvdb::MetaMap& metadata) {
  metadata.clearMetadata();
  for (auto count = readNumber<uint32_t>(); count > 0; --count) {
    std::string const name = readText(), type = readText();
    std::streamoff const place = mStream.tellg();
    checkTexts(1);
    std::streamoff const size = readNumber<uint32_t>(), end = size + mStream.tellg();
    // Where values lie that are read later: nobody does so here, and the library would crash with wrong ones.
    constexpr char PLACES[] = "__delayedload";
    if (type != PLACES && openvdb::Metadata::isRegisteredType(type)) {
      openvdb::Metadata::Ptr const value = openvdb::Metadata::createMetadata(type);
      mStream.seekg(place);
      value->read(mStream);
      metadata.insertMeta(name, *value);
    }
    mStream.seekg(end);
  }
}

openvdb::GridBase::Ptr VdbFile::readDescriptor(Descriptor& descriptor) {
  checkTexts(3);  // name, type, the grid whose values it shares
  return descriptor.read(mStream);
}

void VdbFile::readTransform(openvdb::GridBase& grid) {
  checkTexts(1);
  grid.readTransform(mStream);
}

// The library would give up the whole file for one grid of an unknown kind.
void VdbFile::listGrids(int32_t count) {
  for (; count > 0; --count) {
    std::streamoff const place = mStream.tellg();
    std::string const name = readText();
    readText();  // its type
    readText();  // the grid whose values it shares
    mStream.seekg(2 * sizeof(int64_t), std::ios::cur);
    auto const end = readNumber<int64_t>();
    if (end < mStream.tellg() || end > mBuffer.getSize()) failAsCut();
    mPlaces.emplace(Descriptor::nameAsString(name), place);
    mStream.seekg(end);
  }
}

// Such files were sent through a pipe.
void VdbFile::readAllGrids(int32_t count) {
  for (; count > 0; --count) {
    Descriptor descriptor;
    openvdb::GridBase::Ptr const grid = readDescriptor(descriptor);
    readGridCompression(mStream);
    readMetadata(*grid);
    readTransform(*grid);
    readValues(*grid, descriptor);
    mGrids[Descriptor::nameAsString(descriptor.uniqueName())] = grid;
  }
}

std::vector<std::string> VdbFile::getNames() const {
  std::vector<std::string> names;
  for (auto const& [name, place] : mPlaces) names.push_back(name);
  for (auto const& [name, grid] : mGrids) names.push_back(name);
  return names;
}

openvdb::GridBase::Ptr VdbFile::readHead(std::string const& name, Descriptor& descriptor) {
  auto const place = mPlaces.find(name);
  if (place == mPlaces.end()) throw std::runtime_error("there is no grid \"" + name + "\"");
  mBuffer.setPacking(VdbFileBuffer::Packing::None);
  mStream.seekg(place->second);
  openvdb::GridBase::Ptr grid = readDescriptor(descriptor);
  descriptor.seekToGrid(mStream);
  readGridCompression(mStream);
  readMetadata(*grid);
  readTransform(*grid);
  return grid;
}

void VdbFile::readValues(openvdb::GridBase& grid, Descriptor const& descriptor) {
  if (descriptor.isInstance()) {
    std::string const owner = Descriptor::nameAsString(descriptor.instanceParentName());
    if (auto const known = mGrids.find(owner); known != mGrids.end()) return grid.setTree(known->second->baseTreePtr());
    Descriptor ownersDescriptor;
    openvdb::GridBase::Ptr const ownersGrid = readHead(owner, ownersDescriptor);
    if (ownersDescriptor.isInstance()) failAsDamaged();
    readValues(*ownersGrid, ownersDescriptor);
    return grid.setTree(ownersGrid->baseTreePtr());
  }
  using Packing = VdbFileBuffer::Packing;
  uint32_t const packing = openvdb::io::getDataCompression(mStream);
  mBuffer.setPacking(packing & openvdb::io::COMPRESS_BLOSC ? Packing::Blosc
                     : packing & openvdb::io::COMPRESS_ZIP ? Packing::Zip
                                                           : Packing::None);
  grid.readTopology(mStream);
  grid.readBuffers(mStream);
  mBuffer.setPacking(Packing::None);
}

openvdb::GridBase::Ptr VdbFile::readMetadata(std::string const& name) {
  if (auto const known = mGrids.find(name); known != mGrids.end()) return known->second;
  Descriptor descriptor;
  return readHead(name, descriptor);
}

openvdb::GridBase::Ptr VdbFile::readGrid(std::string const& name) {
  if (auto const known = mGrids.find(name); known != mGrids.end()) return known->second;
  Descriptor descriptor;
  openvdb::GridBase::Ptr const grid = readHead(name, descriptor);
  readValues(*grid, descriptor);
  return grid;
}

}
