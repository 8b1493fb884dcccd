/*
 * Converts poses between local and global space by following the parent links of a skeleton. The
 * functions for whole poses run through the flat node list and count on parents coming before
 * their children, while the others climb from one node towards the root or recurse up and work on
 * the way back. An xform keeps rotation and scale apart, so wherever rotations are handled alone,
 * MirrorRotation has to carry a parent's negative scale into them. The setters undo, ancestor by
 * ancestor, what the getters for a single node compute.
 */
#include "Modules/Animation/Data/SkeletonPoseSpace.h"

using TransformMath::InvertScale;

/// Turns a rotation below a mirroring scale into one without it. -0 does not mirror.
static Float4 MirrorRotation(Float4 q, Float4 scale)
{
    // The lanes become yz, zx and xy. Scale (-1, 1, 1) gives 1, -1, -1, so the quaternion's y and
    // z change sign; with all three negative, none does. A second call with the same scale
    // restores the rotation, so both directions use this function.
    const Float4 products = Swizzle<1, 2, 0, 3>(scale) * Swizzle<2, 0, 1, 3>(scale);
    const Int4 mirrored = products < Float4{};
    return Float4(Int4(q) ^ (mirrored & Int4{INT32_MIN, INT32_MIN, INT32_MIN, 0}));
}

// Takes only lanes 0 to 2 of each child column, so the parent's translation is added separately,
// and to the last column alone.
static AffineMatrix Multiply(const AffineMatrix& parent, const AffineMatrix& child)
{
    const Float4* p = parent.columns;
    AffineMatrix product;
    for (int i = 0; i < 4; ++i)
    {
        const Float4 c = child.columns[i];
        product.columns[i] =
            p[0] * Swizzle<0, 0, 0, 0>(c) + p[1] * Swizzle<1, 1, 1, 1>(c) + p[2] * Swizzle<2, 2, 2, 2>(c);
    }
    product.columns[3] += p[3];
    return product;
}

void SkeletonPoseComputeGlobal(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global)
{
    const uint32_t count = skeleton.GetNodeCount();
    if (count == 0)
        return;
    const Node* const nodes = skeleton.m_Node.data();
    const xform* const from = local.m_X.data();
    xform* const to = global.m_X.data();
    to[0] = from[0];
    // The parent's number is smaller, so its global transform is already in the output.
    for (uint32_t i = 1; i < count; ++i)
        to[i] = to[nodes[i].m_ParentId] * from[i];
}

void AffinePoseComputeGlobal(const Skeleton& skeleton, const AffinePose& local, AffinePose& global)
{
    const uint32_t count = skeleton.GetNodeCount();
    if (count == 0)
        return;
    const Node* const nodes = skeleton.m_Node.data();
    const AffineMatrix* const from = local.m_X.data();
    AffineMatrix* const to = global.m_X.data();
    to[0] = from[0];
    for (uint32_t i = 1; i < count; ++i)
        to[i] = Multiply(to[nodes[i].m_ParentId], from[i]);
}

void SkeletonPoseComputeLocal(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local)
{
    const uint32_t count = skeleton.GetNodeCount();
    if (count == 0)
        return;
    for (uint32_t i = 1; i < count; ++i)
        local[i] = RelativeTo(global[skeleton.GetParent(i)], global[i]);
    local[0] = global[0];
}

// Undoes the step in SkeletonPoseComputeGlobalQNode: the conjugate removes the parent's rotation,
// and mirroring again by the same scale cancels the first mirroring.
static Float4 GetLocalRotation(const xform& parent, Float4 global)
{
    return QuatNormalizeFast(MirrorRotation(QuatMul(QuatConjugate(parent.q), global), parent.s));
}

void SkeletonPoseComputeLocalQ(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local)
{
    const uint32_t count = skeleton.GetNodeCount();
    if (count == 0)
        return;
    // From the last node down, each parent's rotation is read before its own entry is written.
    for (uint32_t i = count - 1; i > 0; --i)
        local[i].q = GetLocalRotation(global[skeleton.GetParent(i)], global[i].q);
    local[0].q = global[0].q;
}

// Recurses up first and multiplies on the way back, so ancestors are global before their children
// read them, even within one pose. For the chain 0, 2, 5 with `stop` 2, global[0] is taken as
// given, and then 2 and 5 are computed.
void SkeletonPoseComputeGlobalNode(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global,
                                   int32_t node, int32_t stop)
{
    const int32_t parent = skeleton.GetParent(node);
    if (parent == -1)
    {
        global[node] = local[node];
        return;
    }
    if (node != stop)
        SkeletonPoseComputeGlobalNode(skeleton, local, global, parent, stop);
    global[node] = global[parent] * local[node];
}

