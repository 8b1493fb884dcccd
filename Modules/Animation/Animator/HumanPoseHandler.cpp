#include "Modules/Animation/Animator/HumanPoseHandler.h"

#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Retargeting/HumanRetargeting.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

/// Poses of the human's skeleton, for one conversion.
struct HumanPoses
{
    explicit HumanPoses(const Human& human) : count(human.m_Skeleton->GetNodeCount()) {}

    SkeletonPose& Make() { return *CreateSkeletonPose(count, allocator); }

    AnimationBlobAllocator allocator{4096, kMemAnimation};
    uint32_t count;
};

HumanPoseHandler::HumanPoseHandler(const Avatar& avatar, Transform* root)
    : m_Avatar(*CopyAvatar(*avatar.GetAvatarConstant(), m_Allocator))
    , m_Pose(*CreateSkeletonPose(m_Avatar.GetNodeCount(), m_Allocator))
{
    SkeletonPoseCopy(*m_Avatar.m_AvatarSkeletonPose, m_Pose);
    if (!root)
        return;
    m_RootID = root->GetInstanceID();
    m_Transforms = std::make_unique<AvatarTransforms>(*root, m_Avatar, true);
}

HumanPoseHandler::HumanPoseHandler(const Avatar& avatar, std::span<const core::string> jointPaths)
    : HumanPoseHandler(avatar, nullptr)
{
    m_HasJoints = true;
    for (const core::string& path : jointPaths)
        m_Joints.push_back(SkeletonFindNode(*m_Avatar.m_AvatarSkeleton, HashName(path)));
}

HumanPoseHandler::~HumanPoseHandler() = default;

Transform* HumanPoseHandler::GetRoot() const
{
    return dynamic_object_cast<Transform>(Object::FindLoaded(m_RootID));
}

// --- Transforms ---

/// Where the root is, measured in lengths of the human. A pose thus fits figures of any scale.
static xform GetRootX(const Transform& root)
{
    const xform x = GetWorldXform(root.GetTransformAccess());
    return {x.t * TransformMath::InvertScale(x.s), x.q};
}

void HumanPoseHandler::ReadTransforms()
{
    if (!m_Transforms)
    {
        LogWarning("Trying to read avatar skeleton transforms, but the HumanPoseHandler isn't bound to an avatar "
                   "skeleton root transform");
        return;
    }
    SkeletonPoseCopy(*m_Avatar.m_AvatarSkeletonPose, m_Pose);
    m_Transforms->Read(m_Pose);
    if (const Transform* root = GetRoot())
        m_Pose[0] = GetRootX(*root);
}

void HumanPoseHandler::WriteTransforms()
{
    if (!m_Transforms)
    {
        LogWarning("Trying to write avatar skeleton transforms, but the HumanPoseHandler isn't bound to an avatar "
                   "skeleton root transform");
        return;
    }
    Transform* root = GetRoot();
    if (!root)
    {
        LogWarning("Trying to write avatar skeleton transforms, but the root transform of avatar skeleton was "
                   "destroyed.");
        return;
    }
    TransformBatchWriter writer(root->GetTransformAccess(), {});
    m_Transforms->Write(m_Pose, writer);
    if (writer.MarkChanges())
        root->PrepareHierarchyForChanges();
}

// --- Muscles ---

HumanPose HumanPoseHandler::GetHumanPose() const
{
    const Human& human = *m_Avatar.m_Human;
    HumanPoses poses(human);
    SkeletonPose& local = poses.Make();
    HumanSkeletonFromAvatar(m_Avatar, m_Pose, local);

    HumanPose pose;
    HumanPoseFromSkeletonPose(human, local, pose, {poses.Make(), poses.Make(), poses.Make()});
    return pose;
}

void HumanPoseHandler::SetHumanPose(const HumanPose& pose)
{
    const Transform* root = GetRoot();
    if (m_Transforms && !root)
        LogWarning("Trying to set human pose on avatar skeleton transforms, but the root transform of avatar skeleton "
                   "was destroyed.");
    const Human& human = *m_Avatar.m_Human;
    HumanPoses poses(human);
    SkeletonPose& local = poses.Make();
    HumanPose placed;
    HumanPoseToSkeletonPose(human, pose, nullptr, {}, placed, local, poses.Make(), true);
    HumanSkeletonToAvatar(m_Avatar, root ? GetRootX(*root) : xform(), local, m_Pose);
}

// --- Joints ---

template <class Function>
void HumanPoseHandler::ForEachJoint(size_t valueCount, Function function) const
{
    for (size_t i = 0; i < std::min(valueCount / 7, m_Joints.size()); ++i)
        if (m_Joints[i] != -1)
            function(m_Pose[m_Joints[i]], i * 7);
}

void HumanPoseHandler::GetAvatarPose(std::span<float> values) const
{
    if (!m_HasJoints)
        LogWarning("Trying to get an avatar pose, but the HumanPoseHandler wasn't constructed with a list of joint "
                   "paths. Those paths are necessary to determine which joints should be read");
    ForEachJoint(values.size(),
                 [&](const xform& joint, size_t first)
                 {
                     for (int i = 0; i < 3; ++i)
                         values[first + i] = joint.t[i];
                     for (int i = 0; i < 4; ++i)
                         values[first + 3 + i] = joint.q[i];
                 });
}

void HumanPoseHandler::SetAvatarPose(std::span<const float> values)
{
    if (!m_HasJoints)
        LogWarning("Trying to set an avatar pose, but the HumanPoseHandler wasn't constructed with a list of joint "
                   "paths. Those paths are necessary to determine which joints should be written");
    ForEachJoint(values.size(),
                 [&](xform& joint, size_t first)
                 {
                     joint.t = LoadFloat3(&values[first]);
                     joint.q = LoadFloat4(&values[first + 3]);
                 });
}
