// From the host's render call to the first finished pass, for documents with much geometry. Every row runs in a process
// of its own; this program holds the plug-in itself. `bench_Render hair` measures that alone.
#include <embree3/rtcore.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <functional>
#include <numbers>
#include <string>
#include <thread>
#include <unordered_map>

#include "QuietConsole.h"
#include "api/NubrixPluginInterface.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Console.h"
#include "cinema/CustomData.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HairLibrary.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/scene/SceneConverter.h"
#include "exchange/proxy/MeshExporter.h"
#include "exchange/proxy/ProxyParameters.h"
#include "nubrixui/WxVfb.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "utils/RenderSettingsParameters.h"

namespace {

// A fixed number and not that of the machine: BestOf pins such a run to the processors 0 to 7.
constexpr int AllCores = 8;
struct Size {
  int width = 640, height = 360;
};

struct Result {
  double seconds = 0, gigabytes = 0;
  double work = 0;  // seconds of all processors together: hardly more when the machine has other work, too
};

double Measure(std::function<void()> const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The best of some runs, each in a fresh process on so many cores.
Result BestOf(int runs, int cores, std::function<double()> const& run) {
  Result best{1e9, 0};
  for (int i = 0; i < runs; ++i) {
    int ends[2];
    if (pipe(ends)) return {};
    // Text that stdio still holds would be copied into the child and might be written twice.
    std::fflush(nullptr);
    // Only children start a host, so each fork copies a process without the host's threads.
    pid_t const child = fork();
    if (child == 0) {
      cpu_set_t set;
      CPU_ZERO(&set);
      for (int core = 0; core < cores; ++core) CPU_SET(core, &set);
      // The set must be in place before run starts threads, because they inherit it.
      sched_setaffinity(0, sizeof set, &set);
      Result result{run(), 0};
      rusage usage;
      getrusage(RUSAGE_SELF, &usage);
      // Linux gives the peak in kilobytes, so 2097152 of them are 2 GB.
      result.gigabytes = double(usage.ru_maxrss) / (1 << 20);
      // Time in user mode only; that of the kernel isn't added.
      result.work = double(usage.ru_utime.tv_sec) + double(usage.ru_utime.tv_usec) * 1e-6;
      bool const isWritten = write(ends[1], &result, sizeof result) == sizeof result;
      // Leaves without destructors, so files that the parent made for its runs, such as an
      // ImageFile, aren't removed by a child.
      _exit(isWritten ? 0 : 1);
    }
    Result result;
    // If the parent kept this end open, a child that dies without a result would leave read
    // waiting for ever.
    close(ends[1]);
    bool const isRead = read(ends[0], &result, sizeof result) == sizeof result;
    close(ends[0]);
    waitpid(child, nullptr, 0);
    // A child that ended early has written no result, and the whole program stops instead of
    // printing a row with a run left out.
    if (!isRead) {
      std::fprintf(stderr, "a run failed\n");
      std::exit(1);
    }
    // Memory and processor time come from the run with the shortest wall time and aren't the least
    // of their own.
    if (result.seconds < best.seconds) best = result;
  }
  return best;
}

// Room is needed for (side + 1) squared points and 2 * side squared polygons. The triangles are
// written as quadrangles whose last corner is repeated. The hills measure 1000 x 1000 around the
// origin, whatever the side.
void FillHills(int side, Vector* points, PolygonCorners* polygons) {
  for (int z = 0; z <= side; ++z)
    for (int x = 0; x <= side; ++x) {
      double const px = x * 1000.0 / side, pz = z * 1000.0 / side;
      *points++ = {px - 500, 20 * std::sin(px * 0.03) * std::cos(pz * 0.02), pz - 500};
    }
  for (int z = 0; z < side; ++z)
    for (int x = 0; x < side; ++x) {
      // a and b are the corners of this cell on its two rows. With a side of 2, the cell x = 1, z
      // = 0 has a = 1 and b = 4 and gives the triangles 1, 4, 5 and 1, 5, 2.
      int const a = z * (side + 1) + x, b = a + side + 1;
      *polygons++ = {a, b, b + 1, b + 1};
      *polygons++ = {a, b + 1, a + 1, a + 1};
    }
}
PolygonObject* MakeHills(int side) {
  PolygonObject* const mesh = PolygonObject::Alloc((side + 1) * (side + 1), 2 * side * side);
  FillHills(side, mesh->EditPoints(), mesh->EditPolygons());
  return mesh;
}

// For runs that need no window: the host comes up without its interface.
Host* StartHost() {
  HostOptions options;
  options.noInterface = true;
  return Host::Start(options);
}

void LoadPlugin(Host& host) {
  if (!host.Attach(CinemaPluginEntry, SOURCE_DIR)) std::exit(1);
  host.Launch();
}

// Renders what `fill` puts into the document; its evaluation doesn't count.
double RenderPasses(int passes, std::function<void(BaseDocument&)> const& fill, Size size = {}) {
  Host* const host = StartHost();
  LoadPlugin(*host);
  BaseDocument* const document = ParseDocument(R"({ "cinema": 1,
    "objects": [ { "id": "cam", "type": 5103, "pos": [0, 500, -1100], "rot": [0, -0.4, 0] },
                 { "type": 1032104, "pos": [0, 900, -900], "rot": [0, -0.8, 0], "params": { "6032": 300.0, "6033": 300.0 } } ],
    "render": [ { "active": true, "params": { "5300": 1030480 },
                  "videoPosts": [ { "type": 1030480, "params": { "2501": 1 } } ] } ], "camera": "cam" })");
  RenderData& settings = *document->GetActiveRenderData();
  settings.GetFirstVideoPost()->GetDataInstance()->SetInt32(2501, passes);
  constexpr Int32 WIDTH = 5008, HEIGHT = 5009;
  settings.GetDataInstance()->SetInt32(WIDTH, size.width);
  settings.GetDataInstance()->SetInt32(HEIGHT, size.height);
  // The scene has to be complete before the evaluations below. The first isn't timed; the second,
  // of a document already evaluated, stands for the one inside the render and is subtracted at the
  // end.
  fill(*document);
  auto const evaluate = [&] { document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0)); };
  evaluate();
  double const evaluation = Measure(evaluate);  // as the render repeats it
  MultipassBitmap* const bitmap = MultipassBitmap::Alloc(size.width, size.height, ColourMode::RgbaFloat);
  // The plug-in tells when the passes are there; what follows is tidying up.
  std::atomic<double> seconds{0};
  // A line left from before could otherwise end the wait at once.
  ClearConsole();
  auto const start = std::chrono::steady_clock::now();
  // RenderDocument returns only after its tidying up, so a second thread reads the console every
  // half millisecond and notes when the line of the last pass appears. With 40 passes it looks for
  // "Rendered 40/40 passes".
  std::thread watch([&] {
    String const end = "Rendered " + IntToString(passes) + "/" + IntToString(passes) + " passes";
    auto const isRendered = [&](String const& line) { return line.Find(end, nullptr); };
    while (std::ranges::none_of(GetConsole(), isRendered)) std::this_thread::sleep_for(std::chrono::microseconds(500));
    seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  });
  Int32 const result = RenderDocument(document, settings.GetData(), nullptr, nullptr, bitmap,
                                      RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr);
  if (result == RenderResult::Ok) {
    // Joining comes first: it makes sure that seconds has been written.
    watch.join();
    return seconds - evaluation;
  }
  // The watching thread may never find its line, and joining it could take for ever, so the
  // process ends without cleaning up.
  std::fprintf(stderr, "the render ended with result %d\n", result);
  std::_Exit(1);
}

double RenderOnePass(std::function<void(BaseDocument&)> const& fill, Size size = {}) {
  return RenderPasses(1, fill, size);
}

