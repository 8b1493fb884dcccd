#pragma once

#include "Modules/Physics2D/Effectors/Effector2D.h"

struct SurfaceSettings2D
{
    void Limit();

    float speed = 1; ///< clockwise around its colliders
    float speedVariation = 0;
    float forceScale = 0.1F;      ///< the part of the missing speed that each step adds
    bool useContactForce = false; ///< pushes things where they touch it, so that they may tip over
    bool useFriction = true;
    bool useBounce = true;
};

/// A conveyor belt: carries along what lies on its colliders.
class SurfaceEffector2D final : public WithSettings2D<Effector2D, SurfaceSettings2D>
{
    DECLARE_NATIVE_CLASS(SurfaceEffector2D, Effector2D, 252)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;

    bool IsForTriggers() const override { return false; }

protected:
    void Apply(float step) override;
    void AdjustMaterials(const EffectorContact2D& contact) override;
    void SettingsChanged(const Settings& old) override;

private:
    EffectorRandom2D m_Random;
};
