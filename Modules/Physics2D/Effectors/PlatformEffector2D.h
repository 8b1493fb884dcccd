#pragma once

#include "Modules/Physics2D/Effectors/Effector2D.h"

struct PlatformSettings2D
{
    void Limit();

    float rotationalOffset = 0; ///< of its upper side, in degrees
    bool useOneWay = true;
    bool useOneWayGrouping = false; ///< when one collider of a body passes through, all do
    float surfaceArc = 180;         ///< from where things land on it, around its upper side
    bool useSideFriction = false;
    bool useSideBounce = false;
    float sideArc = 1; ///< what counts as its left and right side
};

/// Makes platforms of its colliders: things jump through them from below, land on them from above, and don't stick to
/// their sides.
///
/// Whether something passes through is decided when it begins to touch, and holds until it has left. After a change of
/// the settings, everything is decided again.
class PlatformEffector2D final : public WithSettings2D<Effector2D, PlatformSettings2D>
{
    DECLARE_NATIVE_CLASS(PlatformEffector2D, Effector2D, 251)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;
    static void InitializeClass();

    bool IsForTriggers() const override { return false; }

protected:
    void Apply(float step) override;
    void ContactBegins(const EffectorContact2D& contact) override;
    void AdjustMaterials(const EffectorContact2D& contact) override;
    void SettingsChanged(const Settings&) override { RefreshColliders(); }
    void RefreshColliders() override;

private:
    bool FindUp(Vector2f& up) const;
    bool PassesThrough(const EffectorContact2D& contact) const;
    bool IsGroupPassing(const EffectorContact2D& contact) const;
};
