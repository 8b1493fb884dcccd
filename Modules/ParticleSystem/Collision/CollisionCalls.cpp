#include "Modules/ParticleSystem/ReferenceListCalls.h"
#include "Runtime/Transform/Transform.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = CollisionModule;
        constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/CollisionModule");
        kCalls.Bind<&M::enabled>("enabled");
        kCalls.Bind<&M::type, M::Type::kWorld>("type");
        kCalls.Bind<&M::collisionMode, M::Mode::k2D>("mode");
        kCalls.Bind<&M::dampen, kFactorRange>("dampen");
        kCalls.Bind<&M::bounce, M::kBounceRange>("bounce");
        kCalls.Bind<&M::energyLossOnCollision, kFactorRange>("lifetimeLoss");
        kCalls.Bind<&M::minKillSpeed, kNotNegative>("minKillSpeed");
        kCalls.Bind<&M::maxKillSpeed, kNotNegative>("maxKillSpeed");
        kCalls.Bind<&M::collidesWith>("collidesWith");
        kCalls.Bind<&M::collidesWithDynamic>("enableDynamicColliders");
        kCalls.Bind<&M::maxCollisionShapes, kAnyCount>("maxCollisionShapes");
        kCalls.Bind<&M::quality, M::Quality::kLow>("quality");
        kCalls.Bind<&M::voxelSize, kPositive>("voxelSize");
        kCalls.Bind<&M::radiusScale, kPositive>("radiusScale");
        kCalls.Bind<&M::collisionMessages>("sendCollisionMessages");
        kCalls.Bind<&M::colliderForce, kNotNegative>("colliderForce");
        kCalls.Bind<&M::multiplyColliderForceByCollisionAngle>("multiplyColliderForceByCollisionAngle");
        kCalls.Bind<&M::multiplyColliderForceByParticleSpeed>("multiplyColliderForceByParticleSpeed");
        kCalls.Bind<&M::multiplyColliderForceByParticleSize>("multiplyColliderForceByParticleSize");
        kCalls.Bind<&M::interiorCollisions>("enableInteriorCollisions");
        BindReferenceList < [](ParticleSystemModules & modules) -> auto&
        {
            return modules.collision.planes;
        }
        > (PARTICLE_SYSTEM "/CollisionModule", "Plane", "planeCount");
    });
