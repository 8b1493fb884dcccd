#pragma once

#include "Modules/Animation/Constraints/SingleValueConstraint.h"

/// Makes its transform as large as its sources are in the world: among 1 and 4, that is 2.
class ScaleConstraint final : public SingleValueConstraint
{
    DECLARE_NATIVE_CLASS(ScaleConstraint, IConstraint, 1818360610)
    DECLARE_OBJECT_TRANSFER()

public:
    ScaleConstraint(MemLabelId label, ObjectCreationMode mode) : SingleValueConstraint(label, mode, Vector3f::kOne) {}

    void ResetFromComponents() override;
    void Describe(ConstraintComponentData& data) const override;
};
