#pragma once

#include "Modules/Animation/Data/HumanPoseMask.h"
#include "Modules/Animation/Data/Xform.h"

// How many there are of everything in a human. See HumanTrait.h for what the numbers mean.
inline constexpr int32_t kHumanBoneCount = 25; ///< of the body
inline constexpr int32_t kHandBoneCount = 15;
inline constexpr int32_t kHumanMuscleCount = 55; ///< of the body
inline constexpr int32_t kHandMuscleCount = 20;
inline constexpr int32_t kHumanTDoFCount = 21; ///< bones that can also move
inline constexpr int32_t kHumanGoalCount = 4;

enum HumanGoalIndex : int32_t
{
    kLeftFootGoal,
    kRightFootGoal,
    kLeftHandGoal,
    kRightHandGoal
};

/// The place where the end of a limb should be.
struct HumanGoal
{
    static const char* GetTypeString() { return "HumanGoal"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_X, "m_X");
        transfer.Transfer(m_WeightT, "m_WeightT");
        transfer.Transfer(m_WeightR, "m_WeightR");
        TransferFloat3(transfer, m_HintT, "m_HintT");
        transfer.Transfer(m_HintWeightT, "m_HintWeightT");
    }

    xform m_X;
    float m_WeightT = 0; ///< how much of the way to go there
    float m_WeightR = 0; ///< how much of its rotation to take
    Float4 m_HintT{};    ///< towards which the knee or the elbow points
    float m_HintWeightT = 0;
};

struct HandPose
{
    static const char* GetTypeString() { return "HandPose"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_GrabX, "m_GrabX");
        TransferFixedArray(transfer, m_DoFArray, "m_DoFArray");
        transfer.Transfer(m_Override, "m_Override");
        transfer.Transfer(m_CloseOpen, "m_CloseOpen");
        transfer.Transfer(m_InOut, "m_InOut");
        transfer.Transfer(m_Grab, "m_Grab");
    }

    xform m_GrabX;
    float m_DoFArray[kHandMuscleCount] = {}; ///< finger by finger
    // Stored, and of no effect.
    float m_Override = 0;
    float m_CloseOpen = 0;
    float m_InOut = 0;
    float m_Grab = 0;
};

/// The posture of a human, whatever its skeleton: how far each joint is bent, from -1 to 1, where the body is and where
/// hands and feet should be. Lengths count in heights of the body's mass centre, so that figures of any size can take
/// the same pose.
///
/// A plain value. HumanPoseOperations.h blends and mirrors poses; HumanPoseToSkeletonPose gives one to a skeleton.
struct HumanPose
{
    static const char* GetTypeString() { return "HumanPose"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    xform m_RootX; ///< the mass centre, and which way the body faces
    Float4 m_LookAtPosition{};
    Float4 m_LookAtWeight{}; ///< how far it may turn, and the shares of body, head and eyes
    HumanGoal m_GoalArray[kHumanGoalCount];
    HandPose m_LeftHandPose;
    HandPose m_RightHandPose;
    float m_DoFArray[kHumanMuscleCount] = {};
    Float4 m_TDoFArray[kHumanTDoFCount] = {};
};

template <class TransferFunction>
void HumanPose::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_RootX, "m_RootX");
    TransferFloat3(transfer, m_LookAtPosition, "m_LookAtPosition");
    TransferFloat4(transfer, m_LookAtWeight, "m_LookAtWeight");
    TransferFixedArray(transfer, m_GoalArray, "m_GoalArray");
    transfer.Transfer(m_LeftHandPose, "m_LeftHandPose");
    transfer.Transfer(m_RightHandPose, "m_RightHandPose");
    TransferFixedArray(transfer, m_DoFArray, "m_DoFArray");
    StoredFixedArray<float3, Float4> translations{m_TDoFArray, kHumanTDoFCount};
    TransferFixedArray(transfer, translations, "m_TDoFArray");
    if (transfer.IsVersionSmallerOrEqual(1) && translations.storedSize < kHumanTDoFCount)
    {
        // Version 1 has eight bones, the last four of which have other places.
        std::fill(m_TDoFArray + translations.storedSize, m_TDoFArray + kHumanTDoFCount, Float4{});
        Float4 moved[4];
        std::copy_n(m_TDoFArray + 4, 4, moved);
        for (int32_t i = 0; i < 4; ++i)
            m_TDoFArray[5 + 4 * i] = moved[i];
    }
}
