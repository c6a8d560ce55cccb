#pragma once

#include <limits>
#include <map>
#include <vector>

#include "cinema/BaseList2D.h"

// What nodes say of their parameters, asked once for each type and parameter: for reading and writing documents.
class ParameterGuide {
 public:
  struct Entry {
    Int32 dataType = DataType::None;  // None: not described
    String name;
    Int32 shown = 0;  // the parameter that this one only shows in another form; 0: it counts itself
    Bool isPreset = false;
    Float minimum = -std::numeric_limits<Float>::infinity(), maximum = -minimum;
    std::vector<Int32> choices;  // empty: any number
    std::vector<Int32> targets;  // types of nodes that a link takes; empty: any
  };
  Entry const& Find(BaseList2D& node, Int32 id);

  // Fits a value to the parameter: whole numbers become reals where those belong. The text says what is wrong with the
  // value, empty: nothing.
  String Fit(BaseList2D& node, DescID const& id, GeData& value);
  // What is wrong with a number: beyond the limits, or none of the choices. Both may hang on other parameters of the
  // node, so it needs all of them. Empty: nothing.
  String CheckNumber(BaseList2D& node, Int32 id, Float number);

 private:
  std::map<std::pair<Int32, Int32>, Entry> mEntries;  // by type of the node
};
