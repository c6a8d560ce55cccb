/*
 * Shows a text in white on red, drawn by a TextMap that prepareForRendering builds anew and the
 * evaluations read.
 */
#include "tintora/UnsupportedMap.h"

#include "tintora/ShadeContext.h"

namespace Kestal {

void UnsupportedMap::prepareForRendering() const {
  auto text = makeEntity<TextMap>();
  text->data.text = data.text.get();
  text->data.color = Rgb(1, 1, 1);
  text->data.background = Rgb(1, 0, 0);
  text->data.size = 12;
  mText = ColorOrMap::Evaluator(ColorOrMap(EntityHolder<IMap>(text)));
}
RgbAlpha UnsupportedMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // Seen by the eye, without colouring the light in the scene.
  Rgb color;
  if (context.getRayType() != RayType::normal) color = mText.evalColor(context, cache).getRgb();
  // The empty set names no step to leave out, unlike the flags that TonemapControlMap passes.
  return {context.colorUnMap(color, {}), 1};
}
MonoAlpha UnsupportedMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  // Mono values and bumps come from the text for rays of whatever type.
  return mText.evalMono(context, cache);
}
Dir UnsupportedMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return mText.evalBump(context, cache);
}

}
