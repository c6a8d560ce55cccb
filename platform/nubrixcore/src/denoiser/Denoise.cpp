/*
 * Cuts the image into bands of rows and runs one RowsDenoiser after another over them, all writing
 * into the same DenoisedImages. Each band's buffers are freed before the next are made, so the
 * height of a band bounds the memory.
 */
#include "nubrixcore/src/denoiser/Denoise.h"

#include "nubrixcore/src/denoiser/RowsDenoiser.h"

namespace Kestal::Nubrix {

SharedPtr<DenoisedImages> denoise(FrameStore::Layout const& layout, RenderSettings const& settings,
                                  Scheduler& scheduler, std::atomic<bool> const& cancelled,
                                  Function<void(float)> const& progress) {
  auto images = makeSharedPtr<DenoisedImages>();
  images->beauty = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
  images->elements.resize(layout.elements.size());
  Stack<int> elements;
  for (int element = 0; element < layout.elements.size(); ++element) {
    // Indices stay those of layout.elements; a skipped element gets no plane.
    if (!layout.elements[element].plane || !layout.elements[element].data.switchA.get()) continue;
    elements.push_back(element);
    images->elements[element] = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
  }

  // Some rows after the others, because much is known of a pixel meanwhile.
  int const most = RowsDenoiser::getMostRows(layout.size.x, elements.size());
  int const parts = (layout.size.y + most - 1) / most;
  for (int part = 0; part < parts; ++part) {
    // Bands differ by one row at most: 1000 rows with most = 300 give four of 250.
    int const first = int(int64_t(layout.size.y) * part / parts),
              end = int(int64_t(layout.size.y) * (part + 1) / parts);
    auto const ofPart = [&](float done) { progress((float(part) + done) / float(parts)); };
    RowsDenoiser(layout, settings, elements, first, end).run(scheduler, cancelled, *images, ofPart);
    // Rows may be unwritten by now, so the partial images are dropped.
    if (cancelled) return {};
  }
  return images;
}

}
