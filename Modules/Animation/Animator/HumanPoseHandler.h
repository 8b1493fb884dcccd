#pragma once

#include "Modules/Animation/Animator/AnimatorBindings.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Human/HumanPose.h"

#include <span>

/// Lets scripts read and change the posture of a human without an animator: as muscles, or joint by joint.
///
///     HumanPoseHandler handler(avatar, transform);
///     handler.ReadTransforms();
///     HumanPose pose = handler.GetHumanPose();
///     pose.m_DoFArray[0] = 1;
///     handler.SetHumanPose(pose);
///     handler.WriteTransforms();
///
/// In between it keeps a pose of the avatar's skeleton. Main thread only.
class HumanPoseHandler
{
public:
    /// Makes a handler for a human avatar, which may go afterwards. Without a root there are no transforms to read or
    /// write.
    HumanPoseHandler(const Avatar& avatar, Transform* root);
    /// Makes a handler for GetAvatarPose and SetAvatarPose, which name joints by their paths.
    HumanPoseHandler(const Avatar& avatar, std::span<const core::string> jointPaths);
    ~HumanPoseHandler();
    HumanPoseHandler(const HumanPoseHandler&) = delete;

    // These log what cannot be done, and change nothing then.

    void ReadTransforms();
    void WriteTransforms();

    HumanPose GetHumanPose() const;
    void SetHumanPose(const HumanPose& pose);

    /// Reads seven numbers for each joint: its position and its rotation. Unknown joints are left out.
    void GetAvatarPose(std::span<float> values) const;
    void SetAvatarPose(std::span<const float> values);

private:
    Transform* GetRoot() const;
    template <class Function>
    void ForEachJoint(size_t valueCount, Function function) const;

    AnimationBlobAllocator m_Allocator{4096, kMemAnimation};
    const AvatarConstant& m_Avatar;
    SkeletonPose& m_Pose; // of the avatar's skeleton, local
    int32_t m_RootID = 0; // 0: none was given
    std::unique_ptr<AvatarTransforms> m_Transforms;
    dynamic_array<int32_t> m_Joints{kMemAnimation}; // nodes of the skeleton; -1 for unknown joints
    bool m_HasJoints = false;
};
