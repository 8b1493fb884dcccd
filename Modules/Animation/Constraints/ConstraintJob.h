#pragma once

#include "Modules/Animation/Data/Xform.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Transform/TransformAccess.h"

class IConstraint;
class Transform;

// The settings and transforms of constraints, as plain data for jobs: no job reads a component.

enum ConstraintKind : int32_t
{
    kPositionConstraint = 1,
    kRotationConstraint = 2,
    kScaleConstraint = 3,
    kParentConstraint = 4,
    kAimConstraint = 6, ///< look-at constraints, too
};

/// The ways in which a constraint that aims finds what is up.
enum ConstraintWorldUp : int32_t
{
    kWorldUpIsUp = 0,
    kWorldUpIsTowardsObject = 1, ///< without an object, towards the world's origin
    kWorldUpTurnsWithObject = 2, ///< the world-up vector, as the object sees it
    kWorldUpIsVector = 3,
    kWorldUpIsNone = 4, ///< the transform turns no further than the aim needs
};

/// Axes are bits: x is 1, y is 2, z is 4; the others keep their local values.
struct ConstraintComponentData
{
    ConstraintKind kind{};
    float weight = 1;
    TransformAccess constrainedTransform;
    uint32_t firstSource = 0;
    uint32_t sourceCount = 0;

    Vector3f translationAtRest = Vector3f::kZero;
    Float4 rotationAtRest = kIdentityRotation;
    Vector3f scaleAtRest = Vector3f::kOne;
    Vector3f translationOffset = Vector3f::kZero;
    Float4 rotationOffset = kIdentityRotation;
    Vector3f scaleOffset = Vector3f::kOne;
    uint32_t translationAxes = 0;
    uint32_t rotationAxes = 0;
    uint32_t scaleAxes = 0;

    // Only constraints that aim use these.
    Vector3f aimVector = Vector3f::kZAxis;
    Vector3f upVector = Vector3f::kYAxis;
    Vector3f worldUpVector = Vector3f::kYAxis;
    PPtr<Transform> worldUpReference;
    TransformAccess worldUpObject{}; ///< of the reference, or no hierarchy
    int32_t worldUpType = kWorldUpIsUp;
};

struct ConstraintSourceData
{
    TransformAccess transform;
    uint32_t index; ///< of the source, among the constraint's
    float weight = 0;

    // Only parent constraints use these.
    Vector3f translationOffset = Vector3f::kZero;
    Float4 rotationOffset = kIdentityRotation;
};

/// Tells which local values a result has.
enum ConstraintResultMask : uint32_t
{
    kConstrainsPosition = 1,
    kConstrainsRotation = 2,
    kConstrainsScale = 4,
};

/// Constraints with all that they need, which is kept from frame to frame:
///
///     for (const IConstraint* constraint : all)
///         job.Add(*constraint);
///     ...
///     job.CompleteJobs();
///     job.Run(0, 3);      // those that don't depend on each other
///     job.Run(3, 5);
///
/// It must be filled again when a transform moves to another place in the hierarchy or is destroyed, and when a
/// constraint gets other sources. Main thread only; most of the work is shared among threads. Nobody may write
/// transforms meanwhile.
class ConstraintJobData
{
public:
    void Clear();
    /// Adds a constraint. Sources that are gone are left out.
    void Add(const IConstraint& constraint);
    /// Reads a constraint's settings again. Not for another transform or other sources: see above.
    void Refresh(size_t index, const IConstraint& constraint);
    /// Whether there is a transform by now that a constraint named in vain.
    bool HasFoundMissing() const;

    /// Calls visit(TransformAccess) for all that is read or written, some more than once.
    template <class Visit>
    void ForEachTransform(Visit visit) const
    {
        for (const ConstraintComponentData& item : m_Items)
        {
            visit(item.constrainedTransform);
            if (item.worldUpObject.hierarchy)
                visit(item.worldUpObject);
        }
        for (const ConstraintSourceData& source : m_Sources)
            visit(source.transform);
    }

    /// Waits for jobs that work on the transforms. Call it before anything runs.
    void CompleteJobs() const;
    void Run(size_t first, size_t end);

private:
    const Transform* Find(PPtr<Transform> reference);
    void Compute(size_t first, size_t end);
    void Apply(size_t first, size_t end) const;

    dynamic_array<ConstraintComponentData> m_Items;
    dynamic_array<ConstraintSourceData> m_Sources; // of all items
    dynamic_array<xform> m_Results;
    dynamic_array<uint32_t> m_ResultMasks;
    dynamic_array<PPtr<Transform>> m_Missing;
};
