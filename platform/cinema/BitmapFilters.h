#pragma once

#include <vector>

#include "cinema/BasePlugin.h"
#include "cinema/RenderTypes.h"

// What savers read in the container with their settings; nothing set is the usual.
namespace SaverSetting {
constexpr Int32 JpegQuality = 1000;    // 0..100
constexpr Int32 StraightAlpha = 1001;  // colours divided by the picture's alpha, instead of their share of the pixel
}

// plug-in side, registered object
class BitmapSaverData : public BaseData {
 public:
  virtual Int32 Save(Filename const& name, BaseBitmap* bitmap, BaseContainer* settings, SAVEBIT flags) = 0;  // 1 = done
  virtual Bool Edit(BaseContainer* settings);  // default true
  virtual Int32 GetAlphaCount() const;         // default 0
};
class BitmapLoaderData : public BaseData {
 public:
  virtual Bool Identify(Filename const& name) = 0;
  virtual Int32 Load(Filename const& name, BaseBitmap* bitmap, Int32 frame) = 0;
};
Bool RegisterBitmapSaverPlugin(Int32 id, String const& name, Int32 info, BitmapSaverData* object, String const& suffix);
Bool RegisterBitmapLoaderPlugin(Int32 id, String const& name, Int32 info, BitmapLoaderData* object);

// host side, for every registered saver
class BitmapSaverPlugin : public BasePlugin {
 public:
  void BmGetDetails(Int32* alphaCount, String* suffix);
  Bool BmEdit(BaseContainer* settings);  // false = cancelled; HostScript answers (Ask::Question)
  Int32 BmSave(Filename const& name, BaseBitmap* bitmap, BaseContainer* settings, SAVEBIT flags);  // 1 = done
};
// plug-ins of one type in host order; type 14 = bitmap savers
class FilterPluginList {
 public:
  explicit FilterPluginList(Int32 type);
  Int32 GetCount() const;
  BasePlugin* At(Int32 index) const;

 private:
  std::vector<BasePlugin*> mPlugins;
};
void RegisterHostBitmapFilters();  // the host's own savers and the colour-profile type; called by Host::Start

Int32 FindFormatOf(Filename const& name);  // the saver that has the name's suffix, in any letters; 0: none
String GetKnownSuffixes();                 // of all savers: ".png, .jpg, …"
// replaces or appends the format's suffix unless the name has it, in any letters; false = unknown format
Bool GeFilterSetSuffix(Filename& name, Int32 format);
struct RenderPathData {
  BaseDocument* document = nullptr;
  RenderData* renderData = nullptr;
  BaseContainer const* settings = nullptr;
  BaseList2D* take = nullptr;  // may stay null
  Int32 frame = -1;            // -1 none
  String passName, userPassName;
  Int32 layerType = -1;  // -1 none
  Bool multiLayer = false;
};
// "$pass" -> passName, "$userpass" -> userPassName, "$frame" -> frame; unknown tokens stay
Filename FilenameConvertTokens(Filename const& name, RenderPathData const& data);
