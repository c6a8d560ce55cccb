/*
 * Reads lists of materials from JSON into a library, and reads and writes the files of single
 * materials. A list gives names, ids, previews and a tree of categories; the material itself is
 * read from its file when getMaterialEntity asks for it. Materials are known by their index in the
 * library, and categories store these indices, so entries must keep their order. A material file
 * has two parts, written by writeMaterialFile and read in the same order by readMaterialFile.
 * Images beside it are stored by bare name and get their folder back on reading.
 */
#include "nubrixui/MaterialLibrary.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <unordered_map>

#include "kestal/DataSource.h"
#include "kestal/EntitySerialization.h"
#include "kestal/FileUtils.h"
#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix::MaterialLibrary {

namespace {

constexpr int VERSION = 1;

// Takes "oak.png" but refuses "../oak.png" and "a\b": both kinds of slash count on every platform,
// so that a library reads the same everywhere.
bool isPlainName(QString const& name) {
  return !name.isEmpty() && name != "." && name != ".." && !name.contains('/') && !name.contains('\\') &&
         !name.contains(QChar::Null);
}
String describe(Io::Path const& file, QString const& problem) { return file.nativeStr() + ": " + toKestal(problem); }

// A file that can't be opened gives no bytes and no error, so a missing preview does not stop the
// list from loading.
Stack<uint8_t> readBytes(Io::Path const& path) {
  QFile file(toQt(path.nativeStr()));
  QByteArray const bytes = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
  return Stack<uint8_t>(ArrayView<uint8_t const>(reinterpret_cast<uint8_t const*>(bytes.data()), int(bytes.size())));
}

// One list of materials. Whatever is wrong with it ends the reading, with a text that names the file.
class ListReader {
 public:
  // Keeps references to both paths, which must outlive the reader.
  ListReader(Io::Path const& file, Io::Path const& assets) : mFile(file), mAssets(assets) {
    QFile input(toQt(file.nativeStr()));
    if (!input.open(QIODevice::ReadOnly)) refuse(input.errorString());
    QJsonParseError error;
    // Content that is valid JSON but no object becomes an empty object here, and then fails the
    // version check below with version 0.
    mContent = QJsonDocument::fromJson(input.readAll(), &error).object();
    if (error.error != QJsonParseError::NoError)
      refuse(QString("The file is damaged: %1 at byte %2").arg(error.errorString()).arg(error.offset));
    int const version = mContent["version"].toInt();
    // Checked before the materials, so that a newer list with another layout is reported as newer
    // and not as something else.
    if (version > VERSION) refuse("A newer version of the renderer is needed to read it");
    if (version < 1 || !mContent["materials"].isArray()) refuse("This is no material library");
  }

  // Gives each material the index it will have in the library: with firstIndex 40, the third one
  // gets 42. Ids must differ within this list; other lists are not compared.
  Stack<AutoPtr<Material>> readMaterials(int firstIndex) {
    Stack<AutoPtr<Material>> materials;
    for (QJsonValue const& value : mContent["materials"].toArray()) {
      QJsonObject const entry = value.toObject();
      auto material = makeAutoPtr<Material>();
      QString const id = getText(entry, "id");
      material->id = toKestal(id);
      material->name = toKestal(getText(entry, "name"));
      material->file = toKestal(getFileName(entry, "file"));
      // A preview may be left out, but a key that is there must hold a plain name.
      if (entry.contains("preview"))
        material->preview = readBytes(mAssets / Io::Path(toKestal(getFileName(entry, "preview"))));
      if (!mIndices.emplace(id.toStdString(), firstIndex + materials.size()).second)
        refuse(QString("Two materials have the id \"%1\"").arg(id));
      materials.push_back(std::move(material));
    }
    return materials;
  }
  // Call it after readMaterials, which fills mIndices; before that, any id in a category would be
  // refused as unknown.
  Stack<AutoPtr<Category>> readCategories() const { return readCategories(mContent); }

