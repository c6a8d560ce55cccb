/*
 * Gives tags their data: arrays with one element per point or polygon, a polygon selection, or a
 * texture's material link and matrix. Counts and addresses asked through DataTag go to the virtual
 * GetElements, so one call serves tags with an array of their own and tags that show an object's
 * geometry. Writers go through EditData or SetMl, which raise the dirty counters. The ClassState
 * methods carry what lies outside the parameter container into copies and files, so each read must
 * follow the order of its write.
 */
#include "cinema/BaseTag.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/SelectionStream.h"

BaseTag* BaseTag::Alloc(Int32 type) { return NodeCore::AllocAs<BaseTag>(type, NodeType::Tag); }

BaseObject* BaseTag::GetObject() const {
  GeListNode* main = GetMain();
  return main && main->IsInstanceOf(NodeType::Object) ? static_cast<BaseObject*>(main) : nullptr;
}

// Data of points and polygons
Int32 DataTag::GetElements(void const*& first) const {
  // Without a holder, first stays untouched, so callers set it to null beforehand. A negative
  // count from the object becomes 0.
  return mHolder ? std::max(0, mHolder->GetGeometry(GetType(), first)) : 0;
}
Int32 DataTag::GetDataCount() const {
  void const* first = nullptr;
  return GetElements(first);
}
void const* DataTag::GetDataAddressR() const {
  void const* first = nullptr;
  return GetElements(first) > 0 ? first : nullptr;
}
std::shared_ptr<void const> DataTag::ShareData() const { return nullptr; }  // the object itself shares its geometry

// T must be the class that Alloc creates for this type, since the static_cast does not check it.
template<class T> static T* AllocFilled(Int32 type, Int32 count) {
  auto* tag = static_cast<T*>(BaseTag::Alloc(type));
  if (tag && !tag->Resize(count)) BaseList2D::Free(tag);
  return tag;
}

UVWTag* UVWTag::Alloc(Int32 polygons) { return AllocFilled<UVWTag>(NodeType::UvwTag, polygons); }
CornerVectors const* UVWTag::GetDataAddressR() const { return mElements.Read(); }
CornerVectors* UVWTag::EditData() {
  // Raised when the pointer is handed out, not when it is written through. Ask for it again for
  // each round of edits, or later writes go unnoticed.
  SetDirty(Dirty::Data);
  return mElements.Edit();
}

NormalTag* NormalTag::Alloc(Int32 polygons) { return AllocFilled<NormalTag>(NodeType::NormalTag, polygons); }
CornerVectors const* NormalTag::GetDataAddressR() const { return mElements.Read(); }
CornerVectors* NormalTag::EditData() {
  SetDirty(Dirty::Data);
  return mElements.Edit();
}

VertexMapTag* VertexMapTag::Alloc(Int32 points) {
  auto* tag = AllocFilled<VertexMapTag>(NodeType::VertexMapTag, points);
  if (tag && points > 0) std::fill_n(tag->mElements.Edit(), points, Float32(1));
  return tag;
}
Float32 const* VertexMapTag::GetDataAddressR() const {
  // On an object without points there is nothing that the values could belong to.
  void const* first = nullptr;
  // A map on no object still shows its values. GetDataCount does not make this test and keeps
  // counting the tag's own array.
  BaseObject const* object = GetObject();
  if (object && object->GetGeometry(NodeType::PointData, first) <= 0) return nullptr;
  return mElements.Read();
}
Float32* VertexMapTag::EditData() {
  SetDirty(Dirty::Data);
  return mElements.Edit();
}

// Selections
SelectionTag::SelectionTag() : mSelection(BaseSelect::Alloc()) {}
SelectionTag::~SelectionTag() { BaseSelect::Free(mSelection); }
void SelectionTag::CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const {
  // Copies into the selection that dest allocated in its constructor, so each tag frees its own.
  CopySelection(*mSelection, *static_cast<SelectionTag&>(dest).mSelection);
}
Bool SelectionTag::WriteClassState(HyperFile& file) const { return WriteSelection(file, *mSelection); }
Bool SelectionTag::ReadClassState(HyperFile& file, Int32) { return ReadSelection(file, *mSelection); }

// Textures
BaseMaterial* TextureTag::GetMaterial(Bool ignoreDocument) const {
  BaseDocument const* document = ignoreDocument ? nullptr : GetDocument();
  BaseContainer const& data = *const_cast<TextureTag*>(this)->GetDataInstance();
  return static_cast<BaseMaterial*>(data.GetLink(MaterialLink, document, NodeType::Material));
}
void TextureTag::SetMaterial(BaseMaterial* material) { GetDataInstance()->SetLink(MaterialLink, material); }
Matrix TextureTag::GetMl() const { return mMatrix; }
void TextureTag::SetMl(Matrix const& matrix) {
  if (matrix == mMatrix) return;
  mMatrix = matrix;
  SetDirty(Dirty::Matrix | Dirty::Data);
}

void TextureTag::CopyClassState(BaseList2D& node, COPYFLAGS, AliasTrans*) const {
  auto& dest = static_cast<TextureTag&>(node);
  dest.mMatrix = mMatrix;
  dest.SetDirty(Dirty::Data);
}
Bool TextureTag::WriteClassState(HyperFile& file) const {
  return file.WriteVector(mMatrix.offset) && file.WriteVector(mMatrix.xAxis) && file.WriteVector(mMatrix.yAxis) &&
         file.WriteVector(mMatrix.zAxis);
}
Bool TextureTag::ReadClassState(HyperFile& file, Int32) {
  BaseLink material;  // older files have it here, not among the parameters
  // WriteClassState stores no link, so ReadLink failing here is normal and not an error. The
  // vectors below are read correctly only if that failure leaves the file position alone.
  if (file.ReadLink(&material)) GetDataInstance()->SetData(MaterialLink, material);
  return file.ReadVector(&mMatrix.offset) && file.ReadVector(&mMatrix.xAxis) && file.ReadVector(&mMatrix.yAxis) &&
         file.ReadVector(&mMatrix.zAxis);
}

Bool TextureTag::ClassMessage(Int32 type, void* data) {
  if (type != NodeMessage::MarkMaterials) return true;
  if (auto* links = static_cast<MarkMaterials*>(data)) {
    // Data with the message means replacing a link, no data means marking. The document is ignored
    // here so that a link to a material outside it is replaced too.
    if (links->old && GetMaterial(true) == links->old) SetMaterial(links->replacement);
    return true;
  }
  BaseMaterial* material = GetMaterial();
  if (!material || material->HasBits(NodeBit::Marked)) return true;  // asked before: materials may link in a circle
  // Set before the message goes on, so that a circle back to this material ends at the test above.
  material->SetBits(NodeBit::Marked);
  return material->Message(type, nullptr);
}
