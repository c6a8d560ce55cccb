/*
 * Keeps an object's matrix, caches, tags and switches, and ties them to the change counters. The
 * local matrix is the frozen part times the relative part; setters change one part and rebuild the
 * other side. A generator owns its cache and deform cache, and mBuilt records the counters at the
 * last build, so NeedsNewCache can tell by comparison whether to build again. Bounds are taken
 * from the caches if there are any, otherwise from the object's points. The class hooks copy, save
 * and load this state and offer the vectors as parameters.
 */
#include "cinema/BaseObject.h"

#include <limits>
#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/Registration.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/NodeCore.h"

namespace {
namespace ObjectId {
constexpr Int32 EditorMode = 901, Position = 903, Rotation = 904, Scale = 905, Enabled = 906, ColourMode = 907,
                Colour = 908, FrozenRotation = 918, FrozenScale = 919, XRay = 990010;
}

// Dirty::Cache is left out: a child that merely gets its own cache rebuilt must not make the
// generators above it build again.
constexpr Int32 allCounters = Dirty::Matrix | Dirty::Data | Dirty::Children | Dirty::Description;

Matrix Compose(Vector const& position, Vector const& rotation, Vector const& scale) {
  Matrix const axes = HPBToMatrix(rotation);
  // Each axis is stretched by its own scale, so a scale of (2, 1, 1) doubles the x axis alone.
  return {position, axes.xAxis * scale.x, axes.yAxis * scale.y, axes.zAxis * scale.z};
}

// A mirrored matrix gets a negative x scale; its rotation is that of the matrix mirrored back.
void Decompose(Matrix const& m, Vector& rotation, Vector& scale) {
  scale = {m.xAxis.GetLength(), m.yAxis.GetLength(), m.zAxis.GetLength()};
  Matrix axes{{}, m.xAxis.GetNormalized(), m.yAxis.GetNormalized(), m.zAxis.GetNormalized()};
  // The triple product is negative for a left-handed set of axes. For x = (-1,0,0) with y and z
  // unchanged it is -1, which gives scale (-1,1,1) and no rotation. A mirror along y or z also
  // comes back as a negative x scale, with a rotation that makes up for it.
  if (Dot(Cross(m.xAxis, m.yAxis), m.zAxis) < 0) {
    scale.x = -scale.x;
    axes.xAxis = -axes.xAxis;
  }
  rotation = MatrixToHPB(axes);
}

void GrowBox(Vector const& p, Vector& low, Vector& high) {
  low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
  high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
}

// The box of a box that was moved by m.
void AddBox(Matrix const& m, Vector const& low, Vector const& high, Vector& totalLow, Vector& totalHigh) {
  for (Int32 corner = 0; corner < 8; ++corner) {
    // Bits 0, 1 and 2 of the number choose high or low for x, y and z: corner 5 is high x, low y,
    // high z. All eight are needed, since a rotation can make any of them the outermost.
    Vector const p(corner & 1 ? high.x : low.x, corner & 2 ? high.y : low.y, corner & 4 ? high.z : low.z);
    GrowBox(m * p, totalLow, totalHigh);
  }
}

Bool OwnBounds(BaseObject const& object, Vector& low, Vector& high) {
  void const* first = nullptr;
  Int32 const count = object.GetGeometry(NodeType::PointData, first);
  // Also covers the -1 of objects without points; `low` and `high` then stay untouched.
  if (count <= 0 || !first) return false;
  auto* points = static_cast<Vector const*>(first);
  // Starting from a real point spares the infinite start values that GetCacheBounds needs.
  low = high = points[0];
  for (Int32 i = 1; i < count; ++i) GrowBox(points[i], low, high);
  return true;
}

// Everything that stands for `object` in the picture: its caches, else its own points; then its children.
void AddTreeBounds(BaseObject const& object, Matrix const& toSpace, Vector& low, Vector& high) {
  Vector boxLow, boxHigh;
  // Both the cache and the children lie in this object's space, so both are measured with its
  // matrix applied.
  Matrix const own = toSpace * object.GetMl();
  // The deformed shape goes before the plain cache, and an object with either does not add its own
  // points.
  BaseObject const* cache = object.GetDeformCache() ? object.GetDeformCache() : object.GetCache();
  if (cache)
    AddTreeBounds(*cache, own, low, high);
  else if (OwnBounds(object, boxLow, boxHigh))
    AddBox(own, boxLow, boxHigh, low, high);
  for (BaseObject* child = object.GetDown(); child; child = child->GetNext()) AddTreeBounds(*child, own, low, high);
}
}

