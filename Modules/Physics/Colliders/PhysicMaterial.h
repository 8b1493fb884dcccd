#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"

class Collider;
namespace physx
{
class PxMaterial;
}

/// The friction and the bounciness of a surface. Main thread only.
///
/// What touches has the friction of both, combined as the material says that wants the higher mode of PhysX. Each
/// material has one in PhysX while it is awake.
class PhysicMaterial final : public NamedObject
{
    DECLARE_NATIVE_CLASS(PhysicMaterial, NamedObject, 134)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The ways to combine as scripts have them. Files hold PhysX's numbers, in which the middle two change places.
    enum CombineMode : int32_t
    {
        kAverage = 0,
        kMultiply = 1,
        kMinimum = 2,
        kMaximum = 3
    };

    using NamedObject::NamedObject;

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;

    physx::PxMaterial* GetPxMaterial() const { return m_PxMaterial; }
    void ApplyTo(physx::PxMaterial& target) const;

    float GetDynamicFriction() const { return m_DynamicFriction; }
    void SetDynamicFriction(float friction);
    float GetStaticFriction() const { return m_StaticFriction; }
    void SetStaticFriction(float friction);
    float GetBounciness() const { return m_Bounciness; }
    void SetBounciness(float bounciness); ///< 0 to 1
    CombineMode GetFrictionCombine() const;
    void SetFrictionCombine(CombineMode mode);
    CombineMode GetBounceCombine() const;
    void SetBounceCombine(CombineMode mode);

    /// Makes a copy for one collider alone. A source that is such a copy already is returned itself. Without a source,
    /// the copy has the values of the project's default material.
    static PPtr<PhysicMaterial> CreateInstanceForCollider(PPtr<PhysicMaterial> source, const Collider& collider);

private:
    float LimitFriction(float friction, const char* property) const;
    void CopyValues(const PhysicMaterial& source);
    void ApplyValues();
    bool IsDefaultMaterial() const;

    float m_DynamicFriction = 0.6F;
    float m_StaticFriction = 0.6F;
    float m_Bounciness = 0;
    int32_t m_FrictionCombine = 0; // PhysX's
    int32_t m_BounceCombine = 0;
    physx::PxMaterial* m_PxMaterial = nullptr;
    int32_t m_OwnerID = 0; // the collider that it was made for; 0 when it may be shared
};
