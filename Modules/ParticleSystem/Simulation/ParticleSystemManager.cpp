/*
 * Keeps three lists of raw pointers to particle systems (active, watched for a stop action,
 * following another object) and takes the active ones through a frame. BeginUpdateAll ends old
 * jobs, refreshes transforms and starts new jobs by UpdateAll; EndUpdateAll ends those, takes out
 * systems that have run dry and carries out stop actions. A system's own m_Schedule records its
 * place, so both have to change together. Scripts may run while jobs are ended, which is why loops
 * go backward, recheck their bounds or hold a PPtr.
 */
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"

#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static ProfilerMarker s_Update("ParticleSystem.Update", kProfilerParticles);
static ProfilerMarker s_EndUpdateAll("ParticleSystem.EndUpdateAll", kProfilerParticles);
static ProfilerMarker s_WaitForRendering("ParticleSystem.WaitForPreviousRenderingToFinish", kProfilerParticles);

static LazyStaticObject<ParticleSystemManager> s_Manager(kMemParticles, "Managers", "ParticleSystemManager");

ParticleSystemManager& ParticleSystemManager::Get()
{
    return *s_Manager;
}

ParticleSystemManager::ParticleSystemManager()
{
    GenerateRandomSeed128(&m_SeedRandom);
    m_ActiveSystems.reserve(32);
}

// --- Lists ---

void ParticleSystemManager::Add(ParticleSystem& system)
{
    if (system.m_Schedule.activeIndex >= 0)
        return;
    system.m_Schedule.activeIndex = int32_t(m_ActiveSystems.size());
    m_ActiveSystems.push_back(&system);
    // A system that runs again owes no stop action for its last run, and must not stand in both
    // lists.
    erase_swap_back(m_WatchedSystems, &system);
    if (system.GetTransformSource() != ParticleSystem::TransformSource::kOwn)
        AddFollower(system);
}

void ParticleSystemManager::AddFollower(ParticleSystem& system)
{
    if (!std::exchange(system.m_Schedule.isFollower, true))
        m_Followers.push_back(&system);
}

/// Whether no system below has anything to do.
static bool AreChildrenFinished(const GameObject& gameObject)
{
    // Goes down the hierarchy depth first and stops at the first busy system. An inactive child's
    // own system doesn't count, but the walk goes on below it.
    const Transform& transform = *gameObject.GetTransform();
    for (const Transform& childTransform : transform.GetChildren())
    {
        const GameObject& child = childTransform.GetGameObject();
        if (ParticleSystem* const system = child.IsActive() ? child.GetComponent<ParticleSystem>() : nullptr)
        {
            system->AwaitJob();
            if (system->GetParticles().GetCount() || !system->IsFinished())
                return false;
        }
        if (!AreChildrenFinished(child))
            return false;
    }
    return true;
}

bool ParticleSystemManager::RemoveFromActive(ParticleSystem& system)
{
    // The last system fills the gap, so the order changes. With five systems, removing index 1
    // brings the one from index 4 there and sets its activeIndex to 1; removing index 4 itself
    // moves nobody, which the check against the new size tells.
    const int32_t index = std::exchange(system.m_Schedule.activeIndex, -1);
    if (index < 0)
        return false;
    Assert(m_ActiveSystems[size_t(index)] == &system, "what a manager keeps knows its own place there");
    m_ActiveSystems.erase_swap_back(&m_ActiveSystems[size_t(index)]);
    if (size_t(index) < m_ActiveSystems.size())
        m_ActiveSystems[size_t(index)]->m_Schedule.activeIndex = index;
    return true;
}

void ParticleSystemManager::Remove(ParticleSystem& system)
{
    // Only a system that was active until now can become watched, so a second call doesn't list it
    // twice. If all is finished already, the stop action is left to the caller, as in
    // EndUpdateAll.
    if (RemoveFromActive(system) && system.GetMainSettings().stopAction != ParticleSystemStopAction::kNone &&
        !(system.IsFinished() && AreChildrenFinished(system.GetGameObject())))
        m_WatchedSystems.push_back(&system);
}

void ParticleSystemManager::Forget(ParticleSystem& system)
{
    // All three lists hold raw pointers, so a system that is destroyed has to leave each of them.
    RemoveFromActive(system);
    erase_swap_back(m_WatchedSystems, &system);
    if (std::exchange(system.m_Schedule.isFollower, false))
        erase_swap_back(m_Followers, &system);
}

