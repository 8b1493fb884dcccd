/*
 * Turns the local position, rotation and scale stored in a hierarchy into world space and back,
 * and writes new values into a transform's slot. World values are worked out anew from the parent
 * indices: reads go from the transform up to the root, while points, vectors and rotations go back
 * into local space from the root down, as the outermost level has to be undone first. World
 * setters take their argument into the parent's space and pass it to the local setters, which
 * store it, compare it with the old value and mark the subtree.
 */
#include "Runtime/Transform/TransformAccess.h"

#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchy.h"

using namespace TransformMath;

namespace
{
constexpr uint32_t kNoIndex = TransformHierarchy::kNoIndex;

Vector3f ToVector(Float4 v)
{
    return Vector3f(v[0], v[1], v[2]);
}
Quaternionf ToQuaternion(Float4 q)
{
    return Quaternionf(q[0], q[1], q[2], q[3]);
}
Float4 FromVector(const Vector3f& v)
{
    return LoadFloat3(v.GetPtr());
}
Float4 FromQuaternion(const Quaternionf& q)
{
    return LoadFloat4(q.GetPtr());
}

/// A 3x3 matrix by its columns, and where it puts the origin.
struct Affine
{
    Float4 x, y, z, position;

    // Weighs the three columns by the first three lanes of `v`. The position takes no part, so
    // this suits vectors; a point needs `position` added, as operator* does.
    Float4 MultiplyVector(Float4 v) const
    {
        return x * Swizzle<0, 0, 0, 0>(v) + (y * Swizzle<1, 1, 1, 1>(v) + z * Swizzle<2, 2, 2, 2>(v));
    }
};

// Applies `b` first and then `a`, so a parent stands to the left of its child.
inline Affine operator*(const Affine& a, const Affine& b)
{
    return {a.MultiplyVector(b.x), a.MultiplyVector(b.y), a.MultiplyVector(b.z),
            a.MultiplyVector(b.position) + a.position};
}

inline Affine RotationToAffine(Float4 q)
{
    return {Rotate(q, Float4{1, 0, 0, 0}), Rotate(q, Float4{0, 1, 0, 0}), Rotate(q, Float4{0, 0, 1, 0}), Float4{}};
}

// Scales first and rotates second, so each axis of the rotation is stretched by its own scale.
// With a scale of (2, 1, 1) only the x column doubles.
inline Affine ToAffine(const LocalTransform& local)
{
    const Affine rotation = RotationToAffine(local.rotation);
    return {rotation.x * Swizzle<0, 0, 0, 0>(local.scale), rotation.y * Swizzle<1, 1, 1, 1>(local.scale),
            rotation.z * Swizzle<2, 2, 2, 2>(local.scale), local.position};
}

// Undoes ToAffine in reverse order. The scale now comes after the rotation and acts on the rows,
// so the columns take the whole scale vector and not one lane of it.
inline Affine ToInverseAffine(const LocalTransform& local)
{
    const Float4 scale = InvertScale(local.scale);
    const Affine rotation = RotationToAffine(Conjugate(local.rotation));
    Affine inverse = {rotation.x * scale, rotation.y * scale, rotation.z * scale, Float4{}};
    // The stored position has to land on the origin. With position (3, 0, 0), scale 2 and no
    // rotation this gives -1.5 in x, and a point at x = 5 goes to 5 * 0.5 - 1.5 = 1, which is (5 -
    // 3) / 2.
    inverse.position = -inverse.MultiplyVector(local.position);
    return inverse;
}

Matrix3x3f ToMatrix3x3(const Affine& affine)
{
    Matrix3x3f matrix;
    matrix.SetBasis(ToVector(affine.x), ToVector(affine.y), ToVector(affine.z));
    return matrix;
}

// Writes column after column. In Shuffle, 4 and 7 pick the first and last lane of `lastRow`: a 0
// goes below the axes and the 1 below the position, whatever the fourth lanes of the affine hold.
Matrix4x4f ToMatrix4x4(const Affine& affine)
{
    const Float4 lastRow = {0, 0, 0, 1};
    Matrix4x4f matrix;
    StoreFloat4(matrix.GetPtr(), Shuffle<0, 1, 2, 4>(affine.x, lastRow));
    StoreFloat4(matrix.GetPtr() + 4, Shuffle<0, 1, 2, 4>(affine.y, lastRow));
    StoreFloat4(matrix.GetPtr() + 8, Shuffle<0, 1, 2, 4>(affine.z, lastRow));
    StoreFloat4(matrix.GetPtr() + 12, Shuffle<0, 1, 2, 7>(affine.position, lastRow));
    return matrix;
}

const LocalTransform& GetLocal(const TransformAccess& transform)
{
    return transform.hierarchy->localTransforms[transform.index];
}

/// Goes from the parent up to the root.
template <class Visit>
void ForEachAncestor(const TransformAccess& transform, Visit visit)
{
    const TransformHierarchy& hierarchy = *transform.hierarchy;
    for (uint32_t i = hierarchy.parentIndices[transform.index]; i != kNoIndex; i = hierarchy.parentIndices[i])
        visit(hierarchy.localTransforms[i]);
}

/// Goes from the root down to the transform itself.
template <class Visit>
void ForEachFromRoot(const TransformHierarchy& hierarchy, uint32_t index, Visit& visit)
{
    // Parent indices only lead upwards, so the way is noted first and then walked backwards,
    // without an allocation.
    constexpr uint32_t kLevels = 32;
    uint32_t way[kLevels];
    uint32_t count = 0;
    for (; index != kNoIndex && count < kLevels; index = hierarchy.parentIndices[index])
        way[count++] = index;
    // Levels above the noted ones are visited first, by a call with an array of its own. At a
    // depth of 40 this call holds the lowest 32, and the inner one visits the upper 8 before they
    // follow.
    if (index != kNoIndex)
        ForEachFromRoot(hierarchy, index, visit);
    while (count != 0)
        visit(hierarchy.localTransforms[way[--count]]);
}

// Ancestors are multiplied on the left, as they act after what is below them. The result also
// carries the world position, which GetLocalToWorldMatrix needs and SeenFromRotation drops.
Affine GetRotationAndScaleAffine(const TransformAccess& transform)
{
    Affine matrix = ToAffine(GetLocal(transform));
    ForEachAncestor(transform, [&](const LocalTransform& ancestor) { matrix = ToAffine(ancestor) * matrix; });
    return matrix;
}

/// The transposed rotation times the matrix.
Matrix3x3f SeenFromRotation(const Quaternionf& rotation, const Affine& matrix)
{
    const Float4 inverse = Conjugate(FromQuaternion(rotation));
    return ToMatrix3x3({Rotate(inverse, matrix.x), Rotate(inverse, matrix.y), Rotate(inverse, matrix.z), Float4{}});
}

// The fourth lane counts only for quaternions. Writing NaN over NaN is a change each time, while
// -0 over 0 is none.
bool Differs(Float4 a, Float4 b, bool withFourth)
{
    const Int4 differs = a != b; // so does NaN from itself
    return differs[0] | differs[1] | differs[2] | (withFourth ? differs[3] : 0);
}

uint64_t SystemsFor(uint32_t interests)
{
    return TransformChangeDispatch::Get().GetSystemMaskForInterests(interests);
}

/// Children turn with their parent, and move with its rotation and scale.
void MarkChanged(const TransformAccess& transform, uint64_t selfMask, uint64_t descendantMask,
                 const TransformWriteOptions& options)
{
    // The added systems are put in after the excluded ones are taken out, so a system that is in
    // both sets gets marked. They go into both masks, whichever value has changed.
    transform.hierarchy->MarkSubtreeChanged(transform.index,
                                            (selfMask & ~options.excludedSystems) | options.addedSystems,
                                            (descendantMask & ~options.excludedSystems) | options.addedSystems);
}
} // namespace

