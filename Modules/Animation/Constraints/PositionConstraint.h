#pragma once

#include "Modules/Animation/Constraints/SingleValueConstraint.h"

/// Moves to where its sources are: to their middle, by their weights.
class PositionConstraint final : public SingleValueConstraint
{
    DECLARE_NATIVE_CLASS(PositionConstraint, IConstraint, 1818360608)
    DECLARE_OBJECT_TRANSFER()

public:
    PositionConstraint(MemLabelId label, ObjectCreationMode mode) : SingleValueConstraint(label, mode) {}

    void ResetFromComponents() override;
    void Describe(ConstraintComponentData& data) const override;
};
