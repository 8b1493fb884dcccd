#pragma once

#include "Runtime/GfxDevice/FrameTimingManager.h"

/// Frame times of a device whose command buffers tell how long the GPU took for them. These handlers come from any
/// thread:
///
///     timing->SetFrameGpuTime(commands->GetGpuEndTime() - commands->GetGpuStartTime());
class FrameTimingMetal final : public FrameTimingManager
{
public:
    using FrameTimingManager::FrameTimingManager;

    // In seconds. A frame may have compute work in a command buffer of its own.
    void SetFrameGpuTime(double time) { m_FrameGpuTime = time; }
    void SetComputeGpuTime(double time) { m_ComputeGpuTime = time; }

    // The GPU needs no marks in its work.
    void BeginGpuFrame() override {}
    void EndGpuFrame() override {}

protected:
    void OnFrameClosed() override;

private:
    std::atomic<double> m_FrameGpuTime{0};
    std::atomic<double> m_ComputeGpuTime{0};
};
