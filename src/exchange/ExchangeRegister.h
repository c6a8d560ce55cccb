#pragma once

#include <unordered_map>

#include "cinema/Types.h"
#include "nubrix/Forward.h"

struct VideoPostStruct;

// How objects of one type hand their geometry to the renderer themselves.
class ExchangeInterface {
 public:
  enum Info : int { SuppliesGeometry = 1 };
  virtual ~ExchangeInterface() = default;
  virtual int getInfo() const = 0;
  // Fills the group. The count comes in as the number of the object's textures and leaves as that of its materials.
  // Any number of builder tasks at once.
  virtual void parseObject(VideoPostStruct const&, BaseObject const*, int& /* materialCount */,
                           Kestal::Nubrix::IGeometryGroup&) const {}
};

// The interfaces by the type of their objects. None is built yet.
class ExchangeRegister {
 public:
  static inline std::unordered_map<Int32, ExchangeInterface*> MAP;  // filled while the plug-in starts
  static void rendererExecute(VideoPostStruct&) {}
};
