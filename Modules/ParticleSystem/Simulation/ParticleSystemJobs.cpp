#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <cmath>

// --- The class ---

static TransformChangeSystemHandle s_MovedSystems = -1;
static TransformHierarchySystemHandle s_ChildWatcher = -1;
static TransformHierarchySystemHandle s_ParentWatcher = -1;

static ParticleSystem* FindSystem(const TransformAccess& access)
{
    const Transform* const transform = access.hierarchy->transformPointers[access.index];
    return transform->GetGameObject().GetComponent<ParticleSystem>();
}

static void OnChildrenChanged(const TransformAccess* transforms, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        if (ParticleSystem* const system = FindSystem(transforms[i]))
            system->SetPlayOnAwake(system->GetMainSettings().playOnAwake); // all of an effect start alike
}

static void OnParentChanged(const TransformAccess* transforms, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        if (ParticleSystem* const system = FindSystem(transforms[i]))
            system->ForgetBody();
}

static void BeginUpdateAll()
{
    ParticleSystemManager::Get().BeginUpdateAll();
}
static void EndUpdateAll()
{
    ParticleSystemManager::Get().EndUpdateAll();
}
static void OnSceneLoaded(RuntimeScene&)
{
    BeginUpdateAll();
    EndUpdateAll();
}

void ParticleSystem::InitializeClass()
{
    RegisterAllowNameConversion("ParticleSystem", "speed", "simulationSpeed");
    RegisterParticleSystemAnimationBinding();
    s_MovedSystems = TransformChangeDispatch::Get().RegisterSystem("gParticleSystemTRSInterest", kInterestGlobalTRS);
    TransformHierarchyChangeDispatch& hierarchies = TransformHierarchyChangeDispatch::Get();
    s_ChildWatcher = hierarchies.RegisterSystem("gParticleSystemChildHierarchyInterest", kHierarchyChangeChildren,
                                                &OnChildrenChanged);
    s_ParentWatcher =
        hierarchies.RegisterSystem("gParticleSystemParentHierarchyInterest", kHierarchyChangeParent, &OnParentChanged);

    GetMessageHandler().Register<ParticleSystem, &ParticleSystem::ForgetBody>(kRigidbodyAdded);
    GetMessageHandler().Register<ParticleSystem, &ParticleSystem::ForgetBody>(kRigidbody2DAdded);
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ParticleSystemBeginUpdateAll, &BeginUpdateAll);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ParticleSystemEndUpdateAll, &EndUpdateAll);
    if (!GlobalCallbacks::Get().sceneLoaded.IsRegistered(&OnSceneLoaded))
        GlobalCallbacks::Get().sceneLoaded.Register(&OnSceneLoaded);
}

void ParticleSystem::CleanupClass()
{
    LightsModule::SetShown(false);
    GlobalCallbacks::Get().sceneLoaded.Unregister(&OnSceneLoaded);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ParticleSystemEndUpdateAll, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ParticleSystemBeginUpdateAll, nullptr);
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ParentWatcher);
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ChildWatcher);
    TransformChangeDispatch::Get().UnregisterSystem(s_MovedSystems);
}

void ParticleSystem::SetTransformInterests(bool interested)
{
    const TransformAccess transform = GetTransform().GetTransformAccess();
    TransformHierarchyChangeDispatch& hierarchies = TransformHierarchyChangeDispatch::Get();
    if (hierarchies.IsSystemInterested(transform, s_ParentWatcher) == interested)
        return;
    TransformChangeDispatch::Get().SetSystemInterested(transform, s_MovedSystems, interested);
    hierarchies.SetSystemInterested(transform, s_ChildWatcher, interested);
    hierarchies.SetSystemInterested(transform, s_ParentWatcher, interested);
}

// --- After a job ---

static ProfilerMarker s_FinishUpdate("ParticleSystem.Update2", kProfilerParticles);

void ParticleSystem::ApplyColliderForces()
{
    if (!m_State.colliderForces.empty())
        GetPhysicsQueryInterface()->ApplyColliderForces(m_State.colliderForces);
    if (!m_State.colliderForces2D.empty())
        GetPhysics2DModuleInterface()->ApplyColliderForces(
            {m_State.colliderForces2D.data(), m_State.colliderForces2D.size()});
    m_State.colliderForces.clear();
    m_State.colliderForces2D.clear();
}

void ParticleSystem::AwaitJob()
{
    if (!m_Schedule.fence.IsEmpty())
        SyncFence(m_Schedule.fence);
    ApplyColliderForces();
}

ParticleSystem::ScriptJobList& ParticleSystem::GetScriptJobList()
{
    if (m_Schedule.fence.IsEmpty())
        UpdateScriptJobList();
    return m_ScriptJobList;
}

void ParticleSystem::SyncJobs(bool waitForRendering)
{
    AwaitJob();
    if (std::exchange(m_Schedule.isJobPending, false))
    {
        const TimeManager& time = GetTimeManager();
        if ((m_MainSettings.useUnscaledTime ? time.GetActiveTime().GetUnpausedDeltaTime() : time.GetDeltaTime()) != 0)
            FinishUpdate();
    }
    if (waitForRendering)
        ParticleSystemManager::Get().WaitForPreviousRendering();
}

