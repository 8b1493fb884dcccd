#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

class CircleShape2D final : public Shape2D
{
public:
    explicit CircleShape2D(float circleRadius = 0, const Vector2f& circleCenter = Vector2f::kZero)
        : Shape2D(kCircle, circleRadius), center(circleCenter)
    {
    }

    Shape2D* Clone(BlockAllocator2D& allocator) const override;
    bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const override;
    bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                 int32_t childIndex) const override;
    AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const override;
    MassData2D ComputeMass(float density) const override;

    Vector2f center;
};
