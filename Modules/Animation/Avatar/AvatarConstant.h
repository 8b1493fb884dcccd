#pragma once

#include "Modules/Animation/Human/Human.h"

/// The data of an avatar: the transforms of the objects that it fits, which of them make up a human, or which one leads
/// the motion. Immutable once it is prepared; any thread may read it.
struct AvatarConstant
{
    static const char* GetTypeString() { return "AvatarConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t GetNodeCount() const { return m_AvatarSkeleton ? m_AvatarSkeleton->GetNodeCount() : 0; }
    bool IsHuman() const { return ::IsHuman(m_Human); }
    /// Whether a bone leads the motion. Humans lead by their whole body.
    bool HasRootMotionBone() const { return !IsHuman() && m_RootMotionBoneIndex != -1; }

    OffsetPtr<Skeleton> m_AvatarSkeleton;         ///< a node's ID is the CRC-32 of its path from the root
    OffsetPtr<SkeletonPose> m_AvatarSkeletonPose; ///< the posture that the avatar was set up in
    OffsetPtr<SkeletonPose> m_DefaultPose;        ///< the transforms as they stood then
    BlobArray<uint32_t> m_SkeletonNameIDArray;    ///< of the nodes' own names
    OffsetPtr<Human> m_Human;                     ///< see IsHuman
    BlobArray<int32_t> m_HumanSkeletonIndexArray; ///< the avatar's node for each of the human's
    BlobArray<int32_t> m_HumanSkeletonReverseIndexArray;
    int32_t m_RootMotionBoneIndex = -1;
    xform m_RootMotionBoneX;
    // The nodes from the root to that bone. They are stored, but the bone's parents tell the same.
    OffsetPtr<Skeleton> m_RootMotionSkeleton;
    OffsetPtr<SkeletonPose> m_RootMotionSkeletonPose;
    BlobArray<int32_t> m_RootMotionSkeletonIndexArray;
};

/// Must be called before anything else is done with stored data. Finds the human's nodes among the avatar's, unless
/// they are stored, and checks that all numbers lead to something. Returns false when the data cannot be used.
bool PrepareAvatar(AvatarConstant& avatar, RuntimeAllocator& allocator);

/// Copies the avatar into one block, whose size is stored, too.
AvatarConstant* CopyAvatar(const AvatarConstant& avatar, RuntimeAllocator& allocator, uint32_t* size = nullptr);
Human* CopyHuman(const Human& human, RuntimeAllocator& allocator);

void RegisterOldAvatarNames();

template <class TransferFunction>
void AvatarConstant::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(m_AvatarSkeleton, "m_AvatarSkeleton");
    transfer.Transfer(m_AvatarSkeletonPose, "m_AvatarSkeletonPose");
    transfer.Transfer(m_DefaultPose, "m_DefaultPose");
    transfer.Transfer(m_SkeletonNameIDArray, "m_SkeletonNameIDArray");
    transfer.Transfer(m_Human, "m_Human");
    transfer.Transfer(m_HumanSkeletonIndexArray, "m_HumanSkeletonIndexArray");
    transfer.Transfer(m_HumanSkeletonReverseIndexArray, "m_HumanSkeletonReverseIndexArray");
    transfer.Transfer(m_RootMotionBoneIndex, "m_RootMotionBoneIndex");
    transfer.Transfer(m_RootMotionBoneX, "m_RootMotionBoneX");
    transfer.Transfer(m_RootMotionSkeleton, "m_RootMotionSkeleton");
    transfer.Transfer(m_RootMotionSkeletonPose, "m_RootMotionSkeletonPose");
    transfer.Transfer(m_RootMotionSkeletonIndexArray, "m_RootMotionSkeletonIndexArray");
    transfer.Align();
}
