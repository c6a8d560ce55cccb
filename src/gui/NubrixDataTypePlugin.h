#pragma once

#include <new>

#include "cinema/CustomData.h"
#include "plugin/BasePlugin.h"

// Base of the class that stands for a type of parameter values; Data is the value, as containers hold it.
template<class Class, class Data, Int32 id> class NubrixDataTypePlugin : public BaseNubrixPlugin<CustomDataTypeClass> {
 public:
  static constexpr Int32 PLUGIN_ID = id;

  static Bool registerPlugin(char const* name, Int32 info, Int32 diskLevel) {
    return RegisterCustomDataTypePlugin(name, info, new Class, diskLevel);
  }
  Int32 GetId() override { return id; }
  CustomDataType* AllocData() override { return new (std::nothrow) Data; }
  void FreeData(CustomDataType* data) override { delete data; }
};
