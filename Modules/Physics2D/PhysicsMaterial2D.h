#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// The friction and the bounciness of a surface in 2D.
///
/// A collider has its own, or that of its body, or the project's default. What touches has the friction of both,
/// multiplied and rooted, and the higher bounciness. Main thread only.
class PhysicsMaterial2D final : public NamedObject
{
    DECLARE_NATIVE_CLASS(PhysicsMaterial2D, NamedObject, 62)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void Reset() override;
    void CheckConsistency() override;

    float GetFriction() const { return m_Friction; }
    float GetBounciness() const { return m_Bounciness; }
    // Both values are kept between 0 and 100000. Colliders follow when they, or their body, get their material again.
    void SetFriction(float friction);
    void SetBounciness(float bounciness);

private:
    float m_Friction = 0.4F;
    float m_Bounciness = 0;
};
