#include "cinema/GeResource.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <unordered_map>

#include "cinema/Console.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeRegistry.h"
#include "cinema/PanelKeys.h"
#include "cinema/src/HostState.h"
#include "cinema/src/Resources.h"

namespace fs = std::filesystem;

GeResource g_resource;

namespace {

// Everything read from res folders. Descriptions are parsed when first asked for.
struct Resources {
  struct File {
    fs::path path;
    SharedDescription description;
    Bool parsed = false;
  };
  std::recursive_mutex lock;                           // a description may include others
  std::map<std::string, Bool> folders;                 // announced; false: missing or broken
  std::unordered_map<std::string, String> texts;       // by id or symbol
  std::map<std::string, File> files;                   // descriptions by name
  std::unordered_map<Int32, std::string> names;        // descriptions registered under an id
  std::unordered_map<Int32, SharedDescription> ready;  // those of the host's own types
  std::unordered_map<std::string, Int32> symbols;      // of all parameters
  std::set<std::string> parsing;
  Bool symbolsKnown = false;
};

Resources& GetResources() {
  static Resources resources;
  return resources;
}

std::vector<fs::path> JsonFilesIn(fs::path const& folder) {
  std::vector<fs::path> files;
  std::error_code error;
  for (auto const& entry : fs::directory_iterator(folder, error))
    if (entry.path().extension() == ".json") files.push_back(entry.path());
  std::sort(files.begin(), files.end());
  return files;
}

void Complain(std::vector<String>& faults, fs::path const& file, String const& what) {
  faults.push_back(String(file.c_str()) + ", " + what);
}

// Texts of one folder; of two with the same key the first stays.
void ReadStrings(fs::path const& folder, std::unordered_map<std::string, String>& texts, std::vector<String>& faults) {
  std::unordered_map<std::string, std::string> origin;
  for (fs::path const& path : JsonFilesIn(folder)) {
    JsonValue file;
    String error;
    if (!ReadJson(path.c_str(), file, &error)) {
      Complain(faults, path, error);
      continue;
    }
    for (Int32 i = 0; i < file.GetCount(); ++i) {
      std::string const key = file.GetKey(i).ToUtf8();
      String const place = "line " + IntToString(file.At(i).GetLine()) + ": ";
      auto const [former, isNew] = origin.try_emplace(key, path.filename());
      if (!isNew) Complain(faults, path, place + ("\"" + key + "\" is already in " + former->second).c_str());
      if (file.At(i).GetKind() != JsonValue::Text) Complain(faults, path, place + "a text in quotes is missing");
      texts.try_emplace(key, file.At(i).GetText());
    }
  }
}

// What the file "X_tooltips" says about parameters of "X" explains them.
void AddTips(Description& description, Description const& tips) {
  Description copy;
  copy.Merge(tips);
  BaseContainer* tip = nullptr;
  DescID id, group;
  for (copy.BrowseInit(); copy.GetNext(&tip, id, group);)
    if (BaseContainer* const entry = description.GetParameterI(id[0].id))
      entry->SetString(PanelKey::Tip, tip->GetString(DescKey::Name));
}

SharedDescription ParseFile(fs::path const& path, std::function<SharedDescription(String const&)> const& include,
                            DescriptionFaults& faults) {
  JsonValue file;
  if (!ReadJson(path.c_str(), file, &faults.error)) return nullptr;
  auto description = std::make_shared<Description>();
  if (!ParseDescription(file, include, *description, faults)) return nullptr;
  if (SharedDescription const tips = include((path.stem().string() + "_tooltips").c_str()))
    AddTips(*description, *tips);
  JsonValue const* const symbol = file.Find("symbol");
  description->GetParameterI(1000491)->SetString(DescKey::Symbol, symbol ? symbol->GetText() : path.stem().c_str());
  return description;
}

// Calls the visitor with every entry that has a symbol.
void ForSymbols(Description const& description, std::function<void(std::string const&, Int32 id)> const& visit) {
  Description copy;
  copy.Merge(description);
  BaseContainer* entry = nullptr;
  DescID id, group;
  for (copy.BrowseInit(); copy.GetNext(&entry, id, group);)
    if (String const symbol = entry->GetString(DescKey::Symbol); !symbol.IsEmpty()) visit(symbol.ToUtf8(), id[0].id);
}

// One symbol means one id, in whatever files it stands.
void CheckSymbols(Description const& description, fs::path const& file, std::map<std::string, Int32>& symbols,
                  std::vector<String>& faults) {
  ForSymbols(description, [&](std::string const& symbol, Int32 id) {
    Int32 const former = symbols.try_emplace(symbol, id).first->second;
    if (former != id) Complain(faults, file, (symbol + " means " + std::to_string(former) + " elsewhere").c_str());
  });
}

}  // namespace

// --- descriptions ---

SharedDescription FindDescription(String const& name) {
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  auto const found = resources.files.find(name.ToUtf8());
  if (found == resources.files.end()) return nullptr;
  Resources::File& file = found->second;
  if (file.parsed || !resources.parsing.insert(found->first).second) return file.description;  // or it includes itself

  DescriptionFaults faults;
  file.description = ParseFile(
      file.path, [](String const& included) { return FindDescription(included); }, faults);
  file.parsed = true;
  resources.parsing.erase(found->first);
  if (!faults.error.IsEmpty()) GePrint(String(file.path.c_str()) + ", " + faults.error);
  return file.description;
}