BaseObject::BaseObject() { mTags.SetParent(this); }

BaseObject::~BaseObject() {
  // A cache that the node data frees by itself leaves its generator first.
  if (mCacheParent) {
    // Otherwise the generator would keep the address of a freed cache and free it once more.
    if (mCacheParent->mCache == this) mCacheParent->mCache = nullptr;
    if (mCacheParent->mDeformCache == this) mCacheParent->mDeformCache = nullptr;
  }
  if (mRestsFor) mRestsFor->mRestingCache = nullptr;
  ReplaceCache(mCache, nullptr);
  ReplaceCache(mRestingCache, nullptr);
  ReplaceCache(mDeformCache, nullptr);
  for (auto& slot : mGeometryTags) {
    // These are the tags GetTag made for geometry. They stand in no list, so nothing else here
    // frees them.
    BaseList2D* tag = slot.exchange(nullptr);
    BaseList2D::Free(tag);
  }
}

BaseObject* BaseObject::Alloc(Int32 type) { return NodeCore::AllocAs<BaseObject>(type, NodeType::Object); }

// Matrices
Matrix BaseObject::GetMl() const { return mLocal; }

void BaseObject::SetMl(Matrix const& local) {
  if (local == mLocal) return;
  // Solves local = frozen * relative for the relative part. With a frozen x of 10 and no other
  // frozen values, a local x of 15 gives a relative x of 5.
  SetRelative(~Compose(mFrozenPos, mFrozenRot, mFrozenScale) * local);
  mLocal = local;  // exactly as given, also when it is sheared
  SetDirty(Dirty::Matrix);
}

Matrix BaseObject::GetParentMatrix() const {
  if (BaseObject* up = GetUp()) return up->GetMg();
  // The root of a cache has no parent in the hierarchy and lies in its generator's space. Anything
  // else at the top gets the default matrix.
  return mCacheParent ? mCacheParent->GetMg() : Matrix();
}

Matrix BaseObject::GetMg() const { return GetParentMatrix() * mLocal; }
// Uses the parent's matrix of this moment; if the parent moves later, the object moves with it.
void BaseObject::SetMg(Matrix const& global) { SetMl(~GetParentMatrix() * global); }

void BaseObject::SetRelative(Matrix const& relative) {
  mRelPos = relative.offset;
  Decompose(relative, mRelRot, mRelScale);
}

void BaseObject::RelativeChanged() {
  // Rebuilds the axes from rotation and scale, so a shear set by SetMl is lost here.
  mLocal = Compose(mFrozenPos, mFrozenRot, mFrozenScale) * Compose(mRelPos, mRelRot, mRelScale);
  SetDirty(Dirty::Matrix);
}

Vector BaseObject::GetRelPos() const { return mRelPos; }
Vector BaseObject::GetRelScale() const { return mRelScale; }
Vector BaseObject::GetRelRot() const { return mRelRot; }
Vector BaseObject::GetFrozenPos() const { return mFrozenPos; }
Vector BaseObject::GetFrozenScale() const { return mFrozenScale; }
Vector BaseObject::GetFrozenRot() const { return mFrozenRot; }

void BaseObject::SetRelPos(Vector const& position) {
  if (position == mRelPos) return;
  mRelPos = position;
  // With a frozen scale of 2 and no other frozen values, a relative position of (3,0,0) puts the
  // offset at (6,0,0).
  mLocal.offset = Compose(mFrozenPos, mFrozenRot, mFrozenScale) * position;  // the axes stay exactly as they are
  SetDirty(Dirty::Matrix);
}
void BaseObject::SetRelScale(Vector const& scale) {
  if (scale == mRelScale) return;
  mRelScale = scale;
  RelativeChanged();
}
void BaseObject::SetRelRot(Vector const& rotation) {
  if (rotation == mRelRot) return;
  mRelRot = rotation;
  RelativeChanged();
}
void BaseObject::SetFrozenPos(Vector const& position) {
  if (position == mFrozenPos) return;
  mFrozenPos = position;
  // The relative part stays, so changing a frozen value moves the object itself.
  RelativeChanged();
}
void BaseObject::SetFrozenScale(Vector const& scale) {
  if (scale == mFrozenScale) return;
  mFrozenScale = scale;
  RelativeChanged();
}
void BaseObject::SetFrozenRot(Vector const& rotation) {
  if (rotation == mFrozenRot) return;
  mFrozenRot = rotation;
  RelativeChanged();
}

