// What the host's shaders answer, without a scene around them unless they need one.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cmath>
#include <ctime>
#include <filesystem>
#include <numbers>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "cinema/VolumeData.h"

namespace {
// Prepare builds a document around the given shaders and readies the first, Sample asks it for a
// colour at a point. The fixture owns one document at a time.
class ShaderTest : public testing::Test {
 protected:
  ~ShaderTest() override { BaseList2D::Free(document); }
  // The shader "top" of a material, ready to sample; a linear document unless told otherwise.
  BaseShader* Prepare(std::string const& shaders, Int32 expected = InitRenderResult::Ok, Int32 profile = 1) {
    // Lets a test prepare several times. It also ends the life of the shaders returned before.
    BaseList2D::Free(document);
    std::string const json = R"({ "cinema": 1, "settings": { "2101": )" + std::to_string(profile) +
                             R"( }, "materials": [ { "type": 5703, "shaders": [)" + shaders + "] } ] }";
    String error;
    document = ParseDocument(json.c_str(), &error);
    EXPECT_TRUE(document) << error.ToUtf8();
    // The first shader in the text is the one under test; those it links to must follow it.
    BaseShader* shader = document->GetFirstMaterial()->GetFirstShader();
    // This counts as one user of the shader. A test that wants it released calls FreeRender once
    // for this.
    EXPECT_EQ(shader->InitRender(InitRenderStruct(document)), expected);
    return shader;
  }
  static Vector Sample(BaseShader* shader, Float u = 0, Float v = 0, VolumeData* vd = nullptr) {
    // Starts from zeros, so time, normal and sample width are zero unless a test fills its own
    // ChannelData.
    ChannelData point{};
    point.position = {u, v, 0};
    point.vd = vd;
    return shader->Sample(&point);
  }
  BaseDocument* document = nullptr;
};

void ExpectNear(Vector const& a, Vector const& b, Float tolerance = 1e-9) {
  EXPECT_LT((a - b).GetLength(), tolerance) << a.x << " " << a.y << " " << a.z;
}

// The brightness of 2 raises 0.5 to a full red of 1.
constexpr char const* red = R"({ "id": "red", "type": 5832, "params": { "1000": [0.5, 0, 0], "1001": 2.0 } })";
constexpr char const* grey = R"({ "id": "grey", "type": 5832, "params": { "1000": [0.5, 0.5, 0.5] } })";

TEST_F(ShaderTest, ColoursFollowTheDocumentsProfile) {
  ExpectNear(Sample(Prepare(red)), {1, 0, 0});
  // The second argument is the expected result, Ok; the third selects the other profile, in which
  // 0.5 is an sRGB value and becomes 0.21404 in linear light.
  ExpectNear(Sample(Prepare(grey, 0, 0)), Vector(1, 1, 1) * 0.21404, 1e-4);
}

TEST_F(ShaderTest, Checkerboard) {
  BaseShader* shader = Prepare(R"({ "type": 5800 })");
  // Fields are half a unit wide. The point at -0.1 must be black like its neighbour at 0.6;
  // rounding towards zero would mirror the pattern at the origin.
  for (auto [u, v, white] : {std::tuple(0.1, 0.1, 1), {0.6, 0.1, 0}, {0.6, 0.6, 1}, {-0.1, 0.1, 0}})
    EXPECT_EQ(Sample(shader, u, v).x, white) << u << " " << v;
}

TEST_F(ShaderTest, InputsAreCombined) {
  std::string const fusion = R"({ "type": 1011109, "params": { "1001": 2019, "1002": 0.5,
      "1006": { "link": "grey" }, "1008": { "link": "red" } } }, )";
  // Multiplying red by grey gives (0.5, 0, 0). At a strength of 0.5 the result lies halfway
  // between that and the red: 0.75.
  ExpectNear(Sample(Prepare(fusion + red + "," + grey)), {0.75, 0, 0});
  std::string const filter =
      R"({ "type": 1011128, "params": { "1001": { "link": "red" }, "1002": 2.0943951023931953 } }, )";
  ExpectNear(Sample(Prepare(filter + red)), {0, 1, 0});
  std::string const mapping = R"({ "type": 1011112, "params": { "1002": { "link": "grey" } } }, )";
  ExpectNear(Sample(Prepare(mapping + grey)), {0.5, 0.5, 0.5});
}

// With slots for all of them, looking for the one that is shown would take minutes.
TEST_F(ShaderTest, AVariationLooksThroughThePossibleSlotsOnly) {
  std::string const variation =
      R"({ "type": 1033825, "params": { "11050": 2147483647, "2940": { "link": "red" } } }, )";
  ExpectNear(Sample(Prepare(variation + red)), {1, 0, 0});
  ExpectNear(Sample(Prepare(R"({ "type": 1033825, "params": { "11050": 2147483647 } })")), {0, 0, 0});
}

