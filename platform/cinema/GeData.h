#pragma once

#include <concepts>
#include <memory>
#include <variant>

#include "cinema/BaseTime.h"
#include "cinema/Filename.h"
#include "cinema/Vector.h"

// GeData::GetType; any other number: a custom data type
namespace DataType {
constexpr Int32 None = 0;
constexpr Int32 Integer = 15;  // Int32; also choices, and Bools as 0 or 1
constexpr Int32 Real = 19, Time = 22;
constexpr Int32 Vector = 23;     // also colours
constexpr Int32 Integer64 = 26;  // signed or unsigned
constexpr Int32 String = 130, Filename = 131, Container = 132;
constexpr Int32 Link = 133;        // a BaseLink that the value owns
constexpr Int32 Pointer = 990000;  // void*, copied as it is, never saved (reads back as None)
// only in descriptions; a colour is stored as Vector, a switch as Integer
constexpr Int32 Group = 1, Colour = 3, Button = 8, Separator = 11, StaticText = 12, Switch = 400006001;
}

// One value of any type. It owns what it holds; only custom data and links in it can be changed in place.
class GeData {
 public:
  GeData();  // code 0
  GeData(GeData const&);
  GeData(GeData&&) noexcept;
  GeData& operator=(GeData const&);
  GeData& operator=(GeData&&) noexcept;
  ~GeData();
  // also Bool; never from a pointer
  template<std::integral T> GeData(T value) : GeData(sizeof(T) > 4 ? 26 : 15, Int64(value)) {}
  GeData(Float);
  GeData(Vector const&);
  GeData(String const&);
  GeData(Filename const&);
  GeData(BaseTime const&);
  GeData(BaseContainer const&);
  GeData(char const* utf8);  // a String
  GeData(C4DAtom* target);   // link; null gives an empty link
  GeData(std::nullptr_t) : GeData(static_cast<C4DAtom*>(nullptr)) {}
  GeData(BaseLink const&);
  GeData(Int32 customType, CustomDataType const& value);  // copies
  static GeData FromPointer(void*);
  static GeData MakeDefault(Int32 code);  // default value of any code; code 0 when the custom type is unknown
  Int32 GetType() const;
  Bool GetBool() const;
  Int32 GetInt32() const;
  Int64 GetInt64() const;
  Float GetFloat() const;  // numbers convert into each other, reals truncate
  Vector GetVector() const;
  String GetString() const;
  Filename GetFilename() const;
  BaseTime GetTime() const;
  BaseContainer* FindContainer();  // in place, null for other codes
  BaseLink* GetBaseLink() const;   // in place, null for other codes; SetLink on it changes the value
  BaseList2D* GetLink(BaseDocument const* doc, Int32 instanceOf = 0) const;
  CustomDataType* GetCustomData(Int32 customType) const;  // in place, null for other codes
  void* GetPointer() const;
  Bool operator==(GeData const&) const;  // same code and value; links by target, custom data by Compare == 0
 private:
  friend class BaseContainer;
  friend struct NodeCore;
  struct Deleter {
    void operator()(BaseContainer*) const;
    void operator()(BaseLink*) const;
  };
  struct Custom {
    Int32 type;
    CustomDataType* data;
  };
  using ContainerPointer = std::unique_ptr<BaseContainer, Deleter>;
  using LinkPointer = std::unique_ptr<BaseLink, Deleter>;

  GeData(Int32 code, Int64 value);
  // links in the copy are re-pointed by the translation, when there is one
  void CopyFrom(GeData const&, COPYFLAGS, AliasTrans*);
  void Release();

  // in the order of the codes in GeData.cpp
  std::variant<std::monostate, Int32, Int64, Float, Vector, BaseTime, String, Filename, ContainerPointer, LinkPointer,
               void*, Custom>
      mValue;
};
// exchanged by parameter GUIs
template<class T> struct TriState {
  T value{};
  Bool mixed = false;
};
