#pragma once

#include "Modules/Physics2D/Contacts/ContactCallbackTracker2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/IntrusiveList.h"

#include <memory>

class Collider2D;
class Effector2D;
class Joint2D;
class LayerCollisionFilter2D;
class Rigidbody2D;
struct MovementState2D;

/// A 2D physics scene: a world of its own, in which nothing touches anything of another one, and all components that
/// the steps of this world concern.
///
/// The Physics2DManager makes and releases scenes, and steps them. Components enter their names here when they awake.
/// Main thread only.
class PhysicsSceneWorld
{
public:
    static constexpr int32_t kDepthCount = 64;

    PhysicsSceneWorld(uint32_t sceneHandle, const Vector2f& gravity);
    ~PhysicsSceneWorld();

    uint32_t GetHandle() const { return m_Handle; }
    PhysicsWorld2D* GetWorld() const { return m_World.get(); }
    /// A body that stands still. Colliders without a body of their own belong to it.
    PhysicsBody2D& GetGroundBody() const { return *m_GroundBody; }
    ContactCallbackTracker2D& GetContacts() { return m_Contacts; }

    /// Whether there is nothing but the ground, and nothing on it. Such a scene needs no steps, and nothing is found in
    /// it.
    bool IsEmpty() const;
    /// Gives an empty scene a new world, since large ones never give their memory back.
    void RecreateWorld(const Vector2f& gravity);
    void Step(float dt, int32_t velocityIterations, int32_t positionIterations);

    // --- Bodies. Those nearer to the root of their hierarchy are written back first. ---

    void AddBody(Rigidbody2D& body);
    void RemoveBody(Rigidbody2D& body);
    template <class Function>
    void ForEachBody(const Function& function) const
    {
        for (const IntrusiveList<Rigidbody2D>& list : m_Bodies)
            for (Rigidbody2D& body : list)
                function(body);
    }
    /// The states of all bodies that are not static, in their order. They stay where they are until a body comes, goes
    /// or changes.
    const dynamic_array<MovementState2D*>& GetMovementStates();

    // --- Joints that can break ---

    /// Adds a joint that can break. It is asked last, even if it was in the list already.
    void AddBreakableJoint(ListNode<Joint2D>& joint) { m_BreakableJoints.PushBack(joint); }
    /// Breaks the joints that the step was too much for. Each joint that was there before is asked once, whatever
    /// scripts do when one breaks.
    void BreakJoints();

    // --- Effectors ---

    void AddEffector(ListNode<Effector2D>& effector) { m_Effectors.PushBack(effector); }
    void UpdateEffectors(float step);

    // --- Pairs of colliders that never touch, whatever their layers ---

    void SetIgnoreCollision(Collider2D& colliderA, Collider2D& colliderB, bool ignore);
    bool GetIgnoreCollision(const Collider2D* colliderA, const Collider2D* colliderB) const;
    void RemoveIgnoredPairs(const Collider2D& collider);

    bool isSimulating = false;
    bool isUnwanted = false; ///< goes as soon as the step is over
    double lastSimulationTime = 0;
    float lastSimulationStep = 0;

private:
    void CreateWorld(const Vector2f& gravity);

    const uint32_t m_Handle;
    ContactCallbackTracker2D m_Contacts;
    std::unique_ptr<LayerCollisionFilter2D> m_ContactFilter;
    std::unique_ptr<PhysicsWorld2D> m_World;
    PhysicsBody2D* m_GroundBody = nullptr;
    IntrusiveList<Rigidbody2D> m_Bodies[kDepthCount];
    IntrusiveList<Joint2D> m_BreakableJoints;
    IntrusiveList<Effector2D> m_Effectors;
    dynamic_array<MovementState2D*> m_MovementStates{kMemPhysics2D};
    bool m_AreMovementStatesDirty = false;
    core::hash_set<ColliderPairID, HashColliderPairID> m_IgnoredPairs{kMemPhysics2D};
};