// What cannot be saved: one copy of the mesh and Embree's tree over it.
double CopyAndBuild(int side) {
  struct Point {
    float x, y, z;
  };
  std::vector<Vector> points((side + 1) * (side + 1));
  std::vector<PolygonCorners> polygons(2 * side * side);
  FillHills(side, points.data(), polygons.data());
  // Making the hills stays outside the measured time; only the copy and the tree count.
  return Measure([&] {
    RTCDevice const device = rtcNewDevice(nullptr);
    RTCScene const scene = rtcNewScene(device);
    RTCGeometry const geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    auto* const target = static_cast<Point*>(
        rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(Point), points.size()));
    for (size_t i = 0; i < points.size(); ++i) target[i] = {float(points[i].x), float(points[i].y), float(points[i].z)};
    auto* const corners = static_cast<int*>(
        rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 12, polygons.size()));
    // Takes the first three corners, 4 bytes each. The fourth repeats the third and is dropped.
    for (size_t i = 0; i < polygons.size(); ++i) std::memcpy(corners + 3 * i, &polygons[i], 12);
    rtcCommitGeometry(geometry);
    rtcAttachGeometry(scene, geometry);
    // Embree builds the tree in this call. Nothing is released afterwards, as the process ends
    // with the run.
    rtcCommitScene(scene);
  });
}

HairObject* MakeFur(int strands, int segments) {
  constexpr Int32 GUIDES = 990001, SEGMENTS = 990002;
  auto* const fur = static_cast<HairObject*>(BaseObject::Alloc(1017305));
  fur->GetDataInstance()->SetInt32(GUIDES, strands);
  fur->GetDataInstance()->SetInt32(SEGMENTS, segments);
  fur->SetMl(MatrixScale({8, 8, 8}));
  return fur;
}

// What cannot be saved: the host's strands, once, and Embree's tree over them.
double GenerateAndBuild(int strandCount, int segments) {
  // The host without the plug-in is enough, as only its hair is used.
  StartHost();
  HairObject* const fur = MakeFur(strandCount, segments);
  return Measure([&] {
    struct Point {
      float x, y, z, radius;
    };
    HairMaterialData* material = nullptr;
    HairGuides const& strands = *fur->GenerateHair(0, -1, -1, &material, nullptr);
    RTCDevice const device = rtcNewDevice(nullptr);
    RTCScene const scene = rtcNewScene(device);
    RTCGeometry const geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_ROUND_LINEAR_CURVE);
    // A strand has one point more than segments: 100,000 strands of 16 segments take 1,700,000
    // points.
    size_t const pointCount = size_t(strandCount) * (segments + 1);
    auto* point = static_cast<Point*>(
        rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT4, sizeof(Point), pointCount));
    // One index for each segment, that of its first point; the curve goes on to the point after
    // it.
    auto* segment = static_cast<int*>(rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT,
                                                              sizeof(int), size_t(strandCount) * segments));
    Vector const* from = strands.GetPoints();
    for (int i = 0; i < int(pointCount); ++i, ++from) {
      *point++ = {float(from->x), float(from->y), float(from->z), 0.5f};
      // The last point of a strand begins no segment, else a curve would run to the next strand.
      // With 16 segments, points 16, 33 and so on are passed over.
      if (i % (segments + 1) < segments) *segment++ = i;
    }
    rtcCommitGeometry(geometry);
    rtcAttachGeometry(scene, geometry);
    rtcCommitScene(scene);
  });
}

void MeasureHair() {
  constexpr int STRANDS = 100000, SEGMENTS = 16;
  Result const bare = BestOf(3, AllCores, [] { return GenerateAndBuild(STRANDS, SEGMENTS); });
  Result const fur = BestOf(3, AllCores, [] {
    // A small picture keeps the share of the shading low, so that the strands and their tree weigh
    // more in the time.
    return RenderOnePass([](BaseDocument& d) { d.InsertObject(MakeFur(STRANDS, SEGMENTS), nullptr, nullptr); },
                         {320, 180});
  });
  std::printf("%-44s %7.2f s  %5.2f GB\n", "100,000 hairs: strands and tree alone", bare.seconds, bare.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 3)\n", "  to the first pass", fur.seconds, fur.gigabytes,
              fur.seconds / bare.seconds);
}

void PutInstances(BaseDocument& document, int count) {
  PolygonObject* const mesh = MakeHills(10);
  document.InsertObject(mesh, nullptr, nullptr);
  constexpr Int32 TARGET = 1001, MODE = 1002, RENDER_INSTANCE = 1;
  for (int i = 0; i < count; ++i) {
    BaseObject* const instance = BaseObject::Alloc(5126);
    instance->GetDataInstance()->SetLink(TARGET, mesh);
    instance->GetDataInstance()->SetInt32(MODE, RENDER_INSTANCE);
    // Hills 1000 wide shrink to 2 and stand 3 apart, so neighbours don't touch.
    Matrix place = MatrixScale({0.002, 0.002, 0.002});
    // Rows of 316, about the root of 100,000: instance 317 stands at -467, 0.317, -467.
    place.offset = {i % 316 * 3.0 - 470, i * 0.001, i / 316 * 3.0 - 470};
    instance->SetMl(place);
    document.InsertObject(instance, nullptr, nullptr);
  }
}

// On a floor of 10 m x 10 m
void PutCubes(BaseDocument& document, int count) {
  constexpr Int32 SIZE = 1100;
  for (int i = 0; i < count; ++i) {
    // Each is an object of its own with the same parameters, unlike the instances above, which
    // link to one mesh.
    BaseObject* const cube = BaseObject::Alloc(Ocube);
    cube->GetDataInstance()->SetVector(SIZE, {2, 2, 2});
    cube->SetAbsPos({i % 316 * 3.0 - 470, 0, i / 316 * 3.0 - 470});
    document.InsertObject(cube, nullptr, nullptr);
  }
}

enum MaterialTypes { General = 1032100, Physical = 1056306 };

// No two have the same shape.
void PutSmallMeshes(BaseDocument& document, int count, int materialCount, Int32 materialType) {
  constexpr Int32 COLOUR = 4300, PHYSICAL_COLOUR = 20201;
  // materialCount must be above 0, since meshes take the materials in turn by a remainder: with
  // 100 of them, mesh 250 gets material 50.
  std::vector<BaseMaterial*> materials;
  for (int i = 0; i < materialCount; ++i) {
    materials.push_back(BaseMaterial::Alloc(materialType));
    // Each type has its own number for the colour, and the first channel differs from one material
    // to the next.
    materials.back()->GetDataInstance()->SetVector(materialType == General ? COLOUR : PHYSICAL_COLOUR,
                                                   {0.3 + i * 0.5 / materialCount, 0.5, 0.5});
    document.InsertMaterial(materials.back());
  }
  for (int i = 0; i < count; ++i) {
    PolygonObject* const mesh = MakeHills(12 + i % 5);
    // Lifts the first point by an amount that no other mesh has, so meshes with as many polygons
    // still differ.
    mesh->EditPoints()->y += i * 0.001;
    Matrix place = MatrixScale({0.01, 0.01, 0.01});
    // Tiles of 10 x 10 in rows of 100, which 10,000 meshes make into a floor of 1000 x 1000. Mesh
    // 250 stands at 0, 0, -480.
    place.offset = {i % 100 * 10.0 - 500, 0, i / 100 * 10.0 - 500};
    mesh->SetMl(place);
    static_cast<TextureTag*>(mesh->MakeTag(5616))->SetMaterial(materials[i % materialCount]);
    document.InsertObject(mesh, nullptr, nullptr);
  }
}

