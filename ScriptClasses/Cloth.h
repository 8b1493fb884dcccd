#pragma once

#include "ScriptClasses/Physics.h"
#include "ScriptClasses/PhysicsQueries.h"

namespace QuarnEngine
{

/// How far a particle may go from where its bones would have it.
struct ClothSkinningCoefficient
{
    float maxDistance = 3.4028235e38F; ///< 0: the particle is fixed
    float collisionSphereDistance = 3.4028235e38F;
};

/// One sphere, or two with everything between them.
struct ClothSphereColliderPair
{
    SphereCollider* first = nullptr;
    SphereCollider* second = nullptr;
};

/// Makes cloth of the SkinnedMeshRenderer beside it.
///
///     auto* cape = hero->AddComponent<Cloth>();
///     Array<ClothSkinningCoefficient>* coefficients = cape->GetCoefficients(); // one for each particle
///     ...
///     cape->SetCoefficients(coefficients);
///     cape->SetExternalAcceleration({4, 0, 0});
#define CALL "QuarnEngine.Cloth::"
struct Cloth : Component
{
    Cloth() {}

    Array<Vector3>* GetVertices() { return CallEngine<CALL "get_vertices", Array<Vector3>*>(this); }
    Array<Vector3>* GetNormals() { return CallEngine<CALL "get_normals", Array<Vector3>*>(this); }
    Array<ClothSkinningCoefficient>* GetCoefficients()
    {
        return CallEngine<CALL "get_coefficients", Array<ClothSkinningCoefficient>*>(this);
    }
    void SetCoefficients(Array<ClothSkinningCoefficient>* coefficients)
    {
        CallEngine<CALL "set_coefficients">(this, coefficients);
    }
    Array<CapsuleCollider*>* GetCapsuleColliders()
    {
        return CallEngine<CALL "get_capsuleColliders", Array<CapsuleCollider*>*>(this);
    }
    void SetCapsuleColliders(Array<CapsuleCollider*>* colliders)
    {
        CallEngine<CALL "set_capsuleColliders">(this, colliders);
    }
    Array<ClothSphereColliderPair>* GetSphereColliders()
    {
        return CallEngine<CALL "get_sphereColliders", Array<ClothSphereColliderPair>*>(this);
    }
    void SetSphereColliders(Array<ClothSphereColliderPair>* pairs)
    {
        CallEngine<CALL "set_sphereColliders">(this, pairs);
    }

    bool IsEnabled() { return CallEngine<CALL "get_enabled", bool>(this); }
    void SetEnabled(bool enabled) { CallEngine<CALL "set_enabled">(this, enabled); }
    /// Fades into the simulation, or back to the pose of the bones, in so many seconds.
    void SetEnabledFading(bool enabled, float seconds) { CallEngine<CALL "SetEnabledFading">(this, enabled, seconds); }
    void SetExternalAcceleration(const Vector3& acceleration)
    {
        CallEngine<CALL "set_externalAcceleration_Injected">(this, acceleration);
    }
    void SetRandomAcceleration(const Vector3& acceleration)
    {
        CallEngine<CALL "set_randomAcceleration_Injected">(this, acceleration);
    }
    float GetDamping() { return CallEngine<CALL "get_damping", float>(this); }
    void SetDamping(float damping) { CallEngine<CALL "set_damping">(this, damping); }
    float GetSolverFrequency() { return CallEngine<CALL "get_clothSolverFrequency", float>(this); }
    void SetSolverFrequency(float frequency) { CallEngine<CALL "set_clothSolverFrequency">(this, frequency); }
    float GetUseVirtualParticles() { return CallEngine<CALL "get_useVirtualParticles", float>(this); }
    void SetUseVirtualParticles(float use) { CallEngine<CALL "set_useVirtualParticles">(this, use); }
    /// Call this when the cloth has been put elsewhere, and shouldn't flutter.
    void ClearTransformMotion() { CallEngine<CALL "ClearTransformMotion">(this); }

    void GetVirtualParticleIndices(List<uint32_t>* indices)
    {
        CallEngine<CALL "GetVirtualParticleIndices">(this, indices);
    }
    void SetVirtualParticleIndices(List<uint32_t>* indices)
    {
        CallEngine<CALL "SetVirtualParticleIndices">(this, indices);
    }
    /// Hits the mesh as it is stored, not as it hangs.
    bool Raycast(const Ray& ray, float maxDistance, RaycastHit* hit)
    {
        bool isHit = false;
        CallEngine<CALL "Raycast_Injected">(this, ray, maxDistance, &isHit, hit);
        return isHit;
    }
};
#undef CALL

} // namespace QuarnEngine
