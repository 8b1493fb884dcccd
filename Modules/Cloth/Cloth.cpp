#include "Modules/Cloth/Cloth.h"

#include "Modules/Cloth/ClothManager.h"
#include "Modules/Cloth/SimulatedCloth.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/Cooking/CollisionMeshCooking.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(Cloth, "Cloth")

template <class TransferFunction>
void Cloth::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    ClothSettings& s = m_Settings;
    transfer.Transfer(s.stretchingStiffness, "m_StretchingStiffness");
    transfer.Transfer(s.bendingStiffness, "m_BendingStiffness");
    transfer.Transfer(s.useTethers, "m_UseTethers");
    transfer.Transfer(m_UseGravity, "m_UseGravity");
    transfer.Align();
    transfer.Transfer(s.damping, "m_Damping");
    transfer.Transfer(m_ExternalAcceleration, "m_ExternalAcceleration");
    transfer.Transfer(m_RandomAcceleration, "m_RandomAcceleration");
    transfer.Transfer(m_WorldVelocityScale, "m_WorldVelocityScale");
    transfer.Transfer(s.inertia, "m_WorldAccelerationScale");
    transfer.Transfer(s.friction, "m_Friction");
    transfer.Transfer(s.collisionMassScale, "m_CollisionMassScale");
    transfer.Transfer(s.useContinuousCollision, "m_UseContinuousCollision");
    transfer.Transfer(m_UseVirtualParticles, "m_UseVirtualParticles", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(s.solverFrequency, "m_SolverFrequency", kMetaNotAnimatable);
    transfer.Transfer(s.sleepThreshold, "m_SleepThreshold");
    transfer.Transfer(m_Coefficients, "m_Coefficients", kMetaHidden);
    transfer.Align();
    transfer.Transfer(m_CapsuleColliders, "m_CapsuleColliders");
    transfer.Align();
    transfer.Transfer(m_SphereColliders, "m_SphereColliders");
    transfer.Align();
    transfer.Transfer(s.selfCollisionDistance, "m_SelfCollisionDistance", kMetaNotAnimatable);
    transfer.Transfer(s.selfCollisionStiffness, "m_SelfCollisionStiffness", kMetaNotAnimatable);
    transfer.Transfer(m_SelfAndInterCollisionIndices, "m_SelfAndInterCollisionIndices");
    transfer.Align();
    transfer.Transfer(m_VirtualParticleWeights, "m_VirtualParticleWeights");
    transfer.Align();
    transfer.Transfer(m_VirtualParticleIndices, "m_VirtualParticleIndices");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Cloth)

// --- Life ---

static constexpr Vector3f kDefaultWeights[] = {
    {1.0F / 3, 1.0F / 3, 1.0F / 3}, {2.0F / 3, 1.0F / 6, 1.0F / 6}, {0.5F, 0.5F, 0}};

Cloth::Cloth(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true)
{
    m_VirtualParticleWeights.assign(std::begin(kDefaultWeights), std::end(kDefaultWeights));
}

void Cloth::MainThreadCleanup()
{
    LeaveSimulation();
    Super::MainThreadCleanup();
}

void Cloth::LeaveSimulation()
{
    if (m_Simulated)
        GetClothManager()->Remove(*m_Simulated);
    m_Simulated = nullptr;
}

void Cloth::Reset()
{
    Super::Reset();
    m_Settings = {};
    m_UseGravity = m_UseVirtualParticles = true;
    m_ExternalAcceleration = m_RandomAcceleration = Vector3f::kZero;
    m_WorldVelocityScale = 0.5F;
    m_CapsuleColliders.clear();
    m_SphereColliders.clear();
    m_SelfAndInterCollisionIndices.clear();
    m_VirtualParticleWeights.assign(std::begin(kDefaultWeights), std::end(kDefaultWeights));
    m_VirtualParticleIndices.clear();
    SettingsChanged();
}

void Cloth::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (!m_Simulated && GetClothManager() && GetGameObjectPtr())
        m_Simulated = &GetClothManager()->Add(*this);
    if (m_Simulated && m_Simulated->UpdateMesh() == ClothResult::kLeaves)
        LeaveSimulation();
    Super::AwakeFromLoad(mode);
}

void Cloth::CheckConsistency()
{
    Super::CheckConsistency();
    const auto limit = [](Vector3f& acceleration)
    {
        constexpr float kMost = ClothConstrainCoefficients::kFree;
        if (!IsFinite(acceleration))
            for (int i = 0; i < 3; ++i)
                acceleration[i] = std::max(-kMost, std::min(kMost, acceleration[i])); // NaN becomes the most
    };
    limit(m_ExternalAcceleration);
    limit(m_RandomAcceleration);
}

