#pragma once

#include <openvdb/io/Archive.h>
#include <openvdb/openvdb.h>

#include <fstream>
#include <map>
#include <string>
#include <vector>

namespace Kestal::Nubrix {

// The bytes of a volume file, as the library can read them without harm. It writes blocks of values that are stored
// unpacked straight into its memory, as many bytes as the file says, and unpacks others without knowing where they end.
// So those are checked here, and unpacked blocks are handed over packed: for them the library looks at its space.
class VdbFileBuffer final : public std::filebuf {
 public:
  enum class Packing { None, Zip, Blosc };

  explicit VdbFileBuffer(std::string const& name);
  std::streamoff getSize() const { return mSize; }
  void setPacking(Packing packing) { mPacking = packing; }  // of the blocks that are read next

 protected:
  std::streamsize xsgetn(char* out, std::streamsize length) override;

 private:
  void readExactly(char* out, std::streamsize length);
  void pack();

  std::streamoff mSize = 0;
  Packing mPacking = Packing::None;
  std::vector<char> mBlock;  // what is read next
  size_t mTaken = 0;         // of it
};

// A volume file and its grids, each by the name that people see. Throws what is wrong with the file.
class VdbFile : openvdb::io::Archive {
 public:
  explicit VdbFile(std::string const& name);
  std::vector<std::string> getNames() const;
  openvdb::GridBase::Ptr readMetadata(std::string const& name);  // also throws for kinds that only their writers know
  openvdb::GridBase::Ptr readGrid(std::string const& name);

 private:
  using Descriptor = openvdb::io::GridDescriptor;

  template<class Number> Number readNumber();
  std::string readText();
  void checkTexts(int64_t count);
  void readMetadata(openvdb::MetaMap&);
  openvdb::GridBase::Ptr readDescriptor(Descriptor&);
  void readTransform(openvdb::GridBase&);
  void listGrids(int32_t count);
  void readAllGrids(int32_t count);
  openvdb::GridBase::Ptr readHead(std::string const& name, Descriptor&);
  void readValues(openvdb::GridBase&, Descriptor const&);

  VdbFileBuffer mBuffer;
  std::istream mStream{&mBuffer};
  std::map<std::string, std::streamoff> mPlaces;
  std::map<std::string, openvdb::GridBase::Ptr> mGrids;  // of files that do not say where each of them lies
};

}
