/*
 * Tests skeletons and their poses on a random tree of 20 nodes. Poses are taken from local to
 * global space and back, as xforms and as matrices, and single nodes are placed globally below
 * mirroring parents. Further tests map nodes between skeletons by ID, and read a serialized
 * skeleton after its bytes have moved. The last one needs no skeleton and checks the arcs between
 * pairs of directions.
 */
#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Runtime/Serialize/OffsetBlobWriter.h"

#include <gtest/gtest.h>

#include <random>

namespace
{
class SkeletonTest : public testing::Test
{
protected:
    SkeletonTest()
    {
        skeleton = CreateSkeleton(kCount, 2, heap);
        local = CreateSkeletonPose(kCount, heap);
        global = CreateSkeletonPose(kCount, heap);
        // The scale is the same on all axes, so products of xforms have no shear and can be
        // compared with products of matrices. The 1 in lane 3 keeps each quaternion away from zero
        // length before it is normalized.
        for (int32_t i = 0; i < kCount; ++i)
        {
            // The remainder lies between 0 and i - 1, which keeps parents before their children.
            // Node 0 must be left out, as a remainder by 0 is undefined.
            skeleton->m_Node[i].m_ParentId = i ? int32_t(random() % i) : -1;
            skeleton->m_ID[i] = 1000 + i;
            (*local)[i] = {Vector(), QuatNormalizeSafe(Vector() + Float4{0, 0, 0, 1}), kUnitScale * 1.5F};
        }
    }
    ~SkeletonTest() override
    {
        DestroySkeletonPose(local, heap);
        DestroySkeletonPose(global, heap);
        DestroySkeleton(skeleton, heap);
    }

    float Number() { return std::uniform_real_distribution<float>(-1, 1)(random); }
    Float4 Vector() { return Float4{Number(), Number(), Number(), 0}; }

    static constexpr int32_t kCount = 20;
    // Each test gets a new fixture and so starts from the same seed, which makes a failure
    // repeatable.
    std::mt19937 random{7};
    HeapRuntimeAllocator heap{kMemAnimation};
    Skeleton* skeleton;
    SkeletonPose* local;
    SkeletonPose* global;
};

// The tolerance for the first three lanes grows with the length, since translations grow along a
// chain of scales: at length 9 it is 0.001. Quaternions q and -q count as different.
bool IsNear(Float4 a, Float4 b)
{
    return Length3(a - b) < 1e-4F * (1 + Length3(a)) && std::abs(a[3] - b[3]) < 1e-4F;
}
bool IsNear(const xform& a, const xform& b)
{
    return IsNear(a.t, b.t) && IsNear(a.q, b.q) && IsNear(a.s, b.s);
}
} // namespace

TEST_F(SkeletonTest, PosesGoFromSpaceToSpace)
{
    SkeletonPoseComputeGlobal(*skeleton, *local, *global);
    SkeletonPose* again = CreateSkeletonPose(kCount, heap);
    AffinePose* matrices = CreateAffinePose(kCount, heap);
    AffinePose* globalMatrices = CreateAffinePose(kCount, heap);
    SkeletonPoseComputeLocal(*skeleton, *global, *again);
    SkeletonPoseToAffinePose(*local, *matrices);
    AffinePoseComputeGlobal(*skeleton, *matrices, *globalMatrices);
    for (int32_t i = 0; i < kCount; ++i)
    {
        EXPECT_TRUE(IsNear((*again)[i], (*local)[i])) << i;
        EXPECT_TRUE(IsNear(SkeletonPoseGetGlobalX(*skeleton, *local, i), (*global)[i])) << i;
        const AffineMatrix expected = ToAffineMatrix((*global)[i]);
        for (int column = 0; column < 4; ++column)
            EXPECT_TRUE(IsNear((*globalMatrices)[i].columns[column], expected.columns[column])) << i;
    }

    // One branch at a time.
    const int32_t leaf = kCount - 1;
    SkeletonPoseCopy(*local, *again);
    // One pose serves as input and output. Only the leaf's branch turns global and the rest stays
    // local, so the comparison of all nodes after the way back also shows that no other node was
    // touched.
    SkeletonPoseComputeGlobalNode(*skeleton, *again, *again, leaf, 0);
    EXPECT_TRUE(IsNear((*again)[leaf], (*global)[leaf]));
    SkeletonPoseComputeLocalChain(*skeleton, *again, *again, leaf, 0);
    for (int32_t i = 0; i < kCount; ++i)
        EXPECT_TRUE(IsNear((*again)[i], (*local)[i])) << i;
    DestroySkeletonPose(again, heap);
    DestroyAffinePose(matrices, heap);
    DestroyAffinePose(globalMatrices, heap);
}

