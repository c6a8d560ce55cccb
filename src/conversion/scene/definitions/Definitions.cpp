/*
 * Reads and writes host nodes section by section, and a section field by field along its linked
 * list. Unless a switch is off, each field is visited whatever the earlier ones returned, as the
 * results are joined with |=. New materials and tags are registered with the document as soon as
 * they are allocated.
 */
#include "conversion/scene/definitions/Definitions.h"

#include "conversion/scene/definitions/Document.h"

namespace Conversion {

// --- sections ---

bool SectionBase::isChanged() const {
  if (enabled) return true;
  for (Fields::Field const* field = mFirst; field; field = field->mNext)
    if (field->isChanged()) return true;
  return false;
}

bool SectionBase::load(BaseList2D& node, Int32 idOffset) {
  if (mSwitchId) {
    GeData isOn;
    node.GetParameter(mSwitchId, isOn);
    enabled = isOn.GetInt32() != 0;
    // The fields keep their values when the switch is off.
    if (!enabled) return false;
  }
  bool isRead = false;
  for (Fields::Field* field = mFirst; field; field = field->mNext) isRead |= field->load(node, idOffset);
  if (!mSwitchId) enabled = isRead;
  return isRead;
}

bool SectionBase::save(BaseList2D& node) {
  bool isWritten = false;
  for (Fields::Field* field = mFirst; field; field = field->mNext) isWritten |= field->save(node);
  if (mSwitchId) {
    // One written field turns the switch on. The switch is set even if no field was written, which
    // the result does not tell.
    enabled |= isWritten;
    node.SetParameter(mSwitchId, enabled);
  }
  return isWritten;
}

bool loadSections(BaseList2D* node, Kestal::ArrayView<SectionBase* const> sections) {
  bool isRead = false;
  if (node)
    for (SectionBase* const section : sections) isRead |= section->load(*node);
  return isRead;
}

bool saveSections(BaseList2D* node, Kestal::ArrayView<SectionBase* const> sections) {
  bool isWritten = false;
  if (node)
    for (SectionBase* const section : sections) isWritten |= section->save(*node);
  return isWritten;
}

// --- nodes ---

Material::Material(Document& document, Int32 type) : Base(BaseMaterial::Alloc(type)) {
  document.registerNew(getNode());
}

Tag::Tag(Document& document, Int32 type) : Base(BaseTag::Alloc(type)) { document.registerNew(getNode()); }

}
