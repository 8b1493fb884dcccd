#pragma once

#include "Modules/Animation/Constraints/SingleValueConstraint.h"

/// Turns as its sources do. Of several, each pulls the result of those before it towards itself.
class RotationConstraint final : public SingleValueConstraint
{
    DECLARE_NATIVE_CLASS(RotationConstraint, IConstraint, 1818360609)
    DECLARE_OBJECT_TRANSFER()

public:
    RotationConstraint(MemLabelId label, ObjectCreationMode mode) : SingleValueConstraint(label, mode) {}

    void ResetFromComponents() override;
    void Describe(ConstraintComponentData& data) const override;
};