// An image for the time of the program.
class ImageFile {
 public:
  using Color = std::array<Int32, 3>;
  ImageFile(int size, std::function<Color(int x, int y)> const& getColor) {
    constexpr Int32 PNG = 9001;
    BaseBitmap* image = BaseBitmap::Alloc();
    image->Init(size, size);
    for (int y = 0; y < size; ++y)
      for (int x = 0; x < size; ++x) {
        auto const [r, g, b] = getColor(x, y);
        image->SetPixel(x, y, r, g, b);
      }
    // The runs depend on the image, so a failed save ends the program.
    if (image->Save(name, PNG, nullptr, SAVEBIT(0)) != 1) std::exit(1);
    BaseBitmap::Free(image);
  }
  ~ImageFile() { std::remove(name.GetString().ToUtf8().c_str()); }
  Filename const name = ("/tmp/bench_" + std::to_string(getpid()) + ".png").c_str();
};

enum ShaderTypes { NoShader = 0, HostBitmap = 5833, Bitmap = 1036473, Occlusion = 1034433 };

// The image once across hills.
void PutCoordinates(PolygonObject& mesh, int side) {
  // Corners are given in the order in which FillHills lists them, with the third one repeated. If
  // one of the two changes, the other has to follow.
  UVWTag* const tag = UVWTag::Alloc(2 * side * side);
  CornerVectors* corners = tag->EditData();
  for (int z = 0; z < side; ++z)
    for (int x = 0; x < side; ++x) {
      auto const at = [&](int dx, int dz) { return Vector((x + dx) / double(side), (z + dz) / double(side), 0); };
      *corners++ = {at(0, 0), at(0, 1), at(1, 1), at(1, 1)};
      *corners++ = {at(0, 0), at(1, 1), at(1, 0), at(1, 0)};
    }
  mesh.InsertTag(tag);
}

// Hills in so many materials; each has a shader of its own with the same image.
void PutTextured(BaseDocument& document, int count, Int32 shaderType, Filename const& image) {
  constexpr Int32 DIFFUSE = 4300, DIFFUSE_TEXTURE = 4301, PROJECTION = 1004, UVW = 6;
  // The smallest square grid with room for all: 1000 materials need 32 x 32 places, and some stay
  // empty.
  int const side = int(std::ceil(std::sqrt(count)));
  for (int i = 0; i < count; ++i) {
    BaseMaterial* const material = BaseMaterial::Alloc(1032100);
    material->GetDataInstance()->SetVector(DIFFUSE, {0.5, 0.5, 0.5});
    document.InsertMaterial(material);
    if (shaderType != NoShader) {
      BaseShader* const shader = BaseShader::Alloc(shaderType);
      // The two bitmap shaders keep the file under different numbers.
      shader->GetDataInstance()->SetFilename(shaderType == Bitmap ? 11520 : 1000, image);
      constexpr Int32 UNOCCLUDED = 11020;  // as light as the plain colour, too
      if (shaderType == Occlusion) shader->GetDataInstance()->SetVector(UNOCCLUDED, {0.5, 0.5, 0.5});
      material->InsertShader(shader);
      material->GetDataInstance()->SetLink(DIFFUSE_TEXTURE, shader);
    }
    // The finer the grid, the coarser each mesh, so the whole stays about as heavy: 1 mesh of
    // 20,000 triangles, or 1000 meshes of 18.
    PolygonObject* const mesh = MakeHills(100 / side);
    Matrix place = MatrixScale({1.0 / side, 1, 1.0 / side});
    // Puts the middle of each tile into its place: with 32 to a side, tile 33 stands at -453.125
    // in both directions.
    place.offset = {((i % side + 0.5) / side - 0.5) * 1000, 0, ((i / side + 0.5) / side - 0.5) * 1000};
    mesh->SetMl(place);
    auto* const tag = static_cast<TextureTag*>(mesh->MakeTag(5616));
    tag->SetMaterial(material);
    tag->GetDataInstance()->SetInt32(PROJECTION, UVW);
    // Must be the same side as for MakeHills, or polygons and coordinates wouldn't match.
    PutCoordinates(*mesh, 100 / side);
    document.InsertObject(mesh, nullptr, nullptr);
  }
}

void MeasureTextures() {
  // As light as the plain colour on the whole: lighter surfaces have longer paths.
  ImageFile const image(4096, [](int x, int y) {
    // Each channel lies between 112 and 143, about 127.5 on average, which is half of 255 like the
    // plain colour 0.5.
    return ImageFile::Color{112 + (x * y >> 8 & 31), 112 + (x >> 4 & 31), 112 + (y >> 4 & 31)};
  });
  auto const measure = [&](int passes, int materials, Int32 shaderType) {
    return BestOf(3, AllCores, [&] {
      return RenderPasses(passes, [&](BaseDocument& d) { PutTextured(d, materials, shaderType, image.name); });
    });
  };
  // Loading the image counts for neither: what is compared are the passes after the first.
  constexpr int PASSES = 40;
  // 40 passes minus one leave 39, without loading and preparation. Processor time is used, which
  // other work on the machine disturbs less.
  auto const getShading = [&](Int32 shaderType) {
    return measure(PASSES, 1, shaderType).work - measure(1, 1, shaderType).work;
  };
  double const plain = getShading(NoShader), hosts = getShading(HostBitmap), own = getShading(Bitmap),
               occlusion = getShading(Occlusion);
  std::printf("%-44s %7.2f s\n", "39 passes of a plain colour, processor time", plain);
  std::printf("%-44s %7.2f s            ratio %.2f\n", "  with the host's bitmap", hosts, hosts / plain);
  std::printf("%-44s %7.2f s            ratio %.2f (at most 1.3)\n", "  with the renderer's bitmap", own, own / plain);
  std::printf("%-44s %7.2f s            ratio %.2f (at most 1.5)\n", "  with ambient occlusion", occlusion,
              occlusion / plain);

  // Both show the same image, so the difference in memory tells whether it is held once or once
  // for each material.
  Result const one = measure(1, 1, Bitmap), thousand = measure(1, 1000, Bitmap);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "one material with an image of 4K", one.seconds, one.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  (at most 0.1 GB more)\n", "  1000 materials with the same", thousand.seconds,
              thousand.gigabytes);
}

// 500 bushes, each of 2000 leaves: squares of which an image leaves a round part.
void PutBushes(BaseDocument& document, Filename const& leaf) {
  constexpr Int32 OPACITY = 20004, OPACITY_TEXTURE = 20402, PROJECTION = 1004, UVW = 6, FILE = 1000;
  constexpr int BUSHES = 500, LEAVES = 2000;
  BaseMaterial* const material = BaseMaterial::Alloc(Physical);
  BaseShader* const shader = BaseShader::Alloc(HostBitmap);
  shader->GetDataInstance()->SetFilename(FILE, leaf);
  material->InsertShader(shader);
  material->GetDataInstance()->SetBool(OPACITY, true);
  material->GetDataInstance()->SetLink(OPACITY_TEXTURE, shader);
  document.InsertMaterial(material);

  for (int bush = 0; bush < BUSHES; ++bush) {
    // All bushes have the same shape but a mesh of their own, which makes a million leaves in 500
    // objects.
    PolygonObject* const mesh = PolygonObject::Alloc(4 * LEAVES, LEAVES);
    UVWTag* const coordinates = UVWTag::Alloc(LEAVES);
    Vector* point = mesh->EditPoints();
    // The half added to i keeps height off 1 and -1: leaf 0 has 0.9995. So the root is never taken
    // of a negative number.
    for (int i = 0; i < LEAVES; ++i) {
      // Evenly over a ball, each turned another way
      double const height = 1 - 2 * (i + 0.5) / LEAVES, turn = i * 2.399963, across = std::sqrt(1 - height * height);
      // Between 12 and 21, so the leaves lie at various depths instead of on one shell.
      double const radius = 12 + i * 7 % 10;
      Vector const place(radius * across * std::cos(turn), radius * height, radius * across * std::sin(turn)),
          right(2 * std::cos(i), 0, 2 * std::sin(i)), up(-std::sin(i), 1.5, std::cos(i));
      *point++ = place - right - up;
      *point++ = place - right + up;
      *point++ = place + right + up;
      *point++ = place + right - up;
      // Corners and coordinates go round in the same order, so the image covers the leaf once.
      mesh->EditPolygons()[i] = {4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 3};
      coordinates->EditData()[i] = {Vector(0, 0, 0), Vector(0, 1, 0), Vector(1, 1, 0), Vector(1, 0, 0)};
    }
    mesh->InsertTag(coordinates);
    auto* const tag = static_cast<TextureTag*>(mesh->MakeTag(5616));
    tag->SetMaterial(material);
    tag->GetDataInstance()->SetInt32(PROJECTION, UVW);
    // 25 to a row at 40 apart, 20 rows at 50 apart
    mesh->SetAbsPos({bush % 25 * 40.0 - 480, 0, bush / 25 * 50.0 - 475});
    document.InsertObject(mesh, nullptr, nullptr);
  }
}