static Bool HasFrozenAxes(BaseObject const& object) {
  // A frozen position is not asked about, as it has no influence on absolute rotation or scale.
  return object.GetFrozenRot() != Vector() || object.GetFrozenScale() != Vector(1, 1, 1);
}

Vector BaseObject::GetAbsPos() const { return mLocal.offset; }

Vector BaseObject::GetAbsScale() const {
  if (!HasFrozenAxes(*this)) return mRelScale;
  Vector rotation, scale;
  Decompose(mLocal, rotation, scale);
  return scale;
}

Vector BaseObject::GetAbsRot() const {
  // Gives back the angles just as they were set. Taken from the matrix, an angle beyond a full
  // turn would come back as another one.
  if (!HasFrozenAxes(*this)) return mRelRot;
  Vector rotation, scale;
  Decompose(mLocal, rotation, scale);
  return rotation;
}

void BaseObject::SetAbsPos(Vector const& position) {
  SetRelPos(~Compose(mFrozenPos, mFrozenRot, mFrozenScale) * position);
}
void BaseObject::SetAbsScale(Vector const& scale) {
  if (!HasFrozenAxes(*this)) return SetRelScale(scale);
  // With frozen axes, a new absolute scale cannot be written straight into the relative one. The
  // whole matrix is composed anew and SetMl splits it.
  SetMl(Compose(mLocal.offset, GetAbsRot(), scale));
}
void BaseObject::SetAbsRot(Vector const& rotation) {
  if (!HasFrozenAxes(*this)) return SetRelRot(rotation);
  SetMl(Compose(mLocal.offset, rotation, GetAbsScale()));
}

// Bounds
Bool BaseObject::GetCacheBounds(Vector& low, Vector& high) const {
  BaseObject const* cache = mDeformCache ? mDeformCache : mCache;
  if (!cache) return OwnBounds(*this, low, high);
  constexpr Float infinite = std::numeric_limits<Float>::infinity();
  // An empty box: low above high, so the first point replaces both.
  low = {infinite, infinite, infinite};
  high = -low;
  // Starts with the default matrix, so the box is in this object's own space and leaves out its
  // own position and rotation.
  AddTreeBounds(*cache, {}, low, high);
  // Still false if no point was found in the whole cache. Then the values are infinite, and
  // callers must test the answer before using them.
  return low.x <= high.x;
}

static void Dimension(BaseObject const* object, Vector& centre, Vector& radius) {
  auto* self = const_cast<BaseObject*>(object);  // the node data takes no const object; it only looks
  // If there is node data, its answer is final, and the caches are not looked at.
  if (ObjectData* data = object->GetNodeData<ObjectData>()) return data->GetDimension(self, &centre, &radius);
  Vector low, high;
  if (!object->GetCacheBounds(low, high)) return;
  // A box from (0,0,0) to (4,2,2) gives centre (2,1,1) and radius (2,1,1): the radius is half the
  // size along each axis.
  centre = (low + high) * 0.5;
  radius = (high - low) * 0.5;
}
Vector BaseObject::GetBoxCentre() const {
  Vector centre, radius;
  Dimension(this, centre, radius);
  return centre;
}
Vector BaseObject::GetBoxRadius() const {
  Vector centre, radius;
  Dimension(this, centre, radius);
  return radius;
}
// Negative means the object has no such geometry at all; GetTag still makes a tag for a count of
// 0.
Int32 BaseObject::GetGeometry(Int32, void const*&) const { return -1; }

