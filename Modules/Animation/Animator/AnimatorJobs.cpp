#include "Modules/Animation/Animator/AnimatorJobs.h"

#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"

#include <algorithm>

void AnimatorJobs::Prepare()
{
    for (JobFence& fence : m_Dependencies)
        SyncFence(fence);
    m_Dependencies.clear();
    handles.ReadScene();
}

const AvatarConstant* AnimatorJobs::ChooseAvatar(const AvatarConstant* constant, const Avatar* avatar, GameObject& root)
{
    m_Avatar.Reset();
    if (!handles.HasTransformsOutside(constant))
        return constant;
    const AvatarConstant* whole = BuildAvatarConstantForHierarchy(avatar, root, m_Avatar);
    return whole ? whole : constant;
}

void AnimatorJobs::Bind(AnimatorEvaluationContext& context)
{
    context.handles = &handles;
    handles.ResolveStreams(context);
    handles.ResolveScene();
}

// --- Streams outside of a pass ---

AnimationStream AnimatorJobs::OpenStream(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                         AnimationNodeOutput& output)
{
    Stream& opened = *m_Streams.emplace_back(std::make_unique<Stream>(*context.avatar, input));
    AnimationStream stream(context, opened.input, output, opened.workspace, nullptr);
    stream.EnsureSkeletonPose(); // while the object's transform is where the context has it
    return stream;
}

void AnimatorJobs::CloseStream(AnimationStream& stream)
{
    const auto opened = std::find_if(m_Streams.begin(), m_Streams.end(),
                                     [&](const auto& other) { return &other->workspace == stream.workspace; });
    if (opened == m_Streams.end())
        return;
    m_Streams.erase(opened);
    stream = {};
}

void AnimatorJobs::ExpireStreams()
{
    for (const auto& stream : m_Streams)
        stream->workspace.Close();
}

// --- The animator ---

AnimatorJobs& Animator::GetJobs()
{
    if (!m_Jobs)
        m_Jobs = std::make_unique<AnimatorJobs>();
    return *m_Jobs;
}

void Animator::PrepareJobs()
{
    SyncFence(m_ConsumerFence);
    if (m_Jobs)
        m_Jobs->Prepare();
}

void Animator::ResolveHandles(bool inScene)
{
    if (!IsInitialized())
        return;
    if (inScene)
        GetJobs().handles.ResolveScene();
    else
        GetJobs().handles.ResolveStreams(m_Rig->context);
}

void Animator::UnbindHandles(bool inScene)
{
    if (!IsInitialized())
        return;
    ChangeHandles([&](AnimatorHandleBindings& handles) { inScene ? handles.UnbindScene() : handles.UnbindStreams(); });
}

bool Animator::OpenAnimationStream(AnimationStream& stream)
{
    if (!IsInitialized())
        Initialize();
    if (!IsInitialized())
        return false;
    PrepareJobs();
    m_Rig->RefreshAccess();
    AvatarInstance& avatar = m_Rig->avatar;
    const AnimationPassInput input = {.deltaTime = avatar.input.deltaTime, .needsRootMotion = m_ApplyRootMotion};
    stream = GetJobs().OpenStream(m_Rig->context, input, *avatar.output);
    return true;
}

void Animator::CloseAnimationStream(AnimationStream& stream)
{
    GetJobs().CloseStream(stream);
}
