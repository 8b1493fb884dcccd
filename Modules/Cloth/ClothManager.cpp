#include "Modules/Cloth/ClothManager.h"

#include "Modules/Cloth/Cloth.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_LateUpdate("ClothManager.LateUpdate", kProfilerPhysics);
static ProfilerMarker s_Upload("ClothManager.UploadSimulatedSkinData", kProfilerRender);
static ProfilerMarker s_Update("ClothScene.Update", kProfilerPhysics);
static ProfilerMarker s_SkinningJob("ClothScene.SkinningJob", kProfilerPhysics);
static ProfilerMarker s_ReadbackJob("ClothScene.ReadbackJob", kProfilerPhysics);
static ProfilerMarker s_SolverJob("ClothScene.SolverChunkJob", kProfilerPhysics);

static ClothManager* s_ClothManager;

ClothManager* GetClothManager()
{
    return s_ClothManager;
}

static bool CanRender()
{
    return WillCurrentFrameRender() && GetGfxDevice()->IsReadyToRender();
}

void CreateClothManager()
{
    s_ClothManager = NewWithLabel<ClothManager>(kMemPhysics);
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_PhysicsClothFixedUpdate,
                      [] { s_ClothManager->AccumulateTime(GetTimeManager().GetFixedDeltaTime()); });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothBeginUpdate,
                      []
                      {
                          if (CanRender())
                              s_ClothManager->BeginUpdate();
                      });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothFinishUpdate,
                      []
                      {
                          if (CanRender())
                              s_ClothManager->FinishUpdate();
                      });
}

void DestroyClothManager()
{
    for (const PlayerLoopSystem system : {PlayerLoopSystem::FixedUpdate_PhysicsClothFixedUpdate,
                                          PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothBeginUpdate,
                                          PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothFinishUpdate})
        SetPlayerLoopStep(system, nullptr);
    DeleteWithLabel(s_ClothManager, kMemPhysics);
    s_ClothManager = nullptr;
}

static bool MayCollide(const ClothSimulation& a, const ClothSimulation& b)
{
    const PhysicsManager& physics = GetPhysicsManager();
    const auto getLayer = [](const ClothSimulation& cloth)
    { return int32_t(static_cast<SimulatedCloth*>(cloth.owner)->GetCloth().GetGameObject().GetLayer()); };
    return physics.GetSettings().clothInterCollisionSettingsToggle &&
           !physics.GetIgnoreLayerCollision(getLayer(a), getLayer(b));
}

ClothManager::ClothManager() : m_Solver(&MayCollide)
{
    constexpr uint32_t kSeed = 49415;
    m_Random.SetSeed(kSeed);
}

ClothManager::~ClothManager()
{
    for (SimulatedCloth* cloth : m_Cloths)
        if (cloth)
            cloth->GetCloth().LeaveSimulation();
}

SimulatedCloth& ClothManager::Add(Cloth& cloth)
{
    const auto free = std::find(m_Cloths.begin(), m_Cloths.end(), nullptr);
    const auto slot = int32_t(free - m_Cloths.begin());
    if (free == m_Cloths.end())
        m_Cloths.push_back(nullptr);
    return *(m_Cloths[slot] = NewWithLabel<SimulatedCloth>(kMemPhysics, cloth, slot));
}

void ClothManager::Remove(SimulatedCloth& cloth)
{
    WaitForJobs();
    m_Cloths[cloth.GetSlot()] = nullptr;
    erase(m_Seen, &cloth);
    DeleteWithLabel(&cloth, kMemPhysics);
}

void ClothManager::AccumulateTime(float time)
{
    WaitForJobs();
    // The time of frames that aren't rendered adds up for the next one, but to no more than a slow frame may take.
    m_Time = std::min(m_Time + time, std::max(time, GetTimeManager().GetMaximumDeltaTime()));
    for (SimulatedCloth* cloth : m_Cloths)
        if (cloth)
            cloth->EndStep();
}

/// How much of the frame had passed when its last fixed step ended.
static float GetEndOfSteps()
{
    const TimeHolder& frame = GetTimeManager().GetDynamicTime();
    const double duration = frame.m_CurFrameTime - frame.m_LastFrameTime;
    const double end = GetTimeManager().GetFixedTime().m_CurFrameTime - frame.m_LastFrameTime;
    return duration > 0 ? float(std::clamp(end / duration, 0.0, 1.0)) : 1;
}

void ClothManager::BeginUpdate()
{
    const ProfilerMarker::AutoSample sample(s_Update);
    WaitForJobs();
    m_Seen.clear();
    m_SimulatedTime = std::exchange(m_Time, 0);
    const float endOfSteps = GetEndOfSteps();
    for (size_t slot = 0; slot < m_Cloths.size(); ++slot)
    {
        if (!m_Cloths[slot])
            continue;
        if (m_SimulatedTime > 0)
            m_Cloths[slot]->AdvanceTime(m_SimulatedTime);
        SimulatedCloth& cloth = *m_Cloths[slot];
        const ClothResult result = cloth.ApplyChanges(m_Gravity);
        if (result == ClothResult::kLeaves)
            cloth.GetCloth().LeaveSimulation();
        else if (result == ClothResult::kWorks && cloth.PrepareFrame(m_Random, endOfSteps))
            m_Seen.push_back(&cloth);
    }
    if (!m_Seen.empty())
        ScheduleJobs();
}

/// All cloths go on, but vertices are needed only of those that are seen.
void ClothManager::ScheduleJobs()
{
    const auto skin = [](void* manager, uint32_t i)
    {
        const ProfilerMarker::AutoSample sample(s_SkinningJob);
        static_cast<ClothManager*>(manager)->m_Seen[i]->Skin();
    };
    const auto simulate = [](void* userData, uint32_t i)
    {
        const ProfilerMarker::AutoSample sample(s_SolverJob);
        auto* manager = static_cast<ClothManager*>(userData);
        manager->m_Solver.Simulate(i, manager->m_SimulatedTime);
    };
    const auto readBack = [](void* manager, uint32_t i)
    {
        const ProfilerMarker::AutoSample sample(s_ReadbackJob);
        static_cast<ClothManager*>(manager)->m_Seen[i]->ReadBack();
    };
    const auto collide = [](void* manager) { static_cast<ClothManager*>(manager)->m_Solver.CollideCloths(); };

    const auto count = uint32_t(m_Seen.size());
    JobFence last;
    ScheduleJobForEach(last, skin, this, count);
    if (m_SimulatedTime > 0)
    {
        const JobFence skinned = last;
        ClearFenceWithoutSync(last);
        ScheduleJobForEachDepends(last, simulate, this, m_Solver.GetClothCount(), skinned, collide);
    }
    ScheduleJobForEachDepends(m_Fence, readBack, this, count, last);
}

void ClothManager::FinishUpdate()
{
    const ProfilerMarker::AutoSample sample(s_LateUpdate);
    WaitForJobs();
    const ProfilerMarker::AutoSample upload(s_Upload);
    for (SimulatedCloth* cloth : m_Seen)
        cloth->FinishFrame();
}
