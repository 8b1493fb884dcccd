#include "Platform/Metal/FrameTimingMetal.h"

void FrameTimingMetal::OnFrameClosed()
{
    RecordGpuTime((m_FrameGpuTime + m_ComputeGpuTime) * 1000);
}
