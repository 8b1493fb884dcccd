#pragma once

#include "Modules/Animation/ClipEvaluation/MotionOutput.h"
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

    /// Resets the output to one in which nothing moves.
    void ResetMotion();
    void ResetHuman(); ///< with all that is said of its pose
    /// The other output must have the same layout.
    void CopyFrom(const AnimationNodeOutput& other);
    void CopyAllButValues(const AnimationNodeOutput& other); ///< of any layout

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
    HumanPoseMask humanParts = FullHumanPoseMask(); ///< that it moves: others have a say in the rest
    bool hasMuscles = false;
    bool footIK = false; ///< feet stay where the clips have them
    bool playableIK = false;
    bool isUnadjusted = true; ///< muscles of bones that the skeleton lacks still bend others
};

/// An output that outlives its binding: a fade may go on from it. What the next binding animates besides is as by
/// default.
class KeptNodeOutput
{
public:
    /// False when there was none.
    bool Fit(const ValueArrayConstant& layout, const ValueArray& defaults, bool isHuman);

    explicit operator bool() const { return bool(m_Output); }
    AnimationNodeOutput& operator*() const { return *m_Output; }
    AnimationNodeOutput* operator->() const { return m_Output.get(); }

private:
    std::unique_ptr<AnimationNodeOutput> m_Output;
    dynamic_array<ValueConstant> m_Values{kMemAnimation};
};

/// Before the poses of two outputs are mixed: adjusts the one that isn't, if only one is. The first is adjusted then.
void MatchHumanPoses(const Human& human, AnimationNodeOutput& output, AnimationNodeOutput& source);
