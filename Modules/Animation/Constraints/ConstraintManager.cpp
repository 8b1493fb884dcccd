#include "Modules/Animation/Constraints/ConstraintManager.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

static ProfilerMarker s_Update("ConstraintManager::Update", kProfilerAnimation);
static ProfilerMarker s_JobSetup("ConstraintManager::Update::JobSetup", kProfilerAnimation);
static ProfilerMarker s_Sort("SortConstraintsByDependencies", kProfilerAnimation);

ConstraintManager* ConstraintManager::s_Instance;
static TransformHierarchySystemHandle s_Watcher = -1; // of all transforms that the job knows

ConstraintManager::ConstraintManager()
{
    s_Instance = this;
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ConstraintManagerUpdate, [] { s_Instance->Update(); });
}

ConstraintManager::~ConstraintManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ConstraintManagerUpdate, nullptr);
    s_Instance = nullptr;
}

void ConstraintManager::InitializeClass()
{
    s_Watcher = TransformHierarchyChangeDispatch::Get().RegisterSystem(
        "ConstraintManager",
        kHierarchyChangeStorage | kHierarchyChangeParent | kHierarchyChangeDestroyed | kHierarchyChangeReplaced,
        [](const TransformAccess*, uint32_t) { s_Instance->ForgetOrder(); });
}

void ConstraintManager::CleanupClass()
{
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_Watcher);
}

void ConstraintManager::ForgetOrder()
{
    m_HasOrder = false;
    m_Sorted.clear();
}

void ConstraintManager::Refresh(const IConstraint& constraint)
{
    const uint32_t place = constraint.GetRank().place;
    if (place < m_Sorted.size() && m_Sorted[place].constraint == &constraint)
        m_Job.Refresh(place, constraint);
}

void ConstraintManager::FindOrder()
{
    dynamic_array<RankedConstraint> sorted;
    do // again when a source had to be loaded, and has brought constraints along
    {
        m_HasOrder = true;
        {
            const ProfilerMarker::AutoSample sample(s_Sort);
            SortConstraintsByDependencies(m_Known, m_Enabled, sorted);
        }
        const ProfilerMarker::AutoSample sample(s_JobSetup);
        m_Job.Clear();
        for (size_t i = 0; i < sorted.size(); ++i)
        {
            sorted[i].constraint->GetRank().place = uint32_t(i);
            m_Job.Add(*sorted[i].constraint);
        }
        WatchTransforms();
    } while (!m_HasOrder);
    m_Sorted = std::move(sorted);
}

void ConstraintManager::WatchTransforms() const
{
    const auto watch = [](const TransformAccess& transform)
    { TransformHierarchyChangeDispatch::Get().SetSystemInterested(transform, s_Watcher, true); };
    m_Job.ForEachTransform(watch);
    for (const IConstraint& constraint : m_Known)
    {
        const GameObject* gameObject = constraint.GetGameObjectPtr();
        if (constraint.IsAddedToManager() || !gameObject)
            continue;
        // Other constraints may depend on each other through this one's transform.
        watch(gameObject->GetTransform()->GetTransformAccess());
        for (const ConstraintSource& source : constraint.GetSources())
            if (const Transform* transform = source.sourceTransform)
                watch(transform->GetTransformAccess());
    }
}

void ConstraintManager::Update()
{
    const ProfilerMarker::AutoSample sample(s_Update);
    if (m_Job.HasFoundMissing() || !m_HasOrder) // looking may load constraints
        FindOrder();
    m_Job.CompleteJobs();
    for (size_t first = 0, end; first < m_Sorted.size(); first = end)
    {
        for (end = first + 1; end < m_Sorted.size() && m_Sorted[end].rank == m_Sorted[first].rank;)
            ++end;
        m_Job.Run(first, end);
    }
}
