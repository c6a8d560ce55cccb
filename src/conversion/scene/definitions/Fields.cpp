/*
 * Moves values between fields and the parameters, container entries and shader links of host
 * nodes. Loading replaces a field's value only if the node has something of the expected kind
 * there, and does not mark the field as changed; saving looks at that mark. Plain parameters go
 * through the node's GetParameter and SetParameter, while choices and links use its container
 * directly. The id offset applies to loading alone.
 */
#include "conversion/scene/definitions/Fields.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "conversion/scene/converters/ShaderConverter.h"
#include "conversion/scene/definitions/Definitions.h"
#include "utils/CustomTypes.h"

namespace Conversion {

// Appends the field to its section's list. The section's base is constructed before its members,
// so mFirst and mLast are null when the first field comes, and the list follows the order of
// declaration.
Fields::Field::Field(SectionBase* section, Int32 id) : mId(id) {
  (section->mLast ? section->mLast->mNext : section->mFirst) = this;
  section->mLast = this;
}

namespace Fields {

// False: the node holds nothing or another type there.
static bool take(GeData const& data, Int32 type, auto& value, auto get) {
  if (data.GetType() != type) return false;
  value = (data.*get)();
  return true;
}
// Any number but 0 is true: 2 gives true.
static bool take(GeData const& data, bool& value) { return take(data, DataType::Integer, value, &GeData::GetInt32); }
static bool take(GeData const& data, Int32& value) { return take(data, DataType::Integer, value, &GeData::GetInt32); }
static bool take(GeData const& data, Float& value) { return take(data, DataType::Real, value, &GeData::GetFloat); }
static bool take(GeData const& data, ::Vector& value) {
  return take(data, DataType::Vector, value, &GeData::GetVector);
}
static bool take(GeData const& data, ::Filename& value) {
  return take(data, DataType::Filename, value, &GeData::GetFilename);
}

template<class V> bool Parameter<V>::load(BaseList2D& node, Int32 idOffset) {
  GeData data;
  return node.GetParameter(this->mId + idOffset, data) && take(data, this->mValue);
}

template<class V> bool Parameter<V>::save(BaseList2D& node) {
  // The mark is cleared first: a second save writes nothing, even if SetParameter failed.
  return std::exchange(this->mIsChanged, false) && node.SetParameter(this->mId, this->mValue);
}

// The header declares these extern, so a further value type needs a line here and a take() that
// fits it.
template class Parameter<bool>;
template class Parameter<Int32>;
template class Parameter<Float>;
template class Parameter<::Vector>;
template class Parameter<::Filename>;

bool Choice::load(BaseList2D& node, Int32 idOffset) {
  return take(node.GetDataInstance()->GetData(mId + idOffset), mNumber);
}

bool Choice::save(BaseList2D& node) {
  if (mIsChanged) node.GetDataInstance()->SetInt32(mId, mNumber);
  return mIsChanged;
}

template<class Node> bool Link<Node>::load(BaseList2D& node, Int32 idOffset) {
  constexpr Int32 TYPE = std::is_same_v<Node, BaseMaterial> ? NodeType::Material
                         : std::is_same_v<Node, BaseShader> ? NodeType::Shader
                                                            : NodeType::Object;
  BaseLink const* const link = node.GetDataInstance()->GetBaseLink(mId + idOffset);
  if (!link) return false;
  // A link whose target is gone gives null and still counts as read. The cast relies on TYPE.
  mNode = static_cast<Node*>(link->GetLink(node.GetDocument(), TYPE));
  return true;
}

template class Link<BaseMaterial>;
template class Link<BaseObject>;
template class Link<BaseShader>;

bool Gradient::load(BaseList2D& node, Int32 idOffset) {
  GeData data;
  node.GetParameter(mId + idOffset, data);
  auto const* const gradient = static_cast<::Gradient const*>(data.GetCustomData(Kestal::Nubrix::CustomType::Gradient));
  if (!gradient) return false;
  // Only now, so that a failed load leaves the knots as they were.
  mKnots.clear();
  for (Int32 i = 0; i < gradient->GetKnotCount(); ++i) mKnots.push_back(gradient->GetKnot(i));
  return true;
}

bool Gradient::save(BaseList2D& node) {
  if (!std::exchange(mIsChanged, false)) return false;
  ::Gradient gradient;
  for (GradientKnot const& knot : mKnots) gradient.InsertKnot(knot);
  return node.SetParameter(mId, GeData(Kestal::Nubrix::CustomType::Gradient, gradient));
}

void Texture::operator=(Kestal::SharedPtr<Shader> const& shader) {
  if (shader == mShader) return;
  mShader = ShaderConverter::convert(shader);
  mIsChanged = true;
}

bool Texture::load(BaseList2D& node, Int32 idOffset) {
  BaseLink const* const link = node.GetDataInstance()->GetBaseLink(mId + idOffset);
  auto* const linked = link ? static_cast<BaseShader*>(link->GetLink(node.GetDocument(), NodeType::Shader)) : nullptr;
  Kestal::SharedPtr<Shader> const copy = linked ? ShaderConverter::copy(*linked) : Kestal::SharedPtr<Shader>();
  if (copy) mShader = copy;
  return bool(copy);
}

bool Texture::save(BaseList2D& node) {
  if (!mShader) return false;
  // The shader's own changes are written even if the link stays the same.
  mShader->save();
  if (!std::exchange(mIsChanged, false)) return true;
  BaseShader* const shader = mShader->getNode();
  // Of several fields that share the shader, the first inserts it and releases ownership; the
  // others just set the link.
  if (shader && mShader->ownsNode()) node.InsertShader(mShader->releaseNode());
  node.GetDataInstance()->SetLink(mId, shader);
  return true;
}

}

bool Carried::load(BaseList2D& node, Int32 idOffset) {
  GeData data;
  // One row of the right type is enough; the values are not kept.
  return std::any_of(mRows.begin(), mRows.end(), [&](Row const& row) {
    return node.GetParameter(row.id + idOffset, data) && data.GetType() == row.type;
  });
}

}
