#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"
#include "Modules/Animation/Clips/AnimationEvent.h"
#include "Modules/Animation/Clips/AnimatorInfo.h"
#include "Modules/Animation/Clips/ClipBindingConstant.h"
#include "Modules/Animation/Clips/CurveRecords.h"
#include "Modules/Animation/Clips/Motion.h"
#include "Modules/Animation/Data/AnimationBlobAllocator.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"

class AnimationState;

/// The message of a clip of which only the events have changed.
inline MessageIdentifier kOnDidChangeMotionEvents("OnDidChangeMotionEvents", 0, "AnimationClip");

/// The part of a clip that an animator has played in one step. Times are in seconds, and may lie behind the clip's end
/// or before its start when it loops.
struct ClipEventStepInfo
{
    PPtr<AnimationClip> clip;
    double time; ///< a float would be too coarse after many loops
    double previousTime;
    AnimatorStateInfo stateInfo;
    AnimatorClipInfo clipInfo;
    float speed;             ///< only its sign counts
    bool keepsEventsAtStart; ///< fires events at the clip's start even where the last of several loops begins
    bool overridesLooping;
    bool isLooping; ///< if `overridesLooping`
};

/// Counts the curves of a clip by their kinds.
struct AnimationClipStats
{
    uint32_t size;
    uint32_t isValid;
    uint32_t positionCurves;
    uint32_t quaternionCurves;
    uint32_t eulerCurves;
    uint32_t scaleCurves;
    uint32_t muscleCurves;
    uint32_t genericCurves;
    uint32_t pptrCurves;
    uint32_t totalCurves;
    uint32_t constantCurves;
    uint32_t denseCurves;
    uint32_t streamCurves;
};

/// How a clip that is made at run time loops. Fields as in ClipMuscleConstant.
struct AnimationClipSettings
{
    float startTime = 0;
    float stopTime = 1;
    float orientationOffsetY = 0;
    float level = 0;
    float cycleOffset = 0;
    bool loopTime = false;
    bool loopBlend = false;
    bool loopBlendOrientation = false;
    bool loopBlendPositionY = false;
    bool loopBlendPositionXZ = false;
    bool keepOriginalOrientation = false;
    bool keepOriginalPositionY = true;
    bool keepOriginalPositionXZ = false;
    bool heightFromFeet = false;
    bool mirror = false;
};

