#pragma once

#include "Runtime/Profiler/ProfilerMarker.h"

// The markers by which profiles show what systems do on the graphics device.

extern ProfilerMarker g_VFXRenderMeshSystem;
extern ProfilerMarker g_VFXBatchUploadStepData;
extern ProfilerMarker g_VFXBatchInit;
extern ProfilerMarker g_VFXBatchUpdate;
extern ProfilerMarker g_VFXBatchReadbackBounds;
extern ProfilerMarker g_VFXBatchReadbackCount;
extern ProfilerMarker g_VFXBatchUpdateStrip;

/// The marker for drawing particles. The task is one of kVFXTaskPointOutput and those that follow.
ProfilerMarker& GetVFXDrawMarker(uint32_t taskType, bool isIndirect);
