#pragma once

#include "Modules/Animation/Clip/MotionOutput.h"
#include "Modules/Animation/Data/ValueArray.h"
#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

#include <memory>

/// What a part of an animation makes of one step: values of properties, how the whole object moves and, for humans, a
/// pose. Parts that play together write into outputs of one layout, which can be mixed.
class AnimationNodeOutput
{
public:
    AnimationNodeOutput(const ValueArrayConstant& layout, bool isHuman);
    AnimationNodeOutput(const AnimationNodeOutput&) = delete;
    ~AnimationNodeOutput();

    /// Nothing moves.
    void ResetMotion();
    void ResetHuman(); ///< with all that is said of its pose
    /// Of the same layout.
    void CopyFrom(const AnimationNodeOutput& other);

private:
    HeapRuntimeAllocator m_Allocator{kMemAnimation};

public:
    ValueArray& values;
    ValueArrayMask& mask; ///< what has been written
    MotionOutput motion;
    bool hasRootMotion = false;

    // Of humans.

    std::unique_ptr<HumanPose> humanPose;
    std::unique_ptr<HumanPose> bodyPose; ///< without the layers that have no say in where the body is
    bool hasMuscles = false;
    bool footIK = false; ///< feet stay where the clips have them
    bool playableIK = false;
    bool isUnadjusted = true; ///< muscles of bones that the skeleton lacks still bend others
};

/// Before the poses of two outputs are mixed: adjusts the one that isn't, if only one is. The first is adjusted then.
void MatchHumanPoses(const Human& human, AnimationNodeOutput& output, AnimationNodeOutput& source);
