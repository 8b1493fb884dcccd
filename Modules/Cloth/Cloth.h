#pragma once

#include "Modules/Cloth/Solver/ClothSettings.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/Vector3f.h"

#include <span>

class CapsuleCollider;
class SimulatedCloth;
class SphereCollider;
struct Ray;
struct RaycastHit;

/// How far a particle may go from where the bones would have it. Scripts have the same struct.
struct ClothConstrainCoefficients
{
    static const char* GetTypeString() { return "ClothConstrainCoefficients"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(maxDistance, "maxDistance");
        transfer.Transfer(collisionSphereDistance, "collisionSphereDistance");
    }

    static constexpr float kFree = 3.4028235e38F;

    float maxDistance = kFree;             ///< 0 or less: the particle is fixed
    float collisionSphereDistance = kFree; ///< how deep it may sink behind the surface of the mesh
};
static_assert(sizeof(ClothConstrainCoefficients) == 8);

/// Two spheres, with all that lies between them. One alone, or the same one twice, is just a sphere.
struct ClothSphereColliderPair
{
    static const char* GetTypeString() { return "ClothSphereColliderPair"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(first, "first");
        transfer.Transfer(second, "second");
    }

    PPtr<SphereCollider> first;
    PPtr<SphereCollider> second;
};

/// Makes cloth of the mesh that the SkinnedMeshRenderer beside it draws:
///
///     cloth.SetCoefficients(coefficients);         // what is fixed, and what hangs free
///     cloth.SetCapsuleColliders(legs);             // what it lies on
///     cloth.SetExternalAcceleration({4, 0, 0});    // wind
///
/// Vertices in one place are one particle. These are the settings alone: from the moment in which it awakes there is a
/// SimulatedCloth, which takes them over at the next frame. Main thread only.
class Cloth final : public Behaviour
{
    DECLARE_NATIVE_CLASS(Cloth, Behaviour, 183)
    DECLARE_OBJECT_TRANSFER()

public:
    Cloth(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void SetEnabled(bool enabled) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// Returns null before the component awakes, without physics, and if no cloth can be made of the mesh.
    SimulatedCloth* GetSimulated() const { return m_Simulated; }
    /// Takes the cloth out of the simulation until the component awakes again.
    void LeaveSimulation();
    /// Goes from the pose of the bones to the simulation, or back, in so many seconds. Each call begins anew.
    void SetEnabledFading(bool enabled, float interpolationTime);
    /// Finds the mesh as it is stored, not as it hangs. On a hit, `hit` tells everything but the collider.
    bool Raycast(const Ray& ray, float maxDistance, RaycastHit& hit) const;

    // --- How it moves ---

    const ClothSettings& GetSettings() const { return m_Settings; }
    void SetSettings(const ClothSettings& settings);
    bool GetUseGravity() const { return m_UseGravity; }
    void SetUseGravity(bool use);
    const Vector3f& GetExternalAcceleration() const { return m_ExternalAcceleration; }
    void SetExternalAcceleration(const Vector3f& acceleration);
    /// In each frame, a random acceleration is added, of up to this in both directions.
    const Vector3f& GetRandomAcceleration() const { return m_RandomAcceleration; }
    void SetRandomAcceleration(const Vector3f& acceleration);
    /// This is kept for scripts. The simulation doesn't use it.
    float GetWorldVelocityScale() const { return m_WorldVelocityScale; }
    void SetWorldVelocityScale(float scale) { m_WorldVelocityScale = scale; }

    // --- Lists, by particle. Indices of particles that don't exist do nothing. ---

    const dynamic_array<ClothConstrainCoefficients>& GetCoefficients() const { return m_Coefficients; }
    /// Sets the coefficients of the particles, in their order. Particles behind the last one are free. The cloth is
    /// made anew, as its bones have it: so it also gets their size, when that has changed.
    void SetCoefficients(std::span<const ClothConstrainCoefficients> coefficients);
    /// Returns the particles that collide with each other and with other cloths. An empty list stands for all.
    const dynamic_array<uint32_t>& GetSelfAndInterCollisionIndices() const { return m_SelfAndInterCollisionIndices; }
    void SetSelfAndInterCollisionIndices(std::span<const uint32_t> indices);

    /// Virtual particles are points between three particles. They collide, too.
    bool GetUseVirtualParticles() const { return m_UseVirtualParticles; }
    void SetUseVirtualParticles(bool use);
    /// Returns three particles for each virtual one. If there are fewer than three, each triangle of the mesh has a
    /// virtual particle.
    const dynamic_array<uint32_t>& GetVirtualParticleIndices() const { return m_VirtualParticleIndices; }
    void SetVirtualParticleIndices(std::span<const uint32_t> indices);
    /// Returns where virtual particles lie between their three. The first weights hold for all.
    const dynamic_array<Vector3f>& GetVirtualParticleWeights() const { return m_VirtualParticleWeights; }
    void SetVirtualParticleWeights(std::span<const Vector3f> weights);

    // --- What it bumps into ---

    const dynamic_array<PPtr<CapsuleCollider>>& GetCapsuleColliders() const { return m_CapsuleColliders; }
    void SetCapsuleColliders(std::span<const PPtr<CapsuleCollider>> colliders);
    const dynamic_array<ClothSphereColliderPair>& GetSphereColliders() const { return m_SphereColliders; }
    void SetSphereColliders(std::span<const ClothSphereColliderPair> pairs);

private:
    friend class SimulatedCloth; // gives each particle its coefficients

    template <class T>
    void SetList(dynamic_array<T>& list, std::span<const T> values);
    void SettingsChanged();

    ClothSettings m_Settings;
    bool m_UseGravity = true;
    bool m_UseVirtualParticles = true;
    Vector3f m_ExternalAcceleration = Vector3f::kZero;
    Vector3f m_RandomAcceleration = Vector3f::kZero;
    float m_WorldVelocityScale = 0.5F;
    dynamic_array<ClothConstrainCoefficients> m_Coefficients{kMemPhysics};
    dynamic_array<PPtr<CapsuleCollider>> m_CapsuleColliders{kMemPhysics};
    dynamic_array<ClothSphereColliderPair> m_SphereColliders{kMemPhysics};
    dynamic_array<uint32_t> m_SelfAndInterCollisionIndices{kMemPhysics};
    dynamic_array<Vector3f> m_VirtualParticleWeights{kMemPhysics};
    dynamic_array<uint32_t> m_VirtualParticleIndices{kMemPhysics};

    SimulatedCloth* m_Simulated = nullptr;
};