void ParticleSystem::FinishUpdate()
{
    const ProfilerMarker::AutoSample sample(s_FinishUpdate);
    if (!GetGameObjectPtr())
        return;
    SendEventMessages();
    if (m_Data->modules.lights.enabled)
        LightsModule::SetShown(true);
    m_State.cullTime = GetClock(); // one that is culled goes on when scripts emit into it
    if (ParticleSystemRenderer* const renderer = FindRenderer())
    {
        if (!m_State.culled && !renderer->IsVisibleInScene())
            OnBecameInvisible();
        renderer->SetRenderable(true);
    }
    if (IsFinished())
        SetTransformInterests(false);
    m_State.previousEmitterPosition = m_State.emitterToSimulation.GetPosition();
}

/// Sends a message for each component that was hit.
void ParticleSystem::SendCollisionMessages()
{
    dynamic_array<int32_t> components(kMemTempAlloc); // scripts may simulate again meanwhile
    for (const ParticleCollisionEvent& event : m_Data->particles.collisionEvents)
        if (components.empty() || components.back() != event.componentInstanceID)
            components.push_back(event.componentInstanceID);
    for (const int32_t instanceID : components)
    {
        auto* const component = dynamic_object_cast<Component>(Object::FindLoaded(instanceID));
        if (!component || !component->GetGameObjectPtr())
            continue;
        GameObject& other = component->GetGameObject();
        SendMessage(kOnParticleCollision, MessageArgument(&other));
        other.SendMessage(kOnParticleCollision, MessageArgument(&GetGameObject()));
    }
}

void ParticleSystem::SendEventMessages()
{
    if (GetGameObject().IsDeactivating())
        return;
    const DestructionBan ban;
    ParticleBuffer& particles = m_Data->particles;
    const CollisionModule& collision = m_Data->modules.collision;
    if (collision.enabled && collision.collisionMessages)
        SendCollisionMessages();
    particles.DropLostTriggerEvents();
    if (m_Data->modules.trigger.enabled && particles.HasTriggerEvents())
    {
        SendMessage(kOnParticleTrigger, {});
        for (float& age : particles.agePercent) // scripts may have killed some
            age = std::min(age, ParticleBuffer::kDeadAge);
    }
    for (dynamic_array<ParticleTriggerEntry>& events : particles.triggerEvents)
        events.clear();
}

// --- Out of sight ---

void ParticleSystem::OnBecameInvisible()
{
    const ParticleSystemRenderer* const renderer = FindRenderer();
    if (!renderer || !renderer->IsInScene() || m_State.culled ||
        m_MainSettings.cullingMode == ParticleSystemCullingMode::kAlwaysSimulate)
        return;
    if (m_MainSettings.cullingMode == ParticleSystemCullingMode::kAutomatic &&
        (!m_MainSettings.looping || !m_State.proceduralSupported || m_State.modifiedAtRuntime))
        return;
    m_State.culled = true;
    m_State.cullTime = GetClock();
    ParticleSystemManager::Get().Remove(*this);
}

void ParticleSystem::SetCullingMode(ParticleSystemCullingMode mode)
{
    const ParticleSystemCullingMode before = std::exchange(m_MainSettings.cullingMode, mode);
    if (mode == ParticleSystemCullingMode::kAlwaysSimulate && before != mode)
        OnBecameVisible();
}

void ParticleSystem::SetUseUnscaledTime(bool useUnscaledTime)
{
    const double before = GetClock();
    m_MainSettings.useUnscaledTime = useUnscaledTime;
    for (double* const moment : {&m_State.cullTime, &m_State.stopTime})
        *moment += GetClock() - before;
}

void ParticleSystem::OnBecameVisible()
{
    if (!m_State.culled)
        return;
    const bool hasEnded = HasEndedWhileCulled();
    m_State.culled = false;
    if (m_State.playState != ParticleSystemPlayState::kPlaying)
        return;
    if (hasEnded)
    {
        StopEmitting();
        Clear();
        ParticleSystemManager::Get().Forget(*this);
        PerformStopAction();
        return;
    }
    const bool wasStopping = m_State.stopEmitting;
    bool neededRestart = m_State.needsRestart;
    if (m_MainSettings.cullingMode == ParticleSystemCullingMode::kPauseAndCatchup)
    {
        const auto catchUp = [this](double time)
        {
            const double speed = m_MainSettings.simulationSpeed, round = m_MainSettings.lengthInSec / speed;
            const double begun = double(m_State.loopCount) * m_MainSettings.lengthInSec + m_State.time;
            const double filled =
                (m_State.startDelayRemaining + std::max(double(GetTimeToFill()) - begun, 0.0)) / speed;
            // Whole rounds change nothing while it emits, once as many particles die as are born.
            const bool isRepeating = m_MainSettings.looping && !m_State.stopEmitting && time > filled;
            const auto missed = float(isRepeating ? filled + std::fmod(time - filled, round) : time);
            if (missed > 0)
                Simulate(kSimulateFixedSteps, missed);
        };
        double missed = GetClock() - m_State.cullTime;
        if (const double emitting = m_State.stopTime - m_State.cullTime; emitting > 0)
        {
            const double stopTime = m_State.stopTime;
            m_State.stopEmitting = false;
            catchUp(emitting);
            m_State.stopEmitting = true;
            m_State.stopTime = stopTime;
            missed -= emitting;
        }
        catchUp(missed);
    }
    const bool hadStopped = m_State.stopEmitting;
    neededRestart |= hadStopped && !wasStopping; // it has come to its end meanwhile
    const double stopTime = m_State.stopTime;
    m_State.needsRestart = false;
    Play(true);
    m_State.needsRestart = neededRestart;
    m_State.stopEmitting = hadStopped;
    m_State.stopTime = stopTime;
}
