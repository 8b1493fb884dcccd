#include "Modules/ParticleSystem/Collision/CollisionModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Runtime/Transform/Transform.h"

void CollisionModule::Reset()
{
    enabled = false;
    type = Type::kPlanes;
    collisionMode = Mode::k3D;
    colliderForce = 0;
    multiplyColliderForceByCollisionAngle = true;
    multiplyColliderForceByParticleSpeed = multiplyColliderForceByParticleSize = false;
    dampen.Reset(MinMaxCurve::kConstant, 0);
    bounce.Reset(MinMaxCurve::kConstant, 1);
    energyLossOnCollision.Reset(MinMaxCurve::kConstant, 0);
    minKillSpeed = 0;
    maxKillSpeed = 10000;
    radiusScale = 1;
    collidesWithDynamic = true;
    interiorCollisions = false;
    maxCollisionShapes = 256;
    collidesWith.m_Bits = ~0u;
    quality = Quality::kHigh;
    voxelSize = 0.5f;
    collisionMessages = false;
}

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
        radiusScale = 0.01f;
}

template <class TransferFunction>
void CollisionModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(4);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, type, "type", Type::kWorld);
    TransferInRange(transfer, collisionMode, "collisionMode", Mode::k2D);
    TransferInRange(transfer, colliderForce, "colliderForce", kNotNegative);
    transfer.Transfer(multiplyColliderForceByParticleSize, "multiplyColliderForceByParticleSize");
    transfer.Transfer(multiplyColliderForceByParticleSpeed, "multiplyColliderForceByParticleSpeed");
    transfer.Transfer(multiplyColliderForceByCollisionAngle, "multiplyColliderForceByCollisionAngle");
    transfer.Align();
    transfer.Transfer(planes, "m_Planes");
    TransferInRange(transfer, dampen, "m_Dampen", kFactorRange);
    TransferInRange(transfer, bounce, "m_Bounce", kBounceRange);
    TransferInRange(transfer, energyLossOnCollision, "m_EnergyLossOnCollision", kFactorRange);
    TransferInRange(transfer, minKillSpeed, "minKillSpeed", kNotNegative);
    TransferInRange(transfer, maxKillSpeed, "maxKillSpeed", kNotNegative);
    TransferInRange(transfer, radiusScale, "radiusScale", kPositive);
    transfer.Transfer(collidesWith, "collidesWith");
    TransferInRange(transfer, maxCollisionShapes, "maxCollisionShapes", kAnyCount);
    TransferInRange(transfer, quality, "quality", Quality::kLow);
    TransferInRange(transfer, voxelSize, "voxelSize", kPositive);
    transfer.Transfer(collisionMessages, "collisionMessages");
    transfer.Transfer(collidesWithDynamic, "collidesWithDynamic");
    transfer.Transfer(interiorCollisions, "interiorCollisions");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(3))
        ReadOldLayout(transfer);
}
IMPLEMENT_MODULE_TRANSFER(CollisionModule)
