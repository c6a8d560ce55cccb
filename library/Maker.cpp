// Makes what the material library delivers from the materials of a document: a file and a preview for each, and the
// list of them all. Each preview is rendered from the finished file, so it shows what its user gets.
#include <QImage>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QSaveFile>
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/DocumentFile.h"
#include "cinema/Host.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "dialogs/MaterialLibraryDialog.h"
#include "kestal/FileUtils.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "utils/DocumentSettings.h"

namespace fs = std::filesystem;

namespace Kestal::Nubrix {

namespace {

// Turns the materials of one document into library files, a list of them and JPEG previews.
// makeLibrary starts the host without an interface, then writeMaterials exports the files and
// returns the products in document order, and writeList builds the list from these. The list is
// read back as a library, from which renderPreview fetches each material by its position among the
// products, so that order has to survive every step. Problems go to fail, which ends the process
// at once.
constexpr int PREVIEW_SIZE = 400, JPEG_QUALITY = 90;
// ASSETS is built from FOLDER, so FOLDER has to stay before it in this declaration.
fs::path const FOLDER = SOURCE_DIR "/library", ASSETS = FOLDER / "assets", LIST = SOURCE_DIR "/res/library.mtl";

struct Product {
  std::string category, name, id;  // the id also names the files
};

// Leaves without running destructors or stopping the host, so callers may treat whatever they
// checked as valid afterwards.
[[noreturn]] void fail(std::string const& problem) {
  std::fprintf(stderr, "%s\n", problem.c_str());
  std::_Exit(1);
}

// Also makes the document the active one, so with several loads the last one stays active.
BaseDocument& load(fs::path const& file) {
  ::String error;
  BaseDocument* const document = LoadDocument(Filename(file.c_str()), {}, nullptr, &error);
  if (!document) fail(file.string() + ": " + error.ToUtf8());
  SetActiveDocument(document);
  return *document;
}

// "Metals/Gold Brushed": category, name, and gold-brushed as its id
Product describe(BaseMaterial& material) {
  std::string const whole = material.GetName().ToUtf8();
  size_t const slash = whole.find('/');
  if (slash == whole.npos) fail("The material " + whole + " has no category");
  Product product{whole.substr(0, slash), whole.substr(slash + 1), whole.substr(slash + 1)};
  // The category is not part of the id, so names must differ across categories too: Metals/Gold
  // and Paints/Gold would both become gold and share their files.
  for (char& letter : product.id) letter = letter == ' ' ? '-' : char(std::tolower(letter));
  return product;
}

// Library files hold lengths in millimetres.
void useMillimetres(BaseDocument& document) {
  UnitScaleData* millimetre = UnitScaleData::Alloc();
  millimetre->SetUnitScale(1, DOCUMENT_UNIT::Millimetre);
  document.GetSettingsInstance(DocumentSettings::General)
      ->SetData(DocumentSettings::Unit, GeData(DocumentSettings::UnitType, *millimetre));
  UnitScaleData::Free(millimetre);
}

std::vector<Product> writeMaterials() {
  BaseDocument& document = load(FOLDER / "materials.json");
  useMillimetres(document);
  using Flag = MaterialPool::Flag;
  MaterialPool pool;
  pool.initialize(&document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  std::vector<Product> products;
  for (BaseMaterial* material = document.GetFirstMaterial(); material; material = material->GetNext()) {
    Product const product = describe(*material);
    auto const data = pool.getOrCreateMaterialSlot(material, nullptr).data.createMaterial();
    // writeList derives the same file name from the id again, so a change here has to be made
    // there as well.
    fs::path const file = ASSETS / (product.id + ".material");
    MaterialLibrary::writeMaterialFile(Io::Path(String::fromUtf8(file.string())), data);
    products.push_back(product);
  }
  pool.finalize();
  return products;
}

void writeList(std::vector<Product> const& products) {
  auto const toText = [](std::string const& text) { return QString::fromStdString(text); };
  QJsonArray materials, categories;
  std::vector<std::pair<std::string, QJsonArray>> sorted;  // as they come in the document
  for (Product const& product : products) {
    materials.append(QJsonObject{{"id", toText(product.id)},
                                 {"name", toText(product.name)},
                                 {"file", toText(product.id + ".material")},
                                 {"preview", toText(product.id + ".preview.jpg")}});
    // Compares with the latest category only, so the materials of one category must stand together
    // in the document: Metals, Metals, Wood gives two entries, but Metals, Wood, Metals gives
    // three, with Metals twice.
    if (sorted.empty() || sorted.back().first != product.category) sorted.push_back({product.category, {}});
    sorted.back().second.append(toText(product.id));
  }
  for (auto const& [name, ids] : sorted) categories.append(QJsonObject{{"name", toText(name)}, {"materials", ids}});
  QJsonObject const list{{"version", 1}, {"materials", materials}, {"categories", categories}};
  QByteArray const text = QJsonDocument(list).toJson();
  Io::replaceFile(Io::Path(String::fromUtf8(LIST.string())),
                  [&](Io::FileOutputStream& file) { file.write(text.data(), text.size()); });
}

void renderPreview(MaterialLibrary::Library const& library, int index, std::string const& id) {
  // On the stage stands the body that all examples share.
  BaseObject* const body = load(SOURCE_DIR "/examples/materials.json").FindObject("Body");
  // Loaded after the examples so that the stage ends up as the active document. body still points
  // into the examples document, which must therefore live until the clone below is made.
  BaseDocument& stage = load(FOLDER / "stage.json");
  BaseObject* const specimen = stage.FindObject("Specimen");
  if (!body || !specimen) fail("There is nothing to show the materials on");
  // A clone goes onto the stage because body itself belongs to the other document's tree.
  static_cast<BaseObject*>(body->GetClone(COPYFLAGS::None))->InsertUnder(specimen);

  // It wears the material.
  BaseMaterial* const material = importLibraryMaterial(library, index);
  if (!material) fail(id + " cannot be read again");
  stage.InsertMaterial(material);
  // Changes the texture tags of the specimen itself; those on the body inserted below it keep
  // their materials.
  for (BaseTag* tag = specimen->GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->GetType() == NodeType::TextureTag) static_cast<TextureTag*>(tag)->SetMaterial(material);

  // All but PNG are ids of entries in the render settings; PNG is the value stored under FORMAT.
  constexpr Int32 WIDTH = 5008, HEIGHT = 5009, SAVE = 5076, FILE = 5041, FORMAT = 5033, PNG = 9001;
  BaseContainer settings = stage.GetActiveRenderData()->GetData();
  fs::path const picture = fs::temp_directory_path() / (id + ".png");
  settings.SetInt32(WIDTH, PREVIEW_SIZE);
  settings.SetInt32(HEIGHT, PREVIEW_SIZE);
  settings.SetBool(SAVE, true);
  settings.SetFilename(FILE, Filename(picture.c_str()));
  settings.SetInt32(FORMAT, PNG);
  // The render call gets this bitmap, but the preview is made from the picture file that the
  // settings name.
  MultipassBitmap* const bitmap = MultipassBitmap::Alloc(PREVIEW_SIZE, PREVIEW_SIZE, ColourMode::RgbaFloat);
  if (RenderDocument(&stage, settings, nullptr, nullptr, bitmap, RENDERFLAGS::ExternalRender, nullptr) !=
      RenderResult::Ok)
    fail(id + " cannot be rendered");
  QImage const image(QString::fromStdString(picture.string()));
  QSaveFile preview(QString::fromStdString((ASSETS / (id + ".preview.jpg")).string()));
  // QSaveFile replaces the old preview only on commit, so a failure before that leaves it as it
  // was. A picture that could not be read fails here too, as a null image cannot be saved.
  if (!preview.open(QIODevice::WriteOnly) || !image.save(&preview, "JPEG", JPEG_QUALITY) || !preview.commit())
    fail("The preview of " + id + " cannot be written");
  fs::remove(picture);
  std::printf("%s\n", id.c_str());
  // Shows progress at once even through a pipe, and before a later fail could end the process with
  // the text still buffered.
  std::fflush(stdout);
}

}

// Only those with these ids get new previews; without ids all.
static void makeLibrary(std::vector<std::string> const& wanted) try {
  HostOptions options;
  options.noInterface = true;
  Host* const host = Host::Start(options);
  if (!host->Attach(CinemaPluginEntry, SOURCE_DIR)) fail("The plug-in does not start");
  host->Launch();
  // Files and list are made anew for all materials, whatever ids were asked for; the ids only
  // select previews.
  std::vector<Product> const products = writeMaterials();
  writeList(products);

  MaterialLibrary::Library library;
  library.addLocalMaterials(MaterialLibrary::LibrarySource::File, Io::Path(String::fromUtf8(LIST.string())));
  // i counts products and library entries alike, so the library has to keep the order of the list.
  for (int i = 0; i < int(products.size()); ++i) {
    bool const isWanted = wanted.empty() || std::ranges::find(wanted, products[i].id) != wanted.end();
    if (isWanted) renderPreview(library, i, products[i].id);
  }
  host->Stop();
} catch (std::exception const& problem) { fail(problem.what()); }  // names the file

}

// Skips the program's name: the single argument gold-brushed gives a list of that one id, and no
// arguments give an empty list, which means all.
int main(int count, char** ids) { Kestal::Nubrix::makeLibrary({ids + 1, ids + count}); }