// --- Reading ---

Vector3f TransformAccess::GetLocalPosition() const
{
    return ToVector(GetLocal(*this).position);
}

Quaternionf TransformAccess::GetLocalRotation() const
{
    return ToQuaternion(GetLocal(*this).rotation);
}

Vector3f TransformAccess::GetLocalScale() const
{
    return ToVector(GetLocal(*this).scale);
}

// An ancestor scales, then rotates, then moves the position found so far. With a parent at (1, 0,
// 0), scale 2 and no rotation, a local x of 3 becomes 1 + 2 * 3 = 7.
Vector3f TransformAccess::GetPosition() const
{
    Float4 position = GetLocal(*this).position;
    ForEachAncestor(*this, [&](const LocalTransform& ancestor)
                    { position = ancestor.position + Rotate(ancestor.rotation, ancestor.scale * position); });
    return ToVector(position);
}

// The scales of the ancestors come in through MirrorRotation, before the ancestor's rotation. The
// transform's own scale takes no part, so SetLocalScale needn't mark its own rotation.
Quaternionf TransformAccess::GetRotation() const
{
    Float4 rotation = GetLocal(*this).rotation;
    ForEachAncestor(*this, [&](const LocalTransform& ancestor)
                    { rotation = MultiplyQuaternions(ancestor.rotation, MirrorRotation(rotation, ancestor.scale)); });
    return ToQuaternion(rotation);
}

