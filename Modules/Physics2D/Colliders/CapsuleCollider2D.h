#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"

/// The long axis of a capsule. Known to data and scripts by number.
enum CapsuleDirection2D : int32_t
{
    kVerticalCapsule = 0,
    kHorizontalCapsule = 1 ///< as is every other number
};

/// A box with both ends rounded to half circles. Where it is wider than long, it is a circle.
class CapsuleCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(CapsuleCollider2D, Collider2D, 70)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider2D::Collider2D;

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    const Vector2f& GetSize() const { return m_Size; } ///< with both ends
    void SetSize(const Vector2f& size);
    CapsuleDirection2D GetDirection() const { return m_Direction; }
    void SetDirection(CapsuleDirection2D direction);

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;

private:
    Vector2f m_Size{0.5F, 1};
    CapsuleDirection2D m_Direction = kVerticalCapsule;
};
