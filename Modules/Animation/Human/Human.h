#pragma once

#include "Modules/Animation/Data/Skeleton.h"
#include "Modules/Animation/Human/HumanTrait.h"

struct Hand
{
    static const char* GetTypeString() { return "Hand"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferFixedArray(transfer, m_HandBoneIndex, "m_HandBoneIndex");
    }

    Hand() { std::fill_n(m_HandBoneIndex, kHandBoneCount, -1); }

    int32_t m_HandBoneIndex[kHandBoneCount]; ///< the skeleton's node for each finger bone, or -1
};

/// How one particular skeleton is a human: which of its nodes are the bones, how heavy they are, in which posture all
/// angles are 0, and how far the limbs give way. With it, the same HumanPose makes any figure take the same posture.
///
///     Human* human = CreateHuman(skeleton, pose, allocator);
///     human->m_HumanBoneIndex[kHips] = 3; ...
///     HumanAdjustMass(*human);
///     HumanSetupAxes(*human, globalPose);
///
/// Immutable from then on. A human without a skeleton, or with an empty one, is none: see IsHuman.
struct Human
{
    static const char* GetTypeString() { return "Human"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Human();

    bool HasBone(int32_t bone) const { return m_HumanBoneIndex[bone] >= 0; }
    /// The skeleton's node.
    int32_t GetNode(int32_t bone) const { return m_HumanBoneIndex[bone]; }
    /// The node of a bone, or -1 when there is none. The count includes the fingers' bones, and any number is allowed.
    int32_t FindNode(int32_t bone) const;
    const Axes& GetAxes(int32_t bone) const { return *m_Skeleton->GetAxes(GetNode(bone)); }

    xform m_RootX; ///< the body in the reference pose
    OffsetPtr<Skeleton> m_Skeleton;
    OffsetPtr<SkeletonPose> m_SkeletonPose; ///< the reference pose, local
    OffsetPtr<Hand> m_LeftHand;
    OffsetPtr<Hand> m_RightHand;
    int32_t m_HumanBoneIndex[kHumanBoneCount]; ///< the skeleton's node for each bone, or -1
    float m_HumanBoneMass[kHumanBoneCount];    ///< shares of the whole
    float m_Scale = 1;                         ///< how high the mass centre is: the unit of lengths in human poses
    // How much of the twist of a limb's end the bone before it takes.
    float m_ArmTwist = 0.5F;
    float m_ForeArmTwist = 0.5F;
    float m_UpperLegTwist = 0.5F;
    float m_LegTwist = 0.5F;
    // How much longer limbs may get, to reach something.
    float m_ArmStretch = 0.05F;
    float m_LegStretch = 0.05F;
    float m_FeetSpacing = 0;
    bool m_HasLeftHand = false; ///< with fingers
    bool m_HasRightHand = false;
    bool m_HasTDoF = false; ///< bones can also move
};

template <class TransferFunction>
void Human::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_RootX, "m_RootX");
    transfer.Transfer(m_Skeleton, "m_Skeleton");
    transfer.Transfer(m_SkeletonPose, "m_SkeletonPose");
    transfer.Transfer(m_LeftHand, "m_LeftHand");
    transfer.Transfer(m_RightHand, "m_RightHand");
    StoredFixedArray<int32_t, int32_t> bones{m_HumanBoneIndex, kHumanBoneCount};
    TransferFixedArray(transfer, bones, "m_HumanBoneIndex");
    TransferFixedArray(transfer, m_HumanBoneMass, "m_HumanBoneMass");
    transfer.Transfer(m_Scale, "m_Scale");
    transfer.Transfer(m_ArmTwist, "m_ArmTwist");
    transfer.Transfer(m_ForeArmTwist, "m_ForeArmTwist");
    transfer.Transfer(m_UpperLegTwist, "m_UpperLegTwist");
    transfer.Transfer(m_LegTwist, "m_LegTwist");
    transfer.Transfer(m_ArmStretch, "m_ArmStretch");
    transfer.Transfer(m_LegStretch, "m_LegStretch");
    transfer.Transfer(m_FeetSpacing, "m_FeetSpacing");
    transfer.Transfer(m_HasLeftHand, "m_HasLeftHand");
    transfer.Transfer(m_HasRightHand, "m_HasRightHand");
    transfer.Transfer(m_HasTDoF, "m_HasTDoF");
    transfer.Align();
    // There was no upper chest. The masses stay where they were.
    if (transfer.IsVersionSmallerOrEqual(1) && bones.storedSize < kHumanBoneCount)
    {
        std::copy_backward(m_HumanBoneIndex + kUpperChest, m_HumanBoneIndex + kHumanBoneCount - 1,
                           m_HumanBoneIndex + kHumanBoneCount);
        m_HumanBoneIndex[kUpperChest] = -1;
    }
}

inline bool IsHuman(const Human* human)
{
    return human && human->m_Skeleton && human->m_Skeleton->GetNodeCount() > 0;
}
/// Whether its numbers fit its skeleton, and no necessary bone is missing. Stored data may say anything.
bool IsValidHuman(const Human& human);

Human* CreateHuman(Skeleton* skeleton, SkeletonPose* pose, RuntimeAllocator& allocator);
/// Destroys the human with all that belongs to it. Null is fine.
void DestroyHuman(Human* human, RuntimeAllocator& allocator);

/// Adds the mass of optional bones that the skeleton lacks to the next bone towards the hips.
void HumanAdjustMass(Human& human);
/// Takes this as the reference pose: all joints are measured from here, and the height gives the scale.
void HumanSetupAxes(Human& human, const SkeletonPose& global);
/// Does the same for the fingers of one hand.
void HandSetupAxes(const Hand& hand, const SkeletonPose& global, const Skeleton& skeleton, bool isLeft);

// --- The body as a whole, in a global pose. It depends on the posture alone, not on how the bones are turned. ---

/// The centre of one bone that the skeleton has.
Float4 HumanGetBoneCenter(const Human& human, const SkeletonPose& global, int32_t bone);
Float4 HumanGetMassCenter(const Human& human, const SkeletonPose& global);
/// How far the body has turned since the reference pose.
Float4 HumanComputeRootRotation(const Human& human, const SkeletonPose& global);
