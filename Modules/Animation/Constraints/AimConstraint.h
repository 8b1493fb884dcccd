#pragma once

#include "Modules/Animation/Constraints/SingleValueConstraint.h"

/// Turns one of its axes, the aim vector, towards the middle of its sources; and another one, the up vector, as near as
/// that allows to what is up in the world.
class AimConstraint final : public SingleValueConstraint
{
    DECLARE_NATIVE_CLASS(AimConstraint, IConstraint, 895512359)
    DECLARE_OBJECT_TRANSFER()

public:
    AimConstraint(MemLabelId label, ObjectCreationMode mode) : SingleValueConstraint(label, mode) {}

    void Reset() override;
    void ResetFromComponents() override;
    void Describe(ConstraintComponentData& data) const override;

    const Vector3f& GetAimVector() const { return m_AimVector; }
    void SetAimVector(const Vector3f& aim) { Store(m_AimVector, aim); }
    const Vector3f& GetUpVector() const { return m_UpVector; }
    void SetUpVector(const Vector3f& up) { Store(m_UpVector, up); }
    const Vector3f& GetWorldUpVector() const { return m_WorldUpVector; }
    void SetWorldUpVector(const Vector3f& up) { Store(m_WorldUpVector, up); }
    PPtr<Transform> GetWorldUpObject() const { return m_WorldUpObject; }
    void SetWorldUpObject(PPtr<Transform> object) { StoreDependency(m_WorldUpObject, object); }
    int32_t GetWorldUpType() const { return m_UpType; } ///< a ConstraintWorldUp; any other means up
    void SetWorldUpType(int32_t type) { Store(m_UpType, type); }

private:
    Vector3f m_AimVector = Vector3f::kZAxis;
    Vector3f m_UpVector = Vector3f::kYAxis;
    Vector3f m_WorldUpVector = Vector3f::kYAxis;
    PPtr<Transform> m_WorldUpObject;
    int32_t m_UpType = kWorldUpIsUp;
};