void MeasureBushes() {
  ImageFile const leaf(256, [](int x, int y) {
    // A disc of radius 120 in the middle of 256 x 256: white inside, black outside, with no steps
    // between.
    Int32 const opacity = std::hypot(x - 127.5, y - 127.5) < 120 ? 255 : 0;
    return ImageFile::Color{opacity, opacity, opacity};
  });
  auto const measure = [&](int passes) {
    return BestOf(3, AllCores, [&] { return RenderPasses(passes, [&](BaseDocument& d) { PutBushes(d, leaf.name); }); });
  };
  constexpr int PASSES = 20;
  // 21 passes minus one leave the 20 of the second row.
  Result const first = measure(1), all = measure(1 + PASSES);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "500 bushes of cut-out leaves to the first pass", first.seconds,
              first.gigabytes);
  std::printf("%-44s %7.2f s\n", "  20 more passes, processor time", all.work - first.work);
}

struct Parameter {
  Int32 id;
  GeData value;
};

// Hills in one material, which has the same look in both types.
void PutMaterial(BaseDocument& document, Int32 type, std::vector<Parameter> const& parameters) {
  BaseMaterial* const material = BaseMaterial::Alloc(type);
  // The numbers of parameters belong to one type, so type and list have to fit together.
  for (Parameter const& parameter : parameters) material->GetDataInstance()->SetData(parameter.id, parameter.value);
  document.InsertMaterial(material);
  PolygonObject* const hills = MakeHills(100);
  static_cast<TextureTag*>(hills->MakeTag(5616))->SetMaterial(material);
  document.InsertObject(hills, nullptr, nullptr);
}

void MeasureMaterials() {
  constexpr int PASSES = 40;
  Vector const grey(0.5, 0.5, 0.5), white(1, 1, 1);
  // For each look, the same appearance in the parameters of both types, since the ratio only means
  // something for equal surfaces.
  struct {
    char const* name;
    std::vector<Parameter> general, physical;
  } const looks[] = {
      {"plastic", {{4300, grey}, {4103, true}, {4511, 0.7}, {4541, 1.5}}, {{20201, grey}, {20208, 0.3}, {20211, 1.5}}},
      {"metal",
       {{4101, false}, {4103, true}, {4500, grey}, {4511, 0.7}, {4541, 999.0}},
       {{20102, 0}, {20201, grey}, {20227, grey}, {20208, 0.3}}},
      {"glass",
       {{4101, false}, {4103, true}, {4104, true}, {4541, 1.5}, {4621, 1.5}},
       {{20003, true}, {20208, 0.0}, {20211, 1.5}}}};
  for (auto const& look : looks) {
    // As with the textures, the first pass is subtracted with all that comes before it.
    auto const getShading = [&](Int32 type, std::vector<Parameter> const& parameters) {
      auto const measure = [&](int passes) {
        return BestOf(3, AllCores,
                      [&] { return RenderPasses(passes, [&](BaseDocument& d) { PutMaterial(d, type, parameters); }); })
            .work;
      };
      return measure(PASSES) - measure(1);
    };
    double const general = getShading(General, look.general), physical = getShading(Physical, look.physical);
    std::printf("39 passes of %-31s %7.2f s\n", look.name, general);
    std::printf("%-44s %7.2f s            ratio %.2f (at most 1.2)\n", "  as a physical material", physical,
                physical / general);
  }

  // The meshes stay the same and only the number of materials grows, from one for every 100 meshes
  // to one for each.
  auto const measure = [](int materials) {
    return BestOf(3, AllCores, [&] {
      return RenderOnePass([&](BaseDocument& d) { PutSmallMeshes(d, 10000, materials, Physical); });
    });
  };
  Result const few = measure(100), many = measure(10000);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "10,000 meshes, 100 physical materials", few.seconds, few.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 2)\n", "  a material for each", many.seconds,
              many.gigabytes, many.seconds / few.seconds);
}

// A sheet over hills, coloured by its distance to them.
void PutMeasuredHills(BaseDocument& document, int side) {
  constexpr Int32 DISTANCE = 1055348, OBJECTS = 26051, IN_EXCLUDE = 1009290, DIFFUSE_TEXTURE = 4301;
  PolygonObject* const hills = MakeHills(side);
  document.InsertObject(hills, nullptr, nullptr);
  // Two triangles at height 60, above hills of at most 20. The sheet stays this small for both
  // sizes, so what grows is the mesh that distances are measured to.
  PolygonObject* const sheet = MakeHills(1);
  sheet->SetMl(MatrixMove({0, 60, 0}));
  document.InsertObject(sheet, nullptr, nullptr);

  BaseMaterial* const material = BaseMaterial::Alloc(1032100);
  document.InsertMaterial(material);
  static_cast<TextureTag*>(sheet->MakeTag(5616))->SetMaterial(material);
  BaseShader* const shader = BaseShader::Alloc(DISTANCE);
  material->InsertShader(shader);
  material->GetDataInstance()->SetLink(DIFFUSE_TEXTURE, shader);
  InExcludeData list;
  list.InsertObject(hills, 0);
  shader->GetDataInstance()->SetData(OBJECTS, GeData(IN_EXCLUDE, list));
}

void MeasureDistances() {
  // The sides follow from 2 * side squared: 71 gives 10,082 triangles and 707 gives 999,698.
  constexpr int PASSES = 10, FEW = 71, MANY = 707;  // 10 thousand and a million triangles
  auto const measure = [](int side) {
    return BestOf(3, AllCores,
                  [&] { return RenderPasses(PASSES, [&](BaseDocument& d) { PutMeasuredHills(d, side); }); });
  };
  Result const few = measure(FEW), many = measure(MANY);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "10 passes, distance to 10,000 triangles", few.seconds, few.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 5)\n", "  to a million triangles", many.seconds,
              many.gigabytes, many.seconds / few.seconds);
}

void MeasureMeshes() {
  // 2 * 2236 squared is 9,999,392.
  constexpr int SIDE = 2236;  // ten million triangles
  Result const bare = BestOf(3, AllCores, [] { return CopyAndBuild(SIDE); });
  Result const big = BestOf(3, AllCores, [] {
    return RenderOnePass([](BaseDocument& document) { document.InsertObject(MakeHills(SIDE), nullptr, nullptr); });
  });
  std::printf("%-44s %7.2f s  %5.2f GB\n", "10 million triangles: copy and tree alone", bare.seconds, bare.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 2)\n", "  to the first pass", big.seconds, big.gigabytes,
              big.seconds / bare.seconds);

  Result const instances =
      BestOf(3, AllCores, [] { return RenderOnePass([](BaseDocument& d) { PutInstances(d, 100000); }); });
  std::printf("%-44s %7.2f s  %5.2f GB  (at most 1.5 s)\n", "100,000 instances of one mesh", instances.seconds,
              instances.gigabytes);

  Result const cubes = BestOf(3, AllCores, [] { return RenderOnePass([](BaseDocument& d) { PutCubes(d, 100000); }); });
  std::printf("%-44s %7.2f s  %5.2f GB  (at most 0.9 GB)\n", "100,000 equal cubes", cubes.seconds, cubes.gigabytes);

  auto const renderSmall = [] {
    return RenderOnePass([](BaseDocument& d) { PutSmallMeshes(d, 10000, 100, General); });
  };
  // The same scene on all cores and on a single one; the slow row runs only once. Here the ratio
  // should be high, as it is the slow time divided by the fast one.
  Result const many = BestOf(3, AllCores, renderSmall), alone = BestOf(1, 1, renderSmall);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "10,000 meshes, 100 materials: one core", alone.seconds, alone.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at least 5)\n", "  eight cores", many.seconds, many.gigabytes,
              alone.seconds / many.seconds);
}