TEST_F(SkeletonTest, NodesArePlacedGloballyBelowParentsThatMirror)
{
    for (int32_t i = 0; i < kCount; ++i)
        (*local)[i].s = Float4{random() % 2 ? -1.0F : 1.0F, random() % 2 ? -2.0F : 2.0F, 1, 0};
    // Each node is checked right after it is set, because moving an ancestor later would change
    // its global place.
    for (int32_t i = 0; i < kCount; ++i)
    {
        const Float4 t = Vector(), q = QuatNormalizeSafe(Vector() + Float4{0, 0, 0, 1});
        SkeletonPoseSetGlobalT(*skeleton, *local, i, t);
        SkeletonPoseSetGlobalQ(*skeleton, *local, i, q);
        EXPECT_TRUE(IsNear(SkeletonPoseGetGlobalT(*skeleton, *local, i), t)) << i;
        EXPECT_TRUE(IsNear(SkeletonPoseGetGlobalQ(*skeleton, *local, i), q)) << i;
    }
    // Nothing gets an extent back that a parent has taken.
    (*local)[0].s = Float4{0, 1, 1, 0};
    skeleton->m_Node[1].m_ParentId = 0;
    // Dividing 3 by the root's 0, 1 and 1 is expected to give 0, 3 and 3, not infinity in the
    // first lane.
    SkeletonPoseSetGlobalS(*skeleton, *local, 1, kUnitScale * 3);
    EXPECT_TRUE(IsNear((*local)[1].s, Float4{0, 3, 3, 0}));
}

TEST_F(SkeletonTest, IsFoundInAnotherSkeleton)
{
    Skeleton* part = CreateSkeleton(3, 0, heap);
    // The fixture numbers its IDs from 1000, so 1004 and 1019 are its nodes 4 and 19, and 7 is
    // nobody's.
    part->m_ID[0] = 1004;
    part->m_ID[1] = 7;
    part->m_ID[2] = 1019;
    BlobArray<int32_t> map;
    map.Allocate(3, heap);
    SkeletonBuildIndexArray(map.data(), *part, *skeleton);
    EXPECT_EQ(map[0], 4);
    EXPECT_EQ(map[1], -1);
    EXPECT_EQ(map[2], 19);
    // The way back needs an entry for each node of the larger skeleton, not for the three of the
    // part.
    int32_t reverse[kCount];
    SkeletonBuildReverseIndexArray(reverse, map, *skeleton);
    EXPECT_EQ(reverse[4], 0);
    EXPECT_EQ(reverse[19], 2);
    EXPECT_EQ(reverse[5], -1);
    map.Free(heap);
    DestroySkeleton(part, heap);
}

TEST_F(SkeletonTest, LiesInOneBlockThatCanBeMoved)
{
    skeleton->m_AxesArray[1].m_Length = 5;
    dynamic_array<uint8_t> blob;
    OffsetBlobWriter writer(blob, 0, -2);
    writer.Transfer(*skeleton, "m_Skeleton");

    dynamic_array<uint8_t> moved = blob;
    // Overwriting the first buffer exposes any pointer that still leads into it: the copy has to
    // find its arrays relative to its own place.
    std::fill(blob.begin(), blob.end(), 0xFF);
    const auto& copy = *reinterpret_cast<const Skeleton*>(moved.data());
    ASSERT_EQ(copy.GetNodeCount(), uint32_t(kCount));
    for (int32_t i = 0; i < kCount; ++i)
    {
        EXPECT_EQ(copy.m_ID[i], skeleton->m_ID[i]);
        EXPECT_EQ(copy.GetParent(i), skeleton->GetParent(i));
    }
    EXPECT_EQ(copy.m_AxesArray[1].m_Length, 5);
    EXPECT_EQ(copy.m_AxesArray[0].m_Limit.m_Min[0], 1);
}

TEST(XformTest, ArcsTurnOneDirectionIntoTheOther)
{
    // The pairs include equal, opposite and nearly opposite directions, where a cross product
    // vanishes or almost does, and lengths other than 1.
    const Float4 directions[] = {{1, 0, 0, 0},  {-1, 0, 0, 0},   {0, 1, 0, 0},       {0, -3, 0, 0},
                                 {1, 2, 3, 0},  {-1, -2, -3, 0}, {1, 2, 3.0001F, 0}, {-2, -4, -6.0001F, 0},
                                 {0, 0, -1, 0}, {0, 1e-5F, 1, 0}};
    for (const Float4 from : directions)
        for (const Float4 to : directions)
            EXPECT_TRUE(IsNear(QuatRotate(ShortestArc(from, to), from / Length3(from)), to / Length3(to)))
                << from[0] << " " << from[1] << " to " << to[0] << " " << to[1];
    // A zero vector has no direction to turn from, so no rotation is expected.
    EXPECT_TRUE(IsNear(ShortestArc(Float4{}, Float4{1, 0, 0, 0}), kIdentityRotation));
}
