/*
 * Allocates a workspace's poses up front, sized by skeleton node counts; the allocators must stay
 * declared before the pose references, which are initialized from them.
 */
#include "Modules/Animation/Streams/StreamWorkspace.h"

StreamWorkspace::StreamWorkspace(const AvatarConstant& avatar)
    : pose(*CreateSkeletonPose(avatar.GetNodeCount(), allocator))
    , written(avatar.GetNodeCount(), 0, kMemAnimation)
    , changed(avatar.GetNodeCount(), 0, kMemAnimation)
{
    if (avatar.IsHuman())
        human = std::make_unique<HumanWorkspace>(*avatar.m_Human);
}

static SkeletonPose& CreatePose(const Human& human, RuntimeAllocator& allocator)
{
    return *CreateSkeletonPose(human.m_Skeleton->GetNodeCount(), allocator);
}

// Sized by the human's own skeleton, so node indices of `pose` don't apply to these four.
StreamWorkspace::HumanWorkspace::HumanWorkspace(const Human& human)
    : local(CreatePose(human, allocator))
    , global(CreatePose(human, allocator))
    , other(CreatePose(human, allocator))
    , last(CreatePose(human, allocator))
{
}
