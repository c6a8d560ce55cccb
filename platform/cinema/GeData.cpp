/*
 * Holds one value of varying type in a variant and converts it on reading. Numbers turn into one
 * another; other getters give an empty value or null when the type differs. Containers and links
 * are owned through pointers with a Deleter, but custom data is a bare pointer with a type code,
 * which needs its registered type to be copied, compared or freed. Assignment, CopyFrom and the
 * destructor therefore go through Release, and a move empties its source so that the data keeps a
 * single owner.
 */
#include "cinema/GeData.h"

#include <cmath>
#include <limits>

#include "cinema/BaseContainer.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "cinema/CustomData.h"

namespace {

// Codes of the alternatives in GeData::mValue; the last one, custom data, brings its own.
constexpr Int32 kCodes[] = {DataType::None,      DataType::Integer, DataType::Integer64, DataType::Real,
                            DataType::Vector,    DataType::Time,    DataType::String,    DataType::Filename,
                            DataType::Container, DataType::Link,    DataType::Pointer};

// Reals beyond the range give its end, no number gives 0.
template<class T> T Truncate(Float value) {
  // Half the range plus one is a power of two, so twice that is exact as a real, while the largest
  // Int64 is not. For Int32 the limit is 2 * 1073741824 = 2147483648.
  constexpr Float kEnd = std::numeric_limits<T>::max() / 2 + 1;
  if (std::isnan(value)) return 0;
  if (value >= 2 * kEnd) return std::numeric_limits<T>::max();
  if (value <= -2 * kEnd) return std::numeric_limits<T>::min();
  // In range, the fraction is cut towards zero: -2.7 gives -2.
  return T(value);
}

}  // namespace

void GeData::Deleter::operator()(BaseContainer* container) const { delete container; }
void GeData::Deleter::operator()(BaseLink* link) const { BaseLink::Free(link); }

GeData::GeData() = default;
GeData::GeData(GeData const& other) { CopyFrom(other, {}, nullptr); }
// The source is left as None, so its destructor has no custom data to free.
GeData::GeData(GeData&& other) noexcept : mValue(std::exchange(other.mValue, {})) {}

GeData& GeData::operator=(GeData const& other) {
  // The copy is complete before the old value goes, which matters when `other` lies inside the
  // container held here.
  if (this != &other) *this = GeData(other);
  return *this;
}

GeData& GeData::operator=(GeData&& other) noexcept {
  if (this == &other) return *this;
  Release();
  mValue = std::exchange(other.mValue, {});
  return *this;
}

GeData::~GeData() { Release(); }

void GeData::Release() {
  // Only custom data has to be freed by hand; the other alternatives clean up after themselves
  // when the variant changes.
  auto const* const custom = std::get_if<Custom>(&mValue);
  if (!custom) return;
  if (auto* const type = FindCustomDataType(custom->type)) type->FreeData(custom->data);
  mValue = {};
}

void GeData::CopyFrom(GeData const& other, COPYFLAGS flags, AliasTrans* translation) {
  // `other` must be a different object, since custom data held here is gone after this; operator=
  // checks that beforehand.
  Release();
  if (auto const* const container = std::get_if<ContainerPointer>(&other.mValue)) {
    ContainerPointer copy(new BaseContainer);
    (*container)->CopyTo(copy.get(), flags, translation);
    mValue = std::move(copy);
    return;
  }
  if (auto const* const link = std::get_if<LinkPointer>(&other.mValue)) {
    LinkPointer copy(BaseLink::Alloc());
    (*link)->CopyTo(copy.get(), flags, translation);
    mValue = std::move(copy);
    return;
  }
  if (auto const* const custom = std::get_if<Custom>(&other.mValue)) {
    // Stays None when the type isn't registered or gives no data.
    mValue = {};
    auto* const type = FindCustomDataType(custom->type);
    auto* const data = type ? type->AllocData() : nullptr;
    if (!data) return;
    type->CopyData(custom->data, data, translation);
    mValue = Custom{custom->type, data};
    return;
  }
  std::visit(
      [this](auto const& value) {
        // The owning pointers can't be assigned by copy and were handled above; the test is there
        // so that the lambda compiles for them.
        if constexpr (std::is_copy_assignable_v<std::decay_t<decltype(value)>>) mValue = value;
      },
      other.mValue);
}

GeData::GeData(Int32 code, Int64 value) {
  // Codes other than Integer64 are stored as Int32, so the value loses its upper half and GetType
  // reports Integer.
  if (code == DataType::Integer64)
    mValue = value;
  else
    mValue = Int32(value);
}

GeData::GeData(Float value) : mValue(value) {}
GeData::GeData(Vector const& value) : mValue(value) {}
GeData::GeData(String const& value) : mValue(value) {}
GeData::GeData(Filename const& value) : mValue(value) {}
GeData::GeData(BaseTime const& value) : mValue(value) {}
GeData::GeData(BaseContainer const& value) : mValue(ContainerPointer(new BaseContainer(value))) {}
GeData::GeData(char const* utf8) : mValue(String(utf8)) {}

GeData::GeData(C4DAtom* target) : mValue(LinkPointer(BaseLink::Alloc())) { GetBaseLink()->SetLink(target); }

GeData::GeData(BaseLink const& link) : mValue(LinkPointer(BaseLink::Alloc())) { link.CopyTo(GetBaseLink()); }

GeData::GeData(Int32 customType, CustomDataType const& value) {
  auto* const type = FindCustomDataType(customType);
  auto* const data = type ? type->AllocData() : nullptr;
  // Leaves None when the type is unknown or has no data to give.
  if (!data) return;
  type->CopyData(&value, data, nullptr);
  mValue = Custom{customType, data};
}

