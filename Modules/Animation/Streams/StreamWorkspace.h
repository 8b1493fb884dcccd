#pragma once

#include "Modules/Animation/Avatar/AvatarConstant.h"
#include "Modules/Animation/Data/AnimationBlobAllocator.h"
#include "Modules/Animation/Human/HumanPose.h"
#include "Runtime/Core/DynamicArray.h"

#include <memory>

class AnimationNodeOutput;
struct AnimationPassInput;

/// Parts of a transform. Bits of a set.
enum StreamChannel : uint8_t
{
    kStreamPosition = 1,
    kStreamRotation = 2,
    kStreamScale = 4
};

/// The pose that an AnimationStream shows. It serves one stream after the other, so that jobs allocate nothing.
struct StreamWorkspace
{
    /// Humans have their pose twice: as muscles in the stream's output, and as transforms here. Whichever has been
    /// written last says what the other one is.
    struct HumanWorkspace
    {
        explicit HumanWorkspace(const Human& human);

        AnimationBlobAllocator allocator{4096, kMemAnimation};
        SkeletonPose &local, &global, &other, &last; ///< of the human's skeleton
        HumanPose placed;                            ///< in the world
        bool isGoalSet[kHumanGoalCount];             ///< by the job
        bool isHintSet[kHumanGoalCount];
        xform goals[kHumanGoalCount]; ///< only of those that are set: the joint's place, not the ground below a foot
    };

    explicit StreamWorkspace(const AvatarConstant& avatar);
    ~StreamWorkspace() { DestroySkeletonPose(&pose, allocator); }
    StreamWorkspace(const StreamWorkspace&) = delete;
    void Close() { input = nullptr; }

    HeapRuntimeAllocator allocator{kMemAnimation};
    SkeletonPose& pose; ///< of the avatar's skeleton, local. Node 0 stands in the world
    // These hold StreamChannels for each node.
    dynamic_array<uint8_t> written{kMemAnimation}; ///< parts that have a value
    dynamic_array<uint8_t> changed{kMemAnimation}; ///< parts that the job has changed
    std::unique_ptr<HumanWorkspace> human;         ///< only for humans
    // Of the stream that is open. Others that name this workspace have been kept for too long.
    const AnimationPassInput* input = nullptr;
    const AnimationNodeOutput* output = nullptr;
    bool isPoseRead = false; ///< false until somebody asks for the pose
    bool isSkeletonCurrent = false;
    bool isHumanPoseCurrent = true;
};
