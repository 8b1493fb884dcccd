#include "Modules/Physics/Colliders/PhysicMaterial.h"

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <limits>

REGISTER_NATIVE_CLASS(PhysicMaterial, "Physics",
                      {.initialize = [] { RegisterAllowNameConversion("PhysicMaterial", "bouncyness", "bounciness"); }})

static constexpr float kLargestFriction = std::numeric_limits<float>::max();

template <class TransferFunction>
void PhysicMaterial::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_DynamicFriction, "dynamicFriction");
    transfer.Transfer(m_StaticFriction, "staticFriction");
    transfer.Transfer(m_Bounciness, "bounciness");
    transfer.Transfer(m_FrictionCombine, "frictionCombine");
    transfer.Transfer(m_BounceCombine, "bounceCombine");
}
IMPLEMENT_OBJECT_TRANSFER(PhysicMaterial)

/// Finds the material of an asset that was unloaded while shapes still have it. Returns null when there is none.
static PxMaterial* FindPxMaterial(int32_t instanceID)
{
    dynamic_array<PxMaterial*> materials(GetPhysicsSDK()->getNbMaterials(), kMemTempAlloc);
    GetPhysicsSDK()->getMaterials(materials.data(), PxU32(materials.size()));
    const auto found = std::find_if(materials.begin(), materials.end(),
                                    [instanceID](const PxMaterial* material)
                                    { return reinterpret_cast<intptr_t>(material->userData) == instanceID; });
    return found != materials.end() ? *found : nullptr;
}

void PhysicMaterial::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!m_PxMaterial && GetPhysicsSDK())
    {
        m_PxMaterial = IsPersistent() ? FindPxMaterial(GetInstanceID()) : nullptr;
        if (m_PxMaterial)
            m_PxMaterial->acquireReference();
        else
            m_PxMaterial = GetPhysicsSDK()->createMaterial(0, 0, 0);
        if (!m_PxMaterial)
            LogErrorObject(GetInstanceID(), "Could not create Material. Maybe you have too many materials in your "
                                            "scene. Only 65535 are allowed.");
        else
            m_PxMaterial->userData = reinterpret_cast<void*>(intptr_t(GetInstanceID()));
    }
    ApplyValues();
}

void PhysicMaterial::MainThreadCleanup()
{
    ReleaseAndForget(m_PxMaterial); // shapes that have it keep it
    if (IsDefaultMaterial())
        GetPhysicsManager().ApplyDefaultMaterial();
    Super::MainThreadCleanup();
}

bool PhysicMaterial::IsDefaultMaterial() const
{
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    return manager && manager->GetSettings().defaultMaterial.GetInstanceID() == GetInstanceID() && GetInstanceID();
}

void PhysicMaterial::Reset()
{
    Super::Reset();
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    const PhysicMaterial* source = manager ? manager->GetSettings().defaultMaterial : PPtr<PhysicMaterial>();
    if (source && source != this)
    {
        CopyValues(*source);
        SetName(core::Format("%s (Instance)", source->GetName()).c_str());
        return;
    }
    m_DynamicFriction = m_StaticFriction = 0.6F;
    m_Bounciness = 0;
    m_FrictionCombine = m_BounceCombine = 0;
}

void PhysicMaterial::CopyValues(const PhysicMaterial& source)
{
    m_DynamicFriction = source.m_DynamicFriction;
    m_StaticFriction = source.m_StaticFriction;
    m_Bounciness = source.m_Bounciness;
    m_FrictionCombine = source.m_FrictionCombine;
    m_BounceCombine = source.m_BounceCombine;
}

// --- In PhysX ---

void PhysicMaterial::ApplyTo(PxMaterial& target) const
{
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    target.setDynamicFriction(std::clamp(m_DynamicFriction, 0.0F, kLargestFriction));
    target.setStaticFriction(std::clamp(m_StaticFriction, 0.0F, kLargestFriction));
    target.setRestitution(std::clamp(m_Bounciness, 0.0F, 1.0F));
    target.setFrictionCombineMode(PxCombineMode::Enum(m_FrictionCombine));
    target.setRestitutionCombineMode(PxCombineMode::Enum(m_BounceCombine));
    target.setFlag(PxMaterialFlag::eIMPROVED_PATCH_FRICTION, manager && manager->GetSettings().improvedPatchFriction);
}

void PhysicMaterial::ApplyValues()
{
    if (m_PxMaterial)
        ApplyTo(*m_PxMaterial);
    if (IsDefaultMaterial())
        ApplyTo(*GetDefaultPxMaterial());
}

// --- Values from scripts ---

float PhysicMaterial::LimitFriction(float friction, const char* property) const
{
    if (friction >= 0 && friction <= kLargestFriction)
        return friction;
    LogErrorObject(GetInstanceID(), "Physics material %s cannot have %s = %f", GetName(), property, friction);
    return friction > 0 ? kLargestFriction : 0;
}

void PhysicMaterial::SetDynamicFriction(float friction)
{
    m_DynamicFriction = LimitFriction(friction, "dynamicFriction");
    ApplyValues();
    ReportObjectChanged(this);
}

void PhysicMaterial::SetStaticFriction(float friction)
{
    m_StaticFriction = LimitFriction(friction, "staticFriction");
    ApplyValues();
    ReportObjectChanged(this);
}

void PhysicMaterial::SetBounciness(float bounciness)
{
    if (!(bounciness >= 0 && bounciness <= 1))
    {
        LogErrorObject(GetInstanceID(), "Physics material %s cannot have bounciness = %f", GetName(), bounciness);
        bounciness = bounciness > 1 ? 1 : 0;
    }
    m_Bounciness = bounciness;
    ApplyValues();
    ReportObjectChanged(this);
}

namespace
{
/// Converts between the numbers of scripts and those of PhysX, both ways.
int32_t ConvertCombineMode(int32_t mode)
{
    static_assert(PxCombineMode::eMIN == 1 && PxCombineMode::eMULTIPLY == 2 && PxCombineMode::eMAX == 3);
    return mode == 1 ? 2 : mode == 2 ? 1 : mode == 3 ? 3 : 0;
}
} // namespace

PhysicMaterial::CombineMode PhysicMaterial::GetFrictionCombine() const
{
    return CombineMode(ConvertCombineMode(m_FrictionCombine));
}

void PhysicMaterial::SetFrictionCombine(CombineMode mode)
{
    m_FrictionCombine = ConvertCombineMode(mode);
    ApplyValues();
    ReportObjectChanged(this);
}

PhysicMaterial::CombineMode PhysicMaterial::GetBounceCombine() const
{
    return CombineMode(ConvertCombineMode(m_BounceCombine));
}

void PhysicMaterial::SetBounceCombine(CombineMode mode)
{
    m_BounceCombine = ConvertCombineMode(mode);
    ApplyValues();
    ReportObjectChanged(this);
}

// --- Copies ---

PPtr<PhysicMaterial> PhysicMaterial::CreateInstanceForCollider(PPtr<PhysicMaterial> source, const Collider& collider)
{
    const PhysicMaterial* original = source;
    if (original && original->m_OwnerID == collider.GetInstanceID())
        return source;
    auto* copy = static_cast<PhysicMaterial*>(
        Object::Produce(GetClassType(), GetClassType(), 0, kMemBaseObject, kCreateObjectDefault));
    copy->Reset();
    if (original)
    {
        copy->CopyValues(*original);
        copy->SetName(core::Format("%s (Instance)", original->GetName()).c_str());
    }
    copy->m_OwnerID = collider.GetInstanceID();
    copy->AwakeFromLoad(kAwakeDefault);
    return copy;
}
