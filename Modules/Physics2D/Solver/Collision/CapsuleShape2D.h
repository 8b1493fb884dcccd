#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

/// All points within `radius` of a segment.
class CapsuleShape2D final : public Shape2D
{
public:
    CapsuleShape2D() : CapsuleShape2D(Vector2f::kZero, Vector2f::kZero, 0) {}
    CapsuleShape2D(const Vector2f& a, const Vector2f& b, float capsuleRadius)
        : Shape2D(kCapsule, capsuleRadius), vertex1(a), vertex2(b)
    {
    }

    /// Sets the capsule. `length` is that of its segment: the capsule is longer by twice the radius. The angle turns it
    /// about its centre.
    void SetHorizontal(float capsuleRadius, float length, const Vector2f& center = Vector2f::kZero, float angle = 0);
    void SetVertical(float capsuleRadius, float length, const Vector2f& center = Vector2f::kZero, float angle = 0);
    void SetSegment(const Vector2f& a, const Vector2f& b, float capsuleRadius);

    Shape2D* Clone(BlockAllocator2D& allocator) const override;
    bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const override;
    bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                 int32_t childIndex) const override;
    AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const override;
    MassData2D ComputeMass(float density) const override;

    Vector2f vertex1;
    Vector2f vertex2;
};
