#pragma once

#include "Modules/Animation/Data/AnimationBlobAllocator.h"
#include "Modules/Animation/Streams/AnimatorHandleBindings.h"
#include "Runtime/Jobs/JobFence.h"

#include <vector>

class Avatar;
class GameObject;

/// Keeps what jobs of scripts need of an animator. Main thread only, but for what handles read.
class AnimatorJobs
{
public:
    /// Has the next pass wait for this job.
    void AddDependency(const JobFence& fence) { m_Dependencies.push_back(fence); }
    /// Called before each pass: waits for the jobs, and reads what they want to see of the scene.
    void Prepare();

    /// The avatar to bind with: the given one, which may be null, unless handles lead to transforms that it lacks. Good
    /// until the next call.
    const AvatarConstant* ChooseAvatar(const AvatarConstant* constant, const Avatar* avatar, GameObject& root);
    void Bind(AnimatorEvaluationContext& context);

    // Streams outside of a pass. They are good until the animator binds again, or until somebody closes them.

    AnimationStream OpenStream(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                               AnimationNodeOutput& output);
    void CloseStream(AnimationStream& stream);
    void ExpireStreams();

    AnimatorHandleBindings handles;

private:
    struct Stream
    {
        explicit Stream(const AvatarConstant& avatar, const AnimationPassInput& input) : input(input), workspace(avatar)
        {
        }

        AnimationPassInput input;
        StreamWorkspace workspace;
    };

    dynamic_array<JobFence> m_Dependencies{kMemAnimation};
    AnimationBlobAllocator m_Avatar{30720, kMemAnimation}; // an avatar for the whole hierarchy
    std::vector<std::unique_ptr<Stream>> m_Streams;
};
