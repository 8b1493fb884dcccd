#pragma once

#include "Modules/Animation/ClipEvaluation/MotionOutput.h"
#include "Modules/Animation/Data/ValueArray.h"
#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

#include <memory>

/// The result of a part of an animation in one step: values of properties, how the whole object moves and, for humans,
/// a pose. Parts that play together write into outputs of one layout, which can be mixed.
class AnimationNodeOutput
{
public:
    AnimationNodeOutput(const ValueArrayConstant& layout, bool isHuman);
    AnimationNodeOutput(const AnimationNodeOutput&) = delete;
    ~AnimationNodeOutput();

    /// Resets the output to one in which nothing moves.
    void ResetMotion();
    void ResetHuman(); ///< with the flags that belong to its pose
    /// Copies another output of the same layout.
    void CopyFrom(const AnimationNodeOutput& other);
    void CopyAllButValues(const AnimationNodeOutput& other); ///< the layouts may differ

private:
    HeapRuntimeAllocator m_Allocator{kMemAnimation};

public:
    ValueArray& values;
    ValueArrayMask& mask; ///< the values that have been written
    MotionOutput motion;
    bool hasRootMotion = false;

    // Only humans have these.

    std::unique_ptr<HumanPose> humanPose;
    std::unique_ptr<HumanPose> bodyPose;            ///< made only of the layers that decide where the body is
    HumanPoseMask humanParts = FullHumanPoseMask(); ///< the parts that it moves
    bool hasMuscles = false;
    bool footIK = false; ///< feet stay where the clips have them
    bool playableIK = false;
    bool isUnadjusted = true; ///< muscles of bones that the skeleton lacks still bend others
};

/// An output that outlives its binding, so that a fade can go on from it. What only the next binding animates has its
/// default value there.
class KeptNodeOutput
{
public:
    /// Fits the output to a new layout. Returns false when there was none.
    bool Fit(const ValueArrayConstant& layout, const ValueArray& defaults, bool isHuman);

    explicit operator bool() const { return bool(m_Output); }
    AnimationNodeOutput& operator*() const { return *m_Output; }
    AnimationNodeOutput* operator->() const { return m_Output.get(); }

private:
    std::unique_ptr<AnimationNodeOutput> m_Output;
    dynamic_array<ValueConstant> m_Values{kMemAnimation};
};

/// Prepares two outputs for mixing their poses: if only one pose has been adjusted for missing bones, the other one is
/// adjusted, too.
void MatchHumanPoses(const Human& human, AnimationNodeOutput& output, AnimationNodeOutput& source);
