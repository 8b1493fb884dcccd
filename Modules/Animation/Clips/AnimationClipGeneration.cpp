#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/ClipBuilding/MuscleClipBuilder.h"
#include "Modules/Animation/ClipEvaluation/ClipPreparation.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Human/HumanCurveNames.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/CompositeCurves.h"

#include <algorithm>
#include <deque>

namespace
{
/// Copies of curves without weighted keys, which players don't know.
class BakedCurves
{
public:
    explicit BakedCurves(float frameRate) : m_FrameRate(frameRate) {}

    template <class T>
    const AnimationCurveTpl<T>& Get(const AnimationCurveTpl<T>& curve)
    {
        auto& copies = std::get<std::deque<AnimationCurveTpl<T>>>(m_Copies); // a deque: references stay valid
        if (BakeWeightedKeys(curve, copies.emplace_back(), m_FrameRate))
            return copies.back();
        copies.pop_back();
        return curve;
    }

private:
    float m_FrameRate;
    std::tuple<std::deque<AnimationCurve>, std::deque<AnimationCurveVec3>, std::deque<AnimationCurveQuat>> m_Copies;
};

bool IsMotionCurve(const FloatCurve& curve)
{
    const int32_t value = IsAnimatorClass(curve.classID.type) ? FindHumanCurveByHash(HashName(curve.attribute)) : -1;
    return value >= kMotionCurveStart && value < kRootCurveStart;
}

uint32_t GetMuscleClipSize(const ClipMuscleConstant& constant)
{
    size_t size = sizeof(ClipMuscleConstant) + constant.m_ValueArrayDelta.size() * sizeof(ValueDelta) +
                  constant.m_ValueArrayReferencePose.size() * sizeof(float);
    if (const Clip* clip = constant.m_Clip)
        size += sizeof(Clip) + 4 * (size_t(clip->m_StreamedClip.data.size()) + clip->m_DenseClip.m_SampleArray.size() +
                                    clip->m_ConstantClip.data.size());
    return uint32_t(size);
}
} // namespace

/// Returns null, with an error in the log, when the class of what the curve drives isn't known.
const NativeTypeRecord* AnimationClip::GetCurveType(const PropertyCurve& curve) const
{
    if (!curve.classID.type)
    {
        const core::string path = curve.path.empty() ? core::string() : " (" + curve.path + ")";
        LogErrorObject(GetInstanceID(), "Can't use curve '%s'%s in clip '%s', because curve type is invalid.",
                       curve.attribute.c_str(), path.c_str(), GetName());
    }
    return curve.classID.type;
}

void AnimationClip::GenerateMuscleClip()
{
    ClearMuscleClip();
    if (m_Legacy)
        return;
    m_CachedRange = kNoRange;
    const std::pair<float, float> range = GetRange();
    MuscleClipBuilder builder(range, m_SampleRate, m_UseHighQualityCurve);
    BakedCurves baked(m_SampleRate);
    m_HasGenericRootTransform = false;
    m_HasMotionFloatCurves = std::any_of(m_FloatCurves.begin(), m_FloatCurves.end(), &IsMotionCurve);

    const auto addTransforms = [&](const auto& records, AnimatedPropertyKind kind)
    {
        for (const auto& record : records)
        {
            m_HasGenericRootTransform |= record.path.empty() && kind != kTransformScale;
            GenericBinding binding = CreateTransformBinding(record.path, kind);
            if (kind == kTransformEuler)
                binding.customType = uint8_t(record.curve.GetRotationOrder());
            builder.AddCurve(baked.Get(record.curve), binding);
        }
    };
    addTransforms(m_PositionCurves, kTransformPosition);
    addTransforms(m_RotationCurves, kTransformRotation);
    addTransforms(m_EulerCurves, kTransformEuler);
    addTransforms(m_ScaleCurves, kTransformScale);

    const auto addProperties = [&](const auto& records, bool isPPtrCurve, auto getCurve)
    {
        for (const auto& record : records)
        {
            const NativeTypeRecord* type = GetCurveType(record);
            if (!type)
                continue;
            GenericBinding binding = GenericAnimationBindings::Get().Create(
                record.path, *type, record.script.GetInstanceID(), record.attribute, isPPtrCurve);
            binding.isIntCurve |= !isPPtrCurve && record.flags & kCurveIsInteger && record.flags & kCurveIsDiscrete;
            builder.AddCurve(getCurve(record.curve), binding);
        }
    };
    addProperties(
        m_FloatCurves, false, [&](const AnimationCurve& curve) -> auto& { return baked.Get(curve); });
    addProperties(
        m_PPtrCurves, true, [](const dynamic_array<PPtrKeyframe>& keys) -> auto& { return keys; });

    if (builder.IsEmpty() && m_Events.empty())
    {
        m_MuscleClip = m_ClipAllocator.New<ClipMuscleConstant>(); // the muscle clip is empty, and not valid
        return;
    }
    m_MuscleClip = builder.Build(m_ClipBindingConstant, m_ClipAllocator);
    m_MuscleClipSize = GetMuscleClipSize(*m_MuscleClip);
    ApplyClipSettings(*m_MuscleClip, range.second, IsHumanMotion());
    m_CachedRange = kNoRange; // the muscle clip may be longer than the curves
}

void AnimationClip::ApplyClipSettings(ClipMuscleConstant& constant, float end, bool isHuman) const
{
    const AnimationClipSettings& s = m_AnimationClipSettings;
    constant.m_StartTime = s.startTime;
    constant.m_StopTime = std::max(s.stopTime, end); // nobody could set that for a longer clip
    constant.m_OrientationOffsetY = s.orientationOffsetY;
    constant.m_Level = s.level;
    constant.m_CycleOffset = s.cycleOffset;
    constant.m_LoopTime = s.loopTime;
    constant.m_LoopBlend = s.loopBlend;
    constant.m_LoopBlendOrientation = s.loopBlendOrientation;
    constant.m_LoopBlendPositionY = s.loopBlendPositionY;
    constant.m_LoopBlendPositionXZ = s.loopBlendPositionXZ;
    constant.m_KeepOriginalOrientation = s.keepOriginalOrientation;
    constant.m_KeepOriginalPositionY = s.keepOriginalPositionY;
    constant.m_KeepOriginalPositionXZ = s.keepOriginalPositionXZ;
    constant.m_HeightFromFeet = s.heightFromFeet;
    constant.m_Mirror = s.mirror;
    ComputeClipStartStopValues(constant, isHuman);
    ComputeClipAverageSpeed(constant, 20);
}