void SkeletonPoseComputeGlobalQNode(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global,
                                    int32_t node, int32_t stop)
{
    const int32_t parent = skeleton.GetParent(node);
    if (parent == -1)
    {
        global[node].q = local[node].q;
        return;
    }
    if (node != stop)
        SkeletonPoseComputeGlobalQNode(skeleton, local, global, parent, stop);
    // Only rotations are written here, so the signs of the parent's scale must already stand in
    // the global pose.
    global[node].q = QuatNormalizeFast(QuatMul(global[parent].q, MirrorRotation(local[node].q, global[parent].s)));
}

// Works upwards, the opposite of SkeletonPoseComputeGlobalNode: a node turns local while its
// parent is still global, which lets both poses be one.
void SkeletonPoseComputeLocalChain(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local,
                                   int32_t node, int32_t stop)
{
    for (int32_t parent; (parent = skeleton.GetParent(node)) != -1; node = parent)
    {
        local[node] = RelativeTo(global[parent], global[node]);
        if (node == stop)
            return;
    }
    // Reached only at the root, whose local and global transforms are the same.
    local[node] = global[node];
}

void SkeletonPoseComputeLocalQChain(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local,
                                    int32_t node, int32_t stop)
{
    for (int32_t parent; (parent = skeleton.GetParent(node)) != -1; node = parent)
    {
        local[node].q = GetLocalRotation(global[parent], global[node].q);
        if (node == stop)
            return;
    }
    local[node].q = global[node].q;
}

AffineMatrix SkeletonPoseGetGlobalAffine(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node)
{
    AffineMatrix matrix = ToAffineMatrix(pose[node]);
    while ((node = skeleton.GetParent(node)) >= 0)
        matrix = Multiply(ToAffineMatrix(pose[node]), matrix);
    matrix.columns[3][3] = 1;
    return matrix;
}

xform SkeletonPoseGetGlobalX(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node)
{
    xform x = pose[node];
    while ((node = skeleton.GetParent(node)) >= 0)
        x = pose[node] * x;
    return x;
}

void SkeletonPoseGetGlobalTQ(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node, Float4& translation,
                             Float4& rotation)
{
    Float4 t = pose[node].t, q = pose[node].q;
    while ((node = skeleton.GetParent(node)) >= 0)
    {
        const xform& parent = pose[node];
        // A parent with scale 2, no rotation and translation (0, 1, 0) takes (1, 0, 0) to (2, 1,
        // 0).
        t = QuatRotate(parent.q, parent.s * t) + parent.t;
        q = QuatMul(parent.q, MirrorRotation(q, parent.s));
    }
    translation = t;
    rotation = q;
}

Float4 SkeletonPoseGetGlobalT(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node)
{
    Float4 translation, rotation;
    SkeletonPoseGetGlobalTQ(skeleton, pose, node, translation, rotation);
    return translation;
}

Float4 SkeletonPoseGetGlobalQ(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node)
{
    Float4 translation, rotation;
    SkeletonPoseGetGlobalTQ(skeleton, pose, node, translation, rotation);
    return rotation;
}

/// Calls `step` with the transform of each ancestor, from the root down to the parent.
template <class Step>
static void WalkDown(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node, const Step& step)
{
    if (node <= 0)
        return;
    const int32_t parent = skeleton.GetParent(node);
    // Recursing before the step brings the root first. A global value has to lose the outermost
    // transform before the next one can be removed.
    WalkDown(skeleton, pose, parent, step);
    step(pose[parent]);
}

// Reverses the step of SkeletonPoseGetGlobalTQ: subtract, rotate back, then divide by the scale.
// Only this node's local translation changes, so its descendants move along.
void SkeletonPoseSetGlobalT(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 translation)
{
    WalkDown(skeleton, pose, node,
             [&](const xform& x)
             { translation = QuatRotate(QuatConjugate(x.q), translation - x.t) * InvertScale(x.s); });
    pose[node].t = translation;
}

void SkeletonPoseSetGlobalQ(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 rotation)
{
    WalkDown(skeleton, pose, node,
             [&](const xform& x) { rotation = MirrorRotation(QuatMul(QuatConjugate(x.q), rotation), x.s); });
    pose[node].q = rotation;
}

// Divides lane by lane and ignores rotations: below ancestors with scales 2 and 3, a wanted 12
// becomes a local 2.
void SkeletonPoseSetGlobalS(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 scale)
{
    WalkDown(skeleton, pose, node, [&](const xform& x) { scale *= InvertScale(x.s); });
    pose[node].s = scale;
}