// Preparing a shader prepares those it links to, so a circle would never end. It has to be
// recognised and reported instead.
TEST_F(ShaderTest, ACircleOfLinksIsRefused) {
  Prepare(R"({ "id": "a", "type": 1011128, "params": { "1001": { "link": "b" } } },
             { "id": "b", "type": 1011128, "params": { "1001": { "link": "a" } } })",
          InitRenderResult::NotReady);
}

// Preparations are counted: the shader has two users here, Prepare and the next call, and answers
// until the second FreeRender. After that it is black.
TEST_F(ShaderTest, UsersPrepareAndFreeIndependently) {
  BaseShader* shader = Prepare(red);
  ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), 0);
  shader->FreeRender();
  ExpectNear(Sample(shader), {1, 0, 0});
  shader->FreeRender();
  ExpectNear(Sample(shader), {});
}

TEST_F(ShaderTest, BitmapsRepeatAndStartAtTheTop) {
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  bitmap->Init(2, 2);
  // Red is the first pixel of the first row, blue the last of the second; the other two stay
  // black.
  bitmap->SetPixel(0, 0, 255, 0, 0);
  bitmap->SetPixel(1, 1, 0, 0, 255);
  std::string const file = testing::TempDir() + "nubrix-shader-" + std::to_string(getpid()) + ".png";
  ASSERT_EQ(bitmap->Save(Filename(file.c_str()), 9001, nullptr, SAVEBIT(0)), 1);
  BaseBitmap::Free(bitmap);
  std::string const shader = R"({ "type": 5833, "params": { "1002": 0, "1000": { "file": ")";
  BaseShader* texture = Prepare(shader + file + R"(" } } })");
  EXPECT_EQ(texture->GetRenderInfo(), ShaderInfo::BitmapShader);
  ExpectNear(Sample(texture, 0.25, 0.25), {1, 0, 0}, 1e-6);
  // Repeats to (0.75, 0.75), the blue pixel in the lower right.
  ExpectNear(Sample(texture, -0.25, 1.75), {0, 0, 1}, 1e-6);
  std::remove(file.c_str());
  Prepare(shader + R"(/missing.png" } } })", InitRenderResult::AssetMissing);
}

TEST_F(ShaderTest, BitmapsAreReadAgainOnlyWhenTheirFileWasWritten) {
  std::string const file = testing::TempDir() + "nubrix-again-" + std::to_string(getpid()) + ".png";
  std::string const shader = R"({ "type": 5833, "params": { "1000": { "file": ")" + file + R"(" } } })";
  // Gives the file a single pixel of the wanted red and then a chosen time, so content and time
  // can be changed independently.
  auto const Save = [&](Int32 red, std::time_t time) {
    BaseBitmap* bitmap = BaseBitmap::Alloc();
    bitmap->Init(1, 1);
    bitmap->SetPixel(0, 0, red, 0, 0);
    std::string const other = file + ".new";
    EXPECT_EQ(bitmap->Save(Filename(other.c_str()), 9001, nullptr, SAVEBIT(0)), 1);
    BaseBitmap::Free(bitmap);
    std::filesystem::copy_file(other, file,
                               std::filesystem::copy_options::overwrite_existing);  // it stays the same one
    std::filesystem::remove(other);
    timespec const times[] = {{time, 0}, {time, 0}};
    EXPECT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
  };
  // Releases the shader before returning, so that an image seen again comes from what is kept
  // between renders, not from a render still using it.
  auto const Render = [&] {
    BaseShader* texture = Prepare(shader);
    Float const shown = Sample(texture).x;
    texture->FreeRender();
    return shown;
  };
  std::time_t const now = std::time(nullptr), longAgo = now - 1000;
  Save(255, longAgo);
  EXPECT_EQ(Render(), 1);
  Save(0, longAgo);
  EXPECT_EQ(Render(), 1) << "whoever gives a file its former time again gets the image that was read";
  // One second more is enough to count as written.
  Save(0, longAgo + 1);
  EXPECT_EQ(Render(), 0);
  Save(0, now);
  EXPECT_EQ(Render(), 0);
  // The time is the same as in the save before, yet the image must be read again: a time as recent
  // as the reading proves nothing.
  Save(255, now);
  EXPECT_EQ(Render(), 1) << "within the same step of the file system's clock";

  // With a document all images go, those of a running render when it ends.
  Save(255, longAgo - 1);
  BaseShader* const running = Prepare(shader);
  EXPECT_EQ(Sample(running).x, 1);
  // The time stays as it was, so that only dropping the kept image can make the change visible.
  Save(0, longAgo - 1);
  BaseDocument* closed = BaseDocument::Alloc();
  // Closing any document lets the images go, even one that never used them. The running render
  // keeps its own until FreeRender.
  KillDocument(closed);
  EXPECT_EQ(Sample(running).x, 1);
  running->FreeRender();
  EXPECT_EQ(Render(), 0);
  std::remove(file.c_str());
  // With the file gone, an image read earlier must not hide that it is missing.
  Prepare(shader, InitRenderResult::AssetMissing);
}

