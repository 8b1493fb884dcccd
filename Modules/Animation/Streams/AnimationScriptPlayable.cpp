/*
 * Runs a script's job in each of the two animation passes, handing it a stream over the playable's
 * output. If inputs are processed, they write into that output first, so the job sees their result
 * and can change it. RunJob opens the stream, calls the job's function for the pass and commits
 * what it changed. While the job runs, it may open inputs through OpenInputStream, which evaluates
 * each into an output of its own. A workspace from AllocateMemory is needed for all this; without
 * it the job is skipped.
 */
#include "Modules/Animation/Streams/AnimationScriptPlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cstring>

static ProfilerMarker s_ProcessRootMotion("AnimationScriptPlayable.ProcessRootMotion", kProfilerAnimation);
static ProfilerMarker s_ProcessAnimation("AnimationScriptPlayable.ProcessAnimation", kProfilerAnimation);

// An output and workspace apart from those of the running job, so that evaluating an input leaves
// the job's own pose alone.
struct AnimationScriptPlayable::InputStream
{
    explicit InputStream(const AnimatorEvaluationContext& context)
        : output(*context.layout, context.avatar->IsHuman()), workspace(*context.avatar)
    {
    }

    AnimationNodeOutput output;
    StreamWorkspace workspace;
};

// Defined here because destroying m_InputStreams needs the complete InputStream, which the header
// only declares.
AnimationScriptPlayable::AnimationScriptPlayable() = default;
AnimationScriptPlayable::~AnimationScriptPlayable() = default;

AnimationScriptPlayable& AnimationScriptPlayable::Create(PlayableGraph& graph, JobReflectionData* job)
{
    constexpr size_t kJobAlignment = 16;
    // Playable and job share one block, the job at the next multiple of 16: after a playable of
    // 200 bytes it would start at 208.
    constexpr size_t kJobOffset = AlignUp(sizeof(AnimationScriptPlayable), kJobAlignment);
    // Has to come before the layout is asked for the size of the job.
    if (job)
        job->EnsureReady();
    const size_t jobSize = job ? job->GetLayout().structSize : 0;
    auto* block = static_cast<char*>(AllocateWithLabel(kJobOffset + jobSize, kJobAlignment, kMemDirector));
    std::memset(block + kJobOffset, 0, jobSize);
    auto* playable = new (block) AnimationScriptPlayable;
    playable->SetJob(job, block + kJobOffset);
    graph.AttachPlayable(*playable);
    return *playable;
}

ScriptingClassPtr AnimationScriptPlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationScriptPlayable;
}
bool AnimationScriptPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationScriptPlayable || AnimationPlayable::IsOfType(type);
}

void AnimationScriptPlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    m_Workspace = std::make_unique<StreamWorkspace>(*context.avatar);
    AnimationPlayable::AllocateMemory(context);
}

// Pooled input streams were built for the layout and avatar of one context, so they go together
// with the workspace.
void AnimationScriptPlayable::DeallocateMemory()
{
    m_Workspace = nullptr;
    m_InputStreams.clear();
    AnimationPlayable::DeallocateMemory();
}

// --- The passes ---

void AnimationScriptPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                const AnimationPassInput& input, AnimationNodeOutput& output)
{
    const ProfilerMarker::AutoSample sample(s_ProcessRootMotion);
    if (m_ProcessesInputs)
        AnimationPlayable::ProcessRootMotion(context, input, output);
    RunJob(kRootMotionPass, context, input, output);
}

void AnimationScriptPlayable::ProcessAnimation(const AnimatorEvaluationContext& context,
                                               const AnimationPassInput& input, AnimationNodeOutput& output)
{
    const ProfilerMarker::AutoSample sample(s_ProcessAnimation);
    if (m_ProcessesInputs)
        AnimationPlayable::ProcessAnimation(context, input, output);
    RunJob(kAnimationPass, context, input, output);
}

void AnimationScriptPlayable::RunJob(StreamPass pass, const AnimatorEvaluationContext& context,
                                     const AnimationPassInput& input, AnimationNodeOutput& output)
{
    const ScriptJobStruct job = {GetJobData(), GetJobReflectionData()};
    // A job need not have a function for every pass. When it has none, the output stays as the
    // inputs left it.
    if (!m_Workspace || !job.reflectionData || !job.reflectionData->GetEntryPoint(pass).invoke)
        return;
    // OpenInputStream looks this up to evaluate inputs in the same pass as the job.
    m_Inputs.pass = pass;
    AnimationStream stream(context, input, output, *m_Workspace, &m_Inputs);
    ExecuteScriptJobEntryPoint(&job, 1, pass, reinterpret_cast<uintptr_t>(&stream), 0, true);
    // Input streams are good only while the job runs. Resetting the count lets the next pass reuse
    // the pooled ones from the start.
    for (size_t i = 0; i < m_OpenInputStreamCount; ++i)
        m_InputStreams[i]->workspace.Close();
    m_OpenInputStreamCount = 0;
    stream.Commit();
}

AnimationStream AnimationScriptPlayable::OpenInputStream(int32_t index, const AnimationStream& stream)
{
    const AnimatorEvaluationContext& context = *stream.context;
    AnimationPlayable* source = index >= 0 ? GetAnimationInput(index, context) : nullptr;
    if (!source)
        return {};
    // Each call takes a new slot, even for the same index, so streams opened earlier in the pass
    // keep their pose. With two slots both in use, a third is added. The slots are held by
    // pointer, so growing the vector doesn't move what open streams refer to.
    if (m_OpenInputStreamCount == m_InputStreams.size())
        m_InputStreams.push_back(std::make_unique<InputStream>(context));
    InputStream& opened = *m_InputStreams[m_OpenInputStreamCount++];
    AnimationNodeOutput& output = opened.output;
    // The slot may hold values of an earlier pass. Defaults and an empty mask make sure that only
    // what the input writes now counts as written.
    ValueArrayCopy(stream.input->GetDefaults(context), output.values);
    ValueArrayMaskClear(output.mask);
    output.ResetMotion();
    output.ResetHuman();
    if (stream.inputs->pass == kRootMotionPass)
        source->ProcessRootMotion(context, *stream.input, output);
    else
        source->ProcessAnimation(context, *stream.input, output);
    // Without inputs of its own, the stream reports a count of 0 and can't open others.
    return AnimationStream(context, *stream.input, output, opened.workspace, nullptr);
}
