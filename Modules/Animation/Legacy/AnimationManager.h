#pragma once

#include "Modules/Animation/Legacy/Animation.h"

#include <vector>

struct TransformHierarchy;

/// Updates the Animation components that have something to play: with the frames, or with the steps of the physics, in
/// the order in which they joined. A component joins and leaves by its node. Exists while the module runs.
class AnimationManager
{
public:
    static AnimationManager& Get() { return *s_Instance; }
    AnimationManager();
    ~AnimationManager();
    AnimationManager(const AnimationManager&) = delete;

    void Add(ListNode<Animation>& node, bool withPhysics) { (withPhysics ? m_FixedList : m_FrameList).PushBack(node); }

    /// Adds a pose that is written together with others, in jobs, before anybody can look at it: when all components
    /// are done, or when one of them is about to run a script.
    void AddPose(Animation& animation, TransformHierarchy& hierarchy) { m_Poses.push_back({&animation, &hierarchy}); }
    void WritePoses();

private:
    struct Pose
    {
        Animation* animation;
        TransformHierarchy* hierarchy; // the component's own
        bool hasChanged = false;
    };

    static void Update();

    static AnimationManager* s_Instance;

    IntrusiveList<Animation> m_FrameList;
    IntrusiveList<Animation> m_FixedList;
    std::vector<Pose> m_Poses;
};