// Light from many places reads stripes as their mean light, in any depth and size; slopes are measured on the stripes.
TEST_F(ShaderTest, BitmapsLeaveOutDetailsOnlyForWideSamples) {
  std::string const file = testing::TempDir() + "nubrix-stripes-" + std::to_string(getpid()) + ".";
  for (auto const& [suffix, format, flags] :
       {std::tuple("png", 9001, SAVEBIT(0)), std::tuple("exr", 1106, SAVEBIT::Bits32)})
    for (Int32 const size : {64, 90}) {
      BaseBitmap* bitmap = BaseBitmap::Alloc();
      bitmap->Init(size, size);
      for (Int32 y = 0; y < size; ++y)
        for (Int32 x = 0; x < size; x += 2) bitmap->SetPixel(x, y, 255, 255, 255);
      ASSERT_EQ(bitmap->Save(Filename((file + suffix).c_str()), format, nullptr, flags), 1);
      BaseBitmap::Free(bitmap);
      BaseShader* const texture =
          Prepare(R"({ "type": 5833, "params": { "1002": 0, "1000": { "file": ")" + file + suffix + R"(" } } })");
      ChannelData point{};
      // The middle of the first column, which is white. At full detail the answer is therefore 1.
      point.position = {0.5 / size, 0.5, 0};
      EXPECT_NEAR(texture->Sample(&point).x, 1, 1e-6);
      point.delta = {1.9 / size, 1.9 / size, 0};  // the next level is coarser than that
      EXPECT_NEAR(texture->Sample(&point).x, 1, 1e-6);
      // As wide as the next one, but with a third component, which asks for full detail.
      point.delta = {0.3, 0.3, 0.3};
      EXPECT_NEAR(texture->Sample(&point).x, 1, 1e-6);
      point.delta = {0.3, 0.3, 0};
      EXPECT_NEAR(texture->Sample(&point).x, 0.5, 0.01) << suffix << " " << size;
      // The narrow side decides: it is half a pixel, so the stripes stay although the other side
      // covers almost a third of the image.
      point.delta = {0.3, 0.5 / size, 0};  // a long thin one keeps what is across
      EXPECT_NEAR(texture->Sample(&point).x, 1, 1e-6);
      texture->FreeRender();
      std::remove((file + suffix).c_str());
    }
}

TEST_F(ShaderTest, NoiseLiesBetweenItsColours) {
  for (Int32 kind : {2013, 2021, 2027, 2029}) {
    BaseShader* noise = Prepare(R"({ "type": 1011116, "params": { "1022": 2099, "1010": [0, 1, 0], "1001": )" +
                                std::to_string(kind) + " } }");
    // The limits start swapped, so the first samples set both.
    Float low = 1, high = 0;
    for (Int32 i = 0; i < 1000; ++i) {
      Vector const c = Sample(noise, i * 0.0137, i * 0.0071);
      // One colour is black and the other green, so a mix of the two has no red.
      EXPECT_EQ(c.x, 0);
      low = std::min(low, c.y), high = std::max(high, c.y);
    }
    // A spread of more than 0.2 rules out a noise that is constant.
    EXPECT_TRUE(low >= 0 && high <= 1 && high - low > 0.2) << kind << " " << low << " " << high;
  }
}

TEST_F(ShaderTest, NoiseStandsStillInFilms) {
  BaseShader* noise = Prepare(R"({ "type": 1011116, "params": { "1022": 2099 } })");
  ChannelData point{};
  point.position = {0.3, 0.7, 0};
  Vector const first = noise->Sample(&point);
  point.time = 1;
  ExpectNear(noise->Sample(&point), first);
}

