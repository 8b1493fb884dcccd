#include "Modules/Animation/Clips/AnimationClip.h"

#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Human/HumanCurveNames.h"
#include "Modules/Animation/Legacy/AnimationState.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Transform/Transform.h"

#include <bit>

static void RegisterOldNames()
{
    RegisterAllowNameConversion(AnimationClip::kClassName, "m_UseCompression", "m_Compressed");
}
REGISTER_NATIVE_CLASS(AnimationClip, "Animation", {.initialize = &RegisterOldNames})

AnimationClip::AnimationClip(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_ClipAllocator(4096, label)
{
}

void AnimationClip::MainThreadCleanup()
{
    AnimationState::OnClipChanged(nullptr, m_AnimationStates);
    GetUsers().SendMessage(kOnDidDeleteMotion, MessageArgument(this));
    ClearMuscleClip();
    Super::MainThreadCleanup();
}

void AnimationClip::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (std::exchange(m_NeedsIntegerCurveFixup, false))
        ConvertIntegerCurves();
    ForgetEmptyMuscleClip();
    TellPlayers();
}

void AnimationClip::Reset()
{
    Super::Reset();
    m_WrapMode = 0;
    m_AnimationClipSettings = {.startTime = m_AnimationClipSettings.startTime,
                               .stopTime = m_AnimationClipSettings.stopTime};
}

void AnimationClip::SetName(const char* name)
{
    const core::string oldName = GetName();
    Super::SetName(name);
    if (oldName != GetName())
        GetUsers().SendMessage(kOnDidModifyMotion);
}

void AnimationClip::TellPlayers()
{
    GetUsers().SendMessage(kOnDidModifyMotion);
    m_CachedRange = kNoRange;
    AnimationState::OnClipChanged(this, m_AnimationStates);
}

void AnimationClip::NotifyModified()
{
    ClearMuscleClip();
    TellPlayers();
    ReportObjectChanged(this);
}

float AnimationClip::GetDuration() const
{
    return m_MuscleClip ? m_MuscleClip->m_StopTime - m_MuscleClip->m_StartTime : 0;
}

float AnimationClip::GetAverageAngularSpeed() const
{
    return m_MuscleClip ? m_MuscleClip->m_AverageAngularSpeed : 0;
}

Vector3f AnimationClip::GetAverageSpeed() const
{
    if (!m_MuscleClip)
        return Vector3f::kZero;
    const Float4 speed = m_MuscleClip->m_AverageSpeed;
    return Vector3f(speed[0], speed[1], speed[2]);
}

float AnimationClip::GetApparentSpeed() const
{
    const double turn = GetAverageAngularSpeed() * 0.5;
    return float(Magnitude(GetAverageSpeed()) * (1 + turn * turn));
}

bool AnimationClip::IsHumanMotion() const
{
    if (m_MuscleClip)
        return ClipHasHumanCurves(*m_MuscleClip);
    return std::any_of(m_FloatCurves.begin(), m_FloatCurves.end(),
                       [](const FloatCurve& curve) {
                           return IsAnimatorClass(curve.classID.type) &&
                                  FindHumanCurveByHash(HashName(curve.attribute)) >= kGoalCurveStart;
                       });
}

bool AnimationClip::IsLooping() const
{
    return m_MuscleClip && m_MuscleClip->m_LoopTime;
}

std::pair<float, float> AnimationClip::GetRange() const
{
    if (m_CachedRange != kNoRange)
        return m_CachedRange;

    auto& [start, stop] = m_CachedRange;
    const auto include = [&](float first, float last)
    {
        start = start < first ? start : first;
        stop = stop > last ? stop : last;
    };
    const auto includeCurves = [&](const auto& records)
    {
        for (const auto& record : records)
        {
            const auto [first, last] = record.curve.TimeRange();
            include(first, last);
        }
    };
    if (!IsLegacy() && m_MuscleClip)
        include(m_MuscleClip->m_StartTime, m_MuscleClip->m_StopTime);
    includeCurves(m_RotationCurves);
    includeCurves(m_EulerCurves);
    includeCurves(m_PositionCurves);
    includeCurves(m_ScaleCurves);
    includeCurves(m_FloatCurves);
    for (const PPtrCurve& record : m_PPtrCurves)
        if (!record.curve.empty())
            include(record.curve.front().time, record.curve.back().time + 1 / m_SampleRate);
    if (!m_Events.empty())
    {
        if (__builtin_isfinite(m_Events.front().time))
            include(m_Events.front().time, stop);
        if (__builtin_isfinite(m_Events.back().time))
            include(start, m_Events.back().time);
    }
    if (m_CachedRange == kNoRange)
        m_CachedRange = {0, 1};
    return m_CachedRange;
}

