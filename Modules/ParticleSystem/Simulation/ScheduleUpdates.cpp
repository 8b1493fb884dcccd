/*
 * Turns a list of particle systems into jobs, ordered so that systems can share sub-emitters.
 * UpdateAll marks the sub-emitters, hands out the collision budget and waits for the last
 * rendering. An UpdateScheduler then prepares a context for each root and, recursively, for what
 * it emits into, schedules one job per context, waits for those that read physics and tells the
 * scripts. All this runs on the main thread except the function handed to the dispatcher. The
 * steps have to keep their order, as later ones read what earlier ones have stored.
 */
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_Simulate("ParticleSystem.Simulate", kProfilerParticles);
static ProfilerMarker s_UpdateJob("ParticleSystem.UpdateJob", kProfilerParticles);

/// The updates of one call: first all are prepared, then their jobs scheduled. A system emits into its sub-emitters. So
/// its job comes after theirs, and after those of others that emit into the same ones.
class ParticleSystemManager::UpdateScheduler
{
public:
    // An explicit time replaces both the scaled and the unscaled one, so useUnscaledTime makes no
    // difference then.
    explicit UpdateScheduler(const float* deltaTime)
        : m_Flags(deltaTime ? uint32_t(ParticleSystemUpdateContext::kExplicitDeltaTime) : 0)
        , m_DeltaTime(deltaTime ? *deltaTime : GetTimeManager().GetDeltaTime())
        , m_UnscaledDeltaTime(deltaTime ? *deltaTime : GetTimeManager().GetActiveTime().GetUnpausedDeltaTime())
    {
    }

    void PrepareRoot(ParticleSystem& system) { Prepare(system, IsPlaying(system)); }
    void ScheduleJobs();
    /// While they run, nothing in the physics may change.
    void AwaitPhysicsReaders();
    /// Scripts may add jobs of their own then.
    void SendMessages();

private:
    struct Update
    {
        ParticleSystem* system;
        ParticleSystemUpdateContext::Ref context;
        bool isOpen;       // its sub-emitters are being prepared
        bool readsPhysics; // itself or by a sub-emitter
    };

    static bool IsPlaying(ParticleSystem& system)
    {
        return system.GetState().playState == ParticleSystemPlayState::kPlaying;
    }
    static void CollectBelow(ParticleSystemUpdateContext& context, dynamic_array<ParticleSystem*>& systems);

    ParticleSystemUpdateContext::Ref Prepare(ParticleSystem& system, bool isRunning);
    size_t Find(const ParticleSystem& system) const;

    const uint32_t m_Flags;
    const float m_DeltaTime;
    const float m_UnscaledDeltaTime;
    dynamic_array<Update> m_Updates{kMemTempAlloc};
    dynamic_array<size_t> m_Order{kMemTempAlloc}; // sub-emitters first
};

size_t ParticleSystemManager::UpdateScheduler::Find(const ParticleSystem& system) const
{
    // updateIndex may stem from an earlier call, so it counts only if the entry there belongs to
    // this system. The size of m_Updates means not found.
    const size_t index = system.m_Schedule.updateIndex;
    return index < m_Updates.size() && m_Updates[index].system == &system ? index : m_Updates.size();
}

