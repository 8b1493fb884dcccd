#pragma once

#include "Platform/Metal/MetalContext.h"
#include "Platform/Metal/MetalFrames.h"

/// Hands command buffers to the GPU in the order in which the device gave them, once the jobs that fill them are done.
/// Without native graphics jobs that happens at once, on the calling thread.
// Provisional: it always happens at once.
class MetalSubmissionThread
{
public:
    explicit MetalSubmissionThread(bool isThreaded) {}

    void Start() {}
    void Stop() {}
    /// Until all that was asked for before is done.
    void WaitUntilIdle() {}

    void SubmitCommandBuffer(Gpu::CommandBuffer* commands, MetalWait wait);
    /// From now on command buffers belong to this step.
    void SetSubmissionSequence(CommandSequence sequence) { m_Current = sequence; }
    /// The step of the last command buffer that the GPU is done with.
    CommandSequence GetLastCompleted() const { return m_LastCompleted; }

private:
    CommandSequence m_Current{0};
    CommandSequence m_LastCompleted{0};
};
