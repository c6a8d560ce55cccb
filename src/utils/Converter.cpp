/*
 * Translates texts, paths and matrices between host and foundation types, and finds documents and
 * objects by identity. Paths travel as text through the two string conversions, so they share the
 * cut at the first zero character. The lookups walk the host's lists and return null when nothing
 * matches.
 */
#include "utils/Converter.h"

#include <algorithm>

#include "cinema/BaseLink.h"
#include "foundation/Stack.h"
#include "utils/NodeUtils.h"

// Both ways, a text ends at its first zero character.
static int getLength(wchar_t const* text, int size) { return int(std::find(text, text + size, L'\0') - text); }

void Converter::ConvertString(Kestal::String const& source, String& target) {
  target = String::FromUtf32(source.data(), getLength(source.data(), source.size()));
}

Kestal::String Converter::convertString(String const& source) {
  // CopyUtf32 writes through a UInt32 pointer into wchar_t storage, so both must have the same
  // size.
  static_assert(sizeof(wchar_t) == sizeof(UInt32));
  Kestal::Stack<wchar_t, Kestal::HybridAllocator<wchar_t, 256>> text;  // names and paths need no memory of their own
  text.resize(int(source.GetLength()));
  source.CopyUtf32(reinterpret_cast<UInt32*>(text.data()), text.size());
  return Kestal::String(Kestal::StringView(text.data(), getLength(text.data(), text.size())));
}

void Converter::convertPath(Kestal::Io::Path const& source, Filename& target) {
  String text;
  ConvertString(source.genericStr(), text);
  target = Filename(text);
}

void Converter::convertPath(Filename const& source, Kestal::Io::Path& target) {
  target = Kestal::Io::Path(convertString(source.GetString()));
}

BaseDocument* Converter::findDocumentByMarker(GeMarker const& marker) {
  // The active document is tried first; the list is walked only if that is no match.
  if (BaseDocument* active = GetActiveDocument(); active && active->GetMarker() == marker) return active;
  for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
    if (document->GetMarker() == marker) return document;
  return nullptr;
}

BaseObject* Converter::findObjectByUuid(BaseDocument& document, Kestal::Nubrix::C4DNodeUuid const& uuid, int type) {
  using Iterator = Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject>;
  for (Iterator object(document.GetFirstObject()); object; ++object) {
    // Filtering by type first means that a uuid is built only for objects that can match.
    if (type && !(*object)->IsInstanceOf(type)) continue;
    if (Kestal::Nubrix::C4DNodeUuid(*object) == uuid) return *object;
  }
  return nullptr;
}

Kestal::AffineTm Converter::toAffineTm(Matrix const& m) {
  Kestal::AffineTm result;
  // The axes become columns 0 to 2 and the offset column 3: an offset of (10, 20, 30) ends up in
  // m[0][3], m[1][3] and m[2][3].
  Vector const* const columns[] = {&m.xAxis, &m.yAxis, &m.zAxis, &m.offset};
  for (int i = 0; i < 4; ++i) {
    result.m[0][i] = float(columns[i]->x);
    result.m[1][i] = float(columns[i]->y);
    result.m[2][i] = float(columns[i]->z);
  }
  return result;
}
