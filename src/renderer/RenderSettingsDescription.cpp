// Which render settings show, what their menus offer, and which can be edited.
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "foundation/ExtendedEnum.h"
#include "gui/GlobalPreferences.h"
#include "kestal/Environment.h"
#include "nubrixcore/Types.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/RenderSettingSynchronizer.h"

namespace {

constexpr int BY_PRESET = 42;
constexpr int CACHE = 2400, UHD_CACHE = 2414, FOUR_K_CACHE = 2416;  // groups
enum { UhdSolver = 4, FourKSolver = 5 };

// The solver whose options are shown: 4, 5, or none.
int getCacheSolver(BaseContainer const& c) {
  // Outside automatic mode no cache options are shown. Within it, 2141 decides: 42 defers to 2146,
  // but only while 2145 is 2; 4 or 5 is the answer itself; any other value defers to 2142. So 2141
  // = 42, 2145 = 2, 2146 = 4 gives 4, and the same with 2145 = 1 gives 0.
  if (c.GetInt32(2133, 2) != 2) return 0;
  int const primary = c.GetInt32(2141, BY_PRESET);
  int solver = primary;
  if (primary == BY_PRESET)
    solver = c.GetInt32(2145, 2) == 2 ? c.GetInt32(2146, 1) : 0;
  else if (primary != UhdSolver && primary != FourKSolver)
    solver = c.GetInt32(2142, 1);
  // 2142 and 2146 can also hold methods without a group of their own, such as their fallback 1,
  // and these must come out as 0.
  return solver == UhdSolver || solver == FourKSolver ? solver : 0;
}

// Entries of a loaded description; missing ones are passed over.
class Entries {
 public:
  explicit Entries(Description& description) : mDescription(description) {}
  // False is written too, not skipped, so this can also reveal an entry that the description hides
  // by itself.
  void hide(int id, bool hidden = true) { set(id, DESC_HIDE, hidden); }
  void set(int id, int key, GeData const& value) {
    if (BaseContainer* entry = get(id)) entry->SetData(key, value);
  }
  BaseContainer* get(int id) { return mDescription.GetParameterI(DescID(id)); }
  // The Enum() argument only picks the overload that lists the items. Item values become the menu
  // ids, so the number stored in the node is the enum's own value. The whole menu is replaced, not
  // extended.
  template<class Enum> void setChoices(int id) {
    BaseContainer choices;
    for (Kestal::GenericEnumItem const& item : enumItemsOf(Enum())) {
      String label;
      Converter::ConvertString(Kestal::String(item.name), label);
      choices.SetString(Int32(item.value), label);
    }
    set(id, DescKey::Choices, GeData(choices));
  }

 private:
  Description& mDescription;
};

// The solver's group takes the place of its parent: one title for both.
void showCacheGroup(Entries& entries, int solver) {
  // The solver is 4, 5 or 0, so at most one of the two groups stays visible.
  entries.hide(UHD_CACHE, solver != UhdSolver);
  entries.hide(FOUR_K_CACHE, solver != FourKSolver);
  BaseContainer* const parent = entries.get(CACHE);
  BaseContainer* const shown = solver ? entries.get(solver == UhdSolver ? UHD_CACHE : FOUR_K_CACHE) : nullptr;
  // Without a solver, or when the description lacks either group, there is no title to join, and
  // the parent is hidden too.
  if (!shown || !parent) {
    entries.hide(CACHE);
    return;
  }
  // A parent "A" and a group "B" become "A B" and an empty title. The parent must be written
  // before the group's title is cleared. Each run appends, so this needs a freshly loaded
  // description.
  for (int key : {DescKey::Name, DescKey::ShortName}) {
    parent->SetString(key, parent->GetString(key) + " " + shown->GetString(key));
    shown->SetString(key, "");
  }
}

void adaptToSettings(Entries& entries, BaseContainer const& c, BaseDocument* document) {
  using Kestal::Nubrix::GlobalPreferences;
  constexpr int HIDDEN_OPTIONS = 1006;
  showCacheGroup(entries, getCacheSolver(c));
  entries.hide(2900, !GlobalPreferences::getValue(HIDDEN_OPTIONS).GetBool());
  entries.hide(2986, !c.GetBool(2511));
  // While 2646 is off, the field for 2637 goes no lower than 2.
  if (!c.GetBool(2646)) entries.set(2637, DescKey::Minimum, 2);
  if (Kestal::isDevelopmentEnviro()) entries.hide(2905, false);

  int const aperture = c.GetInt32(2317);
  // Shape 0 hides all three entries, 1 shows 2314 and 2315, and 2 shows 2320.
  entries.hide(2320, aperture == 0 || aperture == 1);
  entries.hide(2314, aperture == 0 || aperture == 2);
  entries.hide(2315, aperture == 0 || aperture == 2);
  entries.hide(2174, !c.GetBool(2173));
  int const mask = c.GetInt32(2460);
  // Type 4 shows 2451 alone, types 1 and 2 show 2470 and 2480, and any other type shows none of
  // them.
  entries.hide(2451, mask != 4);
  entries.hide(2470, mask != 1 && mask != 2);
  entries.hide(2480, mask != 1 && mask != 2);

  constexpr int ENVIRONMENT_MAPPINGS[][2] = {{3020, 2193}, {3021, 2195}, {3022, 2197}, {3023, 2199}};
  // The link is resolved in the document as a material, so an empty link hides the group as well.
  for (auto const& [group, material] : ENVIRONMENT_MAPPINGS)
    entries.hide(group, !c.GetLink(material, document, NodeType::Material));
  entries.hide(2159);
  // Edits the loaded menu in place. A node that already stores 4 keeps it, and GetDEnabling still
  // counts it as an active mode.
  if (BaseContainer* denoising = entries.get(2261))
    if (BaseContainer* choices = denoising->FindContainer(DescKey::Choices)) choices->Remove(4);
}

}