// --- interactive renders ---

// A shining cube above others.
BaseDocument* MakeCubes(int count) {
  // The name moved is how the measurements below find the cube that they drag.
  BaseDocument* const document = ParseDocument(R"({ "cinema": 1, "camera": "cam",
    "materials": [{ "type": 1032100, "id": "shining", "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } }],
    "objects": [ { "id": "cam", "type": 5103, "pos": [0, 500, -1100], "rot": [0, -0.4, 0] },
                 { "type": 5159, "name": "moved", "pos": [-200, 300, 0], "tags": [{ "type": 5616, "material": "shining" }] } ],
    "render": [{ "params": { "5300": 1030480, "5008": 320, "5009": 180 }, "videoPosts": [{ "type": 1030480 }] }] })");
  PutCubes(*document, count);
  return document;
}

struct EditTimes {
  double shown = 0;    // from the end of the document's evaluation to the first new pixels
  double longest = 0;  // turn of the main loop, beyond evaluation and the redrawing of views
  double walk = 0;     // over all objects: their counters, and a look for each by its identity
};

// One cube moves while the window shows the scene.
EditTimes MeasureMove(int count) {
  // With its interface this time, as edits have to go through the main loop
  Host* const host = Host::Start({});
  LoadPlugin(*host);
  BaseDocument* const document = MakeCubes(count);
  InsertDocument(document);
  SetActiveDocument(document);
  BaseObject& moved = *document->FindObject("moved");
  auto const move = [&](bool toRight) {
    moved.SetAbsPos({toRight ? 200.0 : -200.0, 300, 0});
    EventAdd();
  };
  auto const turn = [&] { return Measure([&] { host->Pump(); }); };
  auto const findLongest = [&](int turns) {
    double longest = 0;
    while (turns-- > 0) longest = std::max(longest, turn());
    return longest;
  };
  EditTimes best{1e9, 1e9, 1e9};
  constexpr int RUNS = 5, TURNS = 20;
  // Lets the host settle before the baseline is taken.
  findLongest(TURNS);
  double alone = 1e9;
  // What a turn costs when nothing is rendered: evaluation and the redrawing of views. It has to
  // be measured before the render starts, and is subtracted later.
  for (int i = 0; i < RUNS; ++i) move(i % 2), alone = std::min(alone, findLongest(TURNS));
  std::unordered_map<UInt64, UInt32> known;
  // The first walk also fills the map; the minimum can keep one of the later ones, which find each
  // object already there.
  for (int i = 0; i <= RUNS; ++i)
    best.walk = std::min(best.walk, Measure([&] {
                           for (BaseObject* object = document->GetFirstObject(); object; object = object->GetNext())
                             known[object->GetGuid()] =
                                 object->GetDirty(Dirty::Data) + object->GetDirty(Dirty::Cache) +
                                 object->GetDirty(Dirty::Matrix) + object->GetDirty(Dirty::Children) +
                                 object->GetHDirty(HDirty::ObjectTree) + object->GetHDirty(HDirty::ObjectMatrix);
                         }));

  NubrixPluginInterface renderer;
  if (!renderer.startInteractiveRendering(NubrixPluginInterface::TargetWindow::FrameBufferWindow)) std::exit(1);
  // Where the cube stands on the right
  auto const isShown = [&] {
    using Api = NubrixPluginInterface;
    float pixel[3] = {};
    // While there is no picture to read, the answer is no.
    return renderer.getBeautyData(pixel, Api::ColorMode::Rgb, Api::ColorMappingMode::Rendered, -1, {218, 18, 1, 1}) &&
           pixel[0] > 0.5;
  };
  // Turns the main loop until the pixel has the wanted state and returns the longest turn. After a
  // minute the edit counts as lost and the process ends.
  auto const waitUntilShown = [&](bool isWanted) {
    auto const start = std::chrono::steady_clock::now();
    double longest = 0;
    while (isShown() != isWanted) {
      longest = std::max(longest, turn());
      if (std::chrono::steady_clock::now() - start < std::chrono::seconds(60)) continue;
      std::fprintf(stderr, "an edit is not shown\n");
      std::_Exit(1);
    }
    return longest;
  };
  for (int i = 0; i < RUNS; ++i) {
    for (bool const isRight : {true, false}) {
      double longest = 0;
      move(isRight);
      double const shown = Measure([&] { longest = waitUntilShown(isRight); });
      // The condition is never met, so this turns the loop for 100 milliseconds before the next
      // move.
      host->PumpUntil([] { return false; }, 100);
      // Only the move to the right is counted; the way back has to happen so that the pixel turns
      // dark again.
      if (!isRight) continue;
      best.shown = std::min(best.shown, shown - alone);
      best.longest = std::min(best.longest, longest - alone);
    }
  }
  return best;
}

// One commit of a tree that was kept, after one instance has moved.
double CommitMoved(int count) {
  RTCDevice const device = rtcNewDevice(nullptr);
  // One triangle in a scene of its own, which the other scene shows count times
  RTCScene const mesh = rtcNewScene(device), scene = rtcNewScene(device);
  RTCGeometry const triangle = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
  auto* const points = static_cast<float*>(
      rtcSetNewGeometryBuffer(triangle, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 3 * sizeof(float), 3));
  auto* const corners = static_cast<int*>(
      rtcSetNewGeometryBuffer(triangle, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 3 * sizeof(int), 1));
  // Sets entries 0, 4 and 8, which gives the points 1, 0, 0 and 0, 1, 0 and 0, 0, 1.
  for (int i = 0; i < 9; ++i) points[i] = i % 4 == 0;
  for (int i = 0; i < 3; ++i) corners[i] = i;
  rtcCommitGeometry(triangle);
  rtcAttachGeometry(mesh, triangle);
  rtcCommitScene(mesh);
  std::vector<RTCGeometry> instances;
  auto const place = [&](int i, float height) {
    // Three axes and then the offset, column by column as the format asks
    float const matrix[] = {1, 0, 0, 0, 1, 0, 0, 0, 1, float(i % 316) * 3, height, float(i / 316) * 3};
    rtcSetGeometryTransform(instances[i], 0, RTC_FORMAT_FLOAT3X4_COLUMN_MAJOR, matrix);
    rtcCommitGeometry(instances[i]);
  };
  for (int i = 0; i < count; ++i) {
    instances.push_back(rtcNewGeometry(device, RTC_GEOMETRY_TYPE_INSTANCE));
    rtcSetGeometryInstancedScene(instances[i], mesh);
    place(i, 0);
    rtcAttachGeometry(scene, instances[i]);
  }
  // The first commit builds the tree and isn't timed. Only the second one, after instance 0 has
  // risen to 5, is the answer.
  rtcCommitScene(scene);
  place(0, 5);
  return Measure([&] { rtcCommitScene(scene); });
}

void MeasureEdits() {
  constexpr int FEW = 1000, MANY = 100000;
  // BestOf hands back a Result and nothing else. This memory is shared over fork, so the child's
  // other numbers arrive here, too; it must be mapped before the child begins.
  auto* const shared = static_cast<EditTimes*>(
      mmap(nullptr, sizeof(EditTimes), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  auto const measure = [&](int count) {
    BestOf(1, AllCores, [&] { return (*shared = MeasureMove(count)).shown; });
    // A copy, since the next call overwrites the shared one
    return *shared;
  };
  EditTimes const few = measure(FEW), many = measure(MANY);
  double const commit = BestOf(3, AllCores, [] { return CommitMoved(MANY); }).seconds;
  std::printf("%-44s %7.3f s\n", "one of 1,000 objects moves: new pixels", few.shown);
  // The limit depends on the machine: five walks over all objects and one commit of Embree's tree.
  std::printf("%-44s %7.3f s            %.3f s more (at most %.3f)\n", "  of 100,000 objects", many.shown,
              many.shown - few.shown, 5 * many.walk + commit);
  std::printf("%-44s %7.3f s            (at most %.3f s)\n", "  the main loop waits for it", many.longest,
              3 * many.walk);
}

// What an interactive render with all its passes costs while nobody edits: its share of a core, beyond the host's own.
// The main loop turns rarely, since its own work would else hide the little that is asked for.
double MeasureRest(bool inView) {
  constexpr int LONGEST_MS = 60000, SPAN_MS = 3000, TURN_MS = 40, PASSES = 4;
  Host* const host = Host::Start({});
  LoadPlugin(*host);
  BaseDocument* const document = MakeCubes(100);
  BaseVideoPost* const settings = document->GetActiveRenderData()->GetFirstVideoPost();
  // A small limit, so that the render soon comes to rest
  settings->GetDataInstance()->SetInt32(Kestal::Nubrix::RenderParameters::InteractivePassLimit, PASSES);
  InsertDocument(document);
  SetActiveDocument(document);
  auto const getLoad = [&] {
    // std::clock adds up the time of all threads. 0.03 s of it within 3 s is a load of 0.01, or
    // one per cent of a core.
    std::clock_t const before = std::clock();
    double const seconds = Measure([&] {
      // 75 turns, each after 40 milliseconds of sleep, make up the 3 seconds.
      for (int i = 0; i < SPAN_MS / TURN_MS; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(TURN_MS));
        host->Pump();
      }
    });
    return double(std::clock() - before) / CLOCKS_PER_SEC / seconds;
  };
  // Taken before the render starts, so that the difference at the end is its share alone.
  double const ofHost = getLoad();
  using Api = NubrixPluginInterface;
  Api renderer;
  if (!(inView ? renderer.startInteractiveViewport()
               : renderer.startInteractiveRendering(Api::TargetWindow::FrameBufferWindow)))
    std::exit(1);
  auto const session = Kestal::Nubrix::GlobalRenderInterface::getSession();
  // Passes that are still being rendered would count as load.
  if (!host->PumpUntil([&] { return session->isAtRest(); }, LONGEST_MS)) std::exit(1);
  return getLoad() - ofHost;
}

// In the place of the cube that is moved, standing upright: as much as a million quadrangles.
void PutDenseMesh(BaseDocument& document) {
  // The mesh takes over name, place and material of the cube, which is freed only after its
  // position has been read. Whoever looks for the name then finds the mesh.
  BaseObject* cube = document.FindObject("moved");
  PolygonObject* const mesh = MakeHills(1000);
  static_cast<TextureTag*>(mesh->MakeTag(NodeType::TextureTag))->SetMaterial(document.GetFirstMaterial());
  mesh->SetName("moved");
  document.InsertObject(mesh, nullptr, nullptr);
  mesh->SetAbsPos(cube->GetAbsPos());
  mesh->SetAbsRot({0, std::numbers::pi / 2, 0});
  mesh->SetRelScale({0.2, 0.2, 0.2});
  BaseObject::Free(cube);
}
void PutFur(BaseDocument& document) { document.InsertObject(MakeFur(300000, 8), nullptr, nullptr); }

// New pictures a second while the cube or the camera is dragged without a pause, as 60 moves of the mouse a second.
double CountPictures(bool inView, bool movesCamera, void (*fill)(BaseDocument&) = nullptr) {
  constexpr int WIDTH = 640, HEIGHT = 360, MOVES = 240;
  constexpr int TOP = 40, ROWS = 40;  // that the cube stays in: to read the whole picture would hold up the next one
  // 16,666 microseconds, so the 240 moves take about 4 seconds.
  constexpr std::chrono::microseconds MOVE(1000000 / 60);
  Host* const host = Host::Start({});
  LoadPlugin(*host);
  BaseDocument* const document = MakeCubes(100);
  namespace RenderSettingsParameter = Kestal::Nubrix::RenderSettingsParameter;
  BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
  settings.SetInt32(RenderSettingsParameter::Width, WIDTH), settings.SetInt32(RenderSettingsParameter::Height, HEIGHT);
  // Comes before the document is shown, so the heavy object is there from the first picture.
  if (fill) fill(*document);
  InsertDocument(document);
  SetActiveDocument(document);
  BaseDraw* const view = document->GetRenderBaseDraw();
  view->Resize(WIDTH, HEIGHT);
  Kestal::Nubrix::InteractiveViewport::setDetail(1);

  using Api = NubrixPluginInterface;
  Api renderer;
  if (!(inView ? renderer.startInteractiveViewport()
               : renderer.startInteractiveRendering(Api::TargetWindow::FrameBufferWindow)))
    std::exit(1);
  // The middle of what shines in the picture that the user sees
  std::vector<float> pixels(size_t(3 * WIDTH * ROWS));
  // The mean column of all pixels whose red is above 0.9, or 0 if there are none. A shift of this
  // number is how a new picture is told from an old one.
  auto const findCube = [&] {
    double sum = 0, column = 0;
    auto const add = [&](int x, float const* pixel) {
      if (pixel[0] > 0.9f) ++sum, column += x;
    };
    if (inView) {
      std::vector<Float32> row(4 * WIDTH);
      // The view draws the render as a texture, which is read row by row with four floats to a
      // pixel; the window's pixels below have three.
      for (DrawRecord const& record : view->GetRecords())
        for (int y = 0; record.kind == DrawKind::Texture && y < record.texture->GetHeight(); ++y) {
          int const width = std::min(record.texture->GetWidth(), WIDTH);
          record.texture->ReadRow(0, y, width, row.data());
          for (int x = 0; x < width; ++x) add(x, &row[size_t(4 * x)]);
        }
    } else if (renderer.getBeautyData(pixels.data(), Api::ColorMode::Rgb, Api::ColorMappingMode::Displayed, -1,
                                      {0, TOP, WIDTH, ROWS})) {
      for (int i = 0; i < WIDTH * ROWS; ++i) add(i % WIDTH, &pixels[size_t(3 * i)]);
    }
    return sum > 0 ? column / sum : 0;
  };
  // The drag begins only when the cube can be seen, so waiting for the first picture doesn't lower
  // the rate.
  if (!host->PumpUntil([&] { return findCube() > 0; }, 60000)) std::exit(1);

  int pictures = 0;
  double last = findCube();
  bool isDragged = true;
  auto next = std::chrono::steady_clock::now();
  // Posts itself again each time, so it keeps running in the main loop while the drag goes on.
  // next grows by fixed steps, so a late look doesn't delay all that follow. Only a move of more
  // than half a pixel since the last counted picture is counted.
  std::function<void()> const look = [&] {
    if (!isDragged) return;
    std::this_thread::sleep_until(next += MOVE);
    double const now = findCube();
    constexpr double MOVED = 0.5;  // pixels; noise at the cube's edges stays below
    if (now > 0 && std::abs(now - last) > MOVED) ++pictures, last = now;
    PostToMainThread(look);
  };
  PostToMainThread(look);
  BaseObject* const cube = document->FindObject("moved");
  document->SetSelection(cube, 0);
  // Either way the cube moves to the right by about a pixel at a time.
  Matrix place = view->GetSceneCamera(document)->GetMg();
  // The camera goes to the left, which moves the cube to the right in the picture.
  place.offset.x -= 420;
  double const seconds = Measure([&] {
    bool const isCaught = movesCamera ? HostScript::Get().MoveCamera(view, place, MOVES)
                                      : HostScript::Get().DragHandle(cube, -1, std::vector<MouseStep>(MOVES, {1, 0}));
    if (!isCaught) std::exit(1);
  });
  // look holds references to locals of this function. The flag stops it from posting again, and
  // the pump lets the one that may still be waiting run before they go away.
  isDragged = false;
  host->Pump();
  return pictures / seconds;
}

void MeasureDrags() {
  auto* const rate =
      static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  for (bool const inView : {false, true})
    for (bool const movesCamera : {false, true}) {
      BestOf(1, AllCores, [&] { return *rate = CountPictures(inView, movesCamera); });
      std::printf("%s dragged, seen in %-20s %7.1f pictures a second  (at least 30)\n",
                  movesCamera ? "the camera is" : "an object is ", inView ? "a view" : "the window", *rate);
    }
  constexpr struct {
    char const* name;
    void (*fill)(BaseDocument&);
    bool movesCamera;
  } HEAVY[] = {{"a mesh of a million quadrangles is dragged", PutDenseMesh, false},
               {"an object beside 300,000 hairs", PutFur, false},
               {"the camera in front of them", PutFur, true}};
  // Each fill is applied to the scene of MakeCubes, with its 100 small cubes and the shining one.
  for (auto const& [name, fill, movesCamera] : HEAVY) {
    BestOf(1, AllCores,
           [&, fill = fill, movesCamera = movesCamera] { return *rate = CountPictures(false, movesCamera, fill); });
    std::printf("%-44s %7.1f pictures a second  (at least 30)\n", name, *rate);
  }
}

void MeasureRests() {
  auto* const rate =
      static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  for (bool const inView : {false, true}) {
    BestOf(1, AllCores, [&] { return *rate = MeasureRest(inView); });
    // The share is a fraction of one core, hence the factor of 100.
    std::printf("at rest in %-33s %7.2f %% of a core  (at most 1)\n", inView ? "a view" : "the window", 100 * *rate);
  }
}

// --- foreign scenes ---

// Cubes, each in a textured material of its own, made for the host's renderer or for Tarv.
void PutForeign(BaseDocument& document, int count) {
  // Each type comes with the parameter that takes its texture. The three take turns, so 1000 cubes
  // have 334, 333 and 333 of them.
  constexpr struct {
    Int32 type, texture;
  } MATERIALS[] = {{NodeType::StandardMaterial, 8000},
                   {NodeType::TarvStandardMaterial, 2092},
                   {NodeType::TarvAdvancedMaterial, 4100}};
  constexpr Int32 CHECKER = 5800, SIZE = 1100;
  for (int i = 0; i < count; ++i) {
    auto const& [type, texture] = MATERIALS[i % std::size(MATERIALS)];
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    BaseShader* const shader = BaseShader::Alloc(CHECKER);
    material->InsertShader(shader);
    material->GetDataInstance()->SetLink(texture, shader);
    document.InsertMaterial(material);
    BaseObject* const cube = BaseObject::Alloc(Ocube);
    cube->GetDataInstance()->SetVector(SIZE, {8, 8, 8});
    cube->SetAbsPos({i % 100 * 10.0 - 500, 0, i / 100 * 10.0 - 500});
    static_cast<TextureTag*>(cube->MakeTag(NodeType::TextureTag))->SetMaterial(material);
    document.InsertObject(cube, nullptr, nullptr);
  }
}

void Convert(BaseDocument& document, bool undo) {
  using Type = SceneConverter::ConversionType;
  SceneConverter::convertScene(document, Kestal::Flags(Type::Objects) | Type::Materials, {}, undo);
}

void MeasureConversions() {
  // Eight times the materials in at most ten times the time: close to linear
  constexpr int FEW = 1000, MANY = 8000;
  auto const convert = [](int count) {
    return BestOf(3, AllCores, [&] {
      // Loading and filling the document come before the clock starts; only the conversion counts.
      LoadPlugin(*StartHost());
      BaseDocument* const document = BaseDocument::Alloc();
      PutForeign(*document, count);
      return Measure([&] { Convert(*document, true); });
    });
  };
  Result const few = convert(FEW), many = convert(MANY);
  std::printf("%-44s %7.2f s  %5.2f GB  (at most 1 s)\n", "converting 1,000 foreign materials, with undo", few.seconds,
              few.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 10)\n", "  8,000", many.seconds, many.gigabytes,
              many.seconds / few.seconds);

  auto const render = [](bool isConverted) {
    return BestOf(5, AllCores, [&] {
      return RenderOnePass([&](BaseDocument& document) {
        PutForeign(document, FEW);
        // Runs inside fill, so the conversion isn't part of the measured render.
        if (isConverted) Convert(document, false);
      });
    });
  };
  Result const converted = render(true), foreign = render(false);
  std::printf("%-44s %7.2f s  %5.2f GB\n", "1,000 converted materials to the first pass", converted.seconds,
              converted.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 2)\n", "  the same materials as they were", foreign.seconds,
              foreign.gigabytes, foreign.seconds / converted.seconds);
}

