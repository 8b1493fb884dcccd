#pragma once

#include "Modules/Animation/Legacy/Animation.h"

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

private:
    static void Update();

    static AnimationManager* s_Instance;

    IntrusiveList<Animation> m_FrameList;
    IntrusiveList<Animation> m_FixedList;
};
