/*
 * Connects the graphs and the output hooks with the rest of the engine. RegisterModule_DSPGraph
 * hands over three functions; the one for initialization publishes a DSPGraphModule as the
 * interface and registers a callback for the time when all objects are destroyed, and the one for
 * cleanup takes both back. The module object keeps no state of its own: it passes calls on to the
 * graph registry, the kernel memory functions or AudioOutputHookManager.
 */
#include "Modules/DSPGraph/DSPGraphModule.h"

#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Modules/DSPGraph/DSPGraphCalls.h"
#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_Markers[] = {
    {"DSPGraph.Job", kProfilerAudioJob},
    {"DSPGraph.Alloc", kProfilerAudioJob},
    {"DSPGraph.Prepare", kProfilerAudioJob},
    {"DSPGraph.NoopJob", kProfilerAudioJob},
    {"DSPGraph.SetupParameters.Interpolate", kProfilerAudioJob},
    {"DSPGraph.ClearPortBuffers", kProfilerAudioJob},
    {"DSPGraph.SetupPorts", kProfilerAudioJob},
    {"DSPGraph.SetupPortsReuse", kProfilerAudioJob},
    {"DSPGraph.SetupSampleProviders", kProfilerAudioJob},
    {"DSPGraph.MixInputs", kProfilerAudioJob},
    {"DSPGraph.AddInterpolateMixInput", kProfilerAudioJob},
    {"DSPGraph.AddMixInput", kProfilerAudioJob},
    {"DSPGraph.ClearUnusedMixInputs", kProfilerAudioJob},
    {"DSPGraph.Cleanup", kProfilerAudioJob},
    {"DSPGraph.RootProcess", kProfilerAudioJob},
    {"DSPGraph.JobBatchSubmit", kProfilerAudioJob},
    {"DSPGraph.UpdateJob", kProfilerAudioUpdateJob},
    {"DSPGraph.BeginMix", kProfilerAudio},
    {"DSPGraph.EndMix", kProfilerAudio},
};

class DSPGraphModule final : public DSPGraphModuleInterface
{
    void* AllocateKernelMemory(uint64_t size) override { return AllocateAudioKernelMemory(size); }
    bool FreeKernelMemory(void* memory) override { return FreeAudioKernelMemory(memory); }

    // The result is a copy of the handle on the heap, which the caller gives back through
    // DisposeGraph. The graph itself belongs to the registry.
    DSPHandle* CreateGraph(uint32_t format, uint32_t channelCount, uint32_t bufferLength, uint32_t sampleRate,
                           bool isDriven) override
    {
        // The settings take the channel count before the format, the other way round than the
        // parameters. Both are uint32_t, so the compiler would not notice a mix-up.
        return NewWithLabel<DSPHandle>(kMemAudio,
                                       CreateDSPGraph({{channelCount, format}, bufferLength, sampleRate, isDriven}));
    }
    void DisposeGraph(DSPHandle* handle) override
    {
        // DisposeDSPGraph needs a handle that still resolves. If the graph is already gone, only
        // the heap copy is left to delete.
        if (GetGraph(handle))
            DisposeDSPGraph(*handle);
        DeleteWithLabel(handle, kMemAudio);
    }
    DSPGraph* GetGraph(const DSPHandle* handle) override { return handle ? ResolveGraph(*handle) : nullptr; }

    void SetOutputFormat(uint32_t channelCount, uint32_t speakerMode, uint64_t dspBufferSize,
                         uint32_t sampleRate) override
    {
        AudioOutputHookManager::Get().SetOutputFormat({channelCount, speakerMode, dspBufferSize, sampleRate});
    }
    void DisposeOutputHooks() override { AudioOutputHookManager::Get().DisposePending(); }
    void BeginOutputHookMix(uint32_t sampleCount) override { AudioOutputHookManager::Get().BeginMix(sampleCount); }
    void ReadOutputHookMix(float* mix, uint32_t sampleCount) override
    {
        AudioOutputHookManager::Get().ReadMix(mix, sampleCount);
    }
};

void FlushHooksAndGraphs()
{
    AudioOutputHookManager::Get().FlushAll();
}
} // namespace

void InitializeDSPGraphModule()
{
    // Static, because the interface pointer set below must stay valid until cleanup.
    static DSPGraphModule module;
    SetDSPGraphModuleInterface(&module);
    // No script object is left to dispose of its own, and kernels can still run.
    GlobalCallbacks::Get().allObjectsDestroyed.Register(&FlushHooksAndGraphs);
}

void CleanupDSPGraphModule()
{
    // Needs the same function address that was registered, which is why the callback is a named
    // function.
    GlobalCallbacks::Get().allObjectsDestroyed.Unregister(&FlushHooksAndGraphs);
    SetDSPGraphModuleInterface(nullptr);
}

void RegisterModule_DSPGraph()
{
    // Only function pointers are stored here. Nothing of the module is set up until initialize is
    // called.
    static Module module{.registerInternalCalls = &BindDSPGraphCalls,
                         .initialize = &InitializeDSPGraphModule,
                         .cleanup = &CleanupDSPGraphModule};
    ModuleCallbacks::Get().AddModule(module);
}