// Caches
BaseObject* BaseObject::GetCache(HierarchyHelp*) const { return mCache; }
BaseObject* BaseObject::GetDeformCache() const { return mDeformCache; }

BaseObject* BaseObject::GetCacheParent() const {
  BaseObject const* root = this;
  while (root->GetUp()) root = root->GetUp();
  return root->mCacheParent;
}

GeListNode* BaseObject::GetOwner() const { return mCacheParent; }

Bool BaseObject::IsGenerator() const { return (GetInfo() & PluginInfo::Object::Generator) != 0; }

void BaseObject::SetInput(Bool input) {
  // mInput and the Control bit change together here, so the bits are touched only on a real
  // switch.
  if (mInput == input) return;
  mInput = input;
  input ? SetBits(NodeBit::Control) : ClearBits(NodeBit::Control);
}

UInt32 BaseObject::CountChangesBelow() const {
  UInt32 sum = 0;
  for (BaseObject* child = GetDown(); child; child = child->GetNext())
    sum += child->GetDirty(allCounters) + child->CountChangesBelow();
  return sum;
}

BaseObject::BuildState BaseObject::CurrentState() const {
  BaseDocument const* document = GetDocument();
  // Filled by position, so the order here must be that of the fields of BuildState.
  return {GetDirty(Dirty::Matrix),
          GetDirty(Dirty::Data),
          GetDirty(Dirty::Cache),
          GetDirty(Dirty::Children),
          GetDirty(Dirty::Description),
          CountChangesBelow(),
          document ? document->GetTime() : BaseTime()};
}

Bool BaseObject::IsDirty(Int32 mask) const {
  // A counter that differs from its value at the last build means a change since then. Asking
  // resets nothing; only a new mBuilt does.
  return ((mask & Dirty::Matrix) && GetDirty(Dirty::Matrix) != mBuilt.matrix) ||
         ((mask & Dirty::Data) && GetDirty(Dirty::Data) != mBuilt.data) ||
         ((mask & Dirty::Cache) && GetDirty(Dirty::Cache) != mBuilt.cache) ||
         ((mask & Dirty::Children) && GetDirty(Dirty::Children) != mBuilt.children) ||
         ((mask & Dirty::Description) && GetDirty(Dirty::Description) != mBuilt.description);
}

Bool BaseObject::NeedsNewCache(HierarchyHelp* help) const {
  // Dirty::Matrix is not asked about: the cache lies in the generator's space and simply moves
  // with it.
  if (!mCache || IsDirty(Dirty::Data | Dirty::Cache | Dirty::Children | Dirty::Description)) return true;
  if (CountChangesBelow() != mBuilt.below) return true;
  BaseDocument const* document = help && help->document ? help->document : GetDocument();
  // A step in time in either direction asks for a new cache. Without any document, time is not
  // compared.
  return document && !(document->GetTime() == mBuilt.time);
}

void BaseObject::ReplaceCache(BaseObject*& place, BaseObject* cache) {
  if (place == cache) return;
  BaseObject* former = place;
  // `place` gets its new value before the former cache is freed, so nothing that runs meanwhile
  // finds the old one there.
  place = cache;
  if (former) {
    // Cleared first, so that the destructor of the former cache does not reach back into this
    // object.
    former->mCacheParent = nullptr;
    BaseList2D::Free(former);
  }
  if (cache) {
    // A cache root stands in no list; from now on this object owns it.
    cache->Remove();
    cache->mCacheParent = this;
  }
}

void BaseObject::SetCache(BaseObject* cache) {
  if (mCache != cache) {
    // When the resting cache comes back into use, it must leave mRestingCache first, or the next
    // line would free it.
    if (cache && cache == mRestingCache) mRestingCache = cache->mRestsFor = nullptr;
    ReplaceCache(mRestingCache, nullptr);
    ReplaceCache(mCache, cache);
    SetDirty(Dirty::Cache);
  }
  // Taken after SetDirty, so the cache's own count does not ask for a new build. Setting the same
  // cache again only confirms that it is up to date.
  mBuilt = CurrentState();
}

