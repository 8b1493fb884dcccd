#include "Modules/Animation/Legacy/AnimationManager.h"

#include "Modules/Animation/HierarchyWrites.h"
#include "Modules/Animation/SyncPhysics.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

AnimationManager* AnimationManager::s_Instance;

AnimationManager::AnimationManager()
{
    s_Instance = this;
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_LegacyAnimationUpdate, &Update);
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_LegacyFixedAnimationUpdate, &Update);
}

AnimationManager::~AnimationManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_LegacyAnimationUpdate, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_LegacyFixedAnimationUpdate, nullptr);
    s_Instance = nullptr;
}

void AnimationManager::Update()
{
    if (!IsPlayingThisFrame())
        return;
    const TimeManager& time = GetTimeManager();
    const bool followsPhysics = time.IsInFixedTimeStep();
    IntrusiveList<Animation>& list = followsPhysics ? s_Instance->m_FixedList : s_Instance->m_FrameList;
    if (followsPhysics && !list.IsEmpty())
        SyncPhysics();
    IntrusiveList<Animation> waiting;
    waiting.Append(list);
    while (!waiting.IsEmpty()) // any of them may join or leave meanwhile
    {
        ListNode<Animation>& node = waiting.GetFirstNode();
        list.PushBack(node);
        node.GetOwner()->UpdateAnimation(time.GetCurTime(), true);
    }
    s_Instance->WritePoses();
}

void AnimationManager::WritePoses()
{
    constexpr size_t kFewestForJobs = 8;
    WriteHierarchies(m_Poses, kFewestForJobs, [](Pose& pose) { pose.hasChanged = pose.animation->WritePose(); });
    for (const Pose& pose : m_Poses)
        if (pose.hasChanged)
            pose.animation->GetTransform().PrepareHierarchyForChanges();
    m_Poses.clear();
}