// --- Rendering ---

void ParticleSystemManager::AddGeometryFence(const JobFence& fence)
{
    const Mutex::AutoLock lock(m_GeometryFenceMutex);
    m_GeometryFences.push_back(fence);
}

void ParticleSystemManager::WaitForPreviousRendering()
{
    const ProfilerMarker::AutoSample sample(s_WaitForRendering);
    if (const uint32_t fence = std::exchange(m_PendingRenderFence, 0))
        GetGfxDevice()->WaitOnCPUFence(fence);
    // The fences are copied under the lock and waited for outside it, so threads that call
    // AddGeometryFence aren't held up for the length of the wait.
    dynamic_array<JobFence> fences(kMemTempAlloc);
    {
        const Mutex::AutoLock lock(m_GeometryFenceMutex);
        fences = m_GeometryFences;
        m_GeometryFences.clear();
    }
    SyncFences(fences.data(), fences.size());
}

// --- A frame ---

void ParticleSystemManager::SyncAll()
{
    // Scripts may end systems meanwhile: the last one, which has had its turn, takes the place.
    for (size_t i = m_ActiveSystems.size(); i-- > 0;)
        if (i < m_ActiveSystems.size())
            m_ActiveSystems[i]->SyncJobs();
}

/// Refreshes the transforms of the systems that hear of a move from nobody else.
void ParticleSystemManager::RefreshTransforms()
{
    for (ParticleSystem* system : m_ActiveSystems)
    {
        ParticleSystemRuntimeState& state = system->GetState();
        const ParticleSystemRenderer* const renderer = system->FindRenderer();
        const bool isElsewhere = system->GetTransformSource() != ParticleSystem::TransformSource::kOwn;
        if (isElsewhere)
            AddFollower(*system);
        // The exchange comes first because || stops at the first true operand: further back, the
        // flag could stay set and cause another refresh next frame.
        if (std::exchange(state.transformRefresh, false) || state.justStarted || !renderer || !renderer->IsInScene() ||
            isElsewhere)
            system->UpdateEmitterTransforms();
    }
}

void ParticleSystemManager::FollowOthers()
{
    // Going backward, erase_swap_back can only bring in a follower that has had its turn.
    for (size_t i = m_Followers.size(); i-- > 0;)
    {
        ParticleSystem& system = *m_Followers[i];
        system.AwaitJob();
        const bool isOver = system.m_Schedule.activeIndex < 0 && system.GetParticles().GetCount() == 0;
        if (isOver || system.GetTransformSource() == ParticleSystem::TransformSource::kOwn)
        {
            system.m_Schedule.isFollower = false;
            m_Followers.erase_swap_back(&m_Followers[i]);
            continue;
        }
        const Matrix4x4f before = system.GetState().localToWorld;
        system.UpdateEmitterTransforms();
        ParticleSystemRenderer* const renderer = system.FindRenderer();
        if (renderer && renderer->IsInScene() && !(system.GetState().localToWorld == before))
            GetRendererUpdateManager().DirtyRenderer(*renderer);
    }
}

void ParticleSystemManager::BeginUpdateAll()
{
    const ProfilerMarker::AutoSample sample(s_Update);
    SyncAll();
    ++m_FrameNumber;
    GetRendererUpdateManager().UpdateType(kRendererParticleSystem, GetRendererScene());
    RefreshTransforms();
    // A copy, since a span over the list itself would dangle if the list grew during the call.
    const dynamic_array<ParticleSystem*> systems(m_ActiveSystems, kMemTempAlloc);
    UpdateAll(systems);
}

