#pragma once

#include <cstdint>

class GfxDevice;
class ProfilerMarker;

/// Tells the profiler how long its samples take on the GPU: the device notes the time at the beginning and the end of
/// each, and three frames later the times are read. Devices that can't have no timestamps, and every call does nothing.
namespace GpuTimestamps
{
/// Called with the real device, once it is there and before it goes.
void Create(GfxDevice& device);
void Destroy(GfxDevice& device);

// Called on the thread that carries out the commands. Samples are dropped while 256 of them wait to be read.
void BeginSample(GfxDevice& device, ProfilerMarker& marker);
void EndSample(GfxDevice& device, ProfilerMarker& marker);
/// Called once a frame.
void ProcessFrame(GfxDevice& device);
} // namespace GpuTimestamps
