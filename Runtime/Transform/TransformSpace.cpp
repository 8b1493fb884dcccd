// A transform's values, in its parent's space and in the world.

#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionToEulerSIMD.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>
#include <cmath>

// --- In the parent's space ---

void Transform::GetLocalPositionAndRotation(Vector3f& position, Quaternionf& rotation) const
{
    const TransformAccess access = GetTransformAccess();
    position = access.GetLocalPosition();
    rotation = access.GetLocalRotation();
}

Vector3f Transform::GetLocalEulerAngles(RotationOrder order) const
{
    // The conversion gives radians. SetLocalEulerAngles needs the same order to get the same
    // rotation back.
    const Float4 euler = QuaternionToEulerSIMD(GetLocalRotation(), order) * kRadiansToDegrees;
    return Vector3f(euler[0], euler[1], euler[2]);
}

// Like the other setters here, it writes through the access, and the result of the write decides
// whether the hierarchy is queued.
void Transform::SetLocalPosition(const Vector3f& position)
{
    QueueHierarchyIf(GetTransformAccess().SetLocalPosition(position));
}

void Transform::SetLocalRotation(const Quaternionf& rotation)
{
    QueueHierarchyIf(GetTransformAccess().SetLocalRotation(rotation));
}

void Transform::SetLocalScale(const Vector3f& scale)
{
    QueueHierarchyIf(GetTransformAccess().SetLocalScale(scale));
}

void Transform::SetLocalPositionAndRotation(const Vector3f& position, const Quaternionf& rotation)
{
    QueueHierarchyIf(GetTransformAccess().SetLocalPositionAndRotation(position, rotation));
}

void Transform::SetLocalEulerAngles(const Vector3f& degrees, RotationOrder order)
{
    // Dividing turns degrees into radians: 90 / 57.2958 is about 1.5708.
    SetLocalRotation(EulerToQuaternion(degrees / kRadiansToDegrees, order));
}

/// The axis has length 1.
static Quaternionf AxisAngleToQuaternion(const Vector3f& axis, float angle)
{
    // A quaternion holds half the angle: a quarter turn about y gives (0, 0.707, 0, 0.707). With a
    // longer axis, the result would not have length 1.
    const Vector3f v = axis * std::sin(0.5F * angle);
    return Quaternionf(v.x, v.y, v.z, std::cos(0.5F * angle));
}

// The turn stands on the left, so it follows the present rotation and its axis is one of the
// parent's space. An axis shorter than about 0.003 changes nothing.
void Transform::RotateAroundLocal(const Vector3f& axis, float angle)
{
    if (SqrMagnitude(axis) > 0.00001F)
        SetLocalRotation(AxisAngleToQuaternion(Normalize(axis), angle) * GetLocalRotation());
}

// --- In the world ---

void Transform::GetPositionAndRotation(Vector3f& position, Quaternionf& rotation) const
{
    GetTransformAccess().GetPositionAndRotation(position, rotation);
}

Vector3f Transform::GetWorldScaleLossy() const
{
    // A turned child of an unevenly scaled parent is also sheared. That part lies off the diagonal
    // and is dropped, so the three numbers can't always rebuild the matrix.
    const Matrix3x3f scale = GetWorldScale();
    return Vector3f(scale.Get(0, 0), scale.Get(1, 1), scale.Get(2, 2));
}

uint8_t Transform::GetTransformType() const
{
    const TransformAccess access = GetTransformAccess();
    return access.hierarchy->GetCombinedTransformType(access.index);
}

void Transform::SetPosition(const Vector3f& position)
{
    QueueHierarchyIf(GetTransformAccess().SetPosition(position));
}

void Transform::SetRotation(const Quaternionf& rotation)
{
    QueueHierarchyIf(GetTransformAccess().SetRotation(rotation));
}

void Transform::SetPositionAndRotation(const Vector3f& position, const Quaternionf& rotation)
{
    QueueHierarchyIf(GetTransformAccess().SetPositionAndRotation(position, rotation));
}

/// Whether an ancestor leaves next to nothing of distances below it.
static bool IsFlattened(const TransformAccess& transform)
{
    constexpr float kNextToNothing = 0.001F;
    const TransformHierarchy& hierarchy = *transform.hierarchy;
    // Starts at the parent: the transform's own scale doesn't count, and without a parent the
    // answer is false. Each ancestor is judged by itself. One of scale (1, 0.0005, 1) is enough,
    // but two of 0.01 are not, though together they leave 0.0001.
    for (uint32_t i = hierarchy.parentIndices[transform.index]; i != TransformHierarchy::kNoIndex;
         i = hierarchy.parentIndices[i])
    {
        // Mirroring flattens nothing, so a scale of -1 has to count as 1.
        const Float4 scale = Abs(hierarchy.localTransforms[i].scale);
        if (std::min({scale[0], scale[1], scale[2]}) < kNextToNothing)
            return true;
    }
    return false;
}