// --- proxies ---

// The hills that rise within three frames, for the time of the program.
class HillsFile {
 public:
  explicit HillsFile(int side) {
    // The export needs host and plug-in, which stay out of the process that later runs are forked
    // from. BestOf serves only to get a child here; the time is of no interest, hence the 0.0.
    BestOf(1, AllCores, [&] {
      LoadPlugin(*StartHost());
      // The group rises by 20 between frames 0 and 2, and the hills move with it as its child.
      BaseDocument* const document = ParseDocument(R"({ "cinema": 1, "fps": 25, "objects": [
        { "type": 5140, "keys": { "903": [[0, [0, 0, 0]], [2, [0, 20, 0]]] } } ] })");
      PolygonObject* const hills = MakeHills(side);
      document->InsertObject(hills, document->GetFirstObject(), nullptr);
      AtomArray objects;
      objects.Append(hills);
      Kestal::Nubrix::MeshExporter::ExportSettings settings;
      settings.toFrame = 2;
      Kestal::Nubrix::MeshExporter const source(*document, objects, settings, Matrix());
      // Ends the child at once, and BestOf then stops the program as no result came.
      if (!Kestal::Nubrix::Io::IMeshFile::create(Kestal::Io::Path(Kestal::String::fromUtf8(mName)))->write(source))
        std::_Exit(1);
      return 0.0;
    });
  }
  ~HillsFile() { std::remove(mName.c_str()); }
  BaseObject* makeProxy() const {
    BaseObject* const proxy = BaseObject::Alloc(Kestal::Nubrix::ObjectType::Proxy);
    proxy->GetDataInstance()->SetFilename(Kestal::Nubrix::ProxyParameter::File, mName.c_str());
    return proxy;
  }

 private:
  // Set before the constructor's body runs, so the child writes to the name that the parent later
  // removes.
  std::string const mName = "/tmp/bench_" + std::to_string(getpid()) + ".nbgeo";
};

