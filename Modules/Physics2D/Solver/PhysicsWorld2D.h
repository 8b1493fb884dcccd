#pragma once

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/ContactManager2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"
#include "Modules/Physics2D/Solver/SolverData2D.h"
#include "Modules/Physics2D/Solver/StackAllocator2D.h"

/// The rigid bodies of one physics scene, and their motion.
///
///     PhysicsWorld2D world(Vector2f(0, -9.81F));
///     PhysicsBody2D* ball = world.CreateBody({.type = PhysicsBodyType2D::kDynamic, .position = Vector2f(0, 10)});
///     const CircleShape2D shape(0.5F);
///     ball->CreateFixture({.shape = &shape, .density = 1});
///     world.Step(0.02F, 8, 3);
///
/// The same calls give the same motion, to the bit. One thread at a time may use a world. While it steps, listeners
/// hear from it, and every call that would change its structure is refused.
class PhysicsWorld2D
{
public:
    explicit PhysicsWorld2D(const Vector2f& worldGravity);
    /// Frees all that is left, without telling anybody.
    ~PhysicsWorld2D();
    PhysicsWorld2D(const PhysicsWorld2D&) = delete;
    PhysicsWorld2D& operator=(const PhysicsWorld2D&) = delete;

    void SetContactFilter(const CollisionFilter2D* filter) { m_ContactManager.filter = filter; }
    void SetContactListener(ContactListener2D* listener) { m_ContactManager.listener = listener; }

    /// Creates a body. Returns null while the world steps.
    PhysicsBody2D* CreateBody(const BodyDef2D& definition);
    /// Destroys a body with its fixtures, contacts and joints.
    void DestroyBody(PhysicsBody2D* body);

    /// Creates a joint. `definition` is that of one of the joint types. Returns null while the world steps.
    PhysicsJoint2D* CreateJoint(const JointDef2D& definition);
    void DestroyJoint(PhysicsJoint2D* joint);

    /// Takes the world a step further. With a dt of 0 nothing moves, but contacts are found and reported.
    void Step(float dt, int32_t velocityIterations, int32_t positionIterations);

    /// Calls `callback(const FixtureProxy2D&)` for all whose boxes overlap this one, until it returns false.
    template <class Callback>
    void QueryAABB(const AABB2D& box, Callback&& callback) const;

    /// Calls `callback(fixture, point, normal, fraction)` for what the ray meets, in no particular order. It returns
    /// how long the ray is from now on: 0 ends the search, a negative number leaves the ray as it is.
    template <class Callback>
    void RayCast(const Vector2f& point1, const Vector2f& point2, Callback&& callback) const;

    /// Calls `callback(const FixtureProxy2D&)` for those whose boxes a moving box may meet. It returns the part of the
    /// way that is left from now on, as for a ray.
    template <class Callback>
    void SweepAABB(const AABB2D& box, const Vector2f& way, Callback&& callback) const;

    /// Has the broad phase follow the bodies that are in an island. Called after a step that has moved them.
    void SynchronizeFixtures(PhysicsBody2D* const* bodies, size_t count, int32_t bodiesPerJob);

    bool IsLocked() const { return m_IsLocked; }
    /// Has the next step begin by looking for new contacts, which otherwise happens only after bodies have moved.
    void RequestNewContacts() { m_HasNewFixture = true; }

    int32_t GetBodyCount() const { return int32_t(m_StaticBodies.size() + m_MovingBodies.size()); }
    int32_t GetJointCount() const { return m_JointCount; }
    PhysicsBody2D* GetBodyList() const { return m_Bodies; } ///< the newest first
    PhysicsJoint2D* GetJointList() const { return m_Joints; }
    /// The bodies that are not static, and those that are. Their order changes when one leaves.
    const dynamic_array<PhysicsBody2D*>& GetMovingBodies() const { return m_MovingBodies; }
    const dynamic_array<PhysicsBody2D*>& GetStaticBodies() const { return m_StaticBodies; }

    ContactManager2D& GetContactManager() { return m_ContactManager; }
    BroadPhase2D& GetBroadPhase() { return m_ContactManager.broadPhase; }
    BlockAllocator2D& GetBlockAllocator() { return m_BlockAllocator; }
    StackAllocator2D& GetStackAllocator() { return m_StackAllocator; }

    Vector2f gravity;
    bool allowSleep = true;
    bool warmStarting = true;
    bool continuousPhysics = true;

private:
    friend struct PhysicsBody2D;

    /// Called for a body that becomes static, or is so no longer.
    void MoveToOtherList(PhysicsBody2D& body, PhysicsBodyType2D newType);
    void FreeFixture(PhysicsFixture2D* fixture);
    void ReleaseShape(PhysicsFixture2D& fixture);

    dynamic_array<PhysicsBody2D*>& GetList(PhysicsBodyType2D type);
    void AddToList(PhysicsBody2D& body, PhysicsBodyType2D type);
    void RemoveFromList(PhysicsBody2D& body);
    void ClearForces();
    void UpdateTriggerContacts();

    BlockAllocator2D m_BlockAllocator;
    ContactManager2D m_ContactManager;
    PhysicsBody2D* m_Bodies = nullptr;
    PhysicsJoint2D* m_Joints = nullptr;
    int32_t m_JointCount = 0;
    dynamic_array<PhysicsBody2D*> m_MovingBodies;
    dynamic_array<PhysicsBody2D*> m_StaticBodies;
    float m_PreviousInverseDt = 0;
    bool m_HasNewFixture = false;
    bool m_IsLocked = false;
    StackAllocator2D m_StackAllocator;
};

template <class Callback>
void PhysicsWorld2D::QueryAABB(const AABB2D& box, Callback&& callback) const
{
    const DynamicTree2D& tree = m_ContactManager.broadPhase.GetTree();
    tree.Query(box,
               [&](int32_t leaf) { return callback(*static_cast<const FixtureProxy2D*>(tree.GetUserData(leaf))); });
}

template <class Callback>
void PhysicsWorld2D::RayCast(const Vector2f& point1, const Vector2f& point2, Callback&& callback) const
{
    const DynamicTree2D& tree = m_ContactManager.broadPhase.GetTree();
    tree.RayCast({point1, point2, 1},
                 [&](const RayCastInput2D& input, int32_t leaf) -> float
                 {
                     const auto& proxy = *static_cast<const FixtureProxy2D*>(tree.GetUserData(leaf));
                     PhysicsFixture2D& fixture = *proxy.fixture;
                     RayCastOutput2D hit;
                     if (!fixture.shape->RayCast(hit, input, fixture.body->transform, proxy.childIndex))
                         return -1;
                     const Vector2f point = point1 + hit.fraction * (point2 - point1);
                     return callback(fixture, point, hit.normal, hit.fraction);
                 });
}

template <class Callback>
void PhysicsWorld2D::SweepAABB(const AABB2D& box, const Vector2f& way, Callback&& callback) const
{
    const DynamicTree2D& tree = m_ContactManager.broadPhase.GetTree();
    const Vector2f center = 0.5F * (box.lowerBound + box.upperBound);
    tree.RayCast(
        {center, center + way, 1},
        [&](const RayCastInput2D&, int32_t leaf) -> float
        { return callback(*static_cast<const FixtureProxy2D*>(tree.GetUserData(leaf))); },
        0.5F * (box.upperBound - box.lowerBound));
}
