/*
 * Keeps bullets from passing through other shapes within a step. Each round takes the contact with
 * the earliest time of impact, moves its two bodies to that time, gathers a small island around
 * them and solves it for the rest of the step. The times are stored in the contacts, and
 * kTimeOfImpact tells that a stored one still holds. ReleaseIsland clears that flag for the
 * contacts of the dynamic bodies it releases, so the next search computes them again. The rounds
 * end when no impact is left that is early enough.
 */
#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"
#include "Modules/Physics2D/Solver/Island2D.h"
#include "Modules/Physics2D/Solver/StepBlocks2D.h"

#include <algorithm>

namespace
{
// Contacts with a count of 0 to 8 still take part in the search; from 9 on they are passed over.
constexpr int32_t kMaxSubSteps = 8;
// The island's memory is allocated for these two limits, and IsFull keeps AddNeighbours within
// them.
constexpr int32_t kMaxTOIBodies = 64;
constexpr int32_t kMaxTOIContacts = 32;
// About 1.2 millionths of the step before its end. It keeps 1 - alpha above 0, by which a later
// Sweep2D::Advance divides and from which the sub-step gets its length.
constexpr float kLatestImpact = 1 - 10 * kSolverEpsilon;

/// A body's place before an attempt that may come to nothing.
class SavedPose
{
public:
    explicit SavedPose(PhysicsBody2D& body) : m_Body(body), m_Sweep(body.sweep) {}
    void Restore() const
    {
        // The transform has to be brought back in line with the sweep. Nothing else is saved, so
        // other changes to the body remain.
        m_Body.sweep = m_Sweep;
        m_Body.UpdateTransform();
    }

private:
    PhysicsBody2D& m_Body;
    const Sweep2D m_Sweep;
};

// The blocks may run in parallel, so the function must write to nothing but its own item.
template <class T, class Function>
void ForEachItem(const dynamic_array<T*>& items, const Function& function)
{
    ForEachBlock2D(items.size(), g_SolverSettings2D.jobOptions.m_ClearFlagsPerJob,
                   [&](size_t first, size_t end)
                   {
                       for (size_t i = first; i < end; ++i)
                           function(*items[i]);
                   });
}

void ClearFlags(PhysicsWorld2D& world)
{
    const auto clearBody = [](PhysicsBody2D& body)
    {
        // Membership left from the discrete solve would make bodies look as if they were in an
        // impact's island already. The sweeps count from the start of the step again.
        body.flags &= ~PhysicsBody2D::kIsland;
        body.sweep.alpha0 = 0;
        body.islandIndex = -1;
    };
    ForEachItem(world.GetMovingBodies(), clearBody);
    ForEachItem(world.GetStaticBodies(), clearBody);
    // All contacts: what a bullet hits has to keep standing on its ground.
    const auto clearContact = [](PhysicsContact2D& contact)
    {
        contact.flags &= ~(PhysicsContact2D::kTimeOfImpact | PhysicsContact2D::kIsland);
        contact.toiCount = 0;
        // 1 stands for no impact, as the search accepts only times below it.
        contact.toi = 1;
    };
    ForEachItem(world.GetContactManager().normalContacts, clearContact);
    ForEachItem(world.GetContactManager().continuousContacts, clearContact);
}

/// The part of the step after which the contact's fixtures touch; 1 when they don't.
float ComputeTimeOfImpact(const PhysicsContact2D& contact)
{
    // These are copies, because other jobs may read the same body for other contacts. After an
    // earlier impact one body can be further on than the other; the one behind is advanced so that
    // both sweeps begin at the same time.
    Sweep2D sweepA = contact.GetBodyA().sweep;
    Sweep2D sweepB = contact.GetBodyB().sweep;
    const float alpha0 = std::max(sweepA.alpha0, sweepB.alpha0);
    if (sweepA.alpha0 < alpha0)
        sweepA.Advance(alpha0);
    else if (sweepB.alpha0 < alpha0)
        sweepB.Advance(alpha0);
    const DistanceProxy2D proxyA(*contact.fixtureA->shape, contact.childIndexA);
    const DistanceProxy2D proxyB(*contact.fixtureB->shape, contact.childIndexB);
    const TOIOutput2D output = TimeOfImpact({proxyA, proxyB, sweepA, sweepB, 1});
    // The result counts from alpha0: with alpha0 at 0.5 and t at 0.4, the impact is at 0.5 + 0.5 *
    // 0.4 = 0.7 of the step. Rounding must not lift it above 1.
    return output.state == TOIOutput2D::kTouching ? std::min(alpha0 + (1 - alpha0) * output.t, 1.0F) : 1;
}

bool MayHaveImpact(const PhysicsContact2D& contact)
{
    // At least one of the two has to be a bullet.
    return !contact.hasSensor && contact.IsAnyBodyMoving() &&
           ((contact.GetBodyA().flags | contact.GetBodyB().flags) & PhysicsBody2D::kBullet);
}

/// Returns null when nothing touches any more in this step.
PhysicsContact2D* FindFirstImpact(const dynamic_array<PhysicsContact2D*>& contacts)
{
    // Only a strictly earlier time wins, so among equal ones the contact met first stays.
    const auto getEarlier = [](PhysicsContact2D* first, PhysicsContact2D& contact)
    { return contact.toi < (first ? first->toi : 1) ? &contact : first; };
    BlockFindings2D<PhysicsContact2D*> firsts;
    // Each block reports its own earliest contact, if it has one, and the loop below picks the
    // earliest of those.
    firsts.Find(contacts.size(), g_SolverSettings2D.jobOptions.m_FindNearestContactsPerJob,
                [&](size_t begin, size_t end, dynamic_array<PhysicsContact2D*>& found)
                {
                    PhysicsContact2D* first = nullptr;
                    for (size_t i = begin; i < end; ++i)
                    {
                        PhysicsContact2D& contact = *contacts[i];
                        if (!contact.HasFlags(PhysicsContact2D::kEnabled) || contact.toiCount > kMaxSubSteps)
                            continue;
                        if (!contact.HasFlags(PhysicsContact2D::kTimeOfImpact))
                        {
                            // Nothing is stored for such a contact, so the next search asks again,
                            // when a body may have begun to move.
                            if (!MayHaveImpact(contact))
                                continue;
                            contact.toi = ComputeTimeOfImpact(contact);
                            contact.flags |= PhysicsContact2D::kTimeOfImpact;
                        }
                        first = getEarlier(first, contact);
                    }
                    if (first)
                        found.push_back(first);
                });
    PhysicsContact2D* first = nullptr;
    firsts.ForEach([&](PhysicsContact2D* contact) { first = getEarlier(first, *contact); });
    return first && first->toi <= kLatestImpact ? first : nullptr;
}

bool UpdateAndTest(PhysicsContact2D& contact, ContactListener2D* listener)
{
    // Both bodies must have been moved to the time of impact before, since the update is to judge
    // them there.
    contact.Update(listener);
    return contact.HasFlags(PhysicsContact2D::kEnabled | PhysicsContact2D::kTouching);
}

bool IsFull(const Island2D& island)
{
    // Testing for equality is enough: AddNeighbours adds at most one contact and one body between
    // two checks.
    return island.GetBodyCount() == kMaxTOIBodies || island.GetContactCount() == kMaxTOIContacts;
}

void AddToIsland(Island2D& island, PhysicsBody2D& body)
{
    body.flags |= PhysicsBody2D::kIsland;
    island.Add(body);
}

void AddToIsland(Island2D& island, PhysicsContact2D& contact)
{
    contact.flags |= PhysicsContact2D::kIsland;
    island.Add(contact);
}

/// Adds what the body touches at the time of the impact.
void AddNeighbours(Island2D& island, PhysicsBody2D& body, float alpha, ContactListener2D* listener)
{
    for (const ContactEdge2D* edge = body.contacts; edge && !IsFull(island); edge = edge->next)
    {
        PhysicsContact2D& contact = *edge->contact;
        PhysicsBody2D& other = *edge->other;
        // A dynamic neighbour joins only if it or the body is a bullet. Static and kinematic ones
        // may join in any case.
        if (contact.HasFlags(PhysicsContact2D::kIsland) || contact.hasSensor ||
            (other.IsDynamic() && !((body.flags | other.flags) & PhysicsBody2D::kBullet)))
            continue;
        const SavedPose pose(other);
        const bool isInIsland = other.flags & PhysicsBody2D::kIsland;
        // Members of the island have been advanced to this time already.
        if (!isInIsland)
            other.Advance(alpha);
        if (!UpdateAndTest(contact, listener))
        {
            pose.Restore();
            continue;
        }
        // The contact joins even when both its bodies are members, but a body joins only once.
        AddToIsland(island, contact);
        if (isInIsland)
            continue;
        if (!other.IsStatic())
            other.WakeUp();
        AddToIsland(island, other);
    }
}

/// The island's bodies have moved once more: what they may meet has to be found again.
void ReleaseIsland(PhysicsWorld2D& world, const Island2D& island)
{
    // Only the dynamic members still have kIsland when the fixtures are synchronized.
    for (int32_t i = 0; i < island.GetBodyCount(); ++i)
        if (!island.GetBody(i).IsDynamic())
            island.GetBody(i).flags &= ~PhysicsBody2D::kIsland;
    world.SynchronizeFixtures(island.GetBodies(), size_t(island.GetBodyCount()),
                              g_SolverSettings2D.jobOptions.m_SyncContinuousFixturesPerJob);
    for (int32_t i = 0; i < island.GetBodyCount(); ++i)
    {
        PhysicsBody2D& body = island.GetBody(i);
        if (!body.IsDynamic())
            continue;
        body.flags &= ~PhysicsBody2D::kIsland;
        // The bodies took a new way from the impact on, so times stored for their contacts no
        // longer hold.
        for (const ContactEdge2D* edge = body.contacts; edge; edge = edge->next)
            edge->contact->flags &= ~(PhysicsContact2D::kTimeOfImpact | PhysicsContact2D::kIsland);
    }
    world.GetContactManager().FindNewContacts();
}
} // namespace

