/*
 * Samples a shader over a grid into an RGB bitmap, between InitRender and FreeRender, which also
 * follows a failed InitRender.
 */
#include "conversion/ShaderImage.h"

#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "utils/Converter.h"

bool MaterialConverter::ShaderToApertureShape(BaseDocument* document, BaseShader* shader,
                                              Kestal::BitmapImpl<Kestal::Rgb, true>& bitmap, int size) {
  if (!shader) return false;
  InitRenderStruct setup(document);
  setup.linearWorkflow = true;
  if (shader->InitRender(setup) != InitRenderResult::Ok) {
    shader->FreeRender();
    return false;
  }
  Int32 width = size, height = size;
  if (shader->IsInstanceOf(NodeType::BitmapShader)) shader->GetGLImageSize(document, 0, true, &width, &height);
  bitmap = Kestal::BitmapImpl<Kestal::Rgb, true>(width, height);
  for (int k = 0; k < width * height; ++k) {
    ChannelData channel{};
    // Both axes run backwards: with a width of 4, the pixels of a row sample at 1, 0.75, 0.5 and
    // 0.25, so 0 itself is not reached.
    channel.position = Vector(1 - double(k % width) / width, 1 - double(k / width) / height, 0);
    bitmap.data()[k] = Converter::toRgb(shader->Sample(&channel));
  }
  shader->FreeRender();
  return width && height;
}