void BaseObject::RestCache() {
  if (!mCache) return;
  // Nothing is lost by overwriting: SetCache clears mRestingCache whenever it puts in another
  // cache, so a live cache and a resting one do not exist side by side.
  mRestingCache = std::exchange(mCache, nullptr);
  mRestingCache->mCacheParent = nullptr;
  // The way back for the destructor, which must clear mRestingCache if the resting cache is freed
  // elsewhere.
  mRestingCache->mRestsFor = this;
  SetDirty(Dirty::Cache);
  mBuilt = CurrentState();
}

void BaseObject::SetDeformCache(BaseObject* cache) {
  if (mDeformCache == cache) return;
  ReplaceCache(mDeformCache, cache);
  SetDirty(Dirty::Cache);
  // Only the cache counter is brought up to date. Taking the whole state would hide edits that the
  // generator has not built yet.
  mBuilt.cache = GetDirty(Dirty::Cache);
}

// Tags
BaseTag* BaseObject::GetFirstTag() const { return static_cast<BaseTag*>(mTags.GetFirst()); }

BaseTag* BaseObject::GetTag(Int32 type, Int32 index) const {
  if (index < 0) return nullptr;
  for (BaseTag* tag = GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->GetType() == type && index-- == 0) return tag;

  constexpr Int32 geometry[] = {NodeType::PointData, NodeType::PolygonData, NodeType::SegmentData};
  auto const found = std::find(std::begin(geometry), std::end(geometry), type);
  void const* first = nullptr;
  // Each listed tag of the type has lowered `index` by one, so 0 means the one right after them is
  // wanted. With one listed tag, index 1 gets the tag made for the geometry.
  if (index != 0 || found == std::end(geometry) || GetGeometry(type, first) < 0) return nullptr;

  // Several readers may ask at once: the first tag that gets into the slot stays.
  std::atomic<DataTag*>& slot = mGeometryTags[found - geometry];
  if (!slot.load()) {
    auto* tag = static_cast<DataTag*>(BaseTag::Alloc(type));
    if (!tag) return nullptr;
    // Set before the tag enters the slot, so no other thread can see it without its holder.
    tag->mHolder = this;
    DataTag* none = nullptr;
    if (!slot.compare_exchange_strong(none, tag)) BaseList2D::Free(tag);
  }
  // Read again, since after a lost race the slot holds the other thread's tag.
  return slot;
}

void BaseObject::InsertTag(BaseTag* tag, BaseTag* pred) {
  // A tag cannot follow itself: after the Remove below there would be no place left to insert it.
  if (!tag || tag == pred) return;
  tag->Remove();
  // A `pred` that belongs to another object is ignored and the tag becomes the first one here.
  if (pred && pred->GetObject() == this)
    tag->InsertAfter(pred);
  else
    mTags.InsertFirst(tag);
  // Sent last, so that receivers find the tag in place.
  if (BaseDocument* document = GetDocument()) SendDocumentEvent(*document, DocumentEvent::TagInserted, tag);
}

BaseTag* BaseObject::MakeTag(Int32 type, BaseTag* pred) {
  BaseTag* tag = BaseTag::Alloc(type);
  if (tag) InsertTag(tag, pred);
  return tag;
}

// Switches
Int32 BaseObject::GetRenderMode() const { return mRenderMode; }
void BaseObject::SetRenderMode(Int32 mode) {
  if (mode == mRenderMode) return;
  mRenderMode = mode;
  SetDirty(Dirty::Data);
}

static BaseContainer& Parameters(BaseObject const* object) {
  // Gives const methods the live container too. Callers that are const use it for reading only.
  return *const_cast<BaseObject*>(object)->GetDataInstance();
}
Int32 BaseObject::GetEditorMode() const { return Parameters(this).GetInt32(ObjectId::EditorMode, 2); }
void BaseObject::SetEditorMode(Int32 mode) { Parameters(this).SetInt32(ObjectId::EditorMode, mode); }
Bool BaseObject::GetDeformMode() const { return Parameters(this).GetBool(ObjectId::Enabled, true); }
void BaseObject::SetDeformMode(Bool on) { Parameters(this).SetBool(ObjectId::Enabled, on); }

