/*
 * Checks stored avatar data, fills in the maps between the human's nodes and the avatar's, and
 * copies avatars and humans into single blocks. PrepareAvatar goes from the skeleton to the arrays
 * that must match its node count, and only then to the human, because the maps are built from
 * skeletons that have passed. The copies run through the record's own Transfer, so a field left
 * out there is also left out of a copy.
 */
#include "Modules/Animation/Avatar/AvatarConstant.h"

#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/OffsetBlobWriter.h"

#include <algorithm>
#include <cstring>

void RegisterOldAvatarNames()
{
    RegisterAllowNameConversion("AvatarConstant", "m_Skeleton", "m_AvatarSkeleton");
    RegisterAllowNameConversion("AvatarConstant", "m_SkeletonPose", "m_AvatarSkeletonPose");
}

static bool IsValidSkeleton(const Skeleton& skeleton)
{
    const int32_t nodeCount = int32_t(skeleton.GetNodeCount());
    for (int32_t i = 0; i < nodeCount; ++i)
    {
        const Node& node = skeleton.m_Node[i];
        // A parent stands before its children, so a walk up the parents ends at node 0: node 3 may
        // have parent 0, 1 or 2, but not 3 or 4.
        const bool isInPlace = i == 0 ? node.m_ParentId == -1 : node.m_ParentId >= 0 && node.m_ParentId < i;
        if (!isInPlace || node.m_AxesId >= int32_t(skeleton.m_AxesArray.size()))
            return false;
    }
    return int32_t(skeleton.m_ID.size()) == nodeCount;
}

static bool AreNodes(const BlobArray<int32_t>& map, uint32_t nodeCount)
{
    // -1 stands for a node without a counterpart. The count is widened to a signed type, or else
    // -1 would be compared as a huge unsigned number.
    return std::all_of(map.begin(), map.end(), [&](int32_t node) { return node >= -1 && node < int64_t(nodeCount); });
}

bool PrepareAvatar(AvatarConstant& avatar, RuntimeAllocator& allocator)
{
    const uint32_t nodeCount = avatar.GetNodeCount();
    if (nodeCount && !IsValidSkeleton(*avatar.m_AvatarSkeleton))
        return false;
    // A missing pose counts as size 0, so an avatar without a skeleton passes only if both poses
    // are missing or empty.
    for (const SkeletonPose* pose : {&*avatar.m_AvatarSkeletonPose, &*avatar.m_DefaultPose})
        if ((pose ? pose->size() : 0) != nodeCount)
            return false;
    if (!avatar.m_SkeletonNameIDArray.empty() && avatar.m_SkeletonNameIDArray.size() != nodeCount)
        return false;
    if (avatar.m_RootMotionBoneIndex < -1 || avatar.m_RootMotionBoneIndex >= int64_t(nodeCount))
        return false;
    if (!avatar.IsHuman())
        return true;

    if (!nodeCount || !IsValidSkeleton(*avatar.m_Human->m_Skeleton) || !IsValidHuman(*avatar.m_Human))
        return false;
    const Skeleton &skeleton = *avatar.m_AvatarSkeleton, &humanSkeleton = *avatar.m_Human->m_Skeleton;
    BlobArray<int32_t>& nodes = avatar.m_HumanSkeletonIndexArray;
    BlobArray<int32_t>& humanNodes = avatar.m_HumanSkeletonReverseIndexArray;
    if (nodes.size() != humanSkeleton.GetNodeCount())
    {
        nodes.Allocate(humanSkeleton.GetNodeCount(), allocator);
        SkeletonBuildIndexArray(nodes.data(), humanSkeleton, skeleton);
    }
    if (!AreNodes(nodes, nodeCount))
        return false;
    // This map is made from `nodes`, so it has to wait until those numbers have been checked.
    if (humanNodes.size() != nodeCount)
    {
        humanNodes.Allocate(nodeCount, allocator);
        SkeletonBuildReverseIndexArray(humanNodes.data(), nodes, skeleton);
    }
    return AreNodes(humanNodes, humanSkeleton.GetNodeCount());
}

template <class Record>
static Record* Copy(const Record& record, RuntimeAllocator& allocator, uint32_t* size)
{
    dynamic_array<uint8_t> block(kMemTempAlloc);
    constexpr int32_t kThisPlatform = -2;
    OffsetBlobWriter writer(block, 0, kThisPlatform);
    writer.Transfer(const_cast<Record&>(record), "data");
    if (size)
        *size = uint32_t(block.size());
    void* copy = allocator.Allocate(block.size(), alignof(Record));
    std::memcpy(copy, block.data(), block.size());
    return static_cast<Record*>(copy);
}

AvatarConstant* CopyAvatar(const AvatarConstant& avatar, RuntimeAllocator& allocator, uint32_t* size)
{
    return Copy(avatar, allocator, size);
}

Human* CopyHuman(const Human& human, RuntimeAllocator& allocator)
{
    return Copy(human, allocator, nullptr);
}