bool AnimationClip::HasCurves() const
{
    return !(m_RotationCurves.empty() && m_EulerCurves.empty() && m_PositionCurves.empty() && m_ScaleCurves.empty() &&
             m_FloatCurves.empty() && m_PPtrCurves.empty());
}

bool AnimationClip::IsEmpty() const
{
    if (!IsLegacy())
        return !m_MuscleClip || m_MuscleClip->m_ValueArrayDelta.empty();
    return !HasCurves() && m_Events.empty();
}

void AnimationClip::GetStats(AnimationClipStats& stats) const
{
    stats = {.size = m_MuscleClipSize};
    if (!HasValidMuscleClip())
        return;
    stats.isValid = 1;
    for (const GenericBinding& binding : m_ClipBindingConstant.genericBindings)
    {
        const auto count = [&](uint32_t& curves, uint32_t values)
        {
            ++curves;
            stats.totalCurves += values;
        };
        if (binding.typeID != Transform::kPersistentTypeID)
            count(binding.isPPtrCurve                          ? stats.pptrCurves
                  : GenericBindingIsAnimatorParameter(binding) ? stats.muscleCurves
                                                               : stats.genericCurves,
                  1);
        else if (binding.attribute == kTransformPosition)
            count(stats.positionCurves, 3);
        else if (binding.attribute == kTransformRotation)
            count(stats.quaternionCurves, 4);
        else if (binding.attribute == kTransformScale)
            count(stats.scaleCurves, 3);
        else if (binding.attribute == kTransformEuler)
            count(stats.eulerCurves, 3);
    }
    const Clip& clip = *m_MuscleClip->m_Clip;
    stats.constantCurves = clip.m_ConstantClip.data.size();
    stats.denseCurves = clip.m_DenseClip.m_CurveCount;
    stats.streamCurves = clip.m_StreamedClip.curveCount;
}

void AnimationClip::SetSampleRate(float rate)
{
    if (!(rate >= 0.00001F))
        return SubmitLogFormat(kLog, GetInstanceID(), __FILE__, __LINE__, "Framerate of 0 or less is not allowed");
    m_SampleRate = rate;
    if (!HasCurves() && HasValidMuscleClip())
        return ReportObjectChanged(this); // there are no curves from which the muscle clip could be made again
    NotifyModified();
}

void AnimationClip::SetLegacy(bool legacy)
{
    m_Legacy = legacy;
    ForgetEmptyMuscleClip();
}

void AnimationClip::SetWrapMode(int32_t wrapMode)
{
    m_WrapMode = wrapMode;
    ReportObjectChanged(this);
}

void AnimationClip::SetLocalBounds(const AABB& bounds)
{
    m_Bounds = bounds;
    ReportObjectChanged(this);
}

void AnimationClip::EnsureMuscleClip()
{
    if (!m_MuscleClip && !m_Legacy)
        GenerateMuscleClip();
}

void AnimationClip::ClearMuscleClip()
{
    GetChangeListeners().Notify(kAssetChanged);
    m_MuscleClip = nullptr;
    m_MuscleClipSize = 0;
    m_ClipAllocator.Reset();
    m_ClipBindingConstant.Clear();
}

/// A clip that was stored without one, as clones are, has an empty one now. Players need what the curves say.
void AnimationClip::ForgetEmptyMuscleClip()
{
    if (!m_Legacy && m_MuscleClip && !HasValidMuscleClip() && (HasCurves() || HasEvents()))
        ClearMuscleClip();
}

/// The bits of the number take the place of the float, and the curve becomes a staircase.
void AnimationClip::ConvertIntegerCurves()
{
    for (FloatCurve& record : m_FloatCurves)
    {
        if (!IsDiscreteScriptField(record.script.GetInstanceID(), record.attribute, record.classID.type))
            continue;
        for (size_t i = 0; i < record.curve.GetKeyCount(); ++i)
        {
            Keyframe& key = record.curve.GetKeyForChange(i);
            key.value = std::bit_cast<float>(int32_t(key.value));
            key.inSlope = key.outSlope = __builtin_inff();
        }
        record.curve.InvalidateCache();
    }
}
