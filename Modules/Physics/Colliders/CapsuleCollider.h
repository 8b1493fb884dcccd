#pragma once

#include "Modules/Physics/Colliders/Collider.h"

/// A capsule as scripts describe it: the height is that of the cylinder alone.
struct CapsuleExtents
{
    float radius;
    float height;
};

/// A capsule along one axis of its game object. Under an uneven scale, it stays round.
class CapsuleCollider final : public Collider
{
    DECLARE_NATIVE_CLASS(CapsuleCollider, Collider, 136)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void Create(const Component* ignoredBody) override;
    void ScaleChanged() override;
    Quaternionf GetShapeRotation() const override;

    float GetRadius() const { return m_Radius; }
    void SetRadius(float radius);
    float GetHeight() const { return m_Height; } ///< with both caps
    void SetHeight(float height);
    int32_t GetDirection() const { return m_Direction; } ///< its axis: 0 x, 1 y, 2 z. Others count as x
    /// Sets the axis. The shape turns, and keeps its sizes until the next change of these or of the scale.
    void SetDirection(int32_t direction);
    Vector3f GetCenter() const override { return m_Center; }
    void SetCenter(const Vector3f& center);

    // These are in the world.
    CapsuleExtents CalculateGlobalExtents(const Vector3f& scale) const;
    CapsuleExtents GetGlobalExtents() const;
    Matrix4x4f CalculateTransform() const; ///< where the shape is

private:
    physx::PxCapsuleGeometry BuildGeometry() const;

    float m_Radius = 0.5F;
    float m_Height = 1;
    int32_t m_Direction = 1;
    Vector3f m_Center = Vector3f::kZero;
};