/// Curves over time that move transforms and change properties, with events on the way.
///
/// A legacy clip is played from its curves, by Animation components; scripts may edit it. Any other is played by
/// animators, from its muscle clip, which comes with the clip or is generated from the curves:
///
///     clip->EnsureMuscleClip();
///     if (const ClipMuscleConstant* constant = clip->GetValidMuscleClip()) ...
///
/// Whatever changes a clip tells its users. Main thread only; the muscle clip is read by jobs, too.
class AnimationClip final : public Motion
{
    DECLARE_NATIVE_CLASS(AnimationClip, Motion, 74)
    DECLARE_OBJECT_TRANSFER()

public:
    AnimationClip(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void SetName(const char* name) override;

    float GetDuration() const override;
    float GetAverageAngularSpeed() const override;
    Vector3f GetAverageSpeed() const override;
    float GetApparentSpeed() const override;
    bool IsHumanMotion() const override;
    bool IsLooping() const override;
    dynamic_array<AnimationClip*> GetAnimationClips() override { return {this}; }
    bool IsLegacy() const override { return m_Legacy; }

    /// When the clip starts and stops, in seconds.
    std::pair<float, float> GetRange() const;
    float GetStartTime() const { return GetRange().first; }
    /// The clip's end in seconds, wherever it starts.
    float GetLength() const { return GetRange().second; }
    bool HasCurves() const; ///< false when only the muscle clip has come with it
    bool IsEmpty() const;
    void GetStats(AnimationClipStats& stats) const;

    float GetSampleRate() const { return m_SampleRate; }
    void SetSampleRate(float rate);
    int32_t GetWrapMode() const { return m_WrapMode; }
    void SetWrapMode(int32_t wrapMode);
    const AABB& GetLocalBounds() const { return m_Bounds; }
    void SetLocalBounds(const AABB& bounds);
    /// Sets whether the clip is a legacy clip, without telling its users.
    void SetLegacy(bool legacy);

    // --- The muscle clip: all false without a valid one ---

    bool HasValidMuscleClip() const { return m_MuscleClip && m_MuscleClipSize != 0; }
    const ClipMuscleConstant* GetValidMuscleClip() const { return HasValidMuscleClip() ? m_MuscleClip : nullptr; }
    /// The data that animators play. They are there even for a clip without curves and events.
    const ClipMuscleConstant* GetMuscleClip() const { return m_MuscleClip; }
    const AnimationClipBindingConstant& GetBindingConstant() const { return m_ClipBindingConstant; }
    void EnsureMuscleClip();
    /// Generates the muscle clip from the curves. Legacy clips have none.
    void GenerateMuscleClip();
    void ClearMuscleClip();

    bool HasGenericRootTransform() const { return HasValidMuscleClip() && m_HasGenericRootTransform; }
    bool HasMotionFloatCurves() const { return HasValidMuscleClip() && m_HasMotionFloatCurves; }
    bool HasMotionCurves() const { return HasValidMuscleClip() && ClipHasMotionCurves(*m_MuscleClip); }
    bool HasRootCurves() const { return HasValidMuscleClip() && ClipHasRootCurves(*m_MuscleClip); }
    bool HasRootMotion() const { return HasMotionCurves() || HasRootCurves(); }

    // --- Curves ---

    const dynamic_array<QuaternionCurve>& GetRotationCurves() const { return m_RotationCurves; }
    const dynamic_array<Vector3Curve>& GetEulerCurves() const { return m_EulerCurves; }
    const dynamic_array<Vector3Curve>& GetPositionCurves() const { return m_PositionCurves; }
    const dynamic_array<Vector3Curve>& GetScaleCurves() const { return m_ScaleCurves; }
    const dynamic_array<FloatCurve>& GetFloatCurves() const { return m_FloatCurves; }

    /// Sets the curve of one property, or removes it when `curve` is null. Legacy clips only. What cannot be done is
    /// logged.
    void SetCurve(const core::string& path, const NativeTypeRecord* type, PPtr<MonoScript> script,
                  const core::string& attribute, const AnimationCurve* curve, bool notify = true);
    void ClearCurves();
    void EnsureQuaternionContinuity();

    // These fill a clip without telling its users. The caller ends with ClearMuscleClip, or with a new muscle clip.
    void AddRotationCurve(const AnimationCurveQuat& curve, const core::string& path);
    void AddPositionCurve(const AnimationCurveVec3& curve, const core::string& path);
    void AddEulerCurve(const AnimationCurveVec3& curve, const core::string& path);
    void AddScaleCurve(const AnimationCurveVec3& curve, const core::string& path);
    void AddFloatCurve(const AnimationCurve& curve, const core::string& path, const NativeTypeRecord* type,
                       const core::string& attribute, PPtr<MonoScript> script);
    void AddPPtrCurve(const dynamic_array<PPtrKeyframe>& keys, const core::string& path, const NativeTypeRecord* type,
                      const core::string& attribute, PPtr<MonoScript> script);

    // --- Events, in the order of their times ---

    const dynamic_array<AnimationEvent>& GetEvents() const { return m_Events; }
    bool HasEvents() const { return !m_Events.empty(); }
    /// Adds an event. It comes before others of the same time.
    void AddEvent(const AnimationEvent& event);
    void SetEvents(const dynamic_array<AnimationEvent>& events);
    /// Fires the events that a step of an animator passes.
    void FireAnimationEvents(const ClipEventStepInfo& info, Component& player) const;

    /// The legacy states that play the clip. They hear of changes directly.
    IntrusiveList<AnimationState>& GetAnimationStates() { return m_AnimationStates; }

private:
    template <class TransferFunction>
    void TransferRotationCurves(TransferFunction& transfer);
    template <class TransferFunction>
    void TransferMuscleClip(TransferFunction& transfer);
    void CompressRotationCurves(dynamic_array<CompressedAnimationCurve>& curves) const;
    void RenameRootMotionCurves();
    void ConvertIntegerCurves();

    const NativeTypeRecord* GetCurveType(const PropertyCurve& curve) const;
    void ApplyClipSettings(ClipMuscleConstant& constant, float end, bool isHuman) const;
    template <class T>
    bool SetTransformCurve(dynamic_array<TransformCurve<T>>& curves, const struct TransformCurveKind& kind,
                           const core::string& path, const core::string& attribute, const AnimationCurve* curve);
    bool SetFloatCurve(const core::string& path, const NativeTypeRecord* type, PPtr<MonoScript> script,
                       const core::string& attribute, const AnimationCurve* curve);

    /// Throws the runtime data away, which are out of date, and tells all users.
    void NotifyModified();
    void TellPlayers();
    void ForgetEmptyMuscleClip();
    void NotifyEventsChanged(float oldStopTime);

    static constexpr std::pair<float, float> kNoRange = {__builtin_inff(), -__builtin_inff()};

    AnimationBlobAllocator m_ClipAllocator;
    IntrusiveList<AnimationState> m_AnimationStates;
    float m_SampleRate = 60;
    bool m_Compressed = false;
    bool m_UseHighQualityCurve = true;
    int32_t m_WrapMode = 0;
    dynamic_array<QuaternionCurve> m_RotationCurves;
    dynamic_array<Vector3Curve> m_EulerCurves;
    dynamic_array<Vector3Curve> m_PositionCurves;
    dynamic_array<Vector3Curve> m_ScaleCurves;
    dynamic_array<FloatCurve> m_FloatCurves;
    dynamic_array<PPtrCurve> m_PPtrCurves;
    dynamic_array<AnimationEvent> m_Events;
    bool m_Legacy = false;
    bool m_NeedsIntegerCurveFixup = false; // older data kept whole numbers as floats
    AnimationClipSettings m_AnimationClipSettings;
    bool m_HasGenericRootTransform = false; // moves the animated object itself
    bool m_HasMotionFloatCurves = false;
    ClipMuscleConstant* m_MuscleClip = nullptr; // in the allocator's blocks
    uint32_t m_MuscleClipSize = 0;
    AnimationClipBindingConstant m_ClipBindingConstant;
    mutable std::pair<float, float> m_CachedRange = kNoRange;
    AABB m_Bounds{Vector3f::kZero, Vector3f::kZero};
};
