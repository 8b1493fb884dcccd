/*
 * Hooks virtual texturing into the engine as a module. Registration only hands over a record of
 * three function pointers: one binds the script calls, one makes the manager and one destroys it.
 * The manager therefore doesn't exist just because the registering function has returned; it comes
 * when the initialize callback runs. The table of profiler markers stands apart and shares no
 * state with the module.
 */
#include "Modules/VirtualTexturing/VirtualTexturingCalls.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Profiler/ProfilerMarker.h"

// Known to profilers. This player measures none of them.
#define MARKER(name)                                                                                                   \
    {                                                                                                                  \
        name, kProfilerVirtualTexturing                                                                                \
    }
// MARKER fills in the category kProfilerVirtualTexturing. The last entry is written out because it
// belongs to kProfilerOverhead instead. The macro is undefined right below the table, so its short
// name can't clash with later code.
static const ProfilerMarker s_Markers[] = {
    MARKER("VirtualTexturingBatchUploader.FlushUploads"),
    MARKER("VirtualTexturingBatchUploader.UploadRectangle"),
    MARKER("VirtualTexturingUploadStrip.Map"),
    MARKER("VirtualTexturingUploadStrip.Memcpy"),
    MARKER("TranslationTableGenerator.Replace"),
    MARKER("TranslationTableGenerator.Upsample"),
    MARKER("TranslationTableGenerator.UpsampleGPUSubmission"),
    MARKER("TranslationTableGenerator.UpsampleGPUSubmissionDispatch"),
    MARKER("TranslationTableGenerator.UpsampleGPUSubmission.ConstantBufferUpdate"),
    MARKER("VirtualTextureResolver.Process"),
    MARKER("VirtualTextureResolver.Process.Update"),
    MARKER("VirtualTextureResolver.InitInternal"),
    MARKER("VirtualTextureResolver.FlushInternal"),
    MARKER("GraphineGfxDevice.UploadDiscardRectangles"),
    MARKER("GraphineGfxDevice.UploadTiledRectangles"),
    MARKER("GraphineGfxDevice.UploadGPURectangles"),
    MARKER("VirtualTexturingManager.Update"),
    MARKER("VirtualTexturingManager.UpdateRT"),
    MARKER("VirtualTexturingManager.UpdatePreloadMipsRT"),
    MARKER("VirtualTexturingManager.ProcessFeedback"),
    MARKER("VirtualTexturingManager.GetShaderParametersHandle"),
    MARKER("VirtualTexturingManager.GetShaderParametersId"),
    MARKER("VirtualTexturingManager.IncRefTextureStackHandle"),
    MARKER("VirtualTexturingManager.DecRefTextureStackHandle"),
    MARKER("VirtualTexturingManager.OpenProcedural"),
    MARKER("VirtualTexturingManager.GetActiveRequests"),
    MARKER("VirtualTexturingManager.GetActiveRequestInfos"),
    MARKER("VirtualTexturingManager.MarkRequestsFinished"),
    MARKER("VirtualTexturingManager.LoadProceduralTileSetRT"),
    MARKER("VirtualTexturingManager.PostLoadTileSetRT"),
    MARKER("VirtualTexturingManager.FindTextureStackHandle"),
    MARKER("VirtualTexturingManager.RequestRegionRT"),
    MARKER("VirtualTexturingManager.InvalidateRegionRT"),
    MARKER("VirtualTexturingManager.SetCpuCacheSizeRT"),
    MARKER("VirtualTexturingManager.UpdateTilesetConstantBuffers"),
    MARKER("VirtualTexturing.Procedural.GetActiveRequests"),
    MARKER("VirtualTexturing.Procedural.GetActiveRequestInfos"),
    MARKER("VirtualTexturing.Context.ProcessPackedTiles"),
    {"Profiler.CollectVTStats", kProfilerOverhead}};
#undef MARKER

// The module record takes a single function for script calls, so both groups are bound through
// this one.
static void BindCalls()
{
    BindVirtualTexturing();
    BindProceduralStacks();
}

void RegisterModule_VirtualTexturing()
{
    // Being static, the record is built on the first call and keeps its address until the program
    // ends, whatever the callbacks keep of it. Designated initializers must follow the order in
    // which Module declares its members, and members left out take their defaults.
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize = &CreateVirtualTexturingManager,
                         .cleanup = &DestroyVirtualTexturingManager};
    ModuleCallbacks::Get().AddModule(module);
}