 private:
  [[noreturn]] void refuse(QString const& problem) const { throw Exception(StringView(describe(mFile, problem))); }
  // toString gives an empty text for a missing key and for a value that is no string, so an id
  // written as the number 5 is refused too.
  QString getText(QJsonObject const& entry, char const* key) const {
    QString const text = entry[QLatin1String(key)].toString();
    if (text.isEmpty()) refuse(QString("The file is damaged: a material has no %1").arg(key));
    return text;
  }
  QString getFileName(QJsonObject const& entry, char const* key) const {
    QString const name = getText(entry, key);
    if (!isPlainName(name)) refuse(QString("\"%1\" is no name of a file in the library").arg(name));
    return name;
  }
  // Calls itself for the children and ends where an entry has no "categories". A material may
  // stand in several categories, and a category may have an empty name.
  Stack<AutoPtr<Category>> readCategories(QJsonObject const& parent) const {
    Stack<AutoPtr<Category>> categories;
    for (QJsonValue const& value : parent["categories"].toArray()) {
      QJsonObject const entry = value.toObject();
      auto category = makeAutoPtr<Category>();
      category->name = toKestal(entry["name"].toString());
      for (QJsonValue const& id : entry["materials"].toArray()) {
        auto const found = mIndices.find(id.toString().toStdString());
        if (found == mIndices.end()) refuse(QString("There is no material with the id \"%1\"").arg(id.toString()));
        category->materials.push_back(found->second);
      }
      category->children = readCategories(entry);
      categories.push_back(std::move(category));
    }
    return categories;
  }

  Io::Path const &mFile, &mAssets;
  QJsonObject mContent;
  std::unordered_map<std::string, int> mIndices;  // by id
};

// --- material files: what the material's parts keep outside of it, then the material

EntityHolder<Entity> copyWithPlainName(EntityHolder<Entity> const& entity, Io::Path const& folder) {
  // Changes a copy, because the entity still belongs to the material in use. When saving
  // /lib/oak.mtl, the image /lib/oak.png is written as "oak.png"; entities of other kinds and
  // images from other folders are passed on as they are.
  auto const source = dynamicPointerCast<FileDataSource>(entity);
  if (!source || !(source->data.path.get().getParent() == folder)) return entity;
  auto const copy = makeEntity<FileDataSource>();
  copy->data.path = Io::Path(source->data.path.get().getFileName());
  copy->data.mimeType = source->data.mimeType.get();
  return copy;
}

EntityHolder<IMaterialHandle> readMaterialFile(Io::Path const& path) {
  // The two parts
  Io::FileInputStream file;
  file.open(path);
  BinaryDeserializer parts(file);
  auto const readPart = [&parts](StringView name) {
    if (!parts.open(name)) throw Exception("This is no material");
    Stack<uint8_t> bytes = parts.readBytes();
    parts.close();
    return bytes;
  };
  Stack<uint8_t> const external = readPart(L"external"), main = readPart(L"material");

  // The material, with images in its own folder
  Io::MemoryInputStream externalStream(external.data(), external.size()), mainStream(main.data(), main.size());
  BinaryDeserializer externalDeserializer(externalStream), mainDeserializer(mainStream);
  // Images are collected as they are made, because their paths are known only after the run has
  // filled them.
  Stack<EntityHolder<FileDataSource>> images;
  auto const makeNamed = [&images](StringView name) -> EntityHolder<Entity> {
    if (!(name == StringView(FileDataSource::CLASS_NAME))) return {};
    images.push_back(makeEntity<FileDataSource>());
    return images.back();
  };
  EntityHolder<IMaterialHandle> material;
  EntityDeserializerContext(mainDeserializer, externalDeserializer, TaskProgress(), makeNamed, {})
      .run([&material](IDeserializer& d) { SerializationVisitor(d).value({}, material); });
  if (!material) throw Exception("There is no material in it");
  // For /lib/oak.mtl, the stored name "oak.png" becomes /lib/oak.png, so a library can move to
  // another folder as a whole.
  for (EntityHolder<FileDataSource> const& image : images) {
    Io::Path const name = image->data.path.get();
    if (!isPlainName(toQt(name.genericStr()))) throw Exception("It names an image outside of the library");
    image->data.path = path.getParent() / name;
  }
  return material;
}

}

