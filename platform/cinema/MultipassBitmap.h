#pragma once

#include "cinema/BaseBitmap.h"

namespace LayerParameter {
constexpr Int32 IsSaved = 1001, Kind = 1003, Name = 1006, UserId = 1008, UserSubId = 1009;
}

// A float image with layers; also the type of the buffers that renderers write into.
class MultipassBitmap : public BaseBitmap {
 public:
  static MultipassBitmap* Alloc(Int32 w, Int32 h, Int32 mode);
  static void Free(MultipassBitmap*& bitmap);
  MultipassBitmap* GetClone() const override;

  Int32 GetInfo(Int32 info) const;  // 0 width, 1 height, 3 components per pixel
  Bool SetLine(Int32 x, Int32 row, Int32 count, void const* data, Int32 bits, Bool dithering);
  void GetLine(Int32 x, Int32 row, Int32 count, Float32* data) const;  // same layout, read back
  Int32 GetColourMode() const;
  Bool SetColourMode(Int32 mode);  // converts the pixels

  Int32 GetLayerCount() const;
  MultipassBitmap* GetLayer(Int32 index) const;                                              // null past the end
  MultipassBitmap* AddLayer(MultipassBitmap* predecessor, Int32 mode, Bool hidden = false);  // null predecessor = front
  MultipassBitmap* AddAlphaLayer(Int32 mode);  // found by GetAlphaChannel, not counted as layer
  MultipassBitmap* FindLayer(Int32 userId, Int32 userSubId) const;
  MultipassBitmap* GetSelectedLayer() const;  // the one shown in the picture viewer, or null
  void SelectLayer(MultipassBitmap* layer);   // for scripts

  Bool SetParameter(Int32 id, GeData const& value);  // ids: LayerParameter
  GeData GetParameter(Int32 id) const;
  ColorProfile const* GetTempProfile() const;
  Bool SetTempColorProfile(ColorProfile const* profile);  // null removes it

 private:
  MultipassBitmap();
};
