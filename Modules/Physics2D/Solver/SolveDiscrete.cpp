#include "Modules/Physics2D/Solver/Island2D.h"

namespace
{
void ClearIslandFlags(PhysicsWorld2D& world)
{
    for (PhysicsBody2D* body = world.GetBodyList(); body; body = body->next)
        body->flags &= ~(PhysicsBody2D::kIsland | PhysicsBody2D::kCreatedAsleep);
    for (PhysicsContact2D* contact = world.GetContactManager().contacts; contact; contact = contact->next)
        contact->flags &= ~PhysicsContact2D::kIsland;
    for (PhysicsJoint2D* joint = world.GetJointList(); joint; joint = joint->next)
        joint->isInIsland = false;
}

/// Whether the contact ties its bodies together in this step.
bool IsSolved(const PhysicsContact2D& contact)
{
    constexpr uint32_t kMask = PhysicsContact2D::kIsland | PhysicsContact2D::kTouching | PhysicsContact2D::kEnabled;
    return (contact.flags & kMask) == (PhysicsContact2D::kTouching | PhysicsContact2D::kEnabled) &&
           !contact.HasSensor() && (contact.GetBodyA().IsDynamic() || contact.GetBodyB().IsDynamic());
}

/// Gathers all that hangs together with a body, through others that are not static.
class IslandBuilder
{
public:
    IslandBuilder(Island2D& island, StackAllocator2D& allocator, int32_t bodyCount)
        : m_Island(island), m_Stack(allocator, bodyCount)
    {
    }

    void Build(PhysicsBody2D& seed)
    {
        m_Island.Clear();
        Push(seed);
        while (m_StackCount > 0)
        {
            PhysicsBody2D& body = *m_Stack[--m_StackCount];
            m_Island.Add(body);
            if (body.IsStatic())
                continue;
            body.flags |= PhysicsBody2D::kAwake;
            FollowContacts(body);
            FollowJoints(body);
        }
        m_Island.CacheIndices();
    }

private:
    void Push(PhysicsBody2D& body)
    {
        if (body.flags & PhysicsBody2D::kIsland)
            return;
        body.flags |= PhysicsBody2D::kIsland;
        m_Stack[m_StackCount++] = &body;
    }
    void FollowContacts(const PhysicsBody2D& body)
    {
        for (const ContactEdge2D* edge = body.contacts; edge; edge = edge->next)
        {
            if (!IsSolved(*edge->contact))
                continue;
            edge->contact->flags |= PhysicsContact2D::kIsland;
            m_Island.Add(*edge->contact);
            Push(*edge->other);
        }
    }
    void FollowJoints(const PhysicsBody2D& body)
    {
        for (const JointEdge2D* edge = body.joints; edge; edge = edge->next)
        {
            if (edge->joint->isInIsland || !(edge->other->flags & PhysicsBody2D::kActive))
                continue;
            edge->joint->isInIsland = true;
            m_Island.Add(*edge->joint);
            Push(*edge->other);
        }
    }

    Island2D& m_Island;
    int32_t m_StackCount = 0;
    ScratchArray2D<PhysicsBody2D*> m_Stack;
};

void SolveIslands(PhysicsWorld2D& world, const TimeStep2D& step)
{
    const ContactManager2D& contactManager = world.GetContactManager();
    const size_t contactCount = contactManager.normalContacts.size() + contactManager.continuousContacts.size();
    Island2D island(world, world.GetBodyCount(), int32_t(contactCount), world.GetJointCount());
    IslandBuilder builder(island, world.GetStackAllocator(), world.GetBodyCount());
    constexpr uint16_t kSeedMask = PhysicsBody2D::kIsland | PhysicsBody2D::kAwake | PhysicsBody2D::kActive;
    for (PhysicsBody2D* seed : world.GetMovingBodies())
    {
        if ((seed->flags & kSeedMask) != (PhysicsBody2D::kAwake | PhysicsBody2D::kActive))
            continue;
        builder.Build(*seed);
        island.Solve(step, world.gravity, world.allowSleep);
        for (int32_t i = 0; i < island.GetBodyCount(); ++i)
            if (island.GetBody(i).IsStatic())
                island.GetBody(i).flags &= ~PhysicsBody2D::kIsland; // it bounds others, too
    }
}
} // namespace

void SolveDiscrete(PhysicsWorld2D& world, const TimeStep2D& step)
{
    ClearIslandFlags(world);
    SolveIslands(world, step);
    for (PhysicsBody2D* body : world.GetMovingBodies())
        if (body->flags & PhysicsBody2D::kIsland)
            body->SynchronizeFixtures();
    world.GetContactManager().FindNewContacts();
}
