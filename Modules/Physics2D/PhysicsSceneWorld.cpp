#include "Modules/Physics2D/PhysicsSceneWorld.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Contacts/LayerCollisionFilter2D.h"
#include "Modules/Physics2D/Effectors/Effector2D.h"
#include "Modules/Physics2D/Joints/Joint2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

PhysicsSceneWorld::PhysicsSceneWorld(uint32_t sceneHandle, const Vector2f& gravity)
    : m_Handle(sceneHandle), m_ContactFilter(std::make_unique<LayerCollisionFilter2D>(*this))
{
    CreateWorld(gravity);
}

PhysicsSceneWorld::~PhysicsSceneWorld() = default;

void PhysicsSceneWorld::CreateWorld(const Vector2f& gravity)
{
    m_World = std::make_unique<PhysicsWorld2D>(gravity);
    m_World->SetContactListener(&m_Contacts);
    m_World->SetContactFilter(m_ContactFilter.get());
    m_GroundBody = m_World->CreateBody({.awake = false});
}

bool PhysicsSceneWorld::IsEmpty() const
{
    return m_World->GetBodyCount() == 1 && m_World->GetJointCount() == 0 && !m_GroundBody->fixtures;
}

void PhysicsSceneWorld::RecreateWorld(const Vector2f& gravity)
{
    if (IsEmpty() && !m_World->IsLocked())
        CreateWorld(gravity);
}

void PhysicsSceneWorld::Step(float dt, int32_t velocityIterations, int32_t positionIterations)
{
    m_Contacts.BeginStep();
    m_World->Step(dt, velocityIterations, positionIterations);
}

// --- Bodies ---

void PhysicsSceneWorld::AddBody(Rigidbody2D& body)
{
    uint32_t depth = body.GetTransform().GetDepth();
    if (depth >= uint32_t(kDepthCount))
    {
        LogError("Rigidbody2D hierarchy too deep to perform ordering.  Nested Rigidbody2D might not update in the "
                 "correct order.");
        depth = kDepthCount - 1;
    }
    m_Bodies[depth].PushBack(body.GetSceneNode());
    m_AreMovementStatesDirty = true;
}

void PhysicsSceneWorld::RemoveBody(Rigidbody2D& body)
{
    body.GetSceneNode().Unlink();
    m_AreMovementStatesDirty = true;
}

const dynamic_array<MovementState2D*>& PhysicsSceneWorld::GetMovementStates()
{
    if (m_AreMovementStatesDirty)
    {
        m_AreMovementStatesDirty = false;
        m_MovementStates.clear();
        ForEachBody(
            [&](Rigidbody2D& body)
            {
                if (!body.IsStatic())
                    m_MovementStates.push_back(&body.GetMovementState());
            });
    }
    return m_MovementStates;
}

// --- Joints ---

void PhysicsSceneWorld::BreakJoints()
{
    IntrusiveList<Joint2D> joints;
    joints.Append(m_BreakableJoints);
    while (Joint2D* joint = joints.GetFirst())
    {
        m_BreakableJoints.PushBack(joints.GetFirstNode());
        joint->BreakIfOverloaded();
    }
}

void PhysicsSceneWorld::UpdateEffectors(float step)
{
    for (Effector2D& effector : m_Effectors)
        effector.Update(step);
}

// --- Ignored pairs ---

void PhysicsSceneWorld::SetIgnoreCollision(Collider2D& colliderA, Collider2D& colliderB, bool ignore)
{
    if (&colliderA == &colliderB)
        return;
    const ColliderPairID pair = GetColliderPairID(colliderA, colliderB);
    if (ignore)
        m_IgnoredPairs.insert(pair);
    else if (m_IgnoredPairs.erase(pair) == 0)
        return;
    colliderA.RecalculateContacts();
    colliderB.RecalculateContacts();
}

bool PhysicsSceneWorld::GetIgnoreCollision(const Collider2D* colliderA, const Collider2D* colliderB) const
{
    return !m_IgnoredPairs.empty() && colliderA && colliderB && colliderA != colliderB &&
           m_IgnoredPairs.contains(GetColliderPairID(*colliderA, *colliderB));
}

void PhysicsSceneWorld::RemoveIgnoredPairs(const Collider2D& collider)
{
    const int32_t id = collider.GetInstanceID();
    for (auto pair = m_IgnoredPairs.begin(); pair != m_IgnoredPairs.end();)
        pair = pair->first == id || pair->second == id ? m_IgnoredPairs.erase(pair) : ++pair;
}
