#include "Modules/Animation/Avatar/AnimationNodeOutput.h"

#include "Modules/Animation/Human/HumanMuscles.h"

#include <algorithm>
#include <span>

AnimationNodeOutput::AnimationNodeOutput(const ValueArrayConstant& layout, bool isHuman)
    : values(*CreateValueArray(layout, m_Allocator)), mask(*CreateValueArrayMask(layout, m_Allocator))
{
    if (isHuman)
    {
        humanPose = std::make_unique<HumanPose>();
        bodyPose = std::make_unique<HumanPose>();
    }
}

AnimationNodeOutput::~AnimationNodeOutput()
{
    DestroyValueArrayMask(&mask, m_Allocator);
    DestroyValueArray(&values, m_Allocator);
}

void AnimationNodeOutput::ResetMotion()
{
    motion = {};
    hasRootMotion = false;
    humanParts = FullHumanPoseMask();
}

void AnimationNodeOutput::ResetHuman()
{
    for (HumanPose* pose : {humanPose.get(), bodyPose.get()})
        if (pose)
            *pose = {};
    humanParts = FullHumanPoseMask();
    hasMuscles = footIK = playableIK = false;
    isUnadjusted = true;
}

void AnimationNodeOutput::CopyFrom(const AnimationNodeOutput& other)
{
    ValueArrayCopy(other.values, values);
    ValueArrayMaskCopy(other.mask, mask);
    CopyAllButValues(other);
}

void AnimationNodeOutput::CopyAllButValues(const AnimationNodeOutput& other)
{
    motion = other.motion;
    hasRootMotion = other.hasRootMotion;
    if (humanPose)
    {
        *humanPose = *other.humanPose;
        *bodyPose = *other.bodyPose;
    }
    humanParts = other.humanParts;
    hasMuscles = other.hasMuscles;
    footIK = other.footIK;
    playableIK = other.playableIK;
    isUnadjusted = other.isUnadjusted;
}

/// Copies the values that both layouts have, with their masks.
static void CopySharedValues(std::span<const ValueConstant> sourceLayout, const AnimationNodeOutput& source,
                             std::span<const ValueConstant> layout, AnimationNodeOutput& output)
{
    auto next = sourceLayout.begin(); // most values come in the same order
    for (const ValueConstant& value : layout)
    {
        const auto isShared = [&](const ValueConstant& other)
        { return other.m_ID == value.m_ID && other.m_Type == value.m_Type; };
        auto shared = std::find_if(next, sourceLayout.end(), isShared);
        if (shared == sourceLayout.end())
            shared = std::find_if(sourceLayout.begin(), next, isShared);
        if (shared == sourceLayout.end() || !isShared(*shared))
            continue;
        next = shared + 1;

        const auto copy = [&](auto values, auto mask)
        {
            (output.values.*values)[value.m_Index] = (source.values.*values)[shared->m_Index];
            (output.mask.*mask)[value.m_Index] = (source.mask.*mask)[shared->m_Index];
        };
        if (value.m_Type == kPositionValue)
            copy(&ValueArray::m_PositionValues, &ValueArrayMask::m_PositionValues);
        else if (value.m_Type == kQuaternionValue)
            copy(&ValueArray::m_QuaternionValues, &ValueArrayMask::m_QuaternionValues);
        else if (value.m_Type == kScaleValue)
            copy(&ValueArray::m_ScaleValues, &ValueArrayMask::m_ScaleValues);
        else if (value.m_Type == kFloatValue)
            copy(&ValueArray::m_FloatValues, &ValueArrayMask::m_FloatValues);
        else if (value.m_Type == kIntValue)
            copy(&ValueArray::m_IntValues, &ValueArrayMask::m_IntValues);
    }
}

bool KeptNodeOutput::Fit(const ValueArrayConstant& layout, const ValueArray& defaults, bool isHuman)
{
    const BlobArray<ValueConstant>& values = layout.m_ValueArray;
    if (m_Output && bool(m_Output->humanPose) == isHuman &&
        std::equal(m_Values.begin(), m_Values.end(), values.begin(), values.end()))
        return true;
    const std::unique_ptr<AnimationNodeOutput> last = std::move(m_Output);
    m_Output = std::make_unique<AnimationNodeOutput>(layout, isHuman);
    ValueArrayCopy(defaults, m_Output->values);
    const bool isKept = last && bool(last->humanPose) == isHuman;
    if (isKept)
    {
        CopySharedValues(m_Values, *last, values, *m_Output);
        m_Output->CopyAllButValues(*last);
    }
    m_Values.assign(values.begin(), values.end());
    return isKept;
}

void MatchHumanPoses(const Human& human, AnimationNodeOutput& output, AnimationNodeOutput& source)
{
    if (output.isUnadjusted != source.isUnadjusted)
    {
        AnimationNodeOutput& unadjusted = output.isUnadjusted ? output : source;
        HumanPoseAdjustForMissingBones(human, *unadjusted.humanPose);
        HumanPoseAdjustForMissingBones(human, *unadjusted.bodyPose);
    }
    output.isUnadjusted &= source.isUnadjusted;
}
