#include "Modules/Physics2D/Contacts/LayerCollisionFilter2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Effectors/Effector2D.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"

#include <algorithm>

namespace
{
/// The opinion of one side about the other's layer.
struct Opinion
{
    Opinion(const Collider2D& collider, const Rigidbody2D* body, const Collider2D& other)
    {
        const uint32_t includeLayers = collider.GetIncludeLayers() | (body ? body->GetIncludeLayers() : 0);
        const uint32_t excludeLayers = collider.GetExcludeLayers() | (body ? body->GetExcludeLayers() : 0);
        const Physics2DSettings* settings = GetPhysics2DSettings();
        const uint32_t matrixMask =
            settings ? settings->GetLayerCollisionMask(int32_t(collider.GetGameObject().GetLayer())) : UINT32_MAX;
        accepts = ((matrixMask | includeLayers) & ~excludeLayers) >> other.GetGameObject().GetLayer() & 1;
        isItsOwn = includeLayers || excludeLayers;
    }

    bool accepts;
    bool isItsOwn; ///< its own masks have a say, not only the project's matrix
};
} // namespace

namespace
{
enum class Verdict
{
    kNone,
    kMayTouch,
    kNever
};
} // namespace

/// Asks the collider's effector.
static Verdict AskEffector(const Collider2D& collider, const Collider2D& other)
{
    if (!collider.GetUsedByEffector())
        return Verdict::kNone;
    const Effector2D* effector = collider.FindEffector();
    if (!effector)
        return Verdict::kNever;
    if (!effector->GetUseColliderMask())
        return Verdict::kNone;
    return effector->GetColliderMask() >> other.GetGameObject().GetLayer() & 1 ? Verdict::kMayTouch : Verdict::kNever;
}

static bool WantsFullContacts(const PhysicsBody2D& body)
{
    return body.type == PhysicsBodyType2D::kKinematic && body.rigidbody &&
           body.rigidbody->GetUseFullKinematicContacts();
}

bool LayerCollisionFilter2D::ShouldCollide(const PhysicsFixture2D& fixtureA, const PhysicsFixture2D& fixtureB) const
{
    const Collider2D& colliderA = *fixtureA.collider;
    const Collider2D& colliderB = *fixtureB.collider;
    if (!colliderA.GetEnabled() || !colliderB.GetEnabled())
        return false;
    const PhysicsBody2D& bodyA = *fixtureA.body;
    const PhysicsBody2D& bodyB = *fixtureB.body;
    if (!bodyA.IsDynamic() && !bodyB.IsDynamic() && !fixtureA.isSensor && !fixtureB.isSensor &&
        !WantsFullContacts(bodyA) && !WantsFullContacts(bodyB))
        return false;
    if (m_Scene.GetIgnoreCollision(&colliderA, &colliderB))
        return false;
    const Verdict verdict = std::max(AskEffector(colliderA, colliderB), AskEffector(colliderB, colliderA));
    if (verdict != Verdict::kNone)
        return verdict == Verdict::kMayTouch;

    const Opinion a(colliderA, bodyA.rigidbody, colliderB);
    const Opinion b(colliderB, bodyB.rigidbody, colliderA);
    if (a.accepts == b.accepts)
        return a.accepts;
    if (a.isItsOwn != b.isItsOwn)
        return a.isItsOwn ? a.accepts : b.accepts;
    const int32_t priorityA = colliderA.GetLayerOverridePriority();
    const int32_t priorityB = colliderB.GetLayerOverridePriority();
    return priorityA > priorityB ? a.accepts : priorityB > priorityA && b.accepts;
}