/// High quality asks for all particles, the others share what the quality settings allow; low quality asks in one frame
/// of five.
void ParticleSystemManager::DistributeCollisionBudget()
{
    constexpr int32_t kLowQualityInterval = 4;
    dynamic_array<ParticleSystem*> sharing(kMemTempAlloc);
    for (ParticleSystem* system : m_ActiveSystems)
    {
        const CollisionModule& collision = system->GetModules().collision;
        ParticleSystem::Schedule& schedule = system->m_Schedule;
        const int32_t interval = collision.quality == CollisionModule::Quality::kLow ? kLowQualityInterval : 0;
        // A new quality restarts the countdown. For low quality it runs 4, 3, 2, 1, 0, asks at 0
        // and starts at 4 again; for the others it stays at 0, so they may ask each frame.
        if (std::exchange(schedule.collisionQuality, collision.quality) != collision.quality)
            schedule.framesToCollision = interval;
        schedule.collisionBudget = 0;
        if (collision.ReadsPhysics() && schedule.framesToCollision == 0 && system->GetGameObject().IsActive())
        {
            if (collision.quality == CollisionModule::Quality::kHigh)
                schedule.collisionBudget = int32_t(system->GetParticles().GetCount());
            else
                sharing.push_back(system);
        }
        schedule.framesToCollision = schedule.framesToCollision > 0 ? schedule.framesToCollision - 1 : interval;
    }
    if (sharing.empty())
        return;
    // Each system first gets an equal share at most, then the rest goes out in list order. With a
    // budget of 100 and systems of 10, 50 and 80 particles, the share is 33: the first round gives
    // 10, 33 and 33, the second 0, 17 and 7. A negative setting counts as 0.
    int32_t left = std::max(GetQualitySettings().GetCurrent().particleRaycastBudget, 0);
    const int32_t share = left / int32_t(sharing.size());
    const auto give = [&left](ParticleSystem& system, int32_t most)
    {
        int32_t& budget = system.m_Schedule.collisionBudget;
        const int32_t given = std::min({int32_t(system.GetParticles().GetCount()) - budget, most, left});
        budget += given;
        left -= given;
    };
    for (ParticleSystem* system : sharing)
        give(*system, share);
    for (ParticleSystem* system : sharing)
        give(*system, left);
}

void ParticleSystemManager::EndUpdateAll()
{
    const ProfilerMarker::AutoSample sample(s_EndUpdateAll);
    for (size_t i = m_ActiveSystems.size(); i-- > 0;)
    {
        if (i >= m_ActiveSystems.size())
            continue;
        // SyncJobs may run scripts that destroy the system or reorder the list, so it is looked up
        // again through the PPtr and not by its index.
        const PPtr<ParticleSystem> reference(m_ActiveSystems[i]);
        m_ActiveSystems[i]->SyncJobs();
        ParticleSystem* const system = reference;
        if (!system || system->m_Schedule.activeIndex < 0 || system->GetParticles().GetCount() ||
            !system->GetState().stopEmitting)
            continue;
        // The state has to be set before Remove, which asks IsFinished to decide whether the
        // system is watched.
        system->GetState().playState = ParticleSystemPlayState::kStopped;
        system->GetModules().lights.RetireLights();
        Remove(*system);
        if (ParticleSystemRenderer* const renderer = system->FindRenderer())
            renderer->SetRenderable(false);
        // Otherwise a system with a stop action is watched by now, and UpdateWatchedSystems
        // carries it out once the children have ended.
        if (AreChildrenFinished(system->GetGameObject()))
            system->PerformStopAction();
    }
    UpdateWatchedSystems();
}

void ParticleSystemManager::UpdateWatchedSystems()
{
    // Ended systems are collected first and acted on afterwards, because a stop action may change
    // m_WatchedSystems during the walk.
    dynamic_array<PPtr<ParticleSystem>> ended(kMemTempAlloc);
    for (size_t i = 0; i < m_WatchedSystems.size();)
    {
        ParticleSystem& system = *m_WatchedSystems[i];
        const bool isDue = system.GetMainSettings().stopAction != ParticleSystemStopAction::kNone;
        if (isDue && !(system.IsFinished() && AreChildrenFinished(system.GetGameObject())))
        {
            ++i;
            continue;
        }
        if (isDue)
            ended.push_back(PPtr<ParticleSystem>(&system));
        // The last entry moves to i, so i stays. A system whose stop action has been set to none
        // leaves without one.
        m_WatchedSystems.erase_swap_back(&m_WatchedSystems[i]);
    }
    for (const PPtr<ParticleSystem>& reference : ended)
        if (ParticleSystem* const system = reference; system && system->IsFinished()) // or scripts play it again
        {
            system->StopEmitting();
            system->Clear();
            system->PerformStopAction();
        }
}