void TransformAccess::GetPositionAndRotation(Vector3f& outPosition, Quaternionf& outRotation) const
{
    Float4 position = GetLocal(*this).position;
    Float4 rotation = GetLocal(*this).rotation;
    ForEachAncestor(*this,
                    [&](const LocalTransform& ancestor)
                    {
                        position = ancestor.position + Rotate(ancestor.rotation, ancestor.scale * position);
                        rotation = MultiplyQuaternions(ancestor.rotation, MirrorRotation(rotation, ancestor.scale));
                    });
    outPosition = ToVector(position);
    outRotation = ToQuaternion(rotation);
}

// Takes the world rotation out of the whole matrix again, which leaves scale and shear. Without
// rotations, a scale of 2 at the parent and 3 here gives 6 on the diagonal.
Matrix3x3f TransformAccess::GetWorldScale() const
{
    return SeenFromRotation(GetRotation(), GetRotationAndScaleAffine(*this));
}

Matrix4x4f TransformAccess::GetLocalToWorldMatrix() const
{
    return ToMatrix4x4(GetRotationAndScaleAffine(*this));
}

Matrix4x4f TransformAccess::GetWorldToLocalMatrix() const
{
    Matrix4x4f matrix;
    CalculateWorldToLocalMatrix(*this, matrix);
    return matrix;
}

// The inverse of parent times child is the child's inverse times the parent's. So the ancestors
// are multiplied on the right here, and the walk can still go upwards.
void CalculateWorldToLocalMatrix(const TransformAccess& transform, Matrix4x4f& matrix)
{
    Affine inverse = ToInverseAffine(GetLocal(transform));
    ForEachAncestor(transform, [&](const LocalTransform& ancestor) { inverse = inverse * ToInverseAffine(ancestor); });
    matrix = ToMatrix4x4(inverse);
}

// --- From local into world space ---

Vector3f TransformAccess::TransformPoint(const Vector3f& point) const
{
    const auto step = [](const LocalTransform& level, Float4 p)
    { return level.position + Rotate(level.rotation, level.scale * p); };
    Float4 p = step(GetLocal(*this), FromVector(point));
    ForEachAncestor(*this, [&](const LocalTransform& ancestor) { p = step(ancestor, p); });
    return ToVector(p);
}

Vector3f TransformAccess::TransformVector(const Vector3f& vector) const
{
    Float4 v = Rotate(GetLocal(*this).rotation, GetLocal(*this).scale * FromVector(vector));
    ForEachAncestor(*this, [&](const LocalTransform& ancestor) { v = Rotate(ancestor.rotation, ancestor.scale * v); });
    return ToVector(v);
}

Vector3f TransformAccess::TransformDirection(const Vector3f& direction) const
{
    Float4 d = Rotate(GetLocal(*this).rotation, FromVector(direction)); // its own scale does not mirror it
    ForEachAncestor(*this, [&](const LocalTransform& ancestor)
                    { d = Rotate(ancestor.rotation, MirrorDirection(d, ancestor.scale)); });
    return ToVector(d);
}

// --- From world into local space ---

static Float4 InversePoint(const LocalTransform& level, Float4 p)
{
    return InvertScale(level.scale) * Rotate(Conjugate(level.rotation), p - level.position);
}

// The mirroring comes last because GetRotation does it first.
static Float4 InverseRotation(const LocalTransform& level, Float4 q)
{
    return MirrorRotation(MultiplyQuaternions(Conjugate(level.rotation), q), level.scale);
}

