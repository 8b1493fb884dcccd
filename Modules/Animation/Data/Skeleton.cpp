/*
 * Creates and destroys skeletons and poses, and carries poses from one skeleton to another. Nodes
 * correspond by ID: SkeletonFindNode searches for one, SkeletonBuildIndexArray records the answers
 * for a whole skeleton, and SkeletonPoseCopyByIndex applies such a map without searching again. In
 * a map, -1 says that a node has no counterpart. Copies write into destinations that the caller
 * has already allocated.
 */
#include "Modules/Animation/Data/Skeleton.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>

Skeleton* CreateSkeleton(uint32_t nodeCount, uint32_t axesCount, RuntimeAllocator& allocator)
{
    auto* skeleton = allocator.New<Skeleton>();
    skeleton->m_Node.Allocate(nodeCount, allocator);
    // Parallel to the nodes: the index at which an ID is found is the index of its node.
    skeleton->m_ID.Allocate(nodeCount, allocator);
    skeleton->m_AxesArray.Allocate(axesCount, allocator);
    return skeleton;
}

SkeletonPose* CreateSkeletonPose(uint32_t count, RuntimeAllocator& allocator)
{
    auto* pose = allocator.New<SkeletonPose>();
    pose->m_X.Allocate(count, allocator);
    return pose;
}

AffinePose* CreateAffinePose(uint32_t count, RuntimeAllocator& allocator)
{
    auto* pose = allocator.New<AffinePose>();
    pose->m_X.Allocate(count, allocator);
    return pose;
}

void DestroySkeleton(Skeleton* skeleton, RuntimeAllocator& allocator)
{
    if (!skeleton)
        return;
    // The arrays go first, because the record holds the pointers to them.
    skeleton->m_Node.Free(allocator);
    skeleton->m_ID.Free(allocator);
    skeleton->m_AxesArray.Free(allocator);
    allocator.Delete(skeleton);
}

void DestroySkeletonPose(SkeletonPose* pose, RuntimeAllocator& allocator)
{
    if (!pose)
        return;
    pose->m_X.Free(allocator);
    allocator.Delete(pose);
}

void DestroyAffinePose(AffinePose* pose, RuntimeAllocator& allocator)
{
    if (!pose)
        return;
    pose->m_X.Free(allocator);
    allocator.Delete(pose);
}

// Counts the padding before the pose, too: at address 20 it starts at 24, and those 4 bytes are
// part of the result. A null pose takes as much as an empty one.
size_t GetSkeletonPoseSize(const SkeletonPose* pose, uintptr_t address)
{
    uintptr_t end = RoundUp(address, 8) + sizeof(SkeletonPose);
    if (pose && pose->size())
        end = RoundUp(end, 16) + pose->size() * sizeof(xform);
    return end - address;
}

// Nothing is clamped here, so the destination's arrays must be at least as long as the source's.
void SkeletonCopy(const Skeleton& source, Skeleton& destination)
{
    std::copy(source.m_Node.begin(), source.m_Node.end(), destination.m_Node.begin());
    std::copy(source.m_ID.begin(), source.m_ID.end(), destination.m_ID.begin());
    std::copy(source.m_AxesArray.begin(), source.m_AxesArray.end(), destination.m_AxesArray.begin());
}

void SkeletonPoseCopy(const SkeletonPose& source, SkeletonPose& destination)
{
    std::copy_n(source.m_X.begin(), std::min(source.size(), destination.size()), destination.m_X.begin());
}

void SkeletonPoseToAffinePose(const SkeletonPose& source, AffinePose& destination)
{
    const uint32_t count = std::min(source.size(), destination.size());
    for (uint32_t i = 0; i < count; ++i)
        destination[i] = ToAffineMatrix(source[i]);
}

// `map[i]` is the destination of source node i, and must be -1 or within the destination. Nodes
// that nothing maps to keep their values.
void SkeletonPoseCopyByIndex(const SkeletonPose& source, SkeletonPose& destination, const BlobArray<int32_t>& map)
{
    for (uint32_t i = 0; i < map.size(); ++i)
        if (map[i] != -1)
            destination[map[i]] = source[i];
}

void SkeletonPoseCopyByID(const Skeleton& sourceSkeleton, const SkeletonPose& source,
                          const Skeleton& destinationSkeleton, SkeletonPose& destination)
{
    // Searches once per source node; for repeated copies between the same skeletons, a map saves
    // that work.
    for (uint32_t i = 0; i < sourceSkeleton.GetNodeCount(); ++i)
        if (const int32_t node = SkeletonFindNode(destinationSkeleton, sourceSkeleton.m_ID[i]); node != -1)
            destination[node] = source[i];
}

// Returns the first match if an ID occurs twice.
int32_t SkeletonFindNode(const Skeleton& skeleton, uint32_t id)
{
    const uint32_t* found = std::find(skeleton.m_ID.begin(), skeleton.m_ID.end(), id);
    return found != skeleton.m_ID.end() ? int32_t(found - skeleton.m_ID.begin()) : -1;
}

void SkeletonBuildIndexArray(int32_t* map, const Skeleton& from, const Skeleton& to)
{
    for (uint32_t i = 0; i < from.GetNodeCount(); ++i)
        map[i] = SkeletonFindNode(to, from.m_ID[i]);
}

void SkeletonBuildReverseIndexArray(int32_t* reverse, const BlobArray<int32_t>& map, const Skeleton& to)
{
    // Nodes that the map never reaches must read -1. With the map {2, -1, 1} and four nodes, the
    // result is {-1, 2, 0, -1}. If two entries share a target, the later one wins.
    std::fill_n(reverse, to.GetNodeCount(), -1);
    for (uint32_t i = 0; i < map.size(); ++i)
        if (map[i] != -1)
            reverse[map[i]] = int32_t(i);
}

AffineMatrix ToAffineMatrix(const xform& x)
{
    // Rotates each axis after scaling it, so the scale acts along the node's own axes; the
    // translation goes last, unchanged.
    return {{QuatRotate(x.q, Float4{x.s[0], 0, 0, 0}), QuatRotate(x.q, Float4{0, x.s[1], 0, 0}),
             QuatRotate(x.q, Float4{0, 0, x.s[2], 0}), x.t}};
}
