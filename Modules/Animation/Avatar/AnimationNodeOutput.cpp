#include "Modules/Animation/Avatar/AnimationNodeOutput.h"

#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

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

/// What both layouts have, with its mask.
static void CopyKnownValues(std::span<const ValueConstant> sourceLayout, const AnimationNodeOutput& source,
                            std::span<const ValueConstant> layout, AnimationNodeOutput& output)
{
    const auto copy = [](auto values, auto mask, const AnimationNodeOutput& from, uint32_t fromIndex,
                         AnimationNodeOutput& to, uint32_t toIndex)
    {
        (to.values.*values)[toIndex] = (from.values.*values)[fromIndex];
        (to.mask.*mask)[toIndex] = (from.mask.*mask)[fromIndex];
    };
    size_t next = 0; // both have the same order, but for a few
    for (const ValueConstant& value : layout)
        for (size_t i = 0; i < sourceLayout.size(); ++i)
        {
            const size_t place = (next + i) % sourceLayout.size();
            const ValueConstant& known = sourceLayout[place];
            if (known.m_ID != value.m_ID || known.m_Type != value.m_Type)
                continue;
            next = place + 1;
            const auto copyValue = [&](auto values, auto mask)
            { copy(values, mask, source, known.m_Index, output, value.m_Index); };
            if (value.m_Type == kPositionValue)
                copyValue(&ValueArray::m_PositionValues, &ValueArrayMask::m_PositionValues);
            else if (value.m_Type == kQuaternionValue)
                copyValue(&ValueArray::m_QuaternionValues, &ValueArrayMask::m_QuaternionValues);
            else if (value.m_Type == kScaleValue)
                copyValue(&ValueArray::m_ScaleValues, &ValueArrayMask::m_ScaleValues);
            else if (value.m_Type == kFloatValue)
                copyValue(&ValueArray::m_FloatValues, &ValueArrayMask::m_FloatValues);
            else if (value.m_Type == kIntValue)
                copyValue(&ValueArray::m_IntValues, &ValueArrayMask::m_IntValues);
            break;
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
        CopyKnownValues({m_Values.data(), m_Values.size()}, *last, {values.data(), values.size()}, *m_Output);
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