/// Returns null when that would lead back to the system.
ParticleSystemUpdateContext::Ref ParticleSystemManager::UpdateScheduler::Prepare(ParticleSystem& system, bool isRunning)
{
    const float deltaTime = !isRunning                                 ? 0
                            : system.GetMainSettings().useUnscaledTime ? m_UnscaledDeltaTime
                                                                       : m_DeltaTime;
    // A system reached by several ways keeps one context and the longest of the times: 0 by a
    // paused parent and 0.02 by a running one make 0.02. If it is still open, the way has led back
    // to it, as in A, B, A, and the null makes the caller drop that entry.
    if (const size_t known = Find(system); known < m_Updates.size())
    {
        Update& update = m_Updates[known];
        update.context->deltaTime = std::max(update.context->deltaTime, deltaTime);
        return update.isOpen ? ParticleSystemUpdateContext::Ref() : update.context;
    }

    // The index is kept rather than a reference, because preparing the children may make m_Updates
    // grow and move.
    const size_t index = system.m_Schedule.updateIndex = m_Updates.size();
    const ParticleSystemUpdateContext::Ref context = ParticleSystemUpdateContext::Create(system, m_Flags, deltaTime);
    context->Prepare();
    const ParticleSystemModules& modules = system.GetModules();
    m_Updates.push_back({&system, context, true, modules.collision.ReadsPhysics() || modules.trigger.enabled});
    for (int type = 0; type < kSubEmitterTypeCount; ++type)
    {
        auto& entries = context->GetSubEmitters(SubEmitterType(type));
        for (size_t i = 0; i < entries.size();)
        {
            ParticleSystem& child = entries[i].context->system;
            // Has to be asked before EnsurePlayingForEmission, which may change the play state.
            const bool isChildRunning = isRunning || IsPlaying(child);
            child.EnsurePlayingForEmission();
            child.GetState().stopEmitting = true;
            child.GetState().stopTime = context->now;
            entries[i].context = Prepare(child, isChildRunning);
            if (!entries[i].context)
            {
                entries.erase(entries.begin() + i);
                continue;
            }
            // The child has an entry by now, so Find succeeds, and its own flag already covers
            // what lies below it.
            m_Updates[index].readsPhysics |= m_Updates[Find(child)].readsPhysics;
            ++i;
        }
    }
    m_Updates[index].isOpen = false;
    // Added after its children: if A emits into B and B into C, the order is C, B, A.
    m_Order.push_back(index);
    return context;
}

void ParticleSystemManager::UpdateScheduler::CollectBelow(ParticleSystemUpdateContext& context,
                                                          dynamic_array<ParticleSystem*>& systems)
{
    context.ForEachSubEmitter(
        [&](const ParticleSystemUpdateContext::SubEmitter& entry)
        {
            ParticleSystem* const system = &entry.context->system;
            if (contains(systems, system))
                return;
            systems.push_back(system);
            CollectBelow(*entry.context, systems);
        });
}

void ParticleSystemManager::UpdateScheduler::ScheduleJobs()
{
    constexpr int32_t kJobsInBatch = 100;
    JobBatchDispatcher dispatcher(kJobsInBatch);
    bool isPhysicsReady = false;
    dynamic_array<ParticleSystem*> below(kMemTempAlloc);
    dynamic_array<JobFence> dependencies(kMemTempAlloc);
    for (const size_t index : m_Order)
    {
        const Update& update = m_Updates[index];
        // The exchange is reached only for an update that reads physics, so the transforms are
        // synced at most once, before the first such job, and not at all without one.
        if (update.readsPhysics && !std::exchange(isPhysicsReady, true))
        {
            if (Physics2DModuleInterface* const physics = GetPhysics2DModuleInterface())
                physics->SyncTransformsIfAutomatic();
            if (PhysicsModuleInterface* const physics = GetPhysicsModuleInterface())
                physics->SyncTransformsIfAutomatic();
        }
        below.clear();
        CollectBelow(*update.context, below);
        dependencies.clear();
        // The fence of a sub-emitter is that of the last job that touches it. If A and B both emit
        // into C, the order is C, A, B: A waits for C's own job, C then takes A's fence, and so B
        // waits for A.
        for (const ParticleSystem* system : below)
            dependencies.push_back(system->m_Schedule.fence);

        ParticleSystemUpdateContext* const context = update.context.Get();
        context->collisionQueryBudget = update.system->m_Schedule.collisionBudget;
        // The job holds a reference of its own and releases it at the end, since SendMessages
        // drops those in m_Updates while jobs may still run.
        context->AddRef();
        const auto run = [](void* data)
        {
            const ProfilerMarker::AutoSample sample(s_UpdateJob);
            auto& updated = *static_cast<ParticleSystemUpdateContext*>(data);
            UpdateParticleSystem(updated);
            dynamic_array<ParticleSystem*> changed({&updated.system}, kMemTempAlloc);
            CollectBelow(updated, changed);
            for (ParticleSystem* system : changed)
                system->UpdateScriptJobList();
            updated.Release();
        };
        JobFence fence;
        if (dependencies.empty())
            dispatcher.ScheduleJobDepends(fence, run, context, {});
        else
            dispatcher.ScheduleJobMultipleDependencies(fence, run, context, dependencies.data(), dependencies.size());
        below.push_back(update.system);
        for (ParticleSystem* system : below)
        {
            // Whoever waits for a sub-emitter now waits for this job too, as it is the latest to
            // emit into it.
            system->m_Schedule.fence = fence;
            system->m_Schedule.isJobPending = true;
        }
    }
}