GeData GeData::FromPointer(void* pointer) {
  GeData result;
  // Only the address is kept; Release doesn't free what it points to.
  result.mValue = pointer;
  return result;
}

GeData GeData::MakeDefault(Int32 code) {
  // Switch and Colour have no alternative of their own: they are stored as a number and a vector,
  // and GetType doesn't return the code asked for.
  switch (code) {
    case DataType::None:
      return {};
    case DataType::Integer:
    case DataType::Switch:
      return Int32(0);
    case DataType::Integer64:
      return Int64(0);
    case DataType::Real:
      return 0.0;
    case DataType::Vector:
    case DataType::Colour:
      return Vector();
    case DataType::Time:
      return BaseTime();
    case DataType::String:
      return String();
    case DataType::Filename:
      return Filename();
    case DataType::Container:
      return BaseContainer();
    case DataType::Link:
      return nullptr;
    case DataType::Pointer:
      return FromPointer(nullptr);
  }
  GeData result;
  // Remaining codes are tried as custom types; an unknown one gives None.
  auto* const type = FindCustomDataType(code);
  if (auto* const data = type ? type->AllocData() : nullptr) result.mValue = Custom{code, data};
  return result;
}

Int32 GeData::GetType() const {
  auto const* const custom = std::get_if<Custom>(&mValue);
  // Custom data is asked first, because its index lies past the end of kCodes.
  return custom ? custom->type : kCodes[mValue.index()];
}

Bool GeData::GetBool() const {
  auto const* const real = std::get_if<Float>(&mValue);
  // Reals are tested directly, as 0.5 would become 0 on the way through GetInt64 and count as
  // false.
  return real ? *real != 0 : GetInt64() != 0;
}

Int32 GeData::GetInt32() const {
  auto const* const real = std::get_if<Float>(&mValue);
  // Reals are limited to Int32 in one go: 3e9 gives 2147483647, but by way of Int64 it would wrap
  // to -1294967296. A stored Int64 is simply narrowed.
  return real ? Truncate<Int32>(*real) : Int32(GetInt64());
}

Int64 GeData::GetInt64() const {
  if (auto const* const value = std::get_if<Int32>(&mValue)) return *value;
  if (auto const* const value = std::get_if<Int64>(&mValue)) return *value;
  if (auto const* const value = std::get_if<Float>(&mValue)) return Truncate<Int64>(*value);
  return 0;
}

Float GeData::GetFloat() const {
  auto const* const real = std::get_if<Float>(&mValue);
  // What isn't a number gives 0, through GetInt64.
  return real ? *real : Float(GetInt64());
}

Vector GeData::GetVector() const {
  auto const* const value = std::get_if<Vector>(&mValue);
  return value ? *value : Vector();
}

String GeData::GetString() const {
  auto const* const value = std::get_if<String>(&mValue);
  return value ? *value : String();
}

Filename GeData::GetFilename() const {
  auto const* const value = std::get_if<Filename>(&mValue);
  return value ? *value : Filename();
}

BaseTime GeData::GetTime() const {
  auto const* const value = std::get_if<BaseTime>(&mValue);
  return value ? *value : BaseTime();
}

BaseContainer* GeData::FindContainer() {
  auto const* const value = std::get_if<ContainerPointer>(&mValue);
  // The container still belongs to this value, so the pointer is good only until the value is
  // replaced.
  return value ? value->get() : nullptr;
}

BaseLink* GeData::GetBaseLink() const {
  auto const* const value = std::get_if<LinkPointer>(&mValue);
  return value ? value->get() : nullptr;
}

BaseList2D* GeData::GetLink(BaseDocument const* doc, Int32 instanceOf) const {
  BaseLink const* const link = GetBaseLink();
  return link ? link->GetLink(doc, instanceOf) : nullptr;
}

CustomDataType* GeData::GetCustomData(Int32 customType) const {
  auto const* const custom = std::get_if<Custom>(&mValue);
  // The code has to match exactly, so that a caller can cast the result to the class of that type.
  return custom && custom->type == customType ? custom->data : nullptr;
}

void* GeData::GetPointer() const {
  auto const* const value = std::get_if<void*>(&mValue);
  return value ? *value : nullptr;
}

Bool GeData::operator==(GeData const& other) const {
  // With equal types the std::get calls below find their alternative. It also means that Integer 1
  // and Real 1.0 are not equal.
  if (GetType() != other.GetType()) return false;
  if (auto const* const container = std::get_if<ContainerPointer>(&mValue))
    return **container == *std::get<ContainerPointer>(other.mValue);
  // Links are compared by target, not by the address of the link object.
  if (BaseLink const* const link = GetBaseLink()) return link->SameTarget(*other.GetBaseLink());
  if (auto const* const custom = std::get_if<Custom>(&mValue)) {
    auto* const type = FindCustomDataType(custom->type);
    return type && type->Compare(custom->data, std::get<Custom>(other.mValue).data) == 0;
  }
  return std::visit(
      [&other](auto const& value) {
        using T = std::decay_t<decltype(value)>;
        if constexpr (std::is_same_v<T, BaseTime>) {  // as stored: times of one frame may differ
          auto const& time = std::get<T>(other.mValue);
          return value.GetNumerator() == time.GetNumerator() && value.GetDenominator() == time.GetDenominator();
        } else if constexpr (std::equality_comparable<T> && !std::is_same_v<T, ContainerPointer>) {
          // Container pointers are kept out of this branch because == on them would compare
          // addresses; their contents were compared above.
          return value == std::get<T>(other.mValue);
        } else {
          return false;
        }
      },
      mValue);
}
