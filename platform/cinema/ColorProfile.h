#pragma once

#include "cinema/CustomData.h"

// How the numbers of an image stand for light: sRGB curve or linear, both with the primaries of sRGB. Kept in files as
// an ICC profile. GeData custom data type 200000266.
class ColorProfile : public CustomDataType {
 public:
  static ColorProfile* Alloc();  // a new default profile = sRGB
  static void Free(ColorProfile*& profile);
  static ColorProfile const* GetDefaultLinearRGB();            // shared; callers allow for null
  static ColorProfile const* GetDefaultSRGB();                 // shared
  Bool WriteProfileToMemory(void*& block, Int64& size) const;  // host-allocated block, freed by the caller
  Bool ReadProfileFromMemory(void const* block, Int64 size);   // false leaves the profile as it was
  Bool IsLinear() const;
  Bool operator==(ColorProfile const&) const;  // copyable

 private:
  Bool mLinear = false;
};

// Converts rows of floats between colour modes and profiles.
class ColorProfileConvert {
 public:
  static ColorProfileConvert* Alloc();
  static void Free(ColorProfileConvert*& converter);
  Bool Prepare(Int32 sourceMode, ColorProfile const* source, Int32 targetMode, ColorProfile const* target,
               Bool option = false);
  // one row, thread-safe
  void ConvertRow(void const* source, void* target, Int32 count, Int32 skipSource, Int32 skipTarget) const;

 private:
  Int32 mSourceComponents = 0, mTargetComponents = 0;
  Int32 mTransform = 0;  // a COLORSPACETRANSFORMATION, 0 = none
};

void RegisterColorProfileType();  // called when the host starts