SharedDescription FindDescription(Int32 id) {
  NodeTypeInfo const* const type = FindNodeType(id);  // first: it registers the host's types
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  if (auto const ready = resources.ready.find(id); ready != resources.ready.end()) return ready->second;
  if (auto const name = resources.names.find(id); name != resources.names.end())
    return FindDescription(String(name->second.c_str()));
  return type && !type->description.IsEmpty() ? FindDescription(type->description) : nullptr;
}

Bool AddDescription(Int32 id, String const& name) {
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  if (!resources.files.count(name.ToUtf8())) return false;
  resources.names[id] = name.ToUtf8();
  return true;
}

Bool AddDescription(Int32 id, Description const& ready) {
  auto copy = std::make_shared<Description>();
  copy->Merge(ready);
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  resources.ready[id] = copy;
  resources.symbolsKnown = false;
  return true;
}

Bool FindSymbol(String const& symbol, Int32& id) {
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  if (!resources.symbolsKnown) {
    std::vector<SharedDescription> all;
    for (auto const& [type, description] : resources.ready) all.push_back(description);
    for (auto const& [name, file] : resources.files) all.push_back(FindDescription(String(name.c_str())));
    for (SharedDescription const& description : all)
      if (description)
        ForSymbols(*description,
                   [&](std::string const& text, Int32 parameter) { resources.symbols.try_emplace(text, parameter); });
    resources.symbolsKnown = true;
  }
  auto const found = resources.symbols.find(symbol.ToUtf8());
  if (found == resources.symbols.end()) return false;
  id = found->second;
  return true;
}

// --- folders ---

Bool AddResourceFolder(Filename const& folder) {
  fs::path const path = folder.GetString().ToUtf8();
  std::error_code error;
  Bool const exists = fs::is_directory(path, error);
  std::vector<String> faults;
  Resources& resources = GetResources();
  {
    std::lock_guard const guard(resources.lock);
    ReadStrings(path / "strings", resources.texts, faults);
    for (fs::path const& file : JsonFilesIn(path / "descriptions"))
      resources.files.try_emplace(file.stem(), Resources::File{file, nullptr, false});
    resources.symbolsKnown = false;
    resources.folders[path] = exists && faults.empty();
  }
  for (String const& fault : faults) GePrint(fault);
  return exists && faults.empty();
}

Bool GeResource::Init() {
  ModuleRecord const* const module = GetCallingModule(__builtin_return_address(0));
  if (!module) return false;
  Filename const folder = module->folder + Filename("res");
  Resources& resources = GetResources();
  {
    std::lock_guard const guard(resources.lock);
    auto const known = resources.folders.find(folder.GetString().ToUtf8());
    if (known != resources.folders.end()) return known->second;
  }
  return AddResourceFolder(folder);
}

Filename FindDialogFile(Int32 id) {
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  for (auto const& [folder, isSound] : resources.folders) {
    fs::path const file = fs::path(folder) / "dialogs" / (std::to_string(id) + ".json");
    std::error_code error;
    if (fs::is_regular_file(file, error)) return file.c_str();
  }
  return {};
}

std::vector<String> CheckResources(Filename const& folder, Bool pluginLoaded) {
  fs::path const root = folder.GetString().ToUtf8();
  std::vector<String> faults;
  std::unordered_map<std::string, String> texts;
  ReadStrings(root / "strings", texts, faults);

  fs::path const descriptions = root / "descriptions";
  std::map<std::string, Int32> symbols;
  std::set<std::string> parsing;
  std::function<SharedDescription(String const&)> const include = [&](String const& name) -> SharedDescription {
    if (!parsing.insert(name.ToUtf8()).second) return nullptr;
    DescriptionFaults ignored;  // reported with the file itself
    auto const included = ParseFile(descriptions / (name.ToUtf8() + ".json"), include, ignored);
    parsing.erase(name.ToUtf8());
    return included;
  };
  for (fs::path const& path : JsonFilesIn(descriptions)) {
    DescriptionFaults found;
    SharedDescription const description = ParseFile(path, include, found);
    if (!found.error.IsEmpty()) Complain(faults, path, found.error);
    if (pluginLoaded)
      for (String const& note : found.notes) Complain(faults, path, note);
    if (description) CheckSymbols(*description, path, symbols, faults);
  }
  return faults;
}

// --- texts ---

String LoadSymbolString(String const& symbol) {
  Resources& resources = GetResources();
  std::lock_guard const guard(resources.lock);
  auto const found = resources.texts.find(symbol.ToUtf8());
  return found == resources.texts.end() ? String() : found->second;
}

String GeLoadString(Int32 id, String const& a, String const& b) {
  String text = LoadSymbolString(IntToString(id)), result;
  Int64 pos = 0;
  while (text.Find("{", &pos)) {
    String const mark = text.SubStr(pos, 3);
    Bool const first = mark == "{0}", second = mark == "{1}";
    result += text.SubStr(0, pos) + (first ? a : second ? b : String("{"));
    text.Delete(0, pos + (first || second ? 3 : 1));
  }
  return result + text;
}
