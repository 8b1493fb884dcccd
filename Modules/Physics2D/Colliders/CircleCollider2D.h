#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"

/// A circle. It stays one when its game object is stretched, and grows with the larger side.
class CircleCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(CircleCollider2D, Collider2D, 58)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider2D::Collider2D;

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    float GetRadius() const { return m_Radius; }
    void SetRadius(float radius);

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;

private:
    float m_Radius = 0.5F;
};
