#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Animator/HumanPoseHandler.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Transform/Transform.h"

#define HANDLER "QuarnEngine.HumanPoseHandler::"

using Handler = NativeReceiver<HumanPoseHandler>;

/// Calls the function for the muscles of the body, and then for those of both hands. Scripts may pass fewer muscles.
template <class Pose, class Function>
static void ForEachMuscle(Pose& pose, size_t count, Function function)
{
    size_t index = 0;
    const auto visit = [&](auto& muscles)
    {
        for (auto& muscle : muscles)
            if (index < count)
                function(muscle, index++);
    };
    visit(pose.m_DoFArray);
    visit(pose.m_LeftHandPose.m_DoFArray);
    visit(pose.m_RightHandPose.m_DoFArray);
}

static void GetPose(Handler handler, Vector3f& position, Quaternionf& rotation, std::span<float> muscles)
{
    const HumanPose pose = handler->GetHumanPose();
    position = ToVector(pose.m_RootX.t);
    rotation = NormalizeSafe(ToQuaternion(pose.m_RootX.q));
    ForEachMuscle(pose, muscles.size(), [&](float muscle, size_t i) { muscles[i] = muscle; });
}

static void SetPose(Handler handler, const Vector3f& position, const Quaternionf& rotation,
                    std::span<const float> muscles)
{
    HumanPose pose;
    pose.m_RootX = {ToLanes(position), ToLanes(rotation)};
    ForEachMuscle(pose, muscles.size(), [&](float& muscle, size_t i) { muscle = muscles[i]; });
    handler->SetHumanPose(pose);
}

/// Returns null, with an exception, when the avatar is no human.
template <class Source>
static HumanPoseHandler* Create(const Avatar& avatar, Source source, ScriptingExceptionPtr* exception)
{
    if (avatar.IsHuman())
        return NewWithLabel<HumanPoseHandler>(kMemAnimation, avatar, source);
    *exception = CreateArgumentException("The avatar is not human.");
    return nullptr;
}

void BindHumanPoseHandlerCalls()
{
    BindInternalCall(HANDLER "Internal_CreateFromRoot",
                     [](Required<Avatar, "avatar"> avatar, Transform* root, ScriptingExceptionPtr* exception)
                     { return Create(*avatar, root, exception); });
    BindInternalCall(HANDLER "Internal_CreateFromJointPaths",
                     [](Required<Avatar, "avatar"> avatar, ScriptingArrayPtr paths, ScriptingExceptionPtr* exception)
                     {
                         dynamic_array<core::string> jointPaths;
                         ScriptingStringArrayToStrings(jointPaths, paths);
                         return Create(*avatar, std::span<const core::string>(jointPaths.data(), jointPaths.size()),
                                       exception);
                     });
    BindInternalCall(HANDLER "Internal_Destroy",
                     [](HumanPoseHandler* handler) { DeleteWithLabel(handler, kMemAnimation); });
    BindInternalCall(HANDLER "GetHumanPose",
                     [](Handler self, Vector3f& position, Quaternionf& rotation, std::span<float> muscles)
                     {
                         self->ReadTransforms();
                         GetPose(self, position, rotation, muscles);
                     });
    BindInternalCall(
        HANDLER "SetHumanPose",
        [](Handler self, const Vector3f& position, const Quaternionf& rotation, std::span<const float> muscles)
        {
            SetPose(self, position, rotation, muscles);
            self->WriteTransforms();
        });
    BindInternalCall<&GetPose>(HANDLER "GetInternalHumanPose");
    BindInternalCall<&SetPose>(HANDLER "SetInternalHumanPose");
    BindInternalCall(HANDLER "GetInternalAvatarPose",
                     [](Handler self, float* values, int32_t count) {
                         self->GetAvatarPose({values, size_t(std::max(count, 0))});
                     });
    BindInternalCall(HANDLER "SetInternalAvatarPose",
                     [](Handler self, const float* values, int32_t count) {
                         self->SetAvatarPose({values, size_t(std::max(count, 0))});
                     });
}