// Undoes the transform's own level too, so the result is in the space of its children. That is why
// SetPosition passes the parent: a local position is given in the parent's space.
void InverseTransformPosition(const TransformAccess& transform, Vector3f& position)
{
    Float4 p = FromVector(position);
    const auto step = [&](const LocalTransform& level) { p = InversePoint(level, p); };
    ForEachFromRoot(*transform.hierarchy, transform.index, step);
    position = ToVector(p);
}

void InverseTransformRotation(const TransformAccess& transform, Quaternionf& rotation)
{
    Float4 q = FromQuaternion(rotation);
    const auto step = [&](const LocalTransform& level) { q = InverseRotation(level, q); };
    ForEachFromRoot(*transform.hierarchy, transform.index, step);
    rotation = ToQuaternion(q);
}

void InverseTransformPositionAndRotation(const TransformAccess& transform, Vector3f& position, Quaternionf& rotation)
{
    Float4 p = FromVector(position);
    Float4 q = FromQuaternion(rotation);
    const auto step = [&](const LocalTransform& level)
    {
        p = InversePoint(level, p);
        q = InverseRotation(level, q);
    };
    ForEachFromRoot(*transform.hierarchy, transform.index, step);
    position = ToVector(p);
    rotation = ToQuaternion(q);
}

Vector3f TransformAccess::InverseTransformPoint(const Vector3f& point) const
{
    Vector3f result = point;
    InverseTransformPosition(*this, result);
    return result;
}

Vector3f TransformAccess::InverseTransformVector(const Vector3f& vector) const
{
    Float4 v = FromVector(vector);
    const auto step = [&](const LocalTransform& level)
    { v = InvertScale(level.scale) * Rotate(Conjugate(level.rotation), v); };
    ForEachFromRoot(*hierarchy, index, step);
    return ToVector(v);
}

Vector3f TransformAccess::InverseTransformDirection(const Vector3f& direction) const
{
    Float4 d = FromVector(direction);
    const auto step = [&](const LocalTransform& level)
    { d = MirrorDirection(Rotate(Conjugate(level.rotation), d), level.scale); };
    // The transform's own level is handled apart, because TransformDirection leaves out its scale:
    // mirroring by it here would break the way there and back.
    const uint32_t parent = hierarchy->parentIndices[index];
    if (parent != kNoIndex)
        ForEachFromRoot(*hierarchy, parent, step);
    return ToVector(Rotate(Conjugate(GetLocal(*this).rotation), d));
}

// --- Writing ---

bool TransformAccess::SetLocalPosition(const Vector3f& position, const TransformWriteOptions& options) const
{
    Float4& stored = hierarchy->localTransforms[index].position;
    const Float4 previous = stored;
    stored = FromVector(position);
    if (!Differs(previous, stored, false))
        return false;
    MarkChanged(*this, SystemsFor(kInterestLocalPosition | kInterestGlobalPosition),
                SystemsFor(kInterestGlobalPosition), options);
    return true;
}

bool TransformAccess::SetLocalRotation(const Quaternionf& rotation, const TransformWriteOptions& options) const
{
    Float4& stored = hierarchy->localTransforms[index].rotation;
    const Float4 previous = stored;
    // Normalised before the comparison, so what counts is the value as it is stored, not as it was
    // passed.
    stored = NormalizeRotation(FromQuaternion(rotation));
    if (!Differs(previous, stored, true))
        return false;
    MarkChanged(*this, SystemsFor(kInterestLocalRotation | kInterestGlobalRotation),
                SystemsFor(kInterestGlobalPosition | kInterestGlobalRotation), options);
    return true;
}

bool TransformAccess::SetLocalScale(const Vector3f& scale, const TransformWriteOptions& options) const
{
    Float4& stored = hierarchy->localTransforms[index].scale;
    const Float4 previous = stored;
    stored = FromVector(scale);
    if (!Differs(previous, stored, false))
        return false;
    hierarchy->UpdateTransformType(index);
    // The transform's own position and rotation don't depend on its scale, so only the scale is
    // marked for itself. Below it, positions, mirrored rotations and scales can all change.
    MarkChanged(*this, SystemsFor(kInterestLocalScale | kInterestGlobalScale), SystemsFor(kInterestGlobalTRS), options);
    return true;
}

