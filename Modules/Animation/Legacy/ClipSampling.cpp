#include "Modules/Animation/Legacy/ClipSampling.h"

#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationStateMixer.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/CompositeCurves.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

void SampleAnimation(GameObject& gameObject, AnimationClip& clip, int wrapMode, float time)
{
    if (Animator* animator = gameObject.GetComponent<Animator>(); animator && animator->SampleClip(clip, time))
        return;
    if (!clip.IsLegacy())
        LogErrorObject(gameObject.GetInstanceID(),
                       "Non-Legacy animations cannot be sampled outside the Editor without an Animator. If you want to "
                       "sample this clip outside the Editor, add an Animator Component to this GameObject");

    AnimationStateList states(kMemTempAlloc);
    AnimationState& state = *states.emplace_back(std::make_unique<AnimationState>(clip.GetName(), &clip, wrapMode, 0));
    state.SetEnabled(true);
    state.SetWeight(1);
    state.SetTime(time);
    AnimationStateMixer mixer;
    Transform& root = *gameObject.GetTransform();
    mixer.Bind(states, root);
    if (mixer.WritePose(states, root, false))
        root.PrepareHierarchyForChanges();
    mixer.WriteProperties();
}

void CopyClipRange(const AnimationClip& source, AnimationClip& target, float from, float to, bool addLoopFrame)
{
    if (from > to)
        std::swap(from, to);
    const float loopTime = to - from + 1 / source.GetSampleRate();
    target.ClearCurves();
    const auto copy = [&]<class Record>(const dynamic_array<Record>& records, auto add)
    {
        for (const Record& record : records)
        {
            auto curve = record.curve;
            if (!record.curve.ExtractRange(curve, from, to))
                continue;
            curve.SetInfinities(kCurveClamp, kCurveClamp);
            if (addLoopFrame)
                curve.AddLoopClosingKey(loopTime);
            if constexpr (std::is_same_v<Record, QuaternionCurve>)
                if (addLoopFrame)
                    FixLastQuaternionSign(curve);
            add(record, curve);
        }
    };
    copy(source.GetRotationCurves(),
         [&](const auto& record, const auto& curve) { target.AddRotationCurve(curve, record.path); });
    copy(source.GetEulerCurves(),
         [&](const auto& record, const auto& curve) { target.AddEulerCurve(curve, record.path); });
    copy(source.GetPositionCurves(),
         [&](const auto& record, const auto& curve) { target.AddPositionCurve(curve, record.path); });
    copy(source.GetScaleCurves(),
         [&](const auto& record, const auto& curve) { target.AddScaleCurve(curve, record.path); });
    copy(source.GetFloatCurves(), [&](const auto& record, const auto& curve)
         { target.AddFloatCurve(curve, record.path, record.classID.type, record.attribute, record.script); });
    target.ClearMuscleClip();
}
