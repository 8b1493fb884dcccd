#pragma once

#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

struct TransformHierarchy;

/// The systems of the TransformChangeDispatch, as bits, that also hear of a write, and those that don't.
struct TransformWriteOptions
{
    uint64_t excludedSystems = 0;
    uint64_t addedSystems = 0; ///< when they watch the transform at all
};

/// One transform without its object: a slot of a hierarchy. Jobs work on these; scripts know the layout.
///
/// Reads and writes go straight to the hierarchy. Nothing here waits for its jobs: a job has the hierarchy to itself,
/// and the main thread gets its access from Transform::GetTransformAccess, which waits. World space is computed on the
/// way up to the root, each time.
///
/// Setters tell whether the value differs from the one before. Then those that watch the transform or its descendants
/// are marked, and the hierarchy must be queued: see TransformChangeDispatch.
struct TransformAccess
{
    TransformHierarchy* hierarchy; // not initialised
    uint32_t index;

    bool operator==(const TransformAccess&) const = default;

    Vector3f GetLocalPosition() const;
    Quaternionf GetLocalRotation() const;
    Vector3f GetLocalScale() const;

    Vector3f GetPosition() const;
    Quaternionf GetRotation() const;
    void GetPositionAndRotation(Vector3f& position, Quaternionf& rotation) const;
    /// The scale of vectors by the transform, as seen from the world rotation: diagonal, unless a parent's uneven scale
    /// shears.
    Matrix3x3f GetWorldScale() const;
    Matrix4x4f GetLocalToWorldMatrix() const;
    Matrix4x4f GetWorldToLocalMatrix() const;

    // Points move with the transform; vectors only turn and scale; directions turn and mirror, and keep their length.
    Vector3f TransformPoint(const Vector3f& point) const;
    Vector3f TransformVector(const Vector3f& vector) const;
    Vector3f TransformDirection(const Vector3f& direction) const;
    Vector3f InverseTransformPoint(const Vector3f& point) const;
    Vector3f InverseTransformVector(const Vector3f& vector) const;
    Vector3f InverseTransformDirection(const Vector3f& direction) const;

    bool SetLocalPosition(const Vector3f& position, const TransformWriteOptions& options = {}) const;
    bool SetLocalRotation(const Quaternionf& rotation, const TransformWriteOptions& options = {}) const;
    bool SetLocalScale(const Vector3f& scale, const TransformWriteOptions& options = {}) const;
    bool SetLocalPositionAndRotation(const Vector3f& position, const Quaternionf& rotation,
                                     const TransformWriteOptions& options = {}) const;
    bool SetPosition(const Vector3f& position, const TransformWriteOptions& options = {}) const;
    bool SetRotation(const Quaternionf& rotation, const TransformWriteOptions& options = {}) const;
    bool SetPositionAndRotation(const Vector3f& position, const Quaternionf& rotation,
                                const TransformWriteOptions& options = {}) const;
};
static_assert(sizeof(TransformAccess) == 16);

// These lead from world space into that of the transform. An axis without extent gives 0.
void InverseTransformPosition(const TransformAccess& transform, Vector3f& position);
void InverseTransformRotation(const TransformAccess& transform, Quaternionf& rotation);
void InverseTransformPositionAndRotation(const TransformAccess& transform, Vector3f& position, Quaternionf& rotation);
/// Calculates the whole matrix, with the last row.
void CalculateWorldToLocalMatrix(const TransformAccess& transform, Matrix4x4f& matrix);

/// Places the transform as another one was: `worldScale` is what GetWorldScale told there. Where a parent's scale
/// shears it comes as near as a scale can.
bool SetWorldPoseOfTransformAccess(const TransformAccess& transform, const Vector3f& position,
                                   const Quaternionf& rotation, const Matrix3x3f& worldScale);
