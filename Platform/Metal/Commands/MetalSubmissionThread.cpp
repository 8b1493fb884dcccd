#include "Platform/Metal/Commands/MetalSubmissionThread.h"

void MetalSubmissionThread::SubmitCommandBuffer(Gpu::CommandBuffer* commands, MetalWait wait)
{
    commands->Commit();
    if (wait == MetalWait::Scheduled)
        commands->WaitUntilScheduled();
    else if (wait == MetalWait::Completed)
        commands->WaitUntilCompleted();
}