void BaseObject::GetColorProperties(ObjectColorProperties* out) const {
  if (!out) return;
  BaseContainer const& parameters = Parameters(this);
  out->mode = parameters.GetInt32(ObjectId::ColourMode);
  out->colour = parameters.GetVector(ObjectId::Colour, {1, 1, 1});
  out->xray = parameters.GetBool(ObjectId::XRay);
}
void BaseObject::SetColorProperties(ObjectColorProperties const* in) {
  if (!in) return;
  BaseContainer& parameters = Parameters(this);
  parameters.SetInt32(ObjectId::ColourMode, in->mode);
  parameters.SetVector(ObjectId::Colour, in->colour);
  parameters.SetBool(ObjectId::XRay, in->xray);
}

// Identity
Int32 BaseObject::GetUniqueIP() const { return mUniqueIP; }
// Raises no counter, so a new number does not lead to a new build.
void BaseObject::SetUniqueIP(Int32 id) { mUniqueIP = id; }
UInt64 BaseObject::GetGuid() const {
  void const* data = nullptr;
  Int32 size = 0;
  GetMarker().GetBytes(data, size);
  UInt64 guid = 14695981039346656037u;
  // The FNV-1a hash of the marker's bytes: first xor, then multiply. Equal markers give equal
  // values, and a changed marker changes the result.
  for (Int32 i = 0; i < size; ++i) guid = (guid ^ static_cast<UChar const*>(data)[i]) * 1099511628211u;
  return guid;
}

// Hooks of the node core
void BaseObject::CopyClassState(BaseList2D& node, COPYFLAGS, AliasTrans*) const {
  auto& dest = static_cast<BaseObject&>(node);
  // Compared before the assignment, as afterwards both would be equal. Only a real move raises the
  // matrix counter of the copy.
  Bool const moved = !(dest.mLocal == mLocal);
  dest.mLocal = mLocal;
  // Copied one by one instead of through SetMl, which would work out the angles anew. Caches and
  // mBuilt are not copied, so the copy builds its own.
  dest.mRelPos = mRelPos, dest.mRelRot = mRelRot, dest.mRelScale = mRelScale;
  dest.mFrozenPos = mFrozenPos, dest.mFrozenRot = mFrozenRot, dest.mFrozenScale = mFrozenScale;
  dest.mRenderMode = mRenderMode;
  dest.mUniqueIP = mUniqueIP;
  dest.mInput = mInput;
  if (moved) dest.SetDirty(Dirty::Matrix);
}

Bool BaseObject::WriteClassState(HyperFile& file) const {
  // The matrix is written beside its parts, because a shear cannot be rebuilt from them.
  // ReadClassState must keep to the same order.
  for (Vector const& v : {mLocal.offset, mLocal.xAxis, mLocal.yAxis, mLocal.zAxis, mRelPos, mRelRot, mRelScale,
                          mFrozenPos, mFrozenRot, mFrozenScale})
    if (!file.WriteVector(v)) return false;
  return file.WriteInt32(mRenderMode) && file.WriteInt32(mUniqueIP) && file.WriteBool(mInput);
}

Bool BaseObject::ReadClassState(HyperFile& file, Int32) {
  for (Vector* v : {&mLocal.offset, &mLocal.xAxis, &mLocal.yAxis, &mLocal.zAxis, &mRelPos, &mRelRot, &mRelScale,
                    &mFrozenPos, &mFrozenRot, &mFrozenScale})
    if (!file.ReadVector(v)) return false;
  // Goes straight into the members, without the setters and their counters. After a failure, the
  // values read so far remain.
  return file.ReadInt32(&mRenderMode) && file.ReadInt32(&mUniqueIP) && file.ReadBool(&mInput);
}

