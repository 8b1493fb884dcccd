/*
 * Solves the whole step in one go, without looking for impacts inside it. After the flags are
 * cleared, each awake body that no island has taken yet becomes the seed of one, and IslandBuilder
 * fills it by following contacts and joints. The island is solved at once or, with multithreading,
 * copied into a task that gathers islands until they are worth a job. When all are solved and
 * finished, the fixtures follow their bodies and new contacts are sought.
 */
#include "Modules/Physics2D/Solver/Island2D.h"
#include "Modules/Physics2D/Solver/StepBlocks2D.h"

#include <deque>

namespace
{
void ClearIslandFlags(PhysicsWorld2D& world)
{
    const int32_t itemsPerJob = g_SolverSettings2D.jobOptions.m_ClearFlagsPerJob;
    const auto clear = [&](const auto& list, uint32_t flags)
    {
        ForEachBlock2D(list.size(), itemsPerJob,
                       [&](size_t first, size_t end)
                       {
                           for (size_t i = first; i < end; ++i)
                               list[i]->flags &= ~flags;
                       });
    };
    clear(world.GetMovingBodies(), PhysicsBody2D::kIsland | PhysicsBody2D::kCreatedAsleep);
    // Static bodies can be in several islands, so the builder goes by their islandIndex and not by
    // kIsland.
    clear(world.GetStaticBodies(), PhysicsBody2D::kCreatedAsleep);
    clear(world.GetContactManager().normalContacts, PhysicsContact2D::kIsland);
    clear(world.GetContactManager().continuousContacts, PhysicsContact2D::kIsland);
    for (PhysicsJoint2D* joint = world.GetJointList(); joint; joint = joint->next)
        joint->isInIsland = false;
}

/// Gathers all that hangs together with a body, through others that are not static.
class IslandBuilder
{
public:
    IslandBuilder(Island2D& island, PhysicsWorld2D& world)
        : m_Island(island), m_Stack(world.GetStackAllocator(), world.GetMovingBodies().size())
    {
    }

