#pragma once

#include "Modules/Animation/ClipEvaluation/ClipConstant.h"
#include "Modules/Animation/Human/HumanPose.h"

/// The curves of humans and of root motion that every clip may have, by number. See HumanCurveNames.h.
enum HumanCurveIndex : int32_t
{
    kMotionCurveStart = 0, ///< how the whole object moves: x, y, z, then a quaternion
    kRootCurveStart = 7,   ///< how the body moves, in the same form
    kGoalCurveStart = 14,  ///< where feet and hands are: four times the same
    kMuscleCurveStart = 42,
    kLeftHandCurveStart = 97,
    kRightHandCurveStart = 117,
    kTDoFCurveStart = 137, ///< how bones move: x, y, z each
    kHumanCurveCount = 200
};

/// The values that one curve has where the clip starts and where it stops.
struct ValueDelta
{
    static const char* GetTypeString() { return "ValueDelta"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Start, "m_Start");
        transfer.Transfer(m_Stop, "m_Stop");
    }

    float m_Start = 0;
    float m_Stop = 0;
};

/// A clip as animators play it: its curves, how it loops, how its root moves. It lies in one tree with all that it
/// points to, is made when the clip is loaded or generated, and read by any thread from then on.
struct ClipMuscleConstant
{
    static const char* GetTypeString() { return "ClipMuscleConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool HasCurves(int32_t first, int32_t end) const
    {
        return std::any_of(m_IndexArray + first, m_IndexArray + end, [](int32_t curve) { return curve != -1; });
    }

    HumanPose m_DeltaPose; ///< only for humans: leads from the last pose back to the first
    xform m_StartX;        ///< the body at the start
    xform m_StopX;
    xform m_LeftFootStartX;
    xform m_RightFootStartX;
    Float4 m_AverageSpeed{};
    OffsetPtr<Clip> m_Clip;
    float m_StartTime = 0;
    float m_StopTime = 1;
    float m_OrientationOffsetY = 0; ///< in degrees
    float m_Level = 0;              ///< is added to the body's height
    float m_CycleOffset = 0;
    float m_AverageAngularSpeed = 0;
    int32_t m_IndexArray[kHumanCurveCount];     ///< for each HumanCurveIndex the clip's curve, or -1
    BlobArray<ValueDelta> m_ValueArrayDelta;    ///< for each curve
    BlobArray<float> m_ValueArrayReferencePose; ///< additive clips are measured against it. May be empty
    bool m_Mirror = false;
    bool m_LoopTime = false;
    bool m_LoopBlend = false; ///< bends the clip so that its end meets its start
    // These parts of the body's motion stay in the loop, instead of moving the object.
    bool m_LoopBlendOrientation = false;
    bool m_LoopBlendPositionY = false;
    bool m_LoopBlendPositionXZ = false;
    bool m_StartAtOrigin = true;
    // These parts of the body's start stay as they were authored.
    bool m_KeepOriginalOrientation = false;
    bool m_KeepOriginalPositionY = true;
    bool m_KeepOriginalPositionXZ = false;
    bool m_HeightFromFeet = false;

    ClipMuscleConstant() { std::fill_n(m_IndexArray, kHumanCurveCount, -1); }
};

inline bool ClipHasMotionCurves(const ClipMuscleConstant& constant)
{
    return constant.HasCurves(kMotionCurveStart, kRootCurveStart);
}
inline bool ClipHasRootCurves(const ClipMuscleConstant& constant)
{
    return constant.HasCurves(kRootCurveStart, kGoalCurveStart);
}
inline bool ClipHasGoalCurves(const ClipMuscleConstant& constant)
{
    return constant.HasCurves(kGoalCurveStart, kMuscleCurveStart);
}
inline bool ClipHasHumanCurves(const ClipMuscleConstant& constant)
{
    return constant.HasCurves(kGoalCurveStart, kHumanCurveCount);
}
inline uint32_t ClipGetCurveCount(const ClipMuscleConstant& constant)
{
    return constant.m_Clip->GetCurveCount();
}

/// Whether all offsets in the clip lie inside of it. Stored data may say anything.
bool IsValidClip(const ClipMuscleConstant& constant);

/// Makes a constant for the clip, which may be null.
ClipMuscleConstant* CreateClipMuscleConstant(Clip* clip, RuntimeAllocator& allocator);

template <class TransferFunction>
void ClipMuscleConstant::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(m_DeltaPose, "m_DeltaPose");
    transfer.Transfer(m_StartX, "m_StartX");
    transfer.Transfer(m_StopX, "m_StopX");
    transfer.Transfer(m_LeftFootStartX, "m_LeftFootStartX");
    transfer.Transfer(m_RightFootStartX, "m_RightFootStartX");
    TransferFloat3(transfer, m_AverageSpeed, "m_AverageSpeed");
    transfer.Transfer(m_Clip, "m_Clip");
    transfer.Transfer(m_StartTime, "m_StartTime");
    transfer.Transfer(m_StopTime, "m_StopTime");
    transfer.Transfer(m_OrientationOffsetY, "m_OrientationOffsetY");
    transfer.Transfer(m_Level, "m_Level");
    transfer.Transfer(m_CycleOffset, "m_CycleOffset");
    transfer.Transfer(m_AverageAngularSpeed, "m_AverageAngularSpeed");
    TransferFixedArray(transfer, m_IndexArray, "m_IndexArray");
    transfer.Transfer(m_ValueArrayDelta, "m_ValueArrayDelta");
    transfer.Transfer(m_ValueArrayReferencePose, "m_ValueArrayReferencePose");
    transfer.Transfer(m_Mirror, "m_Mirror");
    transfer.Transfer(m_LoopTime, "m_LoopTime");
    transfer.Transfer(m_LoopBlend, "m_LoopBlend");
    if (transfer.IsVersionSmallerOrEqual(1))
        m_LoopTime = m_LoopBlend;
    transfer.Transfer(m_LoopBlendOrientation, "m_LoopBlendOrientation");
    transfer.Transfer(m_LoopBlendPositionY, "m_LoopBlendPositionY");
    transfer.Transfer(m_LoopBlendPositionXZ, "m_LoopBlendPositionXZ");
    transfer.Transfer(m_StartAtOrigin, "m_StartAtOrigin");
    transfer.Transfer(m_KeepOriginalOrientation, "m_KeepOriginalOrientation");
    transfer.Transfer(m_KeepOriginalPositionY, "m_KeepOriginalPositionY");
    transfer.Transfer(m_KeepOriginalPositionXZ, "m_KeepOriginalPositionXZ");
    transfer.Transfer(m_HeightFromFeet, "m_HeightFromFeet");
    transfer.Align();
    // Version 3 put the three muscles of the upper chest behind the 48 curves before them.
    if (transfer.IsVersionSmallerOrEqual(2))
        std::copy_backward(m_IndexArray + 48, m_IndexArray + 197, m_IndexArray + 200);
}
