#pragma once

#include <unordered_map>

#include "cinema/Types.h"
#include "foundation/Stack.h"
#include "nubrix/Forward.h"

struct VideoPostStruct;

// How objects of one type hand their geometry to the renderer themselves.
class ExchangeInterface {
 public:
  enum Info : int { SuppliesGeometry = 1 };
  virtual ~ExchangeInterface() = default;
  virtual int getInfo() const = 0;
  // A render of one or more frames begins and ends; on the thread of the video post.
  virtual void renderingStart(VideoPostStruct&) const {}
  virtual void renderingEnd(VideoPostStruct&) const {}
  virtual void createRayObjects(Kestal::Stack<Kestal::Nubrix::ManualRayObject>&, VideoPostStruct const&) const {}
  // Fills the group. The count comes in as the number of the object's textures and leaves as that of its materials.
  // Any number of builder tasks at once.
  virtual void parseObject(VideoPostStruct const&, BaseObject const*, int& /* materialCount */,
                           Kestal::Nubrix::IGeometryGroup&) const {}
  virtual Kestal::Stack<BaseObject*> generateInstances(BaseObject const*) const { return {}; }
};

// The interfaces by the type of their objects.
class ExchangeRegister {
 public:
  static inline std::unordered_map<Int32, ExchangeInterface*> MAP;  // filled while the plug-in starts

  // Objects of this type are handed over by the one T that there is, from now on.
  template<class T> static void registerExchange(Int32 objectType) {
    static T exchangeInstance;
    MAP[objectType] = &exchangeInstance;
  }
  static void createRayObjects(Kestal::Stack<Kestal::Nubrix::ManualRayObject>&, VideoPostStruct const&);
  static void rendererExecute(VideoPostStruct&);  // tells them where a render of frames begins and ends
};