Bool RenderVP::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  using namespace Kestal::Nubrix;
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  // Comes before adaptToSettings, so that the minimum set there for 2637 is the later write.
  RenderSettingSynchronizer::setupDescriptionBounds(*description);
  Entries entries(*description);
  // A node without data still gets its menus below; only the parts that depend on values are left
  // out.
  if (BaseContainer const* c = static_cast<BaseList2D*>(node)->GetDataInstance())
    adaptToSettings(entries, *c, node->GetDocument());
  entries.setChoices<LightSolverType>(2941);
  entries.setChoices<LightSamplingMode>(2943);
  entries.setChoices<EnviroLightType>(2944);
  entries.setChoices<MapDebugVisualizationMode>(2961);
  flags |= DESCFLAGS_DESC::Loaded;
  return VideoPostData::GetDDescription(node, description, flags);
}

Bool RenderVP::GetDEnabling(GeListNode* node, DescID const& id, GeData const&, DESCFLAGS_ENABLE, BaseContainer const*) {
  BaseContainer const* data = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
  // With no values to judge by, nothing is locked.
  if (!data) return true;
  BaseContainer const& c = *data;
  bool const automatic = c.GetInt32(2133, 2) == 2;
  auto isOneOf = [](int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
  };
  switch (id[0].id) {
    case 2124:
      return !isOneOf(c.GetInt32(2123), {0, 7});
    case 2141:
    case 2143:
    case 2153:
    case 2941:
    case 2943:
      return automatic;
    case 2142:
      // 2141 is read without a fallback here: a missing entry gives 0 and keeps 2142 locked, while
      // the cases below take it as 42.
      return c.GetInt32(2141) == 1 && automatic;
    case 2145:
      return c.GetInt32(2141, BY_PRESET) == BY_PRESET && automatic;
    case 2146:
      // The whole chain must hold: 2133 = 2, 2141 = 42 and 2145 = 2. This is the same path on
      // which getCacheSolver reads 2146.
      return c.GetInt32(2145, 2) == 2 && c.GetInt32(2141, BY_PRESET) == BY_PRESET && automatic;
    case 2163:
      return c.GetBool(2161, true);
    case 2164:
      return c.GetBool(2162);
    case 2202:
    case 2207:
    case 2208:
    case 2209:
      return c.GetBool(2203);
    case 2262:
    case 2264:
      return isOneOf(c.GetInt32(2261), {1, 2, 4, 5});
    case 2263:
      return c.GetInt32(2261) == 2;
    case 2324:
    case 2325:
    case 2326:
      return c.GetBool(2322) || c.GetBool(2323);
    case 2512:
    case 2513:
    case 2514:
      return c.GetBool(2511);
    case 2603:
      return !c.GetBool(2620);
    case 2645:
      return !c.GetBool(2646);
    case 2803:
    case 2804:
      // A missing 2801 counts as 1, which locks both fields.
      return !isOneOf(c.GetInt32(2801, 1), {1, 3});
    default:
      return true;
  }
}