void SolveContinuous(PhysicsWorld2D& world, const TimeStep2D& step)
{
    ContactManager2D& contactManager = world.GetContactManager();
    if (contactManager.continuousContacts.empty())
        return;
    // Impact islands hold no joints, hence the 0.
    const IslandMemory2D memory(world.GetStackAllocator(), kMaxTOIBodies, kMaxTOIContacts, 0);
    Island2D island(memory, world, step);
    ClearFlags(world);
    while (PhysicsContact2D* impact = FindFirstImpact(contactManager.continuousContacts))
    {
        const float alpha = impact->toi;
        PhysicsBody2D& bodyA = impact->GetBodyA();
        PhysicsBody2D& bodyB = impact->GetBodyB();
        const SavedPose poseA(bodyA), poseB(bodyB);
        bodyA.Advance(alpha);
        bodyB.Advance(alpha);
        const bool isHit = UpdateAndTest(*impact, contactManager.listener);
        impact->flags &= ~PhysicsContact2D::kTimeOfImpact;
        // Counted for false alarms too, which limits how often one contact can come up in a step.
        ++impact->toiCount;
        if (!isHit)
        {
            // They don't really touch: the search found an impact by rounding.
            impact->flags &= ~PhysicsContact2D::kEnabled;
            poseA.Restore();
            poseB.Restore();
            continue;
        }

        impact->WakeBodies();
        island.Clear();
        AddToIsland(island, bodyA);
        AddToIsland(island, bodyB);
        AddToIsland(island, *impact);
        // Starting from a static body would mean looking through everything that rests on the
        // ground.
        for (PhysicsBody2D* body : {&bodyA, &bodyB})
            if (body->IsDynamic())
                AddNeighbours(island, *body, alpha, contactManager.listener);
        island.CacheIndices();

        TimeStep2D subStep = step;
        // With alpha at 0.75 and a step of 0.02, this is 0.25 * 0.02 = 0.005, and its inverse is
        // 200.
        subStep.dt = (1 - alpha) * step.dt;
        subStep.inverseDt = 1 / subStep.dt;
        subStep.dtRatio = 1;
        subStep.positionIterations = 20;
        // Impulses stored by the discrete solve belong to the whole step, so they are no starting
        // point for a part of it.
        subStep.warmStarting = false;
        island.SolveTOI(subStep);
        ReleaseIsland(world, island);
    }
}
