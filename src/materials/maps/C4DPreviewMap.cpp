/*
 * Lets a core map be sampled by the host as well as by the core. For the host, evalOutput turns
 * the channel data into a shade point, evaluates the wrapped map there as a colour and returns the
 * result as a vector. Calls from the core go straight to the same evaluator with the context they
 * bring.
 */
#include "materials/maps/C4DPreviewMap.h"

#include <utility>

#include "materials/maps/SimpleMaps.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

C4DPreviewMap::C4DPreviewMap(EntityHolder<IMap> const& map, Flags<C4DPreviewShadeContext::Flag> flags)
    : mEvaluator(ColorOrMap(map)), mFlags(flags) {}

RgbAlpha C4DPreviewMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return mEvaluator.evalColor(context, cache);
}
MonoAlpha C4DPreviewMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return mEvaluator.evalMono(context, cache);
}
Dir C4DPreviewMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return mEvaluator.evalBump(context, cache);
}

::Vector C4DPreviewMap::evalOutput(ChannelData& data) const {
  // Host shaders inside the map are sampled with the data of this call, the innermost one on the thread.
  struct CurrentData {
    // Keeping the outer pointer lets such calls nest: when the inner one ends, the destructor puts
    // it back and the outer evaluation goes on with its own data.
    explicit CurrentData(ChannelData& data) : outer(std::exchange(ExternalColorMixMap::sChannelData, &data)) {}
    ~CurrentData() { ExternalColorMixMap::sChannelData = outer; }
    ChannelData* outer;
  } const current(data);
  // The alpha of the map is dropped here, as the host takes a plain vector.
  return Converter::toVector(mEvaluator.evalColor(C4DPreviewShadeContext(data, mFlags), nullptr).getRgb());
}

}
