#pragma once

#include "Modules/Animation/Playables/AnimationPlayable.h"
#include "Modules/Animation/Streams/AnimationStream.h"

#include <vector>

/// Runs a job that a script has written, a struct with a function for each pass: it gets an AnimationStream, and makes
/// of the pose what it likes.
///
///     AnimationScriptPlayable& playable = AnimationScriptPlayable::Create(graph, &reflection);
///     memcpy(playable.GetJobData(), &job, size);       // scripts may change it between frames
class AnimationScriptPlayable final : public AnimationPlayable
{
public:
    /// The job begins with all zero, and lies behind the playable. Without one, only the inputs are played.
    static AnimationScriptPlayable& Create(PlayableGraph& graph, JobReflectionData* job);

    /// All inputs write into the stream before the job runs, the last one over the others. Else only those are
    /// evaluated that the job asks for.
    bool GetProcessInputs() const { return m_ProcessesInputs; }
    void SetProcessInputs(bool process) { m_ProcessesInputs = process; }

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void AllocateMemory(const AnimatorEvaluationContext& context) override;
    void DeallocateMemory() override;

    /// Opens an input for the stream of the running job: see AnimationStream::GetInputStream.
    AnimationStream OpenInputStream(int32_t index, const AnimationStream& stream);

private:
    struct InputStream;

    AnimationScriptPlayable();
    ~AnimationScriptPlayable() override;
    void RunJob(StreamPass pass, const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                AnimationNodeOutput& output);

    bool m_ProcessesInputs = true;
    StreamInputs m_Inputs{*this, kRootMotionPass}; // of the running job
    std::unique_ptr<StreamWorkspace> m_Workspace;
    std::vector<std::unique_ptr<InputStream>> m_InputStreams; // kept for the next pass
    size_t m_OpenInputStreamCount = 0;
};
