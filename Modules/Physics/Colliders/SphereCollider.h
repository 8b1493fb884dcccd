#pragma once

#include "Modules/Physics/Colliders/Collider.h"

/// A sphere. Under an uneven scale, it is as large as the longest axis makes it.
class SphereCollider final : public Collider
{
    DECLARE_NATIVE_CLASS(SphereCollider, Collider, 135)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void Create(const Component* ignoredBody) override;
    void ScaleChanged() override;

    float GetRadius() const { return m_Radius; }
    void SetRadius(float radius);
    Vector3f GetCenter() const override { return m_Center; }
    void SetCenter(const Vector3f& center);

    // These are in the world.
    float CalculateWorldRadius(const Vector3f& scale) const;
    float GetWorldRadius() const;

private:
    float m_Radius = 0.5F;
    Vector3f m_Center = Vector3f::kZero;
};
