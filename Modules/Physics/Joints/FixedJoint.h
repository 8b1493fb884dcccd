#pragma once

#include "Modules/Physics/Joints/Joint.h"

/// Glues two bodies together, where their origins are.
class FixedJoint final : public Joint
{
    DECLARE_NATIVE_CLASS(FixedJoint, Joint, 138)
    DECLARE_OBJECT_TRANSFER()

public:
    using Joint::Joint;

    void Reset() override;

private:
    PxJoint* CreatePhysXJoint(const Actors& actors) override;
    void ApplySettings() override {}
    bool LocksTurns() const override { return true; }
};
