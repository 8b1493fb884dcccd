#pragma once

#include "Modules/Animation/Constraints/SingleValueConstraint.h"

/// Looks at its sources: an aim constraint for cameras, with an angle to which the head is tilted.
class LookAtConstraint final : public SingleValueConstraint
{
    DECLARE_NATIVE_CLASS(LookAtConstraint, IConstraint, 1183024399)
    DECLARE_OBJECT_TRANSFER()

public:
    LookAtConstraint(MemLabelId label, ObjectCreationMode mode) : SingleValueConstraint(label, mode) {}

    void Reset() override;
    void Describe(ConstraintComponentData& data) const override;

    float GetRoll() const { return m_Roll; } ///< in degrees
    void SetRoll(float roll) { Store(m_Roll, roll); }
    Vector3f GetUpVector() const; ///< follows from the roll
    PPtr<Transform> GetWorldUpObject() const { return m_WorldUpObject; }
    void SetWorldUpObject(PPtr<Transform> object) { StoreDependency(m_WorldUpObject, object); }
    /// Whether up is the direction of that object.
    bool GetUseUpObject() const { return m_UseUpObject; }
    void SetUseUpObject(bool use) { Store(m_UseUpObject, use); }

private:
    float m_Roll = 0;
    PPtr<Transform> m_WorldUpObject;
    bool m_UseUpObject = false;
};