// The longest turn of the main loop while the file is chosen and the artist goes through its frames.
double MeasureScrubbing(HillsFile const& file, Int32 display) {
  Host* const host = Host::Start({});
  LoadPlugin(*host);
  BaseDocument* const document = ParseDocument(R"({ "cinema": 1, "fps": 25 })");
  InsertDocument(document);
  SetActiveDocument(document);
  // Work left from the start of the host would else count as a long turn.
  host->PumpUntil([] { return false; }, 100);
  double longest = 0;
  auto const pump = [&](int ms) {
    auto const end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    while (std::chrono::steady_clock::now() < end) longest = std::max(longest, Measure([&] { host->Pump(); }));
  };
  BaseObject* const proxy = file.makeProxy();
  proxy->GetDataInstance()->SetInt32(Kestal::Nubrix::ProxyParameter::Display, display);
  document->InsertObject(proxy, nullptr, nullptr);
  EventAdd();
  pump(1000);
  // A box without size means that the file hasn't been read, and the times would be those of an
  // empty object.
  if (proxy->GetBoxRadius().x == 0) std::_Exit(1);
  for (int i = 0; i < 50; ++i) {
    // Frames 0, 0.5, 1, 1.5 and 2 in turn, so also times between whole frames
    document->SetTime(BaseTime(i % 5 * 0.5, 25));
    EventAdd();
    pump(20);
  }
  return longest;
}

