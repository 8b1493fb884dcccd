/*
 * Creates the profiler markers for the device work of particle and mesh systems. Those for draws
 * stand in a table, with a row for each output shape and a column each for direct and indirect
 * draws, from which GetVFXDrawMarker picks.
 */
#include "Modules/VFX/Batches/VFXSystemMarkers.h"

#include "Modules/VFX/Data/VisualEffectInfo.h"

// Expands to three arguments, not to one value, so it only fits inside a constructor call or its
// braces.
#define MARKER(name) name, kProfilerVFX, kMarkerGpu
// The compiler joins neighbouring literals: "Point" gives VFX.ParticleSystem.RenderPoint at 0 and
// VFX.ParticleSystem.RenderPointIndirect at 1.
#define DRAW_MARKERS(shape)                                                                                            \
    {                                                                                                                  \
        {MARKER("VFX.ParticleSystem.Render" shape)},                                                                   \
        {                                                                                                              \
            MARKER("VFX.ParticleSystem.Render" shape "Indirect")                                                       \
        }                                                                                                              \
    }

ProfilerMarker g_VFXRenderMeshSystem(MARKER("VFX.MeshSystem.Render"));

/// The markers of the output tasks, by their numbers.
static ProfilerMarker s_DrawMarkers[][2] = {DRAW_MARKERS("Point"),      DRAW_MARKERS("Line"), DRAW_MARKERS("Quad"),
                                            DRAW_MARKERS("Hexahedron"), DRAW_MARKERS("Mesh"), DRAW_MARKERS("Triangle"),
                                            DRAW_MARKERS("Octagon")};

// Nothing checks the range: the task must lie between kVFXTaskPointOutput and six above it, in the
// order of the table's rows. The bool is the column, so kVFXTaskPointOutput + 2 with true gives
// the indirect quad marker.
ProfilerMarker& GetVFXDrawMarker(uint32_t taskType, bool isIndirect)
{
    return s_DrawMarkers[taskType - kVFXTaskPointOutput][isIndirect];
}

ProfilerMarker g_VFXBatchUploadStepData(MARKER("VFX.ParticleSystem.BatchUploadStepData"));
/// Tools look for it by name. It has no samples.
[[maybe_unused]] static ProfilerMarker s_BatchCopyDeadListCount(MARKER("VFX.ParticleSystem.BatchCopyDeadListCount"));
ProfilerMarker g_VFXBatchInit(MARKER("VFX.ParticleSystem.BatchInit"));
ProfilerMarker g_VFXBatchUpdate(MARKER("VFX.ParticleSystem.BatchUpdate"));
ProfilerMarker g_VFXBatchReadbackBounds(MARKER("VFX.ParticleSystem.BatchReadbackBounds"));
ProfilerMarker g_VFXBatchReadbackCount(MARKER("VFX.ParticleSystem.BatchReadbackCount"));
ProfilerMarker g_VFXBatchUpdateStrip(MARKER("VFX.ParticleSystem.BatchUpdateStrip"));