// Below a flattened ancestor, the local position is moved by the difference instead of being
// worked out from the world. Say the parent has scale 0 and the local position is (2, 0, 0): asked
// for the place where it already is, the transform has no distance to move and keeps its 2, which
// the world position no longer tells. GetParent() isn't null on that path, since IsFlattened is
// false without a parent.
void Transform::SetPositionAndRotationExcluding(const Vector3f& position, const Quaternionf& rotation,
                                                uint64_t excludedSystems)
{
    const TransformAccess access = GetTransformAccess();
    const TransformWriteOptions options = {.excludedSystems = excludedSystems};
    if (!IsFlattened(access))
        return QueueHierarchyIf(access.SetPositionAndRotation(position, rotation, options));
    // The position doesn't tell the local one here. What hasn't moved keeps its own, for when the parent grows again.
    const Vector3f move = GetParent()->InverseTransformVector(position - GetPosition());
    const bool hasMoved = access.SetLocalPosition(GetLocalPosition() + move, options);
    const bool hasTurned = access.SetRotation(rotation, options);
    // Both writes are done by now. As operands of the ||, a first one that returned true would
    // skip the second.
    QueueHierarchyIf(hasMoved || hasTurned);
}

// Puts the point at localOffset on the position. For an unturned, unscaled transform at (1, 0, 0),
// the offset (0, 2, 0) and the target (5, 5, 5) give (5, 5, 5) - (1, 2, 0) + (1, 0, 0) = (5, 3,
// 5).
void Transform::SetPositionWithLocalOffset(const Vector3f& position, const Vector3f& localOffset)
{
    SetPosition(position - TransformPoint(localOffset) + GetPosition());
}

// Turns about an axis of the world, and sets no position. The limit is far lower than in
// RotateAroundLocal: a length just above 1e-15 still counts.
void Transform::RotateAround(const Vector3f& axis, float angle)
{
    if (SqrMagnitude(axis) > 1e-30F)
        SetRotation(AxisAngleToQuaternion(Normalize(axis), angle) * GetRotation());
}

void Transform::LookAt(const Vector3f& point, const Vector3f& up)
{
    const Vector3f forward = point - GetPosition();
    Quaternionf rotation;
    if (!LookRotationToQuaternion(forward, up, rotation))
    {
        // Forward and up gave no rotation, so the z axis is turned onto forward without regard to
        // up. Written as !(a > b), the test also returns on NaN, and the rotation stays as it was.
        const float distance = Magnitude(forward);
        if (!(distance > 0.00001F))
            return;
        rotation = FromToQuaternionNormalized(Vector3f::kZAxis, forward / distance);
    }
    SetRotation(rotation);
}

// --- From one into the other ---

Matrix4x4f Transform::GetLocalToWorldMatrixNoScale() const
{
    Vector3f position;
    Quaternionf rotation;
    GetPositionAndRotation(position, rotation);
    Matrix4x4f matrix;
    // Without scale, lengths are kept: a point 1 unit from the local origin ends up 1 unit from
    // the position.
    matrix.SetTR(position, rotation);
    return matrix;
}

// Undoes GetLocalToWorldMatrixNoScale, as it is made from the same position and rotation.
Matrix4x4f Transform::GetWorldToLocalMatrixNoScale() const
{
    Vector3f position;
    Quaternionf rotation;
    GetPositionAndRotation(position, rotation);
    Matrix4x4f matrix;
    matrix.SetTRInverse(position, rotation);
    return matrix;
}

/// Each element is read before its result is written.
template <class Convert>
static void ConvertEach(const Vector3f* in, int32_t count, Vector3f* out, Convert convert)
{
    // In and out may therefore be the same array. An out that begins further on within in would
    // overwrite elements before they are read. A count of 0 or less does nothing.
    for (int32_t i = 0; i < count; ++i)
        out[i] = convert(in[i]);
}

void Transform::TransformPoints(const Vector3f* points, int32_t count, Vector3f* out) const
{
    const Matrix4x4f matrix = GetLocalToWorldMatrix();
    ConvertEach(points, count, out, [&](const Vector3f& point) { return matrix.MultiplyPoint3(point); });
}

void Transform::TransformVectors(const Vector3f* vectors, int32_t count, Vector3f* out) const
{
    const TransformAccess access = GetTransformAccess();
    ConvertEach(vectors, count, out, [&](const Vector3f& vector) { return access.TransformVector(vector); });
}

void Transform::TransformDirections(const Vector3f* directions, int32_t count, Vector3f* out) const
{
    const TransformAccess access = GetTransformAccess();
    ConvertEach(directions, count, out,
                [&](const Vector3f& direction) { return access.TransformDirection(direction); });
}

void Transform::InverseTransformPoints(const Vector3f* points, int32_t count, Vector3f* out) const
{
    const Matrix4x4f matrix = GetWorldToLocalMatrix();
    ConvertEach(points, count, out, [&](const Vector3f& point) { return matrix.MultiplyPoint3(point); });
}

void Transform::InverseTransformVectors(const Vector3f* vectors, int32_t count, Vector3f* out) const
{
    const TransformAccess access = GetTransformAccess();
    ConvertEach(vectors, count, out, [&](const Vector3f& vector) { return access.InverseTransformVector(vector); });
}

void Transform::InverseTransformDirections(const Vector3f* directions, int32_t count, Vector3f* out) const
{
    const TransformAccess access = GetTransformAccess();
    ConvertEach(directions, count, out,
                [&](const Vector3f& direction) { return access.InverseTransformDirection(direction); });
}

// --- Whether it changed, for scripts ---

bool Transform::GetHasChanged() const
{
    const TransformAccess access = GetTransformAccess();
    // Reading leaves the bit as it is; SetHasChanged(false) takes it down.
    return access.hierarchy->changedMask[access.index] & GetHasChangedMask();
}

void Transform::SetHasChanged(bool hasChanged)
{
    const TransformAccess access = GetTransformAccess();
    access.hierarchy->SetChangedBits(access.index, GetHasChangedMask(), hasChanged);
}