void MeasureProxies() {
  constexpr int SIDE = 2236;  // ten million triangles
  // Written once and removed when this function ends, after the last run has read it.
  HillsFile const file(SIDE);
  Result const mesh = BestOf(3, AllCores, [] {
    return RenderOnePass([](BaseDocument& document) { document.InsertObject(MakeHills(SIDE), nullptr, nullptr); });
  });
  Result const proxy = BestOf(3, AllCores, [&] {
    return RenderOnePass([&](BaseDocument& document) { document.InsertObject(file.makeProxy(), nullptr, nullptr); });
  });
  std::printf("%-44s %7.2f s  %5.2f GB\n", "10 million triangles to the first pass", mesh.seconds, mesh.gigabytes);
  std::printf("%-44s %7.2f s  %5.2f GB  ratio %.2f (at most 2, and 2 GB)\n", "  as a proxy", proxy.seconds,
              proxy.gigabytes, proxy.seconds / mesh.seconds);
  using Displays = Kestal::Nubrix::ProxyParameter::Displays;
  for (Displays const display : {Displays::Box, Displays::PointCloud}) {
    Result const turn = BestOf(1, AllCores, [&] { return MeasureScrubbing(file, display); });
    std::printf("%-44s %7.4f s  %5.2f GB  (at most 0.02 s)\n",
                display == Displays::Box ? "  scrubbed as a box: the main loop waits" : "  scrubbed as points",
                turn.seconds, turn.gigabytes);
  }
}

// --- a large picture in the window ---

struct LargePictureTimes {
  double shown = 0;    // the slowest finished pass until it is on the screen
  double longest = 0;  // turn of the main loop
  double stop = 0;     // from Stop until the last pass has ended; what follows smoothes the picture
  int passes = 0;      // that were looked at
};

// The still life with bloom, rendered in the window of the plug-in with the host's main window behind it.
LargePictureTimes RenderLargePicture() {
  using namespace Kestal::Nubrix;
  using Clock = std::chrono::steady_clock;
  constexpr int WIDTH = 3840, HEIGHT = 2160, PASSES = 5, LONGEST_MS = 120000;
  Host* const host = Host::Start({});
  LoadPlugin(*host);
  BaseDocument* const document = LoadDocument(SOURCE_DIR "/examples/first.json", {}, nullptr, nullptr);
  if (!document) std::exit(1);
  BaseContainer& size = *document->GetActiveRenderData()->GetDataInstance();
  size.SetInt32(RenderSettingsParameter::Width, WIDTH), size.SetInt32(RenderSettingsParameter::Height, HEIGHT);
  BaseContainer& settings = *document->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance();
  // More passes than the measurement needs, so the render still runs when it is stopped. The array
  // of times below has as many places.
  settings.SetInt32(RenderParameters::PassLimit, 1000);
  settings.SetBool(RenderParameters::BloomGlare, true);
  InsertDocument(document);
  SetActiveDocument(document);
  ShowDesktop();
  host->PumpUntil([] { return false; }, 500);

  IRenderingCore& core = *GlobalRenderInterface::getSession()->core;
  WxVfb& window = *WxVfb::of(core);
  window.open(2);
  VfbUser user(window);
  user.start(IVfbCallbacks::Start::Render);
  // Measuring begins with the first pass on the screen; the preparation of the scene doesn't
  // count.
  if (!host->PumpUntil([&] { return window.getShownPasses() > 0; }, LONGEST_MS)) std::exit(1);

  // When each pass was finished, as nobody else is told
  std::array<std::atomic<Clock::duration>, 1000> finished{};
  // Set when the phase of rendering passes is over
  std::atomic<Clock::duration> rest{};
  std::thread watch([&] {
    auto const isRendering = [&] {
      auto const progress = core.getStats().getProgress();
      return progress && progress->phase < Kestal::Nubrix::RenderPhase::Denoising;
    };
    // Looks every millisecond and notes the time under the number of the pass; if several were
    // finished since the last look, they get nearly the same time. Passes from before the start
    // have none.
    for (uint64_t known = core.getStats().getPassCount(); isRendering();
         std::this_thread::sleep_for(std::chrono::milliseconds(1)))
      while (known < std::min<uint64_t>(core.getStats().getPassCount(), finished.size() - 1))
        finished[++known] = Clock::now().time_since_epoch();
    rest = Clock::now().time_since_epoch();
  });
  LargePictureTimes times;
  auto const turn = [&] {
    double const seconds = Measure([&] { host->Pump(1); });
    times.longest = std::max(times.longest, seconds);
  };
  for (uint64_t painted = window.getShownPasses(), first = painted; painted < first + PASSES;) {
    // Read before the turn, since the turn paints what is known by then. A later number might not
    // be on the screen yet.
    uint64_t const shown = window.getShownPasses();
    turn();  // paints it
    // Goes through all passes that have become visible, each with its own delay: finished at 2.00
    // s and seen at 2.15 s gives 0.15. Those without a noted time are left out.
    for (auto const now = Clock::now().time_since_epoch(); painted < shown;)
      if (auto const end = finished[++painted].load(); end.count()) {
        times.shown = std::max(times.shown, std::chrono::duration<double>(now - end).count());
        ++times.passes;
      }
  }
  auto const stop = Clock::now().time_since_epoch();
  user.stop(false);  // its dialog shows how far the smoothing is
  // The thread writes rest at its end, so it can be read only after the join.
  watch.join();
  times.stop = std::chrono::duration<double>(rest.load() - stop).count();
  return times;
}

void MeasureWindow() {
  auto* const times = static_cast<LargePictureTimes*>(
      mmap(nullptr, sizeof(LargePictureTimes), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  BestOf(1, AllCores, [&] { return (*times = RenderLargePicture()).shown; });
  std::printf("%-44s %7.3f s            (at most 0.5 s, %d passes)\n", "3840 x 2160 with bloom: a pass is seen after",
              times->shown, times->passes);
  std::printf("%-44s %7.3f s            (at most 0.05 s)\n", "  the main loop waits for it", times->longest);
  std::printf("%-44s %7.3f s            (at most 1 s)\n", "  Stop ends the passes after", times->stop);
}

struct Topic {
  char const* name;
  void (*measure)();
};
// The order of the rows is that of the measurements when no topic is given.
constexpr Topic TOPICS[] = {{"meshes", MeasureMeshes},       {"hair", MeasureHair},
                            {"materials", MeasureMaterials}, {"textures", MeasureTextures},
                            {"bushes", MeasureBushes},       {"distances", MeasureDistances},
                            {"edits", MeasureEdits},         {"drags", MeasureDrags},
                            {"rest", MeasureRests},          {"conversions", MeasureConversions},
                            {"proxies", MeasureProxies},     {"window", MeasureWindow}};

}  // namespace

int main(int count, char** arguments) {
  // The memory is set up as ./render does it, which only works from the start of a process.
  if (!getenv("GLIBC_TUNABLES")) {
    // The C library reads this variable when a process starts, so the program sets it and begins
    // anew. The second time it is there, which ends the circle; if execv fails, the program goes
    // on without its effect.
    setenv("GLIBC_TUNABLES", "glibc.malloc.hugetlb=1:glibc.malloc.top_pad=67108864", 1);
    execv("/proc/self/exe", arguments);
  }
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  quietenConsole();
  // One of the topics, or all of them.
  for (Topic const& topic : TOPICS)
    if (count < 2 || !std::strcmp(arguments[1], topic.name)) topic.measure();
}
