#include "Modules/ParticleSystem/Collision/CollisionModule.h"

#include "Modules/ParticleSystem/ReferenceList.h"
#include "Runtime/Transform/Transform.h"

template <class TransferFunction>
void CollisionModule::ReadOldLayout(TransferFunction& transfer)
{
    planes.clear();
    for (const char* name : {"plane0", "plane1", "plane2", "plane3", "plane4", "plane5"})
        planes.push_back(TransferOld<PPtr<Transform>>(transfer, name));
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        dampen.SetScalar(TransferOld<float>(transfer, "dampen", dampen.GetScalar()));
        bounce.SetScalar(TransferOld<float>(transfer, "bounce", bounce.GetScalar()));
        energyLossOnCollision.SetScalar(
            TransferOld<float>(transfer, "energyLossOnCollision", energyLossOnCollision.GetScalar()));
    }
    if (transfer.IsVersionSmallerOrEqual(2) && type == Type::kWorld && collisionMode == Mode::k3D)
        radiusScale = 0.01F;
}

using M = CollisionModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "CollisionModule",
    Switch<M>(),
    Setting<&M::type, M::Type::kWorld>{"type"},
    Setting<&M::collisionMode, M::Mode::k2D>{"collisionMode", "mode"},
    Animated<&M::colliderForce, kNotNegative>{"colliderForce"},
    Setting<&M::multiplyColliderForceByParticleSize>{"multiplyColliderForceByParticleSize"},
    Setting<&M::multiplyColliderForceByParticleSpeed>{"multiplyColliderForceByParticleSpeed"},
    Setting<&M::multiplyColliderForceByCollisionAngle>{"multiplyColliderForceByCollisionAngle"},
    Align(),
    ReferenceList<&M::planes>{"m_Planes", "Plane", "planeCount"},
    Animated<&M::dampen, kFactorRange>{"m_Dampen", "dampen"},
    Animated<&M::bounce, M::kBounceRange>{"m_Bounce", "bounce"},
    Animated<&M::energyLossOnCollision, kFactorRange>{"m_EnergyLossOnCollision", "lifetimeLoss"},
    Animated<&M::minKillSpeed, kNotNegative>{"minKillSpeed"},
    Animated<&M::maxKillSpeed, kNotNegative>{"maxKillSpeed"},
    Animated<&M::radiusScale, kPositive>{"radiusScale"},
    Setting<&M::collidesWith>{"collidesWith"},
    Setting<&M::maxCollisionShapes, kAnyCount>{"maxCollisionShapes"},
    Setting<&M::quality, M::Quality::kLow>{"quality"},
    Setting<&M::voxelSize, kPositive>{"voxelSize"},
    Setting<&M::collisionMessages>{"collisionMessages", "sendCollisionMessages"},
    Animated<&M::collidesWithDynamic>{"collidesWithDynamic", "enableDynamicColliders"},
    Setting<&M::interiorCollisions>{"interiorCollisions", "enableInteriorCollisions"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(CollisionModule)