// The parameter as a member: 903 to 905 relative, 918 and 919 frozen.
struct ObjectVectorParameter {
  Int32 id;
  Vector (BaseObject::*get)() const;
  void (BaseObject::*set)(Vector const&);
};
// Goes through the public setters, so a parameter write updates the matrix and the counter as a
// direct call does, and an equal value does nothing.
static constexpr ObjectVectorParameter objectVectorParameters[] = {
    {ObjectId::Position, &BaseObject::GetRelPos, &BaseObject::SetRelPos},
    {ObjectId::Rotation, &BaseObject::GetRelRot, &BaseObject::SetRelRot},
    {ObjectId::Scale, &BaseObject::GetRelScale, &BaseObject::SetRelScale},
    {ObjectId::FrozenRotation, &BaseObject::GetFrozenRot, &BaseObject::SetFrozenRot},
    {ObjectId::FrozenScale, &BaseObject::GetFrozenScale, &BaseObject::SetFrozenScale},
};
static ObjectVectorParameter const* FindVectorParameter(DescID const& id) {
  for (ObjectVectorParameter const& parameter : objectVectorParameters)
    if (parameter.id == id[0].id) return &parameter;
  return nullptr;
}
static Float* VectorComponent(Vector& v, Int32 id) {
  return id == 1000 ? &v.x : id == 1001 ? &v.y : id == 1002 ? &v.z : nullptr;
}

Bool BaseObject::GetClassParameter(DescID const& id, GeData& value) const {
  ObjectVectorParameter const* parameter = FindVectorParameter(id);
  if (!parameter) return false;
  Vector v = (this->*parameter->get)();
  if (id.GetDepth() < 2) {
    value = v;
    return true;
  }
  Float const* component = VectorComponent(v, id[1].id);
  if (component) value = *component;
  // An unknown component counts as not handled, and `value` is left alone.
  return component != nullptr;
}

Bool BaseObject::SetClassParameter(DescID const& id, GeData const& value, Bool& changed) {
  ObjectVectorParameter const* parameter = FindVectorParameter(id);
  if (!parameter) return false;
  Vector const former = (this->*parameter->get)();
  // Starts from the present vector, so a single component leaves the other two: writing 5 to
  // component 1001 of (1,2,3) gives (1,5,3). An unknown component leaves the vector equal, so
  // `changed` is false although the id counts as handled.
  Vector v = former;
  if (id.GetDepth() < 2)
    v = value.GetVector();
  else if (Float* component = VectorComponent(v, id[1].id))
    *component = value.GetFloat();
  (this->*parameter->set)(v);
  changed = v != former;
  return true;
}

Int32 BaseObject::GetClassBranches(BranchEntry out[], Int32 max) const {
  // Static because the entry only points to the name, which must outlive this call.
  static String const name("Tags");
  if (max < 1) return 0;
  out[0] = {const_cast<GeListHead*>(&mTags), &name, NodeType::Tag, 0};
  return 1;
}

// Instances
Bool InstanceObject::IsMultiInstance() const { return Parameters(this).GetInt32(1002) == 2; }
Int32 InstanceObject::GetInstanceCount() const { return IsMultiInstance() ? mMatrices.GetCount() : 1; }
Matrix InstanceObject::GetInstanceMatrix(Int32 index) const {
  if (!IsMultiInstance()) return GetMg();
  // An index out of range gives the default matrix. In the single mode the index does not matter.
  return index >= 0 && index < mMatrices.GetCount() ? mMatrices.Read()[index] : Matrix();
}
Vector InstanceObject::GetInstanceColor(Int32 index) const {
  // There may be fewer colours than matrices; instances beyond the last colour are white.
  if (!IsMultiInstance() || index < 0 || index >= mColours.GetCount()) return {1, 1, 1};
  return mColours.Read()[index];
}
void InstanceObject::SetInstances(std::vector<Matrix> const& matrices, std::vector<Vector> const& colours) {
  if (!mMatrices.Assign(matrices) || !mColours.Assign(colours)) return;
  SetDirty(Dirty::Data);
}
void InstanceObject::CopyClassState(BaseList2D& node, COPYFLAGS flags, AliasTrans* trans) const {
  BaseObject::CopyClassState(node, flags, trans);
  static_cast<InstanceObject&>(node).mMatrices = mMatrices;
  static_cast<InstanceObject&>(node).mColours = mColours;
}
Bool InstanceObject::WriteClassState(HyperFile& file) const {
  // The base state comes first, then matrices, then colours, and the first failure stops the rest.
  // Reading follows the same order.
  return BaseObject::WriteClassState(file) && mMatrices.Write(file) && mColours.Write(file);
}
Bool InstanceObject::ReadClassState(HyperFile& file, Int32 level) {
  return BaseObject::ReadClassState(file, level) && mMatrices.Read(file) && mColours.Read(file);
}