void Cloth::AddToManager()
{
    if (m_Simulated)
        m_Simulated->Start();
}

void Cloth::RemoveFromManager()
{
    if (m_Simulated)
        m_Simulated->Stop();
}

void Cloth::SetEnabled(bool enabled)
{
    if (enabled && !GetEnabled() && m_Simulated)
        m_Simulated->StopFading();
    Super::SetEnabled(enabled);
}

void Cloth::SetEnabledFading(bool enabled, float interpolationTime)
{
    if (enabled)
        SetEnabled(true);
    if (m_Simulated)
        m_Simulated->Fade(enabled, interpolationTime);
}

// --- Settings ---

void Cloth::SettingsChanged()
{
    if (m_Simulated)
        m_Simulated->SettingsChanged(false);
    ReportObjectChanged(this);
}

void Cloth::SetSettings(const ClothSettings& settings)
{
    m_Settings = settings;
    SettingsChanged();
}

void Cloth::SetUseGravity(bool use)
{
    m_UseGravity = use;
    SettingsChanged();
}

void Cloth::SetExternalAcceleration(const Vector3f& acceleration)
{
    m_ExternalAcceleration = acceleration;
    ReportObjectChanged(this);
}

void Cloth::SetRandomAcceleration(const Vector3f& acceleration)
{
    m_RandomAcceleration = acceleration;
    ReportObjectChanged(this);
}

void Cloth::SetUseVirtualParticles(bool use)
{
    m_UseVirtualParticles = use;
    SettingsChanged();
}

template <class T>
void Cloth::SetList(dynamic_array<T>& list, std::span<const T> values)
{
    list.assign(values.data(), values.data() + values.size());
    SettingsChanged();
}

void Cloth::SetCoefficients(std::span<const ClothConstrainCoefficients> coefficients)
{
    if (m_Simulated)
        m_Simulated->SettingsChanged(true); // first: its jobs read them
    SetList(m_Coefficients, coefficients);
}

void Cloth::SetSelfAndInterCollisionIndices(std::span<const uint32_t> indices)
{
    SetList(m_SelfAndInterCollisionIndices, indices);
}

void Cloth::SetVirtualParticleIndices(std::span<const uint32_t> indices)
{
    SetList(m_VirtualParticleIndices, indices);
}

void Cloth::SetVirtualParticleWeights(std::span<const Vector3f> weights)
{
    SetList(m_VirtualParticleWeights, weights);
}

void Cloth::SetCapsuleColliders(std::span<const PPtr<CapsuleCollider>> colliders)
{
    SetList(m_CapsuleColliders, colliders);
}

void Cloth::SetSphereColliders(std::span<const ClothSphereColliderPair> pairs)
{
    SetList(m_SphereColliders, pairs);
}

// --- Rays ---

bool Cloth::Raycast(const Ray& ray, float maxDistance, RaycastHit& hit) const
{
    constexpr uint32_t kCookingOptions = kEnableMeshCleaning | kWeldColocatedVertices | kUseFastMidphase;
    Mesh* mesh = m_Simulated ? m_Simulated->GetMesh() : nullptr;
    if (!mesh || !IsFinite(ray.origin) || !IsFinite(ray.direction))
        return false;
    CollisionMesh* cooked = mesh->GetCollisionMeshData().GetSharedCollisionMesh(*mesh, kCookingOptions, false);
    if (!cooked)
        return false;
    PxTriangleMesh* triangles = GetTriangleMesh(cooked);
    const Transform& transform = GetTransform();
    PxRaycastHit found;
    const PxHitFlags wanted = PxHitFlag::ePOSITION | PxHitFlag::eNORMAL | PxHitFlag::eUV;
    if (!PxGeometryQuery::raycast(ToPx(ray.origin), ToPx(ray.direction), PxTriangleMeshGeometry(triangles),
                                  ToPx(transform.GetPosition(), transform.GetRotation()),
                                  std::min(maxDistance, PX_MAX_F32), wanted, 1, &found))
        return false;
    hit.point = FromPx(found.position);
    hit.normal = FromPx(found.normal);
    hit.faceIndex = triangles->getTrianglesRemap()[found.faceIndex];
    hit.distance = found.distance;
    hit.textureCoord = Vector2f(found.u, found.v);
    return true;
}