Library::Library() = default;
Library::~Library() = default;

void Library::addLocalMaterials(LibrarySource source, Optional<Io::Path> const& path) {
  Optional<Io::Path> const assets = Paths::assetsDirectory();
  if (!assets) throw Exception("The folder with its materials is missing");
  // A path counts only together with LibrarySource::File; otherwise the list in the assets folder
  // is read. Previews come from the assets folder in both cases.
  Io::Path const file = source == LibrarySource::File && path ? *path : *assets / Io::Path("library.mtl");
  ListReader reader(file, *assets);
  // Everything is read before the library changes, so a list that is refused leaves no half of
  // itself behind. The indices count on mEntries not growing until the materials are appended
  // below.
  Stack<AutoPtr<Material>> materials = reader.readMaterials(mEntries.size());
  Stack<AutoPtr<Category>> categories = reader.readCategories();

  for (AutoPtr<Material>& material : materials) mEntries.push_back({std::move(material)});
  for (AutoPtr<Category>& category : categories) mRoot.children.push_back(std::move(category));
}

// Reads the file anew on each call; nothing is kept here.
EntityHolder<IMaterialHandle> Library::getMaterialEntity(int index) const {
  Optional<Io::Path> const assets = Paths::assetsDirectory();
  Io::Path const file = (assets ? *assets : Io::Path()) / Io::Path(getMaterial(index).file.get());
  try {
    return readMaterialFile(file);
  } catch (std::exception const& problem) {
    // Texts such as "There is no material in it" don't say which file is meant, so describe puts
    // the path before them.
    String const text = String::fromUtf8(problem.what());
    bool const isNamed = text.data() && StringView(text).find(file.nativeStr());
    throw Exception(StringView(isNamed ? text : describe(file, "The file is damaged: " + toQt(text))));
  }
}

String Library::getMaterialName(int index) const { return getMaterial(index).name.get(); }
String Library::getMaterialId(int index) const { return getMaterial(index).id.get(); }
// As in the methods around it, the index must be from 0 to getMaterialCount() - 1; it is not
// checked here.
void Library::incrementMaterialUsageCount(int index) { ++mEntries[index].usageCount; }
int Library::getMaterialUsageCount(int index) const { return mEntries[index].usageCount; }
int Library::getMaterialCount() const { return mEntries.size(); }
Material const& Library::getMaterial(int index) const { return *mEntries[index].material; }
Category const& Library::getRoot() const { return mRoot; }

// Looks at the disk on each call, so a folder that appears later is found.
Optional<Io::Path> Paths::assetsDirectory() {
  Io::Path const folder = Io::StandardPaths::dataRoot() / Io::Path("materials");
  return Io::directoryExists(folder) ? Optional<Io::Path>(folder) : Optional<Io::Path>();
}

void writeMaterialFile(Io::Path const& path, EntityHolder<IMaterialHandle> const& material) {
  // One run fills both parts side by side, while the file holds them one after the other, so they
  // are gathered in memory. A failure during the run also comes before the file is touched.
  Io::MemoryOutputStream external, main;
  BinarySerializer externalSerializer(external), mainSerializer(main);
  Io::Path const folder = path.getParent();
  EntitySerializerContext(mainSerializer, externalSerializer, TaskProgress(),
                          [&](EntityHolder<Entity> const& entity) { return copyWithPlainName(entity, folder); }, {})
      .run([&material](ISerializer& s) {
        // The same call fills its argument when reading, so it gets a holder of its own instead of
        // the caller's const one.
        EntityHolder<IMaterialHandle> written = material;
        SerializationVisitor(s).value({}, written);
      });
  Io::replaceFile(path, [&](Io::FileOutputStream& file) {
    BinarySerializer parts(file);
    auto const writePart = [&parts](StringView name, Io::MemoryOutputStream const& part) {
      parts.open(name);
      parts.writeBytes(part.getData(), part.getWrittenLength());
      parts.close();
    };
    writePart(L"external", external);
    writePart(L"material", main);
  });
}

}