    // Goes depth first with a stack of its own instead of recursion, so a long row of bodies
    // cannot exhaust the call stack.
    void Build(PhysicsBody2D& seed)
    {
        Push(seed);
        while (m_StackCount > 0)
        {
            PhysicsBody2D& body = *m_Stack[--m_StackCount];
            m_Island.Add(body);
            // This wakes sleeping bodies that hang together with an awake one.
            body.flags |= PhysicsBody2D::kAwake;
            FollowContacts(body);
            FollowJoints(body);
        }
    }

private:
    void Push(PhysicsBody2D& body)
    {
        if (body.IsStatic())
        {
            // A static body joins the island but is not put on the stack, so nothing spreads
            // through it: two boxes on one floor make two islands. An index of 0 or more means
            // that it has joined already.
            if (body.islandIndex < 0)
                m_Island.Add(body);
        }
        else if (!(body.flags & PhysicsBody2D::kIsland))
        {
            // Set when the body is pushed, not when it is popped, so it cannot be pushed twice.
            // The stack has room for each moving body once and relies on this.
            body.flags |= PhysicsBody2D::kIsland;
            m_Stack[m_StackCount++] = &body;
        }
    }
    void FollowContacts(const PhysicsBody2D& body)
    {
        for (const ContactEdge2D* edge = body.contacts; edge; edge = edge->next)
        {
            constexpr uint32_t kWanted = PhysicsContact2D::kTouching | PhysicsContact2D::kEnabled;
            // One comparison for three conditions: touching and enabled must be set, kIsland must
            // not. At least one of the bodies has to be dynamic as well.
            if ((edge->contact->flags & (kWanted | PhysicsContact2D::kIsland)) != kWanted || edge->contact->hasSensor ||
                !(body.IsDynamic() || edge->other->IsDynamic()))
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
            // The second body would reach the same joint again through its own list. A joint to an
            // inactive body stays out of the island.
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

/// Some islands that a job solves, one after the other. Small ones are not worth a job each.
struct SolveDiscreteIslandTask
{
    void Add(const Island2D& island)
    {
        const PhysicsJobOptions2D& options = g_SolverSettings2D.jobOptions;
        islands.push_back(island);
        // Widened before multiplying, so that large counts do not overflow 32 bits.
        cost += int64_t(options.m_IslandSolverBodyCostScale) * island.GetBodyCount() +
                int64_t(options.m_IslandSolverContactCostScale) * island.GetContactCount() +
                int64_t(options.m_IslandSolverJointCostScale) * island.GetJointCount();
    }
    bool IsWorthJob() const { return cost >= g_SolverSettings2D.jobOptions.m_IslandSolverCostThreshold; }
    void Schedule()
    {
        const auto solve = [](void* task)
        {
            for (Island2D& island : static_cast<SolveDiscreteIslandTask*>(task)->islands)
                island.Solve();
        };
        // The job gets the address of this task, which must neither move nor get more islands
        // until the fence is synced.
        ScheduleJob(solved, solve, this);
    }

    dynamic_array<Island2D> islands;
    int64_t cost = 0;
    JobFence solved;
};

void SolveIslands(PhysicsWorld2D& world, const TimeStep2D& step)
{
    const bool useJobs = g_SolverSettings2D.jobOptions.useMultithreading;
    const ContactManager2D& contactManager = world.GetContactManager();
    const size_t contactCount = contactManager.normalContacts.size() + contactManager.continuousContacts.size();
    const size_t jointCount = size_t(world.GetJointCount());
    // Each island has a static body once: so many times may one be met.
    const size_t bodyCount = size_t(world.GetBodyCount()) + (useJobs ? contactCount + jointCount : 0);
    // With jobs, all islands exist side by side until the end, and each contact or joint can bring
    // in one static body at most. So 10 bodies, 12 contacts and 3 joints need room for 25; without
    // jobs, 10 are enough, as the island is cleared each time.
    const IslandMemory2D memory(world.GetStackAllocator(), bodyCount, contactCount, jointCount);
    Island2D island(memory, world, step);
    IslandBuilder builder(island, world);
    std::deque<SolveDiscreteIslandTask> tasks; // they stay where they are

    constexpr uint16_t kSeedMask = PhysicsBody2D::kIsland | PhysicsBody2D::kAwake | PhysicsBody2D::kActive;
    for (PhysicsBody2D* seed : world.GetMovingBodies())
    {
        // A group in which all bodies sleep has no seed and is left out of the step.
        if ((seed->flags & kSeedMask) != (PhysicsBody2D::kAwake | PhysicsBody2D::kActive))
            continue;
        builder.Build(*seed);
        island.CacheIndices();
        if (!useJobs)
        {
            island.Solve();
            island.Finish();
            island.Clear();
            continue;
        }
        // A task worth a job has been scheduled already and must not grow. If the threshold were
        // 1000, islands that cost 400 and 700 would share a task and the next would begin a new
        // one.
        if (tasks.empty() || tasks.back().IsWorthJob())
            tasks.emplace_back();
        tasks.back().Add(island);
        island.BeginNext();
        if (tasks.back().IsWorthJob())
            tasks.back().Schedule();
    }
    // The last task may have stayed below the threshold. One that reached it was scheduled in the
    // loop and must not start twice.
    if (!tasks.empty() && !tasks.back().IsWorthJob())
        tasks.back().Schedule();
    for (SolveDiscreteIslandTask& task : tasks)
        SyncFence(task.solved);
    // Runs on the calling thread after all the jobs, in the order in which the islands were built.
    for (SolveDiscreteIslandTask& task : tasks)
        for (Island2D& each : task.islands)
            each.Finish();
}
} // namespace

void SolveDiscrete(PhysicsWorld2D& world, const TimeStep2D& step)
{
    ClearIslandFlags(world);
    SolveIslands(world, step);
    const dynamic_array<PhysicsBody2D*>& bodies = world.GetMovingBodies();
    world.SynchronizeFixtures(bodies.data(), bodies.size(), g_SolverSettings2D.jobOptions.m_SyncDiscreteFixturesPerJob);
    // The search needs the fixtures at their new places, so it comes after the synchronization.
    world.GetContactManager().FindNewContacts();
}