bool TransformAccess::SetLocalPositionAndRotation(const Vector3f& position, const Quaternionf& rotation,
                                                  const TransformWriteOptions& options) const
{
    LocalTransform& stored = hierarchy->localTransforms[index];
    const LocalTransform previous = stored;
    stored.position = FromVector(position);
    stored.rotation = NormalizeRotation(FromQuaternion(rotation));

    // Both changes are gathered in one pair of masks, so the subtree is marked once and not twice.
    // A part that stayed the same adds no systems.
    uint64_t selfMask = 0, descendantMask = 0;
    const bool moved = Differs(previous.position, stored.position, false);
    const bool turned = Differs(previous.rotation, stored.rotation, true);
    if (moved)
    {
        selfMask |= SystemsFor(kInterestLocalPosition | kInterestGlobalPosition);
        descendantMask |= SystemsFor(kInterestGlobalPosition);
    }
    if (turned)
    {
        selfMask |= SystemsFor(kInterestLocalRotation | kInterestGlobalRotation);
        descendantMask |= SystemsFor(kInterestGlobalPosition | kInterestGlobalRotation);
    }
    if (!moved && !turned)
        return false;
    MarkChanged(*this, selfMask, descendantMask, options);
    return true;
}

bool TransformAccess::SetPosition(const Vector3f& position, const TransformWriteOptions& options) const
{
    Vector3f local = position;
    // The root has index 0 and no parent, so its world position is its local one. Otherwise the
    // parent's space is needed: with an unrotated parent at x = 1 and scale 2, a world x of 7 is
    // stored as (7 - 1) / 2 = 3.
    if (index != 0)
        InverseTransformPosition({hierarchy, hierarchy->parentIndices[index]}, local);
    return SetLocalPosition(local, options);
}

bool TransformAccess::SetRotation(const Quaternionf& rotation, const TransformWriteOptions& options) const
{
    Quaternionf local = rotation;
    if (index != 0)
        InverseTransformRotation({hierarchy, hierarchy->parentIndices[index]}, local);
    return SetLocalRotation(local, options);
}

bool TransformAccess::SetPositionAndRotation(const Vector3f& position, const Quaternionf& rotation,
                                             const TransformWriteOptions& options) const
{
    Vector3f localPosition = position;
    Quaternionf localRotation = rotation;
    if (index != 0)
        InverseTransformPositionAndRotation({hierarchy, hierarchy->parentIndices[index]}, localPosition, localRotation);
    return SetLocalPositionAndRotation(localPosition, localRotation, options);
}

bool SetWorldPoseOfTransformAccess(const TransformAccess& transform, const Vector3f& position,
                                   const Quaternionf& rotation, const Matrix3x3f& worldScale)
{
    // Has to come before the scale, which is worked out below from the new local rotation.
    const bool moved = transform.SetPositionAndRotation(position, rotation);
    // Only the diagonal is used: shear can't be held by a local scale.
    Float4 scale = {worldScale.Get(0, 0), worldScale.Get(1, 1), worldScale.Get(2, 2), 0.0F};
    if (transform.index != 0)
    {
        // The scale that there would be if the local one were 1.
        const TransformAccess parent = {transform.hierarchy, transform.hierarchy->parentIndices[transform.index]};
        const Affine inParent = GetRotationAndScaleAffine(parent) * RotationToAffine(GetLocal(transform).rotation);
        // Seen from the wanted world rotation, the diagonal tells how much scale the parents
        // already give along the transform's axes.
        const Matrix3x3f inherited = SeenFromRotation(rotation, inParent);
        // The local scale is what remains after the parents' share, axis by axis. With 2 inherited
        // and 6 wanted, the inverse is 0.5 and the local scale becomes 3.
        const Float4 inverse = InvertScale(Float4{inherited.Get(0, 0), inherited.Get(1, 1), inherited.Get(2, 2), 0.0F});
        // Below a flat parent, all sizes look the same: the transform keeps its scale until the parent grows.
        scale = inverse == 0.0F ? GetLocal(transform).scale : scale * inverse;
    }
    // Kept out of the `||` below, which would skip the write once the transform has moved.
    const bool scaled = transform.SetLocalScale(ToVector(scale));
    return moved || scaled;
}