// Relief never turns a surface inside out, however steep the noise is below it.
TEST_F(ShaderTest, NoiseBendsSurfacesBySlopesAlongThem) {
  BaseShader* noise = Prepare(R"({ "type": 1011116, "params": { "1022": 2099 } })");
  constexpr Float step = 0.001;  // a hundredth of a cell
  Vector const x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  // Each pair is a surface normal and a direction along that surface, one of them facing
  // backwards.
  for (auto const& [normal, along] : {std::pair(x, y), {y, z}, {-z, x}}) {
    ChannelData point{};
    point.position = {0.33, 0.71, 0.25};
    point.normal = normal;
    Vector const bend = noise->SampleBump(&point, 0);
    Float const here = noise->Sample(&point).x;
    point.position += along * step;
    // The bend points downhill, hence the value here minus the one further on. The divisor is the
    // step in cells, since slopes count per cell.
    Float const slope = (here - noise->Sample(&point).x) / 0.01;
    // Where the noise is flat, a bend of zero would pass the next check as well.
    EXPECT_GT(std::abs(slope), 0.01);
    EXPECT_NEAR(Dot(bend, along), slope, 1e-6);
    EXPECT_NEAR(Dot(bend, normal), 0, 1e-9);
  }
}

// What a shader held on to would be freed before it, with the document.
TEST_F(ShaderTest, AMissingTextureLetsGoOfTheOtherLayers) {
  BaseShader* layers = Prepare(std::string(R"({ "type": 1011123, "params": { "1001": { "custom": 1011131, "data": [
      { "type": 2, "params": { "1000": true, "2002": { "link": "grey" } } },
      { "type": 2, "params": { "1000": true, "2002": { "link": "lost" } } } ] } } },
      { "id": "lost", "type": 5833, "params": { "1000": { "file": "/missing.png" } } }, )") +
                                   grey,
                               InitRenderResult::AssetMissing);
  // The third shader is the grey one, prepared for the first layer before the second failed. Black
  // shows that it was released again.
  ExpectNear(Sample(layers->GetNext()->GetNext()), {});
}

TEST_F(ShaderTest, LayersBlendFromTheBottom) {
  BaseShader* shader = Prepare(std::string(R"({ "type": 1011123 }, )") + grey + "," + red);
  // The list as other code writes it: red, multiplied, over grey; it ends without the closing number.
  MemoryFileStruct* memory = MemoryFileStruct::Alloc();
  Filename name;
  name.SetMemoryWrite(memory);
  AutoAlloc<HyperFile> file;
  file->Open(1, name, FILEOPEN::Write);
  file->WriteInt32(2);
  file->WriteInt32(3);
  // The upper layer comes first in the stream: mode 2 multiplies, mode 1 is the plain one below.
  for (Int32 mode : {2, 1}) {
    file->WriteInt32(2);
    file->WriteBool(false);
    file->WriteString("Layer");
    file->WriteInt32(4);
    file->WriteInt32(0);
    file->WriteInt32(mode);
    file->WriteFloat(1);
    // The stream carries no shader; the links are set on the layers after reading.
    file->WriteLink(nullptr);
    file->WriteBool(true);
  }
  ASSERT_TRUE(file->Close());
  ASSERT_TRUE(file->Open(1, name, FILEOPEN::Read));
  GeData list = GeData::MakeDefault(1011131);
  ASSERT_TRUE(FindCustomDataType(1011131)->ReadData(list.GetCustomData(1011131), file, 2));
  MemoryFileStruct::Free(memory);
  shader->GetDataInstance()->SetData(1001, list);

  LayerShaderLayer* top = static_cast<LayerShader*>(shader)->GetFirstLayer();
  ASSERT_TRUE(top && top->GetNext());
  BaseShader* other = shader->GetNext();
  // The lower layer gets the grey and the upper one the red, so the result is (1, 0, 0) * 0.5.
  EXPECT_TRUE(top->GetNext()->SetParameter(2002, GeData(other)));
  EXPECT_TRUE(top->SetParameter(2002, GeData(other->GetNext())));
  // A number that the layer does not know is refused and not stored.
  EXPECT_FALSE(top->SetParameter(2003, 1));
  ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), 0);
  ExpectNear(Sample(shader), {0.5, 0, 0});
}

TEST_F(ShaderTest, SurfaceShadersSurviveMissingVolumeData) {
  // No colour is expected here. What counts is that each type answers although the sample has no
  // volume data.
  for (Int32 type : {1011101, 1011103, 1011107, 1011115, 1011116, 1011137, 5823, 5825, 5826, 5827, 5828, 5830})
    Sample(Prepare(R"({ "type": )" + std::to_string(type) + " }"));
  BaseShader* fresnel = Prepare(R"({ "type": 1011103, "params": { "1010": true, "1011": 1.5 } })");
  VolumeData* vd = VolumeData::Alloc();
  Ray ray;
  ray.direction = {0, 0, 1};
  vd->ray = &ray;
  vd->normal = {0, 0, -1};
  // Looking straight at a surface with an index of 1.5 reflects ((1.5 - 1) / (1.5 + 1))^2 = 0.04.
  ExpectNear(Sample(fresnel, 0, 0, vd), Vector(1, 1, 1) * 0.04, 1e-9);
  VolumeData::Free(vd);
}
}