void ParticleSystemManager::UpdateScheduler::AwaitPhysicsReaders()
{
    // Physics may change again once UpdateAll returns, so these jobs end here while the others run
    // on.
    for (const Update& update : m_Updates)
        if (update.readsPhysics)
            update.system->AwaitJob();
}

void ParticleSystemManager::UpdateScheduler::SendMessages()
{
    // Scripts may destroy systems while they handle the message, so the list holds PPtr and each
    // is looked up again before its turn.
    dynamic_array<PPtr<ParticleSystem>> systems(kMemTempAlloc);
    for (const size_t index : m_Order)
        systems.push_back(PPtr<ParticleSystem>(m_Updates[index].system));
    m_Updates.clear(); // the jobs have the contexts now
    for (const PPtr<ParticleSystem>& reference : systems)
        if (ParticleSystem* const system = reference; system && system->GetGameObjectPtr())
            system->SendMessage(kOnParticleUpdateJobScheduled, {});
    GetThreadJobBatchDispatcher().KickJobs();
}

void ParticleSystemManager::MarkSubEmitters(ParticleSystem& system)
{
    // A system with the current number has been visited in this call, which ends the recursion on
    // cycles and shared sub-emitters.
    if (std::exchange(system.m_Schedule.markNumber, m_MarkNumber) == m_MarkNumber)
        return;
    for (const SubEmitterData& entry : system.GetModules().sub.CollectSubEmitters())
    {
        ParticleSystem& child = *entry.emitter;
        if (&child == &system)
            continue;
        child.AwaitJob(); // a system that isn't updated any more may still have a last job
        ParticleSystemRuntimeState& state = child.GetState();
        state.stopEmitting = state.modifiedAtRuntime = true;
        state.drivenFrame = m_FrameNumber;
        MarkSubEmitters(child);
    }
}

void ParticleSystemManager::UpdateAll(std::span<ParticleSystem* const> systems, const float* deltaTime)
{
    const ProfilerMarker::AutoSample sample(s_Simulate);
    // A loop of its own: MarkSubEmitters sets drivenFrame again, and a reset in the same loop
    // could wipe the mark that an earlier system has set.
    for (ParticleSystem* system : systems)
    {
        system->GetState().drivenFrame = 0;
        if (ParticleSystemRenderer* const renderer = system->FindRenderer())
            renderer->UpdateTrailMaterial(system->GetModules().trail.enabled);
    }
    ++m_MarkNumber;
    for (ParticleSystem* system : systems)
        MarkSubEmitters(*system);
    DistributeCollisionBudget();
    // The new jobs write to particles that the last frame's rendering may still read.
    WaitForPreviousRendering();

    UpdateScheduler scheduler(deltaTime);
    // Sub-emitters aren't roots; they are prepared through the systems that emit into them.
    for (ParticleSystem* system : systems)
        if (!system->IsSubEmitter())
            scheduler.PrepareRoot(*system);
    scheduler.ScheduleJobs();
    scheduler.AwaitPhysicsReaders();
    scheduler.SendMessages();
}
