#pragma once

#include "Modules/Animation/Data/Axes.h"

/// A bone, or any other transform that a skeleton knows.
struct Node
{
    static const char* GetTypeString() { return "Node"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ParentId, "m_ParentId");
        transfer.Transfer(m_AxesId, "m_AxesId");
    }

    int32_t m_ParentId = -1; ///< always smaller than the node's own number; -1 for node 0, the root, alone
    int32_t m_AxesId = -1;   ///< -1 for a node without a joint of its own
};

/// A hierarchy of transforms as one flat list, parents before their children. Immutable once it is built: any thread
/// may read it.
struct Skeleton
{
    static const char* GetTypeString() { return "Skeleton"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Node, "m_Node");
        transfer.Transfer(m_ID, "m_ID");
        transfer.Transfer(m_AxesArray, "m_AxesArray");
    }

    uint32_t GetNodeCount() const { return m_Node.size(); }
    int32_t GetParent(int32_t node) const { return m_Node[node].m_ParentId; }
    /// Returns null when the node has none.
    Axes* GetAxes(int32_t node) const
    {
        const int32_t axes = m_Node[node].m_AxesId;
        return axes >= 0 ? &m_AxesArray[axes] : nullptr;
    }

    BlobArray<Node> m_Node;
    BlobArray<uint32_t> m_ID; ///< for each node. Nodes of two skeletons that stand for one transform have the same.
    BlobArray<Axes> m_AxesArray;
};

/// A transform for each node of a skeleton, which the pose doesn't name. As seen from the parent in a local pose, and
/// from where the whole skeleton stands in a global one.
struct SkeletonPose
{
    static const char* GetTypeString() { return "SkeletonPose"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_X, "m_X");
    }

    uint32_t size() const { return m_X.size(); }
    xform& operator[](size_t node) const { return m_X[node]; }

    BlobArray<xform> m_X;
};

/// Four columns: the three axes with their scale, and the translation.
struct AffineMatrix
{
    Float4 columns[4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {}};
};

/// The pose as matrices. Never stored.
struct AffinePose
{
    uint32_t size() const { return m_X.size(); }
    AffineMatrix& operator[](size_t node) const { return m_X[node]; }

    BlobArray<AffineMatrix> m_X;
};

Skeleton* CreateSkeleton(uint32_t nodeCount, uint32_t axesCount, RuntimeAllocator& allocator);
SkeletonPose* CreateSkeletonPose(uint32_t count, RuntimeAllocator& allocator); ///< all identity
AffinePose* CreateAffinePose(uint32_t count, RuntimeAllocator& allocator);

// Null is fine.
void DestroySkeleton(Skeleton* skeleton, RuntimeAllocator& allocator);
void DestroySkeletonPose(SkeletonPose* pose, RuntimeAllocator& allocator);
void DestroyAffinePose(AffinePose* pose, RuntimeAllocator& allocator);

/// How many bytes from `address` on a copy of the pose takes in a block.
size_t GetSkeletonPoseSize(const SkeletonPose* pose, uintptr_t address);

/// Copies a skeleton. The destination has room for all of it.
void SkeletonCopy(const Skeleton& source, Skeleton& destination);

// These copy as many transforms as both have.
void SkeletonPoseCopy(const SkeletonPose& source, SkeletonPose& destination);
void SkeletonPoseToAffinePose(const SkeletonPose& source, AffinePose& destination);

/// `map` gives the place of each source node in the destination, or -1.
void SkeletonPoseCopyByIndex(const SkeletonPose& source, SkeletonPose& destination, const BlobArray<int32_t>& map);
/// Copies between skeletons that share some transforms.
void SkeletonPoseCopyByID(const Skeleton& sourceSkeleton, const SkeletonPose& source,
                          const Skeleton& destinationSkeleton, SkeletonPose& destination);

/// The first node with this ID, or -1.
int32_t SkeletonFindNode(const Skeleton& skeleton, uint32_t id);
/// Finds for each node of `from` the node of `to` that stands for the same transform, or -1.
void SkeletonBuildIndexArray(int32_t* map, const Skeleton& from, const Skeleton& to);
/// Builds the map for the way back.
void SkeletonBuildReverseIndexArray(int32_t* reverse, const BlobArray<int32_t>& map, const Skeleton& to);

AffineMatrix ToAffineMatrix(const xform& x);
