#include "Modules/Physics/PhysicsSceneRecord.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Contacts/PairFiltering.h"
#include "Modules/Physics/Contacts/PhysicsSceneCallbacks.h"
#include "Modules/Physics/MultithreadedJobDispatcher.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
/// The fence is done when PhysX has finished the step.
class SimulationCompletionTask final : public PxLightCpuTask
{
public:
    explicit SimulationCompletionTask(PxTaskManager& manager) { setContinuation(manager, nullptr); }

    const JobFence& GetFence() const { return m_Fence; }

    void run() override {}
    const char* getName() const override { return "Completion Task"; }
    void release() override
    {
        JobFence fence = m_Fence; // the task is gone as soon as the fence is done
        CompleteManualJobFence(fence);
    }

private:
    const JobFence m_Fence = CreateManualJobFence();
};

PxSceneDesc DescribeScene(const PhysicsSettings& settings)
{
    PxSceneDesc description(GetPhysicsSDK()->getTolerancesScale());
    description.gravity = ToPx(settings.gravity);
    description.bounceThresholdVelocity = settings.bounceThreshold;
    description.filterShader = &PhysicsFilterShader;
    description.cpuDispatcher = &MultithreadedJobDispatcher::Get();
    description.staticStructure = PxPruningStructureType::eDYNAMIC_AABB_TREE;
    description.flags = PxSceneFlag::eENABLE_CCD | PxSceneFlag::eENABLE_PCM;
    if (settings.enableAdaptiveForce)
        description.flags |= PxSceneFlag::eADAPTIVE_FORCE;
    if (settings.enableEnhancedDeterminism)
        description.flags |= PxSceneFlag::eENABLE_ENHANCED_DETERMINISM;
    if (settings.contactPairsMode & 1)
        description.kineKineFilteringMode = PxPairFilteringMode::eKEEP;
    if (settings.contactPairsMode & 2)
        description.staticKineFilteringMode = PxPairFilteringMode::eKEEP;
    if (settings.broadphaseType == kBroadphaseRegions)
        description.broadPhaseType = PxBroadPhaseType::eMBP;
    if (settings.solverType == kSolverTGS)
        description.solverType = PxSolverType::eTGS;
    return description;
}
} // namespace

void PhysicsSceneRecord::CreatePxScene(const PhysicsSettings& settings)
{
    if (!GetPhysicsSDK())
        return;
    m_Scene = GetPhysicsSDK()->createScene(DescribeScene(settings));
    if (settings.broadphaseType == kBroadphaseRegions)
        RebuildBroadphaseRegions(settings.worldBounds, settings.worldSubdivisions);
    m_Scene->setFrictionType(PxFrictionType::Enum(settings.frictionType));
    m_Callbacks = NewWithLabel<PhysicsSceneCallbacks>(kMemPhysics, *this);
    m_Scene->setSimulationEventCallback(m_Callbacks);
    m_Scene->setContactModifyCallback(m_Callbacks);
    m_Scene->setCCDContactModifyCallback(m_Callbacks);
    m_ControllerManager = PxCreateControllerManager(*m_Scene, false);
}

void PhysicsSceneRecord::Release()
{
    ReleaseAndForget(m_ControllerManager);
    ReleaseAndForget(m_Scene);
    DeleteWithLabel(m_Callbacks, kMemPhysics);
    m_Callbacks = nullptr;
    m_BroadphaseRegions.clear_dealloc();
    triggers.Clear();
    contacts.Clear();
}

bool PhysicsSceneRecord::IsEmpty() const
{
    PxActor* first; // PhysX would count them one by one
    return m_Scene &&
           m_Scene->getActors(PxActorTypeFlag::eRIGID_DYNAMIC | PxActorTypeFlag::eRIGID_STATIC, &first, 1) == 0 &&
           m_Scene->getNbArticulations() == 0;
}

void PhysicsSceneRecord::RebuildBroadphaseRegions(const AABB& worldBounds, int32_t subdivisions)
{
    while (!m_BroadphaseRegions.empty())
    {
        m_Scene->removeBroadPhaseRegion(m_BroadphaseRegions.back());
        m_BroadphaseRegions.pop_back();
    }
    subdivisions = std::clamp(subdivisions, 1, kMaxSubdivisions);
    PxBounds3 regions[kMaxSubdivisions * kMaxSubdivisions];
    const uint32_t count =
        PxBroadPhaseExt::createRegionsFromWorldBounds(regions, ToPx(worldBounds), uint32_t(subdivisions));
    for (uint32_t i = 0; i < count; ++i)
    {
        PxBroadPhaseRegion region;
        region.bounds = regions[i];
        region.userData = nullptr;
        m_BroadphaseRegions.push_back(m_Scene->addBroadPhaseRegion(region, true));
    }
}

// --- Bodies ---

void PhysicsSceneRecord::AddBody(Rigidbody& body)
{
    const int32_t depth = std::min(int32_t(body.GetTransform().GetDepth()), kMaxDepth);
    if (body.m_SceneDepth == depth)
        return;
    RemoveBody(body);
    body.m_SceneDepth = depth;
    body.m_SceneIndex = uint32_t(m_Bodies[depth].size());
    m_Bodies[depth].push_back(&body);
}

void PhysicsSceneRecord::RemoveBody(Rigidbody& body)
{
    if (body.m_SceneDepth < 0)
        return;
    dynamic_array<Rigidbody*>& bodies = m_Bodies[body.m_SceneDepth];
    Assert(bodies[body.m_SceneIndex] == &body, "what a manager keeps knows its own place there");
    bodies[body.m_SceneIndex] = bodies.back();
    bodies[body.m_SceneIndex]->m_SceneIndex = body.m_SceneIndex;
    bodies.pop_back();
    body.m_SceneDepth = -1;
}

// --- A step ---

/// Whether other threads would only delay a step. The last one tells. The result is the same either way.
bool PhysicsSceneRecord::HasLittleToDo() const
{
    constexpr uint32_t kMostWork = 2000, kWorkForArticulation = 50;
    PxSimulationStatistics last;
    m_Scene->getSimulationStatistics(last);
    const uint32_t work = last.nbActiveDynamicBodies + last.nbDiscreteContactPairsTotal + last.nbActiveConstraints +
                          kWorkForArticulation * m_Scene->getNbArticulations();
    // A rock on a detailed mesh may take as long as 50 balls on a floor. Each task takes longer on other threads.
    const double mostSeconds = m_RunsInPlace ? 0.008 : 0.012;
    return work <= kMostWork && m_LastWorkTime < mostSeconds;
}

void PhysicsSceneRecord::Simulate(float step)
{
    MultithreadedJobDispatcher& dispatcher = MultithreadedJobDispatcher::Get();
    m_RunsInPlace = HasLittleToDo();
    dispatcher.SetRunsInPlace(m_RunsInPlace);
    const double start = GetTimeSinceStartup();
    SimulationCompletionTask completion(*m_Scene->getTaskManager());
    m_Scene->simulate(step, &completion);
    completion.removeReference(); // from here on, the task is PhysX's alone
    WaitForFence(completion.GetFence());
    const double jobTime = dispatcher.TakeWorkTime();
    m_LastWorkTime = m_RunsInPlace ? GetTimeSinceStartup() - start : jobTime;
    ++m_StepCount;

    const PxContactPairHeader* headers = nullptr;
    uint32_t headerCount = 0;
    m_Scene->fetchResultsStart(headers, headerCount, true);
    contacts.Store(headers, headerCount);
    m_Scene->fetchResultsFinish();
}
